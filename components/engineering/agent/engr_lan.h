// The agent: serves the installer's tool on TCP 6668, in the place of the service for
// phones. Frames are 55AA with a CRC that nobody checks (lan/lan_frame.h); what they ask
// is in commands.h, how the tool finds the gateway in discovery.h.
//
// Texts travel in AES-128-ECB: under the MD5 of the setting "key" of "rori"."installer"
// until the tool has bound the gateway, then under the local key.
//
// One thread, "lpc_task", reads and handles the requests. Any thread may send, and none
// waits for a tool. A "socket" is the number of a connection, which is never used again.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engineering/agent/frame_types.h"
#include "smart_frame/dp_message.h"

constexpr int OPRT_ENGR_SHORT_SEND = -14;
constexpr int OPRT_ENGR_NO_TOOL = -940;
constexpr size_t ENGR_LAN_CLIENTS_MAX = 10;

int engr_lan_pro_cntl_init();  // 0 also the second time

int engr_lan_sock_num();          // connections, also failed ones that are not closed yet
int app_agent_engr_socket_num();  // without those

std::string engr_lan_key_now();

// To one tool. -925: its connection has failed or is gone; -14: it does now.
int __mlp_gw_tcp_send(int socket, uint32_t sequence, uint32_t type, uint32_t code,
                      std::string_view data, bool encrypt);
// In the clear, in numbered pieces of 1 KiB, and sleeps 300 ms after each.
int __mlp_gw_tcp_large_send(int socket, uint32_t sequence, uint32_t type, uint32_t code,
                            std::string_view data);

// To all tools, with the sequence number 0. 0 also when some of them fail; -940.
int engr_lan_data_report_cb(uint32_t type, uint32_t code, std::string_view text);
int app_agent_engr_send_by_lan(const SF_MSG_PTR& message);  // of data points; calls nobody back
