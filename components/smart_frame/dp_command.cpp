#include "smart_frame/dp_command.h"

#include <algorithm>
#include <array>
#include <deque>
#include <future>
#include <mutex>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "runtime/hex_text.h"
#include "runtime/json_find.h"
#include "runtime/json_shown.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "smart_frame/dp_copies.h"
#include "smart_frame/dp_reliable.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_send.h"
#include "smart_frame/dp_sync.h"
#include "smart_frame/dp_value.h"
#include "smart_frame/needs.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr size_t SPECIAL_HOOKS_MAX = 5;
constexpr uint8_t SPECIAL_DP_MIN = 200;
constexpr uint16_t SUBDEV_COMMANDS_MAX = 1000;

struct SETTING_S {
    std::string what;  // device, group and data points
    const cJSON* root;
};

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::array<SF_TRANS_TYPE_CB, DTT_SCT_NUM> trans_types;
    std::vector<SF_SPECIAL_DP_CB> special_hooks;
    std::deque<SETTING_S> settings;  // that wait for the radio
    ptrdiff_t round = 0;             // so many of them before it looks at later ones
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// One DP of a command.
struct ITEM_S {
    DP_CNTL_S* dp;
    const cJSON* json;
    OBJ_DP_S value = {};            // of an object DP
    std::vector<uint8_t> raw = {};  // of a raw one
    bool is_event = false;          // its value is never current
};

struct COMMAND_S {
    DP_CMD_TYPE_E from;
    cJSON* root;
    std::string cid;  // empty: the gateway itself
    DTT_TYPE_E trans_type = DTT_SCT_UNC;
    std::string mb_id = {};
    std::shared_ptr<DEV_CNTL_S> dev = nullptr;
    DP_SET asked = {};               // what the sender wants to know
    std::vector<ITEM_S> items = {};  // what the device gets
    bool is_current = false;         // it has all these values already
};

std::string cid_of(const cJSON* root) {
    const char* id = json_find_text(root, "devId");
    if (!id) id = json_find_text(root, "cid");
    return !id || gw_is_self_dev_id(id) ? "" : id;
}

DTT_TYPE_E trans_type_of(const cJSON* root) {
    const cJSON* type = cJSON_GetObjectItem(root, "ctype");
    if (!cJSON_IsNumber(type)) return DTT_SCT_UNC;
    if (type->valueint >= 0 && unsigned(type->valueint) < DTT_SCT_NUM)
        return DTT_TYPE_E(type->valueint);
    PR_ERR("dt_tp err:%d", type->valueint);
    return DTT_SCT_UNC;
}

// --- answers to queries

std::string print_values(DEV_CNTL_S& dev, const DP_SET& dpids) {
    std::string dps;
    const std::lock_guard lock(dev.mtx);
    for (const DP_CNTL_S& dp : dev.dps) {
        const DP_DESC_S& desc = dp.dp_desc;
        const bool is_known = desc.type == T_OBJ && dp.pv_stat != PV_NONE;
        if (dpids[desc.id] && is_known && desc.mode != DP_MODE_WR)
            (void)dp_add_current(dp, dps);  // one without a text is left out
    }
    return dps.empty() ? "{}" : dps + '}';
}

// Also when no value is known: whoever asks waits for an answer. In order with
// the reports, else an old value could arrive after a new one.
int obj_dp_qry_dpid(const COMMAND_S& cmd, const DP_SET& dpids) {
    std::shared_ptr<DEV_CNTL_S> dev;  // a new schema may have come since the command
    const std::unique_lock order = dev_cntl_hold(cmd.cid, dev);
    if (!dev) return OPRT_NOT_FOUND;
    const std::string dps = print_values(*dev, dpids);
    const SF_MSG_PTR answer = mk_rfc_msg_data(add_devid_time_to_dpstr(cmd.cid, dps, {}, "query"));
    if (const auto local = sf_get_local_channel()) {
        local(answer);
        return 0;
    }
    const int ret = lan_dp_sata_report(answer);
    if (ret != 0 && ret != OPRT_LAN_NO_CLIENT) PR_ERR("lan_dp_sata_report err:%d", ret);
    return mqc_obj_dp_query(answer->serial, answer->text);
}

