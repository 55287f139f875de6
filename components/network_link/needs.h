// What the links call in higher folders.
#pragma once

// Starts the service for phones on the LAN; 0 also when it runs or is disabled.
int lan_pro_cntl_init();
