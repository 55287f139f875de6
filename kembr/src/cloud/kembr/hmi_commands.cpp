// Kembr's operations from the screen to the home.
#include <algorithm>

#include "kembr/src/cloud/kembr/hmi_output.h"
#include "kembr/src/cloud/kembr/kembr.h"
#include "panel_scenes/scene_trigger.h"
#include "ravlo_cxx/console.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_report.h"
#include "svc_devos/rori_devos_reset.h"

namespace app {
namespace {

constexpr std::string_view ANY_ATTR = {};

struct COMMAND_S {
    HmiType type;
    std::string_view attr;
    TY_CTRL_PROP_TP dp_type;
    std::string_view code;  // the entry's first one that begins so, or this one itself
};

constexpr COMMAND_S COMMANDS[] = {
    {HMI_AIR_CONDITIONER, "com_onoff", PROP_BOOL, "switch"},
    {HMI_AIR_CONDITIONER, "com_set_temp", PROP_VALUE, "temp_set"},
    {HMI_FLOOR_HEATING, "com_onoff", PROP_BOOL, "switch"},
    {HMI_FLOOR_HEATING, "com_set_temp", PROP_VALUE, "temp_set"},
    {HMI_FRESH_AIR, "com_onoff", PROP_BOOL, "switch"},
    {HMI_FRESH_AIR, "com_set_temp", PROP_VALUE, "temp_set"},
    {HMI_SWITCH, ANY_ATTR, PROP_BOOL, "switch"},
    {HMI_DIMMER, "com_onoff", PROP_BOOL, "switch_led"},
    {HMI_DIMMER, "com_level", PROP_VALUE, "bright_value"},
    {HMI_LIGHT, "com_onoff", PROP_BOOL, "switch_led"},
    {HMI_LIGHT, "com_level", PROP_VALUE, RORI_HOME_CTRL_LIGHT_BRIGHT},
    {HMI_LIGHT, "com_color_temp", PROP_VALUE, RORI_HOME_CTRL_LIGHT_TEMP},
    {HMI_SOCKET, ANY_ATTR, PROP_BOOL, RORI_HOME_CTRL_SOCKET_SWITCH},
    {HMI_CURTAIN, ANY_ATTR, PROP_VALUE, "percent_control"},
};

const COMMAND_S* find_command(HmiType type, std::string_view attr) {
    for (const COMMAND_S& row : COMMANDS)
        if (row.type == type && (row.attr == ANY_ATTR || row.attr == attr)) return &row;
    return nullptr;
}

std::string code_for(const HmiDevice& entry, const COMMAND_S& row) {
    if (const HmiZone* zone = hmi_zone_of(entry); zone && row.dp_type == PROP_BOOL)
        return zone->power_code;
    if (row.attr == "com_level" && (entry.slots & PID_DIMMER_ONE_ID))
        return RORI_HOME_CTRL_LIGHT_BRIGHT;
    for (const std::string_view code : entry.dp_codes)
        if (code.starts_with(row.code)) return std::string(code);
    return std::string(row.code);
}

int32_t number_for(const HmiDevice& entry, const COMMAND_S& row, int32_t value) {
    const HmiDevState& state = entry.state;
    if (row.dp_type == PROP_BOOL) return value != 0;
    if (!state.is_scaled() || (entry.slots & PID_DIMMER_ONE_ID)) return value;
    const int64_t span = int64_t{state.bright_max} - state.bright_min;
    return int32_t(span * std::clamp(value, 0, 100) / 100 + state.bright_min);
}

int set_attr(const HmiLists& lists, const std::string& id, std::string_view attr, int32_t value) {
    const HmiDevice* entry = lists.get_devs_by_devID(id);
    if (!entry) return OPRT_NOT_FOUND;
    const COMMAND_S* row = find_command(entry->type, attr);
    if (!row) return OPRT_INVALID_PARM;
    const std::string code = code_for(*entry, *row);
    const int32_t number = number_for(*entry, *row, value);
    KIT_LINE("hmi2master [%s] [%s] [%d]", uni_printable(id).c_str(), code.c_str(), number);

    const RORI_HOME_CTRL_DEV_DES_S handle = lists.get_fd_by_id(entry->dev_id);
    if (!handle) {
        KIT_FAIL("no dev fd");
        return OPRT_NOT_FOUND;
    }
    return rori_home_ctrl_dev_set_dp_value(handle, code, row->dp_type, number);
}

}  // namespace

int Kembr::s4_set_subDev_dp_ui2ty(const std::string& id, const cJSON* item) {
    const cJSON* member = cJSON_IsObject(item) ? item->child : nullptr;
    if (!cJSON_IsNumber(member) && !cJSON_IsBool(member)) return OPRT_INVALID_PARM;
    const int32_t value = cJSON_IsBool(member) ? cJSON_IsTrue(member) : member->valueint;
    int ret = OPRT_OK;
    with_lists([&](HmiLists& lists) { ret = set_attr(lists, id, member->string, value); });
    return ret;
}

int Kembr::s4_sync_localDev_2ty(std::span<const OBJ_DP_S> dps) {
    const int ret = dev_report_dp_json_async({}, dps);
    if (ret != OPRT_OK) KIT_FAIL("dev_report_dp_1json_async err! op_ret=[%d]", ret);
    return ret;
}

int Kembr::qzo_triggle_scene_2ty(const std::string& scene_id) {
    RORI_SCENE_STATUS_E status = RORI_SCENE_CANNOT_RUN;
    const int ret = rori_scene_triggle(scene_id, status);
    if (status != RORI_SCENE_ALL_ONLINE) KIT_FAIL("err: sm device offline");
    return ret;
}

int Kembr::unregister_gw() {
    const int ret = gw_unregister({});
    if (ret != OPRT_OK) KIT_FAIL("gw_unregister error");
    return ret;
}

JSON_PTR Kembr::get_dev_list_json() {
    JSON_PTR array;
    with_lists([&](HmiLists& lists) { array = hmi_room_array(lists.rooms(), HmiUse::MESSAGE); });
    return array;
}

std::optional<HmiDevice> Kembr::find_dev_in_rooms(const std::string& id) {
    std::optional<HmiDevice> found;
    with_lists([&](HmiLists& lists) {
        if (const HmiDevice* entry = lists.get_devs_by_devID(id)) found = *entry;
    });
    return found;
}

std::optional<HmiDevice> Kembr::find_dev_by_brief(const RORI_DEV_BRIEF_INFO_S& brief) {
    const bool by_first =
        brief.category == "kg" || brief.category == "tgkg" || brief.category == "cl";
    std::optional<HmiDevice> found;
    with_lists([&](HmiLists& lists) {
        const HmiDevice* entry = by_first ? lists.getDevsByDevID_ForSingleDev(brief.dev_id)
                                          : lists.get_devs_by_devID(brief.dev_id);
        if (entry) found = *entry;
    });
    return found;
}

std::optional<HmiScene> Kembr::get_scene_by_sceneID(const std::string& scene_id) {
    std::optional<HmiScene> found;
    with_lists([&](HmiLists& lists) {
        const auto scene = std::ranges::find(lists.scenes(), scene_id, &HmiScene::first);
        if (scene != lists.scenes().end()) found = *scene;
    });
    if (found)
        KIT_LINE("find scene");
    else
        KIT_FAIL("sceneID not exist");
    return found;
}

int Kembr::curtain_percent_by_text(HmiType type, std::string_view text) {
    if (type != HMI_CURTAIN) return -1;
    return text == "open" ? 100 : text == "close" ? 0 : -1;
}

}  // namespace app
