// One more machine on the home's bridge: a network namespace with one interface,
// its own /appconfigs, /customer and /rori, a /tmp that is empty at each start,
// and the program that runs there. Call from one thread at a time.
#pragma once

#include <string>

#include "tools/home/private_root.h"
#include "tools/home/program.h"
#include "tools/radio/stand_in_radio.h"

class Machine final {
public:
    explicit Machine(const MACHINE_S& with_place)
        : place(with_place), program(place.log, machine_command(place)) {}

    // Where one of its files, such as "/customer/nbx", is seen from outside.
    std::string path(const std::string& inside) const { return machine_root(place) + inside; }

    // Off: it is alone on its network, and can't tell; its link stays up.
    bool cable(bool on) {
        if (!plug_machine(place, on)) return false;
        has_cable_ = on;
        return true;
    }
    bool has_cable() const { return has_cable_; }

    const MACHINE_S place;
    StandInRadio radio;  // off, unless the home has started it
    Program program;
    std::string uuid;  // of a gateway

private:
    bool has_cable_ = true;
};
