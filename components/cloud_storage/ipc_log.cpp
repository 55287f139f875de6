#include "cloud_storage/ipc_log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "runtime/types.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

constexpr size_t BODY_MAX = 5120;

std::atomic<bool> inited = false;

std::string origin(std::string_view path, int line) {
    const size_t slash = path.rfind(path.find('/') != path.npos ? '/' : '\\');
    const std::string_view file = slash == path.npos ? path : path.substr(slash + 1);
    UNI_TM_S now;
    (void)uni_local_time_get(now);  // a wrong time is better than no line
    return uni_format("[%02d-%02d %02d:%02d:%02d RORI][%.*s:%d] ", now.tm_mon + 1, now.tm_mday,
                      now.tm_hour, now.tm_min, now.tm_sec, int(file.size()), file.data(), line);
}

}  // namespace

int ipc_log_report_init() {
    inited = true;
    return OPRT_OK;
}

int ipc_log_report(const char* path, int line, IPC_LOG_TYPE_E type, const char* format, ...) {
    if (!inited) return OPRT_INVALID_PARM;
    char message[BODY_MAX + 1];  // what is cut here is too long below
    va_list args;
    va_start(args, format);
    const int size = std::vsnprintf(message, sizeof message, format, args);
    va_end(args);
    if (size < 0) return OPRT_IPC_LOG_FORMAT;

    const std::string text =
        (type == IPC_LOG_IPC ? origin(path ? path : "Null", line) : "") + message;
    const JSON_PTR root(cJSON_CreateObject());
    if (type == IPC_LOG_IPC || type == IPC_LOG_P2P)
        cJSON_AddStringToObject(root.get(), "type",
                                type == IPC_LOG_IPC ? "ipc_log" : "rori_p2p_log");
    cJSON_AddStringToObject(root.get(), "data", text.c_str());
    const std::string body = json_text(root);
    if (body.size() > BODY_MAX) return OPRT_COM_ERROR;
    return iot_httpc_common_post_simple("rori.device.log.report", "1.0", body, {}, nullptr);
}
