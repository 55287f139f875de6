// The timers of the remote reboot: in a request, in the store, against the clock. Pure.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "runtime/uni_time.h"

constexpr size_t REBOOT_TIMER_ID_LEN = 16;

struct REBOOT_TIMER_S {
    bool valid = false;  // the slot holds a timer
    bool enabled = false;
    uint8_t weekdays = 0;  // bit 6 Sunday to bit 0 Saturday; none: it fires once
    uint8_t hour = 0;
    uint8_t minute = 0;
    std::string id;
};
using REBOOT_TIMERS = std::array<REBOOT_TIMER_S, 3>;

// From {"loops":"0111110","time":"07:30","status":true}, without an id. None when
// a member is missing or has another form.
std::optional<REBOOT_TIMER_S> reboot_timer_parse(const cJSON* item);
std::string reboot_timer_json(const REBOOT_TIMER_S& timer);

// 21 bytes for each: the members in their order.
std::string reboot_timers_encode(const REBOOT_TIMERS& timers);
std::optional<REBOOT_TIMERS> reboot_timers_decode(std::string_view stored);

bool reboot_timer_is_due(const REBOOT_TIMER_S& timer, const UNI_TM_S& now);
