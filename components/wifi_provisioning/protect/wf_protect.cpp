/*
 * Serves the app's requests about the gateway's Wi-Fi networks. Incoming commands are copied onto
 * the queue, where wf_protect_handle looks up the type in REQUESTS, takes out the ids that a reply
 * must repeat, and calls the handler. The handlers read and change the backups through wf_backups,
 * and answer through an ASKER_S. A sealed request needs an earlier "wifiSecure", whose secret is
 * kept here in memory. A switch outlives its handler, so its reply comes from a callback.
 */
#include "wifi_provisioning/protect/wf_protect.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <optional>

#include "network_link/events.h"
#include "runtime/event_bus.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/mqc_app.h"
#include "wifi_provisioning/link/wifi_connect.h"
#include "wifi_provisioning/protect/wf_backups.h"
#include "wifi_provisioning/protect/wf_secure.h"

namespace {

constexpr char SUBSCRIBER[] = "wfpt";
constexpr char CURVE[] = "secp256r1";
constexpr char SWITCH_REPLY[] = "wifiSwitchNew";  // also for a backup
constexpr uint32_t LINK_MOBILE = 4;

// The two sets of codes differ: 1 is a failure for a setting, but a success for a switch.
enum SETTING_CODE_E { SETTING_DONE = 0, SETTING_FAILED = 1 };
enum SWITCH_CODE_E { SWITCH_DONE = 1, SWITCH_WENT_BACK = 2, SWITCH_REFUSED = 3 };

// Never destroyed: the queue may still use it while the process exits.
std::optional<std::string>& secret() {
    // Empty until a "wifiSecure" succeeds. It isn't stored, so the app has to agree on a new
    // secret after a restart.
    static auto* agreed = new std::optional<std::string>;
    return *agreed;
}

// --- replies

struct ASKER_S {
    // These are copies, not views into the request: a switch replies long after the request has
    // been freed.
    std::string reply_type;
    std::string dev_id;
    std::string t_id;

    // Each of the `members` has its comma in front.
    int reply(const std::string& members) const {
        // The type needs no quoting, as it equals a name from REQUESTS or is SWITCH_REPLY; the ids
        // come from outside and do. Code 2 for a switch gives
        // {"reqType":"wifiSwitchNew","data":{"devId":"d","tId":"t","resCode":2}}.
        return mqc_app_cmd_proto_report(R"({"reqType":")" + reply_type + R"(","data":{"devId":)" +
                                        json_quoted(dev_id) + R"(,"tId":)" + json_quoted(t_id) +
                                        members + "}}");
    }
    int reply_code(int code, const std::string& members = {}) const {
        return reply(R"(,"resCode":)" + std::to_string(code) + members);
    }
};

std::string ssid_and_hash(const WIFI_NETWORK_S& network) {
    // Without a comma in front or braces around, since on_info puts these members among others and
    // on_list makes an object of them.
    return R"("ssid":)" + json_quoted(network.ssid) + R"(,"hash":")" +
           uni_base64_encode(bytes_of(wf_backups_hash(network))) + '"';
}

std::string ssid_list() {
    std::vector<std::string> ssids;
    // Reads the shared list, not a handler's copy, so a reply has to be built after the save.
    for (const WIFI_NETWORK_S& backup : wf_backups_get()) ssids.push_back(backup.ssid);
    return R"(,"ssidList":)" + json_text(json_array_of(ssids));
}

// --- what requests carry

// None: the request is not a whole one, and gets no reply.
std::optional<WF_SEALED_S> sealed_of(const cJSON* request) {
    const auto data = json_optional_text(request, "data");
    const auto iv = json_optional_text(request, "iv");
    const auto hmac = json_optional_text(request, "hmac");
    if (!data || !iv || !hmac) return {};
    return WF_SEALED_S{*data, *iv, *hmac};
}

int unseal(const WF_SEALED_S& sealed, JSON_PTR& out) {
    // Without an agreed secret there is no key, and the request fails before its contents are
    // looked at.
    if (!secret()) return OPRT_WF_NO_SECRET;
    std::string text;
    const int ret = wf_secure_open(*secret(), get_gw_cntl()->gw_ai.lckey, sealed, text);
    if (ret != OPRT_OK) return ret;
    PR_DEBUG("data %s", WIFI_HIDDEN);
    out.reset(cJSON_Parse(text.c_str()));
    return out ? OPRT_OK : OPRT_BAD_JSON;
}

// None: a text is missing or too long. An open network has an empty "passwd".
std::optional<WIFI_NETWORK_S> network_of(const cJSON* object) {
    const WIFI_NETWORK_S network = wifi_network_of(object, "passwd");
    if (!network.is_usable() || !json_optional_text(object, "passwd")) return {};
    return network;
}

