// Notifications with files that the panel puts into the cloud's storage.
#pragma once

// Both by the gateway manager: after "dev.init", and after "dev.run".
int upload_notification_init();
int notification_check_start();
