#include "svc_devos/rori_devos_log_upd.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <memory>
#include <mutex>
#include <string_view>

#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "runtime/bytes.h"
#include "runtime/json_ptr.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_file.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/live_log.h"
#include "svc_devos/log_peer.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char META_KEY[] = "logUpd.meta.syn";
constexpr int OPRT_NO_ARGUMENT = -9;
constexpr int STEP_STOP = 3;
constexpr int STEP_FINISH = 4;

// What the app or the cloud is told about the file.
constexpr int FILE_UNKNOWN = -1;
constexpr int FILE_OPEN_FAILED = -27;
constexpr int FILE_READ_FAILED = -28;
constexpr int FILE_MISSING = -30;
constexpr int FILE_TOO_LARGE = 2;
constexpr int64_t FILE_SIZE_MAX = 5 * 1024 * 1024;
constexpr size_t PACKET_MAX = 8192;
constexpr uint32_t PACKET_PAUSE_MS = 100;  // phones take it no faster

struct UPLOAD_S {
    LOG_PEER_S peer;  // who asked for it, and gets all of it
    uint32_t seconds = 0;
    DEVOS_LOG_UPD_CBS_S cbs;  // without `get_file`: the live log
    int level = 0;            // the log's level before
};
using UPLOAD_PTR = std::shared_ptr<const UPLOAD_S>;

struct STATE_S {
    std::mutex mtx;  // guards everything below, and the log's level during an upload
    DEVOS_LOG_UPD_CBS_S cbs;
    UPLOAD_PTR running;  // null: none
    DELAYED_WORK_HANDLE tell_support;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

DEVOS_LOG_UPD_CBS_S callbacks() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.cbs;
}

// --- begin and end

// Null when another upload runs.
UPLOAD_PTR claim(const LOG_PEER_S& peer, uint32_t seconds) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (st.running) return nullptr;
    int level = LOG_LEVEL_DEBUG;
    (void)tal_log_get_level(level);  // fails only without a log
    (void)tal_log_set_level(std::max<int>(level, LOG_LEVEL_DEBUG));
    st.running = std::make_shared<const UPLOAD_S>(UPLOAD_S{peer, seconds, st.cbs, level});
    return st.running;
}

bool is_running(const UPLOAD_PTR& upload) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.running == upload;
}

// All ways out of an upload lead through here. False: it was over already.
bool release(const UPLOAD_PTR& upload) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (!upload || st.running != upload) return false;
    (void)tal_log_set_level(upload->level);
    st.running.reset();
    return true;
}

void tell_start(const LOG_PEER_S& peer, int status, const std::string& name = {}) {
    JSON_PTR data(cJSON_CreateObject());
    cJSON_AddStringToObject(data.get(), "name", name.c_str());
    log_peer_tell(peer, "logUpd_Start", status, std::move(data));
}

void end(const UPLOAD_PTR& upload, int step) {
    if (!release(upload)) {
        PR_DEBUG("not start yet");
        return;
    }
    if (upload->cbs.get_file && upload->cbs.end) upload->cbs.end(step);
    log_peer_tell(upload->peer, step == STEP_STOP ? "logUpd_Stop" : "logUpd_Fin", 0);
}

// The file is through, or won't get through. Who stopped it has been told.
void end_file(const UPLOAD_PTR& upload, int status) {
    if (!release(upload)) return;
    log_peer_tell(upload->peer, "logUpd_Fin", status);
    if (upload->cbs.end) upload->cbs.end(0);
}

// --- a file

struct FILE_CLOSE {
    void operator()(FILE* file) const { (void)uf_close(file); }
};
using FILE_PTR = std::unique_ptr<FILE, FILE_CLOSE>;

struct LOG_FILE_S {
    std::string path;
    FILE_PTR file;
    uint32_t size = 0;  // at the start; the log goes on meanwhile
};

int open_log(const UPLOAD_S& upload, LOG_FILE_S& out) {
    if (upload.cbs.get_file(out.path) != 0) {
        PR_ERR("get file name err");
        return FILE_UNKNOWN;
    }
    if (out.path.empty()) {
        PR_ERR("file name invaild");
        return FILE_UNKNOWN;
    }
    if (uf_access(out.path, R_OK) != 0) {
        PR_ERR("file not exist:%s", out.path.c_str());
        return FILE_MISSING;
    }
    const int64_t size = uf_get_size(out.path);
    if (size > FILE_SIZE_MAX) {
        PR_ERR("%s size too large %lld", out.path.c_str(), static_cast<long long>(size));
        return FILE_TOO_LARGE;
    }
    out.file.reset(uf_open(out.path, "r"));
    if (!out.file || size < 0) {
        PR_ERR("open failed");
        return FILE_OPEN_FAILED;
    }
    out.size = uint32_t(size);
    return 0;
}

