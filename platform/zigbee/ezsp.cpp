/*
 * Sends commands to the co-processor and sorts what comes back into responses and callbacks.
 * zb_ezsp_command() sends one frame and reads until its own response arrives; callbacks that come
 * on the way go into a queue. ezspTickStep() reads further frames and hands the queued callbacks
 * to zb_ezsp_dispatch(), so handlers don't run in the middle of a command. The protocol version in
 * the shared state decides the header's form, and is 0 until zb_ezsp_speak() sets it.
 */
#include "platform/zigbee/ezsp.h"

#include <deque>

#include "platform/zigbee/ezsp_callbacks.h"
#include "platform/zigbee/framework.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"

namespace {

constexpr size_t QUEUE_MAX = 1024;
constexpr uint8_t SHORT_HEADER_UP_TO = 4, WIDE_ID_FROM = 8;  // protocol versions
constexpr uint8_t FETCH_CALLBACK = 0x06, NO_CALLBACK = 0x07, INVALID_COMMAND = 0x58;

// Bits of an answer's control byte.
constexpr uint8_t OVERFLOW = 0x01, TRUNCATED = 0x02, PENDING = 0x04, CALLBACK = 0x18, ANSWER = 0x80;

struct FRAME_S {
    uint8_t sequence = 0;
    uint8_t control = 0;
    uint16_t id = 0;
    std::vector<uint8_t> parameters{};
};

struct STATE_S {
    uint8_t version = 0;  // none yet
    uint8_t sequence = 0;
    bool pending = false;
    std::deque<FRAME_S> callbacks;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// For id 0x06 and sequence 5 the header is 05 00 06 up to version 4, 05 00 FF 00 06 for 5 to 7,
// and 05 00 01 06 00 from 8 on. Version 0 takes the short form.
std::vector<uint8_t> encode(const STATE_S& st, uint8_t sequence, uint8_t id, ZB_BYTES parameters) {
    ByteWriter out;
    out.u8(sequence).u8(0);
    if (st.version <= SHORT_HEADER_UP_TO) {
        out.u8(id);
    } else if (st.version < WIDE_ID_FROM) {
        out.u8(0xFF).u8(0).u8(id);
    } else {
        out.u8(1).le16(id);
    }
    return out.bytes(parameters).take();
}

std::optional<FRAME_S> decode(const STATE_S& st, ZB_BYTES bytes) {
    ByteReader in(bytes);
    // Braces fix the order of the reads. From version 8 on the third byte is no id yet, and is
    // overwritten below.
    FRAME_S frame{in.u8(), in.u8(), in.u8()};
    if (st.version >= WIDE_ID_FROM) {
        frame.id = in.le16();
    } else if (frame.id == 0xFF) {
        in.skip(1);
        frame.id = in.u8();
    }
    const ZB_BYTES parameters = in.rest();
    if (!in.ok() || !(frame.control & ANSWER)) {
        PR_WARN("ezsp: a frame of %zu bytes has no sound header", bytes.size());
        return {};
    }
    frame.parameters.assign(parameters.begin(), parameters.end());
    return frame;
}

// When the queue is full the new callback is lost, not the oldest.
void enqueue(STATE_S& st, const FRAME_S& callback) {
    if (st.callbacks.size() < QUEUE_MAX) return st.callbacks.push_back(callback);
    PR_WARN("ezsp: dropping callback 0x%02x", callback.id);
    zb_call(zb_hooks().error, EZSP_ERROR_QUEUE_FULL);
}

// The next frame with a sound header. A callback is queued on the way.
std::optional<FRAME_S> receive(STATE_S& st, bool awaited) {
    std::vector<uint8_t> bytes;
    while (zb_hooks().response_received) {
        const int status = zb_hooks().response_received(bytes, awaited);
        if (status != EZSP_SUCCESS) {
            if (status == EZSP_NO_RX_DATA) break;
            // Otherwise ezspCallbackPending() would go on asking for a fetch after the failure.
            st.pending = false;
            zb_call(zb_hooks().error, status);
            break;
        }
        auto frame = decode(st, bytes);
        if (!frame) continue;
        if (frame->control & OVERFLOW) PR_WARN("ezsp: the co-processor has run out of memory");
        if (frame->control & TRUNCATED) PR_WARN("ezsp: frame 0x%02x is truncated", frame->id);
        st.pending = frame->control & PENDING;
        // Queued as a copy and returned as well, so the caller can tell that something came.
        if (frame->control & CALLBACK) enqueue(st, *frame);
        return frame;
    }
    return {};
}

bool answers(const FRAME_S& frame, uint8_t sequence, uint8_t id) {
    if (frame.sequence != sequence) return false;
    // For other commands a callback doesn't end the wait, even with the right sequence.
    if (frame.control & CALLBACK) return id == FETCH_CALLBACK;
    return frame.id == INVALID_COMMAND || frame.id == (id == FETCH_CALLBACK ? NO_CALLBACK : id);
}

void drop(const FRAME_S& frame) {
    if (frame.control & CALLBACK) return;
    PR_WARN("ezsp: nobody waits for response 0x%02x, sequence 0x%02x", frame.id, frame.sequence);
}

}  // namespace

// The next command has the short header again. Callbacks already queued stay, and are still
// dispatched.
void zb_ezsp_restart() {
    STATE_S& st = state();
    st.version = st.sequence = 0;
    st.pending = false;
}

// Holds from the next frame on, in both directions; a response still due in the old form could be
// misread.
void zb_ezsp_speak(uint8_t version) {
    state().version = version;
}

// Nothing on failure; a response without parameters is an empty vector instead.
std::optional<std::vector<uint8_t>> zb_ezsp_command(uint8_t id, ZB_BYTES parameters) {
    STATE_S& st = state();
    const uint8_t sequence = st.sequence++;
    st.pending = false;  // the response tells anew
    const int sent = zb_call(zb_hooks().send_command, encode(st, sequence, id, parameters));
    if (sent != EZSP_SUCCESS) {
        zb_call(zb_hooks().error, sent);
        return {};
    }
    while (auto frame = receive(st, true)) {
        if (!answers(*frame, sequence, id)) {
            drop(*frame);
        } else if (frame->id == INVALID_COMMAND) {
            PR_ERR("ezsp: command 0x%02x is invalid, reason 0x%02x", id,
                   ByteReader(frame->parameters).u8());
            break;
        } else {
            return std::move(frame->parameters);
        }
    }
    return {};
}

void ezspTickStep() {
    STATE_S& st = state();
    // Reads no more than the queue has room for: with 1000 waiting, at most 24 frames.
    for (size_t taken = st.callbacks.size(); taken < QUEUE_MAX; ++taken) {
        const auto frame = receive(st, false);
        if (!frame) break;
        drop(*frame);
    }
    // Those that come meanwhile wait for the next tick, so that the loop's other work has its turn.
    for (size_t count = st.callbacks.size(); count > 0; --count) {
        // Taken out before the dispatch, as a handler may send a command and so add to the queue.
        const FRAME_S callback = std::move(st.callbacks.front());
        st.callbacks.pop_front();
        zb_ezsp_dispatch(callback.id, callback.parameters);
    }
}

bool zb_callbacks_wait() {
    return !state().callbacks.empty();
}

bool ezspCallbackPending() {
    // With a full queue a fetched callback would be dropped, so it is left with the co-processor.
    return state().pending && state().callbacks.size() < QUEUE_MAX;
}

// Fetches one at a time; the answer's PENDING bit tells whether to call again.
void ezspCallback() {
    (void)zb_ezsp_command(FETCH_CALLBACK, {});  // what it brings is queued
}