// --- reading a command

bool is_special(const cJSON* item, uint8_t dpid) {
    if (dpid < SPECIAL_DP_MIN) return false;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto hooks = st.special_hooks;
    lock.unlock();
    const auto done = std::ranges::count_if(
        hooks, [&](const auto& take) { return take(dpid, item) == DP_SPECIAL_DONE; });
    if (done) PR_DEBUG("dpid:%d already process", dpid);
    return done != 0;
}

// Takes out of "dps" what is no command to the device: the callbacks of the
// distribution types get the rest.
void sort_out(COMMAND_S& cmd, cJSON* dps) {
    cJSON* next = nullptr;
    for (cJSON* item = dps->child; item; item = next) {
        next = item->next;
        const uint8_t dpid = dp_id_parse(item->string);
        DP_CNTL_S* dp = dpid ? cmd.dev->find(dpid) : nullptr;
        const bool is_done = is_special(item, dpid);
        if (!is_done && dp && !cJSON_IsNull(item)) {
            cmd.items.push_back({.dp = dp, .json = item});
            continue;
        }
        if (!is_done && dp) cmd.asked.set(dpid);
        if (!is_done && !dp) PR_ERR("DP ID %s Invalid", uni_printable(item->string).c_str());
        cJSON_Delete(cJSON_DetachItemViaPointer(dps, item));
    }
}

// Sets `keep`. A failure ends the whole command.
int convert(const COMMAND_S& cmd, ITEM_S& item, bool& keep) {
    const DP_DESC_S& desc = item.dp->dp_desc;
    keep = false;
    if (desc.type == T_FILE || (desc.type == T_RAW && !cJSON_IsString(item.json))) {
        PR_ERR("dp %d: not a value of type %d", desc.id, desc.type);
        return 0;
    }
    if (dp_recv_filtered(desc.id, cmd.from, cmd.cid)) return 0;

    const int ret = desc.type == T_RAW
                        ? uni_base64_decode(item.json->valuestring, item.raw)
                        : dp_value_from_json(*item.dp->schema, item.json, item.value);
    keep = ret == 0;
    if (ret == 0) return 0;
    if (desc.type == T_RAW) PR_ERR("dp %d: no base64 text", desc.id);
    return desc.type == T_OBJ && desc.prop_tp >= PROP_STRUCT ? ret : 0;
}

int convert_all(COMMAND_S& cmd) {
    const uint32_t posix = uni_time_get_posix();
    std::vector<ITEM_S> kept;
    kept.reserve(cmd.items.size());
    for (ITEM_S& item : cmd.items) {
        bool keep = false;
        const int ret = convert(cmd, item, keep);
        if (ret != 0) return ret;
        item.value.time_stamp = posix;
        item.is_event = sf_dp_is_event(cmd.cid, item.dp->dp_desc.id);
        if (keep) kept.push_back(std::move(item));
    }
    cmd.items = std::move(kept);
    return 0;
}

bool is_object(const ITEM_S& item) {
    return item.dp->dp_desc.type == T_OBJ;
}

bool has_value(const DP_CNTL_S& dp, const cJSON* json, const OBJ_DP_S& value) {
    const DP_PROP_TP_E type = dp.dp_desc.prop_tp;
    return type < PROP_STRUCT && dp.pv_stat != PV_NONE && dp_json_fits(type, json) &&
           dp_value_equal(dp.prop, value);
}

// A repetition may have waited long: somebody has given a newer command, or has
// switched the device by hand after it did this one.
bool is_outdated(const ITEM_S& item) {
    return is_object(item) &&
           (item.dp->state != LAST_CMD_E::repeated || dp_reliable_is_taken(*item.dp) ||
            !dp_value_equal(item.dp->set_prop, item.value));
}

DP_SET targets_of(const COMMAND_S& cmd) {
    DP_SET dpids;
    for (const ITEM_S& item : cmd.items) dpids.set(item.dp->dp_desc.id);
    return dpids;
}