// Drops the backups whose hash the list doesn't name. The order stays that of the backups: from A,
// B, C a list of C, A leaves A, C. An empty array drops them all.
int keep_listed(const cJSON* list, WF_BACKUPS& backups) {
    if (!cJSON_IsArray(list)) return OPRT_WIFI_BAD_MEMBER;
    std::vector<std::string> hashes;
    for (size_t i = 0; i < WF_BACKUPS_MAX; i++) {
        const auto text = json_optional_text(cJSON_GetArrayItem(list, int(i)), "hash");
        // An entry without a "hash" text is passed over, but a hash of the wrong form fails the
        // whole request, before `backups` is touched.
        if (!text) continue;
        hashes.push_back(wf_secure_digest_of(*text));
        if (hashes.back().empty()) return OPRT_WIFI_BAD_MEMBER;
    }
    std::erase_if(backups, [&](const WIFI_NETWORK_S& backup) {
        return std::ranges::find(hashes, wf_backups_hash(backup)) == hashes.end();
    });
    return OPRT_OK;
}

// --- the requests

int on_secure(const cJSON* data, const ASKER_S& asker) {
    const auto curve = json_optional_text(data, "curve");
    const auto pubkey = json_optional_text(data, "pubkey");
    if (!curve || !pubkey) return OPRT_WIFI_BAD_MEMBER;
    if (*curve != CURVE) {
        PR_ERR("curve [%s] not support", uni_printable(*curve).c_str());
        return OPRT_NOT_SUPPORTED;
    }
    // The old secret goes before the exchange, so a failed one leaves none, and sealed requests
    // fail until the next success. Unfit members or another curve return earlier and leave the old
    // secret in force.
    secret().reset();
    WF_EXCHANGE_S made;
    if (const int ret = wf_secure_exchange(*pubkey, made); ret != OPRT_OK) return ret;
    secret() = made.secret;
    // Neither text needs quoting: the curve equals CURVE by now, and the key is base64.
    return asker.reply(R"(,"curve":")" + *curve + R"(","pubkey":")" + made.own_pubkey + '"');
}

int on_info(const cJSON*, const ASKER_S& asker) {
    const NETMGR_LINKAGE_S* link = rori_svc_netmgr_linkage_get(NETMGR_LINK_ACTIVE);
    if (!link) {
        PR_ERR("get linkage error");
        return OPRT_NOT_FOUND;
    }
    NETMGR_ATTR_S attr;
    if (link->get_attr_cb) (void)link->get_attr_cb(NETMGR_ATTR_RSSI, attr);  // else it is 0
    constexpr uint32_t NETWORKS[] = {NETMGR_LINK_WIFI, NETMGR_LINK_WIRED, LINK_MOBILE};
    const auto* known = std::ranges::find(NETWORKS, link->type);
    // The place in NETWORKS is the number sent: Wi-Fi 0, wired 1, mobile 2. Other types give 255.
    const int network = known == std::end(NETWORKS) ? 255 : int(known - NETWORKS);
    const int flags = link->type == NETMGR_LINK_WIRED || link->type == LINK_MOBILE;
    PR_DEBUG("linkage %d conf attr: network %d, signal %d, flags %d", int(link->type), network,
             attr.rssi, flags);
    // SSID and hash are those of the configured Wi-Fi network, also when the active link is a
    // wired or mobile one.
    return asker.reply("," + ssid_and_hash(wifi_configured_network()) + R"(,"signal":)" +
                       std::to_string(attr.rssi) + R"(,"network":)" + std::to_string(network) +
                       R"(,"version":1, "flags":)" + std::to_string(flags));
}

int on_list(const cJSON*, const ASKER_S& asker) {
    std::vector<std::string> items;
    // The passwords stay here; the app gets the SSID and the hash, and sends the hash back to name
    // a backup.
    for (const WIFI_NETWORK_S& backup : wf_backups_get())
        items.push_back("{" + ssid_and_hash(backup) + "}");
    return asker.reply(R"(, "maxNum":)" + std::to_string(WF_BACKUPS_MAX) + R"(,"backupList":[)" +
                       uni_join(items, ',') + "]");
}

int on_setting_backup(const cJSON* data, const ASKER_S& asker) {
    const cJSON* list = cJSON_GetObjectItem(data, "backupList");
    // A missing list counts as an empty one and deletes everything. A "backupList" that is there
    // but no array is refused by keep_listed.
    const bool deletes_all = !list || (cJSON_IsArray(list) && !list->child);
    if (deletes_all) PR_NOTICE("backuplist delete all");
    WF_BACKUPS backups = deletes_all ? WF_BACKUPS() : wf_backups_get();
    int ret = deletes_all ? OPRT_OK : keep_listed(list, backups);
    if (ret == OPRT_OK) ret = wf_backups_save(std::move(backups));
    if (ret != OPRT_OK) return ret;
    return asker.reply_code(SETTING_DONE, deletes_all ? "" : ssid_list());
}

