// The radio's one queue of timed events.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>

// Names an event, which may have run long ago.
using RADIO_TIMER = std::pair<int64_t, uint64_t>;

// Events run in the order of their times, by plat_now_ms, then of their making.
class RadioTimeline final {
public:
    RADIO_TIMER after(int64_t delay_ms, std::function<void()> run);
    void restart(RADIO_TIMER& timer, int64_t delay_ms, std::function<void()> run);
    void cancel(const RADIO_TIMER& timer) { events_.erase(timer); }

    bool run_due();  // whether there were any
    std::optional<int64_t> next_ms() const;

private:
    std::map<RADIO_TIMER, std::function<void()>> events_;
    uint64_t made_ = 0;
};

// The other end of the line is a real program, which is no quicker when the
// clock runs fast. So a time-out on it has to pass on both clocks.
struct RADIO_INSTANT_S {
    int64_t ms = 0;
    int64_t real_ms = 0;

    static RADIO_INSTANT_S now();
    RADIO_INSTANT_S plus(int64_t delay_ms, int64_t real_delay_ms) const {
        return {ms + delay_ms, real_ms + real_delay_ms};
    }
    bool reached(const RADIO_INSTANT_S& due) const {
        return ms >= due.ms && real_ms >= due.real_ms;
    }
};
constexpr int64_t RADIO_REAL_FLOOR_MS = 200;
