#include "engineering/agent/upgrade.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <utility>

#include "engineering/agent/engr_lan.h"
#include "engineering/engr_callbacks.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/bytes.h"
#include "runtime/hex_text.h"
#include "runtime/log_call.h"
#include "runtime/plat_wait.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_os.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_core.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

using std::to_string;

// Kinds of firmware, as the tool and as the gateway number them.
constexpr int TOOL_GATEWAY = 0, TOOL_DEVICE = 10, TOOL_MCU = 19;
constexpr uint8_t TP_GATEWAY = 0, TP_DEVICE = 3, TP_MCU = 9;

constexpr size_t VERSION_LEN = 10;
constexpr size_t MD5_DIGITS = 32;
constexpr uint32_t PIECE_MAX_BYTES = 0x80000;
constexpr uint32_t PERCENT_MAX = 98;  // the rest is the installation
constexpr int64_t PIECE_MS = 40'000;
constexpr int64_t INSTALL_MS = 120'000;
constexpr int DOWNLOAD_FAILED = 1;

struct ENGR_UG_DESC_S {
    std::string soft_ver;
    uint32_t file_size = 0;
    std::string file_md5;
    int fw_type = 0;
    std::string cid;
};

enum class PHASE_E { idle, started, downloading, installing };

struct UPGRADE_S {
    PHASE_E phase = PHASE_E::idle;
    int socket = 0;  // of the tool that has started it
    uint32_t progress = 0;
    int64_t deadline_ms = 0;  // while it is started or installing
    std::optional<std::string> piece = {};
    bool broken = false;  // the tool has gone, or sends what nobody has asked for
};

void on_timer();

struct STATE_S {
    STATE_S() { LOG_CALL(sys_add_timer(on_timer, timer)); }
    TIMER_ID timer = 0;

    std::mutex mtx;  // guards everything below; the timers' lock and the control record's follow it
    std::condition_variable changed;
    ENGR_UG_DESC_S main_slot, mcu_slot, current;
    UPGRADE_S upgrade;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- under the lock

void supervise(STATE_S& st, int64_t for_ms) {
    const int64_t delay_ms = plat_peer_ms(for_ms);
    st.upgrade.deadline_ms = plat_now_ms() + delay_ms;
    (void)sys_start_timer(st.timer, uint64_t(delay_ms), TIMER_ONCE);  // its making was logged
}

void end(STATE_S& st) {
    st.upgrade = {};
    set_gw_ext_stat(GW_EXT_NORMAL);
}

// The members that both descriptions' replies have.
std::string status_of(const STATE_S& st, bool with_type) {
    const bool runs = st.upgrade.phase != PHASE_E::idle;
    std::string text =
        R"("updateStatus":)" + to_string(runs) + R"(, "updateCid":)" + json_quoted(st.current.cid);
    if (runs && with_type) text += R"(, "ugType":)" + to_string(st.current.fw_type);
    if (runs) text += R"(, "ugProgress":)" + to_string(st.upgrade.progress);
    return text;
}

// Null: it has started.
const char* start(STATE_S& st, const ENGR_REQUEST_S& request) {
    if (st.upgrade.phase != PHASE_E::idle) return "dev is upgrading";
    const std::string cid = request.string("cid");
    const auto fw_type = request.number("firmwareType", INT32_MIN, INT32_MAX);
    if (cid.empty() || !fw_type) return "Json Parse Fails";
    st.current = fw_type == TOOL_MCU ? st.mcu_slot : st.main_slot;
    if (st.current.file_size == 0) return "file_size is zero";
    if (st.current.cid != cid) return "devid not matched";
    if (st.current.fw_type != fw_type) return "firmware_type not matched";
    st.upgrade = {PHASE_E::started, request.socket};
    set_gw_ext_stat(fw_type == TOOL_GATEWAY ? GW_EXT_UPGRADE : GW_EXT_DEV_UPGRADE);
    supervise(st, PIECE_MS);
    return nullptr;
}

// --- with no lock held

void on_timer() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const PHASE_E phase = st.upgrade.phase;
    if (phase == PHASE_E::idle || phase == PHASE_E::downloading) return;
    if (plat_now_ms() < st.upgrade.deadline_ms) return;  // started anew meanwhile
    end(st);
    lock.unlock();
    PR_ERR("upgrade timeout!");
}

ENGR_REPLY_S refuse(const char* why) {
    PR_ERR("error result: %s", why);
    return engr_error(why);
}