// Works on the caller's copy, so a failure halfway through the lists leaves the stored backups as
// they were.
int change_backups(const WF_SEALED_S& sealed, WF_BACKUPS& backups) {
    JSON_PTR root;
    if (const int ret = unseal(sealed, root); ret != OPRT_OK) return ret;
    const cJSON* news = cJSON_GetObjectItem(root.get(), "newList");
    if (!cJSON_IsArray(news)) return OPRT_WIFI_BAD_MEMBER;
    // Here a missing "backupList" keeps all backups, unlike in on_setting_backup. It has to be
    // applied before the new networks are added, since their hashes aren't in it and keep_listed
    // would drop them again.
    if (const cJSON* kept = cJSON_GetObjectItem(root.get(), "backupList"))
        if (const int ret = keep_listed(kept, backups); ret != OPRT_OK) return ret;
    // Each network goes to the front, so the last one named ends up first: D, E added to A gives
    // E, D, A. With more than three, the first ones named fall out.
    for (const cJSON* item = news->child; item; item = item->next) {
        const auto network = network_of(item);
        if (!network) {
            PR_ERR("setting new limit error");
            return OPRT_WF_LIMIT;
        }
        // The network in use is skipped without an error, as it would be no backup.
        if (*network != wifi_configured_network()) wf_backups_add(backups, *network);
    }
    return OPRT_OK;
}

int on_setting_new(const cJSON* request, const ASKER_S& asker) {
    const auto sealed = sealed_of(request);
    if (!sealed) return OPRT_WIFI_BAD_MEMBER;
    WF_BACKUPS backups = wf_backups_get();
    if (const int ret = change_backups(*sealed, backups); ret != OPRT_OK) {
        (void)asker.reply_code(SETTING_FAILED);  // the first failure counts
        return ret;
    }
    if (const int ret = wf_backups_save(backups); ret != OPRT_OK) return ret;
    // If there were no backups before, back() is the first network that the app named: D, E are
    // kept as E, D. The save above takes a copy because the list is still needed here.
    if (!backups.empty()) wf_backups_start_directly(backups.back());
    return asker.reply_code(SETTING_DONE, ssid_list());
}

// The station stays where it has arrived, also when the reply doesn't get out.
int start_switch(const WIFI_NETWORK_S& target, const ASKER_S& asker) {
    // Both callbacks capture by value, since they run after this function has returned. Success is
    // reported once the new network is stored.
    const auto arrived = [target, asker] {
        const int ret = wf_backups_commit(target);
        if (ret == OPRT_OK) LOG_CALL(asker.reply_code(SWITCH_DONE));
        return ret;
    };
    // The station is on the network that is still configured, so there is nothing to store.
    const auto went_back = [asker] {
        LOG_CALL(asker.reply_code(SWITCH_WENT_BACK));
        return OPRT_OK;
    };
    // The tries run in this order: the configured network comes second, as the way back. If that
    // fails too, go_back in wf_backups takes over.
    return wf_backups_switch(true, {{target, arrived}, {wifi_configured_network(), went_back}});
}

// Both switch handlers ask this first. A request that comes during an earlier switch ends with
// OPRT_COM_ERROR and without a resCode.
bool is_switching() {
    const bool is = wifi_switch_is_requested();
    if (is) PR_NOTICE("wifi switch is ongoing");
    return is;
}

int on_switch_backup(const cJSON* data, const ASKER_S& asker) {
    const std::string hash = wf_secure_digest_of(json_string(data, "hash"));
    if (hash.empty()) return OPRT_WIFI_BAD_MEMBER;
    WF_BACKUPS backups = wf_backups_get();
    // Hashes each backup with the local key and compares the raw 32 bytes. The result points into
    // `backups`, so the copy has to stay alive and unchanged while `target` is used.
    const auto target = std::ranges::find(backups, hash, wf_backups_hash);
    if (target == backups.end()) {
        PR_ERR("wifi switch ap info not found");
        return OPRT_NOT_FOUND;
    }
    if (is_switching()) return OPRT_COM_ERROR;
    if (*target != wifi_configured_network()) return start_switch(*target, asker);
    // The station has nowhere to go, as the target is configured already. It only leaves the
    // backups, and the app gets the code for success.
    backups.erase(target);
    (void)wf_backups_save(std::move(backups));  // logs its failure; the gateway is there anyway
    return asker.reply_code(SWITCH_DONE);
}

