// core_gateway FILE: a gateway of the core's own cloud connection and nothing
// else. It starts unbound with the configuration in FILE, joins the home that
// hands it a token, and answers each command with a report of the same values.
#include <unistd.h>

#include <cstdio>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/mqtt_direct.h"
#include "tests/test_link.h"

namespace {

int load(const char* path) {
    (void)tal_log_create_manage_and_init(LOG_LEVEL_INFO, 1024, tkl_log_output);  // quiet otherwise
    if (const int ret = rori_load_config(path)) return ret;
    const RORI_IOT_CONFIG_S& config = rori_get_config();
    if (const int ret = ws_db_init(config.storage_path)) return ret;
    return gw_cntl_update([&](GW_CNTL_S& gw) {
        gw.is_init = true;
        gw.ext_stat = GW_EXT_NORMAL;
        gw.gw_bi.uuid = json_string(config.root.get(), "uuid");
        gw.gw_bi.auth_key = json_string(config.root.get(), "authkey");
        gw.gw_if.pk = config.pid;
        gw.gw_if.pv = "2.3";
        gw.gw_if.swv = "1.0.0";
        return 0;
    });
}

// The text is region (2 characters), token (8) and environment.
int activate(const std::string& text) {
    int ret = rori_devos_set_token_region(text.substr(2, 8), text.substr(0, 2), text.substr(10));
    if (ret == 0) ret = http_iot_dns_get_cloud_url();
    JSON_PTR answer;
    if (ret == 0) ret = http_gw_active(answer);
    if (ret != 0) return ret;
    return gw_cntl_update([&](GW_CNTL_S& gw) {
        gw.gw_if.id = json_string(answer.get(), "devId");
        gw.gw_ai.key = json_string(answer.get(), "secKey");
        gw.gw_ai.lckey = json_string(answer.get(), "localKey");
        gw.gw_wsm.stat = GW_STAT_ACTIVE;
        return 0;
    });
}

void join(const std::string& text) {
    if (get_gw_cntl()->gw_wsm.stat == GW_STAT_ACTIVE || activate(text) != 0) return;
    rori_svc_mqtt_direct_stop();
    if (mqc_app_start() != 0) fprintf(stderr, "no session\n");
}

int on_command(cJSON* message) {
    const cJSON* dps = cJSON_GetObjectItem(cJSON_GetObjectItem(message, "data"), "dps");
    return mqc_prot_data_rept(4, R"({"dps":)" + json_text(dps) + "}", 1, 5);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2 || load(argv[1]) != 0 || rori_tls_init({}) != 0 || mqc_app_init() != 0) return 1;
    test_link_set(true);
    iot_mqc_app_register_cb(5, on_command);
    rori_svc_mqtt_direct_reg_cb([](std::string_view text) {
        tal_workq_schedule(WORKQ_SYSTEM, [token = std::string(text)] { join(token); });
    });
    if (rori_svc_mqtt_direct_start() != 0) return 1;
    for (;;) pause();
}
