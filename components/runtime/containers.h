// Containers of caller values under names that many modules know.
//
// None of the first five locks: whoever owns one guards it. Their calls answer
// -2 for a null or foreign handle and -6 for something that isn't there.
// New code with a type of its own is better off with the standard containers.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// --- Easy map: text -> value, walked newest first. It owns its values.
struct GW_EZ_MAP;
using GW_MAP_TRAVERSAL_CB = std::function<int(const std::string& key, void* value)>;
struct GW_EZ_MAP_PARAM_S {
    std::function<void(void* value)> free_cb;  // required: called with each value let go
    uint32_t bucket_num = 0;                   // a hint; 0 for the usual 19, at most 1021
};
int gw_ez_map_create(const GW_EZ_MAP_PARAM_S& param, GW_EZ_MAP*& out);
int gw_ez_map_get(const GW_EZ_MAP* map, std::string_view key, void*& value);
int gw_ez_map_put(GW_EZ_MAP* map, std::string_view key, void* value);  // frees the old value
int gw_ez_map_remove(GW_EZ_MAP* map, std::string_view key);
// Stops at the first result that isn't 0 and returns it. The callback may
// remove the entry it is given, no other.
int gw_ez_map_traversal_all(GW_EZ_MAP* map, const GW_MAP_TRAVERSAL_CB& cb);
int gw_ez_map_get_num(const GW_EZ_MAP* map, uint32_t& num);
int gw_ez_map_destroy(GW_EZ_MAP* map);
inline int gw_ez_map_free(GW_EZ_MAP* map) {
    return gw_ez_map_destroy(map);
}

// --- Easy set: texts, walked newest first, stored as one separated text.
struct GW_EZ_SET;
using GW_SET_TRAVERSAL_CB = std::function<int(const std::string& text)>;
int gw_ez_set_create(GW_EZ_SET*& out);
int gw_ez_set_find(const GW_EZ_SET* set, std::string_view text);  // 0 when it is a member
int gw_ez_set_put(GW_EZ_SET* set, std::string_view text);
int gw_ez_set_remove(GW_EZ_SET* set, std::string_view text);  // 0 also when it is no member
int gw_ez_set_traversal_all(GW_EZ_SET* set, const GW_SET_TRAVERSAL_CB& cb);  // as for maps
int gw_ez_set_copy(const GW_EZ_SET* from, GW_EZ_SET*& out);                  // in reverse order
int gw_ez_set_merge(const GW_EZ_SET* from, GW_EZ_SET* into);
int gw_ez_set_get_num(const GW_EZ_SET* set, uint32_t& num);
int gw_ez_set_get_first(const GW_EZ_SET* set, std::string& text);  // the newest
int gw_ez_set_destroy(GW_EZ_SET* set);
// Newest first, so that saving and loading turns the order round each time.
int gw_ez_set_save(const GW_EZ_SET* set, char separator, std::string& text);
// Adds each part, also an empty one between two separators, without looking
// for equal members. An empty text adds nothing.
int gw_ez_set_load(GW_EZ_SET* set, char separator, std::string_view text);

// --- Easy list: queue, sorted list and searchable collection of values.
// Clearing and destroying free the values; taking them out doesn't.
struct GW_EZ_LIST;
struct GW_EZ_LIST_PARAM_S {
    std::function<void(void* value)> free_cb;  // required
    // Whether `value` belongs before `listed`; needed to insert sorted.
    std::function<bool(const void* value, const void* listed)> comp_cb;
};
// Sets `del` to take the value out of the list.
using GW_LIST_TRAVERSAL_CB = std::function<int(void* value, bool& del)>;
int gw_ez_list_create(const GW_EZ_LIST_PARAM_S& param, GW_EZ_LIST*& out);
int gw_ez_list_insert_begin(GW_EZ_LIST* list, void* value);
int gw_ez_list_insert_end(GW_EZ_LIST* list, void* value);
int gw_ez_list_insert_sort(GW_EZ_LIST* list, void* value);  // after its equals
int gw_ez_list_pop_begin(GW_EZ_LIST* list, void*& value);
int gw_ez_list_read_begin(const GW_EZ_LIST* list, void*& value);
int gw_ez_list_find(GW_EZ_LIST* list, const std::function<bool(void* value)>& match, bool remove,
                    void*& value);
