#include "subdev/cloud/subdev_group_upgrade.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <set>
#include <utility>

#include "gw_cntl/dp_types.h"
#include "runtime/tal_log.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/cloud/subdev_versions.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/reli_http.h"

namespace {

constexpr uint32_t PRO_UPGRADE_STATE = 16;
constexpr uint32_t PRO_GROUP_UPGRADE = 73;
constexpr uint32_t PRO_GROUP_RESULT = 74;
constexpr uint32_t ATTEMPTS = 3;
constexpr int STATUS_UPGRADING = 3;
constexpr int BAD_MEMBER = -9;
constexpr int ACTION_DELETE = 0, ACTION_ADD = 1;

struct GROUP_S {
    uint32_t gid = 0;
    uint8_t type = 0;
    bool operator==(const GROUP_S&) const = default;
};

struct UPGRADE_S {
    GROUP_S group;
    std::multiset<std::string> to_report = {};  // whose version is on its way to the cloud
    bool is_over = false;
};

struct STATE_S {
    std::mutex mtx;  // guards everything below, and what the upgrade holds
    SUBDEV_GROUP_UG_CBS_S cbs;
    std::shared_ptr<UPGRADE_S> current;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int refuse(const char* why) {
    PR_ERR("%s", why);
    return BAD_MEMBER;
}

SUBDEV_GROUP_UG_CBS_S callbacks() {
    const std::lock_guard lock(state().mtx);
    return state().cbs;
}

// --- the cloud's messages

bool read_group(const cJSON* data, const char* type_member, GROUP_S& out) {
    const double type = json_number(data, type_member, -1);
    const double gid = json_number(data, "gid", -1);
    if (type < 0 || type > UINT8_MAX || gid < 0 || gid > UINT32_MAX) return false;
    out = {uint32_t(gid), uint8_t(type)};
    return true;
}

const cJSON* data_of(const cJSON* message) {
    const cJSON* data = cJSON_GetObjectItem(message, "data");
    if (!data) PR_ERR("%s null", message ? "cjson" : "root_json");
    return data;
}

int read_order(const cJSON* data, SUBDEV_GROUP_UG_S& out) {
    const int action = json_int(data, "action", -1);
    if (action != ACTION_DELETE && action != ACTION_ADD)
        return refuse("json data action is invalid");
    GROUP_S group;
    if (!read_group(data, "type", group)) return refuse("json data type or gid is invalid");
    out = {uint32_t(action), group.type, group.gid};
    if (action == ACTION_DELETE) {
        PR_DEBUG("mq 73 del gid %u tp %d", unsigned(out.gid), out.type);
        return 0;
    }

    const cJSON* cids = cJSON_GetObjectItem(data, "cids");
    if (!cJSON_IsArray(cids)) return refuse("json data cids invalid");
    out.ids = json_strings(cids);
    if (out.ids.empty()) return refuse("json data cids size is 0");
    for (std::string& id : out.ids) id.resize(std::min(id.size(), DEV_ID_LEN));
    PR_DEBUG("mq 73 add gid %u tp %d size %u", unsigned(out.gid), out.type,
             unsigned(out.ids.size()));
    return 0;
}

int subdev_group_upgrade_mq_handle(cJSON* message) {
    PR_DEBUG("Rev mq Cmd 73 ");
    const auto take = callbacks().group_cmd;
    if (!take) return OPRT_COM_ERROR;
    const cJSON* data = data_of(message);
    if (!data) return OPRT_INVALID_PARM;
    SUBDEV_GROUP_UG_S order;
    const int ret = read_order(data, order);
    if (ret == 0) take(order);
    return ret;
}

int fetch_info(GROUP_S group, uint32_t attempt) {
    PR_DEBUG(" atop get up info cnt %d", int(attempt));
    JSON_PTR result;
    const int ret = subdev_group_upgrade_http_get(group.gid, group.type, result);
    if (ret != 0 || !cJSON_IsObject(result.get())) {
        PR_ERR(" atop get up infog err %d", ret);
        return ret != 0 ? ret : OPRT_COM_ERROR;
    }
    cJSON_DeleteItemFromObject(result.get(), "firmwareType");  // the group's counts
    cJSON_AddNumberToObject(result.get(), "firmwareType", group.type);
    SUBDEV_GROUP_UG_INFO_S info = {group.type, group.gid, {}};
    if (!rori_svc_upgrade_read_info(result.get(), info.firmware)) {
        PR_ERR(" parse up infog err %d", BAD_MEMBER);
        return BAD_MEMBER;
    }
    callbacks().upgrade_info(info);
    return 0;
}

// What names no group is left to the upgrade of single devices.
int on_upgrade_message(cJSON* message) {
    PR_DEBUG("Rev mq Cmd 15 ");
    const cJSON* data = data_of(message);
    if (!data) return OPRT_INVALID_PARM;
    GROUP_S group;
    if (!read_group(data, "firmwareType", group)) return BAD_MEMBER;
    return gw_reli_http_report_data(
        [group](uint32_t attempt) { return fetch_info(group, attempt); }, ATTEMPTS);
}

// --- reports

std::string state_text(GROUP_S group, const char* member, uint32_t value) {
    return R"({"gid":)" + std::to_string(group.gid) + R"(, "firmwareType":)" +
           std::to_string(group.type) + ", " + json_quoted(member) + ':' + std::to_string(value) +
           '}';
}

int publish_state(const char* what, const std::string& text) {
    PR_DEBUG("report %s:%s", what, text.c_str());
    const int ret = mqc_send_custom_mqtt_msg(PRO_UPGRADE_STATE, text);
    if (ret != 0) PR_ERR("mq report up progress ret %d", ret);
    return ret;
}

int report_over(GROUP_S group) {
    return publish_state("over", state_text(group, "status", 0));
}

void stop_awaiting(const std::shared_ptr<UPGRADE_S>& upgrade, const std::string& dev_id) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    upgrade->to_report.extract(dev_id);
    const size_t left = upgrade->to_report.size();
    const bool is_over = upgrade->is_over && st.current == upgrade;
    if (is_over && left == 0) st.current.reset();
    lock.unlock();
    PR_DEBUG("to rpt dev num %d b_rpt_over %d", int(left), is_over);
    if (is_over && left == 0) (void)report_over(upgrade->group);  // logs its failure
}

std::shared_ptr<UPGRADE_S> await_version(GROUP_S group, const std::string& dev_id) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_new = !st.current || st.current->group != group;
    if (is_new) st.current = std::make_shared<UPGRADE_S>(group);
    st.current->to_report.insert(dev_id);
    const auto upgrade = st.current;
    lock.unlock();
    if (is_new) PR_DEBUG("new gid %u, type %d ", unsigned(group.gid), group.type);
    return upgrade;
}

}  // namespace

