/*
 * Decides whether the clock allows a rule: at a timer's point, within its "timeCond" window and
 * under its precondition. The time is turned into a NOW_S, with local date, weekday and minute
 * since midnight, and compared with the structs that the parser filled. An absent window or
 * precondition allows the rule; a clock that isn't set forbids it wherever a time has to be
 * checked.
 */
#include "scene_linkage/rule/rule_time.h"

#include <algorithm>

#include "runtime/tal_log.h"
#include "runtime/uni_time.h"

namespace {

constexpr TIME_S NOT_SET_UNTIL = 1651334399;

struct NOW_S {
    RULE_DATE_S date;
    int weekday;  // from 0, Sunday
    int minute;

    // Bit 0x40 is Sunday and 0x01 Saturday: 0x3E on a Monday gives 0x3E & 0x20, true.
    bool is_on(uint8_t loops) const { return loops & (0x40 >> weekday); }
    // January is 0x800 and December 0x001, the order in which read_bits reads "monthScope".
    bool is_in(uint16_t months) const { return months & (0x1000 >> date.month); }
    bool is_between(int start, int end) const {
        // Both ends count. A window from 1320 (22:00) to 360 (06:00) passes midnight, so 1380 and
        // 300 are inside and 720 isn't.
        return start <= end ? start <= minute && minute <= end : minute >= start || minute <= end;
    }
};

NOW_S now_of(const UNI_TM_S& tm) {
    return {
        {tm.tm_year + 1900, tm.tm_mon + 1, tm.tm_mday}, tm.tm_wday, tm.tm_hour * 60 + tm.tm_min};
}

std::optional<NOW_S> local_now() {
    if (!rule_time_is_valid()) return std::nullopt;
    UNI_TM_S tm;
    if (const int ret = uni_sum_time_get(0, tm); ret != 0) {
        PR_ERR("uni_sum_time_get error:%d", ret);
        return std::nullopt;
    }
    return now_of(tm);
}

bool is_at(const TIME_POINT_S& point, const NOW_S& now) {
    PR_DEBUG("timer check:0x%x %d-%d-%d %d:%d curr:%d-%d-%d %d:%d", point.loops, point.date.year,
             point.date.month, point.date.day, point.minute / 60, point.minute % 60, now.date.year,
             now.date.month, now.date.day, now.minute / 60, now.minute % 60);
    // The date matters only without weekdays. The match holds for the whole minute, not once.
    return now.minute == point.minute &&
           (point.loops ? now.is_on(point.loops) : now.date == point.date);
}

bool is_in_window(const TIME_COND_S& window, const NOW_S& now) {
    if (window.loops == 0) {
        // This span is in seconds, so it is compared with the time itself and `now` isn't used.
        const int64_t now_s = uni_time_get_sum_posix();
        if (window.start_s <= now_s && now_s <= window.end_s) return true;
        PR_DEBUG("no loop. time_cond not match. sum_time:%lld s_time:%lld e_time:%lld",
                 (long long)now_s, (long long)window.start_s, (long long)window.end_s);
        return false;
    }
    if (!now.is_on(window.loops)) {
        PR_DEBUG("loop. time_cond not match,loop:0x%x tm_wday:%d", window.loops, now.weekday);
        return false;
    }
    if (now.is_between(window.start_minute, window.end_minute)) return true;
    PR_DEBUG("not match,loop:0x%x cur_minute:%d start_minute:%d end_minute:%d", window.loops,
             now.minute, window.start_minute, window.end_minute);
    return false;
}

bool allows_today(const PRE_COND_SET_S& pre, const NOW_S& now) {
    bool is_special = false;
    for (const PRE_COND_DATE_S& special : pre.dates) {
        // The loop goes on after an entry that allows, because a later one for the same date may
        // still forbid it, and that wins.
        if (special.date != now.date) continue;
        if (!special.trigger) {
            PR_DEBUG("Special Date, Not Trigger");
            return false;
        }
        PR_DEBUG("Special Day, Data Trigger");
        is_special = true;
    }
    // A special day overrides weekdays and months, but the window in pre_cond_set_judge still
    // applies.
    if (is_special) return true;
    if (!now.is_on(pre.loops)) {
        PR_DEBUG("pre_cond ,  loop not match,loop:0x%x tm_wday:%d", pre.loops, now.weekday);
        return false;
    }
    if (now.is_in(pre.months)) return true;
    PR_DEBUG("pre_cond ,  month not match,month:0x%X tm_mon:%d", pre.months, now.date.month - 1);
    return false;
}

}  // namespace

bool rule_time_is_valid() {
    return uni_time_check_time_sync() == 0 || uni_time_get_posix() > NOT_SET_UNTIL;
}

bool time_point_judge(const TIME_POINT_S& point) {
    return rule_time_is_valid() &&
           std::ranges::any_of(uni_schedule_times(uni_time_get_posix()),
                               [&](const UNI_TM_S& time) { return is_at(point, now_of(time)); });
}

bool time_cond_judge(const std::optional<TIME_COND_S>& window) {
    if (!window) return true;
    const auto now = local_now();
    if (!now || !is_in_window(*window, *now)) return false;
    PR_DEBUG("time_cond is enabled and check ok");
    return true;
}

bool pre_cond_set_judge(const std::optional<PRE_COND_SET_S>& pre) {
    // Leaves before the clock is asked, so a precondition that needs no check holds even without a
    // set time.
    if (!pre || !pre->check) return true;
    const auto now = local_now();
    if (!now) {
        PR_ERR("time is not sync, won't exec");
        return false;
    }
    PR_DEBUG("timeInterval : %s", pre->timeIntv == TIME_INTV_CUSTOM ? "custom" : "allDay");
    if (!allows_today(*pre, *now)) return false;
    // Equal bounds mean the whole day; is_between alone would take just that one minute.
    if (pre->start_minute == pre->end_minute || now->is_between(pre->start_minute, pre->end_minute))
        return true;
    PR_DEBUG("pre_cond not match,cur_minute:%d start_minute:%d end_minute:%d", now->minute,
             pre->start_minute, pre->end_minute);
    return false;
}
