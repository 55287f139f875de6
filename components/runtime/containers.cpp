/*
 * Keeps containers behind plain handles: a map, a set and a list with a checked handle, a hash map
 * with several values to a key, a bounded queue and byte blocks with a count of holders. The easy
 * map and list free their values through the caller's free_cb, while the hash map never frees what
 * its pointers lead to. Only the queue locks and only the block's count is atomic; users of the
 * others must keep threads apart themselves. Results go to reference parameters, and the return
 * value tells success.
 */
#include "runtime/containers.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <list>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/workq.h"

constexpr uint16_t MAP_MAGIC = 4590, SET_MAGIC = 8857, LIST_MAGIC = 13432;
constexpr uint32_t BUCKETS_USUAL = 19, BUCKETS_MAX = 1021;

// The list owns the keys; the index holds views of them and iterators to the entries. List nodes
// stay where they are when others come and go, so both hold until their own entry is erased.
struct GW_EZ_MAP {
    struct ENTRY_S {
        std::string key;
        void* value;
    };

    uint16_t magic = MAP_MAGIC;
    std::function<void(void*)> free_cb;
    std::list<ENTRY_S> entries;  // newest first
    // The keys are those of the entries.
    std::unordered_map<std::string_view, std::list<ENTRY_S>::iterator> index;
};

struct GW_EZ_SET {
    uint16_t magic = SET_MAGIC;
    std::list<std::string> members;  // newest first
};

struct GW_EZ_LIST {
    uint16_t magic = LIST_MAGIC;
    GW_EZ_LIST_PARAM_S param;
    std::list<void*> values;
};

// A key is present only while it has at least one value; hashmap_get and hashmap_get_next rely on
// that when they take the last one. `count` is the number of values, not of keys.
struct HASHMAP_S {
    std::unordered_map<std::string, std::vector<void*>> values;  // of one key: newest last
    uint32_t count = 0;
};

// The two sizes never change after creation, so they may be read without the lock.
struct UNI_QUEUE_S {
    const uint32_t capacity, unit_size;
    std::mutex mtx;  // guards everything below
    std::deque<std::vector<uint8_t>> units{};
};

// `holders` is the number of del_rfc_data calls still due; the last one frees the block.
struct RFC_DATA_S {
    std::vector<uint8_t> data;
    std::atomic<uint32_t> holders;
};

namespace {

int bad_param() {
    PR_ERR("param is invalid ");
    return OPRT_INVALID_PARM;
}

// 0 when the handle is alive.
template <typename T>
int check(const T* handle, uint16_t magic, const char* complaint) {
    if (!handle) return bad_param();
    if (handle->magic == magic) return OPRT_OK;
    PR_ERR("%s", complaint);
    return OPRT_INVALID_PARM;
}
int check(const GW_EZ_MAP* map) {
    return check(map, MAP_MAGIC, "map_id is invalid ");
}
int check(const GW_EZ_SET* set) {
    return check(set, SET_MAGIC, "set is invalid ");
}
int check(const GW_EZ_LIST* list) {
    return check(list, LIST_MAGIC, "list_id is invalid ");
}

}  // namespace

// --- Easy map

int gw_ez_map_create(const GW_EZ_MAP_PARAM_S& param, GW_EZ_MAP*& out) {
    // Needed here because put, remove and destroy call it without a test.
    if (!param.free_cb) return bad_param();
    auto* map = new GW_EZ_MAP;
    map->free_cb = param.free_cb;
    // Only a starting size, as the index grows by itself: 0 asks for 19 buckets, 100 for 100, and
    // 5000 for 1021.
    map->index.rehash(param.bucket_num ? std::min(param.bucket_num, BUCKETS_MAX) : BUCKETS_USUAL);
    out = map;
    return OPRT_OK;
}

int gw_ez_map_get(const GW_EZ_MAP* map, std::string_view key, void*& value) {
    if (const int ret = check(map)) return ret;
    const auto it = map->index.find(key);
    if (it == map->index.end()) return OPRT_NOT_FOUND;
    value = it->second->value;
    return OPRT_OK;
}

