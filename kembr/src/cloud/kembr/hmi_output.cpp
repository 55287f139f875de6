/*
 * Builds the JSON trees that tell the screen about rooms, scenes and single entries, and sends
 * them out as a printed message or a file. An item is an object with one key; hmi_envelope wraps
 * it and hmi_print writes it to the console. Two tables decide the attributes: LISTED picks them
 * by entry type, and ATTRS gives their names and values.
 */
#include "kembr/src/cloud/kembr/hmi_output.h"

#include <unistd.h>

#include <fstream>
#include <sstream>

#include "ravlo_cxx/console.h"
#include "runtime/bytes.h"
#include "runtime/types.h"
#include "storage/store_file.h"

namespace app {
namespace {

constexpr char REPORT_KEY[] = "cloud_rori_device_active";

using enum HmiAttr;

// Places left out of attrs are zero, which is NONE, and add_attr finds no row for that. A switch
// thus holds {ONOFF, NONE, NONE} and gets com_onoff alone.
constexpr struct {
    HmiType type;
    HmiAttr attrs[3];
} LISTED[] = {
    {HMI_AIR_CONDITIONER, {ONOFF, SET_TEMP, MODE}},
    {HMI_FLOOR_HEATING, {ONOFF, SET_TEMP, MODE}},
    {HMI_FRESH_AIR, {ONOFF, WIND_SPEED, MODE}},
    {HMI_SWITCH, {ONOFF}},
    {HMI_DIMMER, {ONOFF, LEVEL}},
    {HMI_LIGHT, {ONOFF, LEVEL, COLOR_TEMP}},
    {HMI_SOCKET, {ONOFF}},
    {HMI_CURTAIN, {POS}},
};

using STATE = const HmiDevState&;
// The functions return a new node that has no owner until add_attr puts it into a tree.
constexpr struct {
    HmiAttr attr;
    const char* name;
    cJSON* (*value)(STATE state);
} ATTRS[] = {
    {ONOFF, "com_onoff", [](STATE s) { return cJSON_CreateBool(s.onoff); }},
    {SET_TEMP, "com_set_temp", [](STATE s) { return cJSON_CreateNumber(double(s.set_temp)); }},
    {MODE, "com_mode", [](STATE s) { return cJSON_CreateString(s.mode.c_str()); }},
    {WIND_SPEED, "com_wind_speed",
     [](STATE s) { return cJSON_CreateString(s.wind_speed.c_str()); }},
    {LEVEL, "com_level", [](STATE s) { return cJSON_CreateNumber(s.level); }},
    {COLOR_TEMP, "com_color_temp", [](STATE s) { return cJSON_CreateNumber(s.color_temp); }},
    {POS, "com_pos", [](STATE s) { return cJSON_CreateNumber(s.position); }},
};

void add_attr(cJSON* attrs, const HmiDevState& state, HmiAttr attr) {
    for (const auto& known : ATTRS)
        if (known.attr == attr) cJSON_AddItemToObject(attrs, known.name, known.value(state));
}

// The array owns the new object; the pointer is for filling it in and must not be freed.
cJSON* add_object(cJSON* array) {
    cJSON* object = cJSON_CreateObject();
    cJSON_AddItemToArray(array, object);
    return object;
}

cJSON* add_entry(cJSON* array, const HmiDevice& entry) {
    cJSON* object = add_object(array);
    cJSON_AddStringToObject(object, "id", entry.id.c_str());
    return object;
}

void add_listed(cJSON* devs, const HmiDevice& entry, HmiUse use) {
    cJSON* object = add_entry(devs, entry);
    cJSON_AddStringToObject(object, "nm", entry.name.c_str());
    cJSON_AddNumberToObject(object, "type", entry.type);
    cJSON* attrs = cJSON_AddObjectToObject(object, "attrs");
    for (const auto& listed : LISTED)
        if (listed.type == entry.type)
            for (const HmiAttr attr : listed.attrs) add_attr(attrs, entry.state, attr);
    cJSON_AddBoolToObject(object, "warning", entry.state.warning());
    // In the file this is false even for an offline entry, so a device that merely goes offline
    // leaves the file's tree unchanged.
    cJSON_AddBoolToObject(object, "offline", use == HmiUse::MESSAGE && entry.offline);
}

bool file_holds(const char* path, const std::string& text) {
    const std::ifstream file(path, std::ios::binary);
    std::ostringstream held;
    held << file.rdbuf();
    // A missing file reads as empty text. Without is_open, an empty text would count as already
    // written and the file would not be made.
    return file.is_open() && held.view() == text;
}

}  // namespace

JSON_PTR hmi_item(const char* key, cJSON* value) {
    JSON_PTR item(cJSON_CreateObject());
    cJSON_AddItemToObject(item.get(), key, value);
    return item;
}

JSON_PTR hmi_room_array(std::span<const HmiRoom> rooms, HmiUse use) {
    JSON_PTR array(cJSON_CreateArray());
    for (const HmiRoom& room : rooms) {
        cJSON* object = add_object(array.get());
        cJSON_AddNumberToObject(object, "room_id", room.room_id);
        cJSON_AddStringToObject(object, "room_nm", room.room_name.c_str());
        cJSON* devs = cJSON_AddArrayToObject(object, "devs");
        for (const auto& entry : room.devs) add_listed(devs, *entry, use);
    }
    return array;
}

JSON_PTR hmi_dev_list_item(std::span<const HmiRoom> rooms, HmiUse use) {
    return hmi_item(HMI_DEV_LIST, hmi_room_array(rooms, use).release());
}

JSON_PTR hmi_scene_list_item(std::span<const HmiScene> scenes) {
    // item->child is the first child, here the array just added. A scene becomes an object with
    // its id as the key: id "7" and name "Home" give {"7": "Home"}.
    JSON_PTR item = hmi_item(HMI_SCENE_LIST, cJSON_CreateArray());
    for (const auto& [id, name] : scenes)
        cJSON_AddStringToObject(add_object(item->child), id.c_str(), name.c_str());
    return item;
}

JSON_PTR hmi_name_item(const HmiDevice& entry) {
    JSON_PTR item = hmi_item(REPORT_KEY, cJSON_CreateArray());
    cJSON_AddStringToObject(add_entry(item->child, entry), "nm", entry.name.c_str());
    return item;
}

JSON_PTR hmi_offline_item(std::span<const std::shared_ptr<HmiDevice>> entries) {
    JSON_PTR item = hmi_item(REPORT_KEY, cJSON_CreateArray());
    for (const auto& entry : entries)
        cJSON_AddBoolToObject(add_entry(item->child, *entry), "offline", entry->offline);
    return item;
}

JSON_PTR hmi_report_item(const HmiDevice& entry, HmiAttr attr) {
    JSON_PTR item = hmi_item(REPORT_KEY, cJSON_CreateArray());
    cJSON* object = add_entry(item->child, entry);
    // For WARNING attrs stays empty, as ATTRS has no row for it; the flag goes beside attrs.
    add_attr(cJSON_AddObjectToObject(object, "attrs"), entry.state, attr);
    if (attr == WARNING) cJSON_AddBoolToObject(object, "warning", entry.state.warning());
    // The thermostat templates are the ones with DP ids; entries of the other templates go by DP
    // codes.
    const bool is_thermostat = !entry.dp_ids.empty();
    if (!is_thermostat) cJSON_AddNumberToObject(object, "type", entry.type);
    return item;
}

std::string hmi_text(const cJSON* tree) {
    // cJSON_Print allocates the text, so cJSON_free must release it. It gives null on failure, and
    // the result is then empty.
    const std::unique_ptr<char, decltype(&cJSON_free)> text(cJSON_Print(tree), cJSON_free);
    return text ? text.get() : "";
}

KembrUiMessage hmi_envelope(JSON_PTR item, const char* name) {
    JSON_PTR envelope(cJSON_CreateObject());
    cJSON_AddStringToObject(envelope.get(), "name", name);
    cJSON_AddNumberToObject(envelope.get(), "seq", 111);
    cJSON_AddStringToObject(envelope.get(), "appid", "xxx");
    cJSON_AddItemToArray(cJSON_AddArrayToObject(envelope.get(), "items_dat"), item.release());
    return envelope;
}

void hmi_print(KembrUiMessage envelope) {
    // on_message goes by the old name, so the choice of route must be made before this call.
    cJSON_ReplaceItemInObject(envelope.get(), "name", cJSON_CreateString("wr"));
    KIT_GOOD("dbRam:\n%s\n", hmi_text(envelope.get()).c_str());
}

int hmi_write_file(const char* path, const std::string& text) {
    if (file_holds(path, text)) return OPRT_OK;
    const int ret = replace_file(path, bytes_of(text), {0644, geteuid(), getegid()});
    if (ret != OPRT_OK) KIT_FAIL("open failed [%s] %d", path, ret);
    return ret;
}

}  // namespace app
