#include "zigbee_svc/master_only/zigbee_subdev_dp_cache.h"

#include <map>

#include "rori_z3/needs/dp_cache.h"
#include "rori_z3/report/dp_report.h"
#include "smart_frame/dp_model.h"
#include "subdev/services/subdev_data_cache.h"

namespace {

constexpr uint8_t CACHE_TYPE = 3;
constexpr SUBDEV_CACHE_PARAM_S LIMITS = {.max_devices = 15, .max_items = 100, .timeout_s = 300};

struct OBJ_ITEM_S {
    OBJ_DP_S dp;
    uint8_t query_type;
};

struct RAW_ITEM_S {
    uint8_t dpid;
    std::vector<uint8_t> data;
    uint32_t timeout_s;
};

// The cache takes nothing of a device whose bind was not asked for, here and in the next.
int zigbee_subdev_raw_dp_cache_add(std::string_view dev_id, uint8_t dpid,
                                   std::span<const uint8_t> data, uint32_t timeout_s) {
    (void)gw_subdev_data_cache_add(CACHE_TYPE, dev_id, {},
                                   RAW_ITEM_S{dpid, {data.begin(), data.end()}, timeout_s});
    PR_DEBUG("rawdp cache add.devId:%s, dpid:%d, len: %d.", std::string(dev_id).c_str(), dpid,
             int(data.size()));
    return 0;
}

int zigbee_subdev_obj_dp_cache_add(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                                   uint8_t query_type) {
    for (const OBJ_DP_S& dp : dps) {
        (void)gw_subdev_data_cache_add(CACHE_TYPE, dev_id, {}, OBJ_ITEM_S{dp, query_type});
        PR_DEBUG("objdp cache add.devId:%s, query_type:%d, dpid:%d, Type:%d",
                 std::string(dev_id).c_str(), query_type, dp.dpid, dp.type);
    }
    return 0;
}

int zigbee_subdev_obj_dp_cache_add_nocntl(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                                          uint8_t query_type) {
    return get_dev_cntl(dev_id) ? 0 : zigbee_subdev_obj_dp_cache_add(dev_id, dps, query_type);
}

int zigbee_subdev_dp_cache_set_stat(std::string_view dev_id, uint8_t stat) {
    return gw_subdev_data_cache_set_stat(CACHE_TYPE, dev_id, SUBDEV_CACHE_STAT_E(stat));
}

// --- the replay: one device after the other, in one thread at a time

// 0: never, since the bind has made the record.
int64_t reported_ms(DEV_CNTL_S& dev, uint8_t dpid) {
    const DP_CNTL_S* dp = dev.find(dpid);
    const std::lock_guard lock(dev.mtx);
    return dp ? dp->update_ms : 0;
}

// The reports that were our own, to tell them from the device's.
struct REPLAYED_S {
    std::weak_ptr<DEV_CNTL_S> dev;
    std::map<uint8_t, int64_t> reported_ms = {};
};

void replay_object(const std::string& id, const OBJ_ITEM_S& item) {
    static auto* replayed = new REPLAYED_S;
    const std::shared_ptr<DEV_CNTL_S> dev = get_dev_cntl(id);
    if (!dev) return;
    if (replayed->dev.lock() != dev) *replayed = {dev};
    int64_t& ours_ms = replayed->reported_ms[item.dp.dpid];
    if (reported_ms(*dev, item.dp.dpid) != ours_ms) return;

    (void)rori_z3_dev_report_obj_dp_nohook(id, {&item.dp, 1}, item.query_type);  // the engine logs
    ours_ms = reported_ms(*dev, item.dp.dpid);
    PR_DEBUG("zigbee subdev dp cache report end. dev_id:%s Type:%d", id.c_str(), item.dp.type);
}

void zigbee_subdev_dp_cache_report(std::string_view dev_id, std::span<const uint8_t>,
                                   const std::any& item, int64_t) {
    const std::string id(dev_id);
    if (const auto* object = std::any_cast<OBJ_ITEM_S>(&item)) return replay_object(id, *object);
    const auto& raw = std::any_cast<const RAW_ITEM_S&>(item);
    (void)rori_z3_dev_report_raw_dp_nohook(id, raw.dpid, raw.data, raw.timeout_s);  // as above
    PR_DEBUG("zigbee subdev dp cache report end. dev_id:%s raw_dp_len:%d timeout:%d", id.c_str(),
             int(raw.data.size()), int(raw.timeout_s));
}

}  // namespace

int zigbee_subdev_dp_cache_init() {
    gw_subdev_data_cache_reg_cb(CACHE_TYPE, LIMITS, zigbee_subdev_dp_cache_report);
    return gw_subdev_data_cache_init();
}

const ZIGBEE_SUBDEV_DP_CACHE_OPS_S& zigbee_subdev_dp_cache_get_ops() {
    static const auto* ops =
        new ZIGBEE_SUBDEV_DP_CACHE_OPS_S{.raw_dp_add = zigbee_subdev_raw_dp_cache_add,
                                         .obj_dp_add = zigbee_subdev_obj_dp_cache_add,
                                         .obj_dp_add_nocntl = zigbee_subdev_obj_dp_cache_add_nocntl,
                                         .set_stat = zigbee_subdev_dp_cache_set_stat};
    return *ops;
}
