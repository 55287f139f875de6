// "lpc_con", the client's only thread. It waits for all sockets at once, until the
// nearest time of an attempt, of a command, or of the round every 5 s that sends the
// heartbeats and drops silent nodes. Call from any thread.
#pragma once

#include "svc_rori_lan_pro_client/lpc_connection.h"

int rori_lan_pro_client_connet_init();  // starts it; 0 also the second time
void lpc_con_wake();                    // it looks at everything anew; also with locks held

// Of each frame on a usable connection. -1: no callback; -2: there are 8.
int lpc_frame_cb_reg(LPC_FRAME_CB tell);
