/*
 * Turns the core's callbacks into work for the Kembr object. A callback copies what it needs and
 * leaves it in the inbox as a message, a job on the lists or a request to sync, and does not wait
 * for the result. Callbacks for one device carry a bound HmiSource, which goes to the lists with
 * the job. While no Kembr is registered, the work is dropped.
 */
#include "kembr/src/cloud/kembr/kembr_callbacks.h"

#include "gw_cntl/gw_cntl.h"
#include "kembr/src/cloud/kembr/hmi_output.h"
#include "kembr/src/cloud/kembr/kembr.h"
#include "ravlo_cxx/console.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"
#include "svc_rori_cloud/fw_upgrade.h"

namespace app {
namespace {

// Goes by the registry and not getInstance: callbacks can come while the constructor is still
// starting the core, and getInstance would then enter or wait for its own unfinished static.
Kembr* find_kembr() {
    return static_cast<Kembr*>(obj_registry_get(KEMBR_OBJECT));
}

// The item is made first, so the value has an owner that frees it even when there is no Kembr.
void send(const char* key, cJSON* value) {
    JSON_PTR item = hmi_item(key, value);
    if (Kembr* kembr = find_kembr()) kembr->send_rori_SdkCb_data(std::move(item));
}

void to_lists(std::function<void(HmiLists&)> job) {
    if (Kembr* kembr = find_kembr()) kembr->post_to_lists(std::move(job));
}

void ask_for_sync(TY_CTRL_INFO_SYNC_E kind) {
    if (Kembr* kembr = find_kembr()) kembr->ask_for_sync(kind);
}

// Types other than these three give an item without dpval. A dp_bool of 1 goes out as true, not as
// a number.
cJSON* command_item(const OBJ_DP_S& dp) {
    cJSON* item = cJSON_CreateObject();
    cJSON_AddNumberToObject(item, "dpid", dp.dpid);
    cJSON_AddNumberToObject(item, "dpty", dp.type);
    if (dp.type == PROP_BOOL) cJSON_AddBoolToObject(item, "dpval", dp.value.dp_bool != 0);
    if (dp.type == PROP_VALUE) cJSON_AddNumberToObject(item, "dpval", dp.value.dp_value);
    if (dp.type == PROP_ENUM) cJSON_AddNumberToObject(item, "dpval", dp.value.dp_enum);
    return item;
}

void __report_cb(const HmiSource& source, const RORI_HOME_CTRL_DP_S& dp) {
    KIT_LINE("show dp------------------------------ [%s] [%s]",
             uni_printable(source.dev_id).c_str(), uni_printable(dp.dp_code).c_str());
    // The copy is made before the callback returns, since dp is a reference and the job runs
    // later.
    to_lists([source, copy = HmiDp(dp)](HmiLists& lists) { lists.apply_report(source, copy); });
}

void __report_custom_cb(const HmiSource& source, const RORI_HOME_CTRL_CUSTOM_DP_S& dp) {
    to_lists([source, copy = HmiDp(dp)](HmiLists& lists) { lists.apply_report(source, copy); });
}

void __dp_name_update_cb(const HmiSource& source, const TY_CTRL_DP_NAME_EVENT_S&) {
    KIT_LINE("dp_name_update_cb");
    to_lists([source](HmiLists& lists) { lists.update_dp_names(source); });
}

void __dev_online_cb(const HmiSource& source, const TY_CTRL_ONLINE_EVENT_S& event) {
    KIT_LINE("dev_online_cb [%s], [%d]", uni_printable(event.dev_id).c_str(), event.online);
    // The core tells online and the lists take offline, so the flag is turned round.
    to_lists([source, offline = !event.online](HmiLists& lists) {
        lists.set_dev_offline(source, offline);
    });
}

// It has other DPs, and maybe another category: it is registered anew.
void dps_update_cb(const HmiSource& source) {
    // The close must come before the sync. Requests are answered after a run's jobs, so the old
    // handle is closed by the time the device list is updated.
    to_lists([source](HmiLists& lists) { lists.close_handle(source); });
    ask_for_sync(TY_CTRL_INFO_DEVICES);
}

void dpname_update_cb(const TY_CTRL_DP_NAME_EVENT_S& event) {
    KIT_LINE("kvr dpname_update_cb");
    if (event.dev_id == get_gw_dev_id()) send("local_device_light_name", cJSON_CreateArray());
}

}  // namespace

void qzo_active_stat_cb(uint8_t status) {
    KIT_SHOW(int(status));
    // Other states send nothing, so the screen keeps what it was last told.
    if (status == GW_STATUS_RUNNING || status == GW_STATUS_LEAVING)
        send("is_binded", cJSON_CreateBool(status == GW_STATUS_RUNNING));
}

void qzo_shourturl_cb(std::string_view url) {
    KIT_LINE("qzo shorturl : %s", uni_printable(url).c_str());
    Kembr* kembr = find_kembr();
    if (!kembr) return;
    // The url is a view, so the job holds a copy. In the task, send handles its message at once:
    // the file is written first, then the code goes out, then is_binded as false.
    kembr->post([text = std::string(url)] {
        (void)hmi_write_file(HMI_QRCODE_FILE, text);  // the message has the code too
        send("qr_code4bind", cJSON_CreateString(text.c_str()));
        send("is_binded", cJSON_CreateFalse());
    });
}

int qzo_upgrade_cb(const FW_UG_S& fw) {
    KIT_LINE("gw fw comein [%s],[%s],[%s]", uni_printable(fw.fw_url).c_str(),
             uni_printable(fw.fw_hmac).c_str(), uni_printable(fw.sw_ver).c_str());
    return OPRT_OK;
}

void local_dev_obj_cmd(const SF_OBJ_CMD_S& cmd) {
    KIT_SHOW("soc recv obj  dp_cnt: " + std::to_string(cmd.dps.size()));
    if (!cmd.cid.empty()) {
        KIT_SHOW("soc not have cid " + uni_printable(cmd.cid));
        return;
    }
    // Has the envelope's main shape, a name beside items_dat, because on_message goes by the name.
    // It is posted directly, with no second envelope around it.
    JSON_PTR message = hmi_item("name", cJSON_CreateString("local_dev_obj_cmd"));
    cJSON* items = cJSON_AddArrayToObject(message.get(), "items_dat");
    for (const OBJ_DP_S& dp : cmd.dps) cJSON_AddItemToArray(items, command_item(dp));
    KIT_SHOW(json_text(items));
    if (Kembr* kembr = find_kembr()) kembr->post_message(std::move(message));
}

void tamlo_rori_home_control_all_info_sync_event(uint8_t sync_type) {
    KIT_SHOW("get event: [1:room 2:dev 3:scene 4:img] " + std::to_string(sync_type));
    // A kind that answer_syncs has no test for is taken out with the others and changes nothing.
    ask_for_sync(TY_CTRL_INFO_SYNC_E(sync_type));
}

void dev_change_cb(const TY_CTRL_DEV_CHANGE_S& change) {
    KIT_LINE("dev[%s] changed [%d]", uni_printable(change.dev_id).c_str(), change.kind);
    // The kind of change goes to the log alone; whatever it is, the device list is brought up to
    // date.
    ask_for_sync(TY_CTRL_INFO_DEVICES);
}

void dev_name_update_cb(const TY_CTRL_DEV_NAME_EVENT_S&) {
    KIT_LINE("dev name updated");
    ask_for_sync(TY_CTRL_INFO_DEVICES);
}

// bind_front keeps a copy of source in the callback, so the argument need not outlive this call.
RORI_HOME_CTRL_DEV_CBS_S device_callbacks(const HmiSource& source, bool is_thermostat) {
    RORI_HOME_CTRL_DEV_CBS_S cbs = {
        .dev_online_cb = std::bind_front(__dev_online_cb, source),
        .dp_name_update_cb = std::bind_front(__dp_name_update_cb, source),
        .dps_update_cb = std::bind_front(dps_update_cb, source)};
    // One of the two report callbacks is set and the other left empty, so a device's reports come
    // in by one way.
    if (is_thermostat)
        cbs.report_custom_cb = std::bind_front(__report_custom_cb, source);
    else
        cbs.report_cb = std::bind_front(__report_cb, source);
    return cbs;
}

RORI_HOME_CTRL_DEV_CBS_S own_device_callbacks() {
    return {.dp_name_update_cb = dpname_update_cb};
}

}  // namespace app