int target_of(const WF_SEALED_S& sealed, WIFI_NETWORK_S& target) {
    JSON_PTR root;
    if (const int ret = unseal(sealed, root); ret != OPRT_OK) return ret;
    const auto network = network_of(root.get());
    if (!network) {
        PR_ERR("switch new limit error");
        return OPRT_WF_LIMIT;
    }
    PR_DEBUG("ssid %s, passwd %s", uni_printable(network->ssid).c_str(), WIFI_HIDDEN);
    // The configured network is refused here and answered with 3, whereas on_switch_backup answers
    // 1 for it.
    if (*network == wifi_configured_network()) return OPRT_INVALID_PARM;
    target = *network;
    return OPRT_OK;
}

int on_switch_new(const cJSON* request, const ASKER_S& asker) {
    const auto sealed = sealed_of(request);
    if (!sealed) return OPRT_WIFI_BAD_MEMBER;
    if (is_switching()) return OPRT_COM_ERROR;
    WIFI_NETWORK_S target;
    const int ret = target_of(*sealed, target);
    if (ret == OPRT_OK) return start_switch(target, asker);
    (void)asker.reply_code(SWITCH_REFUSED);  // the first failure counts
    return ret;
}

// One row is enough for a new request: on_run registers every type in the table, and
// wf_protect_handle finds its handler here.
constexpr struct REQUEST_S {
    std::string_view type;
    int (*handle)(const cJSON* members, const ASKER_S& asker);
    bool is_sealed = false;            // then its members stand beside "data", not in it
    const char* reply_type = nullptr;  // none: its own
} REQUESTS[] = {
    {"wifiSecure", on_secure},
    {"wifiInfo", on_info},
    {"wifiList", on_list},
    {"wifiSettingBackup", on_setting_backup},
    {"wifiSettingNew", on_setting_new, true},
    {"wifiSwitchBackup", on_switch_backup, false, SWITCH_REPLY},
    {"wifiSwitchNew", on_switch_new, true},
};

// --- events

int post_request(cJSON* request) {
    // The work item may run after the caller has freed its request, so it gets a deep copy, which
    // is freed with the last copy of the lambda.
    const std::shared_ptr<cJSON> copy(cJSON_Duplicate(request, true), cJSON_Delete);
    // The caller learns whether the request was queued; what the handler returns goes to LOG_CALL.
    return wifi_post([copy] { LOG_CALL(wf_protect_handle(copy.get())); });
}

int on_run() {
    // Posted before the commands are registered, so that the list is loaded ahead of the first
    // request on the same queue.
    const int ret = wifi_post([] {
        wf_backups_load();
        LOG_CALL(rori_wifi_connect_reg_offline_hook(wf_backups_on_offline));
    });
    for (const REQUEST_S& request : REQUESTS)
        LOG_CALL(mqc_app_reg_cmd_proto(request.type, post_request));
    PR_DEBUG("wifi protect ap info init");
    return ret;
}

// In the caller's thread: mostly the process ends right after it. Else another family
// has just taken the gateway, and the list isn't loaded yet.
void on_reset(GW_RESET_TYPE_E type) {
    // Other kinds of reset keep the backups.
    if (!reset_kind(type).to_factory) return;
    PR_NOTICE("wifi protect info clear by reset factory");
    LOG_CALL(wd_common_delete(WF_BACKUPS_KEY));
}

}  // namespace

int wf_protect_init() {
    int ret = reset_listen(SUBSCRIBER, on_reset);
    if (ret == OPRT_OK) ret = EVENT_RUN.listen(SUBSCRIBER, on_run, SUBSCRIBE_TYPE_ONETIME);
    if (ret != OPRT_OK) PR_ERR("ty_subscribe_event err %d", ret);
    return ret;
}

int wf_protect_handle(const cJSON* request) {
    const std::string type = json_string(request, "reqType");
    const auto* kind = std::ranges::find(REQUESTS, type, &REQUEST_S::type);
    if (kind == std::end(REQUESTS)) return OPRT_NOT_SUPPORTED;
    // Sealed requests have "devId" and "tId" at the top level, where their "data" is the encrypted
    // text; for the others "data" is an object that holds them.
    const cJSON* members = kind->is_sealed ? request : cJSON_GetObjectItem(request, "data");
    const auto dev_id = json_optional_text(members, "devId");
    const auto t_id = json_optional_text(members, "tId");
    // A reply has to repeat both ids, so a request without them can't be answered at all.
    if (!dev_id || !t_id) return OPRT_WIFI_BAD_MEMBER;
    return kind->handle(members, {kind->reply_type ? kind->reply_type : type, *dev_id, *t_id});
}
