// Sets a benchmark's home up by lines of the prompt.
#pragma once

#include <sstream>

#include "bench/round_trips.h"
#include "tests/home/test_home.h"

// A line that fails ends the program.
inline void type(Home& home, const std::string& line) {
    std::ostringstream out;
    if (command_run_line(home_commands(home), line, out, out) != 0)
        bench_fail((line + ": " + out.str()).c_str());
}
