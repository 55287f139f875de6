/*
 * Turns the time parts of a rule's JSON into checked structs: a timer's point, the window of
 * "timeCond" and the first precondition. Times of day become minutes since midnight, and weekdays
 * and months become bit masks, which rule_time.cpp compares with the clock. The small readers only
 * return false for bad text; their callers log which member it was. After a failure an output may
 * hold rejected values.
 */
#include <string_view>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/rule/parse_sections.h"

namespace {

constexpr int DAY_MINUTES = 24 * 60;
constexpr size_t WEEKDAYS = 7;
constexpr size_t MONTHS = 12;

// -1 for anything but digits of that base.
int number_of(std::string_view digits, int base = 10) {
    int number = 0;
    for (const char c : digits) {
        // Base 2 takes only '0' and '1', so "0121110" gives -1. Overflow isn't checked: callers
        // fix the length first, at eight decimal or twelve binary digits at the most.
        if (c < '0' || c >= '0' + base) return -1;
        number = number * base + (c - '0');
    }
    return number;
}

// "0111110": the first character is the highest bit.
template <class Bits>
bool read_bits(const cJSON* object, const char* name, size_t count, Bits& out) {
    const std::string text = json_string(object, name);
    // "0111110" gives 0x3E, Monday to Friday, as NOW_S::is_on takes the highest of the seven bits
    // for Sunday.
    const int bits = text.size() == count ? number_of(text, 2) : -1;
    out = Bits(bits);
    return bits >= 0;
}

// "07:30", with any separator. A window may end at "24:00".
bool read_time(const cJSON* object, const char* name, int& out, int latest = DAY_MINUTES - 1) {
    const std::string text = json_string(object, name);
    if (text.size() != 5) return false;
    const int hour = number_of(text.substr(0, 2));
    const int minute = number_of(text.substr(3));
    out = hour * 60 + minute;
    // "07:30" gives 450. With `latest` at 1440 "24:00" passes and "24:01", 1441, fails; a bad hour
    // or minute is -1 and is refused whatever `out` became.
    return hour >= 0 && minute >= 0 && minute < 60 && out <= latest;
}

// "20250615"
bool read_date(const cJSON* object, RULE_DATE_S& out) {
    const std::string text = json_string(object, "date");
    const int date = text.size() == 8 ? number_of(text) : -1;
    // 20250615 splits into 2025, 6 and 15. A bad text leaves -1, whose month comes out as 0, so
    // the range check below refuses it.
    out = {date / 10000, date / 100 % 100, date % 100};
    return out.month >= 1 && out.month <= int(MONTHS) && out.day >= 1 && out.day <= 31;
}

int malformed(const char* member) {
    return rule_refuse("%s in preConditions is invalid", member);
}

int read_custom(const cJSON* expr, PRE_COND_SET_S& out) {
    if (!read_time(expr, "start", out.start_minute)) return malformed("start");
    if (!read_time(expr, "end", out.end_minute, DAY_MINUTES)) return malformed("end");
    const cJSON* dates = rule_member(expr, "dateTriggers", cJSON_Array);
    const cJSON* date = nullptr;
    cJSON_ArrayForEach(date, dates) {
        PRE_COND_DATE_S& special = out.dates.emplace_back();
        if (!read_date(date, special.date)) return malformed("dateTriggers");
        // Only "1" allows the day; another value or none makes it a day on which the rule may not
        // run.
        special.trigger = json_string(date, "trigger") == "1";
    }
    return 0;
}

int read_time_check(const cJSON* expr, PRE_COND_SET_S& out) {
    // `expr` is null when the precondition has no object of that name; cJSON then finds no member
    // and the parse ends here.
    if (!rule_member(expr, "timeInterval", cJSON_String)) return malformed("timeInterval");
    const std::string interval = json_string(expr, "timeInterval");
    if (interval != "allDay" && interval != "custom") {
        PR_ERR("Unknown Type. Don't Support : %s", uni_printable(interval).c_str());
        return OPRT_NOT_SUPPORTED;
    }
    if (!read_bits(expr, "loops", WEEKDAYS, out.loops)) return malformed("loops");
    // A scope of another length is passed over and leaves `months` as it was; twelve characters
    // have to be binary digits.
    if (json_string(expr, "monthScope").size() == MONTHS &&
        !read_bits(expr, "monthScope", MONTHS, out.months))
        return malformed("monthScope");

    if (interval == "custom") {
        out.timeIntv = TIME_INTV_CUSTOM;
        return read_custom(expr, out);
    }
    // An allDay precondition for every weekday and month forbids nothing, so it needs no check,
    // and pre_cond_set_judge passes it even without a set clock.
    out.check = out.loops != EVERY_WEEKDAY || out.months != EVERY_MONTH;
    return 0;
}

}  // namespace

