#include "subdev/cloud/subdev_http.h"

#include <algorithm>
#include <initializer_list>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

struct ARGUMENT_S {
    const char* name;
    bool missing;
};

bool lacks(std::initializer_list<ARGUMENT_S> arguments) {
    const auto* missing = std::ranges::find(arguments, true, &ARGUMENT_S::missing);
    if (missing != arguments.end()) PR_ERR("%s is null", missing->name);
    return missing != arguments.end();
}

int post(std::string_view api, std::string_view version, std::string_view body,
         JSON_PTR* result = nullptr) {
    return rori_iot_httpc_gw_common_post(api, version, body, {}, result);
}

// A JSON object, member by member.
class Body final {
public:
    Body& add(const char* name, JSON_PTR item) {
        cJSON_AddItemToObject(object_.get(), name, item.release());
        return *this;
    }
    Body& text(const char* name, std::string_view value) {
        return add(name, JSON_PTR(cJSON_CreateString(std::string(value).c_str())));
    }
    Body& text_if_any(const char* name, std::string_view value) {
        return value.empty() ? *this : text(name, value);
    }
    Body& number(const char* name, double value) {
        return add(name, JSON_PTR(cJSON_CreateNumber(value)));
    }
    Body& flag(const char* name, bool value) {
        return add(name, JSON_PTR(cJSON_CreateBool(value)));
    }

    std::string print() const { return json_text(object_); }
    JSON_PTR take() { return std::move(object_); }

private:
    JSON_PTR object_{cJSON_CreateObject()};
};

Body module(uint8_t channel, const std::string& version) {
    Body entry;
    entry.number("otaChannel", channel).text("softVer", version);
    return entry;
}

Body group_upgrade(uint32_t gid) {
    Body body;
    body.text("gwId", get_gw_dev_id()).number("gid", gid);
    return body;
}

JSON_PTR modules_of(const DEV_IF_S& dev) {
    JSON_PTR modules(cJSON_CreateArray());
    for (const SUBDEV_ATTR_S& part : dev.parts())
        if (!subdev_attr_is_lost(part))
            cJSON_AddItemToArray(modules.get(), module(part.tp, part.ver).take().release());
    return modules;
}

void add_modules(Body& body, const DEV_IF_S& dev) {
    if (JSON_PTR modules = modules_of(dev); modules->child) body.add("modules", std::move(modules));
}

std::string hex4(uint32_t number) {
    return uni_format("%04x", number);
}

std::string mesh_options(const DEV_IF_S& dev) {
    Body options;
    options.number("otaChannel", DEV_TYPE_BT);
    if (dev.ble.pre_actived == 1) options.number("isPreActived", 1);
    if (dev.sub_tp >= SUBDEV_BT_BEACON) options.text("srand", dev.ble.srand);
    if (dev.sub_tp == SUBDEV_BT_BEACON_2)
        options.text("beaconVer", "2").text("beaconExt", dev.ble.beacon_ext);
    if (dev.oem) options.flag("isFK", true);
    if (dev.uddd != 0) options.text("meshCategory", hex4(dev.uddd));
    if (dev.uddd2 != 0) options.text("meshCategoryExt", hex4(dev.uddd2));
    if (dev.sub_tp == SUBDEV_BT_MESH && dev.ble.pub_addr != 0)
        options.add("serviceLayerData", Body().text("pubAddress", hex4(dev.ble.pub_addr)).take());
    return options.print();
}

}  // namespace

// --- one device

int http_device_bind_v46(const DEV_IF_S& dev, JSON_PTR& result) {
    if (lacks({{"sub_id", dev.id.empty()}, {"product_key", dev.pk.empty()}}))
        return OPRT_INVALID_PARM;
    Body options;
    options.number("otaChannel", dev.ota_chn_tp == 1 ? 0 : dev.tp);
    if (dev.oem) options.flag("isFK", true);

    Body body;
    body.text("nodeId", dev.id).text("productKey", dev.pk).text("softVer", dev.sw_ver);
    body.number("type", dev.tp).flag("online", true).number("devAttribute", dev.dev_attr);
    body.text_if_any("productKeyStr", dev.fk).text_if_any("uuid", dev.uuid);
    body.text("options", options.print());
    add_modules(body, dev);
    return post("rori.device.sub.bind", "4.6", body.print(), &result);
}

int http_ble_mesh_join_v20(const DEV_IF_S& dev, JSON_PTR& result) {
    constexpr const char* TYPES[] = {"sig", "ble", "beacon", "beacon"};
    if (lacks({{"product_key", dev.pk.empty()}, {"type", dev.sub_tp >= std::size(TYPES)}}))
        return OPRT_INVALID_PARM;
    Body body;
    body.text("nodeId", dev.id).text("productKey", dev.pk).text("uuid", dev.uuid);
    body.text("ver", dev.sw_ver).text("mac", dev.sm_mac).text("type", TYPES[dev.sub_tp]);
    body.flag("isOnline", true);
    body.text_if_any("productKeyStr", dev.fk).text_if_any("deviceKey", dev.sm_dev_key);
    body.text("options", mesh_options(dev));
    add_modules(body, dev);
    return post("rori.device.ble.mesh.join", "2.0", body.print(), &result);
}

