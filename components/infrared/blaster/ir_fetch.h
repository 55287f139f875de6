// A remote's keys out of the cloud, in the form in which its blaster takes them.
#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "infrared/blaster/ir_remotes.h"
#include "runtime/json_ptr.h"

struct IR_FETCHED_S {
    std::string head;
    std::vector<std::pair<std::string, std::string>> keys;  // the record's name, and its JSON
};

// Waits for the cloud, so on a thread of its own. Each request is tried three times, a second
// apart. None: it has failed, or `stop` was set.
std::optional<IR_FETCHED_S> ir_fetch(const IR_REMOTE_S& remote, const std::atomic<bool>& stop);

// Adds the numbers of "keyIds", or else the texts of "keys". False: neither is an array.
bool ir_key_list_read(const cJSON* object, IR_KEY_LIST_S& list);
