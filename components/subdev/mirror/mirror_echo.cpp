#include "subdev/mirror/mirror_echo.h"

#include <algorithm>
#include <utility>

#include "gw_cntl/dp_types.h"

std::optional<uint64_t> MirrorEcho::see(const MIRROR_VALUE_S& value, MIRROR_NEWS_E news,
                                        bool rounds, int64_t now_ms, uint64_t& changes) {
    forget_old(now_ms);
    const std::optional<MIRROR_VALUE_S> before = std::exchange(seen_, value);
    way_.reset();

    auto echoed = std::ranges::find(sent_, value, &SENT_S::value);
    if (echoed == sent_.end() && rounds && is_on_its_way(before, value)) {
        for (SENT_S& sent : sent_) sent.until_ms = now_ms + sent.keep_ms;
        way_ = sent_.back();
        way_->value = value;
        return std::nullopt;
    }
    if (echoed == sent_.end() && rounds && (value.kind == PROP_VALUE || value.kind == PROP_STR))
        echoed = sent_.begin();
    if (echoed != sent_.end()) {
        const uint64_t number = echoed->number;
        sent_.erase(sent_.begin(), echoed + 1);
        return number;
    }

    const bool is_change =
        news == MIRROR_NEWS_E::each || (before ? *before != value : news == MIRROR_NEWS_E::first);
    if (!is_change) return std::nullopt;
    return number_ = ++changes;
}

bool MirrorEcho::give(uint64_t number) {
    if (number_ >= number) return false;
    number_ = number;
    return true;
}

void MirrorEcho::note_sent(const MIRROR_VALUE_S& value, uint64_t number, int64_t now_ms,
                           int64_t keep_ms) {
    forget_old(now_ms);
    sent_.insert(std::ranges::upper_bound(sent_, number, {}, &SENT_S::number),
                 {value, number, keep_ms, now_ms + keep_ms});
}

std::optional<int64_t> MirrorEcho::rests_at_ms() const {
    return way_ ? std::optional(way_->until_ms) : std::nullopt;
}

std::optional<MIRROR_REST_S> MirrorEcho::take_rest(int64_t now_ms) {
    if (!way_ || way_->until_ms > now_ms) return std::nullopt;
    const MIRROR_REST_S rest = {way_->value, way_->number};
    way_.reset();
    return rest;
}

const MIRROR_VALUE_S* MirrorEcho::last_sent(int64_t now_ms) {
    forget_old(now_ms);
    return sent_.empty() ? nullptr : &sent_.back().value;
}

// A device may tell each number twice, and nobody knows where it was at the start.
bool MirrorEcho::is_on_its_way(const std::optional<MIRROR_VALUE_S>& before,
                               const MIRROR_VALUE_S& value) const {
    if (sent_.empty() || value.kind != PROP_VALUE) return false;
    const int32_t goal = sent_.back().value.number;
    const int32_t from = before ? before->number : value.number;
    return std::min(from, goal) <= value.number && value.number <= std::max(from, goal);
}

void MirrorEcho::forget_old(int64_t now_ms) {
    std::erase_if(sent_, [&](const SENT_S& sent) { return sent.until_ms <= now_ms; });
}
