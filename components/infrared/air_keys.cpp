#include "infrared/air_keys.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>

#include "runtime/tal_log.h"

namespace {

using KEYS = std::span<const AIR_KEY_S>;
using FIELD = int AIR_STATE_S::*;

constexpr int VALUE_MAX = 254;
constexpr struct PART_S {
    char letter;
    FIELD field;
} PARTS[] = {{'T', &AIR_STATE_S::temp}, {'S', &AIR_STATE_S::speed}, {'W', &AIR_STATE_S::wind}};

// AIR_UNSET becomes the greatest.
std::array<unsigned, 4> rank(const AIR_STATE_S& state) {
    return {unsigned(state.mode), unsigned(state.speed), unsigned(state.wind),
            unsigned(state.temp)};
}

std::array<unsigned, 4> key_rank(const AIR_KEY_S& key) {
    return rank(key.state);
}

// In this and the next, `keys` agree in all fields that sort before `field`.
KEYS with_value(KEYS keys, FIELD field, int value) {
    return std::ranges::equal_range(keys, unsigned(value), {}, [&](const AIR_KEY_S& key) {
        return unsigned(key.state.*field);
    });
}

// The values that keys have on either side of a wish; where there is just one side, that twice.
struct NEIGHBOURS_S {
    int below, above;
};
NEIGHBOURS_S neighbours(KEYS keys, FIELD field, int wished) {
    keys = keys.first(keys.size() - with_value(keys, field, AIR_UNSET).size());
    if (keys.empty()) return {AIR_UNSET, AIR_UNSET};
    const auto next = std::ranges::lower_bound(
        keys, wished, {}, [&](const AIR_KEY_S& key) { return key.state.*field; });
    const int above = (next == keys.end() ? keys.back() : *next).state.*field;
    return {above == wished || next == keys.begin() ? above : next[-1].state.*field, above};
}

KEYS narrow(KEYS keys, FIELD field, int wished, bool upwards) {
    const NEIGHBOURS_S near = neighbours(keys, field, wished);
    return with_value(keys, field, upwards ? near.above : near.below);
}

// The first that differs; null for none.
FIELD changed_field(const AIR_STATE_S& previous, const AIR_STATE_S& wished) {
    for (const FIELD field :
         {&AIR_STATE_S::mode, &AIR_STATE_S::temp, &AIR_STATE_S::speed, &AIR_STATE_S::wind})
        if (previous.*field != wished.*field) return field;
    return nullptr;
}

}  // namespace

std::optional<AIR_STATE_S> air_key_parse(std::string_view name) {
    if (name.size() < 4 || name[0] != 'M' || name[1] < '0' || name[1] > '4') return {};
    AIR_STATE_S state = {.mode = name[1] - '0'};
    const char* const end = name.data() + name.size();
    for (const char* at = name.data() + 2; at != end;) {
        if (end - at < 3 || at[0] != '_') return {};
        const auto* part = std::ranges::find(PARTS, at[1], &PART_S::letter);
        uint8_t value = 0;
        const auto [next, error] = std::from_chars(at + 2, end, value);
        if (part == std::end(PARTS) || error != std::errc() || value > VALUE_MAX) return {};
        state.*part->field = value;
        at = next;
    }
    return state;
}

void air_keys_sort(std::vector<AIR_KEY_S>& keys) {
    std::ranges::stable_sort(keys, {}, key_rank);
}

KEYS air_keys_of_mode(KEYS sorted, int mode) {
    return with_value(sorted, &AIR_STATE_S::mode, mode);
}

const AIR_KEY_S* air_key_nearest(KEYS keys, const AIR_STATE_S& previous,
                                 const AIR_STATE_S& wished) {
    PR_DEBUG("src mode %d speed %d temp %d wing %d", previous.mode, previous.speed, previous.temp,
             previous.wind);
    PR_DEBUG("dst mode %d speed %d temp %d wing %d", wished.mode, wished.speed, wished.temp,
             wished.wind);
    if (keys.empty()) return nullptr;
    const auto exact = std::ranges::lower_bound(keys, rank(wished), {}, key_rank);
    if (exact != keys.end() && exact->state == wished) return &*exact;

    const FIELD changed = changed_field(previous, wished);
    const bool went_up = changed && previous.*changed < wished.*changed;
    const auto is_raised = [&](FIELD field) { return changed == field && went_up; };

    // Stepping past the last mode begins again at the first.
    const bool wraps = is_raised(&AIR_STATE_S::mode) && wished.mode > keys.back().state.mode;
    keys = narrow(keys, &AIR_STATE_S::mode, wraps ? 0 : wished.mode, is_raised(&AIR_STATE_S::mode));
    keys = narrow(keys, &AIR_STATE_S::speed, wished.speed, is_raised(&AIR_STATE_S::speed));
    keys = narrow(keys, &AIR_STATE_S::wind, wished.wind, went_up);

    const NEIGHBOURS_S temps = neighbours(keys, &AIR_STATE_S::temp, wished.temp);
    const bool is_above_nearer =
        int64_t{temps.above} - wished.temp < int64_t{wished.temp} - temps.below;
    const bool takes_above = changed == &AIR_STATE_S::temp ? went_up : is_above_nearer;
    return &with_value(keys, &AIR_STATE_S::temp, takes_above ? temps.above : temps.below).front();
}