// "gw0123456789abcdef01_20240301070509.rori.log"
std::string shown_name(std::string_view path) {
    constexpr size_t NAME_MAX_CHARS = 53;
    UNI_TM_S now;
    (void)uni_local_time_get(now);  // can't fail
    const std::string time =
        uni_format("_%d%02d%02d%02d%02d%02d.", now.tm_year + 1900, now.tm_mon + 1, now.tm_mday,
                   now.tm_hour, now.tm_min, now.tm_sec);
    std::string name = get_gw_dev_id() + time + std::string(path.substr(path.rfind('/') + 1));
    if (name.size() <= NAME_MAX_CHARS) return name;
    PR_ERR("suf:%s too long", name.c_str());
    return {};
}

int send_packets(const UPLOAD_PTR& upload, const LOG_FILE_S& log) {
    const uint32_t count = log.size / PACKET_MAX + 1;  // one too many for whole packets: peers know
    PR_DEBUG("total size:%u,pack_num:%u", unsigned(log.size), unsigned(count));
    std::array<uint8_t, PACKET_MAX> data;
    uint32_t sequence = 0;
    for (uint32_t sent = 0; sent < log.size;) {
        const size_t wanted = std::min<size_t>(PACKET_MAX, log.size - sent);
        const int length = uf_read(log.file.get(), std::span(data).first(wanted));
        if (length <= 0) {
            PR_ERR("read err %d %u", length, unsigned(sent));
            return FILE_READ_FAILED;
        }
        ByteWriter packet;
        packet.le32(count).le32(++sequence).le32(length).bytes(std::span(data).first(length));
        PR_DEBUG("len:%d,pack_num:%u,sque_num:%u", length, unsigned(count), unsigned(sequence));
        if (const int ret = log_peer_send(upload->peer, text_of(packet.view())); ret != 0) {
            PR_ERR("lan send packet err %d %u", ret, unsigned(sequence));
            return ret;
        }
        sent += uint32_t(length);
        tal_system_sleep(PACKET_PAUSE_MS);
        if (!is_running(upload)) {
            PR_DEBUG("recv stop cmd");
            return FILE_UNKNOWN;
        }
    }
    return 0;
}

void send_file(const UPLOAD_PTR& upload) {
    LOG_FILE_S log;
    int status = open_log(*upload, log);
    tell_start(upload->peer, status, status == 0 ? shown_name(log.path) : "");
    if (status == 0) status = send_packets(upload, log);
    end_file(upload, status);
}

void store_file(const UPLOAD_PTR& upload) {
    tell_start(upload->peer, 0);
    std::string path;
    int status = upload->cbs.get_file(path);
    if (status != 0) PR_ERR("get file name err");
    if (status == 0) status = rori_file_storage_upd_start(path);
    end_file(upload, status);
    (void)rori_file_storage_upd_end();  // nothing can be done about it
}

// --- the requests

void send_live(const UPLOAD_PTR& upload) {
    tell_start(upload->peer, 0);
    const int64_t end_ms = plat_now_ms() + int64_t{1000} * upload->seconds;
    LIVE_LOG_S log;
    log.output = upload->peer.lan ? "lanUpd" : "mqUpd";
    log.send = [upload](std::string_view line) { (void)log_peer_send(upload->peer, line); };
    log.is_wanted = [upload, end_ms] {
        if (is_running(upload) && plat_now_ms() >= end_ms) end(upload, STEP_FINISH);
        return is_running(upload);
    };
    const int ret = live_log_start(std::move(log));
    if (ret == 0) return;
    PR_ERR("live log err:%d", ret);
    end(upload, STEP_FINISH);
}

void run(const UPLOAD_PTR& upload) {
    if (!is_running(upload)) return;  // stopped while it waited
    PR_DEBUG("start free heap: %d", tal_system_get_free_heap_size());
    if (upload->seconds == 0) {
        PR_ERR("invaild ts:%u", unsigned(upload->seconds));
        (void)release(upload);
        return;
    }
    PR_DEBUG("level:%d, ts:%u", upload->level, unsigned(upload->seconds));
    if (!upload->cbs.get_file)
        send_live(upload);
    else if (upload->peer.lan)
        send_file(upload);
    else
        store_file(upload);
    PR_DEBUG("end free heap: %d", tal_system_get_free_heap_size());
}

int on_query(const LOG_PEER_S& peer, const cJSON*) {
    JSON_PTR data(cJSON_CreateObject());
    cJSON_AddNumberToObject(data.get(), "logType", callbacks().get_file ? 1 : 0);
    log_peer_tell(peer, "logUpd_Qry", 0, std::move(data));
    return 0;
}

