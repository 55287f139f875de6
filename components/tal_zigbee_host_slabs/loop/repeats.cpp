/*
 * Tells whether an incoming frame only repeats one that the device has sent before. For each
 * device it keeps the frames of the last seven seconds, and repeats_take compares the new one with
 * those of the same endpoint and cluster, by number and by a hash of the content. Numbers decide
 * as long as the device counts on properly; for presses from one that starts its count anew,
 * closeness in time decides instead.
 */
#include "tal_zigbee_host_slabs/loop/repeats.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <optional>

#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr uint16_t ON_OFF = 0x0006, LEVEL = 0x0008, ZONE = 0x0500, KEYPAD = 0x0501;
constexpr uint16_t FILTERED_CLUSTERS[] = {ON_OFF, ZONE,   0xEF00, 0x0402, 0x0405,
                                          LEVEL,  0x0300, 0x0400, 0x0009};
// These carry the number of our request, not one of the device's own.
constexpr uint8_t RESPONSES[] = {0x01, 0x04, 0x07, 0x09, 0x0D, 0x10, 0x12, 0x14, 0x16};
constexpr int64_t REPEAT_WITHIN_MS = 7000;
constexpr int REPEAT_WITHIN_SEQS = 48;
constexpr int64_t SAME_PRESS_WITHIN_MS = 400;
constexpr size_t REMEMBERED_MAX = 180;  // of one device
constexpr int STANDSTILLS = 2;          // once the number may come round by chance

struct PASSED_S {
    uint8_t endpoint;
    uint16_t cluster;
    uint8_t seq;
    size_t hash;  // of what it says
    int64_t at_ms;

    bool is_kin(const PASSED_S& other) const {
        return endpoint == other.endpoint && cluster == other.cluster;
    }
};

struct DEVICE_S {
    std::deque<PASSED_S> frames;  // of the last seconds, the oldest first
    std::optional<uint8_t> last_seq;
    int64_t last_ms = 0;
    int standstills = 0;
    // Once set it stays, until repeats_forget drops the device.
    bool counts_anew = false;
};

// Never destroyed: the host's thread may still use it while the process exits.
std::map<EUI64, DEVICE_S>& devices() {
    static auto* all = new std::map<EUI64, DEVICE_S>;
    return *all;
}

// The number is left out, so a press that is told again under a new number has the same hash.
size_t hash_of(const TY_APS_FRAME_S& frame) {
    std::string said(text_of(frame.data));
    said += {char(frame.cmdType), char(frame.cmdId)};
    return std::hash<std::string>()(said);
}

bool is_press(const TY_APS_FRAME_S& frame) {
    constexpr uint16_t CLUSTERS[] = {ON_OFF, LEVEL, KEYPAD};
    return frame.cmdType == Z3_CMD_CLUSTER && rori_z3_u16_in_list(CLUSTERS, frame.clusterId);
}

bool is_filtered(const TY_APS_FRAME_S& frame) {
    if (frame.clusterId == ZONE) return is_zone_change(frame);
    if (frame.cmdType == Z3_CMD_GLOBAL && std::ranges::count(RESPONSES, frame.cmdId) > 0)
        return false;
    return is_press(frame) || rori_z3_u16_in_list(FILTERED_CLUSTERS, frame.clusterId);
}

// A knob tells each of its steps, and they come fast.
bool is_turn(const TY_APS_FRAME_S& frame) {
    constexpr uint8_t TURNED = 0xFC;
    return frame.clusterId == LEVEL || (frame.cmdId == TURNED && !frame.data.empty());
}

void look_how_it_counts(DEVICE_S& device, const PASSED_S& now) {
    // Only a frame after a pause of more than 7 seconds is judged. Number 5 at 0, 10 and 20
    // seconds gives two standstills, and the device is taken to count anew.
    if (now.at_ms - device.last_ms > REPEAT_WITHIN_MS)
        device.standstills = now.seq == device.last_seq ? device.standstills + 1 : 0;
    if (device.standstills >= STANDSTILLS) device.counts_anew = true;
    device.last_seq = now.seq;
    device.last_ms = now.at_ms;
}

}  // namespace

bool repeats_take(const TY_APS_FRAME_S& frame) {
    if (!is_filtered(frame)) return false;
    const PASSED_S now{frame.srcEp, frame.clusterId, frame.zclSeq, hash_of(frame), plat_now_ms()};
    const auto [entry, is_new] = devices().try_emplace(frame.eui64);
    if (is_new) PR_DEBUG(" NOTE: create dev table_info[number:%zu].", devices().size());
    DEVICE_S& device = entry->second;
    std::deque<PASSED_S>& frames = device.frames;
    std::erase_if(frames,
                  [&](const PASSED_S& old) { return now.at_ms - old.at_ms > REPEAT_WITHIN_MS; });

    const PASSED_S *same = nullptr, *last = nullptr;
    for (const PASSED_S& old : frames) {
        if (!old.is_kin(now)) continue;
        last = &old;
        if (old.seq == now.seq) same = &old;
    }
    const auto is_close = [&](const PASSED_S* old) {
        return old && old->hash == now.hash && now.at_ms - old->at_ms < SAME_PRESS_WITHIN_MS;
    };
    // After 200, number 160 is late, being 40 behind. After 250, number 3 is not, for 247 behind
    // means that the count has come round.
    const bool is_late = last && now.seq < last->seq && last->seq - now.seq <= REPEAT_WITHIN_SEQS;
    const bool is_told_again = is_press(frame) && !is_turn(frame) && is_close(last);
    // Who counts anew begins with 0 or 1. That others repeat such a frame late is rare. And of a
    // keypad no "disarm" may pass for a late frame.
    const bool begins = now.seq <= 1;
    const bool by_time = is_press(frame) && (device.counts_anew || begins || now.cluster == KEYPAD);
    const bool is_repeat = by_time ? is_close(same) : same || is_late;
    // The same number with other content can't be a repeat, so the count has started again. The
    // older frames of this endpoint and cluster go, else their higher numbers would make the next
    // ones look late. `same` and `last` may not be used after that.
    if (same && same->hash != now.hash) {
        device.counts_anew = true;
        std::erase_if(frames, [&](const PASSED_S& old) { return old.is_kin(now); });
    } else if (is_repeat) {
        PR_DEBUG(" Data drop:ep:%d, clusterid:0x%04x, curSeqnum:%d, lastNum:%d.", now.endpoint,
                 now.cluster, now.seq, last->seq);
        // A repeat isn't remembered, so it doesn't prolong the time in which others count as
        // repeats.
        return true;
    } else if (begins && (same || is_late)) {
        device.counts_anew = true;
    }
    look_how_it_counts(device, now);
    if (frames.size() == REMEMBERED_MAX) frames.pop_front();
    // A press told again is remembered although it is dropped. So with tellings at 0, 300 and 600
    // ms the third is still within 400 ms of the one before.
    frames.push_back(now);
    if (is_told_again) PR_DEBUG(" Data drop: ep:%d tells its press again.", now.endpoint);
    return is_told_again;
}

void repeats_forget(const EUI64& eui64) {
    if (devices().erase(eui64) > 0)
        PR_DEBUG(" NOTE: del dev:%s table_info.", zb_eui64_text(eui64).c_str());
}
