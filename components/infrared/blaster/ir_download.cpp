#include "infrared/blaster/ir_download.h"

#include <algorithm>
#include <memory>
#include <set>

#include "gw_cntl/gw_cntl.h"
#include "infrared/blaster/ir_fetch.h"
#include "infrared/blaster/ir_storage.h"
#include "infrared/blaster/ir_transfer.h"
#include "network_link/network_link.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "storage/rcd_db.h"

namespace {

constexpr int64_t SOON_MS = 1000;
constexpr int64_t AGAIN_MS = 10'000;
constexpr int64_t OFFLINE_MS = 30'000;
constexpr int DATABASES_MAX = 49;

struct DOWNLOAD_S {
    const IR_REMOTE_S remote;
    std::atomic<bool> stop = false;
};

void schedule();

struct STATE_S {
    IrTimer timer{schedule};
    std::shared_ptr<DOWNLOAD_S> running;  // also one that was stopped, until its thread has ended
    int64_t retry_ms = 0;                 // no failed one is tried before
    uint16_t threads = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// On disk when it returns, since the list is about to say so.
int store(const IR_REMOTE_S& remote, const IR_FETCHED_S& fetched) {
    if (const int ret = ir_storage_create(remote.vir_id, remote.rcd_len)) {
        PR_ERR("ir_storage_create error:%d.", ret);
        return ret;
    }
    std::set<std::string_view> names;
    for (const auto& [name, text] : fetched.keys) names.insert(name);
    std::vector<std::pair<std::string, std::string>> records;
    if (!remote.wants_few_keys())
        records = {{"lang", remote.lang}, {"header", fetched.head}, {"name", remote.name}};
    records.emplace_back("key_num", text_of(ByteWriter().le32(uint32_t(names.size())).view()));
    records.insert(records.end(), fetched.keys.begin(), fetched.keys.end());

    for (const auto& [key, value] : records) {
        if (const int ret = value.empty() ? OPRT_OK : ir_storage_write(remote.vir_id, key, value)) {
            PR_ERR("ir_storage_write error:%d.", ret);
            return ret;
        }
    }
    return rcd_db_save_all();
}

void take_result(IR_REMOTE_S& remote, const std::optional<IR_FETCHED_S>& fetched) {
    const char* id = remote.vir_id.c_str();
    const int ret = fetched ? store(remote, *fetched) : OPRT_COM_ERROR;
    if (ret == OPRT_OK) {
        PR_NOTICE("vir_id[%s] is download success.", id);
        remote.state = IR_DOWNLOADED;
        remote.has_few_keys = remote.wants_few_keys();
        remote.key_list.reset();
        ir_transfer_within(SOON_MS);
    } else {
        PR_ERR("vir_id[%s] is download failed.", id);
        LOG_CALL(ir_storage_destroy(remote.vir_id));
        remote.state = IR_DOWNLOAD_FAILED;
        remote.failed_ms = plat_now_ms();
        state().retry_ms = remote.failed_ms + AGAIN_MS;
    }
    if (ret == OPRT_RCD_FULL) {
        remote.rcd_len = std::min(2 * remote.rcd_len, IR_RCD_MAX_KIB);
        PR_NOTICE("vir_id[%s] max_db_len = %d", id, int(remote.rcd_len));
    }
    ir_remotes_save();
}

void finish(const std::optional<IR_FETCHED_S>& fetched) {
    STATE_S& st = state();
    const auto download = std::exchange(st.running, nullptr);
    IR_REMOTE_S* remote = ir_remote_find(download->remote.dev_id, download->remote.vir_id);
    if (remote && !download->stop) take_result(*remote, fetched);
    st.timer.within(SOON_MS);
}

void start(IR_REMOTE_S& remote) {
    STATE_S& st = state();
    remote.state = IR_DOWNLOADING;
    st.running = std::make_shared<DOWNLOAD_S>(remote);
    st.threads = uint16_t(st.threads % UINT16_MAX + 1);
    const auto run = [download = st.running] {
        const auto fetched = ir_fetch(download->remote, download->stop);
        // No other download begins before this is heard.
        while (ir_service_post([fetched] { finish(fetched); }) != OPRT_OK)
            tal_system_sleep(SOON_MS);
    };
    const THREAD_CFG_S cfg = {4096, 2, "ir_dl_" + std::to_string(st.threads)};
    if (tal_thread_start(cfg, run) != OPRT_OK) finish({});
}

void schedule() {
    STATE_S& st = state();
    if (st.running) return;
    IR_REMOTE_S* next = nullptr;
    const auto turn = [](const IR_REMOTE_S& one) {
        return one.state == IR_WAITING ? INT64_MIN : one.failed_ms;
    };
    bool any_waits = false;
    int databases = 0;
    for (IR_REMOTE_S& remote : ir_remotes()) {
        const bool waits = remote.state == IR_WAITING || remote.state == IR_DOWNLOAD_FAILED;
        any_waits |= waits;
        if (!ir_blaster_exists(remote.dev_id)) continue;
        databases += remote.has_database();
        if (waits && (!next || turn(remote) < turn(*next))) next = &remote;
    }
    if (!any_waits) return;
    if (get_gw_nw_stat() < NET_CLOUD) return st.timer.within(OFFLINE_MS);
    if (databases > DATABASES_MAX) PR_WARN("gw code data group number[%d] is full.", databases);
    if (!next || databases > DATABASES_MAX) return st.timer.within(AGAIN_MS);

    const int64_t pause_ms = next->state == IR_WAITING ? 0 : st.retry_ms - plat_now_ms();
    if (pause_ms > 0) return st.timer.within(pause_ms);
    start(*next);
}

}  // namespace

void ir_download_within(int64_t ms) {
    state().timer.within(ms);
}

void ir_download_stop(const IR_REMOTE_S& remote) {
    const auto& running = state().running;
    if (running && running->remote.number == remote.number) running->stop = true;
}
