/*
 * Exercises the runtime's containers: a keyed map, a string set, a list, a hash map that holds
 * several values per key, a ring of links, a bounded queue and a shared data block. Most values
 * are pointers into one static array, so a free callback can simply record which element it was
 * given, and the recorded order shows when a container lets go of a value. Containers are handed
 * out through a reference argument or a return value and are destroyed by the test that made them.
 * Calls answer 0 on success and a negative code otherwise, while a nonzero result of a traversal
 * callback is passed through.
 */
#include "runtime/containers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "runtime/bytes.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using INTS = std::vector<int>;

// Each element equals its own index, so a number read back names the element, and comparing
// addresses tells whether the very same pointer came back.
int numbers[10] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
int number(const void* value) {
    return *static_cast<const int*>(value);
}

TEST(EasyMap, FreesEachValueOnce) {
    INTS freed;
    GW_EZ_MAP* map = nullptr;
    // A configuration without a free callback is refused with -2.
    EXPECT_EQ(gw_ez_map_create({}, map), -2);
    ASSERT_EQ(gw_ez_map_create({.free_cb = [&](void* v) { freed.push_back(number(v)); }}, map), 0);
    EXPECT_EQ(gw_ez_map_put(map, "a", &numbers[1]), 0);
    EXPECT_EQ(gw_ez_map_put(map, "a", &numbers[1]), 0);  // the same stays alive
    EXPECT_THAT(freed, IsEmpty());
    // A different pointer under an existing key frees the old value at once, here 1.
    EXPECT_EQ(gw_ez_map_put(map, "a", &numbers[2]), 0);
    EXPECT_THAT(freed, ElementsAre(1));

    void* value = nullptr;
    uint32_t num = 0;
    EXPECT_EQ(gw_ez_map_get(map, "a", value), 0);
    EXPECT_EQ(value, &numbers[2]);
    EXPECT_EQ(gw_ez_map_get(map, "b", value), -6);
    EXPECT_EQ(gw_ez_map_get_num(map, num), 0);
    EXPECT_EQ(num, 1u);
    // Null is refused as a value with -2, which is a different answer from the -6 of an absent
    // key.
    EXPECT_EQ(gw_ez_map_put(map, "b", nullptr), -2);
    EXPECT_EQ(gw_ez_map_put(map, "b", &numbers[3]), 0);
    EXPECT_EQ(gw_ez_map_remove(map, "a"), 0);
    EXPECT_EQ(gw_ez_map_remove(map, "a"), -6);
    EXPECT_EQ(gw_ez_map_destroy(map), 0);
    // The 1 was freed by replacement, the 2 by removal and the 3 by destruction. The second
    // removal of "a" found nothing and freed nothing.
    EXPECT_THAT(freed, ElementsAre(1, 2, 3));
    EXPECT_EQ(gw_ez_map_get(nullptr, "a", value), -2);
}

TEST(EasyMap, WalksNewestFirstWhileEntriesGo) {
    GW_EZ_MAP* map = nullptr;
    ASSERT_EQ(gw_ez_map_create({.free_cb = [](void*) {}, .bucket_num = 5000}, map), 0);
    // The 200 character key must come back whole in the traversal, so keys are not cut to a fixed
    // size.
    const std::string names[] = {"a", std::string(200, 'b'), "c"};
    for (int i = 0; i < 3; ++i) gw_ez_map_put(map, names[i], &numbers[i]);

    std::vector<std::string> seen;
    // The callback removes the very entry it is called for, so the walk must not depend on that
    // entry afterwards. On the second call it returns 7, which ends the walk and becomes its
    // result; "a" is not visited and remains as the single entry.
    EXPECT_EQ(gw_ez_map_traversal_all(map,
                                      [&](const std::string& key, void*) {
                                          seen.push_back(key);
                                          EXPECT_EQ(gw_ez_map_remove(map, key), 0);
                                          return seen.size() == 2 ? 7 : 0;
                                      }),
              7);
    EXPECT_THAT(seen, ElementsAre("c", names[1]));
    uint32_t num = 0;
    gw_ez_map_get_num(map, num);
    EXPECT_EQ(num, 1u);
    gw_ez_map_destroy(map);
}