// On success the map owns the value; on an error it stays with the caller.
int gw_ez_map_put(GW_EZ_MAP* map, std::string_view key, void* value) {
    if (const int ret = check(map)) return ret;
    if (!value) return bad_param();
    const auto it = map->index.find(key);
    if (it == map->index.end()) {
        map->entries.push_front({std::string(key), value});
        // The view must be of the stored key, not of the caller's text, which may be gone after
        // the call.
        map->index.emplace(map->entries.front().key, map->entries.begin());
        return OPRT_OK;
    }
    // The new value is in place before the old one is freed. Putting the same pointer again frees
    // nothing, or the map would keep a dead one.
    void* old = std::exchange(it->second->value, value);
    if (old != value) map->free_cb(old);
    return OPRT_OK;
}

int gw_ez_map_remove(GW_EZ_MAP* map, std::string_view key) {
    if (const int ret = check(map)) return ret;
    const auto it = map->index.find(key);
    if (it == map->index.end()) return OPRT_NOT_FOUND;
    // Kept apart because erasing the index element ends `it`. The index goes first, while the key
    // it views still exists, and free_cb comes last, when the map is whole again.
    const auto entry = it->second;
    void* value = entry->value;
    map->index.erase(it);
    map->entries.erase(entry);
    map->free_cb(value);
    return OPRT_OK;
}

int gw_ez_map_traversal_all(GW_EZ_MAP* map, const GW_MAP_TRAVERSAL_CB& cb) {
    if (const int ret = check(map)) return ret;
    if (!cb) return bad_param();
    for (auto it = map->entries.begin(); it != map->entries.end();) {
        // The iterator has already moved on, so the callback may remove this entry but not the one
        // after it. Entries put meanwhile go to the front and are not visited.
        const GW_EZ_MAP::ENTRY_S entry = *it++;  // a copy: the callback may remove it
        if (const int ret = cb(entry.key, entry.value)) return ret;
    }
    return OPRT_OK;
}

int gw_ez_map_get_num(const GW_EZ_MAP* map, uint32_t& num) {
    if (const int ret = check(map)) return ret;
    num = uint32_t(map->entries.size());
    return OPRT_OK;
}

int gw_ez_map_destroy(GW_EZ_MAP* map) {
    if (const int ret = check(map)) return ret;
    // Starts from the front each time, so free_cb may itself remove other entries.
    while (!map->entries.empty())
        (void)gw_ez_map_remove(map, std::string(map->entries.front().key));
    map->magic = 0;
    delete map;
    return OPRT_OK;
}

// --- Easy set

int gw_ez_set_create(GW_EZ_SET*& out) {
    out = new GW_EZ_SET;
    return OPRT_OK;
}

int gw_ez_set_find(const GW_EZ_SET* set, std::string_view text) {
    if (const int ret = check(set)) return ret;
    return std::ranges::find(set->members, text) == set->members.end() ? OPRT_NOT_FOUND : OPRT_OK;
}

// A text that is already there gives 0 and keeps its place.
int gw_ez_set_put(GW_EZ_SET* set, std::string_view text) {
    const int ret = gw_ez_set_find(set, text);
    if (ret != OPRT_NOT_FOUND) return ret;
    set->members.emplace_front(text);
    return OPRT_OK;
}

// Unlike in the map, removing what is not there is a success.
int gw_ez_set_remove(GW_EZ_SET* set, std::string_view text) {
    if (const int ret = check(set)) return ret;
    const auto it = std::ranges::find(set->members, text);
    if (it != set->members.end()) set->members.erase(it);
    return OPRT_OK;
}

int gw_ez_set_traversal_all(GW_EZ_SET* set, const GW_SET_TRAVERSAL_CB& cb) {
    if (const int ret = check(set)) return ret;
    if (!cb) return bad_param();
    for (auto it = set->members.begin(); it != set->members.end();) {
        const std::string text = *it++;  // a copy: the callback may remove it
        if (const int ret = cb(text)) return ret;
    }
    return OPRT_OK;
}

