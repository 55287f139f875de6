// What the links call in the LAN service above them. It is that service's start: until
// then it can't have registered anything.
#pragma once

// Starts the service for phones on the LAN; 0 also when it runs or is disabled.
int lan_pro_cntl_init();