int time_point_parse(const cJSON* expr, int idx, TIME_POINT_S& out) {
    if (!expr) return rule_refuse("expr is invalid. idx:%d", idx);
    const cJSON* point = expr->child;
    if (!cJSON_IsObject(point)) return rule_refuse("arr[0] is invalid. idx:%d", idx);
    if (!read_bits(point, "loops", WEEKDAYS, out.loops))
        return rule_refuse("loops is invalid. idx:%d", idx);
    // Without weekdays the point is a single date, so only then must "date" be there.
    if (out.loops == 0 && !read_date(point, out.date))
        return rule_refuse("date is invalid. idx:%d", idx);
    if (!read_time(point, "time", out.minute)) return rule_refuse("time is invalid. idx:%d", idx);
    PR_DEBUG("cond-idx:%d is <time> lp:%d %d:%d:%d:%d:%d", idx, out.loops, out.date.year,
             out.date.month, out.date.day, out.minute / 60, out.minute % 60);
    return 0;
}

int scene_linkage_time_cond_parse(const cJSON* rule, std::optional<TIME_COND_S>& out) {
    const cJSON* json = rule_member(rule, "timeCond", cJSON_Object);
    PR_DEBUG(json ? "timeCond is not empty" : "timeCond is empty.");
    if (!json) return 0;
    const auto loops = rule_number(json, "loops");
    if (!loops || *loops < 0) return rule_refuse("loops in timeCond is invalid.");

    TIME_COND_S& window = out.emplace();
    window.loops = uint8_t(*loops);
    if (window.loops != 0) {
        if (!read_time(json, "sTm", window.start_minute))
            return rule_refuse("sTm in timeCond is invalid");
        if (!read_time(json, "eTm", window.end_minute, DAY_MINUTES))
            return rule_refuse("eTm in timeCond is invalid");
        PR_DEBUG("timeCond loops:0x%x sTm<%02d:%02d> eTm <%02d:%02d>", window.loops,
                 window.start_minute / 60, window.start_minute % 60, window.end_minute / 60,
                 window.end_minute % 60);
        return 0;
    }
    // A missing bound becomes -1, so the checks below refuse it as they do a negative one.
    window.start_s = rule_number(json, "sTms").value_or(-1);
    window.end_s = rule_number(json, "eTms").value_or(-1);
    if (window.start_s < 0) return rule_refuse("sTms in timeCond is invalid");
    if (window.end_s < 0) return rule_refuse("eTms in timeCond is invalid");
    PR_DEBUG("timeCond loops=0 sTms:%lld eTms:%lld", (long long)window.start_s,
             (long long)window.end_s);
    return 0;
}

int pre_condition_parse(const cJSON* preconditions, std::optional<PRE_COND_SET_S>& out) {
    // Taken for missing, it would let the rule run at all the times that it forbids.
    if (!cJSON_IsArray(preconditions)) {
        PR_ERR("[%s] wrong, error !!!", "preConditions is an array");
        return OPRT_INVALID_PARM;
    }
    const cJSON* first = preconditions->child;
    // An empty array leaves `out` empty, which pre_cond_set_judge takes as allowed at any time.
    if (!first) return 0;
    if (json_string(first, "condType") != "timeCheck") {
        PR_ERR("condType error");
        return 0;
    }
    return read_time_check(rule_member(first, "expr", cJSON_Object), out.emplace());
}