int gw_ez_set_copy(const GW_EZ_SET* from, GW_EZ_SET*& out) {
    if (const int ret = check(from)) return ret;
    auto* copy = new GW_EZ_SET;
    // Gives the order that putting the members one by one would: from c, b, a comes a, b, c.
    copy->members.assign(from->members.rbegin(), from->members.rend());
    out = copy;
    return OPRT_OK;
}

int gw_ez_set_merge(const GW_EZ_SET* from, GW_EZ_SET* into) {
    if (const int ret = check(from)) return ret;
    if (const int ret = check(into)) return ret;
    if (from == into) return OPRT_OK;
    for (const std::string& text : from->members) (void)gw_ez_set_put(into, text);
    return OPRT_OK;
}

int gw_ez_set_get_num(const GW_EZ_SET* set, uint32_t& num) {
    if (const int ret = check(set)) return ret;
    num = uint32_t(set->members.size());
    return OPRT_OK;
}

int gw_ez_set_get_first(const GW_EZ_SET* set, std::string& text) {
    if (const int ret = check(set)) return ret;
    if (set->members.empty()) return OPRT_NOT_FOUND;
    text = set->members.front();
    return OPRT_OK;
}

int gw_ez_set_destroy(GW_EZ_SET* set) {
    if (const int ret = check(set)) return ret;
    set->magic = 0;
    delete set;
    return OPRT_OK;
}

// Members must not contain the separator, or gw_ez_set_load will split them.
int gw_ez_set_save(const GW_EZ_SET* set, char separator, std::string& text) {
    if (const int ret = check(set)) return ret;
    std::string joined;
    for (const std::string& member : set->members) (joined += member) += separator;
    if (!joined.empty()) joined.pop_back();
    text = std::move(joined);
    return OPRT_OK;
}

