#include "rori_z3/groups/scene_list.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "rori_z3/dp_record.h"
#include "runtime/plat_clock.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"

namespace {

constexpr int64_t LIFE_MS = 30000;
constexpr size_t ENDPOINTS_MAX = 8;

using COPY_S = Z3_SCENE_DEV_S::COPY_S;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::map<std::string, Z3_SCENE_DEV_S, std::less<>> devices;
    int64_t until_ms = 0;
    int holds = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Every use of the list goes through here, so that none sees one that has ended.
void with_list(const auto& use) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool has_ended = !st.devices.empty() && st.holds == 0 && plat_now_ms() >= st.until_ms;
    if (has_ended) st.devices.clear();
    use(st);
    lock.unlock();
    if (has_ended) PR_DEBUG("clear scene device list success");
}

int book(std::string_view dev_id, const auto& change) {
    if (dev_id.empty()) {
        PR_ERR("device id is null");
        return OPRT_INVALID_PARM;
    }
    with_list([&](STATE_S& st) {
        change(st.devices[std::string(dev_id)]);
        st.until_ms = plat_now_ms() + LIFE_MS;
    });
    PR_DEBUG("__update_sce_list success");
    return 0;
}

void drop(std::vector<COPY_S>& copies, uint8_t dpid) {
    std::erase_if(copies, [dpid](const COPY_S& copy) { return copy.dpid == dpid; });
}

}  // namespace

int __update_sce_list(std::string_view dev_id, std::span<const uint8_t> endpoints) {
    PR_DEBUG("__update_sce_list start");
    return book(dev_id, [&](Z3_SCENE_DEV_S& dev) {
        for (const uint8_t endpoint : endpoints)
            if (dev.endpoints.size() < ENDPOINTS_MAX &&
                !std::ranges::count(dev.endpoints, endpoint))
                dev.endpoints.push_back(endpoint);
    });
}

void rori_z3_sce_told(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                      std::span<const TY_APS_FRAME_S> commands) {
    with_list([&](STATE_S& st) {
        const auto dev = st.devices.find(dev_id);
        if (dev == st.devices.end()) return;
        for (const OBJ_DP_S& dp : dps) {
            std::erase_if(dev->second.told, [&](const auto& old) { return old.dpid == dp.dpid; });
            dev->second.told.push_back(dp);
        }
        dev->second.commands.insert(dev->second.commands.end(), commands.begin(), commands.end());
    });
}

int rori_z3_sce_obj_dp_add(std::string_view dev_id, const OBJ_DP_S& dp) {
    if (dp.type >= PROP_STRUCT) {
        PR_ERR("data type error：%d.", dp.type);
        return OPRT_NOT_SUPPORTED;
    }
    ByteWriter record;
    if (const int ret = __buildTyComProOneDpData(dp, record)) return ret;
    return book(dev_id, [&](Z3_SCENE_DEV_S& dev) {
        drop(dev.objects, dp.dpid);
        dev.objects.push_back({dp.dpid, record.take()});
    });
}

int rori_z3_sce_raw_dp_add(std::string_view dev_id, const DP_RAW_CMD_S& raw) {
    ByteWriter record;
    if (const int ret = __buildTyComProOneDpData(raw, record)) return ret;
    return book(dev_id, [&](Z3_SCENE_DEV_S& dev) {
        drop(dev.raws, raw.dpid);
        dev.raws.insert(dev.raws.begin(), {raw.dpid, record.take()});
    });
}

int rori_z3_sce_dp_store(std::string_view dev_id, const Z3_CMD_S& cmd) {
    if (cmd.raw) return rori_z3_sce_raw_dp_add(dev_id, *cmd.raw);
    for (const OBJ_DP_S& dp : cmd.obj->dps) (void)rori_z3_sce_obj_dp_add(dev_id, dp);  // logs
    return 0;
}

std::optional<Z3_SCENE_DEV_S> __get_sce_dev_ep(std::string_view dev_id) {
    std::optional<Z3_SCENE_DEV_S> found;
    with_list([&](const STATE_S& st) {
        if (const auto it = st.devices.find(dev_id); it != st.devices.end()) found = it->second;
    });
    return found;
}

void rori_z3_sce_dev_del(std::string_view dev_id) {
    size_t gone = 0;
    size_t left = 0;
    with_list([&](STATE_S& st) {
        gone = std::erase_if(st.devices,
                             [&](const auto& entry) { return uni_same_text(entry.first, dev_id); });
        left = st.devices.size();
    });
    if (gone != 0) PR_DEBUG("del dev:%s, cur dev num:%zu", uni_printable(dev_id).c_str(), left);
}

SceneListHold::SceneListHold() {
    with_list([](STATE_S& st) { ++st.holds; });
}

SceneListHold::~SceneListHold() {
    with_list([](STATE_S& st) {
        --st.holds;
        st.until_ms = plat_now_ms() + LIFE_MS;
    });
}
