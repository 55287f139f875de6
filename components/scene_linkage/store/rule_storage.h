// The rules on disk: for each linkage type a table of the record store, "linkage_0"
// and "linkage_1", with each rule's JSON under its id. That is the rule itself or an
// array that holds it.
//
// A change is on disk within a second, or after scene_linkage_storage_save. Call from
// any thread. One lock is held over the work in the record store, and over nothing
// else. -2: before the init, or no such linkage type; else the record store's result.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "scene_linkage/rule/rule.h"

constexpr int RULE_STORAGE_FAILED = -10113;

struct LINKAGE_STO_META_S {
    uint32_t cnt = 0;        // as the installer has said, with the changes since
    uint32_t real_cnt = 0;   // of the rules in the table
    uint32_t last_time = 0;  // of the installer's set
};

// Also clears away what earlier versions left in the key-value store, see old_formats.h.
int scene_linkage_storage_init();
// Before the init. 1: rules of earlier versions are taken over; 0: they are dropped.
int scene_linkage_storage_set_mode(int mode);

int scene_linkage_storage_get_meta(int linkage_type, LINKAGE_STO_META_S& meta);
// It reaches the table only with `flush`, here or in a save.
int scene_linkage_storage_set_meta(int linkage_type, const LINKAGE_STO_META_S& meta, bool flush);

// Not empty, not too long, and not "cnt" or "last_time", the keys of the metadata.
bool scene_linkage_storage_id_fits(std::string_view rule_id);

// `take` runs with no lock held, until it gives something else than 0. A record that
// can't be read comes with an empty text.
using LINKAGE_STO_READ_CB = std::function<int(const std::string& id, const std::string& json)>;
int scene_linkage_storage_read_all(int linkage_type, const LINKAGE_STO_READ_CB& take);

int scene_linkage_storage_write(int linkage_type, std::string_view rule_id, std::string_view json);
int scene_linkage_storage_remove(int linkage_type, std::string_view rule_id);  // 0 also for none
int scene_linkage_storage_remove_all(int linkage_type);  // works before the init too

// Returns when rules and metadata are on disk; else RULE_STORAGE_FAILED.
int scene_linkage_storage_save(int linkage_type);
