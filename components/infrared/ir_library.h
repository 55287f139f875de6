// The code libraries of the home's remotes: downloaded, stored, and all kept in memory.
//
// A download builds the new library, stores it and only then shows it, so a failure
// leaves the old one; it is tried again three times, some minutes apart. One goes when its device
// is no longer shown, and all at a reset.
//
// Call from any thread; only deleting waits, for the disk. What the mirror calls stands
// in svc_ctrl_center/needs.h. Results: -6 without such a library or key, or without its
// name in the current language; -2 for an empty argument.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "infrared/library_record.h"
#include "svc_ctrl_center/mirror/views.h"
#include "svc_ctrl_center/needs.h"

// -2: more than 160 characters; an empty path is none. 0 also the second time.
int rori_ir_center_service_init(std::string_view path);

// Moves the files of PATH/NAME into the store, each named by its device, and loads all.
// `ready` is told of these within the call, and later on "ir_lib_sevice_http".
using IR_LIBRARY_READY_CB = std::function<int(std::string_view dev_id)>;
int rori_ir_center_service_register(std::string_view name, IR_LIBRARY_READY_CB ready);

// Both "zh" at first. Another current one is told on the bus, without data.
constexpr char IR_EVT_LANGUAGE_CHANGE[] = "language_change_report";
int rori_ir_center_set_languages(std::span<const std::string> langs);  // of later downloads
int rori_ir_center_set_language(std::string_view lang);
std::string ir_library_language();

IR_LIBRARY_PTR ir_library_get(std::string_view dev_id);  // null: none

// --- copies of its parts

int rori_ir_center_get_lib_base(std::string_view dev_id, TY_IR_LIB_BASE_S& code_base);

struct TY_IR_KEY_INFO_S {
    std::string name;
    int keyId = 0;
    std::string display_name;
};
int rori_ir_center_get_lib_key_info(std::string_view dev_id,
                                    std::vector<TY_IR_KEY_INFO_S>& key_info);

struct TY_IR_CODE_DATA_S {
    TY_IR_LIB_KEY_S key;
    std::string display_name;
};
int rori_ir_center_get_key_code_data(std::string_view dev_id, std::string_view key,
                                     TY_IR_CODE_DATA_S& code_data);
int rori_ir_center_get_key_code(std::string_view dev_id, std::string_view key);  // 1: it has it

uint32_t rori_ir_center_get_key_toggle(std::string_view dev_id, std::string_view key);
int rori_ir_center_set_key_toggle(std::string_view dev_id, std::string_view key, uint32_t value);
