// The scenes in memory and on disk, and the list of those that are hidden.
//
// Two record sets go by the scene's id: "scene_sto" has the cloud's item as it came,
// "scene_data" what the panel adds. A write that fails is logged, and the memory stays right.
// The hide list is not stored.
//
// Read from any thread; results are copies. Whatever changes something runs inside a change
// of scene_jobs(), so to read, alter and put back is one step there.
#pragma once

#include <cjson/cJSON.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "panel_scenes/scene_rule.h"
#include "panel_services/home_jobs.h"

struct RORI_SCENE_NODE_S {
    RORI_SCENE_RULE_PTR rule;  // never null
    std::string icon_path;
    uint16_t frequency = 0;
    bool is_hide = false;

    const std::string& id() const { return rule->info.id; }
};

HomeJobs& scene_jobs();

// Loads the scenes. A damaged record is passed over.
int rori_iot_scene_data_init();

// How many scenes one sync, or one delivery of images, may write. 0: all of them.
int rori_iot_scene_set_storage_limit(uint32_t limit);
bool scene_store_allows(uint32_t written);

// --- reading

std::optional<RORI_SCENE_NODE_S> scene_store_find(std::string_view id);
std::vector<RORI_SCENE_NODE_S> scene_store_all();
RORI_SCENE_LIST scene_store_hidden();
bool scene_store_is_hidden(std::string_view id);  // by the hide list

// --- changing

// In the place of a node with its id, whose pauses go on. In memory only.
void scene_store_put(const RORI_SCENE_NODE_S& node);
void scene_store_erase(std::string_view id);  // with its records and its pauses
void rori_scene_storage_delete_all();         // everything

void scene_store_hide(const RORI_SCENE_INFO_S& info);
void scene_store_unhide(std::string_view id);
void scene_store_set_hidden(const RORI_SCENE_LIST& hidden);

// --- the records alone

int rori_scene_list_write(std::string_view id, const cJSON* item);
int rori_scene_data_write(const RORI_SCENE_NODE_S& node);
int rori_scene_data_read(std::string_view id, RORI_SCENE_NODE_S& node);  // all but its rule
int rori_scene_list_delete(std::string_view id);  // both: -17 when the store fails
int rori_scene_data_delete(std::string_view id);
