#include "rori_z3/models/endpoints.h"

#include <algorithm>
#include <utility>

#include "gw_cntl/dev_if.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/models/endpoint_map.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_ext_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr int GROUPS_PER_BASE = 10;

std::span<const Z3_MAPPED_ENDPOINT_S> map_of(std::string_view dev_id) {
    if (const DEV_IF_PTR dev = rori_z3_dev_find(dev_id)) return rori_z3_endpoint_map(dev->uddd);
    return {};
}

bool carries(const Z3_MAPPED_ENDPOINT_S& row, uint8_t dpid) {
    return std::ranges::count(row.dpids, dpid) != 0;
}

void add_once(std::vector<uint8_t>& endpoints, uint8_t endpoint) {
    if (!std::ranges::count(endpoints, endpoint)) endpoints.push_back(endpoint);
}

// In the order of the schema, until there are `most`.
std::vector<uint8_t> endpoints_in_use(const DEV_CNTL_S& cntl, std::string_view dev_id,
                                      size_t most) {
    std::vector<uint8_t> endpoints;
    for (const DP_CNTL_S& dp : cntl.dps) {
        uint8_t endpoint = 0;
        if (rori_z3_get_ep_by_dp(dev_id, dp.dp_desc.id, endpoint) != 0 || endpoint == 0) {
            PR_ERR("find ep by dp err. dpip = %d", dp.dp_desc.id);
            continue;
        }
        add_once(endpoints, endpoint);
        if (endpoints.size() >= most) break;
    }
    return endpoints;
}

}  // namespace

int rori_z3_get_ep_by_dp(std::string_view dev_id, uint8_t dpid, uint8_t& endpoint) {
    if (rori_z3_lua_get_dp_ep(dev_id, dpid, endpoint) == 0) {
        PR_DEBUG("Get ep from lua_file success. %s", std::string(dev_id).c_str());
        return 0;
    }
    for (const Z3_MAPPED_ENDPOINT_S& row : map_of(dev_id)) {
        if (!carries(row, dpid)) continue;
        endpoint = row.endpoint;
        return 0;
    }
    return OPRT_COM_ERROR;
}

int rori_z3_set_ep_by_dp(uint8_t dpid, TY_APS_FRAME_S& frame) {
    const std::string id = zb_eui64_text(frame.eui64);
    if (rori_z3_get_ep_by_dp(id, dpid, frame.dstEp) == 0) {
        PR_DEBUG("find the ep.:%d .", frame.dstEp);
        return 0;
    }
    PR_ERR("device:%s dpid[%d] can't find the ep.", id.c_str(), dpid);
    if (const DEV_IF_PTR dev = rori_iot_get_dev_if(id)) PR_ERR("uddd:%08x", unsigned(dev->uddd));
    return OPRT_COM_ERROR;
}

int rori_z3_get_grp_eps(std::string_view dev_id, std::vector<uint8_t>& endpoints) {
    if (rori_z3_lua_get_grp_eps(dev_id, endpoints) == 0) {
        PR_DEBUG("Get grp_eps from lua_file success. %s", std::string(dev_id).c_str());
        return 0;
    }
    const std::span<const Z3_MAPPED_ENDPOINT_S> map = map_of(dev_id);
    if (map.empty()) return OPRT_COM_ERROR;
    endpoints.clear();
    for (const Z3_MAPPED_ENDPOINT_S& row : map)
        if (row.grp_indx != Z3_NO_GROUP) add_once(endpoints, row.endpoint);
    return 0;
}

int rori_z3_get_dev_default_grp_eps(std::string_view dev_id, std::vector<uint8_t>& endpoints) {
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    if (rori_z3_uddd_is_ty_pro(dev->uddd) || rori_z3_uddd2_is_bcast_grp_del(dev->uddd2)) {
        PR_DEBUG("deivce add defult group");
        endpoints = {1};
        return 0;
    }
    std::vector<uint8_t> able;
    if (rori_z3_get_grp_eps(dev_id, able) != 0) {
        PR_ERR("can't find endpoints by devid");
        return OPRT_COM_ERROR;
    }
    const std::shared_ptr<DEV_CNTL_S> cntl = rori_iot_ext_get_dev_cntl(dev_id);
    if (!cntl) {
        PR_ERR("dev ctl is null");
        return OPRT_COM_ERROR;
    }
    endpoints = endpoints_in_use(*cntl, dev_id, able.size());
    if (endpoints.empty()) endpoints.push_back(1);
    return 0;
}

