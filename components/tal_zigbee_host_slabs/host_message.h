// What the Zigbee host and the device layer say to each other: the types of
// their messages, and the payloads.
//
// The two may be different processes, so all goes as bytes, little-endian:
//
//   rori_msg_send_now(host_msg(FROM_HOST_E::channel, uint8_t{15}));
//
//   Z3_FORM_S form;
//   if (!host_decode(msg.payload, form)) return;  // too short, or a count is out of range
//
// A payload is one of the structs below, a TY_Z3_DEV_IF_S, an EUI64, a ZB_KEY or
// an integer of the width that its type names. A text is cut to its field.
// Nothing here has state. host_channel.h carries the messages.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/zigbee/zigbee_types.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

constexpr size_t Z3_MSG_SIZE = 1208;  // type, payload, delay
constexpr size_t Z3_PAYLOAD_MAX = 1200;

struct TY_Z3_MSG_S {
    uint32_t type = 0;
    std::vector<uint8_t> payload;
    uint32_t delay = 0;  // ms that a sender of the device layer pauses afterwards; 0: 100
};

// Behind each type: its payload, if it has one, and its answer.
enum class TO_HOST_E : uint32_t {
    form_network = 0x0001,   // Z3_FORM_S; network_info once it is up
    permit_join = 0x0002,    // uint16_t seconds; 0 and 0xFFFF close, 170: the long window
    network_info = 0x0003,   // network_info
    delete_device = 0x0004,  // Z3_DELETE_S
    send_frame = 0x0005,     // TY_APS_FRAME_S
    link_check = 0x0006,     // link_check
    time = 0x0007,           // Z3_TIME_S
    update_ncp = 0x0008,     // ncp_updated
    update_device = 0x0009,  // Z3_ID_S
    radio_test = 0x000B,     // Z3_RF_TEST_S; radio_test
    find_address = 0x000D,   // Z3_ID_S
    factory_reset = 0x0011,
    country_code = 0x0012,
    time_zone = 0x0013,  // int32_t seconds
    fault_replace = 0x0014,
    set_ncp_mac = 0x0015,       // Z3_ID_S
    whitelist = 0x0016,         // Z3_WHITELIST_S
    replacement_info = 0x0017,  // replacement_info
    mac_writable = 0x0019,
    recover_mac = 0x001A,
    left_over = 0x0020,            // EUI64: it is in the network, and not in the home
    scan = 0x0021,                 // uint32_t channel mask; scan
    set_channel = 0x0022,          // uint8_t
    get_channel = 0x0023,          // channel
    safe_mode = 0x1027,            // uint8_t
    debug_network_info = 0x2003,   // debug_network_info
    debug_update_ncp = 0x2008,     // debug_ncp_updated
    install_code = 0x2009,         // Z3_INSTALL_CODE_S
    debug_node_id = 0x2011,        // Z3_ID_S; debug_node_id
    cca = 0x2012,                  // uint8_t grade
    force_key = 0x2020,            // ZB_KEY
    force_frame_counter = 0x2021,  // uint32_t
    force_key_sequence = 0x2022,   // uint32_t
    force_apply = 0x202F,
    print_counters = 0x20F0,
    tx_power = 0x20F1,        // int8_t dBm
    route = 0x20F3,           // Z3_ROUTE_REQUEST_S; route, link_quality
    node_list = 0x20F4,       // node_list
    force_tx_power = 0x300B,  // int8_t dBm; 0 ends it
};

