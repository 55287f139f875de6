// The remotes of the panel's blasters, and the thread that alone touches them.
//
//   WAITING -> DOWNLOADING -> DOWNLOADED -> SENDING -> ON_BLASTER
//      ^             `-> DOWNLOAD_FAILED        `-> SEND_FAILED, until it is added again
//      `-- from any of them, when its keys have changed
//
// All but `ir_service_post` and `ir_blaster_exists` is of "ir_remote_ctrl" alone.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/queue_timer.h"

// --- the thread

int ir_service_post(WORKQ_CB job);  // logs its failure

class IrTimer final : public QueueTimer {
public:
    explicit IrTimer(WORKQ_CB run);
};

// --- the list

enum IR_REMOTE_STATE_E : uint8_t {
    IR_WAITING = 1,
    IR_DOWNLOADING = 2,
    IR_DOWNLOADED = 3,
    IR_DOWNLOAD_FAILED = 4,
    IR_SENDING = 5,
    IR_ON_BLASTER = 6,
    IR_SEND_FAILED = 7,
};

enum IR_KEY_MODE_E : uint8_t {
    IR_KEYS_ALL = 0,
    IR_KEYS_COPY = 1,
    IR_KEYS_TO_LEARN = 2,  // the blaster gets a key without a code
};

struct IR_KEY_LIST_S {
    IR_KEY_MODE_E key_mode = IR_KEYS_ALL;
    bool by_name = false;
    std::vector<std::string> keys = {};  // names, or ids in digits
};

constexpr uint32_t IR_RCD_KIB = 80, IR_RCD_MAX_KIB = 1024;

struct IR_REMOTE_S {
    std::string dev_id;  // of its blaster
    std::string vir_id;
    std::string lang = {};
    std::string name = {};
    IR_REMOTE_STATE_E state = IR_WAITING;
    uint32_t rcd_len = IR_RCD_KIB;

    // Not stored.
    std::optional<IR_KEY_LIST_S> key_list = {};  // what the next download shall fetch; none: all
    bool has_few_keys = false;                   // its database has only listed ones
    uint64_t number = 0;                         // rises with each new record
    int64_t failed_ms = 0;                       // of its last download

    bool wants_few_keys() const { return key_list && key_list->key_mode != IR_KEYS_ALL; }
    bool has_database() const {
        return state == IR_DOWNLOADED || state == IR_SENDING || state == IR_SEND_FAILED;
    }
};

std::list<IR_REMOTE_S>& ir_remotes();
IR_REMOTE_S* ir_remote_find(std::string_view dev_id, std::string_view vir_id);
IR_REMOTE_S& ir_remote_add(IR_REMOTE_S remote);

void ir_remotes_load();  // passes over what is damaged
// One that waits for listed keys is stored as waiting for all.
void ir_remotes_save();

// Tells the cloud: with their states, or that they are gone.
constexpr int IR_OPERATE_ADD = 1, IR_OPERATE_DELETE = 2;
void ir_remotes_reply(int operate, const std::string& dev_id, std::span<const IR_REMOTE_S> remotes);

bool ir_blaster_exists(std::string_view dev_id);  // bound to the panel, and a blaster