std::string saved(const GW_EZ_SET* set) {
    // The "?" makes sure that an empty result was really written by the save and is not just the
    // initial text.
    std::string text = "?";
    EXPECT_EQ(gw_ez_set_save(set, ',', text), 0);
    return text;
}

TEST(EasySet, IsStoredNewestFirst) {
    GW_EZ_SET *set = nullptr, *loaded = nullptr;
    ASSERT_EQ(gw_ez_set_create(set), 0);
    EXPECT_EQ(saved(set), "");
    std::string first;
    EXPECT_EQ(gw_ez_set_get_first(set, first), -6);
    // Putting "b" a second time succeeds but neither adds it again nor moves it to the front.
    for (const char* text : {"a", "b", "c", "b"}) EXPECT_EQ(gw_ez_set_put(set, text), 0);
    EXPECT_EQ(saved(set), "c,b,a");
    EXPECT_EQ(gw_ez_set_get_first(set, first), 0);
    EXPECT_EQ(first, "c");

    ASSERT_EQ(gw_ez_set_create(loaded), 0);
    // Loading puts the pieces in reading order, and each new one goes to the front. "c,b,a"
    // therefore becomes a,b,c: one round of save and load reverses the order.
    EXPECT_EQ(gw_ez_set_load(loaded, ',', saved(set)), 0);
    // An empty text adds nothing, not even an empty member.
    EXPECT_EQ(gw_ez_set_load(loaded, ',', ""), 0);
    EXPECT_EQ(saved(loaded), "a,b,c");

    // An empty piece before a separator becomes a member, but nothing is added after a final
    // separator. So "a,,b" gives a, an empty text and b, whereas "a," gives just a. The single
    // empty member of "," is saved as "", the same text as that of an empty set.
    const std::pair<const char*, const char*> texts[] = {
        {"a,,b", "b,,a"}, {",a", "a,"}, {"a,", "a"}, {",", ""}};
    for (const auto& [text, back] : texts) {
        GW_EZ_SET* other = nullptr;
        gw_ez_set_create(other);
        EXPECT_EQ(gw_ez_set_load(other, ',', text), 0);
        EXPECT_EQ(saved(other), back) << text;
        gw_ez_set_destroy(other);
    }
    gw_ez_set_destroy(set);
    gw_ez_set_destroy(loaded);
}

TEST(EasySet, CopiesMergesAndRemoves) {
    GW_EZ_SET *set = nullptr, *copy = nullptr;
    gw_ez_set_create(set);
    gw_ez_set_load(set, ' ', "a b c");
    // The set holds c,b,a and is copied from its front, with each member put at the front of the
    // copy, so the copy is in the opposite order.
    ASSERT_EQ(gw_ez_set_copy(set, copy), 0);
    EXPECT_EQ(saved(copy), "a,b,c");
    gw_ez_set_load(set, ' ', "d e");
    // The source is now e,d,c,b,a. First e and then d go to the front of the copy, while c, b and
    // a are already there and keep their places.
    EXPECT_EQ(gw_ez_set_merge(set, copy), 0);
    EXPECT_EQ(saved(copy), "d,e,a,b,c");
    // Removing an absent member counts as success, unlike in the map, whereas looking for it gives
    // -6.
    EXPECT_EQ(gw_ez_set_remove(copy, "x"), 0);
    EXPECT_EQ(gw_ez_set_find(copy, "x"), -6);
    // Each visited member is removed from within the walk, and the 0 of each removal lets the walk
    // go on until the set is empty.
    EXPECT_EQ(gw_ez_set_traversal_all(
                  copy, [&](const std::string& text) { return gw_ez_set_remove(copy, text); }),
              0);
    uint32_t num = 1;
    EXPECT_EQ(gw_ez_set_get_num(copy, num), 0);
    EXPECT_EQ(num, 0u);
    gw_ez_set_destroy(set);
    gw_ez_set_destroy(copy);
}

// A list whose free callback records values and whose comparison looks at halves, so that 2 and 3
// are equal, as are 4 and 5. The destructor's body destroys the list before the members go, so
// `freed` still exists when the callback writes to it.
class EasyList : public testing::Test {
protected:
    INTS freed;
    GW_EZ_LIST* list = nullptr;
    EasyList() {
        gw_ez_list_create(
            {.free_cb = [this](void* v) { freed.push_back(number(v)); },
             .comp_cb = [](const void* a, const void* b) { return number(a) / 2 < number(b) / 2; }},
            list);
    }
    ~EasyList() override { gw_ez_list_destroy(list); }
    // Popping passes the value to the caller without calling the free callback. The loop ends with
    // the first nonzero result, which an empty list gives.
    INTS drain() {
        INTS all;
        for (void* v = nullptr; gw_ez_list_pop_begin(list, v) == 0;) all.push_back(number(v));
        return all;
    }
};

