/*
 * Keeps spare Wi-Fi networks in memory and in the store, and moves the station to one of them when
 * the gateway has been offline for too long. An offline report leads from a scan, through a
 * ranking of the backups found in it, to a switch whose callback commits the network reached.
 * Changes are made on a copy, which replaces the shared list once the record is written. That list
 * has no lock and relies on its callers sharing one queue.
 */
#include "wifi_provisioning/protect/wf_backups.h"

#include <algorithm>
#include <utility>

#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_connect.h"

namespace {

constexpr uint32_t SEARCH_AFTER_S = 60;

// Never destroyed: the queue may still use it while the process exits.
WF_BACKUPS& stored() {
    static auto* backups = new WF_BACKUPS;
    return *backups;
}

void go_back() {
    PR_NOTICE("RORI_WFPT_SWICTH_FALIED");
    PR_ERR("wifi protect switch faield");
    LOG_CALL(tal_wifi_station_disconnect());
    (void)wifi_switch_connect(wifi_configured_network());  // the monitor tries again
}

int search(const WF_BACKUPS& candidates) {
    if (candidates.empty()) {
        PR_NOTICE("wifi protect backup ap not found");
        return OPRT_NOT_FOUND;
    }
    std::vector<WIFI_TRY_S> tries;
    // Each callback holds its own copy of the network, because `candidates` is gone by the time a
    // switch ends.
    for (const WIFI_NETWORK_S& network : candidates)
        tries.push_back({network, [network] { return wf_backups_commit(network); }});
    return wf_backups_switch(false, std::move(tries));
}

}  // namespace

void wf_backups_load() {
    std::string text;
    (void)wd_common_read(WF_BACKUPS_KEY, text);  // without it there are none
    // A text that doesn't parse gives a null root. The cJSON getters pass null on, so the loop
    // then finds no entry.
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    const cJSON* items = cJSON_GetObjectItem(root.get(), "ap_item");
    WF_BACKUPS backups;
    for (size_t i = 0; i < WF_BACKUPS_MAX; i++) {
        const cJSON* item = cJSON_GetArrayItem(items, int(i));
        const WIFI_NETWORK_S network = wifi_network_of(item, "pwsd");
        // An open network has an empty "pwsd", so the member must be a text but may be empty.
        if (network.is_usable() && cJSON_IsString(cJSON_GetObjectItem(item, "pwsd")))
            backups.push_back(network);
    }
    stored() = backups;
    if (!backups.empty()) wf_backups_start_directly(backups.front());
}

WF_BACKUPS wf_backups_get() {
    return stored();
}

int wf_backups_save(WF_BACKUPS backups) {
    std::vector<std::string> items;
    for (const auto& [ssid, passwd] : backups)
        items.push_back(R"({"ssid":)" + json_quoted(ssid) + R"(,"pwsd":)" + json_quoted(passwd) +
                        "}");
    PR_DEBUG("write buf %s", WIFI_HIDDEN);
    // The record goes first: if the write fails, the list in memory still matches what is stored.
    const int ret =
        wd_common_write(WF_BACKUPS_KEY, R"({"ap_item":[)" + uni_join(items, ',') + "]}");
    if (ret != OPRT_OK) {
        PR_ERR("wf_pt write fails %d", ret);
        return ret;
    }
    PR_DEBUG("wf_pt write success");
    stored() = std::move(backups);
    return OPRT_OK;
}

void wf_backups_add(WF_BACKUPS& backups, const WIFI_NETWORK_S& network) {
    if (network.ssid.empty()) return;
    // A network that is there keeps its place: adding B to A, B, C changes nothing, while adding D
    // gives D, A, B.
    if (std::ranges::find(backups, network) != backups.end()) {
        PR_DEBUG("ssid:%s is already in backlist!", uni_printable(network.ssid).c_str());
        return;
    }
    if (backups.size() == WF_BACKUPS_MAX) backups.pop_back();
    backups.insert(backups.begin(), network);
}