// Until the device reports the value.
bool is_repeated(const COMMAND_S& cmd, const DP_DESC_S& desc) {
    return desc.mode == DP_MODE_RW && desc.prop_tp < PROP_STRUCT && cmd.trans_type == DTT_SCT_UNC &&
           !cmd.cid.empty();
}

// Compares with the model and notes what the device is about to get.
void note(COMMAND_S& cmd) {
    const int64_t now = plat_now_ms();
    const APPLIANCE_E appliance = dp_reliable_appliance(cmd.cid);
    bool is_current = true;
    const std::lock_guard lock(cmd.dev->mtx);
    cmd.dev->appliance = appliance;
    if (cmd.from == DP_CMD_RELIABLE)
        std::erase_if(cmd.items, is_outdated);
    else if (!cmd.items.empty())
        dp_reliable_supersede(*cmd.dev, targets_of(cmd));
    for (const ITEM_S& item : cmd.items) {
        if (!is_object(item)) continue;
        DP_CNTL_S& dp = *item.dp;
        if (item.is_event || !has_value(dp, item.json, item.value)) is_current = false;
        if (cmd.from == DP_CMD_RELIABLE) continue;
        dp_reliable_mark(*cmd.dev, dp, item.value, is_repeated(cmd, dp.dp_desc), now);
    }
    cmd.is_current = is_current && std::ranges::any_of(cmd.items, is_object);
}

// --- delivery

void tell_trans_type(const COMMAND_S& cmd, uint8_t dpid) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const SF_TRANS_TYPE_CB tell = st.trans_types[cmd.trans_type];
    lock.unlock();
    if (tell) tell(dpid, cmd.root);
}

void deliver_raw(const COMMAND_S& cmd, const GW_IOT_CBS_S& cbs, ITEM_S& item) {
    if (!cbs.raw_cmd_cb) return;
    const uint8_t dpid = item.dp->dp_desc.id;
    cbs.raw_cmd_cb({.cmd_tp = cmd.from,
                    .dtt_tp = cmd.trans_type,
                    .cid = cmd.cid,
                    .dpid = dpid,
                    .mb_id = cmd.mb_id,
                    .data = std::move(item.raw)});
    tell_trans_type(cmd, dpid);
}

void deliver_objects(const GW_IOT_CBS_S& cbs, const SF_OBJ_CMD_S& objects) {
    if (objects.dps.empty() || !cbs.obj_cmd_cb) return;
    set_gw_last_cmd_ms(plat_now_ms());
    cbs.obj_cmd_cb(objects);
}

void answer(const COMMAND_S& cmd) {
    const bool wants_none = cmd.from == DP_CMD_AUTOMATION || cmd.from == DP_CMD_RELIABLE ||
                            cmd.from == DP_CMD_CLUSTER || cmd.trans_type == DTT_SCT_MNC;
    if (wants_none || (cmd.asked.none() && !cmd.is_current)) return;
    const int ret = obj_dp_qry_dpid(cmd, cmd.is_current ? cmd.asked | targets_of(cmd) : cmd.asked);
    if (ret != 0) PR_ERR("obj_dp_qry_dpid err:%d", ret);
}

void deliver(COMMAND_S& cmd) {
    const auto gw = get_gw_cntl();
    SF_OBJ_CMD_S objects = {.cmd_tp = cmd.from,
                            .dtt_tp = cmd.trans_type,
                            .cid = cmd.cid,
                            .mb_id = cmd.mb_id,
                            .dps = {}};
    for (ITEM_S& item : cmd.items) {
        if (!is_object(item)) {
            deliver_raw(cmd, gw->cbs, item);
            continue;
        }
        if (item.value.type == PROP_BOOL)
            PR_DEBUG("iid:%s, dpid:%d, is_set_flag %d, val:%d.", cmd.cid.c_str(), item.value.dpid,
                     int(is_repeated(cmd, item.dp->dp_desc)), int(item.value.value.dp_bool));
        tell_trans_type(cmd, item.value.dpid);
        objects.dps.push_back(std::move(item.value));
    }
    if (objects.dps.empty() && cmd.asked.none()) PR_DEBUG("cmd don't hand");

    // A scene must not wait for its answer; all others answer from the old state.
    if (cmd.trans_type == DTT_SCT_SCENE) deliver_objects(gw->cbs, objects);
    answer(cmd);
    if (cmd.trans_type != DTT_SCT_SCENE) deliver_objects(gw->cbs, objects);
}

