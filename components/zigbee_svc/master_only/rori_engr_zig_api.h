// Lets the installer's mode use the gateway's own Zigbee service.
#pragma once

// Hands over the callbacks of zigbee_svc/needs.h; -2 when they are refused. Outside that
// mode it does nothing. Call it before rori_zigbee_svc_init.
int rori_engineer_set_rori_zigbee_enable();
