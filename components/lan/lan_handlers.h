// What phones can ask of the gateway on the LAN, and what they are told unasked.
//
// Commands, queries and the binding token are handled here. Other modules add a
// frame type, or a "reqType" of the extension protocol (type 64), at any time,
// also before the service runs.
//
// Handlers run on "lpc_task" with no lock held, so they may call back in. All
// phones wait meanwhile: hand slow work to a queue.
//
// This file also defines what lower folders call, see their needs.h:
//   gw_cntl      lan_pro_cntl_ext_pro_register
//   smart_frame  lan_pro_cntl_post_report
//   svc_devos    lan_pro_cntl_get_ext_cmd_param
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "gw_cntl/needs.h"
#include "lan/lan_frame_types.h"
#include "smart_frame/needs.h"
#include "svc_devos/needs.h"

// Gets the frame's plain text. The phone's answer, a frame of the same type:
//   OPRT_LAN_NO_REPLY   none: the handler answers by lan_pro_cntl_send_to_socket
//   `error` is set      word 1 and that text, whatever the result
//   0                   word 0, empty
//   another result      none
using LAN_FRAME_CB = std::function<int(const std::string& text, std::string& error)>;

// 0 also for a pair that is known. Of two handlers for one type the first counts.
// -24: all 10 places are taken, one of them by the extension protocol.
int lan_pro_cntl_register_cb(uint32_t frame_type, LAN_FRAME_CB handler);

inline int rori_svc_lan_ext_proto_reg(std::string_view name, LAN_EXT_PRO_CB handler) {
    return lan_pro_cntl_ext_pro_register(name, std::move(handler));
}

// Sends a message of the extension protocol to all phones. -2: the service does
// not run; OPRT_LAN_NO_CLIENT.
int lan_pro_cntl_ext_report(std::string_view json);

// --- for the service

class LanClient;
struct LAN_FRAME_S;

void lan_handlers_dispatch(LanClient& client, const LAN_FRAME_S& frame);
// They start and end with the service: its events, waiting reports, the "reqType"s.
void lan_handlers_start();
void lan_handlers_stop();
