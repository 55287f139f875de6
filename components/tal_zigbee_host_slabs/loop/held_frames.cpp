#include "tal_zigbee_host_slabs/loop/held_frames.h"

#include <algorithm>

#include "runtime/plat_clock.h"

namespace {

constexpr int64_t HOLD_MS = 10'000;
constexpr size_t FRAMES_MAX = 16;
constexpr int NODE_FRAMES_MAX = 4;

struct HELD_S {
    TY_APS_FRAME_S frame;
    int64_t until_ms;
};

std::vector<HELD_S>& held() {
    static auto* frames = new std::vector<HELD_S>;
    const int64_t now_ms = plat_now_ms();
    std::erase_if(*frames, [&](const HELD_S& one) { return one.until_ms <= now_ms; });
    return *frames;
}

auto is_from(uint16_t node) {
    return [node](const HELD_S& one) { return one.frame.nodeId == node; };
}

}  // namespace

bool held_frames_add(const TY_APS_FRAME_S& frame) {
    std::vector<HELD_S>& frames = held();
    if (frames.size() == FRAMES_MAX ||
        std::ranges::count_if(frames, is_from(frame.nodeId)) == NODE_FRAMES_MAX)
        return false;
    frames.push_back({frame, plat_now_ms() + HOLD_MS});
    return true;
}

std::vector<TY_APS_FRAME_S> held_frames_take(uint16_t node) {
    std::vector<HELD_S>& frames = held();
    std::vector<TY_APS_FRAME_S> taken;
    for (const HELD_S& one : frames)
        if (one.frame.nodeId == node) taken.push_back(one.frame);
    std::erase_if(frames, is_from(node));
    return taken;
}
