// No phones on the LAN to get reports.
#include "smart_frame/needs.h"

int lan_pro_cntl_post_report(const SF_MSG_PTR&) {
    return OPRT_LAN_NO_CLIENT;
}

int lan_pro_cntl_valid_client_num() {
    return 0;
}
