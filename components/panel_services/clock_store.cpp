/*
 * Holds the entries in a list behind one lock and mirrors each of them as a record whose key is
 * the timerId in decimal. At start the records fill the list; from then on a change goes to the
 * list first and to the disk after it, and readers get a sorted copy of the list. One table of
 * fields serves both reading and writing a record, so the two directions can't drift apart. The
 * lock isn't held over disk access, so the disk keeps the list's order of changes only while
 * callers make them one at a time.
 */
#include "panel_services/clock_store.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cinttypes>
#include <mutex>

#include "panel_svc/utf8_tail.h"
#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "runtime/number_text.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr char CLOCK_DATA_RCD_FILE[] = "voice_clock";
constexpr uint32_t CLOCK_RCD_MAX_LEN = 16384;
constexpr uint16_t THEME_LEN = 64;
constexpr uint16_t TIME_LEN = 8;  // of a date too

struct STATE_S {
    std::mutex mtx;                     // guards the list
    std::vector<TY_CLOCK_DATA_S> list;  // the newest first
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// "07:30" gives 7030.
uint64_t time_of_day(const TY_CLOCK_DATA_S& data) {
    uint64_t value = 0;
    const char* end = data.triggle_time.data() + data.triggle_time.size();
    // Each pass reads one run of digits or skips one other character. For "07:30" it reads 7,
    // skips the colon, then computes 7 * 1000 + 30. Text without digits gives 0 and sorts first.
    for (const char* at = data.triggle_time.data(); at != end;) {
        uint64_t number = 0;
        const char* next = std::from_chars(at, end, number).ptr;
        if (next != at) value = value * 1000 + number;
        at = std::max(next, at + 1);
    }
    return value;
}

// An entry in the types of its record.
struct RECORD_S {
    // Must stay the first member: the initialisers of the two below read it.
    TY_CLOCK_DATA_S data;
    int32_t loops = int32_t(data.loops);
    uint16_t type = data.type;

    // The pointers lead into this object, so it must outlive their use. The sizes are one above
    // those that clock_data_of cuts to.
    std::array<TY_DB_RW_S, 5> fields() {
        return {{{"loops", &loops},
                 {"type", &type},
                 {"theme", &data.theme, THEME_LEN + 1},
                 {"triggle_time", &data.triggle_time, TIME_LEN + 1},
                 {"date", &data.date, TIME_LEN + 1}}};
    }
};

// Removal and insertion share one lock, so no reader finds the entry missing or twice. The id
// alone decides what is replaced, and an updated entry moves to the front.
void remember(const TY_CLOCK_DATA_S& data) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    std::erase_if(st.list, [&](const auto& old) { return old.timerId == data.timerId; });
    st.list.insert(st.list.begin(), data);
}

int load(const std::string& key) {
    std::string text;
    if (const int ret = rcd_entry_kv_read(CLOCK_DATA_RCD_FILE, key, text)) return ret;
    // clock_store_put writes the text with a NUL at its end, which must not reach the parser.
    up_to_nul(text);
    RECORD_S record;
    if (const int ret = wd_utils_deserialize(text, record.fields())) return ret;
    // The id is stored in the key alone. The type is checked before the cast below, so that no
    // number without an enumerator gets into the list.
    const auto id = number_of_text<uint64_t>(key);
    if (!id || record.type > TY_CLOCK_TYPE_ALERT) return WD_BAD_MEMBER;

    PR_DEBUG("get timerid:%" PRIu64 ", clock data: %s", *id, uni_printable(text).c_str());
    record.data.timerId = *id;
    record.data.loops = uint32_t(record.loops);
    record.data.type = TY_CLOCK_TYPE_E(record.type);
    remember(record.data);
    return OPRT_OK;
}

int rori_iot_clock_rcd_storage_init() {
    return rcd_db_create_ext(CLOCK_DATA_RCD_FILE, CLOCK_RCD_MAX_LEN,
                             {.need_backup = true, .enable_encrypt = true});
}

}  // namespace

