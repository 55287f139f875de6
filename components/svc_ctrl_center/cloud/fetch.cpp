#include "svc_ctrl_center/cloud/fetch.h"

#include <mutex>
#include <set>
#include <utility>

#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/device_object.h"
#include "svc_ctrl_center/cloud/display.h"
#include "svc_ctrl_center/cloud/fetch_products.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/cloud/topics.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/needs.h"
#include "svc_ctrl_center/traffic/online.h"

namespace {

using RENAMED = std::vector<TY_CTRL_DEV_NAME_EVENT_S>;

// A device list, and what held when it was asked for.
struct LIST_S {
    HOME_NO home = ctrl_home();
    uint64_t asked_at = ctrl_frame_count();
    JSON_PTR objects;
};

std::set<std::string> texts_of(const cJSON* objects, const char* member) {
    std::set<std::string> texts;
    const cJSON* object = nullptr;
    cJSON_ArrayForEach(object, objects) texts.insert(json_string(object, member));
    return texts;
}

void add_all(const LIST_S& list, RENAMED& renamed) {
    PR_DEBUG("get dev_cnt: %d", cJSON_GetArraySize(list.objects.get()));
    const cJSON* object = nullptr;
    cJSON_ArrayForEach(object, list.objects) {
        CTRL_DEV_PARSED_S parsed;
        if (const int ret = __parse_dev_unlock(object, list.asked_at, 0, parsed))
            PR_ERR("parse dev data error: %d", ret);
        else if (parsed.is_renamed)
            renamed.push_back({parsed.id, parsed.name});
    }
}

void delete_others(const LIST_S& list) {
    const std::set<std::string> listed = texts_of(list.objects.get(), "devId");
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs()) {
        const std::string& id = dev->dev_if.id;
        if (dev->type != TY_CTRL_DEV_TYPE_DEV || listed.contains(id)) continue;
        PR_NOTICE("delete cache dev: %s name: %s", id.c_str(), uni_printable(dev->name).c_str());
        (void)ctrl_dev_erase(id);  // or it is gone already
    }
}

void add_online(const cJSON* object, TY_CTRL_MUL_ONLINE_CMD_S& cmd) {
    const std::string id = json_string(object, "devId");
    const cJSON* online = cJSON_GetObjectItem(object, "cloudOnline");
    if (cJSON_IsBool(online))
        cmd.devs.push_back({id, cJSON_IsTrue(online) ? CTRL_ONLINE : CTRL_OFFLINE});
    else
        PR_ERR("id:%s online type:%d err", uni_printable(id).c_str(), online ? online->type : 0);
}

// Its products come first, so that each device gets its DPs.
int take_list(const LIST_S& list, bool is_whole_home, RENAMED& renamed) {
    if (!cJSON_IsArray(list.objects.get())) return OPRT_CTRL_BAD_FORM;
    LOG_CALL(__rori_ctrl_get_unkown_pid(texts_of(list.objects.get(), "productId")));
    const int ret = ctrl_home_change(list.home, [&] {
        add_all(list, renamed);
        if (is_whole_home) delete_others(list);
        return OPRT_OK;
    });
    if (ret != OPRT_OK) return ret;
    ctrl_topics_follow();

    TY_CTRL_MUL_ONLINE_CMD_S cmd = {
        CTRL_CHANNEL_CLOUD, CTRL_ONLINE_ATOP_GET_DEV, {}, list.asked_at};
    const cJSON* object = nullptr;
    cJSON_ArrayForEach(object, list.objects) add_online(object, cmd);
    LOG_CALL(rori_ctrl_recv_dev_mul_online(std::move(cmd)));
    return OPRT_OK;
}

int get_dev_list() {
    PR_DEBUG("START SYNC MODULE: __get_dev_list");
    LIST_S list;
    RENAMED renamed;
    int ret =
        rori_ctrl_http_post("rori.device.screen.home.device.all", "1.0", {}, {}, {}, &list.objects);
    if (ret == OPRT_OK) ret = take_list(list, true, renamed);
    if (ret != OPRT_OK) {
        PR_ERR("call __get_dev_list() return %d", ret);
        return ret;
    }
    for (const TY_CTRL_DEV_NAME_EVENT_S& name : renamed)
        rori_ctrl_publish(TY_EVENT_DEV_NAME_UPDATE, &name);
    PR_DEBUG(" END  SYNC MODULE: __get_dev_list");
    return OPRT_OK;
}

// --- devices whose messages came before their records

constexpr size_t MISSED_MAX = 256;

struct MISSED_S {
    std::mutex mtx;
    std::set<std::pair<std::string, std::string>> devs;  // a job is posted while there are any
};

// Never destroyed: threads may still use it while the process exits.
MISSED_S& missed() {
    static auto* st = new MISSED_S;
    return *st;
}

void fetch_missed() {
    MISSED_S& st = missed();
    std::unique_lock lock(st.mtx);
    const auto devs = std::exchange(st.devs, {});
    lock.unlock();
    for (const auto& [id, node_id] : devs)
        if (const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id, node_id))
            ctrl_sync_after("rori_ctrl_http_get_dev(id)", rori_ctrl_http_get_dev(dev->dev_if.id));
}

}  // namespace