int get_grpindexs_by_enpoint(std::string_view dev_id, uint8_t endpoint, std::vector<int>& indexes) {
    if (rori_z3_lua_get_grp_index(dev_id, endpoint, indexes) == 0) {
        PR_DEBUG("Get grpIndexs from lua_file success. %s", std::string(dev_id).c_str());
        return 0;
    }
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    if (rori_z3_uddd_is_ty_pro(dev->uddd)) {
        indexes = {0};
        return 0;
    }
    const std::span<const Z3_MAPPED_ENDPOINT_S> map = rori_z3_endpoint_map(dev->uddd);
    if (map.empty()) return OPRT_COM_ERROR;
    indexes.clear();
    for (const Z3_MAPPED_ENDPOINT_S& row : map)
        if (row.endpoint == endpoint && row.grp_indx != Z3_NO_GROUP)
            indexes.push_back(row.grp_indx);
    return 0;
}

int rori_z3_get_grp_indx_by_uddd(uint32_t uddd, uint8_t dpid, int& index) {
    for (const Z3_MAPPED_ENDPOINT_S& row : rori_z3_endpoint_map(uddd)) {
        if (row.grp_indx == Z3_NO_GROUP || !carries(row, dpid)) continue;
        index = row.grp_indx;
        return 0;
    }
    return OPRT_COM_ERROR;
}

int rori_z3_get_ep_by_grp_indx(uint32_t uddd, uint16_t group_id, uint8_t& endpoint) {
    const std::span<const Z3_MAPPED_ENDPOINT_S> map = rori_z3_endpoint_map(uddd);
    const auto row =
        std::ranges::find(map, group_id % GROUPS_PER_BASE, &Z3_MAPPED_ENDPOINT_S::grp_indx);
    if (row == map.end()) {
        PR_ERR("Don't find ep.");
        return OPRT_COM_ERROR;
    }
    endpoint = row->endpoint;
    return 0;
}

int __get_grp_indexs(uint8_t dpid, const TY_APS_FRAME_S& frame, std::vector<int>& indexes) {
    if (frame.sendMode != Z3_SEND_GROUP) return 0;
    const std::string id = zb_eui64_text(frame.eui64);
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) {
        PR_ERR("maybe have some error dev_id:%s", id.c_str());
        return OPRT_COM_ERROR;
    }
    int index = 0;
    if (rori_z3_get_grp_indx_by_uddd(dev->uddd, dpid, index) != 0) {
        PR_DEBUG("can't find the idnex by ep. i:%d udd:%x dpid:%d ", 0, unsigned(dev->uddd), dpid);
        return OPRT_COM_ERROR;
    }
    indexes = {index};
    return 0;
}

bool rori_z3_dev_is_dimmable_switch(std::string_view dev_id) {
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    return dev && rori_z3_uddd_is_dimmable_switch(dev->uddd);
}

int rori_z3_grp_ctrl_send(uint8_t dpid, TY_APS_FRAME_S& frame) {
    if (rori_z3_set_ep_by_dp(dpid, frame) != 0) {
        PR_ERR("set rori aps frame data failed.");
        return OPRT_COM_ERROR;
    }
    if (frame.sendMode != Z3_SEND_GROUP) return rori_z3_send_zcl(frame);

    std::vector<int> indexes;
    if (__get_grp_indexs(dpid, frame, indexes) != 0) {
        PR_ERR("call __get_grp_indexs failed,dpid:%d", dpid);
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("index_cnt:%zu", indexes.size());
    int ret = 0;
    for (const int index : indexes) {
        const std::optional<uint16_t> group = rori_z3_group_id_add(frame.groupId, index);
        if (!group) return OPRT_INVALID_PARM;
        TY_APS_FRAME_S to_group = frame;
        to_group.groupId = *group;
        PR_DEBUG("control grp id is %d index:%d  ...", to_group.groupId, index);
        ret = rori_z3_send_zcl(to_group);
    }
    return ret;
}
