#include "zigbee_svc/devices/zigbee_data_query.h"

#include <atomic>
#include <bitset>
#include <mutex>
#include <set>

#include "rori_z3/basic_commands.h"
#include "rori_z3/clusters.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/ids.h"
#include "rori_z3/models/endpoints.h"
#include "rori_z3/own_cluster/send.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_work.h"
#include "runtime/bytes.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "zigbee_svc/devices/query_maps.h"
#include "zigbee_svc/master_only/query_cache.h"
#include "zigbee_svc/reliable/rori_reliable_trd_dev.h"

namespace {

constexpr size_t IDS_MAX = 10;  // in one frame
constexpr uint8_t SCRIPT_MODE = 1;

using DPIDS = std::vector<uint8_t>;

struct STATE_S {
    std::atomic<uint16_t> seq = 0;
    std::mutex mtx;
    std::set<std::pair<std::string, DPIDS>> waiting;  // on "z3_work"
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Whether that is a change.
bool set_waiting(const DP_QUERY_S& query, bool is_waiting) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return is_waiting ? st.waiting.emplace(query.cid, query.dpid).second
                      : st.waiting.erase({query.cid, query.dpid}) != 0;
}

DP_QUERY_S each_id_once(DP_QUERY_S query) {
    std::bitset<256> seen;
    for (const uint8_t dpid : std::exchange(query.dpid, {})) {
        if (!seen[dpid]) query.dpid.push_back(dpid);
        seen.set(dpid);
    }
    return query;
}

int zigbee_private_dp_query_send(const TY_APS_FRAME_S& to, const DPIDS& dpids, uint8_t cmd) {
    return rori_z3_com_pro_send(to, ByteWriter().be16(state().seq++).bytes(dpids).view(), cmd);
}

int zigbee_std_dp_query(const DEV_IF_S& dev, const DPIDS& dpids, TY_APS_FRAME_S to) {
    const uint8_t kind = rori_z3_uddd_kind(dev.uddd);
    if (rori_z3_uddd_is_bridge_child(dev.uddd)) return rori_reliable_trd_dev_query(dev.id);
    if (kind != Z3_KIND_HA && kind != Z3_KIND_ZLL) {
        if (kind != Z3_KIND_BRIDGED) PR_WARN("Waring: don't susport ty profileid :0x%x.", kind);
        return OPRT_NOT_SUPPORTED;
    }
    std::vector<Z3_QUERY_READ_S> reads;
    const int ret = kind == Z3_KIND_HA ? zigbee_ha_dp_query(dev.uddd, dpids, reads)
                                       : zigbee_zll_dp_query(dev.uddd, reads);
    to.profileId = Z3_PROFILE_HA;
    for (const Z3_QUERY_READ_S& read : reads) {
        to.dstEp = read.endpoint;
        if (to.dstEp == 0 && rori_z3_set_ep_by_dp(read.dpid, to) != 0) to.dstEp = 1;
        (void)rori_z3_read_attrs(read.cluster, to.dstEp, read.attrs, to);  // logged; the others go
    }
    return ret;
}

int std_reliable_query(const DEV_IF_S& dev, const DPIDS& dpids, const TY_APS_FRAME_S& to) {
    DPIDS own, standard;
    for (const uint8_t dpid : dpids)
        (rori_z3_dp_is_cacheable(dev.uddd, dpid) ? own : standard).push_back(dpid);
    if (dpids.empty() || own.size() > IDS_MAX || standard.size() > IDS_MAX)
        return rori_z3_std_reliable_query(to);

    int ret = own.empty() ? 0 : zigbee_private_dp_query_send(to, own, COM_PRO_CMD_STD_QUERY);
    if (ret != 0) PR_ERR("Get device private dps error:%d.", ret);
    if (standard.empty()) return ret;
    ret = zigbee_std_dp_query(dev, standard, to);
    if (ret != 0) PR_ERR("Get device standard dps error:%d.", ret);
    return ret;
}

}  // namespace

int zigbee_dev_dp_query(const DP_QUERY_S& query) {
    return query.cmd_tp == DP_CMD_DAEMON ? zigbee_dp_query_cache(each_id_once(query))
                                         : zigbee_dev_dp_query_post(query);
}

int zigbee_dev_dp_query_post(const DP_QUERY_S& query) {
    if (!set_waiting(query, true)) return 0;
    const int ret = z3_work_post([query] {
        set_waiting(query, false);
        (void)zigbee_dev_dp_query_direct(query);  // who has asked misses the report
    });
    if (ret != 0) set_waiting(query, false);
    return ret;
}

int zigbee_dev_dp_query_direct(const DP_QUERY_S& asked) {
    const DEV_IF_PTR dev = rori_iot_get_dev_if(asked.cid);
    const std::optional<EUI64> eui64 = dev ? rori_z3_eui64_of(dev->id) : std::nullopt;
    if (!eui64) {
        PR_ERR("do not found device dev_id:%s", uni_printable(asked.cid).c_str());
        return OPRT_COM_ERROR;
    }
    const DP_QUERY_S query = each_id_once(asked);
    const auto script = rori_z3_get_lua_operature();
    if (script->dp_query && script->dp_query(query, SCRIPT_MODE, CLOUD_QUERY_TYPE) == 0) return 0;

    PR_DEBUG("data query devid: %s, uddd: 0x%08x, uddd2: 0x%08x", dev->id.c_str(),
             unsigned(dev->uddd), unsigned(dev->uddd2));
    const TY_APS_FRAME_S to = {.eui64 = *eui64,
                               .noApsRetry = rori_z3_uddd_is_sleepy(dev->uddd),
                               .queryFlag = CLOUD_QUERY_TYPE};
    if (rori_z3_uddd_is_mcu_query(dev->uddd, dev->uddd2)) return rori_z3_com_dp_query(query, to);
    if (rori_z3_uddd_is_std_reliable(dev->uddd)) return std_reliable_query(*dev, query.dpid, to);
    return zigbee_std_dp_query(*dev, query.dpid, to);
}

int rori_z3_com_dp_query(const DP_QUERY_S& query, const TY_APS_FRAME_S& to) {
    if (!query.dpid.empty() && query.dpid.size() <= IDS_MAX)
        return zigbee_private_dp_query_send(to, query.dpid, COM_PRO_CMD_LIST_QUERY);
    PR_ERR("rori_z3_com_dp_query count error, cnt %d.", int(query.dpid.size()));
    return OPRT_INVALID_PARM;
}
