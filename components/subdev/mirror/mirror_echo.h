// What keeps mirrored DPs from commanding each other for ever.
//
// Every change in the home gets the next number. A DP is given a change only when
// its own number is lower, and then takes that one. When it reports what it was
// given, that is an echo: it carries the old number, so it travels on along a
// chain, but never back, and a late one doesn't undo a newer change.
//
// Lamps and curtains tell numbers on their way to what they were given. These go
// nowhere, and the echo is awaited anew. One that rounds may stop just short of it: then
// the number at which it has come to rest is the echo.
//
// One object for each coupled DP, a group's too. It has no lock and no clock.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "subdev/mirror/mirror_raw.h"

// When a value that is no echo is a change. One that differs from the last always is.
enum class MIRROR_NEWS_E {
    differs,  // an answer to a query: the device may have had it for long
    first,    // also the first value
    each,     // also a repeated one: a button, a raw DP, a command to a group
};

struct MIRROR_REST_S {
    MIRROR_VALUE_S value;
    uint64_t number;  // with which it goes on
};

class MirrorEcho final {
public:
    // The number with which the value goes on; none when it is only noted. A change
    // raises `changes`. `rounds`: the DP may report another number or text than it got.
    std::optional<uint64_t> see(const MIRROR_VALUE_S& value, MIRROR_NEWS_E news, bool rounds,
                                int64_t now_ms, uint64_t& changes);

    // False: it has had this change or a newer one.
    bool give(uint64_t number);
    void note_sent(const MIRROR_VALUE_S& value, uint64_t number, int64_t now_ms, int64_t keep_ms);
    // The newest value whose echo is still awaited, or null; valid until the next call.
    const MIRROR_VALUE_S* last_sent(int64_t now_ms);

    // While it is on its way: when it counts as come to rest, if it tells nothing more.
    std::optional<int64_t> rests_at_ms() const;
    std::optional<MIRROR_REST_S> take_rest(int64_t now_ms);  // once

private:
    struct SENT_S {
        MIRROR_VALUE_S value;
        uint64_t number;
        int64_t keep_ms;
        int64_t until_ms;
    };
    bool is_on_its_way(const std::optional<MIRROR_VALUE_S>& before,
                       const MIRROR_VALUE_S& value) const;
    void forget_old(int64_t now_ms);

    std::optional<MIRROR_VALUE_S> seen_;
    uint64_t number_ = 0;        // of the newest change that it has made or been given
    std::vector<SENT_S> sent_;   // not yet seen, by number
    std::optional<SENT_S> way_;  // the last number told on the way to the newest of them
};
