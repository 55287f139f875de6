// Who builds the frames to a device and who reads those from it: a row for each category.
#pragma once

#include "rori_z3/decoders/decode.h"
#include "rori_z3/z3_cmd.h"

using Z3_DECODER = void (*)(const Z3_INPUT_S&);

struct Z3_DECODERS_S {  // by the kind of the frame
    Z3_DECODER attributes;
    Z3_DECODER commands = nullptr;
    Z3_DECODER raw = nullptr;
    const char* refusal = nullptr;  // of a command, when it has no decoder for them
    const char* log = nullptr;      // gets the kind of each frame
};

struct Z3_CATEGORY_S {
    uint8_t category;
    Z3_ENCODER encode;  // null: it takes no commands
    const Z3_DECODERS_S& decoders;
};

// Null: such a device is neither told nor heard.
const Z3_CATEGORY_S* rori_z3_ha_category(uint32_t uddd);
const Z3_CATEGORY_S* rori_z3_zll_category(uint32_t uddd);
