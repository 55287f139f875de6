/*
 * Puts one cloud object into the device's record in the mirror. All the checks that can refuse it
 * come before ctrl_dev_put, so a refused object changes nothing. The take functions then fill the
 * record inside the callback. Values and names of DPs, and the device's name, yield to what was
 * set after `asked_at`; the other members are taken from the object regardless.
 */
#include "svc_ctrl_center/cloud/device_object.h"

#include "runtime/json_find.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_value.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/mirror/schemas.h"

namespace {

constexpr int MODE_MQTT = 1;
// The modes are kept as bits of a 32-bit mask, and a shift by 32 or more would be undefined.
constexpr int MODE_COUNT = 32;

// A missing or empty member passes; only a text that is there must be a proper id.
bool fits(const cJSON* object, const char* member, size_t size_max) {
    const std::string text = json_string(object, member);
    return text.empty() || ctrl_is_id(text, size_max);
}

// Both ids, the name, the DP info and the communication object are required. The communication
// node, the node id and the local key may be absent but not malformed.
bool is_whole(const cJSON* object) {
    const cJSON* communication = json_find_object(object, "communication");
    return ctrl_is_id(json_string(object, "devId"), DEV_ID_LEN) &&
           ctrl_is_id(json_string(object, "productId"), TY_CTRL_PID_LEN) &&
           json_find_text(object, "name") && json_find_object(object, "dataPointInfo") &&
           communication && fits(communication, "communicationNode", DEV_ID_LEN) &&
           fits(json_find_object(object, "deviceTopo"), "nodeId", TY_CTRL_NODE_ID_LEN) &&
           fits(object, "localKey", TY_CTRL_KEY_LEN);
}

// A member that is missing or too long leaves the text as it is.
void take_text(const cJSON* object, const char* member, size_t size_max, std::string& text) {
    // An empty text fits, so it clears the old one, unlike a missing member.
    const char* given = json_find_text(object, member);
    if (given && fits(object, member, size_max)) text = given;
}

void take_communication(const cJSON* communication, RORI_DEV_DATA_S& dev) {
    dev.communicate = json_string(communication, "communicationNode");
    // Device "a" with node "gw1" is a sub-device; with node "a" or none it isn't. The record's own
    // id must be set before this.
    dev.is_sub = !dev.communicate.empty() && dev.communicate != dev.dev_if.id;
    // Starts from zero so that modes the cloud no longer lists go away. Types 1 and 3 give 2 + 8 =
    // 10.
    dev.comm_modes = 0;
    const cJSON* modes = json_find_array(communication, "communicationModes");
    const cJSON* mode = nullptr;
    cJSON_ArrayForEach(mode, modes) {
        const int type = ctrl_integer(cJSON_GetObjectItem(mode, "type")).value_or(-1);
        if (type >= 0 && type < MODE_COUNT) dev.comm_modes |= 1u << type;
        if (type == MODE_MQTT) take_text(mode, "pv", TY_CTRL_VERSION_LEN, dev.pv);
    }
}

void take_dps(const cJSON* info, uint64_t asked_at, RORI_DEV_DATA_S& dev) {
    const cJSON* values = json_find_object(info, "dps");
    const cJSON* names = json_find_object(info, "dpName");
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, values) {
        TY_CTRL_DEV_DP_S* dp = dev.find_dp(dp_id_parse(item->string));
        // With `asked_at` 5, a value set at 7 is newer than the answer and stays, while one set at
        // 5 is overwritten. DPs that the record lacks are skipped.
        if (!dp || dp->value_at > asked_at) continue;
        // A value that doesn't suit the DP's type leaves `valid` as it was.
        if (rori_ctrl_dp_value_set(dp->type, dp->value, item) == OPRT_OK) dp->valid = true;
    }
    cJSON_ArrayForEach(item, names) {
        TY_CTRL_DEV_DP_S* dp = dev.find_dp(dp_id_parse(item->string));
        if (dp && dp->name_at <= asked_at && cJSON_IsString(item))
            dp->name = ctrl_name(item->valuestring);
    }
}

void take_members(const cJSON* object, uint64_t asked_at, RORI_DEV_DATA_S& dev) {
    dev.type = TY_CTRL_DEV_TYPE_DEV;
    dev.icon_url = json_string(object, "iconUrl");
    dev.p2p_type = json_int(json_find_object(object, "skills"), "p2pType", dev.p2p_type);
    take_communication(json_find_object(object, "communication"), dev);
    take_text(json_find_object(object, "deviceTopo"), "nodeId", TY_CTRL_NODE_ID_LEN,
              dev.dev_if.node_id);
    take_text(object, "gatewayVerCAD", TY_CTRL_VERSION_LEN, dev.cad_ver);
    take_text(object, "mac", TY_CTRL_MAC_LEN, dev.mac);
    take_text(object, "localKey", TY_CTRL_KEY_LEN, dev.local_key);
    take_dps(json_find_object(object, "dataPointInfo"), asked_at, dev);
}

}  // namespace

int __parse_dev_unlock(const cJSON* object, uint64_t asked_at, int32_t seq,
                       CTRL_DEV_PARSED_S& parsed) {
    // Only the id is logged: the object has the device's key.
    const std::string id = json_string(object, "devId");
    if (!is_whole(object)) {
        PR_ERR("not find dev info: %s", uni_printable(id).c_str());
        return OPRT_COM_ERROR;
    }
    if (!json_find_object(json_find_object(object, "dataPointInfo"), "dps")) {
        PR_ERR("id %s not find dps", id.c_str());
        return OPRT_COM_ERROR;
    }
    const std::string pid = json_string(object, "productId");
    // A missing schema is only noted; the device is still put into the mirror.
    if (!rori_ctrl_get_schema_unlock(pid)) PR_NOTICE("no schema for pid: %s.", pid.c_str());
    if (cJSON_IsTrue(cJSON_GetObjectItem(object, "virtual")))
        PR_DEBUG("dev: %s is virtual", id.c_str());

    // Must run before ctrl_dev_put: afterwards the record exists, and a new device would look like
    // an updated one. The callback also reads the name and the flag from here.
    parsed = {id, ctrl_name(json_string(object, "name")), rori_ctrl_get_dev_unlock(id) != nullptr};
    ctrl_dev_put(id, pid, [&](RORI_DEV_DATA_S& dev) {
        // A known device keeps its place in the order.
        if (!parsed.is_updated) dev.info.seq = seq;
        // A name set after `asked_at` stays in the record and isn't reported as a rename, though
        // `parsed.name` still has the cloud's name.
        parsed.is_renamed = dev.name != parsed.name && dev.name_at <= asked_at;
        if (parsed.is_renamed) dev.name = parsed.name;
        take_members(object, asked_at, dev);
    });
    return OPRT_OK;
}
