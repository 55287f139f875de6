#include "subdev/cloud/subdev_answer.h"

#include <charconv>

#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/subdev_sto.h"

namespace {

std::optional<int32_t> ability_of(const cJSON* entry) {
    const cJSON* item = cJSON_GetObjectItem(entry, "ability");
    return cJSON_IsNumber(item) ? std::optional(item->valueint) : std::nullopt;
}

std::optional<SUBDEV_BT_TYPE_E> sub_type_of(int32_t ability) {
    if (ability & 0x8000) return SUBDEV_BT_MESH;
    if (ability & 0x400) return SUBDEV_BT_BLE;
    if (ability & 0x200000) return SUBDEV_BT_BEACON;
    return std::nullopt;
}

void read_beacon_options(const cJSON* options, SUBDEV_BLE_EXT_S& ble) {
    if (!cJSON_IsObject(options)) PR_WARN("not find options");
    if (json_take_text(options, "kind", ble.kind)) PR_DEBUG("kind:%s", ble.kind.c_str());
    if (json_take_text(options, "flag", ble.flag)) PR_DEBUG("flag:%s", ble.flag.c_str());
    if (json_take_text(options, "pv", ble.pv)) PR_DEBUG("pv:%s", ble.pv.c_str());
}

}  // namespace

std::optional<uint32_t> subdev_answer_hex(const cJSON* entry, const char* member) {
    std::string text;
    if (!json_take_text(entry, member, text)) return std::nullopt;
    const size_t prefix = text.starts_with("0x") || text.starts_with("0X") ? 2 : 0;
    uint32_t number = 0;  // a text without digits counts as 0
    std::from_chars(text.data() + prefix, text.data() + text.size(), number, 16);
    return number;
}

void subdev_answer_read_device_key(const cJSON* entry, DEV_IF_S& dev) {
    std::string key;
    if (!json_take_text(entry, "deviceKey", key))
        json_take_text(entry, "localKey", dev.sm_dev_key);
    else if (dev.sm_dev_key.empty())
        dev.sm_dev_key = key;
}

void subdev_answer_read_ability(const cJSON* entry, DEV_IF_S& dev) {
    if (const auto ability = ability_of(entry)) {
        dev.abi = *ability;
        PR_DEBUG("ddi->abi:%d", dev.abi);
        if (const auto sub_tp = sub_type_of(*ability)) dev.sub_tp = *sub_tp;
    }
    if (const auto address = subdev_answer_hex(entry, "beaconNodeId")) {
        dev.bc_addr = uint16_t(*address);
        dev.sub_tp = SUBDEV_BT_BEACON_2;
    }
}

void subdev_answer_read_virtual_id(const cJSON* entry, DEV_IF_S& dev) {
    if (json_take_text(entry, "devId", dev.v_id))
        PR_DEBUG("virt_id:%s", dev.v_id.c_str());
    else
        PR_DEBUG("devId not exist.");
}

void subdev_answer_read_product(const cJSON* entry, DEV_IF_S& dev) {
    json_take_text(entry, "schemaId", dev.s_id);
    json_take_text(entry, "pid", dev.pk);
    subdev_answer_read_virtual_id(entry, dev);
    PR_DEBUG("schema_id: %s.", uni_printable(dev.s_id).c_str());
    PR_DEBUG("nodeId: %s.", uni_printable(json_string(entry, "nodeId")).c_str());
    PR_DEBUG("product_key:%s.", uni_printable(dev.pk).c_str());
}

void subdev_answer_read_bind(const cJSON* answer, DEV_IF_S& dev) {
    json_take_text(answer, "schemaId", dev.s_id);
    subdev_answer_read_device_key(answer, dev);
    json_take_text(answer, "secKey", dev.sm_sec_key);
    json_take_text(answer, "sign", dev.sign);
    subdev_answer_read_ability(answer, dev);
    subdev_answer_read_virtual_id(answer, dev);
    if (const std::string pk = json_string(answer, "productId"); !pk.empty() && pk != dev.pk) {
        PR_NOTICE("subdev pid change from :%s to %s", dev.pk.c_str(), pk.c_str());
        dev.pk = pk;
    }
    if (dev.sub_tp == SUBDEV_BT_BEACON)
        read_beacon_options(cJSON_GetObjectItem(answer, "options"), dev.ble);
}

bool subdev_answer_starts_offline(const cJSON* entry) {
    return sub_type_of(ability_of(entry).value_or(0)) == SUBDEV_BT_BLE;
}

int subdev_schema_fetch(std::string_view schema_id, std::string& schema) {
    if (subdev_sto_schema_read(schema_id, schema) == 0) return 0;
    PR_DEBUG("schema_id %.*s not exist,need to get.", int(schema_id.size()), schema_id.data());
    JSON_PTR result;
    int ret = http_schema_get(schema_id, result);
    if (ret == 0 && !cJSON_IsString(result.get())) ret = OPRT_BAD_JSON;
    if (ret == 0)
        schema = result->valuestring;
    else
        PR_ERR("atop schema_id %.*s get fail.", int(schema_id.size()), schema_id.data());
    return ret;
}
