#include "infrared/blaster/ir_changes.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "infrared/blaster/ir_commands.h"
#include "infrared/blaster/ir_download.h"
#include "infrared/blaster/ir_storage.h"
#include "infrared/blaster/ir_transfer.h"
#include "infrared/library_record.h"
#include "network_link/network_link.h"
#include "panel_services/language.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr int64_t SOON_MS = 1000;
constexpr int64_t TOPOLOGY_MS = 5000;
constexpr int64_t TOPOLOGY_NOT_QUEUED_MS = 10'000;
constexpr int TOPOLOGY_RETRIES = 3;

// What a request to add does to one that is known.
constexpr std::pair<IR_REMOTE_STATE_E, IR_REMOTE_STATE_E> ADDED_AGAIN[] = {
    {IR_DOWNLOAD_FAILED, IR_WAITING},
    {IR_DOWNLOADED, IR_SENDING},
    {IR_SEND_FAILED, IR_SENDING},
};

using PAIRS = std::set<std::pair<std::string, std::string>>;  // blaster and remote

void ask_for_topology();

struct STATE_S {
    IrTimer timer{ask_for_topology};
    GW_THRD_TEMP_HDL requests;
    int failures = 0;
    bool is_asking = false;
    PAIRS touched;  // by requests since the question, which are newer than its answer
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void touch(const std::string& dev_id, const std::string& vir_id) {
    if (state().is_asking) state().touched.emplace(dev_id, vir_id);
}

std::string panel_language() {
    std::string lang;
    (void)gw_cc_lang_get(lang);  // can't fail
    return lang;
}

// `remote` is a copy, since the record goes.
void erase(const IR_REMOTE_S& remote) {
    ir_download_stop(remote);
    ir_transfer_cancel(remote);
    LOG_CALL(ir_storage_destroy(remote.vir_id));
    if (ir_blaster_exists(remote.dev_id))
        (void)ir_command_delete(remote.dev_id, remote.vir_id);  // logs its failure
    ir_remotes().remove_if([&](const IR_REMOTE_S& one) { return one.number == remote.number; });
}

// Keys to copy go before keys to learn. Ids and names don't mix, so then it takes all.
void merge(std::optional<IR_KEY_LIST_S>& known, const IR_KEY_LIST_S& more) {
    if (!known || more.key_mode < known->key_mode) {
        known = more;
    } else if (more.key_mode == known->key_mode && more.by_name != known->by_name) {
        known = IR_KEY_LIST_S();
    } else if (more.key_mode == known->key_mode) {
        known->keys.insert(known->keys.end(), more.keys.begin(), more.keys.end());
    }
}

// --- the cloud's list

// On a temporary thread. None: the request has failed, or its answer is not whole.
std::optional<PAIRS> __http_get_ir_dev_three_topo() {
    JSON_PTR result;
    const std::string body = R"({"gwId":)" + json_quoted(get_gw_dev_id()) + '}';
    int ret = rori_iot_httpc_gw_common_post("rori.device.infrared.device.three.topo.rel", "1.0",
                                            body, {}, &result);
    if (ret == OPRT_OK && !cJSON_IsArray(result.get())) ret = OPRT_BAD_JSON;
    PAIRS pairs;
    for (const cJSON* item = ret == OPRT_OK ? result->child : nullptr; item; item = item->next) {
        std::string mac = json_string(item, "mac");
        std::ranges::transform(mac, mac.begin(), uni_tolower);
        const cJSON* ids = cJSON_GetObjectItem(item, "virtualSubDevIds");
        if (!ir_is_sound_id(mac) || !cJSON_IsArray(ids)) ret = OPRT_BAD_JSON;
        for (const std::string& vir_id : json_strings(ids))
            if (ir_is_sound_id(vir_id)) pairs.emplace(mac, vir_id);
    }
    if (ret == OPRT_OK) return pairs;
    PR_ERR("__http_get_ir_dev_three_topo error:%d", ret);
    return {};
}

void take_topology(const std::optional<PAIRS>& pairs) {
    STATE_S& st = state();
    st.is_asking = false;
    const PAIRS touched = std::exchange(st.touched, {});
    if (!pairs && ++st.failures <= TOPOLOGY_RETRIES) return st.timer.within(st.failures * SOON_MS);
    st.failures = 0;
    if (!pairs) return;

    bool has_changed = false;
    for (const IR_REMOTE_S& remote : std::vector(ir_remotes().begin(), ir_remotes().end())) {
        const PAIRS::value_type pair = {remote.dev_id, remote.vir_id};
        if (pairs->contains(pair) || touched.contains(pair)) continue;
        erase(remote);
        has_changed = true;
    }
    for (const auto& [dev_id, vir_id] : *pairs) {
        if (ir_remote_find(dev_id, vir_id) || touched.contains({dev_id, vir_id})) continue;
        ir_remote_add({dev_id, vir_id, panel_language()});
        has_changed = true;
    }
    if (!has_changed) return;
    ir_remotes_save();
    ir_download_within(SOON_MS);
}

void ask_for_topology() {
    STATE_S& st = state();
    if (st.is_asking || get_gw_nw_stat() < NET_CLOUD) return st.timer.within(TOPOLOGY_MS);
    const auto ask = [] {
        const std::optional<PAIRS> pairs = __http_get_ir_dev_three_topo();
        (void)ir_service_post([pairs] { take_topology(pairs); });  // logs its failure
    };
    int ret = st.requests ? OPRT_OK : gw_thread_pool_temp_get(st.requests);
    if (ret == OPRT_OK) ret = gw_thread_pool_temp_add(st.requests, ask);
    st.is_asking = ret == OPRT_OK;
    if (!st.is_asking) st.timer.within(TOPOLOGY_NOT_QUEUED_MS);
}

}  // namespace