TEST_F(EasyList, QueuesAndSorts) {
    gw_ez_list_insert_end(list, &numbers[1]);
    gw_ez_list_insert_end(list, &numbers[2]);
    gw_ez_list_insert_begin(list, &numbers[0]);
    EXPECT_THAT(drain(), ElementsAre(0, 1, 2));
    // The halves are 2, 1, 4, 2 and 1, so 2 and 3 come first, then 5 and 4, then 9.
    for (const int i : {5, 2, 9, 4, 3}) EXPECT_EQ(gw_ez_list_insert_sort(list, &numbers[i]), 0);
    EXPECT_THAT(drain(), ElementsAre(2, 3, 5, 4, 9));  // equals in order of insertion
    EXPECT_THAT(freed, IsEmpty());

    GW_EZ_LIST* plain = nullptr;
    gw_ez_list_create({.free_cb = [](void*) {}, .comp_cb = {}}, plain);
    // Sorting needs the comparison callback; without one the insertion is refused with -2.
    EXPECT_EQ(gw_ez_list_insert_sort(plain, &numbers[1]), -2);
    gw_ez_list_destroy(plain);
    uint32_t num = 5;
    // The count is set to 0 even though the call fails, so a caller does not go on with an old
    // number.
    EXPECT_EQ(gw_ez_list_get_num(nullptr, num), -2);
    EXPECT_EQ(num, 0u);
}

TEST_F(EasyList, FindsDeletesAndClears) {
    for (int i = 0; i < 6; ++i) gw_ez_list_insert_end(list, &numbers[i]);
    void* value = nullptr;
    const auto above_two = [](void* v) { return number(v) > 2; };
    EXPECT_EQ(gw_ez_list_find(list, above_two, false, value), 0);
    // With true the found value is also taken out of the list, without being freed. The call
    // before passed false and left 3 in place, so it is found again here.
    EXPECT_EQ(gw_ez_list_find(list, above_two, true, value), 0);
    EXPECT_EQ(value, &numbers[3]);
    EXPECT_EQ(gw_ez_list_find(
                  list, [](void*) { return false; }, true, value),
              -6);
    // Setting `del` takes an entry out without calling the free callback. For 4 the callback asks
    // for deletion and also returns 9: the deletion is still done, then the walk stops.
    EXPECT_EQ(gw_ez_list_traversal_all(list,
                                       [](void* v, bool& del) {
                                           del = number(v) % 2 == 0;
                                           return number(v) == 4 ? 9 : 0;
                                       }),
              9);
    EXPECT_THAT(freed, IsEmpty());
    EXPECT_EQ(gw_ez_list_clear(list), 0);
    // 3 went with the second find and 0, 2 and 4 with the traversal, so clearing has 1 and 5 left
    // to free.
    EXPECT_THAT(freed, ElementsAre(1, 5));
    EXPECT_EQ(gw_ez_list_clear(list), 0);
    EXPECT_EQ(freed.size(), 2u);
}

