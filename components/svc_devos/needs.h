// What the device OS calls in the LAN service above it. The first is a step of the reset,
// before its events; the others are how a registered handler answers its phone.
#pragma once

#include <cstdint>
#include <string_view>

// Ends the connection of every phone app on the LAN, and takes no new ones. Does
// not wait for that.
int lan_pro_cntl_close_all();

// Who sent the extension request that the LAN service is handling right now.
// Only its handler may ask; what answers later keeps the socket.
struct LAN_EXT_CMD_PARAM_S {
    int socket = -1;  // the number of the connection, which no later one gets
    uint32_t sequence = 0;
    uint32_t frame_type = 0;
    uint32_t extra = 0;  // length of the request
};
int lan_pro_cntl_get_ext_cmd_param(LAN_EXT_CMD_PARAM_S& out);

// What a handler returns that answers by itself.
constexpr int OPRT_LAN_NO_REPLY = -5379;

// One frame to one app. -5378: that socket is closed.
int lan_pro_cntl_send_to_socket(int socket, uint32_t sequence, uint32_t frame_type, uint32_t result,
                                std::string_view data);