void ir_change_add(const std::string& dev_id, const std::vector<IR_REMOTE_S>& remotes) {
    std::vector<IR_REMOTE_S> added;
    for (const IR_REMOTE_S& wanted : remotes) {
        IR_REMOTE_S* remote = ir_remote_find(dev_id, wanted.vir_id);
        if (!remote && wanted.lang.empty()) {
            PR_ERR("param error, lang is NULL.");
            continue;
        }
        if (!remote) remote = &ir_remote_add(wanted);
        for (const auto& [from, to] : ADDED_AGAIN)
            if (remote->state == from) remote->state = to;
        touch(dev_id, wanted.vir_id);
        added.push_back(*remote);
    }
    if (!added.empty()) {
        ir_remotes_save();
        ir_download_within(SOON_MS);
        ir_transfer_within(SOON_MS);
    }
    ir_remotes_reply(IR_OPERATE_ADD, dev_id, added);
}

void ir_change_delete(const std::string& dev_id, const std::vector<std::string>& vir_ids) {
    std::vector<IR_REMOTE_S> deleted;
    for (const std::string& vir_id : vir_ids) {
        touch(dev_id, vir_id);
        if (const IR_REMOTE_S* remote = ir_remote_find(dev_id, vir_id))
            erase(deleted.emplace_back(*remote));
    }
    ir_remotes_save();
    ir_remotes_reply(IR_OPERATE_DELETE, dev_id, deleted);
}

void ir_change_keys(const std::string& dev_id, const std::string& vir_id, const std::string& lang,
                    const IR_KEY_LIST_S& list) {
    IR_REMOTE_S* remote = ir_remote_find(dev_id, vir_id);
    if (!remote) return ir_remotes_reply(IR_OPERATE_ADD, dev_id, {});
    if (remote->state == IR_ON_BLASTER) {
        remote->key_list = list;
        remote->lang = lang;
        remote->state = IR_WAITING;
    } else if (remote->state == IR_SENDING || (remote->state == IR_WAITING && remote->key_list)) {
        merge(remote->key_list, list);
    } else {  // what it has or gets is outdated, and the blaster may lack all of it
        ir_download_stop(*remote);
        LOG_CALL(ir_storage_destroy(vir_id));
        remote->key_list.reset();
        remote->state = IR_WAITING;
    }
    ir_remotes_save();
    ir_remotes_reply(IR_OPERATE_ADD, dev_id, {remote, 1});
    ir_download_within(SOON_MS);
}

void ir_change_blaster_gone(const std::string& dev_id) {
    std::vector<std::string> vir_ids;
    for (const IR_REMOTE_S& remote : ir_remotes())
        if (remote.dev_id == dev_id) vir_ids.push_back(remote.vir_id);
    if (!vir_ids.empty()) ir_change_delete(dev_id, vir_ids);
}

void ir_change_blaster_has(const std::string& dev_id, const std::string& vir_id) {
    if (!ir_remote_find(dev_id, vir_id)) {
        ir_remote_add({dev_id, vir_id, panel_language(), "", IR_ON_BLASTER});
        ir_remotes_save();
    }
    ir_topology_sync_within(TOPOLOGY_MS);
}

void ir_change_blaster_emptied(const std::string& dev_id) {
    ir_remotes().remove_if([&](const IR_REMOTE_S& remote) {
        return remote.dev_id == dev_id && remote.state == IR_ON_BLASTER;
    });
    ir_remotes_save();
}

void ir_topology_sync_within(int64_t ms) {
    state().timer.within(ms);
}
