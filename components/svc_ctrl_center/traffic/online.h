// Whether a device is online: each channel has its own code for it, and one flag follows.
//
// The panel knows best of the devices behind itself, then the cloud while it is connected;
// else any channel that says online is believed. Devices go offline with their gateway, and
// are fetched anew when it returns. Changes are told by "dev_online_update".
//
// Call from any thread: commands are applied on "cc_frame", in their order. Those for groups
// and unknown ids change nothing.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum TY_CTRL_CHANNEL_E : uint8_t {
    CTRL_CHANNEL_LAN = 0,  // also of what the panel feeds in itself
    CTRL_CHANNEL_CLOUD = 1,
    CTRL_CHANNEL_LOCAL = 7,
};

enum TY_CTRL_ONLINE_CODE_E : uint8_t {
    CTRL_ONLINE_UNKNOWN = 0,
    CTRL_OFFLINE = 1,
    CTRL_ONLINE = 2,
    CTRL_ONLINE_ASSUMED = 3,  // unless another channel says otherwise
};

enum TY_CTRL_ONLINE_SRC_E : uint8_t {
    CTRL_ONLINE_ATOP_GET_DEV = 0,  // a fetch
    CTRL_ONLINE_REPORT = 1,
    CTRL_ONLINE_MQ_DISCONNECT = 2,
    CTRL_ONLINE_LAN_DEV = 3,
    CTRL_ONLINE_MQ_DEV_UPDATE = 4,
    CTRL_ONLINE_MQ_SUB_DEV = 5,
    CTRL_ONLINE_LAN_SUB_DEV = 6,
    CTRL_ONLINE_LAN_NEW_DEV = 7,
    CTRL_ONLINE_MQ_NOTICE = 8,
    CTRL_ONLINE_LOCAL_IR = 9,
    CTRL_ONLINE_LOCAL_SUB_DEV = 10,
    CTRL_ONLINE_GW_BASE_RUN = 11,
    CTRL_ONLINE_LEFT_LOCAL_GW = 12,
    CTRL_ONLINE_LOCAL_CHECK = 13,
};

struct TY_CTRL_ONLINE_CMD_S {
    TY_CTRL_CHANNEL_E type;
    std::string id;
    TY_CTRL_ONLINE_CODE_E online;
    TY_CTRL_ONLINE_SRC_E src;
};

struct TY_CTRL_MUL_ONLINE_CMD_S {
    struct DEV_S {
        std::string id;
        TY_CTRL_ONLINE_CODE_E online;
    };
    TY_CTRL_CHANNEL_E type;
    TY_CTRL_ONLINE_SRC_E src;
    std::vector<DEV_S> devs;
    uint64_t asked_at = 0;  // of a fetch: cloud codes that messages have set since then stay

    // The device behind that gateway, if the mirror has it.
    void add_node(std::string_view gw_id, std::string_view node_id, TY_CTRL_ONLINE_CODE_E online);
};

int rori_ctrl_recv_dev_lan_online(const TY_CTRL_ONLINE_CMD_S& cmd);  // of any channel
int rori_ctrl_recv_dev_mul_online(TY_CTRL_MUL_ONLINE_CMD_S cmd);
int rori_ctrl_post_all_dev_offline();  // the cloud's codes count no more

void __dev_online_process(const TY_CTRL_ONLINE_CMD_S& cmd);  // at once; only on "cc_frame"