std::string wf_backups_hash(const WIFI_NETWORK_S& network) {
    // The parts are joined without separators. The app has to build the same bytes, or its "hash"
    // matches no backup.
    return cloud_sha256(get_gw_cntl()->gw_ai.lckey + network.ssid + network.passwd);
}

void wf_backups_start_directly(const WIFI_NETWORK_S& backup) {
    // The backup stays in the list, so a network can be configured and a backup at once;
    // on_switch_backup deals with that.
    if (!wifi_configured_network().ssid.empty()) return;
    PR_NOTICE("wifi connect need start directly");
    LOG_CALL(rori_wifi_netcfg_set_ap(backup.ssid, backup.passwd));
}

// The network first: after a power cut between the writes the gateway has the one that works.
int wf_backups_commit(const WIFI_NETWORK_S& network) {
    WF_BACKUPS backups = stored();
    // Erasing first frees a place. With backups A, B, C and D configured, arriving on B gives A, C
    // and then D, A, C; adding first would push out C.
    std::erase(backups, network);
    // This has to read the configured network before the next step replaces it.
    wf_backups_add(backups, wifi_configured_network());
    if (const int ret = wifi_store_network(network); ret != OPRT_OK) return ret;
    if (const int ret = wf_backups_save(std::move(backups)); ret != OPRT_OK)
        PR_ERR("wifi protect write failed %d", ret);
    PR_NOTICE("RORI_WFPT_SWICTH_SUCCESS");
    return OPRT_OK;
}

int wf_backups_switch(bool is_requested, std::vector<WIFI_TRY_S> tries) {
    const int ret = wifi_switch_begin({is_requested, std::move(tries), go_back});
    if (ret == OPRT_OK) PR_NOTICE("RORI_WFPT_SWICTH_START");
    return ret;
}

WF_BACKUPS wf_backups_candidates(const std::vector<WIFI_AP_S>& scan) {
    struct FOUND_S {
        WIFI_NETWORK_S network;
        std::pair<bool, int> rank;  // has the configured SSID; signal
    };
    const std::string configured = wifi_configured_network().ssid;
    std::vector<FOUND_S> found;
    for (const WIFI_NETWORK_S& backup : stored()) {
        const WIFI_AP_S* best = nullptr;
        for (const WIFI_AP_S& ap : scan)
            if (ap.ssid == backup.ssid && (!best || ap.rssi > best->rssi)) best = &ap;
        // Pairs compare by the bool first: the configured SSID at -80 ranks above another one at
        // -50. Equal ranks stay newest first, as the sort is stable.
        if (best) found.push_back({backup, {backup.ssid == configured, best->rssi}});
    }
    std::ranges::stable_sort(found, std::greater(), &FOUND_S::rank);

    PR_DEBUG("-------ssid list count %d-------", int(found.size()));
    WF_BACKUPS candidates;
    for (const auto& [network, rank] : found) {
        PR_DEBUG("ssid %s, rssi %d", uni_printable(network.ssid).c_str(), rank.second);
        candidates.push_back(network);
    }
    PR_DEBUG("--------------------------------");
    return candidates;
}

int wf_backups_on_offline(uint32_t local_s, uint32_t cloud_s) {
    WIFI_STATION_STATUS_E status = WIFI_STATION_IDLE;
    // A station that has joined its router is left there, however long the cloud is away; so is
    // one whose status can't be read.
    if (!wifi_offline_is_due(local_s, cloud_s, SEARCH_AFTER_S) ||
        tal_wifi_get_station_status(status) != OPRT_OK || status >= WIFI_STATION_JOINED)
        return OPRT_INVALID_PARM;
    PR_NOTICE("device is long time(local:%d cloud:%d) offline,stat:%d start wifi backup reconnect",
              int(local_s), int(cloud_s), status);
    (void)rori_wifi_connect_prepare();  // logs its failure
    std::vector<WIFI_AP_S> scan;
    if (const int ret = tal_wifi_scan_all(scan); ret != OPRT_OK) {
        PR_ERR("rori scan all ap error:%d", ret);
        return ret;
    }
    return search(wf_backups_candidates(scan));
}