int handle_recv_dp(COMMAND_S& cmd) {
    cmd.dev = get_dev_cntl(cmd.cid);
    cJSON* dps = cJSON_GetObjectItem(cmd.root, "dps");
    if (!cmd.dev || !cJSON_IsObject(dps)) {
        PR_ERR("dev null or no dps");
        return OPRT_COM_ERROR;
    }
    sort_out(cmd, dps);
    const int ret = convert_all(cmd);
    if (ret != 0) return ret;
    note(cmd);
    deliver(cmd);
    return 0;
}

// --- settings: of those that wait for the radio only the newest goes out

// A number in its range, or a colour. Beyond it a countdown is asked how much is left, and other
// texts may be the keys of a remote control.
bool is_setting(const DP_CNTL_S* dp, const cJSON* value) {
    constexpr size_t COLOUR_LEN = 12;
    if (!dp || dp->dp_desc.type != T_OBJ || dp->dp_desc.mode != DP_MODE_RW) return false;
    if (dp->dp_desc.prop_tp == PROP_VALUE)
        return cJSON_IsNumber(value) && value->valueint >= dp->schema->min &&
               value->valueint <= dp->schema->max;
    const std::string_view text = cJSON_IsString(value) ? value->valuestring : "";
    return dp->dp_desc.prop_tp == PROP_STR && text.size() == COLOUR_LEN && is_hex_text(text);
}

// What somebody sets by the command. Empty: it is more than that, and goes out each time.
std::string setting_of(DP_CMD_TYPE_E from, const cJSON* root) {
    const bool is_by_person =
        (from == DP_CMD_LAN || from == DP_CMD_MQ) && !json_find_text(root, "timerId");
    const std::string cid = cid_of(root);
    const auto dev = is_by_person && !cid.empty() ? get_dev_cntl(cid) : nullptr;
    const cJSON* dps = json_find_object(root, "dps");
    if (!dev || !dps || json_int(root, "ctype") == DTT_SCT_SCENE) return {};
    std::string what = cid + ' ' + json_string(root, "mbid");
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, dps) {
        const uint8_t dpid = dp_id_parse(item->string);
        if (!is_setting(dev->find(dpid), item)) return {};
        what += ' ' + std::to_string(dpid);
    }
    return what;
}

void add_setting(std::string what, const cJSON* root) {
    const std::lock_guard lock(state().mtx);
    state().settings.push_back({std::move(what), root});
}

// Its turn has come. False: a newer one follows. The same number once more may be a second portion
// of food, the same colour is a finger at rest. They go in rounds, else one of two lamps that are
// dimmed together would stand still.
bool take_setting(const cJSON* root) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto dps_of = [](const cJSON* cmd) { return cJSON_GetObjectItem(cmd, "dps"); };
    const bool is_colour = cJSON_IsString(dps_of(root)->child);
    const auto own = std::ranges::find(st.settings, root, &SETTING_S::root);
    if (own - st.settings.begin() >= st.round) st.round = std::ssize(st.settings);
    const bool is_newest = std::none_of(own + 1, st.settings.begin() + st.round, [&](auto& later) {
        return later.what == own->what &&
               (is_colour || !cJSON_Compare(dps_of(later.root), dps_of(root), true));
    });
    st.settings.erase(own);
    --st.round;
    return is_newest;
}

// --- the worker

// All members of a group hear the command; the phones see by this echo that it
// was given.
void echo(const cJSON* root) {
    const std::string text = json_text(root);
    PR_DEBUG("multi reponse:%s len:%zu", json_shown(text).c_str(), text.size());
    const int ret = report_async(text);
    if (ret != 0) PR_ERR("report_async err:%d", ret);
}

void log_timer_task(DP_CMD_TYPE_E from, const cJSON* root, int result) {
    const std::string id = json_string(root, from == DP_CMD_TIMER ? "id" : "timerId");
    if (id.empty()) return;
    const std::string line = id + "-" + std::to_string(result);
    // The log only explains afterwards what a timer did.
    (void)log_seq_add_str_flush("svc_timer_task", 0, LOG_SEQ_TEXT, line);
}

