/*
 * Moves command and response frames between the host and the co-processor, by feeding serial bytes
 * to an ASH link and writing out what the link produces. ezspInit opens the port and resets the
 * link. After that serialSendCommand queues a frame and sets the deadline for its response, and
 * serialResponseReceived pumps bytes until a frame, the deadline or a lost link ends the wait.
 * They share one STATE_S. A loss only marks the link down; the next send or receive closes the
 * port and returns the reason once, and later ones get EZSP_NOT_CONNECTED.
 */
#include "tal_zigbee_host_slabs/ncp/ezsp_link.h"

#include <algorithm>
#include <utility>

#include "platform/zigbee/ash_link.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "tal_zigbee_host_slabs/ncp/ncp_update.h"
#include "tal_zigbee_host_slabs/ncp/serial_link.h"
#include "tal_zigbee_host_slabs/ncp/serial_options.h"

namespace {

using LINK_E = AshLink::STATE_E;

constexpr int ATTEMPTS = 10;
constexpr uint32_t REOPEN_MS = 1000;
constexpr int64_t RESPONSE_MS = 6 * ASH_TIMEOUT_MAX_MS;
// Bounds the sleep while the port refuses output: the poll watches for input only, so room for
// writing wakes nobody.
constexpr int64_t FLUSH_AGAIN_MS = 10;
constexpr int OVERLONG_MAX = 3;

struct STATE_S {
    AshLink link;
    int lost_with = EZSP_NOT_CONNECTED;  // the status of the call that finds the link down
    int64_t response_due_ms = 0;
    bool output_waits = false;
    int overlong = 0;  // frames in a row
    uint32_t bad_frames = 0;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Use this where the caller shall learn a reason. A close made directly on the link, as in pump,
// leaves lost_with at EZSP_NOT_CONNECTED.
void lose(STATE_S& st, int status, const char* why) {
    st.link.close(why);
    st.lost_with = status;
}

void flush(STATE_S& st) {
    for (const uint8_t byte : st.link.take_output()) ncpSerialWriteByte(byte);
    st.output_waits = ezspSerialWriteFlush() == EZSP_NO_TX_SPACE;
}

// Bad frames alone are asked for again; only a line without flags is given up.
void on_read(STATE_S& st, ASH_READ_E read) {
    // While the link is still connecting, bad input is not counted and can't bring it down.
    if (read == ASH_READ_E::more || st.link.state() != LINK_E::connected) return;
    if (read == ASH_READ_E::frame) {
        st.overlong = 0;
        return;
    }
    ++st.bad_frames;
    PR_DEBUG("status:0x%02x.\n", unsigned(read));
    // This leaves the overlong count as it is. Only a good frame sets it back, so overlong, bad,
    // overlong counts as two.
    if (read == ASH_READ_E::bad) return;
    ncpAshFlagCheck();
    st.link.begin_frame();
    if (++st.overlong == OVERLONG_MAX) lose(st, EZSP_ERROR_LINE_NOISE, "the line carries noise");
}

std::optional<int64_t> time_out_ms(const STATE_S& st) {
    const auto wait = st.link.wait();
    if (!wait) return {};
    return wait->since_ms + ncpLineTimeout(wait->timeout_ms);
}

// Gives the link what has arrived, up to the end of a frame, and only then its time-out.
std::optional<std::vector<uint8_t>> pump(STATE_S& st, int64_t now_ms) {
    std::optional<std::vector<uint8_t>> frame;
    uint8_t byte = 0;
    // Stops at the first whole frame; the bytes behind it stay in the port for the next call.
    while (!frame && st.link.state() != LINK_E::down && ncpSerialReadByte(byte) == EZSP_SUCCESS) {
        on_read(st, st.link.take(byte, now_ms));
        frame = st.link.take_frame();
    }
    // A frame from this round still reaches the caller. The failed port then closes the link in
    // the next round.
    if (!frame && ncpSerialFailed()) st.link.close("the port has failed");
    if (now_ms >= time_out_ms(st).value_or(INT64_MAX)) st.link.time_out(now_ms);
    // Both input and a time-out can leave bytes to send, such as acknowledgements and repeats, so
    // the flush comes last.
    flush(st);
    return frame;
}

void wait_for_line(const STATE_S& st, int64_t until_ms) {
    // Sleeps to the earlier of the two moments. At 1000, with until_ms 3000 and a link time-out at
    // 1400, that is 400 ms, or 10 ms while output waits.
    int64_t wait_ms = std::min(until_ms, time_out_ms(st).value_or(until_ms)) - plat_now_ms();
    if (st.output_waits) wait_ms = std::min(wait_ms, FLUSH_AGAIN_MS);
    pollfd line{ncpSerialWakeFd(), POLLIN, 0};
    (void)plat_poll({&line, 1}, std::max<int64_t>(wait_ms, 0));  // the caller looks
}

// Not 0 when the link is down; then the port is closed.
int check_link(STATE_S& st, const char* caller) {
    if (st.link.state() == LINK_E::connected) return EZSP_SUCCESS;
    if (ncpSerialGetPort() != NCP_NO_PORT) {
        PR_ERR("ezsp uart has connected, will close: %s", st.link.why_down());
        ncpSerialClose();
    }
    PR_DEBUG("%s(): EZSP_NOT_CONNECTED", caller);
    // lost_with holds nothing but failure statuses, so serialSendCommand can test the result as a
    // condition.
    return std::exchange(st.lost_with, EZSP_NOT_CONNECTED);
}

int open_port() {
    PR_DEBUG("Host ASH start");
    if (ncpHostSerialConfig().reset_method == NCP_RESET_E::reopen) ncpSerialReopen();
    if (ncpHostSerialConfig().reset_method == NCP_RESET_E::custom) ncpSerialResetCustom();
    PR_DEBUG("Host uart init begin");
    const int status = ncpSerialInit();
    PR_DEBUG("Host uart init end, status:%d.", status);
    return status;
}

int connect(STATE_S& st) {
    st.lost_with = EZSP_NOT_CONNECTED;
    st.overlong = 0;
    // Bytes left from before the reset must not be read as part of the new link.
    ncpSerialReadFlush();
    st.link.reset(plat_now_ms());
    // The first flush sends the reset before anything is waited for. The wait has no deadline of
    // its own: the loop ends when the link leaves the connecting state, by an answer or by its own
    // time-outs.
    for (flush(st); st.link.state() == LINK_E::connecting; pump(st, plat_now_ms()))
        wait_for_line(st, INT64_MAX);
    if (st.link.state() == LINK_E::connected) return EZSP_SUCCESS;
    PR_ERR("no link to the co-processor: %s", st.link.why_down());
    return EZSP_HOST_FATAL_ERROR;
}

// Whoever hunts a device that forgets its network sees here whether we told it to.
void dump_factory_reset(ZB_BYTES frame) {
    enum : size_t { ID = 4, CLUSTER = 10, ENDPOINT = 12, SIZE = 20, CONTROL = 21, COMMAND = 23 };
    constexpr uint8_t SEND_UNICAST = 0x34;
    // The last index read is 23, so a frame needs 24 bytes to get past this line.
    if (frame.size() <= COMMAND || frame[ID] != SEND_UNICAST || frame[ENDPOINT] == 0) return;
    if (frame[CLUSTER] != 0 || frame[CLUSTER + 1] != 0) return;
    // Bit 0 of the frame control marks a command of the cluster; command 0 of cluster 0 (Basic) is
    // the reset to factory defaults.
    if (!(frame[CONTROL] & 1) || frame[COMMAND] != 0) return;
    tal_log_print_raw("length: %u\n", unsigned(frame.size()));
    tal_log_print_raw("src_ep: 0x%02x\n", frame[ENDPOINT]);
    tal_log_print_raw("cluster_id: 0x%04x\n", 0);
    tal_log_print_raw("frame_control: 0x%02x\n", frame[CONTROL]);
    tal_log_print_raw("cmd_id: 0x%02x\n", frame[COMMAND]);
    tal_log_print_raw("aps_payload_len: %d\n", frame[SIZE]);
    tal_log_print_raw("RESET PAKCET:DEBUG Send data:");
    for (const uint8_t byte : frame) tal_log_print_raw("%02x ", byte);
    tal_log_print_raw("\r\n");
}

void trace(const char* caller, ZB_BYTES frame) {
    if (ncpHostSerialConfig().trace_flags == 0) return;
    // With 0xFF at index 2 the id is two places further on; the size test keeps index 4 inside the
    // frame.
    const bool long_header = frame.size() > 4 && frame[2] == 0xFF;
    PR_DEBUG("%s(): ID=0x%x Seq=0x%x", caller, frame[long_header ? 4 : 2], frame[0]);
}

}  // namespace

int ezspInit() {
    PR_NOTICE("ezspInit start");
    STATE_S& st = state();
    ezspClose();
    zb_ezsp_restart();
    int status = EZSP_SUCCESS;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        status = open_port();
        // Only a port that doesn't open costs a pause. After a failed connect the next attempt
        // follows at once.
        if (status != EZSP_SUCCESS) {
            tal_system_sleep(REOPEN_MS);
            continue;
        }
        status = connect(st);
        if (status == EZSP_SUCCESS) return status;
        if (ncpBackupUpdatePending()) {
            PR_WARN("Bacukp update, do not wating.");
            break;
        }
    }
    ezspClose();
    return status;
}

