// The homes that ./run offers, from their first start until they take commands.
#pragma once

#include <ostream>

#include "tools/home/home.h"

// Without `gateways` and `installer`: a gateway with a radio, and the wall panel.
struct HOME_START_S {
    int gateways = 0;        // so many without a radio, and a neighbour's
    bool installer = false;  // a site that has no cloud yet
    WORDS master, kembr;     // the commands that start the programs
};

// None, "--gateways COUNT" or "--installer"; false for any other words.
bool home_read_options(const WORDS& words, HOME_START_S& out);

// Opens the home, and starts and binds its programs. They start again when they end.
bool home_start(Home& home, const HOME_START_S& how, std::ostream& out);