int rori_ctrl_http_get_dev_and_group() {
    const int ret = get_dev_list();
    rori_ctrl_publish(TY_EVENT_CC_DP_SYNC);
    return ret;
}

int rori_ctrl_http_get_dev_list(bool force) {
    PR_DEBUG("START SYNC DEV #1");
    const int list_ret = rori_ctrl_http_get_dev_and_group();
    PR_DEBUG("START SYNC DEV #3");
    const int display_ret = rori_ctrl_http_get_show_dev_id_list({}, force);
    if (display_ret == OPRT_OK) PR_DEBUG("START SYNC DEV #5");
    return list_ret != OPRT_OK ? list_ret : display_ret;
}

int rori_ctrl_http_get_sub_dev(std::string_view gw_id) {
    const std::string shown = uni_printable(gw_id);
    LIST_S list;
    const std::string body = R"({"gwId":)" + json_quoted(gw_id) + "}";
    if (const int ret = rori_ctrl_http_post("rori.device.screen.sub.devices.get", "1.0", {}, body,
                                            {}, &list.objects)) {
        PR_ERR("id %s get dev error: %d", shown.c_str(), ret);
        return ret;
    }
    if (!list.objects || (cJSON_IsArray(list.objects.get()) && !list.objects->child)) {
        PR_DEBUG(list.objects ? "id %s not find dev" : "id %s get no sub dev", shown.c_str());
        return OPRT_OK;
    }
    PR_DEBUG("get sub dev:%s cnt: %d", shown.c_str(), cJSON_GetArraySize(list.objects.get()));
    RENAMED renamed;  // the events below cover the names
    if (const int ret = take_list(list, false, renamed)) return ret;
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_ALL);
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_DEVICES);
    return OPRT_OK;
}

int rori_ctrl_http_get_dev(std::string_view id, bool* is_updated) {
    if (id.empty()) return OPRT_INVALID_PARM;
    TY_CTRL_MUL_ONLINE_CMD_S cmd = {
        CTRL_CHANNEL_CLOUD, CTRL_ONLINE_ATOP_GET_DEV, {}, ctrl_frame_count()};
    CTRL_DEV_PARSED_S parsed;
    const auto apply = [&](const cJSON* object) {
        int32_t& cur_seq = ctrl_display_next_seq();
        if (const int ret = __parse_dev_unlock(object, cmd.asked_at, cur_seq, parsed)) {
            PR_ERR("parse dev error: %d", ret);
            return OPRT_COM_ERROR;
        }
        PR_DEBUG("dev id:%s, update:%d, SEQ %u.", parsed.id.c_str(), parsed.is_updated, cur_seq);
        if (!parsed.is_updated) ++cur_seq;
        add_online(object, cmd);
        return OPRT_OK;
    };
    const std::string body = R"({"devId":)" + json_quoted(id) + "}";
    if (const int ret = ctrl_fetch({"rori.device.screen.device.get", "1.0", body}, apply))
        return ret;
    ctrl_topics_follow();
    LOG_CALL(rori_ctrl_recv_dev_mul_online(std::move(cmd)));
    if (const TY_CTRL_DEV_NAME_EVENT_S name = {parsed.id, parsed.name};
        parsed.is_updated && parsed.is_renamed)
        rori_ctrl_publish(TY_EVENT_DEV_NAME_UPDATE, &name);
    rori_ctrl_publish(TY_EVENT_CC_DP_SYNC, &parsed.id);
    if (is_updated) *is_updated = parsed.is_updated;
    return OPRT_OK;
}

int rori_ctrl_add_dev(std::string_view id, std::string_view pid, bool* is_updated) {
    PR_DEBUG("add dev id: %s pid: %s", uni_printable(id).c_str(), uni_printable(pid).c_str());
    int ret = __rori_ctrl_get_unkown_pid({std::string(pid)});
    if (ret == OPRT_OK) ret = rori_ctrl_http_get_dev(id, is_updated);
    if (ret != OPRT_OK)
        PR_ERR("__rori_ctrl_add_dev_internal FAILED: rt %d, dev_id %s, pid %s.", ret,
               uni_printable(id).c_str(), uni_printable(pid).c_str());
    return ret;
}

int rori_ctrl_del_dev(std::string_view id) {
    if (const int ret = ctrl_dev_erase(id)) {
        PR_ERR("rori del dev failed %d", ret);
        return ret;
    }
    ctrl_topics_follow();
    const int ret = rori_ir_center_del_code_lib(id);
    if (ret == OPRT_OK || ret == OPRT_NOT_FOUND) return OPRT_OK;  // most devices have none
    PR_ERR("call rori_ir_center_del_code_lib((CHAR_T*)id) return %d", ret);
    return ret;
}

void ctrl_fetch_missed(std::string_view id, std::string_view node_id) {
    if (id.size() > DEV_ID_LEN || node_id.size() > TY_CTRL_NODE_ID_LEN) return;
    MISSED_S& st = missed();
    std::unique_lock lock(st.mtx);
    const bool is_first = st.devs.empty();
    if (st.devs.size() < MISSED_MAX) st.devs.emplace(id, node_id);
    lock.unlock();
    if (is_first) LOG_CALL(ctrl_job_post(fetch_missed));
}