int gw_ez_list_traversal_all(GW_EZ_LIST* list, const GW_LIST_TRAVERSAL_CB& cb);
int gw_ez_list_get_num(const GW_EZ_LIST* list, uint32_t& num);  // 0 for a foreign handle
int gw_ez_list_clear(GW_EZ_LIST* list);
int gw_ez_list_destroy(GW_EZ_LIST* list);
inline int gw_ez_list_free(GW_EZ_LIST* list) {
    return gw_ez_list_destroy(list);
}

// --- Hash map: text -> one or more values, the newest first. Values stay the
// caller's, also when the map is freed.
struct HASHMAP_S;
HASHMAP_S* hashmap_new(uint32_t bucket_num);  // null for 0
int hashmap_put(HASHMAP_S* map, std::string_view key, void* value);
int hashmap_get(const HASHMAP_S* map, std::string_view key, void*& value);  // -2, null: none
// Walks the values of one key: start with a null `slot`, read *slot, call
// again; -2 and a null `slot` after the last. Put nothing under that key meanwhile.
int hashmap_get_next(HASHMAP_S* map, std::string_view key, void**& slot);
// The newest value of the key, or the newest that equals `value`; -2: none.
int hashmap_remove(HASHMAP_S* map, std::string_view key, const void* value = nullptr);
void hashmap_free(HASHMAP_S* map);
uint32_t hashmap_length(const HASHMAP_S* map);

// --- Links that stand in the records they chain, closed to a ring.
struct RORI_LIST_S {
    RORI_LIST_S* next = this;
    RORI_LIST_S* prev = this;
};
inline bool rori_list_empty(const RORI_LIST_S& head) {
    return head.next == &head;
}
inline void rori_list_add(RORI_LIST_S& node, RORI_LIST_S& head) {
    node.next = head.next;
    node.prev = &head;
    head.next->prev = &node;
    head.next = &node;
}
inline void rori_list_add_tail(RORI_LIST_S& node, RORI_LIST_S& head) {
    rori_list_add(node, *head.prev);
}
inline void rori_list_del(RORI_LIST_S& node) {
    node.next->prev = node.prev;
    node.prev->next = node.next;
}

// --- Bounded queue of units of one size, copied in and out; any thread.
struct UNI_QUEUE_S;
int uni_queue_create(uint32_t capacity, uint32_t unit_size, UNI_QUEUE_S*& out);
int uni_queue_push(UNI_QUEUE_S* queue, const void* unit, int position);  // 0 tail, 1 head; -24 full
inline int uni_queue_push_tail(UNI_QUEUE_S* queue, const void* unit) {
    return uni_queue_push(queue, unit, 0);
}
inline int uni_queue_push_head(UNI_QUEUE_S* queue, const void* unit) {
    return uni_queue_push(queue, unit, 1);
}
int uni_queue_pop(UNI_QUEUE_S* queue, void* unit);  // `unit` may be null; -6 empty
// From the head on, with the queue locked, until `visit` answers false.
int uni_queue_traverse(UNI_QUEUE_S* queue, const std::function<bool(void* unit)>& visit);
int uni_queue_clear(UNI_QUEUE_S* queue);
uint32_t uni_queue_used_num(UNI_QUEUE_S* queue);
int uni_queue_release(UNI_QUEUE_S* queue);

// --- Data that several holders share; the last one to let go frees it.
struct RFC_DATA_S;
// Null for empty data. Move the vector in to save the copy.
RFC_DATA_S* cr_rfc_data(std::vector<uint8_t> data, uint32_t holders);
void inc_rfc_data(RFC_DATA_S* block);
void del_rfc_data(RFC_DATA_S* block);
std::span<uint8_t> rfc_data(RFC_DATA_S* block);