int on_start(const LOG_PEER_S& peer, const cJSON* data) {
    const cJSON* ts = cJSON_GetObjectItem(data, "ts");
    if (!cJSON_IsNumber(ts)) {
        PR_ERR("json err, no %s", data ? "ts" : "data");
        return OPRT_NO_ARGUMENT;
    }
    const UPLOAD_PTR upload =
        claim(peer, uint32_t(std::clamp(ts->valuedouble, 0.0, double(UINT32_MAX))));
    if (!upload) {
        tell_start(peer, 1);
        return 0;
    }
    const int ret = tal_workq_schedule_instant(WORKQ_SYSTEM, [upload] { run(upload); });
    if (ret != 0) (void)release(upload);
    return ret;
}

int on_stop(const LOG_PEER_S&, const cJSON*) {
    STATE_S& st = state();
    UPLOAD_PTR upload;
    {
        const std::lock_guard lock(st.mtx);
        upload = st.running;
    }
    end(upload, STEP_STOP);
    return 0;
}

// --- registration

struct REQUEST_S {
    const char* name;
    int (*handle)(const LOG_PEER_S& peer, const cJSON* data);
};
constexpr REQUEST_S REQUESTS[] = {
    {"logUpd_Qry", on_query},
    {"logUpd_Start", on_start},
    {"logUpd_Stop", on_stop},
};

// Names that are known from the last time are refused, which is fine.
int listen_to_lan() {
    for (const REQUEST_S& request : REQUESTS)
        (void)lan_pro_cntl_ext_pro_register(request.name, [&request](const cJSON* data) {
            LOG_PEER_S peer;
            if (const int ret = lan_pro_cntl_get_ext_cmd_param(peer.lan.emplace()); ret != 0)
                return ret;
            const int ret = request.handle(peer, data);
            return ret == 0 || ret == OPRT_NO_ARGUMENT ? OPRT_LAN_NO_REPLY : ret;
        });
    return 0;
}

int listen_to_cloud() {
    for (const REQUEST_S& request : REQUESTS)
        (void)mqc_app_reg_cmd_proto(request.name, [&request](cJSON* message) {
            return request.handle({}, cJSON_GetObjectItem(message, "data"));
        });
    return 0;
}

// --- the cloud learns that there is a log

void tell_support() {
    const auto again = [](uint64_t ms) {
        (void)tal_workq_start_delayed(state().tell_support, ms, TIMER_ONCE);  // logs its failure
    };
    if (!callbacks().get_file) {
        PR_DEBUG("not set cb, will not rept meta");
        return;
    }
    if (get_gw_nw_stat() != NET_CLOUD) return again(1000);

    const JSON_PTR metas(cJSON_Parse(R"({"metas":{"supportLogUpd":true}})"));
    if (http_meta_save(metas.get()) != 0) return again(5000);
    if (const int ret = wd_common_write(META_KEY, "metas"); ret != 0) PR_ERR("ret:%d", ret);
    PR_DEBUG("log upd meta report done");
}

void forget(GW_RESET_TYPE_E) {
    PR_DEBUG("log upd update reset");
    if (const int ret = wd_common_delete(META_KEY); ret != 0) PR_ERR("ret:%d", ret);
}

int start_telling() {
    std::string known;
    if (wd_common_read(META_KEY, known) == 0) return 0;
    PR_DEBUG("log upd need meta report");
    DELAYED_WORK_HANDLE& work = state().tell_support;
    const int ret = tal_workq_init_delayed(WORKQ_SYSTEM, tell_support, work);
    return ret == 0 ? tal_workq_start_delayed(work, 5000, TIMER_ONCE) : ret;
}

}  // namespace

void rori_devos_log_upd_set_cb(const DEVOS_LOG_UPD_CBS_S& cbs) {
    if (!cbs.get_file) {
        PR_ERR("set cb was null");
        return;
    }
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.cbs = cbs;
}

int rori_log_upd_init() {
    static std::atomic<bool> is_done = false;
    if (is_done.exchange(true)) return 0;
    int ret = start_telling();
    if (ret == 0) {
        (void)EVENT_LAN_ENABLE.listen("devos", listen_to_lan);  // can't fail, as the next two
        (void)EVENT_MQTT_CON.listen("devos", listen_to_cloud);
        (void)reset_listen("devos", forget);
        return 0;
    }

    PR_ERR("ret:%d", ret);
    (void)tal_workq_release_delayed(state().tell_support);
    PR_DEBUG("log upd deinit");
    is_done = false;
    return OPRT_COM_ERROR;
}
