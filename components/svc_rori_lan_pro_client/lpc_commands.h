// What the client says to a connected device, and what it hears from one.
//
// Call from any thread; no send waits. Callbacks run on "lpc_con" with no lock held
// and may send.
//
// Results of a send: 0 once the frame is written or queued; -6 for an id that is no
// node; LPC_SEND_FAILED (-14) without a usable connection, and then nothing is written.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "svc_rori_lan_pro_client/lpc_connection.h"

int rori_lan_pro_dp_send(std::string_view dev_virt_id, std::string_view dp_value);
// No `cid`: the device itself. An older device is always asked so.
int rori_lan_pro_dp_query(std::string_view dev_virt_id, std::string_view cid = {});
int rori_lan_pro_scene_exec(std::string_view dev_virt_id, std::string_view grp_id,
                            std::string_view sce_id);
int rori_lan_pro_rule_exec(std::string_view dev_virt_id, std::string_view rule_id);
int rori_lan_pro_cmd_send(std::string_view dev_virt_id, uint32_t type, std::string_view data,
                          uint32_t* seq = nullptr);

// Of reports and of answers to queries; `data` is one JSON object. Each replaces the
// one before.
using RORI_LAN_PRO_DP_CB = std::function<void(const std::string& dev_id, const std::string& data)>;
int rori_lan_pro_reg_dev_dpup_cb(RORI_LAN_PRO_DP_CB tell);
int rori_lan_pro_reg_dev_dp_query_cb(RORI_LAN_PRO_DP_CB tell);

// --- commands with an answer, and other frames; -1 before the init

// From here on a device that announces "local_key_update" is no longer wanted.
int lpc_cmd_async_init();

constexpr uint32_t LPC_CMD_TIMEOUT = 1;
struct LPC_CMD_RSP_S {
    std::string dev_id;
    uint32_t pro_type = 0;
    uint32_t result = 0;  // the answer's return code, or LPC_CMD_TIMEOUT after 2 s
    std::string data;
};

struct LPC_CMD_S {
    std::string dev_id;
    uint32_t pro_type = 0;
    std::string data;
    // Optional; called once if the send gave 0. An answer is known by the command's
    // sequence number, which gateways do not send back.
    std::function<void(const LPC_CMD_RSP_S& response)> on_response = {};
};
int lpc_cmd_send_async(const LPC_CMD_S& cmd);

// Of each frame of a subscribed type. -2: there are 4 callbacks, or 32 types.
int lpc_cmd_async_reg_rpt_cb(LPC_FRAME_CB tell);
int lpc_cmd_async_sub_cmd(uint32_t type);

// --- for "lpc_con"

void lpc_protocol_processor_on_frame(const LPC_FRAME_S& frame);
void lpc_node_tcp_heart_beat(std::span<const std::shared_ptr<LpcConnection>> connections);
int64_t lpc_cmd_async_check(int64_t now_ms);  // gives the time of the next time-out