int http_device_unbind_v41(std::string_view id) {
    if (lacks({{"sub_id", id.empty()}})) return OPRT_INVALID_PARM;
    return post("rori.device.sub.unbind", "4.1", Body().text("nodeId", id).print());
}

int http_device_update_versions_v41(const DEV_IF_S& dev) {
    if (lacks({{"sub_id", dev.id.empty()}})) return OPRT_INVALID_PARM;
    Body own = module(dev.tp == DEV_TYPE_MAX ? 0 : dev.tp, dev.sw_ver);
    own.number("devAttribute", int32_t(dev.dev_attr));
    const JSON_PTR versions = modules_of(dev);
    cJSON_AddItemToArray(versions.get(), own.take().release());
    return post(
        "rori.device.versions.update", "4.1",
        R"({"subId":)" + json_quoted(dev.id) + R"(, "versions":)" + json_text(versions) + '}');
}

int http_subdev_cache_dp_publish(std::string_view id) {
    constexpr char API[] = "rori.device.cache.dp.publish";
    if (lacks({{"dev_id", id.empty()}})) return OPRT_INVALID_PARM;
    JSON_PTR result;
    const int ret =
        post(API, "1.0", Body().text("gwId", get_gw_dev_id()).text("devId", id).print(), &result);
    if (ret != 0 || !result) return ret;
    PR_ERR("atop %s Error", API);
    return OPRT_COM_ERROR;
}

// --- several

int http_subdev_list_get_v20(JSON_PTR& result) {
    return post("rori.device.sub.list", "2.0", {}, &result);
}

int http_subdev_list_get_v30(JSON_PTR& result) {
    return post("rori.device.sub.list", "3.0", {}, &result);
}

int http_subdev_detail_batch_get(std::span<const std::string> ids, bool ignore_schema,
                                 JSON_PTR& result) {
    if (lacks({{"node_ids", ids.empty()}})) return OPRT_INVALID_PARM;
    Body body;
    body.text("nodes", json_text(json_array_of(ids))).flag("ignoreSchema", ignore_schema);
    return post("rori.device.sub.detail.batch.get", "1.0", body.print(), &result);
}

int http_matter_info_detail_get(std::span<const std::string> ids, JSON_PTR& result) {
    if (lacks({{"node_ids", ids.empty()}})) return OPRT_INVALID_PARM;
    return post("thing.matter.info.detail.get", "1.0",
                Body().add("nodeIds", json_array_of(ids)).print(), &result);
}

int http_matter_relation_update(const cJSON* nodes, JSON_PTR& result) {
    if (lacks({{"node_ids", !nodes}})) return OPRT_INVALID_PARM;
    return post("thing.device.relation.update.for.matter", "1.0",
                R"({"nodes":)" + json_text(nodes) + '}', &result);
}

int http_subdev_info_fetch(std::span<const std::string> ids, JSON_PTR& result) {
    if (lacks({{"node_ids", ids.empty()}})) return OPRT_INVALID_PARM;
    return post("rori.device.sub.info.fetch", "1.0",
                Body().text("nodeId", uni_join(ids, ',')).print(), &result);
}

int http_subdev_add_result(std::string_view json) {
    if (lacks({{"data", json.empty()}})) return OPRT_INVALID_PARM;
    return post("rori.device.sub.add.result", "1.0", json);
}

// --- the gateway

int subdev_group_upgrade_http_get(uint32_t gid, uint8_t type, JSON_PTR& result) {
    return post("rori.device.upgrade.group.get", "4.0",
                group_upgrade(gid).number("type", type).print(), &result);
}

int subdev_group_upgrade_http_status(uint32_t gid, uint8_t type, int status) {
    return post("rori.device.upgrade.group.status.update", "4.0",
                group_upgrade(gid).number("type", type).number("upgradeStatus", status).print());
}

int subdev_group_upgrade_http_versions(uint32_t gid, std::string_view dev_id,
                                       std::span<const SUBDEV_ATTR_S> versions) {
    JSON_PTR modules(cJSON_CreateArray());
    for (const SUBDEV_ATTR_S& part : versions)
        cJSON_AddItemToArray(modules.get(), module(part.tp, part.ver).take().release());
    return post(
        "rori.device.upgrade.group.versions.update", "4.0",
        group_upgrade(gid).text("subId", dev_id).add("versions", std::move(modules)).print());
}

int http_schema_get(std::string_view schema_id, JSON_PTR& result) {
    if (lacks({{"schema_id", schema_id.empty()}})) return OPRT_INVALID_PARM;
    return post("rori.device.schema.get", "1.0", Body().text("schemaId", schema_id).print(),
                &result);
}

int http_dp_trans_mapping_list_get(std::string_view dev_ids, int search_type, JSON_PTR& result) {
    return post("thing.device.dp.trans.mapping.list", "1.0",
                Body().text("devIds", dev_ids).number("searchType", search_type).print(), &result);
}

int http_sigmesh_create(JSON_PTR& result) {
    return post("rori.device.sig.mesh.create", "1.0", {}, &result);
}

int http_gw_cache_mark_publish() {
    return post("rori.device.cache.mark.publish", "1.0",
                Body().text("devId", get_gw_dev_id()).print());
}
