// A node of the registry: one sub-device, and what each module keeps about it.
//
// A node is shared, so it stays readable for whoever holds it after the device
// was deleted. It never comes back: a device that joins again gets a new node.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "gw_cntl/dev_if.h"

struct DEV_CNTL_S;

enum SUBDEV_STATE_E { SUBDEV_NOT_BOUND = 0, SUBDEV_BOUND = 1, SUBDEV_DELETED = 2 };

// What the Zigbee layer learns with every frame. Never stored.
struct SUBDEV_LINK_S {
    uint16_t node_id = 0;
    uint16_t parent_node_id = 0;
    int8_t rssi = 0;
    uint8_t lqi = 0;  // of the last hop
    std::string parent_id = {};
    bool reset_flag = false;  // a factory reset was sent to the device
};

struct SUBDEV_BIND_EXT_S {
    std::atomic<uint8_t> try_cnt = 0;       // failed binds; 3: given up
    std::atomic<uint8_t> upd_ver_stat = 0;  // failed version reports; 3: given up; 6: not stored
    std::atomic<bool> is_back = false;      // it was known before, and was paired again
};

// How far the latest change of the online state has come.
enum SUBDEV_REPT_STAT_E : uint8_t {
    SUBDEV_REPT_CHANGED = 0,
    SUBDEV_REPT_COLLECTED = 1,  // told in this process
    SUBDEV_REPT_SENT = 2,       // in the report `rept_seq`
    SUBDEV_REPT_DONE = 3,       // the cloud has it
};

constexpr uint32_t SUBDEV_HB_UNWATCHED = 0xFFFFFFFF;  // as a heartbeat timeout

// Times are those of plat_now_ms; none: never.
struct SUBDEV_HB_S {
    bool online = true;
    SUBDEV_REPT_STAT_E rept_stat = SUBDEV_REPT_CHANGED;
    uint32_t rept_seq = 0;
    std::optional<int64_t> hb_time;             // last heard
    uint32_t hb_timeout = SUBDEV_HB_UNWATCHED;  // seconds
    bool low_power = false;                     // never asked, offline after the timeout
    bool lp_offline = false;                    // stored as an offline low-power device
    uint32_t query_cnt = 0;                     // since it was last heard
    uint32_t query_max = 2;
    std::optional<int64_t> query_exhaust_time;  // when the count reached the maximum
    uint32_t offline_query_cnt = 0;
    std::optional<int64_t> next_query_time;  // while offline
    std::optional<int64_t> lan_rept_time;
};

// What the cloud and the application have said about its heartbeat.
struct SUBDEV_HB_ORDER_S {
    bool online = true;
    std::optional<int64_t> ol_time;  // of the last order to be online
    uint32_t hb_timeout = SUBDEV_HB_UNWATCHED;
    bool fake_online = false;
    bool fake_offline = false;
    bool query = false;
};

struct SUBDEV_TOPO_EXT_S {
    std::atomic<uint8_t> times = 0;           // failed requests for its details
    std::atomic<uint8_t> relation_times = 0;  // attempts of the Matter module
    std::atomic<uint8_t> bind_type = 0;       // "auto" of the message that added it
    std::atomic<int32_t> topo_flag = 0;       // 1: the cloud is still moving it here
};

constexpr size_t SUBDEV_EXT_SLOTS = 9;

struct SUBDEV_NODE_S {
    explicit SUBDEV_NODE_S(std::string dev_id) : id(std::move(dev_id)) {}

    DEV_IF_PTR dev_if() const;                     // never null
    std::shared_ptr<DEV_CNTL_S> dev_cntl() const;  // null until it is bound
    SUBDEV_STATE_E state() const;
    // Deleted, or left over from a former home: every change gives -6.
    bool is_gone() const;

    const std::string id;
    std::atomic<bool> dp_cache_pend = false;  // the cloud holds commands for it
    SUBDEV_BIND_EXT_S bind;
    SUBDEV_TOPO_EXT_S topo;
    SUBDEV_HB_S hb;              // under the lock of the heartbeat's state
    SUBDEV_HB_ORDER_S hb_order;  // under the lock of the heartbeat's settings

    // The registry's own, under its lock.
    struct {
        DEV_IF_PTR dev_if;
        std::shared_ptr<DEV_CNTL_S> dev_cntl;
        SUBDEV_STATE_E state = SUBDEV_NOT_BOUND;
        bool leaving = false;
        SUBDEV_LINK_S link;
        std::array<std::shared_ptr<void>, SUBDEV_EXT_SLOTS> ext_data;
    } core;
};
using SUBDEV_NODE_PTR = std::shared_ptr<SUBDEV_NODE_S>;