enum class FROM_HOST_E : uint32_t {
    replacement_info = 0x0014,  // TAL_ZG_NWK_INFO_S
    network_saved = 0x0018,
    joined = 0x1001,        // TY_Z3_DEV_IF_S
    leave = 0x1002,         // TY_APS_FRAME_S; the host never sends it
    network_info = 0x1003,  // TAL_ZG_NWK_INFO_S
    frame = 0x1004,         // TY_APS_FRAME_S
    heard = 0x1005,         // TY_APS_FRAME_S; cmdId 0xFF: sendMode is the version
    link_check = 0x1006,    // Z3_VERSION_S
    time_request = 0x1007,
    ncp_updated = 0x1008,         // uint8_t: 1 done, 0 not
    update_end = 0x1009,          // Z3_OTA_END_S
    update_progress = 0x100A,     // Z3_OTA_PROGRESS_S
    radio_test = 0x100C,          // uint16_t packets received
    reset_result = 0x100E,        // TY_APS_FRAME_S; cmdId 0xFF, sendMode is Basic 0xFFFE
    identify = 0x100F,            // uint16_t seconds
    device_log = 0x1010,          // Z3_DEVICE_LOG_S
    ncp_version = 0x1011,         // Z3_NCP_VER_S, once in a run
    left = 0x1012,                // Z3_LEFT_S
    heard_again = 0x1013,         // as `heard`; the device's state should be asked for
    scan = 0x1015,                // Z3_SCAN_S
    channel = 0x1016,             // uint8_t
    changed = 0x1017,             // TY_Z3_DEV_IF_S; the host never sends it
    sdk_version = 0x1018,         // Z3_SDK_VERSION_S
    leave_sent = 0x101A,          // Z3_LEAVE_SENT_S
    described = 0x101B,           // TY_Z3_DEV_IF_S
    mcu_version = 0x101C,         // Z3_MCU_VERSION_S
    operate = 0x1020,             // Z3_OPERATE_S
    heartbeat_time = 0x1025,      // Z3_HEARTBEAT_TIME_S
    rejoined = 0x1026,            // EUI64
    group_scene = 0x2010,         // Z3_GROUP_SCENE_S
    echo = 0x2013,                // from a diagnostic program; debug_echo
    link_quality = 0x20F2,        // Z3_LINK_QUALITY_S
    route = 0x20F3,               // Z3_ROUTE_S
    node_list = 0x20F4,           // Z3_NODE_LIST_S
    debug_network_info = 0x3003,  // TAL_ZG_NWK_INFO_S; also to the debug port, without the key
    debug_ncp_updated = 0x3008,   // as ncp_updated, to the debug port
    stack_up = 0x300C,            // uint8_t 0x90
    debug_node_id = 0x3011,       // a text, to the debug port
    debug_echo = 0x3013,          // from the device layer to the debug port
    device_limit = 0xFF01,        // uint8_t, from a diagnostic program
    user_command = 0xFF02,        // a JSON text and a NUL, from a diagnostic program
};

// --- A frame on the air, in either direction

constexpr uint8_t Z3_CMD_GLOBAL = 1;   // cmdType: a profile-wide ZCL command
constexpr uint8_t Z3_CMD_CLUSTER = 2;  // a cluster's own command
constexpr uint8_t Z3_CMD_ZDO = 3;      // `data` is the whole frame

constexpr uint8_t Z3_SEND_UNICAST = 0;  // sendMode
constexpr uint8_t Z3_SEND_GROUP = 1;
constexpr uint8_t Z3_SEND_BROADCAST = 2;

constexpr uint8_t Z3_CMD_ID_VALUE = 0xFF;  // cmdId of a notice whose sendMode holds a value

constexpr size_t Z3_FRAME_DOWN_MAX = 1136;  // bytes of `data`
constexpr size_t Z3_FRAME_UP_MAX = 1135;