void sf_gw_dev_cmd_proc(DP_CMD_TYPE_E from, cJSON* root) {
    PR_DEBUG("Rev Cmd %d", from);
    if (dp_copy_is_second(from, root)) return;
    COMMAND_S cmd = {
        .from = from, .root = root, .cid = cid_of(root), .trans_type = trans_type_of(root)};
    int ret = 0;
    if (cmd.trans_type == DTT_SCT_MNC) {
        cmd.mb_id = json_string(root, "mbid");
        // The radio can't address a group without its number.
        if (cmd.mb_id.empty() && !cmd.cid.empty())
            ret = OPRT_INVALID_PARM;
        else
            echo(root);
    }
    if (ret == 0) ret = handle_recv_dp(cmd);
    if (ret != 0) PR_ERR("handle_recv_dp err:%d", ret);
    log_timer_task(from, root, ret);
}

std::vector<uint8_t> dpids_of(const cJSON* array) {
    std::vector<uint8_t> dpids;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, array)
        if (cJSON_IsNumber(item) && item->valueint > 0 && item->valueint <= UINT8_MAX)
            dpids.push_back(uint8_t(item->valueint));
    return dpids;
}

// `json` is a member of "dps".
bool is_current(DEV_CNTL_S& dev, const cJSON* json) {
    const uint8_t dpid = dp_id_parse(json->string);
    const DP_CNTL_S* dp = dpid ? dev.find(dpid) : nullptr;
    if (!dp) {
        PR_ERR("no find dp:%s.", uni_printable(json->string).c_str());
        return false;
    }
    OBJ_DP_S value;
    if (dp->dp_desc.type != T_OBJ || dp->dp_desc.prop_tp >= PROP_STRUCT ||
        !dp_json_fits(dp->dp_desc.prop_tp, json) ||
        dp_value_from_json(*dp->schema, json, value) != 0 || sf_dp_is_event(dev.id, dpid))
        return false;
    const std::lock_guard lock(dev.mtx);
    const bool is_coming = dp->state == LAST_CMD_E::repeated;
    if (!is_coming && !dp_reliable_is_taken(*dp)) return false;  // it may still get that
    return dp->pv_stat != PV_NONE && dp_value_equal(is_coming ? dp->set_prop : dp->prop, value);
}

}  // namespace

int send_gw_dev_cmd(DP_CMD_TYPE_E cmd_from, JSON_PTR cmd) {
    if (!cmd) {
        PR_ERR("data null");
        return OPRT_INVALID_PARM;
    }
    const std::shared_ptr<cJSON> root(std::move(cmd));
    const auto run = [cmd_from, root] { sf_gw_dev_cmd_proc(cmd_from, root.get()); };
    if (cid_of(root.get()).empty()) return tal_workq_schedule(WORKQ_HIGHPRI, run);
    std::string what = setting_of(cmd_from, root.get());
    if (what.empty()) return sf_subdev_cmd_schedule(run);

    // Here too, else the second copy would pass for a newer one.
    if (dp_copy_is_second(cmd_from, root.get())) return 0;
    add_setting(std::move(what), root.get());
    const int ret = sf_subdev_cmd_schedule([=] {
        if (take_setting(root.get()))
            run();
        else
            PR_DEBUG("Cmd %d has a newer one behind it, dropped", cmd_from);
    });
    if (ret != 0) (void)take_setting(root.get());
    return ret;
}

int sf_subdev_cmd_schedule(std::function<void()> work) {
    static const auto* queue = [] {
        auto* made = new WORKQUEUE_HANDLE;
        const THREAD_CFG_S cfg = {.stack_size = 4096, .priority = 4, .name = "wq_subdev_cmd"};
        const int ret = tal_workqueue_create(SUBDEV_COMMANDS_MAX, cfg, *made);
        if (ret != 0) PR_ERR("tal_workqueue_create err:%d", ret);
        return made;
    }();
    return tal_workqueue_schedule(*queue, std::move(work));
}

