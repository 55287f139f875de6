// What people have last wanted of the devices of a home at rest: it stays so.
#pragma once

#include "tests/home/bad_day/day.h"

class Wishes final {
public:
    explicit Wishes(DAY_S& day) : day_(day) {}

    void clear() { wanted_.clear(); }
    void note(const WISH_S& wish, bool is_done);  // one that is lost may still be done
    void expect_kept();

    void set_a_number();  // of a curtain or a thermostat
    void switch_by_hand_after_all();
    void go_through_a_door();
    void change_the_weather();

private:
    DAY_S& day_;
    std::map<std::pair<std::string, int>, std::string> wanted_;  // by device and DP
};