struct TY_APS_FRAME_S {
    EUI64 eui64{};
    uint16_t nodeId = 0;  // the sender's; for a command the host finds it
    uint16_t profileId = 0;
    uint16_t clusterId = 0;
    uint16_t groupId = 0;
    uint16_t mfrCode = 0;  // not 0: a maker's own command
    uint8_t srcEp = 0;
    uint8_t dstEp = 0;
    uint8_t cmdType = 0;
    uint8_t cmdId = 0;
    uint8_t sendMode = 0;
    uint8_t zclSeq = 0;      // of a received frame
    uint8_t defaultRsp = 0;  // not 0: ask for a default response
    uint8_t trigDpId = 0;    // the device layer's own
    uint8_t lastHopLqi = 0;
    bool restarted = false;  // in `heard` and `heard_again`: the device has just started
    uint16_t keepMs = 0;     // how long the radio keeps it for a sleeper; 0: as long as usual
    bool noApsRetry = false;
    bool broadcast = false;       // whatever sendMode says
    bool anyEndpoint = false;     // find the node even if it is not known to have dstEp
    bool routeRefresh = false;    // in `heard`: the host has asked for new routes
    uint32_t queryFlag = 0;       // the device layer's own
    uint32_t seqNum = 0;          // for the trace lines; 0: none
    uint8_t traceLink = 0;        // 0: the flow of a device reset, 1: of a command
    std::vector<uint8_t> data{};  // behind the ZCL header

    uint16_t msgLen() const { return uint16_t(data.size()); }
};

// --- To the host

struct Z3_ID_S {
    std::string id;  // a device's or the radio's EUI-64 as text
};

struct Z3_FORM_S {
    bool isAuto = false;  // the host chooses PAN id and channel
    bool centralizedNetwork = false;
    uint16_t panId = 0;
    int8_t radioTxPower = 0;
    uint8_t channel = 0;
    uint8_t cca_grade = 0;
};

struct Z3_DELETE_S {
    std::string id;
    bool no_retry = false;
    uint16_t node_id = 0;     // for a device that the host's table doesn't hold
    uint16_t profile_id = 0;  // 0xA1E0: a Green Power device
};

struct Z3_TIME_S {
    uint32_t uni_time = 0;  // this and the next count from the year 2000
    uint32_t local_time = 0;
    uint32_t posix_time = 0;
    int32_t zone_s = 0;
};

constexpr uint8_t Z3_RF_TEST_STOP = 255;
constexpr uint16_t Z3_RF_TEST_ENDLESS = 0xFFFF;
struct Z3_RF_TEST_S {
    uint8_t type = 0;  // 0: only send
    uint8_t channel = 0;
    uint16_t numPackets = 0;
    int8_t power = 0;
    std::vector<uint8_t> packet{};  // at most 16 bytes
};

struct Z3_WHITELIST_S {
    uint32_t valid_s = 0;
    std::string id;
};

struct Z3_INSTALL_CODE_S {
    EUI64 eui64{};
    std::array<uint8_t, 18> code{};  // with its CRC
    uint32_t code_len = 0;
    uint32_t index = 0;
    uint32_t window_s = 0;  // 0 closes
};

constexpr uint16_t Z3_ROUTE_ONE = 1;  // and the link quality along it
constexpr uint16_t Z3_ROUTE_ALL = 2;  // no route: the link quality of all nodes
constexpr uint16_t Z3_ROUTE_ONLY = 0xFFFF;
struct Z3_ROUTE_REQUEST_S {
    uint16_t retrieveFlag = 0;
    std::string id;
};

// --- From the host

struct TAL_ZG_NWK_INFO_S {
    std::string nodeEuiStr{};  // the radio's
    uint16_t nodeId = 0;
    uint16_t panId = 0;
    std::string extendedPanId{};
    ZB_KEY nwk_key{};
    uint8_t channel = 0;
    std::string ver{};
    uint32_t netStatus = 0;  // in a message: HOST_NETWORK_E, so 3 is up
    uint16_t manufacturer_code = 0;
    int8_t radioTxPower = 0;
};

struct Z3_VERSION_S {
    std::string ver;
};

struct Z3_NCP_VER_S {
    std::string ver;
    uint16_t manufacturer_code = 0;
};

struct Z3_OTA_END_S {
    EUI64 eui64{};
    uint8_t status = 0;
    uint32_t version = 0;
};

struct Z3_OTA_PROGRESS_S {
    EUI64 eui64{};
    uint32_t offset = 0;
};

struct Z3_DEVICE_LOG_S {
    struct RECORD_S {
        uint32_t time = 0;  // POSIX; 0: unknown
        int32_t code = 0;
    };
    std::string id;
    uint32_t record_size = 8;
    std::vector<RECORD_S> records{};
};

