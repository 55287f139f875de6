/*
 * Asks the cloud which devices are hidden and which are shown on this screen, marks the records
 * accordingly and then completes the IR devices. Both lists are fetched before a record is
 * touched, so a failure of either leaves the old marks. Only after the marking are remotes pushed
 * online, their libraries downloaded and the abilities of air conditioners asked for. An empty
 * `dev_id` means all devices and also renews their order; a given one limits the work to that
 * device and keeps its place.
 */
#include "svc_ctrl_center/cloud/display.h"

#include <algorithm>
#include <map>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/needs.h"
#include "svc_ctrl_center/traffic/local.h"

namespace {

constexpr std::string_view SINGLE_AIR = "ir_air";  // its remote has a key for each step

struct ITEM_S {
    int32_t seq = 0;
    std::string ir_name;  // of an IR device
};

// `count` is the length of the cloud's array, which may exceed the size of the map, as items
// without a usable id are dropped.
struct LIST_S {
    std::map<std::string, ITEM_S> items;  // by the id of their record
    int32_t count = 0;
};

// Gives an empty id for other resource types, which `ask` then removes.
std::string id_of(const cJSON* item) {
    const int type = json_int(item, "resourceType", -1);
    if (type == TY_CTRL_RESOURCE_DEVICE)
        return json_string(json_find_object(item, "deviceDisplayShowDetail"), "devId");
    if (type == TY_CTRL_RESOURCE_GROUP)
        return ctrl_group_id(
            cJSON_GetObjectItem(json_find_object(item, "groupDisplayShowDetail"), "id"));
    return {};
}

int ask(const char* api, const char* version, const std::string& body, LIST_S& list) {
    JSON_PTR result;
    // A failed request keeps its own code, a missing result is a communication error, and a result
    // that is no array is a bad form.
    if (const int ret = rori_ctrl_http_post(api, version, {}, body, {}, &result)) return ret;
    if (!result) return OPRT_COM_ERROR;
    if (!cJSON_IsArray(result.get())) return OPRT_CTRL_BAD_FORM;

    // The cloud has the newest first, the screen has it last.
    int32_t seq = list.count = cJSON_GetArraySize(result.get());
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, result) {
        std::string ir_name = json_string(item, "irCategoryName");
        if (ir_name.empty())
            ir_name =
                json_string(json_find_object(item, "deviceDisplayShowDetail"), "irCategoryName");
        // Counts down from the length: three items get 2, 1 and 0. Items without an id use up a
        // number too. If an id comes twice, the later item wins.
        list.items[id_of(item)] = {--seq, std::move(ir_name)};
    }
    // All items without an id share this one key, so a single erase drops them.
    list.items.erase("");
    return OPRT_OK;
}

// "tv" gives "ir_tv", cut to the longest category. "air" doesn't overwrite SINGLE_AIR, which
// take_abilities has set earlier; otherwise each refresh would lose it until the abilities arrive,
// or for good if that request fails.
void take_ir(const std::string& name, TY_CTRL_IR_S& ir_ctrl) {
    ir_ctrl.is_ir = true;
    if (name != "air")
        ir_ctrl.category = ("ir_" + name).substr(0, TY_CTRL_CATEGORY_LEN);
    else if (ir_ctrl.category != SINGLE_AIR)  // which of the two, its abilities tell
        ir_ctrl.category = TY_CTRL_IR_AIR;
}

// Each record changes once, so nobody sees a shown device vanish for a moment.
void mark(const RORI_DEV_DATA_S& before, const LIST_S& hidden, const LIST_S& shown, bool with_seq) {
    const std::string& id = before.dev_if.id;
    const auto found = shown.items.find(id);
    const ITEM_S* item = found != shown.items.end() ? &found->second : nullptr;
    (void)rori_ctrl_dev_update(id, [&](RORI_DEV_DATA_S& dev) {  // or it is gone
        // The shown list wins if a device is in both; a device in neither gets TY_CTRL_SHOW_NONE.
        dev.show_stat = item                        ? TY_CTRL_SHOW_SHOWN
                        : hidden.items.contains(id) ? TY_CTRL_SHOW_HIDDEN
                                                    : TY_CTRL_SHOW_NONE;
        // The order is only renewed when all devices are marked, as new numbers for one device
        // wouldn't match the old numbers of the others.
        if (item && with_seq) dev.info.seq = item->seq;
        if (item && !item->ir_name.empty()) take_ir(item->ir_name, dev.ir_ctrl);
    });
    if (item)
        PR_DEBUG("dev id: %s name: %s should show on screen, SEQ %u.", id.c_str(),
                 uni_printable(before.name).c_str(), with_seq ? item->seq : before.info.seq);
}

