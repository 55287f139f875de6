// What keeps mirrored DPs from commanding each other for ever.
//
// Every change in the home gets the next number. A DP is given a change only when
// its own number is lower, and then takes that one. When it reports what it was
// given, that is an echo: it carries the old number, so it travels on along a
// chain, but never back, and a late one doesn't undo a newer change.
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

private:
    struct SENT_S {
        MIRROR_VALUE_S value;
        uint64_t number;
        int64_t until_ms;
    };
    void forget_old(int64_t now_ms);

    std::optional<MIRROR_VALUE_S> seen_;
    uint64_t number_ = 0;       // of the newest change that it has made or been given
    std::vector<SENT_S> sent_;  // not yet seen, by number
};
