#include "svc_rori_lan_pro_client/lpc_loop.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <utility>
#include <vector>

#include "lan/lan_wake.h"
#include "runtime/listeners.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "svc_rori_lan_pro_client/lpc_commands.h"
#include "svc_rori_lan_pro_client/lpc_nodes.h"

namespace {

constexpr int64_t LPC_KEEPALIVE_CHECK_TIME = 5;  // seconds
constexpr int64_t DUMP_MS = 3'600'000;
constexpr uint32_t AFTER_FAILED_WAIT_MS = 100;

struct STATE_S {
    std::atomic<bool> started = false;
    const LanWake wake;
    Listeners<LPC_FRAME_CB, 8> frame_callbacks;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void deliver(const LPC_FRAME_S& frame) {
    lpc_protocol_processor_on_frame(frame);
    state().frame_callbacks.tell(frame);
}

class Loop final {
public:
    explicit Loop(int64_t now_ms)
        : keepalive_ms_(now_ms + LPC_KEEPALIVE_CHECK_TIME * 1000), dump_ms_(now_ms + DUMP_MS) {}

    void pass() {
        const int64_t now_ms = plat_now_ms();
        Deadline until;
        const LPC_CONNECTIONS connections = lpc_nodes_advance(now_ms, until);
        if (now_ms >= keepalive_ms_) lpc_keepalive_check(now_ms, connections);
        until.set_by(keepalive_ms_);
        lpc_nodes_tell_events();
        until.set_by(lpc_cmd_async_check(now_ms));

        fds_.clear();
        for (const auto& connection : connections) {
            if (connection->state() == LPC_ST_INIT && connection->result() == 0) connection->open();
            fds_.push_back(connection->to_poll());
            until.set_by(connection->deadline_ms());
        }
        wait(until.at_ms());
        for (size_t i = 0; i < connections.size(); i++)
            connections[i]->serve(fds_[i].revents, buffer_, deliver);
    }

private:
    void lpc_keepalive_check(int64_t now_ms, const LPC_CONNECTIONS& connections) {
        keepalive_ms_ = now_ms + LPC_KEEPALIVE_CHECK_TIME * 1000;
        if (now_ms > dump_ms_) {
            dump_ms_ = now_ms + DUMP_MS;
            rori_lan_pro_client_db_show_all();
        }
        rori_lan_pro_client_db_clean_timeover_node(now_ms);
        lpc_node_tcp_heart_beat(connections);
    }

    void wait(int64_t until_ms) {
        const LanWake& wake = state().wake;
        fds_.push_back(wake.to_poll());
        const int ready = plat_poll(fds_, std::max<int64_t>(until_ms - plat_now_ms(), 0));
        if (ready < 0 && errno != EINTR) {
            PR_ERR("Select failed: %d,errno:%d", ready, errno);
            tal_system_sleep(AFTER_FAILED_WAIT_MS);
        }
        if (fds_.back().revents) wake.clear();
    }

    int64_t keepalive_ms_;
    int64_t dump_ms_;
    std::vector<pollfd> fds_;
    std::array<uint8_t, 4096> buffer_;
};

}  // namespace

int rori_lan_pro_client_connet_init() {
    STATE_S& st = state();
    if (st.started.exchange(true)) {
        PR_DEBUG("alread inited");
        return OPRT_OK;
    }
    const auto lpc_con_task = [start_ms = plat_now_ms()] {
        for (Loop loop(start_ms);;) loop.pass();
    };
    const THREAD_CFG_S cfg = {
        .stack_size = 4096, .priority = 4, .name = "lpc_con", .is_shared = true};
    const int ret = st.wake.ok() ? tal_thread_start(cfg, lpc_con_task) : LPC_NO_SOCKET;
    if (ret == OPRT_OK) return ret;
    PR_ERR("CreateAndStart error:%d", ret);
    st.started = false;
    return ret;
}

void lpc_con_wake() {
    state().wake.wake();
}

int lpc_frame_cb_reg(LPC_FRAME_CB tell) {
    if (!tell) {
        PR_ERR("Invalid param");
        return OPRT_COM_ERROR;
    }
    if (state().frame_callbacks.add(std::move(tell))) return OPRT_OK;
    PR_ERR("cb num is over");
    return OPRT_INVALID_PARM;
}
