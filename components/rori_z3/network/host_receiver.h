// What the Zigbee host sends to the device layer, and who gets it.
//
// The thread "ty_z3_msg" checks each message and passes it on by its type. The
// socket holds few of them and loses the rest unseen, so this thread never
// sleeps, sends or asks the cloud: such handlers run by z3_work.h. Frames of
// devices go to "delay_queue", where the decoders take one at a time.
#pragma once

#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// Opens the port and starts the thread, after normal_queue_init. After a failure
// it may be called again.
int rori_z3_MsgCommInit();

// Queues a frame as if a device had sent it; it may have any length. Any thread.
int delay_queue_msg_report(TY_APS_FRAME_S frame);
