#include "ravlo_cxx/obj_registry.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

TEST(ObjRegistry, FindsObjectsAndKeepsTheirFlags) {
    int first = 0;
    int second = 0;
    EXPECT_EQ(obj_registry_get("a"), nullptr);
    EXPECT_EQ(obj_registry_set_flags("a", 1), 0);
    obj_registry_add(&first, "b");
    obj_registry_add(&second, "b");
    obj_registry_add(&first, "a");
    EXPECT_EQ(obj_registry_get("b"), &first);

    EXPECT_EQ(obj_registry_set_flags("b", 0x8000000000000003), 1);
    EXPECT_EQ(obj_registry_clear_flags("b", 2), 1);
    EXPECT_EQ(obj_registry_get_flags("b"), 0x8000000000000001);
    EXPECT_EQ(obj_registry_set_flags_of(&first, 6), 1);
    EXPECT_EQ(obj_registry_clear_flags_of(&first, 2), 1);
    EXPECT_EQ(obj_registry_get_flags("a"), 4u) << "the first entry in the order of names";
    EXPECT_EQ(obj_registry_set_flags_of(&second, 1), 0);
}

TEST(ObjRegistry, WaitsForAName) {
    static int object = 0;
    std::thread late([] {
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        obj_registry_add(&object, "late");
    });
    EXPECT_EQ(obj_registry_wait("late"), &object);
    late.join();
}
