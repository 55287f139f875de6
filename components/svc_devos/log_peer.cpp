#include "svc_devos/log_peer.h"

#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t LAN_BYTES = 48;
constexpr uint32_t LAN_TEXT = 64;
constexpr int SIGNAL = -30;  // the same on every gateway

int send_lan(const LAN_EXT_CMD_PARAM_S& app, uint32_t frame_type, std::string_view data) {
    return lan_pro_cntl_send_to_socket(app.socket, app.sequence, frame_type, 0, data);
}

}  // namespace

void log_peer_tell(const LOG_PEER_S& peer, const char* request, int status, JSON_PTR data) {
    cJSON_AddNumberToObject(data.get(), "signal", SIGNAL);
    const JSON_PTR root(cJSON_CreateObject());
    cJSON_AddStringToObject(root.get(), "reqType", request);
    cJSON_AddItemToObject(root.get(), "data", data.release());
    cJSON_AddNumberToObject(root.get(), "status", status);
    const std::string text = json_text(root);
    PR_DEBUG("rept:%s", text.c_str());
    const int ret = peer.lan ? send_lan(*peer.lan, LAN_TEXT, text) : mqc_app_cmd_proto_report(text);
    if (ret != 0) PR_ERR("rept err:%d", ret);
}

int log_peer_send(const LOG_PEER_S& peer, std::string_view bytes) {
    return peer.lan ? send_lan(*peer.lan, LAN_BYTES, bytes) : online_log_realtime_pub(bytes);
}
