#include "tal_zigbee_host_slabs/loop/host_process.h"

#include <algorithm>
#include <deque>
#include <optional>

#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"
#include "tal_zigbee_host_slabs/loop/host_backup.h"
#include "tal_zigbee_host_slabs/loop/host_commands.h"
#include "tal_zigbee_host_slabs/loop/host_incoming.h"
#include "tal_zigbee_host_slabs/loop/host_network.h"
#include "tal_zigbee_host_slabs/loop/host_radio.h"
#include "tal_zigbee_host_slabs/loop/host_reports.h"
#include "tal_zigbee_host_slabs/loop/host_send.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/loop/read_answers.h"

namespace {

constexpr int64_t MESSAGE_GAP_MS = 10;
constexpr int64_t OVERFLOW_PAUSE_MS = 1500;

struct STATE_S {
    int fd = -1;
    int64_t next_message_ms = 0;
    std::optional<int64_t> pause_end_ms;
} st;

// Messages that have left the socket before their turn.
std::deque<TY_Z3_MSG_S>& taken() {
    static auto* messages = new std::deque<TY_Z3_MSG_S>;
    return *messages;
}

int rori_host_msg_comm_init() {
    if (st.fd < 0) st.fd = host_channel_open(Z3_HOST_PORT);
    return st.fd < 0 ? -1 : 0;
}

int64_t overflow_due_ms() {
    return host_state().overflow ? st.pause_end_ms.value_or(0) : HOST_NEVER_MS;
}

// The pause counts from the first refusal: later ones don't put its end off.
void overflow_step() {
    if (plat_now_ms() < overflow_due_ms()) return;
    if (!st.pause_end_ms) {
        PR_WARN("Waring:Over flow control start.");
        st.pause_end_ms = plat_now_ms() + OVERFLOW_PAUSE_MS;
        return;
    }
    PR_WARN("Waring:Over flow control end.");
    st.pause_end_ms.reset();
    host_state().overflow = false;
}

bool take_message(TY_Z3_MSG_S& msg) {
    if (taken().empty()) return host_channel_recv(st.fd, msg, 0);
    msg = std::move(taken().front());
    taken().pop_front();
    return true;
}

int64_t messages_from_ms() {
    if (host_state().overflow) return HOST_NEVER_MS;
    return std::max(st.next_message_ms, host_network_busy_until_ms());
}

}  // namespace

void rori_gw_host_socket_adopt(int fd) {
    st.fd = fd;
}

int rori_gw_host_process_init() {
    if (const int ret = host_reports_register(); ret != 0) return ret;
    dev_z3_table_init();
    host_backup_init();
    return rori_host_msg_comm_init();
}

void rori_gw_host_process_poll() {
    host_form_step();
    dev_join_table_tick();
    host_radio_step();
    if (host_recovery_step()) return;  // the radio is about to be reset
    host_backup_step();
    overflow_step();
    host_late_frames_step();
    host_answers_step();

    const int64_t now = plat_now_ms();
    TY_Z3_MSG_S msg;
    if (now < messages_from_ms() || !take_message(msg)) return;
    st.next_message_ms = now + MESSAGE_GAP_MS;
    host_command_dispatch(msg);
}

void rori_gw_host_process_drop_frames() {
    size_t dropped = 0;
    for (TY_Z3_MSG_S msg; host_channel_recv(st.fd, msg, 0);) {
        if (TO_HOST_E(msg.type) == TO_HOST_E::send_frame)
            ++dropped;
        else
            taken().push_back(std::move(msg));
    }
    if (dropped > 0) PR_WARN("%zu frames have waited too long for the radio", dropped);
}

HOST_WAIT_S rori_gw_host_process_wait() {
    const int64_t due_ms =
        std::min({host_network_due_ms(), host_backup_due_ms(), host_radio_due_ms(),
                  overflow_due_ms(), host_late_frames_due_ms(), read_answers_due_ms()});
    const int64_t from_ms = messages_from_ms();
    if (plat_now_ms() >= from_ms) return {st.fd, taken().empty() ? due_ms : 0};
    return {-1, std::min(due_ms, from_ms)};
}

int rori_gw_host_send_time_req() {
    return rori_msg_send_now(host_msg(FROM_HOST_E::time_request));
}