std::optional<ENGR_UG_DESC_S> read_description(const ENGR_REQUEST_S& request) {
    const auto size = request.number("fileSize", 1, UINT32_MAX);
    const ENGR_UG_DESC_S desc = {request.string("swVer"), uint32_t(size.value_or(0)),
                                 request.string("fileMd5")};
    if (!size || desc.soft_ver.empty() || desc.soft_ver.size() > VERSION_LEN ||
        desc.file_md5.size() != MD5_DIGITS || !is_hex_text(desc.file_md5))
        return std::nullopt;
    PR_DEBUG("file size:%u", unsigned(desc.file_size));
    return desc;
}

// Null: it is under way.
const char* hand_over(const ENGR_UG_DESC_S& desc) {
    FW_UG_S fw = {.sw_ver = desc.soft_ver, .file_size = desc.file_size, .fw_hmac = desc.file_md5};
    if (desc.fw_type == TOOL_GATEWAY) {
        fw.tp = TP_GATEWAY;
        const int ret = engineer_gw_upgrade_dispatch(fw);
        if (ret != 0) PR_ERR("gw_lan_ug_cb ret:%d", ret);
        return ret == 0 ? nullptr : "gw_lan_ug_cb error";
    }
    const auto& dev_lan_ug_cb = gw_engineer_cbs_get().zigbee.dev_upgrade;
    if (!dev_lan_ug_cb) return "dev_lan_ug_cb func not exist";
    fw.tp = desc.fw_type == TOOL_MCU ? TP_MCU : TP_DEVICE;
    const int ret = dev_lan_ug_cb(desc.cid, fw);
    if (ret != 0) PR_ERR("dev_lan_ug_cb ret:%d", ret);
    return ret == 0 ? nullptr : "dev_lan_ug_cb error";
}

// --- "gw_lan_upgrade_func"

struct DOWNLOAD_S {
    std::string dev_id;
    FW_UG_S info;
    GET_FILE_CB get_file;
    UPGRADE_NOTIFY_CB notify;
    bool report_progress;
    uint32_t piece_limit;
    int socket = 0;
    int fw_type = 0;
};

bool ask(const DOWNLOAD_S& job, uint32_t offset, uint32_t size) {
    const std::string text = R"({"firmwareType":)" + to_string(job.fw_type) + R"(,"cid":)" +
                             json_quoted(job.dev_id) + R"(,"offset":)" + to_string(offset) +
                             R"(,"downloadSize":)" + to_string(size) + '}';
    PR_DEBUG("data:%s", text.c_str());
    const int ret = __mlp_gw_tcp_send(job.socket, 0, ENGR_FRM_UG_PIECE, ENGR_CODE_OK, text, true);
    if (ret != 0) PR_ERR("send error:%d", ret);
    return ret == 0;
}

// A tool may hang up right behind its last piece.
std::optional<std::string> wait_for_piece() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool in_time = plat_wait_for(st.changed, lock, plat_peer_ms(PIECE_MS),
                                       [&] { return st.upgrade.piece || st.upgrade.broken; });
    std::optional<std::string> piece = std::exchange(st.upgrade.piece, {});
    lock.unlock();
    if (!in_time) PR_ERR("upgrade timeout!");
    return piece;
}

// The bytes that the writer has taken; none: the download has failed.
std::span<const uint8_t> write_piece(const DOWNLOAD_S& job, const std::string& piece,
                                     uint32_t offset, uint32_t asked) {
    constexpr size_t OFFSET_BYTES = 4;
    if (piece.size() <= OFFSET_BYTES || ByteReader(piece).be32() != offset) {
        PR_ERR("no piece for offset %u", unsigned(offset));
        return {};
    }
    const auto data = bytes_of(piece).subspan(OFFSET_BYTES);
    if (data.size() > asked) {
        PR_ERR("download length is too long:%d", int(data.size()));
        return {};
    }
    uint32_t remain = 0;
    const int ret = job.get_file(job.info, job.info.file_size, offset, data, remain);
    if (ret == 0 && remain < data.size()) return data.first(data.size() - remain);
    PR_ERR("get_file_cb error:%d", ret);
    return {};
}