std::optional<uint64_t> clock_id_of(const cJSON* item) {
    if (cJSON_IsString(item)) return number_of_text<uint64_t>(item->valuestring);
    // 2^64 is the first double that no longer fits, and converting it would be undefined. The
    // negated form also turns away a NaN, for which both comparisons are false.
    if (!cJSON_IsNumber(item) || !(item->valuedouble >= 0 && item->valuedouble < 0x1p64)) return {};
    return uint64_t(item->valuedouble);
}

TY_CLOCK_DATA_S clock_data_of(const cJSON* item, uint64_t timerId, TY_CLOCK_TYPE_E type) {
    const auto cut = [item](const char* member, size_t size) {
        return rori_ctrl_utils_cut_utf8(json_string(item, member), size);
    };
    // Tells a missing theme from an empty one: the first gets the default, the second stays empty.
    const bool has_theme = cJSON_IsString(cJSON_GetObjectItem(item, "theme"));
    return {.timerId = timerId,
            .type = type,
            .triggle_time = cut("time", TIME_LEN),
            .date = cut("date", TIME_LEN),
            .loops = uint32_t(number_of_text<uint64_t>(json_string(item, "loops")).value_or(0)),
            .theme = has_theme ? cut("theme", THEME_LEN) : TY_CLOCK_THEME};
}

int rori_iot_rcd_data_init() {
    std::vector<std::string> keys;
    int ret = rori_iot_clock_rcd_storage_init();
    if (ret == OPRT_OK) ret = rcd_entry_keys_get(CLOCK_DATA_RCD_FILE, keys);
    if (ret != OPRT_OK) return ret;
    for (const std::string& key : keys)
        if (const int failure = load(key)) PR_ERR("__scene_st_2_json fail %d.", failure);
    PR_DEBUG("rori_iot_clock_init init ok");
    return OPRT_OK;
}

void rori_iot_clock_storage_delete_all() {
    PR_DEBUG("rori_iot_clock_storage_delete_all");
    std::unique_lock lock(state().mtx);
    state().list.clear();
    // The list is empty for readers before the slow part begins. The store is created again at
    // once, so that later entries have a place to go.
    lock.unlock();
    LOG_CALL(rcd_db_drop(CLOCK_DATA_RCD_FILE));
    LOG_CALL(rori_iot_clock_rcd_storage_init());
}

std::vector<TY_CLOCK_DATA_S> clock_store_sorted() {
    std::unique_lock lock(state().mtx);
    std::vector<TY_CLOCK_DATA_S> list = state().list;
    lock.unlock();
    // Sorts the copy, so readers don't hold up changes. Being stable, it leaves two entries for
    // "07:30" with the newer one first.
    std::ranges::stable_sort(list, {}, time_of_day);
    return list;
}

void clock_store_put(const TY_CLOCK_DATA_S& data) {
    PR_DEBUG("clock_add:%d, timerid:%" PRIu64 ".", data.type, data.timerId);
    remember(data);

    const std::string key = std::to_string(data.timerId);
    std::string text;
    int ret = wd_utils_serialize(RECORD_S{data}.fields(), text);
    if (ret == OPRT_OK) ret = rcd_entry_kv_write(CLOCK_DATA_RCD_FILE, key, with_nul(text));
    // The entry stays in the list even when it couldn't be written.
    if (ret != OPRT_OK) PR_ERR("rcd_entry_kv_write %s error: %d", key.c_str(), ret);
}

void clock_store_erase(uint64_t timerId, TY_CLOCK_TYPE_E type) {
    std::unique_lock lock(state().mtx);
    // The key on disk carries no type. Unless both id and type match an entry here, the record
    // stays, so deleting an alert can't take away a clock with the same id.
    const size_t erased = std::erase_if(state().list, [&](const TY_CLOCK_DATA_S& data) {
        return data.timerId == timerId && data.type == type;
    });
    lock.unlock();
    if (erased != 0) LOG_CALL(rcd_entry_kv_delete(CLOCK_DATA_RCD_FILE, std::to_string(timerId)));
}
