// What the screen's process reads: two list files, the file with the code to bind the panel
// by, and messages on standard output.
//
// A message carries one item. Standard output is shared with the log, so the screen looks for
// "dbRam:" at a line's end and takes the JSON that follows.
#pragma once

#include <span>
#include <string>

#include "kembr/src/cloud/kembr/hmi_records.h"
#include "runtime/json_ptr.h"

namespace app {

constexpr char HMI_DEV_LIST_FILE[] = "/customer/dwellbox/kvr_dev_list";
constexpr char HMI_SCENE_LIST_FILE[] = "/customer/dwellbox/kvr_scene_list";
constexpr char HMI_QRCODE_FILE[] = "/tmp/qrcode";

constexpr char HMI_DEV_LIST[] = "cloud_rori_device_list";
constexpr char HMI_SCENE_LIST[] = "cloud_rori_scene_list";

// --- items

JSON_PTR hmi_item(const char* key, cJSON* value);  // takes the value over

enum class HmiUse { FILE, MESSAGE };  // in the file nothing is offline
JSON_PTR hmi_room_array(std::span<const HmiRoom> rooms, HmiUse use);
JSON_PTR hmi_dev_list_item(std::span<const HmiRoom> rooms, HmiUse use);
JSON_PTR hmi_scene_list_item(std::span<const HmiScene> scenes);

JSON_PTR hmi_name_item(const HmiDevice& entry);
JSON_PTR hmi_offline_item(std::span<const std::shared_ptr<HmiDevice>> entries);
JSON_PTR hmi_report_item(const HmiDevice& entry, HmiAttr attr);

// --- the ways out

std::string hmi_text(const cJSON* tree);  // one member a line

using KembrUiMessage = JSON_PTR;  // {"name", "seq", "appid", "items_dat": [item]}
KembrUiMessage hmi_envelope(JSON_PTR item, const char* name);
void hmi_print(KembrUiMessage envelope);  // in one write, under the name "wr"

// Replaces the file unless it holds that text; a reader never finds half of it. Makes no
// folder. A failure is logged.
int hmi_write_file(const char* path, const std::string& text);

}  // namespace app