bool download(const DOWNLOAD_S& job) {
    const uint32_t total = job.info.file_size;
    mbedtls_md5_context md5;
    uni_md5_digest_init(md5);
    for (uint32_t offset = 0; offset < total;) {
        const uint32_t asked = std::min(total - offset, job.piece_limit);
        const auto piece = ask(job, offset, asked) ? wait_for_piece() : std::nullopt;
        if (!piece) return false;
        const auto taken = write_piece(job, *piece, offset, asked);
        if (taken.empty()) return false;
        uni_md5_digest_update(md5, taken);
        offset += uint32_t(taken.size());
        const auto percent = uint32_t(uint64_t{offset} * 100 / (uint64_t{total} + 1));
        if (job.report_progress)
            (void)engr_lan_ug_progress_report(std::min(percent, PERCENT_MAX), job.dev_id);
    }
    if (!std::ranges::equal(uni_md5_digest_final(md5), uni_ascs_to_hex(job.info.fw_hmac))) {
        PR_ERR("firmware %s has a wrong digest", uni_printable(job.info.sw_ver).c_str());
        return false;
    }
    PR_NOTICE("download firmware success");
    return true;
}

// After a failure the writer has let go before the next upgrade can start.
void __lan_gw_upgrade_thread_func(const DOWNLOAD_S& job) {
    PR_DEBUG("start lan upgrade thread");
    STATE_S& st = state();
    if (download(job)) {
        std::unique_lock lock(st.mtx);
        st.upgrade.phase = PHASE_E::installing;
        supervise(st, INSTALL_MS);
        lock.unlock();
        (void)ask(job, job.info.file_size, 0);  // the image is good without the tool too
        job.notify(job.info, 0);
    } else {
        job.notify(job.info, DOWNLOAD_FAILED);
        const std::lock_guard lock(st.mtx);
        end(st);
    }
    PR_DEBUG("====>%s, upgrade end", __func__);
}

void report_version(int fw_type, std::string_view dev_id, std::string_view version) {
    const std::string text = R"({"firmwareType":)" + to_string(fw_type) + R"(, "cid":)" +
                             json_quoted(dev_id) + R"(, "softVer":)" + json_quoted(version) + '}';
    (void)engr_lan_data_report_cb(ENGR_FRM_UG_VERSION, ENGR_CODE_OK, text);  // no tool may be there
}

}  // namespace

ENGR_RESULT engr_lan_gw_ug_query(ENGR_REQUEST_S& request) {
    std::optional<ENGR_UG_DESC_S> desc = read_description(request);
    if (!desc) return refuse(ENGR_FORMAT_ERROR);
    const auto gw = get_gw_cntl();
    PR_DEBUG("sw_ver is %s", gw->gw_if.swv.c_str());
    desc->cid = gw->gw_if.id;

    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.main_slot = *desc;
    return engr_data('{' + status_of(st, false) + R"(, "cid":)" + json_quoted(desc->cid) +
                     R"(, "softVer":)" + json_quoted(gw->gw_if.swv) +
                     R"(, "upgradeMethodVer":"2.0"})");
}

ENGR_RESULT engr_lan_subdev_ug_query(ENGR_REQUEST_S& request) {
    std::optional<ENGR_UG_DESC_S> desc = read_description(request);
    const auto fw_type = request.number("firmwareType", INT32_MIN, INT32_MAX);
    if (!desc || !fw_type || request.string("cid").empty()) return refuse(ENGR_FORMAT_ERROR);
    desc->fw_type = int(*fw_type);
    desc->cid = request.string("cid");
    const SUBDEV_NODE_PTR node = subdev_core_find_node(desc->cid);
    if (!node) return refuse("device not found");
    if (fw_type != TOOL_DEVICE && fw_type != TOOL_MCU) return refuse("firmware_type not supported");

    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    (fw_type == TOOL_MCU ? st.mcu_slot : st.main_slot) = *desc;
    const std::string status = status_of(st, true);
    lock.unlock();

    const DEV_IF_PTR dev = node->dev_if();
    const auto parts = dev->parts();
    const auto mcu = std::ranges::find(parts, TP_MCU, &SUBDEV_ATTR_S::tp);
    if (fw_type == TOOL_MCU && mcu == parts.end()) return refuse("mcu version not found");
    return engr_data(R"({"firmwareType":)" + to_string(*fw_type) + ", " + status + R"(, "cids":[)" +
                     json_quoted(desc->cid) + R"(], "softVer":)" +
                     json_quoted(fw_type == TOOL_MCU ? mcu->ver : dev->sw_ver) + '}');
}