struct Z3_LEFT_S {
    std::string id;
    uint8_t deleted = 0;  // 1: by the application
};

struct Z3_SCAN_S {
    struct RESULT_S {
        uint16_t pan_id = 0;  // 0xFFFF: the channel's energy
        uint8_t channel = 0;
        int8_t rssi = 0;
        uint8_t lqi = 0;
    };
    std::vector<RESULT_S> results;
};

struct Z3_SDK_VERSION_S {
    EUI64 eui64{};
    std::string text;  // any bytes
};

struct Z3_LEAVE_SENT_S {
    EUI64 eui64{};
    uint16_t node_id = 0;
    uint8_t result = 0;
};

struct Z3_MCU_VERSION_S {
    EUI64 eui64{};
    uint8_t version = 0;
};

constexpr uint8_t Z3_OPERATE_REBOOT = 1;
constexpr uint8_t Z3_OPERATE_NCP_RESET = 2;
constexpr uint8_t Z3_OPERATE_BOOTLOADER = 3;
struct Z3_OPERATE_S {
    uint8_t operation = 0;
    uint8_t argument = 0;
};

struct Z3_HEARTBEAT_TIME_S {
    EUI64 eui64{};
    std::vector<uint8_t> value;  // of Basic 0xFFCF
};

struct Z3_GROUP_SCENE_S {
    uint16_t group_id = 0;
    uint16_t scene_id = 0;
    uint16_t cluster_id = 0;
    std::vector<uint8_t> zcl{};  // with its header; at most 32 bytes
};

struct Z3_LINK_QUALITY_S {
    std::string id;
    int8_t rssi = 0;
    uint8_t lqi = 0;
    uint16_t node_id = 0;
    uint16_t parent_node_id = 0;
};

constexpr size_t Z3_ROUTE_HOPS_MAX = 59;
struct Z3_ROUTE_S {
    struct HOP_S {
        std::string id;  // empty: not known
        uint16_t node_id = 0;
    };
    uint8_t index = 0;  // in the source route table; 0xFF after Z3_ROUTE_ONLY
    uint8_t total = 0;
    std::vector<HOP_S> hops{};  // from the device on; the last is the coordinator, all zero
};

constexpr size_t Z3_NODE_LIST_MAX = 100;
struct Z3_NODE_LIST_S {
    uint8_t packages = 0;
    uint8_t index = 0;
    uint8_t total = 0;  // nodes in all packages
    std::vector<EUI64> nodes{};
};

// --- To bytes and back

template <class PAYLOAD>
std::vector<uint8_t> host_encode(const PAYLOAD& payload);

// Bytes behind the payload are ignored. On failure `out` is as before.
template <class PAYLOAD>
[[nodiscard]] bool host_decode(std::span<const uint8_t> bytes, PAYLOAD& out);

template <>
std::vector<uint8_t> host_encode(const TY_Z3_DEV_IF_S& payload);
template <>
bool host_decode(std::span<const uint8_t> bytes, TY_Z3_DEV_IF_S& out);

template <class TYPE>
concept HOST_MSG_TYPE = std::same_as<TYPE, TO_HOST_E> || std::same_as<TYPE, FROM_HOST_E>;

TY_Z3_MSG_S host_msg(HOST_MSG_TYPE auto type) {
    return {uint32_t(type), {}};
}
TY_Z3_MSG_S host_msg(HOST_MSG_TYPE auto type, const auto& payload) {
    return {uint32_t(type), host_encode(payload)};
}

// Always Z3_MSG_SIZE bytes; none when the payload is too long.
std::vector<uint8_t> host_datagram_encode(const TY_Z3_MSG_S& msg);
// A datagram may end early: the payload is what it holds, never the delay.
[[nodiscard]] bool host_datagram_decode(std::span<const uint8_t> bytes, TY_Z3_MSG_S& out);

// --- Trace lines, by which a log shows how far a frame has come
//
//   PR_FLOW(zb_flow::host_app_rcv, 0, " [ devId:%s ]", id.c_str());

