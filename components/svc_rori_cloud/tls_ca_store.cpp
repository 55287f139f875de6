#include "svc_rori_cloud/tls_ca_store.h"

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "gw_cntl/cloud_worker.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/https_client.h"

namespace {

constexpr int64_t RENEW_DELAY_MS = 100;
constexpr int64_t RENEW_RETRY_MS = 1000;

struct STATE_S {
    std::mutex mtx;                                       // guards everything below
    std::map<std::string, std::string, std::less<>> cas;  // certificate (DER) by server
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Whole names are compared: "api.x.co" is not a part of the cloud "api.x.com".
bool is_same_server(std::string_view url, std::string_view of_cloud) {
    const std::string_view name = https_server_of(url);
    const std::string_view cloud = https_server_of(of_cloud);
    return !name.empty() && (name == cloud || name == cloud.substr(0, cloud.rfind(':')));
}

// The cloud's own servers are covered by the CA file.
bool is_cloud_url(std::string_view url) {
    const auto gw = get_gw_cntl();
    const GW_AI& ai = gw->gw_ai;
    const std::string directory = cloud_setting("url");
    const std::string_view own[] = {directory,  ai.h_url,  ai.hs_url, ai.mq_url,
                                    ai.mqs_url, ai.lp_url, ai.ai_sp};
    const bool is_own = std::ranges::any_of(
        own, [&](std::string_view cloud) { return is_same_server(url, cloud); });
    PR_DEBUG("%s", is_own ? "rori public url" : "third cloud url");
    return is_own;
}

int load_stored(SSL_CTX* ctx, std::string_view server) {
    std::string der;
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        const auto it = st.cas.find(server);
        if (it != st.cas.end()) der = it->second;
    }
    if (der.empty()) {
        PR_DEBUG("not found third ca");
        return OPRT_NOT_FOUND;
    }
    PR_DEBUG("load ca to tls");
    return rori_tls_add_ca_cert(ctx, der);
}

// A failure leaves the store as it was.
void fetch(std::string_view server) {
    const std::string key(server);
    PR_DEBUG("require CA for url %s", key.c_str());
    JSON_PTR ca;
    const int ret = http_get_url_ca(ca, server);
    const char* text = cJSON_GetStringValue(ca.get());
    std::vector<uint8_t> der;
    if (ret != OPRT_OK || !text || uni_base64_decode(text, der) != OPRT_OK || der.empty()) {
        PR_ERR("certificate get failed %d", ret);
        return;
    }
    {
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        st.cas.insert_or_assign(key, std::string(text_of(der)));
    }
    PR_DEBUG("new CA stored for url %s", key.c_str());
}

CLOUD_DELAY wait_for_network() {
    return get_gw_nw_stat() == NET_OFFLINE ? CLOUD_DELAY(RENEW_RETRY_MS) : std::nullopt;
}

CLOUD_DELAY renew() {
    PR_NOTICE("local cert exipred. require New CA");
    cloud_urls_refresh();
    return std::nullopt;
}

CloudWorker& renewal() {
    static auto* worker =
        new CloudWorker(wait_for_network, renew, tal_workq_get_handle(WORKQ_HIGHPRI));
    return *worker;
}

}  // namespace

int rori_iot_load_ca_for_url(SSL_CTX* ctx, std::string_view url) {
    if (!ctx || url.empty()) return OPRT_INVALID_PARM;
    if (is_cloud_url(url)) return OPRT_OK;
    const std::string_view server = https_server_of(url);
    if (load_stored(ctx, server) == OPRT_OK) return OPRT_OK;
    fetch(server);
    return load_stored(ctx, server) == OPRT_OK ? OPRT_OK : OPRT_NOT_FOUND;
}

void tls_ca_expired(int flag, std::string_view url) {
    if (url.empty()) {
        PR_ERR("url was NULL");
        return;
    }
    if (flag != 0) return;
    PR_DEBUG("tls cert expired");
    if (is_cloud_url(url))
        (void)renewal().start(RENEW_DELAY_MS);  // logs its failure
    else
        fetch(https_server_of(url));
}
