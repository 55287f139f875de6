// The panel uploads no notifications.
#include "cloud_storage/upload_notification.h"

#include "runtime/types.h"

int upload_notification_init() {
    return OPRT_OK;
}

int notification_check_start() {
    return OPRT_OK;
}
