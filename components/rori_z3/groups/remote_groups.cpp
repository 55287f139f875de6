#include "rori_z3/groups/remote_groups.h"

#include <charconv>
#include <map>
#include <mutex>
#include <optional>

#include "group_scene/group_scene.h"
#include "rori_z3/clusters.h"
#include "rori_z3/groups/group_file.h"
#include "rori_z3/host_link.h"
#include "rori_z3/z3_work.h"
#include "runtime/bytes.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/number_text.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

namespace {

constexpr uint8_t GROUPS_CMD_RELATION = 0xF0;
constexpr int RELATIONS_MAX = 20;

struct STATE_S {
    std::mutex mtx;
    std::map<std::string, uint16_t, std::less<>> announced;  // by device id
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::optional<uint16_t> announced_group(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto found = st.announced.find(dev_id);
    return found == st.announced.end() ? std::nullopt : std::optional(found->second);
}

// 0: the token is another device's, or names no group.
uint16_t group_of(std::string_view token, std::string_view dev_id) {
    uint16_t group_id = 0;
    if (token.starts_with(dev_id) && token.size() > dev_id.size())
        std::from_chars(token.data() + dev_id.size() + 1, token.data() + token.size(), group_id);
    return group_id;
}

int send_relation(const EUI64& remote, std::vector<uint8_t> payload) {
    const int ret = rori_z3_send_zcl(rori_z3_frame_to(remote, Z3_CLUSTER_GROUPS, Z3_CMD_CLUSTER,
                                                      GROUPS_CMD_RELATION, std::move(payload)));
    if (ret != 0) PR_ERR("Z3 send group relationship error: %d", ret);
    return ret;
}

}  // namespace

int remote_grp_info_read(std::string_view dev_id, uint16_t& group_id) {
    std::vector<std::string> tokens;
    if (rori_z3_grp_file_read(tokens) != 0) return OPRT_COM_ERROR;
    for (const std::string& token : tokens)
        if ((group_id = group_of(token, dev_id)) != 0) return 0;

    const std::string id(dev_id);
    PR_DEBUG("can not find grp info:%s", id.c_str());
    group_id = 0;
    uint16_t scene_id = 0;
    (void)rori_iot_get_group_scene_by_dev(group_id, scene_id, 0, dev_id);  // then it stays 0
    if (group_id == 0) PR_DEBUG("can not find grp info:%s", id.c_str());
    return 0;
}

int remote_dimmable_scene_save_group(std::string_view dev_id, uint16_t group_id) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.announced[std::string(dev_id)] = group_id;
    return 0;
}

int remote_dimmable_scene_get_gid(std::string_view dev_id, uint16_t& group_id) {
    if (dev_id.empty()) {
        PR_ERR("remote_dimmable_scene_get_gid INVALID_PARM");
        return OPRT_INVALID_PARM;
    }
    const std::optional<uint16_t> announced = announced_group(dev_id);
    if (!announced) {
        PR_ERR("remote_dimmable_scene_get_giderror: %d", OPRT_NOT_FOUND);
        return OPRT_NOT_FOUND;
    }
    group_id = *announced;
    return 0;
}

int rori_z3_local_group_relation_reg() {
    return mqc_app_reg_ext_proto("localGroupRelation", rori_z3_local_group_relation_handle);
}

int rori_z3_local_group_relation_handle(const cJSON* request) {
    const std::optional<EUI64> remote = z3_eui64_parse(json_string(request, "nodeId"));
    if (!remote) {
        PR_ERR("nodeId params invailed");
        return OPRT_BAD_JSON;
    }
    std::vector<uint8_t> payload;
    if (const int ret = remote_dimmable_scene_get_group_relation(request, payload); ret != 0) {
        PR_ERR("remote_dimmable_scene_get_group_relation error: %d", ret);
        return OPRT_BAD_JSON;
    }
    return z3_work_post(std::bind_front(send_relation, *remote, payload));
}

int rori_z3_remote_group_relation_req(std::string_view dev_id) {
    const std::optional<EUI64> remote = z3_eui64_parse(dev_id);
    if (!remote) return OPRT_INVALID_PARM;
    const std::string body = R"({"nodeId":")" + std::string(dev_id) + R"(","type":0})";
    JSON_PTR answer;
    int ret = rori_iot_httpc_gw_common_post("rori.device.remote.local.relation.get", "1.0", body,
                                            {}, &answer);
    if (ret != 0 || !answer) {
        PR_ERR("remote_dimmable_scene_group_retry error:%d, data:%s", ret, body.c_str());
        return OPRT_COM_ERROR;
    }
    std::vector<uint8_t> payload;
    ret = remote_dimmable_scene_get_group_relation(answer.get(), payload);
    if (ret == 0) return send_relation(*remote, std::move(payload));
    PR_ERR("remote_dimmable_scene_get_group_relation error:%d", ret);
    return OPRT_BAD_JSON;
}

int remote_dimmable_scene_get_group_relation(const cJSON* object, std::vector<uint8_t>& payload) {
    const cJSON* locals = cJSON_GetObjectItem(object, "locals");
    const int count = cJSON_GetArraySize(locals);
    if (!cJSON_IsArray(locals) || count == 0) {
        PR_ERR("%s", cJSON_IsArray(locals) ? "grp_cnt params invailed" : "locals params invailed");
        return OPRT_BAD_JSON;
    }
    if (count > RELATIONS_MAX) {
        PR_ERR("buffer not have enough space");
        return OPRT_INVALID_PARM;
    }
    ByteWriter out;
    out.u8(uint8_t(count));
    const cJSON* local = nullptr;
    cJSON_ArrayForEach(local, locals) {
        uint16_t local_id = 0;
        const cJSON* order = cJSON_GetObjectItem(local, "order");
        if (!number_take(json_string(local, "localId"), local_id) || !cJSON_IsNumber(order)) {
            PR_ERR("p_localId  or p_order params invailed");
            return OPRT_BAD_JSON;
        }
        out.le16(local_id).u8(uint8_t(order->valueint));
    }
    payload = out.take();
    return 0;
}
