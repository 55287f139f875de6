#include "subdev/mesh/mesh_adapter.h"

#include <algorithm>

#include "gw_cntl/gw_cntl.h"
#include "runtime/hex_text.h"
#include "runtime/number_text.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_core.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr int GROUPS_MAX = 32;
constexpr uint16_t FIRST_GROUP = 0xC000;
constexpr uint16_t CATEGORY_OWN_SETTING = 0x800;

struct SETTING_S {
    uint8_t first, second, single;
};
constexpr SETTING_S TO_GROUP = {7, 5, 7};
constexpr SETTING_S TO_NODE = {7, 0, 5};
constexpr SETTING_S USUAL = {4, 1, 0};

// A host that can't take a setting still sends the message.
void apply(const SETTING_S& setting) {
    (void)mesh_hal_two_byte_setting(setting.first, setting.second);
    (void)mesh_hal_one_byte_setting(setting.single);
}

int refuse(const char* why) {
    PR_ERR("%s", why);
    return OPRT_COM_ERROR;
}

int read_groups(const cJSON* answer, std::vector<uint16_t>& out) {
    const cJSON* ids = cJSON_GetObjectItem(answer, "localIds");
    if (!ids) return refuse("can not find localIds.");
    if (!cJSON_IsArray(ids)) return refuse("type IS NOT array.");
    PR_DEBUG("grp_list_num:%d.", cJSON_GetArraySize(ids));
    if (cJSON_GetArraySize(ids) > GROUPS_MAX) return refuse("grp sync list over limit max");

    std::vector<uint16_t> groups;
    for (const cJSON* id = ids->child; id; id = id->next) {
        const auto group = mesh_address_parse(cJSON_IsString(id) ? id->valuestring : "");
        if (!group) return refuse("get item failed.");
        groups.push_back(*group);
    }
    out = std::move(groups);
    return 0;
}

}  // namespace

std::optional<uint16_t> mesh_address_parse(std::string_view text) {
    return text.size() <= 4 ? number_of_text<uint16_t>(text, 16) : std::nullopt;
}

bool mesh_key_is_sound(std::string_view text) {
    return text.size() == 32 && is_hex_text(text);
}

std::string mesh_dev_id(uint16_t address) {
    return uni_format("%04x", address);
}

int rori_gw_bt_comm_get_node_key(MESH_NODE_KEY_S& node) {
    const std::string id = mesh_dev_id(node.address);
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) {
        PR_ERR("not find dev:%s", id.c_str());
        return OPRT_COM_ERROR;
    }
    node.mac = uni_ascs_to_hex(dev->sm_mac);
    if (mesh_key_is_sound(dev->sm_dev_key))
        std::ranges::copy(uni_ascs_to_hex(dev->sm_dev_key), node.dev_key.begin());
    return 0;
}

int rori_gw_bt_get_local_group_relation(std::string_view node_id, std::vector<uint16_t>& groups) {
    JSON_PTR answer;
    const int ret = rori_iot_httpc_common_post(
        "rori.device.sub.local.group.relation.get", "1.0", {}, get_gw_dev_id(),
        R"({"nodeId":)" + json_quoted(node_id) + '}', {}, &answer);
    if (ret == 0 && answer) return read_groups(answer.get(), groups);
    PR_ERR("httpc_common_post TI_GET_LOCAL_DEV_GROUP failed! op_ret:%d", ret);
    return ret != 0 ? ret : OPRT_COM_ERROR;
}

int mesh_hal_model_msg_send(const GROUP_MANAGE_MSG_S& msg, int path) {
    if (path != MESH_PATH_CONFIG && path != MESH_PATH_VENDOR) return OPRT_COM_ERROR;
    const bool own_setting =
        msg.category != MESH_NO_CATEGORY && msg.category & CATEGORY_OWN_SETTING;
    if (own_setting) apply(msg.request.dst >= FIRST_GROUP ? TO_GROUP : TO_NODE);
    const int ret =
        path == MESH_PATH_VENDOR ? mesh_hal_req_2004(msg.request) : mesh_hal_req_2005(msg.request);
    if (own_setting) apply(USUAL);
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

int mesh_reliable_model_msg_send(const GROUP_MANAGE_MSG_S& msg, bool wait, int path) {
    const int queued =
        wait ? rori_gw_reliable_trans_add_sync(msg) : rori_gw_reliable_trans_add(msg);
    return queued == 0 ? 0 : mesh_hal_model_msg_send(msg, path);
}
