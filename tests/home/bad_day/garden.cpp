#include "tests/home/bad_day/garden.h"

#include <gtest/gtest.h>

#include "tests/eventually.h"

bool add_garden(DAY_S& day) {
    return home_says(day.home, "rule add watering then " + day.valve + " 1 true wait 20 " +
                                   day.valve + " 1 false")
        .has_value();
}

void water_garden(DAY_S& day) {
    const auto is_open = [&] { return is_on_at_device(day.home.radio, day.valve); };
    ASSERT_TRUE(eventually([&] {
        day.journal.add("rule run watering");
        (void)day.home.cloud.run_rule("watering");
        return soon(is_open);
    })) << "the valve stays shut";
}

void expect_garden_to_be_watered(DAY_S& day) {
    ASSERT_NO_FATAL_FAILURE(water_garden(day));
    ASSERT_TRUE(eventually([&] { return !is_on_at_device(day.home.radio, day.valve); }))
        << "the valve stays open";
}

// A gateway that was restarted leaves the valve as it is, and somebody shuts it.
void expect_valve_to_be_shut(DAY_S& day, bool is_gateway_restarted) {
    const auto is_shut = [&] { return !is_on_at_device(day.home.radio, day.valve); };
    const std::string tell = R"({"device":")" + day.valve + R"(","tell":true})";
    ASSERT_TRUE(eventually([&] {
        if (is_shut()) return true;
        if (is_gateway_restarted) {
            day.journal.add("set " + day.valve + " 1 false");
            (void)day.home.cloud.set(day.valve, 1, "false");
        } else {
            day.journal.add("fault " + tell);
            (void)day.home.radio.fault(tell);
        }
        return soon(is_shut);
    })) << "the valve has missed its \"off\", and stays open";
}