int gw_subdev_group_upgrade_init(SUBDEV_GROUP_UG_CBS_S cbs) {
    PR_DEBUG("gw_subdev_group_upgrade_init");
    if (!cbs.group_cmd || !cbs.upgrade_info) {
        PR_ERR("param is NULL");
        return OPRT_INVALID_PARM;
    }
    std::unique_lock lock(state().mtx);
    if (!state().cbs.group_cmd) std::swap(state().cbs, cbs);
    lock.unlock();
    rori_svc_upgrade_reg_pre_cb(on_upgrade_message);
    return 0;
}

int subdev_group_upgrade_active() {
    PR_DEBUG("subdev_group_upgrade_active");
    // The gateway manager has just cleared it.
    if (callbacks().upgrade_info) rori_svc_upgrade_reg_pre_cb(on_upgrade_message);
    const int ret = iot_mqc_app_register_cb(PRO_GROUP_UPGRADE, subdev_group_upgrade_mq_handle);
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

int gw_subdev_grp_upgd_add_ret_rept(const SUBDEV_GROUP_UG_RET_S& result) {
    PR_DEBUG("gw_subdev_grp_upgd_add_ret_rept");
    std::string devices;
    for (const auto& [cid, ret] : result.devices) {
        if (!devices.empty()) devices += ',';
        devices += R"({"cid":)" + json_quoted(cid) + R"(,"ret":)" + std::to_string(ret) + '}';
    }
    const int ret = mqc_send_custom_mqtt_msg(
        PRO_GROUP_RESULT, R"({"gid":)" + std::to_string(result.gid) + R"(,"type":)" +
                              std::to_string(result.type) + R"(,"rets":{"gret":)" +
                              std::to_string(result.group_ret) + R"(, "devret":[)" + devices +
                              "]}}");
    if (ret != 0) PR_ERR("mq report add ret %d", ret);
    return ret;
}

int gw_subdev_grp_upgd_download_start(const FW_UG_S& firmware, GET_FILE_CB get_file,
                                      UPGRADE_NOTIFY_CB notify) {
    return rori_svc_upgrade_start("dev_no_use", firmware, std::move(get_file), std::move(notify),
                                  false, 0);
}

int gw_subdev_grp_upgd_doing_rept(uint32_t gid, uint8_t type) {
    const auto send = [=](uint32_t attempt) {
        PR_DEBUG("report atop up doing cnt %d ", int(attempt));
        const int ret = subdev_group_upgrade_http_status(gid, type, STATUS_UPGRADING);
        if (ret != 0) PR_ERR(" atop up doing err %d", ret);
        return ret;
    };
    return gw_reli_http_report_data(send, ATTEMPTS);
}

int gw_subdev_grp_upgd_progress_rept(uint32_t percent, uint32_t gid, uint8_t type) {
    return publish_state("progress", state_text({gid, type}, "progress", percent));
}

int gw_subdev_grp_upgd_new_ver_rept(uint32_t gid, uint8_t type, std::string_view dev_id,
                                    std::string_view ver, std::span<const SUBDEV_ATTR_S> attrs) {
    const std::string id(dev_id), version(ver);
    PR_DEBUG("grp up new ver gid %u, dev %s ver %s", unsigned(gid), id.c_str(), version.c_str());
    const int stored =
        gw_subdev_update_versions({.id = id, .ver = ver, .attrs = attrs, .local = true});

    std::vector<SUBDEV_ATTR_S> versions(attrs.begin(), attrs.end());
    if (versions.empty()) versions.push_back({type, version, ""});
    const auto upgrade = await_version({gid, type}, id);
    const auto send = [=](uint32_t attempt) {
        PR_DEBUG("report new version cur try %u gid:%u dev:%s ver:%s", unsigned(attempt),
                 unsigned(gid), id.c_str(), version.c_str());
        const int ret = subdev_group_upgrade_http_versions(gid, id, versions);
        if (ret != 0) PR_ERR("http grp up ver err %d", ret);
        if (ret == 0 || attempt >= ATTEMPTS) stop_awaiting(upgrade, id);
        return ret;
    };
    const int ret = gw_reli_http_report_data(send, ATTEMPTS);
    if (ret != 0) stop_awaiting(upgrade, id);
    return ret != 0 ? ret : stored;
}

int gw_subdev_grp_upgd_over(uint32_t gid, uint8_t type) {
    const GROUP_S group = {gid, type};
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_current = st.current && st.current->group == group;
    const size_t left = is_current ? st.current->to_report.size() : 0;
    if (left > 0) st.current->is_over = true;
    if (is_current && left == 0) st.current.reset();
    lock.unlock();
    PR_DEBUG("call group up over. num %d", int(left));
    return left > 0 ? 0 : report_over(group);
}