ENGR_RESULT __lan_dev_upgrade(ENGR_REQUEST_S& request) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const char* why = start(st, request);
    const ENGR_UG_DESC_S desc = st.current;
    lock.unlock();
    if (why) return refuse(why);

    (void)request.reply(ENGR_DONE);  // else the first request for a piece fails too
    why = hand_over(desc);
    if (!why) {
        PR_DEBUG("__lan_dev_upgrade success!");
        return std::nullopt;
    }
    lock.lock();
    if (st.upgrade.phase == PHASE_E::started) end(st);
    lock.unlock();
    return refuse(why);
}

ENGR_RESULT engr_lan_ug_data(ENGR_REQUEST_S& request) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    UPGRADE_S& upgrade = st.upgrade;
    if (upgrade.phase != PHASE_E::downloading || request.socket != upgrade.socket) return {};
    upgrade.broken |= upgrade.piece.has_value();
    if (!upgrade.broken) upgrade.piece = std::move(request.text);
    st.changed.notify_all();
    return std::nullopt;
}

void engr_lan_ug_on_close(int socket) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.upgrade.phase != PHASE_E::downloading || socket != st.upgrade.socket) return;
    st.upgrade.broken = true;
    st.changed.notify_all();
    lock.unlock();
    PR_NOTICE("in upgrading, notify the status of upgrade");
}

int engr_lan_ug_start_download(std::string_view dev_id, const FW_UG_S& info, GET_FILE_CB get_file,
                               UPGRADE_NOTIFY_CB notify, bool report_progress, uint32_t max_block) {
    if (!get_file || !notify) return OPRT_INVALID_PARM;
    DOWNLOAD_S job = {dev_id.empty() ? get_gw_cntl()->gw_if.id : std::string(dev_id),
                      info,
                      std::move(get_file),
                      std::move(notify),
                      report_progress,
                      max_block != 0 ? max_block : PIECE_MAX_BYTES};
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.upgrade.phase != PHASE_E::started) return OPRT_COM_ERROR;
    st.upgrade.phase = PHASE_E::downloading;
    job.socket = st.upgrade.socket;
    job.fw_type = st.current.fw_type;
    lock.unlock();

    const int ret =
        tal_thread_start({.stack_size = 3072, .priority = 2, .name = "gw_lan_upgrade_func"},
                         [job = std::move(job)] { __lan_gw_upgrade_thread_func(job); });
    if (ret == 0) return 0;
    PR_ERR("create thread error");
    lock.lock();
    end(st);
    return ret;
}

int engr_lan_ug_progress_report(uint32_t percent, std::string_view dev_id) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.upgrade.phase != PHASE_E::idle) st.upgrade.progress = percent;
    if (st.upgrade.phase == PHASE_E::installing) supervise(st, INSTALL_MS);
    const int fw_type = st.current.fw_type;
    lock.unlock();
    const std::string text = R"({"firmwareType":)" + to_string(fw_type) + R"(, "cid":)" +
                             json_quoted(dev_id) + R"(, "progress":)" + to_string(percent) + '}';
    PR_DEBUG("data:%s", text.c_str());
    return engr_lan_data_report_cb(ENGR_FRM_UG_PROGRESS, ENGR_CODE_OK, text);
}

int engr_lan_ug_version_report(std::string_view dev_id, std::string_view version,
                               std::span<const SUBDEV_ATTR_S> parts) {
    const SUBDEV_NODE_PTR node = subdev_core_find_node(dev_id);
    if (!node) {
        PR_ERR("get devctl fail. devID:%s", uni_printable(dev_id).c_str());
        return OPRT_NOT_FOUND;
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool ends = st.upgrade.phase == PHASE_E::installing && st.current.cid == dev_id;
    if (ends) end(st);
    lock.unlock();
    if (ends)
        PR_NOTICE("devid %s report version, update status change to normal.", node->id.c_str());

    const int ret = subdev_core_sto_if_update(node, [&](DEV_IF_S& dev) {
        if (uni_same_text(dev.sw_ver, version)) return;
        dev.sw_ver = version;
        dev.sync = true;
    });
    if (ret != 0) {
        PR_ERR("subdev_sto_if_write error");
        return OPRT_COM_ERROR;
    }
    report_version(node->dev_if()->tp == DEV_TYPE_ZIGBEE ? TOOL_DEVICE : TP_DEVICE, dev_id,
                   version);
    for (const SUBDEV_ATTR_S& part : parts) {
        if (part.tp != TP_MCU) break;
        report_version(TOOL_MCU, dev_id, part.ver);
    }
    return 0;
}
