// All of one stand-in radio, shared by the files that make up StandInRadio.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "tools/radio/coprocessor.h"
#include "tools/radio/line.h"
#include "tools/radio/stand_in_radio.h"

// What lives from one start() to the next.
struct RADIO_RUN_S {
    RADIO_CHIP_S chip;
    RadioCoprocessor coprocessor{chip};
    RADIO_NOISE_S noise;
    bool frozen = false;
    RADIO_BYTES unread;
    std::vector<std::string> lines;  // to tell
    std::optional<int64_t> save_real_ms;
    std::function<std::string(std::string_view name)> called;  // see RADIO_OPTIONS_S
};

struct RADIO_WORLD_S {
    std::mutex
        mtx;  // guards everything below; the radio's thread reads and writes the line without
    std::condition_variable changed;
    std::unique_ptr<RADIO_RUN_S> run;
    bool running = false;
    std::string file;
    RADIO_OPTIONS_S options;
    RadioLine line;
    std::thread thread;
};

RADIO_NODE_S* radio_find_device(RADIO_RUN_S& run, std::string_view device);
void radio_choose_eui(RADIO_CHIP_S& chip);
int radio_apply_faults(RADIO_RUN_S& run, std::string_view json);