struct TRACE_POINT_S {
    const char* flow;
    unsigned step;
    const char* name;
};

#define PR_FLOW(point, err, detail, ...)                                                     \
    PR_DEBUG("%s | %s | P:%u | %s | ERR:%d |" detail, "SUB_DEV", (point).flow, (point).step, \
             (point).name, err __VA_OPT__(, ) __VA_ARGS__)

namespace zb_flow {

constexpr TRACE_POINT_S host_cmd_rcv{"ZB_UP_HOST", 0, "zb_host_cmd_rcv"};
constexpr TRACE_POINT_S host_app_rcv{"ZB_UP_HOST", 1, "zb_host_app_rcv"};
constexpr TRACE_POINT_S gateway_rcv{"ZB_UP_GATEWAY", 2, "zb_gateway_rcv"};
constexpr TRACE_POINT_S gateway_up{"ZB_UP_GATEWAY", 3, "zb_gateway_up"};
constexpr TRACE_POINT_S gateway_end{"ZB_UP_GATEWAY", 4, "zb_gateway_end"};

constexpr TRACE_POINT_S gateway_rev_date{"ZB_DW_GATEWAY", 0, "zb_gateway_rev_date"};
constexpr TRACE_POINT_S gateway_send_data_cmd{"ZB_DW_GATEWAY", 1, "zb_gateway_send_data_cmd"};
constexpr TRACE_POINT_S host_rev_data_cmd{"ZB_DW_HOST", 2, "zb_host_rev_data_cmd"};
constexpr TRACE_POINT_S host_slabs_send{"ZB_DW_HOST", 3, "zb_host_slabs_send"};

constexpr TRACE_POINT_S gateway_rev_add_cmd{"ZB_ADD_GATEWAY", 0, "zb_gateway_rev_add_cmd"};
constexpr TRACE_POINT_S gateway_to_host_add_cmd{"ZB_ADD_GATEWAY", 1, "zb_gateway_to_host_add_cmd"};
constexpr TRACE_POINT_S host_join_open_add{"ZB_ADD_HOST", 2, "zb_host_join_open_add"};
constexpr TRACE_POINT_S host_rcv_announce{"ZB_ADD_HOST", 3, "zb_host_rcv_announce"};
constexpr TRACE_POINT_S host_fast_dev_join{"ZB_ADD_HOST", 4, "zb_host_fast_dev_join"};
constexpr TRACE_POINT_S gateway_dev_join{"ZB_ADD_GATEWAY", 5, "zb_gateway_dev_join"};

constexpr TRACE_POINT_S gateway_rev_del_cmd{"ZB_DEL_GATEWAY", 0, "zb_gateway_rev_del_cmd"};
constexpr TRACE_POINT_S gateway_send_add_cmd{"ZB_DEL_GATEWAY", 1, "zb_gateway_send_add_cmd"};
constexpr TRACE_POINT_S host_send_leave_rqt{"ZB_DEL_HOST", 2, "zb_host_send_leave_rqt"};
constexpr TRACE_POINT_S host_app_del_dev{"ZB_DEL_HOST", 3, "zb_host_app_del_dev"};

constexpr TRACE_POINT_S gateway_sp_typrofile{"ZB_RS_GATEWAY", 0, "zb_gateway_sp_typrofile"};
constexpr TRACE_POINT_S gateway_send_reset_cmd{"ZB_RS_GATEWAY", 1, "zb_gateway_send_reset_cmd"};
constexpr TRACE_POINT_S host_rev_rs_cmd{"ZB_RS_HOST", 2, "zb_host_rev_rs_cmd"};
constexpr TRACE_POINT_S host_send_rs_cmd{"ZB_RS_HOST", 3, "zb_host_send_rs_cmd"};

constexpr TRACE_POINT_S gateway_rep_dev_off{"ZB_OFF_GATEWAY", 0, "zb_gateway_rep_dev_off"};

}  // namespace zb_flow