TEST(HashMap, KeepsSeveralValuesOfAKey) {
    EXPECT_EQ(hashmap_new(0), nullptr);
    // The argument does not limit the number of entries, since four go in below, but 0 is refused.
    HASHMAP_S* map = hashmap_new(1);
    for (const int i : {1, 2, 3}) hashmap_put(map, "k", &numbers[i]);
    hashmap_put(map, "other", &numbers[9]);
    EXPECT_EQ(hashmap_length(map), 4u);

    const auto values = [&](std::string_view key) {
        INTS all;
        // A null slot starts the iteration, and each call moves it to the next entry of the key.
        // When no entry is left the call fails and sets the slot back to null.
        void** slot = nullptr;
        while (hashmap_get_next(map, key, slot) == 0) all.push_back(number(*slot));
        EXPECT_EQ(slot, nullptr);
        return all;
    };
    EXPECT_THAT(values("k"), ElementsAre(3, 2, 1));
    // Given a value, removal takes out that entry alone. Without one, as further below, it takes
    // the newest entry of the key: first 3, then 1.
    EXPECT_EQ(hashmap_remove(map, "k", &numbers[2]), 0);
    EXPECT_EQ(hashmap_remove(map, "k", &numbers[2]), -2);
    EXPECT_THAT(values("k"), ElementsAre(3, 1));
    EXPECT_EQ(hashmap_remove(map, "k"), 0);
    void* value = nullptr;
    EXPECT_EQ(hashmap_get(map, "k", value), 0);
    EXPECT_EQ(value, &numbers[1]);
    EXPECT_EQ(hashmap_remove(map, "k"), 0);
    EXPECT_EQ(hashmap_get(map, "k", value), -2);
    EXPECT_EQ(value, nullptr);
    EXPECT_EQ(hashmap_remove(map, "none"), -2);
    EXPECT_THAT(values("other"), ElementsAre(9));
    EXPECT_EQ(hashmap_length(map), 1u);
    hashmap_free(map);
}

TEST(Links, FormARing) {
    RORI_LIST_S head, a, b, c;
    EXPECT_TRUE(rori_list_empty(head));
    // Adding at the tail links a node just before the head and plain adding just after it, so the
    // ring becomes head, a, b, c and back to head.
    rori_list_add_tail(b, head);
    rori_list_add_tail(c, head);
    rori_list_add(a, head);
    EXPECT_EQ(head.next, &a);
    EXPECT_EQ(a.next, &b);
    EXPECT_EQ(c.next, &head);
    rori_list_del(b);
    EXPECT_EQ(a.next, &c);
    EXPECT_EQ(c.prev, &a);
}

TEST(BoundedQueue, RefusesWhatDoesNotFit) {
    UNI_QUEUE_S* queue = nullptr;
    EXPECT_EQ(uni_queue_create(0, 4, queue), -2);
    ASSERT_EQ(uni_queue_create(3, sizeof(int), queue), 0);
    EXPECT_EQ(uni_queue_push_tail(queue, &numbers[1]), 0);
    EXPECT_EQ(uni_queue_push_tail(queue, &numbers[2]), 0);
    EXPECT_EQ(uni_queue_push_head(queue, &numbers[3]), 0);
    // Three units fill the queue, and the fourth is refused with -24 instead of pushing out an old
    // one.
    EXPECT_EQ(uni_queue_push_tail(queue, &numbers[4]), -24);
    // The queue is still full, yet the answer is -2: the last argument is checked before the room.
    EXPECT_EQ(uni_queue_push(queue, &numbers[4], 2), -2);
    INTS seen;
    // A false result stops the walk after 3 and 1, which still counts as success.
    EXPECT_EQ(uni_queue_traverse(queue,
                                 [&](void* unit) {
                                     seen.push_back(number(unit));
                                     return seen.size() < 2;
                                 }),
              0);
    EXPECT_THAT(seen, ElementsAre(3, 1));
    int unit = 0;
    EXPECT_EQ(uni_queue_pop(queue, &unit), 0);
    EXPECT_EQ(unit, 3);
    // Without a place to copy to, the unit at the head is dropped. 3 and 1 are gone now, so 2 is
    // the one left.
    EXPECT_EQ(uni_queue_pop(queue, nullptr), 0);
    EXPECT_EQ(uni_queue_used_num(queue), 1u);
    EXPECT_EQ(uni_queue_clear(queue), 0);
    EXPECT_EQ(uni_queue_pop(queue, &unit), -6);
    EXPECT_EQ(uni_queue_release(queue), 0);
}

TEST(SharedData, LivesUntilTheLastHolderLetsGo) {
    EXPECT_EQ(cr_rfc_data({}, 1), nullptr);
    RFC_DATA_S* block = cr_rfc_data({'a', 'b'}, 1);
    // The creator holds the block once and this adds a second hold. The first release must
    // therefore leave the data readable, and the second one ends its life.
    inc_rfc_data(block);
    del_rfc_data(block);
    EXPECT_EQ(text_of(rfc_data(block)), "ab");  // the address sanitizer watches
    del_rfc_data(block);
    del_rfc_data(nullptr);
}

}  // namespace