bool ezspConnected() {
    return state().link.state() == LINK_E::connected;
}

void ezspClose() {
    // This also drops a reason that no caller has fetched yet.
    lose(state(), EZSP_NOT_CONNECTED, "closed");
    ncpSerialClose();
}

int serialSendCommand(ZB_BYTES frame) {
    STATE_S& st = state();
    if (const int status = check_link(st, "serialSendCommand")) return status;
    dump_factory_reset(frame);
    const int64_t now_ms = plat_now_ms();
    if (!st.link.send(frame, now_ms)) {
        PR_ERR("serialSendCommand(): ashSend(): 0x%x", EZSP_NO_TX_SPACE);
        return EZSP_NO_TX_SPACE;
    }
    flush(st);
    trace("serialSendCommand", frame);
    st.response_due_ms = now_ms + ncpLineTimeout(RESPONSE_MS);
    return EZSP_SUCCESS;
}

int serialResponseReceived(std::vector<uint8_t>& frame, bool awaited) {
    STATE_S& st = state();
    while (ezspConnected()) {
        const int64_t now_ms = plat_now_ms();
        if (auto got = pump(st, now_ms)) {
            frame = std::move(*got);
            trace("serialResponseReceived", frame);
            return EZSP_SUCCESS;
        }
        // The pump itself may have taken the link down.
        if (!ezspConnected()) break;
        // Without waiting there is a single pump, which still serves the link's time-outs and
        // output.
        if (!awaited) return EZSP_NO_RX_DATA;
        if (now_ms > st.response_due_ms) {
            PR_ERR("serialResponseReceived(): EZSP_ERROR_NO_RESPONSE");
            lose(st, EZSP_ERROR_NO_RESPONSE, "no response");
        } else {
            // The deadline has passed only when now is later than it, hence the 1: with 5000 due,
            // the sleep ends at 5001 and the next round gives up.
            wait_for_line(st, st.response_due_ms + 1);
        }
    }
    return check_link(st, "serialResponseReceived");
}

uint32_t ezspBadFrameCount() {
    return state().bad_frames;
}