int gw_ez_set_load(GW_EZ_SET* set, char separator, std::string_view text) {
    if (const int ret = check(set)) return ret;
    while (!text.empty()) {
        // Without a further separator the rest is the last member. With a comma, "ab,c" gives "ab"
        // and then "c"; "a,,b" has an empty member in the middle, but "a," has none at its end.
        const size_t end = std::min(text.find(separator), text.size());
        set->members.emplace_front(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return OPRT_OK;
}

// --- Easy list

int gw_ez_list_create(const GW_EZ_LIST_PARAM_S& param, GW_EZ_LIST*& out) {
    if (!param.free_cb) return bad_param();
    out = new GW_EZ_LIST{.param = param, .values = {}};
    return OPRT_OK;
}

int gw_ez_list_insert_begin(GW_EZ_LIST* list, void* value) {
    if (const int ret = check(list)) return ret;
    if (!value) return bad_param();
    list->values.push_front(value);
    return OPRT_OK;
}

int gw_ez_list_insert_end(GW_EZ_LIST* list, void* value) {
    if (const int ret = check(list)) return ret;
    if (!value) return bad_param();
    list->values.push_back(value);
    return OPRT_OK;
}

// Expects a list already in the order of comp_cb, the one call that needs this callback.
int gw_ez_list_insert_sort(GW_EZ_LIST* list, void* value) {
    if (const int ret = check(list)) return ret;
    if (!value) return bad_param();
    if (!list->param.comp_cb) {
        PR_ERR("list func_comp is invalid ");
        return OPRT_INVALID_PARM;
    }
    // The value goes before the first one it must precede, so with a strict comparison equals keep
    // their order of arrival: a new 3 in 1, 3, 5 lands just before the 5.
    const auto before = std::ranges::find_if(
        list->values, [&](const void* listed) { return list->param.comp_cb(value, listed); });
    list->values.insert(before, value);
    return OPRT_OK;
}

int gw_ez_list_pop_begin(GW_EZ_LIST* list, void*& value) {
    if (const int ret = gw_ez_list_read_begin(list, value)) return ret;
    list->values.pop_front();
    return OPRT_OK;
}

int gw_ez_list_read_begin(const GW_EZ_LIST* list, void*& value) {
    if (const int ret = check(list)) return ret;
    if (list->values.empty()) return OPRT_NOT_FOUND;
    value = list->values.front();
    return OPRT_OK;
}

// A removed value is not freed but passes to the caller, as with gw_ez_list_pop_begin.
int gw_ez_list_find(GW_EZ_LIST* list, const std::function<bool(void*)>& match, bool remove,
                    void*& value) {
    if (const int ret = check(list)) return ret;
    if (!match) return bad_param();
    const auto it = std::ranges::find_if(list->values, match);
    if (it == list->values.end()) return OPRT_NOT_FOUND;
    value = *it;
    if (remove) list->values.erase(it);
    return OPRT_OK;
}

int gw_ez_list_traversal_all(GW_EZ_LIST* list, const GW_LIST_TRAVERSAL_CB& cb) {
    if (const int ret = check(list)) return ret;
    if (!cb) return bad_param();
    for (auto it = list->values.begin(); it != list->values.end();) {
        bool del = false;
        const int ret = cb(*it, del);
        // Done before the result is looked at, so a callback can remove a value and stop in one
        // step. The value is not freed; the callback has to see to it.
        it = del ? list->values.erase(it) : std::next(it);
        if (ret) return ret;
    }
    return OPRT_OK;
}

int gw_ez_list_get_num(const GW_EZ_LIST* list, uint32_t& num) {
    num = 0;
    if (const int ret = check(list)) return ret;
    num = uint32_t(list->values.size());
    return OPRT_OK;
}

int gw_ez_list_clear(GW_EZ_LIST* list) {
    if (const int ret = check(list)) return ret;
    // The list is emptied first, so free_cb never finds a value in it that is already freed.
    for (void* value : std::exchange(list->values, {})) list->param.free_cb(value);
    return OPRT_OK;
}

int gw_ez_list_destroy(GW_EZ_LIST* list) {
    if (const int ret = gw_ez_list_clear(list)) return ret;
    list->magic = 0;
    delete list;
    return OPRT_OK;
}

// --- Hash map

HASHMAP_S* hashmap_new(uint32_t bucket_num) {
    if (bucket_num == 0) return nullptr;
    auto* map = new HASHMAP_S;
    map->values.rehash(bucket_num);
    return map;
}

// Earlier values of the key stay and are hidden from hashmap_get until this one is removed.
int hashmap_put(HASHMAP_S* map, std::string_view key, void* value) {
    map->values[std::string(key)].push_back(value);
    ++map->count;
    return OPRT_OK;
}

int hashmap_get(const HASHMAP_S* map, std::string_view key, void*& value) {
    const auto it = map->values.find(std::string(key));
    value = it == map->values.end() ? nullptr : it->second.back();
    return it == map->values.end() ? OPRT_INVALID_PARM : OPRT_OK;
}

// Walks the values of a key from newest to oldest. Start with a null slot: for values A, B, C the
// calls give C, B, A, then an error and null again. The slot points into the key's vector, so
// putting or removing values of that key during the walk makes it stale.
int hashmap_get_next(HASHMAP_S* map, std::string_view key, void**& slot) {
    const auto it = map->values.find(std::string(key));
    void** const before = slot;
    slot = nullptr;
    if (it == map->values.end() || before == it->second.data()) return OPRT_INVALID_PARM;
    slot = before ? before - 1 : &it->second.back();
    return OPRT_OK;
}

// A null value means the newest of the key; otherwise the newest equal one goes.
int hashmap_remove(HASHMAP_S* map, std::string_view key, const void* value) {
    const auto it = map->values.find(std::string(key));
    if (it == map->values.end()) return OPRT_INVALID_PARM;
    std::vector<void*>& values = it->second;
    const auto newest = value ? std::find(values.rbegin(), values.rend(), value) : values.rbegin();
    if (newest == values.rend()) return OPRT_INVALID_PARM;
    // A reverse iterator's base lies one past its element, hence the step: in A, B, A the newest A
    // is at index 2, and the base of the next one is index 2.
    values.erase(std::next(newest).base());
    if (values.empty()) map->values.erase(it);
    --map->count;
    return OPRT_OK;
}

void hashmap_free(HASHMAP_S* map) {
    delete map;
}

uint32_t hashmap_length(const HASHMAP_S* map) {
    return map ? map->count : 0;
}

// --- Bounded queue

int uni_queue_create(uint32_t capacity, uint32_t unit_size, UNI_QUEUE_S*& out) {
    if (capacity == 0 || unit_size == 0) return OPRT_INVALID_PARM;
    out = new UNI_QUEUE_S{.capacity = capacity, .unit_size = unit_size, .mtx = {}};
    return OPRT_OK;
}

// Copies unit_size bytes from `unit`. Position 0 is the back; 1 is the front, where pop takes
// from, so that unit comes out next. A full queue refuses the new unit and drops none.
int uni_queue_push(UNI_QUEUE_S* queue, const void* unit, int position) {
    if (!queue || !unit || position < 0 || position > 1) return OPRT_INVALID_PARM;
    const auto* bytes = static_cast<const uint8_t*>(unit);
    const std::lock_guard lock(queue->mtx);
    if (queue->units.size() >= queue->capacity) return OPRT_QUEUE_FULL;
    const auto at = position == 0 ? queue->units.end() : queue->units.begin();
    queue->units.emplace(at, bytes, bytes + queue->unit_size);
    return OPRT_OK;
}

// A null `unit` throws the front one away.
int uni_queue_pop(UNI_QUEUE_S* queue, void* unit) {
    if (!queue) return OPRT_INVALID_PARM;
    const std::lock_guard lock(queue->mtx);
    if (queue->units.empty()) return OPRT_NOT_FOUND;
    if (unit) std::memcpy(unit, queue->units.front().data(), queue->unit_size);
    queue->units.pop_front();
    return OPRT_OK;
}

// Visits from the front until `visit` returns false, which still counts as success. It gets the
// stored bytes and may change them, but must not call this queue: the lock is held and not
// recursive.
int uni_queue_traverse(UNI_QUEUE_S* queue, const std::function<bool(void*)>& visit) {
    if (!queue || !visit) return OPRT_INVALID_PARM;
    const std::lock_guard lock(queue->mtx);
    (void)std::ranges::all_of(queue->units, [&](auto& unit) { return visit(unit.data()); });
    return OPRT_OK;
}

int uni_queue_clear(UNI_QUEUE_S* queue) {
    if (!queue) return OPRT_INVALID_PARM;
    const std::lock_guard lock(queue->mtx);
    queue->units.clear();
    return OPRT_OK;
}

uint32_t uni_queue_used_num(UNI_QUEUE_S* queue) {
    if (!queue) return 0;
    const std::lock_guard lock(queue->mtx);
    return uint32_t(queue->units.size());
}

// No other thread may still be using the queue, as its mutex goes with it.
int uni_queue_release(UNI_QUEUE_S* queue) {
    if (!queue) return OPRT_INVALID_PARM;
    delete queue;
    return OPRT_OK;
}

// --- Shared data

RFC_DATA_S* cr_rfc_data(std::vector<uint8_t> data, uint32_t holders) {
    // Empty data gives null, which the two counting calls accept but rfc_data does not.
    return data.empty() ? nullptr : new RFC_DATA_S{std::move(data), {holders}};
}

// Call only while holding the block, or the last holder may free it first.
void inc_rfc_data(RFC_DATA_S* block) {
    if (block) ++block->holders;
}

void del_rfc_data(RFC_DATA_S* block) {
    // The decrement and its result are one atomic step, so just one thread sees 0 and deletes.
    if (block && --block->holders == 0) delete block;
}

std::span<uint8_t> rfc_data(RFC_DATA_S* block) {
    return block->data;
}
