/*
 * Checks how named events reach their subscribers: the order of the calls, the result of a
 * publication, what makes two subscriptions the same, and changes made while an event is being
 * published. Many callbacks append a character to the shared text `calls`, which then shows who
 * was called and when. Neither that text nor the subscriptions are reset between tests, so the
 * expected texts need a fresh process for each test.
 */
#include "runtime/event.h"

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <string>
#include <thread>

namespace {

std::string calls;

EVENT_SUBSCRIBE_CB note(char name, int ret = 0) {
    // Name and result are captured by value because the callback outlives this call.
    return [=](void*) {
        calls += name;
        return ret;
    };
}

TEST(EventBus, CallsInOrderAndReturnsTheLastFailure) {
    ty_subscribe_event("a.b", "A", note('A', 0));
    ty_subscribe_event("a.b", "O", note('O', 7), SUBSCRIBE_TYPE_ONETIME);
    ty_subscribe_event("a.b", "B", note('B', 0));
    // An emergency subscriber goes to the front although it subscribes last.
    ty_subscribe_event("a.b", "C", note('C', 5), SUBSCRIBE_TYPE_EMERGENCY);
    // The callbacks run as C, A, O, B and return 5, 0, 7, 0, so the last failure is 7. O was
    // subscribed for one time, which leaves 5 as the result of the next publication.
    EXPECT_EQ(ty_publish_event("a.b"), 7);
    EXPECT_EQ(ty_publish_event("a.b"), 5);
    EXPECT_EQ(calls, "CAOBCAB");
    ty_unsubscribe_event("a.b", "C");
    EXPECT_EQ(ty_publish_event("a.b"), 0);
    // An event without subscribers is no error.
    EXPECT_EQ(ty_publish_event("nobody"), 0);
}

int count_up(void* data) {
    ++*static_cast<int*>(data);
    return 0;
}
int count_down(void* data) {
    --*static_cast<int*>(data);
    return 0;
}

TEST(EventBus, DescriptionAndCallbackTellSubscriptionsApart) {
    ty_subscribe_event("a", "x", count_up);
    // This repeats event, description and callback of the line before and adds no second call. The
    // two lines after it differ in one of these and do count, so the sum is 1 + 1 - 1 = 1.
    ty_subscribe_event("a", "x", count_up);
    ty_subscribe_event("a", "y", count_up);
    ty_subscribe_event("a", "x", count_down);
    int count = 0;
    ty_publish_event("a", &count);
    EXPECT_EQ(count, 1);
    // Naming the callback removes that subscription alone. Both count_up subscriptions stay and
    // raise the count from 1 to 3.
    ty_unsubscribe_event("a", "x", count_down);
    ty_publish_event("a", &count);
    EXPECT_EQ(count, 3);
}

// Their signature only converts to a subscriber's, which hides which is which.
int add_one(const void*) {
    calls += '1';
    return 0;
}
int add_two(const void*) {
    calls += '2';
    return 0;
}

TEST(EventBus, ConvertedFunctionsAreNotTakenForEachOther) {
    ty_subscribe_event("a", "x", add_one);
    ty_subscribe_event("a", "x", add_two);
    ty_publish_event("a");
    EXPECT_EQ(calls, "12");
}

TEST(EventBus, CallbacksOfTypedEventsAreToldApartToo) {
    constexpr Event<int> number{"n"};
    // The comma operator makes the lambda return 0 after it has appended its character: for 3 that
    // is '3' here and 'd' in the next one.
    const auto one = [](const int& n) { return calls += '0' + n, 0; };
    const auto two = [](const int& n) { return calls += 'a' + n, 0; };
    // The unary plus turns each lambda into a plain function pointer, which can be compared. The
    // third entry repeats the first and adds no call.
    for (int (*const plain)(const int&) : {+one, +two, +one}) number.listen("x", plain);
    number.tell(3);
    EXPECT_EQ(calls, "3d");
    EXPECT_EQ(ty_publish_event("n"), OPRT_INVALID_PARM) << "somebody forgot the data";
    ty_unsubscribe_event("n", "x");
    EXPECT_EQ(number.listen("x", nullptr), OPRT_INVALID_PARM);
}

TEST(EventBus, RefusesBadNames) {
    const std::string name17(17, 'n'), desc33(33, 'd');
    // A name may have 16 characters and a description 32. If both are bad, the description is the
    // one reported.
    const struct {
        std::string name, desc;
        int ret;
    } cases[] = {
        {name17.substr(1), desc33.substr(1), 0},   {"", "d", OPRT_EVENT_INVALID_NAME},
        {name17, "d", OPRT_EVENT_INVALID_NAME},    {"n", "", OPRT_EVENT_INVALID_DESC},
        {name17, desc33, OPRT_EVENT_INVALID_DESC},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ty_subscribe_event(c.name, c.desc, note('x')), c.ret);
        EXPECT_EQ(ty_unsubscribe_event(c.name, c.desc), c.ret);
    }
    EXPECT_EQ(ty_publish_event(name17), OPRT_EVENT_INVALID_NAME);
    // With the higher limit the same 17 characters pass, and having no subscribers is a success.
    ty_event_set_name_max(32);
    EXPECT_EQ(ty_publish_event(name17), 0);
}

TEST(EventBus, CallbackMayChangeAndPublishItsOwnEvent) {
    ty_subscribe_event("e", "self", [](void*) {
        calls += 's';
        ty_unsubscribe_event("e", "self");
        ty_unsubscribe_event("e", "next");  // had not been called yet
        ty_subscribe_event("e", "new", note('n'));
        // By now "self" and "next" are gone, so the inner publication calls "once" and then "new".
        // The outer one must not call either of them again when it continues, which gives "son".
        return ty_publish_event("e");
    });
    ty_subscribe_event("e", "next", note('x'));
    ty_subscribe_event("e", "once", note('o'), SUBSCRIBE_TYPE_ONETIME);
    ty_publish_event("e");
    EXPECT_EQ(calls, "son");
}

// Whoever comes first creates the event; a subscription is never left behind.
TEST(EventBus, SubscriptionRacesWithTheFirstPublication) {
    constexpr int ROUNDS = 1000;
    std::atomic<int> reached{0};
    std::barrier start(2);
    const auto name = [](int i) { return "race" + std::to_string(i); };
    std::thread publisher([&] {
        for (int i = 0; i < ROUNDS; ++i) {
            // The barrier releases both threads together for each new name, so that either of them
            // may be the first to use it.
            start.arrive_and_wait();
            ty_publish_event(name(i));
        }
    });
    for (int i = 0; i < ROUNDS; ++i) {
        start.arrive_and_wait();
        ty_subscribe_event(name(i), "racer", [&](void* late) {
            // The racing publication passes no data and is not counted, as it may come before or
            // after the subscription. The final round passes the counter, and each of the 1000
            // subscriptions must add one.
            if (late) ++reached;
            return 0;
        });
    }
    publisher.join();
    for (int i = 0; i < ROUNDS; ++i) ty_publish_event(name(i), &reached);
    EXPECT_EQ(reached, ROUNDS);
}

}  // namespace
