#include "panel_svc/reboot_timer.h"

#include <bitset>

#include "runtime/bytes.h"
#include "runtime/uni_text.h"

namespace {

using WEEK = std::bitset<7>;
constexpr int SUNDAY_BIT = 6;

std::optional<uint8_t> two_digits(std::string_view text, int limit) {
    if (text.find_first_not_of("0123456789") != text.npos) return std::nullopt;
    const int number = (text[0] - '0') * 10 + (text[1] - '0');
    return number < limit ? std::optional<uint8_t>(number) : std::nullopt;
}

}  // namespace

std::optional<REBOOT_TIMER_S> reboot_timer_parse(const cJSON* item) {
    const std::string loops = json_string(item, "loops");
    const std::string time = json_string(item, "time");
    const cJSON* status = cJSON_GetObjectItem(item, "status");
    if (loops.size() != WEEK().size() || loops.find_first_not_of("01") != loops.npos)
        return std::nullopt;
    if (time.size() != 5 || time[2] != ':' || !status) return std::nullopt;
    const auto hour = two_digits(time.substr(0, 2), 24);
    const auto minute = two_digits(time.substr(3), 60);
    if (!hour || !minute) return std::nullopt;
    return REBOOT_TIMER_S{.valid = true,
                          .enabled = bool(cJSON_IsTrue(status)),
                          .weekdays = uint8_t(WEEK(loops).to_ulong()),
                          .hour = *hour,
                          .minute = *minute};
}

std::string reboot_timer_json(const REBOOT_TIMER_S& timer) {
    const std::string time = uni_format("%02d:%02d", timer.hour, timer.minute);
    return R"({"loops":")" + WEEK(timer.weekdays).to_string() + R"(","time":")" + time +
           R"(","tid":)" + json_quoted(timer.id) + R"(,"status":)" + (timer.enabled ? "1}" : "0}");
}

std::string reboot_timers_encode(const REBOOT_TIMERS& timers) {
    ByteWriter out;
    for (const REBOOT_TIMER_S& timer : timers) {
        out.u8(timer.valid).u8(timer.enabled).u8(timer.weekdays).u8(timer.hour).u8(timer.minute);
        out.text(timer.id).fill(REBOOT_TIMER_ID_LEN - timer.id.size());
    }
    return std::string(text_of(out.take()));
}

std::optional<REBOOT_TIMERS> reboot_timers_decode(std::string_view stored) {
    ByteReader in(stored);
    REBOOT_TIMERS timers;
    for (REBOOT_TIMER_S& timer : timers) {
        timer = {in.u8() == 1, in.u8() == 1, in.u8(), in.u8(), in.u8()};
        timer.id = in.padded_text(REBOOT_TIMER_ID_LEN);
    }
    if (!in.ok() || in.left() != 0) return std::nullopt;
    return timers;
}

bool reboot_timer_is_due(const REBOOT_TIMER_S& timer, const UNI_TM_S& now) {
    const bool today = timer.weekdays == 0 || WEEK(timer.weekdays)[SUNDAY_BIT - now.tm_wday];
    return timer.valid && timer.enabled && today && timer.hour == now.tm_hour &&
           timer.minute == now.tm_min;
}
