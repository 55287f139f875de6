// How a test starts `master` and `kembr` when CI repeats it with the programs of the devices.
//
// With RORI_ARMHF_BUILD=build/armhf they are those of that folder, under qemu-arm and
// in real time. Otherwise they are this build's, on the fast clock.
#pragma once

#include <cstdlib>

#include "tests/home/test_home.h"
#include "tests/test_clock.h"

struct BOTH_PROGRAMS_S {
    WORDS master, kembr;
    int clock_rate;
};

inline BOTH_PROGRAMS_S both_programs() {
    const char* build = std::getenv("RORI_ARMHF_BUILD");
    if (!build) return {{program("fast_master")}, {program("fast_kembr")}, CLOCK_FAST};
    return {{"qemu-arm", std::string(build) + "/master/master"},
            {"qemu-arm", std::string(build) + "/kembr/kembr"},
            1};
}