int take_abilities(const cJSON* result) {
    if (!cJSON_IsArray(result)) return OPRT_CTRL_BAD_FORM;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, result) {
        const cJSON* single = cJSON_GetObjectItem(item, "singleAir");
        const cJSON* wind = cJSON_GetObjectItem(item, "supportWind");
        // One boolean is enough, and the other then counts as false: only "supportWind" true sets
        // the wind and the category TY_CTRL_IR_AIR.
        if (!cJSON_IsBool(single) && !cJSON_IsBool(wind)) {
            PR_DEBUG("not find singleAir, not support wind");
            continue;
        }
        (void)rori_ctrl_dev_update(json_string(item, "devId"), [&](RORI_DEV_DATA_S& dev) {
            dev.ir_ctrl.support_wind = cJSON_IsTrue(wind);
            dev.ir_ctrl.category = cJSON_IsTrue(single) ? SINGLE_AIR : TY_CTRL_IR_AIR;
        });  // or it is none of ours
    }
    return OPRT_OK;
}

int fetch_air_abilities(const std::vector<std::string>& ids) {
    if (ids.empty()) {
        PR_TRACE("ir_air_num is 0");
        return OPRT_OK;
    }
    // One request serves all: ids a and b give {"devIds":"a,b"}, a single text and not an array.
    const std::string body = R"({"devIds":)" + json_quoted(uni_join(ids, ',')) + "}";
    PR_DEBUG("ir_abl_data: %s", body.c_str());
    return ctrl_fetch({"rori.device.infrared.abl.batch.get", "1.0", body}, take_abilities);
}

// Remotes behind the panel's own blaster say nothing, and only the list tells which are remotes.
void push_remotes_online(std::string_view dev_id) {
    if (dev_id.empty())
        (void)rori_ctrl_push_mul_local_ir_dev_online(
            CTRL_ONLINE_ATOP_GET_DEV);  // or there are none
    else
        LOG_CALL(rori_ctrl_push_single_local_ir_dev_online(dev_id, true));
}

// A failed download doesn't stop the others; the first error is returned at the end. A failure to
// get the abilities is only logged.
int complete_ir_devices(const LIST_S& shown, std::string_view dev_id, bool force) {
    int first_ret = OPRT_OK;
    std::vector<std::string> air_ids;
    for (const auto& [id, item] : shown.items) {
        if (!dev_id.empty() && id != dev_id) continue;
        if (!rori_ctrl_get_dev_unlock(id)) {
            PR_DEBUG("dev id: %s is not exist", uni_printable(id).c_str());
            continue;
        }
        // Stands before the library check, because an air conditioner needs its abilities asked
        // for even if its library is already there.
        if (item.ir_name == "air") air_ids.push_back(id);
        // `force` downloads again even if the library exists.
        if (item.ir_name.empty() || (!force && rori_ir_center_lib_exist(id))) continue;
        const int ret = rori_ir_center_lib_download(id);
        if (ret != OPRT_OK) PR_ERR("call rori_ir_center_lib_download(in_dev_id) return %d", ret);
        if (first_ret == OPRT_OK) first_ret = ret;
    }
    LOG_CALL(fetch_air_abilities(air_ids));
    return first_ret;
}

}  // namespace

int rori_ctrl_http_get_show_dev_id_list(std::string_view dev_id, bool force) {
    // Taken before the requests and given to ctrl_home_change below, which ties the marking to the
    // home for which the lists were asked.
    const HOME_NO home = ctrl_home();
    const std::string own_id = get_gw_dev_id();
    if (own_id.empty()) {
        PR_ERR("gw_dev is null!");
        return OPRT_COM_ERROR;
    }
    const std::string body = R"({"screenId":)" + json_quoted(own_id) + "}";
    LIST_S hidden;
    if (const int ret = ask("rori.device.screen.device.hide.all", "1.0", body, hidden)) {
        PR_ERR("call __http_update_cloud_dev_hide_list(data, &set_id) return %d", ret);
        return ret;
    }
    LIST_S shown;
    // Unlike the first request, errors other than a bad form are merged into a communication
    // error.
    if (const int ret = ask("rori.device.screen.device.all", "4.0", body, shown)) {
        PR_ERR("result is error, rt: %d", ret);
        return ret == OPRT_CTRL_BAD_FORM ? ret : OPRT_COM_ERROR;
    }
    PR_DEBUG("get show dev_cnt: %d", shown.count);

    const int ret = ctrl_home_change(home, [&] {
        for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs())
            if (dev_id.empty() || dev->dev_if.id == dev_id)
                mark(*dev, hidden, shown, dev_id.empty());
        // Three items have the numbers 0 to 2, so the next device gets 3 and comes last.
        if (dev_id.empty()) ctrl_display_next_seq() = shown.count;
        PR_DEBUG("CUR_SEQ %u.", ctrl_display_next_seq());
        return OPRT_OK;
    });
    if (ret != OPRT_OK) return ret;
    // Has to follow the marking, where take_ir records which devices are remotes.
    push_remotes_online(dev_id);
    return complete_ir_devices(shown, dev_id, force);
}

// Gives a reference, so callers read and set the one counter through it. It starts at 0 and is set
// anew by each full refresh.
int32_t& ctrl_display_next_seq() {
    static int32_t cur_seq = 0;
    return cur_seq;
}
