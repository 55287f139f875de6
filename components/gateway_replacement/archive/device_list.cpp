#include "gateway_replacement/archive/device_list.h"

#include <algorithm>

#include "gateway_replacement/archive/contents.h"
#include "gw_cntl/dp_types.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_sto.h"

namespace {

constexpr char FILE_NAME[] = "dev_inf_extra";
constexpr int VERSION = 2;
constexpr size_t SW_VER_MAX = 10;

// Never destroyed: threads may still use it while the process exits.
FLT_RPL_DEV_LIST& loaded() {
    static auto* list = new FLT_RPL_DEV_LIST;
    return *list;
}

// --- writing

JSON_PTR entry_of(const DEV_IF_S& dev) {
    SUBDEV_ENCRYPT_KEY key;
    const bool has_key = subdev_sto_encrypt_read(dev.id, key) == 0;
    JSON_PTR entry(cJSON_CreateObject());
    cJSON_AddStringToObject(entry.get(), "id", dev.id.c_str());
    cJSON_AddNumberToObject(entry.get(), "tp", dev.tp);
    cJSON_AddNumberToObject(entry.get(), "uddd", dev.uddd);
    cJSON_AddNumberToObject(entry.get(), "uddd2", dev.uddd2);
    cJSON_AddStringToObject(entry.get(), "lock_key", has_key ? uni_hex_to_ascs(key).c_str() : "");
    cJSON_AddStringToObject(entry.get(), "sw_ver", dev.sw_ver.c_str());
    return entry;
}

int __create_file_dev_inf_extra(ARCHIVE& archive) {
    const JSON_PTR root(cJSON_CreateObject());
    cJSON_AddNumberToObject(root.get(), "version", VERSION);
    cJSON* list = cJSON_AddArrayToObject(root.get(), "devlist");
    for (SUBDEV_ITER_S walk; const DEV_IF_PTR dev = rori_iot_dev_if_traversal(walk);)
        cJSON_AddItemToArray(list, entry_of(*dev).release());
    if (!list->child) {
        PR_ERR("sub device not exist,do not backup");
        return OPRT_SUBDEV_NO_BOUND_NODE;
    }
    PR_DEBUG("dev_num:%d.", cJSON_GetArraySize(list));
    archive.push_back({FILE_NAME, with_nul(json_text(root))});
    PR_DEBUG("__create_file_dev_inf_extra sucess.");
    return 0;
}

// --- reading

// Not by `valueint`, which ends where the upper half of a descriptor word begins.
bool take_number(const cJSON* entry, const char* member, std::unsigned_integral auto& field) {
    using FIELD = std::remove_reference_t<decltype(field)>;
    const double number = json_number(entry, member, -1);
    const bool fits = number >= 0 && number <= std::numeric_limits<FIELD>::max();
    if (fits) field = FIELD(number);
    return fits;
}

// The first member that is not as it should be; null: none.
const char* read_entry(const cJSON* entry, FLT_RPL_DEV_INF_S& dev) {
    if (!cJSON_IsObject(entry)) return "dev";
    dev.id = json_string(entry, "id").substr(0, DEV_ID_LEN);
    if (dev.id.empty()) return "devid";
    if (!take_number(entry, "tp", dev.tp)) return "tp";
    if (!take_number(entry, "uddd", dev.uddd)) return "uddd";
    if (!take_number(entry, "uddd2", dev.uddd2)) return "uddd2";
    if (!cJSON_IsString(cJSON_GetObjectItem(entry, "lock_key"))) return "lock_key";
    dev.lock_key = json_string(entry, "lock_key");
    dev.sw_ver = json_string(entry, "sw_ver").substr(0, SW_VER_MAX);
    return nullptr;
}

}  // namespace

int rori_gw_flt_rpl_sdk_cfg_back_up(ARCHIVE& archive) {
    const int ret = contents_collect({CONTENTS_GROUPS}, archive);
    return ret != 0 ? ret : __create_file_dev_inf_extra(archive);
}

std::optional<FLT_RPL_DEV_LIST> __dev_inf_extra_parse(const ARCHIVE& archive) {
    const std::string* text = archive_find(archive, FILE_NAME);
    const JSON_PTR root(text ? cJSON_Parse(text->c_str()) : nullptr);
    const cJSON* entries = cJSON_GetObjectItem(root.get(), "devlist");
    if (!cJSON_IsArray(entries)) {
        PR_ERR("%s", root ? "can't find devs" : "ty_cJSON_Parse error");
        return std::nullopt;
    }
    const int version = json_int(root.get(), "version");
    if (version == 0) PR_WARN("can't find config ver");
    PR_DEBUG("fault dev config version:%d", version);
    PR_DEBUG("dev_num:%d.", cJSON_GetArraySize(entries));

    FLT_RPL_DEV_LIST list;
    const cJSON* entry = nullptr;
    cJSON_ArrayForEach(entry, entries) {
        if (const char* wrong = read_entry(entry, list.emplace_back())) {
            PR_ERR("%s is not correct", wrong);
            return std::nullopt;
        }
        if (list.back().sw_ver.empty())
            PR_DEBUG("sw_ver is not exist,config version:%d,fault config version:%d", VERSION,
                     version);
    }
    std::ranges::reverse(list);
    return list;
}

int rori_gw_flt_rpl_sdk_cfg_restore(const ARCHIVE& archive) {
    std::optional<FLT_RPL_DEV_LIST> list = __dev_inf_extra_parse(archive);
    if (!list) return OPRT_COM_ERROR;
    loaded() = std::move(*list);
    return contents_install({CONTENTS_GROUPS}, archive);
}

const FLT_RPL_DEV_LIST& rori_gw_flt_rpl_dev_inf_traversal() {
    return loaded();
}
