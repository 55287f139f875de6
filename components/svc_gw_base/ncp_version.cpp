#include "svc_gw_base/ncp_version.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <vector>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"
#include "svc_devos/rori_svc_devos_daemons.h"

namespace {

constexpr size_t NCP_MAX = 10;
constexpr uint32_t PAUSE_MS = 1000;

enum NCP_STATE_E { NCP_WAITING = 0, NCP_KNOWN = 1, NCP_TIMED_OUT = 2 };

struct RADIO_S {
    NCP_VER_S ncp;
    NCP_STATE_E state = NCP_WAITING;
    std::string version;
    std::optional<int64_t> asked_ms;  // since when
};

struct STATE_S {
    std::mutex mtx;               // guards everything below
    std::vector<RADIO_S> radios;  // grows only, so an index stays good
    bool used = false;            // somebody tried to register
    bool started = false;         // the SDK runs
    bool running = false;         // the thread
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool any_waiting(const STATE_S& st) {
    return std::ranges::find(st.radios, NCP_WAITING, &RADIO_S::state) != st.radios.end();
}

// The next radio from `index` on that has to be asked.
std::optional<RADIO_S> next_waiting(size_t& index) {
    const std::lock_guard lock(state().mtx);
    auto& radios = state().radios;
    while (index < radios.size() && radios[index].state != NCP_WAITING) ++index;
    if (index == radios.size()) return std::nullopt;
    if (!radios[index].asked_ms) radios[index].asked_ms = plat_now_ms();
    return radios[index];
}

void ask(RADIO_S& radio) {
    const NCP_VER_S& ncp = radio.ncp;
    if (plat_now_ms() - *radio.asked_ms > int64_t{ncp.detect_time_s} * 1000) {
        PR_WARN("ncp tp: %d, version timeout", ncp.tp);
        radio.state = NCP_TIMED_OUT;
        return;
    }
    std::string version;
    if (ncp.get_ver_cb(version) != OPRT_OK || !uni_is_valid_version(version)) return;
    PR_DEBUG("ncp tp: %d, version: %s", ncp.tp, version.c_str());
    radio.version = std::move(version);
    radio.state = NCP_KNOWN;
}

void ask_all() {
    for (size_t index = 0;; ++index) {
        auto radio = next_waiting(index);
        if (!radio) return;
        ask(*radio);
        const std::lock_guard lock(state().mtx);
        state().radios[index] = std::move(*radio);
    }
}

void hand_over() {
    std::vector<GW_ATTACH_ATTR_S> attrs;
    {
        const std::lock_guard lock(state().mtx);
        for (const auto& radio : state().radios)
            if (radio.state == NCP_KNOWN)
                attrs.push_back({.tp = radio.ncp.tp, .ver = radio.version, .md5 = {}});
    }
    if (attrs.empty()) return;
    PR_DEBUG("attach num: %zu", attrs.size());
    const int ret = rori_svc_devos_attach_update(attrs);
    if (ret != OPRT_OK) PR_ERR("rori_svc_devos_attach_update err: %d", ret);
}

void run() {
    STATE_S& st = state();
    for (;;) {
        ask_all();
        std::unique_lock lock(st.mtx);
        const bool waiting = any_waiting(st);
        lock.unlock();
        if (waiting) {
            tal_system_sleep(PAUSE_MS);
            continue;
        }
        hand_over();
        lock.lock();
        if (any_waiting(st)) continue;  // one came meanwhile
        st.running = false;
        return;
    }
}

int start_thread() {
    {
        const std::lock_guard lock(state().mtx);
        if (!state().started || state().running || !any_waiting(state())) return OPRT_OK;
        state().running = true;
    }
    const int ret =
        tal_thread_start({.stack_size = 4096, .priority = 4, .name = "gw_upload_attach"}, run);
    if (ret == OPRT_OK) return OPRT_OK;
    PR_ERR("CreateAndStart err: %d", ret);
    const std::lock_guard lock(state().mtx);
    state().running = false;
    return ret;
}

}  // namespace

int rori_iot_reg_ncp_ver_cb(const NCP_VER_S& ncp) {
    if (!ncp.get_ver_cb) {
        PR_ERR("%s null", "ncp->get_ver_cb");
        return OPRT_INVALID_PARM;
    }
    std::unique_lock lock(state().mtx);
    state().used = true;
    const size_t count = state().radios.size();
    if (ncp.detect_time_s <= NCP_DETECT_MAX_S && count < NCP_MAX)
        state().radios.push_back({.ncp = ncp, .version = {}, .asked_ms = {}});
    lock.unlock();

    if (ncp.detect_time_s > NCP_DETECT_MAX_S) {
        PR_ERR("over ncp detect time: %u", unsigned(NCP_DETECT_MAX_S));
        return OPRT_NOT_SUPPORTED;
    }
    if (count >= NCP_MAX) {
        PR_ERR("over ncp max number: %zu", NCP_MAX);
        return OPRT_NOT_SUPPORTED;
    }
    PR_DEBUG("ncp(%d) get version, register ok", ncp.tp);
    (void)start_thread();  // logs its failure; the next start tries again
    return OPRT_OK;
}

int ncp_version_upload_start() {
    std::unique_lock lock(state().mtx);
    state().started = true;
    const bool tried_in_vain = state().used && state().radios.empty();
    lock.unlock();
    if (!tried_in_vain) return start_thread();
    PR_NOTICE("gw have no ncp, needn't to upload version");
    return OPRT_COM_ERROR;
}
