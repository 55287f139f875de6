// The monitor's own thread makes its first pass after 5 s, and these tests are
// over by then.
#include "svc_devos/rori_devos_health.h"

#include <gtest/gtest.h>

#include <future>

#include "runtime/event_bus.h"
#include "runtime/types.h"
#include "runtime/workq.h"

namespace {

constexpr uint32_t DETECT_S = 600;

void drain() {
    std::promise<void> done;
    ASSERT_EQ(tal_workq_schedule(WORKQ_SYSTEM, [&] { done.set_value(); }), 0);
    done.get_future().wait();
}

void pass(int times) {
    for (int i = 0; i < times; ++i) health_pass();
    drain();
}

TEST(Health, AlarmsAfterEnoughProblemsInARow) {
    EXPECT_EQ(rori_devos_health_add_node(1, 5, {}, {}), OPRT_INVALID_PARM);  // not started
    ASSERT_EQ(rori_devos_health_init(60, DETECT_S), 0);
    EXPECT_EQ(rori_devos_health_init(60, DETECT_S), 0);

    bool is_bad = true;
    int alarms = 0;
    int checks = 0;
    int added = 0;
    EXPECT_EQ(rori_devos_health_add_node(
                  3, 10,
                  [&] {
                      checks++;
                      return is_bad;
                  },
                  [&] {
                      alarms++;
                      added = rori_devos_health_add_node(0, 0, {}, {});  // from inside an alarm
                  }),
              10);
    pass(5);
    EXPECT_EQ(checks, 2);  // every 10 s
    EXPECT_EQ(alarms, 0);
    pass(1);
    EXPECT_EQ(alarms, 1);
    EXPECT_EQ(added, 11);
    pass(4);
    is_bad = false;
    pass(2);
    is_bad = true;
    pass(4);
    EXPECT_EQ(alarms, 1);  // not in a row
    pass(2);
    EXPECT_EQ(alarms, 2);
}

TEST(Health, CountsReportedProblemsFromOneLookToTheNext) {
    ASSERT_EQ(rori_devos_health_init(60, DETECT_S), 0);
    int every_pass = 0;
    int alarms = 0;
    EXPECT_EQ(rori_devos_health_add_node(0, 0, {}, [&] { every_pass++; }), 10);
    EXPECT_EQ(rori_devos_health_add_node(2, 10, {}, [&] { alarms++; }), 11);
    uint32_t type = 11;
    ty_publish_event("health.alert", &type);
    pass(2);
    ty_publish_event("health.alert", &type);
    pass(2);
    EXPECT_EQ(alarms, 0);
    ty_publish_event("health.alert", &type);
    ty_publish_event("health.alert", &type);
    type = 1000;
    ty_publish_event("health.alert", &type);
    EXPECT_EQ(ty_publish_event("health.alert"), OPRT_INVALID_PARM);
    pass(2);
    EXPECT_EQ(alarms, 1);
    EXPECT_EQ(every_pass, 6);

    int last = 0;
    while ((last = rori_devos_health_add_node(0, DETECT_S, {}, {})) > 0) ASSERT_LT(last, 129);
    EXPECT_EQ(last, OPRT_INVALID_PARM);
}

TEST(Health, TellsOfAQueueThatStandsStill) {
    ASSERT_EQ(rori_devos_health_init(60, DETECT_S), 0);
    std::string notified;
    ty_subscribe_event("health.notify", "test", [&](void* name) {
        notified += static_cast<const char*>(name);
        return 0;
    });
    std::promise<void> entered;
    std::promise<void> open;
    ASSERT_EQ(tal_workq_schedule(WORKQ_HIGHPRI,
                                 [&] {
                                     entered.set_value();
                                     open.get_future().wait();
                                 }),
              0);
    entered.get_future().wait();
    for (int i = 0; i < 51; ++i) ASSERT_EQ(tal_workq_schedule(WORKQ_HIGHPRI, [] {}), 0);

    const int look = DETECT_S / 5;
    pass(look);
    EXPECT_EQ(notified, "");  // long, but perhaps it moves
    pass(look);
    EXPECT_EQ(notified, "msgq");
    open.set_value();
}

}  // namespace
