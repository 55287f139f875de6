#include "tal_zigbee_host_slabs/loop/late_frames.h"

#include <algorithm>
#include <deque>

#include "runtime/bytes.h"
#include "runtime/plat_clock.h"

namespace {

constexpr int64_t WAIT_MS = 10'000;     // without a frame that finds room
constexpr int64_t LONGEST_MS = 40'000;  // of a value or a scene
constexpr uint16_t SCENES = 0x0005, ON_OFF = 0x0006, LEVEL = 0x0008, COVERING = 0x0102,
                   COLOUR = 0x0300, DATA_POINTS = 0xEF00;

enum SETTING_E : uint8_t { SWITCH = 1, BRIGHTNESS, HUE, TEMPERATURE, POSITION, NAMED_INSIDE };

// The commands that set a value outright, so that only the last one counts. Of any
// other each one does, such as a toggle.
constexpr struct {
    uint16_t cluster;
    uint8_t command;
    SETTING_E setting;
} SETTERS[] = {
    {ON_OFF, 0x00, SWITCH},
    {ON_OFF, 0x01, SWITCH},
    {LEVEL, 0x00, BRIGHTNESS},
    {LEVEL, 0x04, BRIGHTNESS},
    {LEVEL, 0xF0, BRIGHTNESS},
    {COLOUR, 0x06, HUE},
    {COLOUR, 0xE1, HUE},
    {COLOUR, 0x0A, TEMPERATURE},
    {COLOUR, 0xE0, TEMPERATURE},
    {COVERING, 0x00, POSITION},
    {COVERING, 0x01, POSITION},
    {COVERING, 0x02, POSITION},
    {COVERING, 0x05, POSITION},
    {DATA_POINTS, 0x00, NAMED_INSIDE},
    {DATA_POINTS, 0x04, NAMED_INSIDE},
};

using BYTES = std::vector<uint8_t>;

struct LATE_S {
    TY_APS_FRAME_S frame;
    BYTES setting;
    int64_t from_ms;
    int64_t until_ms;

    // Of a toggle nobody wants to see the effect much later.
    bool may_be_late() const { return !setting.empty() || frame.clusterId == SCENES; }
};

std::deque<LATE_S>& late() {
    static auto* frames = new std::deque<LATE_S>;
    const int64_t now_ms = plat_now_ms();
    const size_t gone =
        std::erase_if(*frames, [&](const LATE_S& one) { return one.until_ms <= now_ms; });
    if (gone > 0) PR_WARN("%zu frames to many have waited too long for the radio", gone);
    return *frames;
}

// Empty if these are no whole records.
BYTES data_point_ids(std::span<const uint8_t> records) {
    ByteWriter ids;
    ByteReader in(records);
    while (in.left()) {
        ids.u8(in.u8());
        in.skip(1);  // the type
        in.skip(in.be16());
    }
    return in.ok() ? ids.take() : BYTES{};
}

// What the command sets, whatever the value; empty: it is no setter.
BYTES setting_of(const TY_APS_FRAME_S& frame) {
    if (frame.cmdType != Z3_CMD_CLUSTER) return {};
    const auto* row = std::ranges::find_if(SETTERS, [&](const auto& setter) {
        return setter.cluster == frame.clusterId && setter.command == frame.cmdId;
    });
    if (row == std::end(SETTERS)) return {};
    if (row->setting != NAMED_INSIDE) return {row->setting};
    BYTES ids = data_point_ids(frame.data);
    if (ids.empty() && frame.data.size() > 2)
        ids = data_point_ids(std::span(frame.data).subspan(2));  // behind a number
    if (!ids.empty()) ids.push_back(NAMED_INSIDE);
    return ids;
}

// A relay that opens a gate would do so twice.
bool may_trigger(const TY_APS_FRAME_S& frame) {
    return frame.clusterId == DATA_POINTS || (frame.clusterId == ON_OFF && frame.cmdId != 0);
}

bool is_to_one(const TY_APS_FRAME_S& frame) {
    return frame.sendMode == Z3_SEND_UNICAST && !frame.broadcast;
}

bool go_to_the_same(const TY_APS_FRAME_S& a, const TY_APS_FRAME_S& b) {
    if (is_to_one(a) != is_to_one(b)) return false;
    if (is_to_one(a)) return a.eui64 == b.eui64 && a.dstEp == b.dstEp;
    return a.sendMode == b.sendMode && a.groupId == b.groupId;
}

}  // namespace

void late_frames_add(const TY_APS_FRAME_S& frame) {
    const BYTES setting = setting_of(frame);
    std::deque<LATE_S>& frames = late();
    if (!setting.empty())
        std::erase_if(frames, [&](const LATE_S& one) {
            return one.setting == setting && go_to_the_same(one.frame, frame);
        });
    const int64_t now_ms = plat_now_ms();
    frames.push_back({frame, setting, now_ms, now_ms + WAIT_MS});
}

void late_frames_passed_by(const TY_APS_FRAME_S& frame) {
    const std::deque<LATE_S>& frames = late();
    if (frames.empty() || may_trigger(frame)) return;
    const BYTES setting = setting_of(frame);
    if (!setting.empty() && std::ranges::count(frames, setting, &LATE_S::setting))
        late_frames_add(frame);
}

bool late_frames_any() {
    return !late().empty();
}

void late_frames_try(const std::function<bool(const TY_APS_FRAME_S&)>& send) {
    std::deque<LATE_S>& frames = late();
    if (frames.empty() || !send(frames.front().frame)) return;
    frames.pop_front();
    // Else a rule for many groups would lose the last of them.
    for (LATE_S& one : frames)
        if (one.may_be_late())
            one.until_ms = std::min(one.from_ms + LONGEST_MS, plat_now_ms() + WAIT_MS);
}