int sf_subdev_cmd_flush() {
    const auto reached = std::make_shared<std::promise<void>>();
    const std::future<void> done = reached->get_future();
    const int ret = sf_subdev_cmd_schedule([reached] { reached->set_value(); });
    if (ret == 0) done.wait();
    return ret;
}

int sf_handle_dp_query(DP_CMD_TYPE_E source, const cJSON* dev_ids, const cJSON* dpids) {
    if (!cJSON_IsArray(dpids)) {
        PR_ERR("para NULL");
        return OPRT_INVALID_PARM;
    }
    const auto gw = get_gw_cntl();
    SF_DP_QUERY_S query = {.cmd_tp = source, .cid = {}, .dpid = dpids_of(dpids)};
    const auto ask = [&](const char* dev_id) {
        PR_DEBUG("query cid:%s", uni_printable(dev_id).c_str());
        query.cid = dev_id;
        if (gw->cbs.dp_query_cb) gw->cbs.dp_query_cb(query);
    };
    if (cJSON_IsArray(dev_ids)) {
        const cJSON* id = nullptr;
        cJSON_ArrayForEach(id, dev_ids)
            if (cJSON_IsString(id)) ask(id->valuestring);
        return 0;
    }
    if (!gw->dev_cntl) {
        PR_ERR("dev_cntl null");
        return OPRT_COM_ERROR;
    }
    ask(gw->dev_cntl->id.c_str());
    return 0;
}

int sf_dp_cmd_is_current(const cJSON* cmd) {
    const char* cid = json_find_text(cmd, "cid");
    if (!cid) {
        PR_ERR("cid null");
        return 0;
    }
    const auto dev = get_dev_cntl(gw_is_self_dev_id(cid) ? "" : cid);
    if (!dev) {
        PR_ERR("no find dev:%s", uni_printable(cid).c_str());
        return 0;
    }
    const cJSON* dps = cJSON_GetObjectItem(cmd, "dps");
    if (!cJSON_IsObject(dps) || !dps->child) {
        PR_ERR("dps null");
        return 0;
    }
    for (const cJSON* json = dps->child; json; json = json->next)
        if (!is_current(*dev, json)) return 0;
    return 1;
}

int sf_trans_type_register_cb(uint8_t trans_type, SF_TRANS_TYPE_CB tell) {
    if (trans_type >= DTT_SCT_NUM) return OPRT_NOT_SUPPORTED;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.trans_types[trans_type].swap(tell);
    return 0;
}

int sf_special_dp_register_cb(SF_SPECIAL_DP_CB take) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (take && st.special_hooks.size() < SPECIAL_HOOKS_MAX) {
        st.special_hooks.push_back(std::move(take));
        return 0;
    }
    const size_t count = st.special_hooks.size();
    lock.unlock();
    PR_ERR("dp_cnt exceed:%zu", count);
    return OPRT_INVALID_PARM;
}

int mqc_dp_cmd_cb(cJSON* message) {
    PR_DEBUG("Rev DP Cmd");
    cJSON* data = cJSON_GetObjectItem(message, "data");
    if (!cJSON_IsObject(cJSON_GetObjectItem(data, "dps"))) {
        PR_ERR("dps null");
        return OPRT_COM_ERROR;
    }
    const int ret = send_gw_dev_cmd(DP_CMD_MQ, JSON_PTR(cJSON_DetachItemViaPointer(message, data)));
    if (ret == 0) return 0;
    PR_ERR("send_gw_dev_cmd err:%d", ret);
    return OPRT_COM_ERROR;
}

int mqc_dp_query_cb(cJSON* message) {
    PR_DEBUG("Rev DP Query");
    const cJSON* data = cJSON_GetObjectItem(message, "data");
    const bool is_daemon = cJSON_GetObjectItem(data, "daemon");
    // A failure is logged; the cloud asks again when it needs to.
    (void)sf_handle_dp_query(is_daemon ? DP_CMD_DAEMON : DP_CMD_MQ,
                             cJSON_GetObjectItem(data, "cid"), cJSON_GetObjectItem(data, "dpId"));
    return 0;
}
