#include "storage/rori_ws_db.h"

#include <algorithm>
#include <limits>
#include <type_traits>

#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "storage/simplekv.h"

namespace {

// For stores that lost their key file and were never given a key of their own.
constexpr STORE_KEY DEFAULT_DATA_KEY = {0x6b, 0x1f, 0xd4, 0x92, 0x07, 0xae, 0x58, 0xc3,
                                        0x3d, 0xe6, 0x71, 0x0c, 0xb9, 0x25, 0x84, 0xfa};

std::string quoted(std::string_view text) {
    static constexpr char HEX[] = "0123456789abcdef";
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') {
            out += '\\';
            out += c;
        } else if (uint8_t(c) < 0x20) {
            out += {'\\', 'u', '0', '0', HEX[c >> 4], HEX[c & 15]};
        } else {
            out += c;
        }
    }
    return out += '"';
}

// --- one overload for each kind of field

template <class T>
concept Number = std::is_integral_v<T> && !std::is_same_v<T, bool>;

template <Number T>
std::string to_json(T value) {
    return std::to_string(value);
}
std::string to_json(bool value) {
    return value ? "true" : "false";
}
std::string to_json(const std::string& value) {
    return value.empty() ? "null" : quoted(value);
}
std::string to_json(const std::vector<uint8_t>& value) {
    return value.empty() ? "null" : '"' + uni_base64_encode(value) + '"';
}

bool is_too_long(const TY_DB_RW_S& field) {
    if (const auto* text = std::get_if<std::string*>(&field.value))
        return (*text)->size() >= field.length;
    if (const auto* raw = std::get_if<std::vector<uint8_t>*>(&field.value))
        return (*raw)->size() > field.length;
    return false;
}

template <Number T>
int from_json(const cJSON* item, T& value) {
    if (!cJSON_IsNumber(item)) return WD_BAD_MEMBER;
    using Limits = std::numeric_limits<T>;
    if (item->valueint < Limits::min() || item->valueint > Limits::max()) return OPRT_COM_ERROR;
    value = T(item->valueint);
    return 0;
}

int from_json(const cJSON* item, bool& value) {
    if (!cJSON_IsBool(item)) return WD_BAD_MEMBER;
    value = cJSON_IsTrue(item);
    return 0;
}

int from_json(const cJSON* item, std::string& value) {
    if (!cJSON_IsString(item) && !cJSON_IsNull(item)) return WD_BAD_MEMBER;
    value = cJSON_IsNull(item) ? "" : item->valuestring;
    return 0;
}

int from_json(const cJSON* item, std::vector<uint8_t>& value) {
    if (!cJSON_IsString(item) && !cJSON_IsNull(item)) return WD_BAD_MEMBER;
    value.clear();
    if (cJSON_IsNull(item)) return 0;
    return uni_base64_decode(item->valuestring, value) == 0 ? 0 : OPRT_COM_ERROR;
}

int read_field(const cJSON* root, const TY_DB_RW_S& field) {
    const cJSON* item = cJSON_GetObjectItem(root, field.name);
    const int ret = std::visit(
        [&](auto* value) {
            if (item) return from_json(item, *value);
            *value = {};
            return 0;
        },
        field.value);
    if (ret == 0 && is_too_long(field)) return OPRT_COM_ERROR;
    return ret;
}

}  // namespace

int ws_db_init(const std::string& path, const STORE_KEY* data_key) {
    if (path.empty()) {
        PR_ERR("NULL fs_storge_path");
        return OPRT_INVALID_PARM;
    }
    PR_NOTICE("init fs. Path: %s ", path.c_str());
    const int ret = kvs_init(path, data_key ? *data_key : DEFAULT_DATA_KEY);
    if (ret != 0) {
        PR_ERR("db init fails %d", ret);
        return ret;
    }
    (void)ty_publish_event("db.init");  // what a subscriber answers is its own affair
    return 0;
}

int kvs_init(const std::string& path, const STORE_KEY& data_key) {
    PR_DEBUG("Init Kvs With File:%s", path.c_str());
    return simplekv_init(path, data_key);
}

int wd_common_write(std::string_view key, std::string_view value) {
    return simplekv_write(key, value);
}
int wd_common_read(std::string_view key, std::string& value) {
    return simplekv_read(key, value);
}
int wd_common_exist(std::string_view key, bool& exists) {
    std::string value;
    const int ret = simplekv_read(key, value);
    if (ret != 0 && ret != OPRT_NOT_FOUND) return ret;
    exists = ret == 0;
    return 0;
}
int wd_common_delete(std::string_view key) {
    return simplekv_delete(key);
}
int wd_common_fuzzy_read(std::string_view prefix, int& index, std::string& value) {
    return simplekv_fuzzy_read(prefix, index, value);
}
int wd_common_fuzzy_delete(std::string_view prefix) {
    return simplekv_fuzzy_delete(prefix);
}
int wd_common_rebuild() {
    return simplekv_rebuild();
}
std::string wd_common_get_path() {
    return simplekv_get_path();
}

std::string with_nul(std::string_view text) {
    return std::string(text) + '\0';
}

void up_to_nul(std::string& text) {
    text.resize(std::min(text.find('\0'), text.size()));
}

int wd_utils_serialize(std::span<const TY_DB_RW_S> fields, std::string& text) {
    std::string out = "{";
    for (const auto& field : fields) {
        if (is_too_long(field)) {
            PR_ERR("%s is longer than %u", field.name, field.length);
            return OPRT_COM_ERROR;
        }
        out += '"' + std::string(field.name) + "\":";
        out += std::visit([](const auto* value) { return to_json(*value); }, field.value);
        out += ',';
    }
    if (!fields.empty()) out.back() = ' ';
    text = out + '}';
    return 0;
}

int wd_utils_deserialize(const std::string& text, std::span<const TY_DB_RW_S> fields) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    int ret = cJSON_IsObject(root.get()) ? 0 : WD_BAD_TEXT;
    for (size_t i = 0; ret == 0 && i < fields.size(); i++) ret = read_field(root.get(), fields[i]);
    if (ret != 0) PR_ERR("deserial fails %d", ret);
    return ret;
}

int wd_fields_write(std::string_view key, std::span<const TY_DB_RW_S> fields) {
    if (fields.empty()) return OPRT_INVALID_PARM;
    std::string text;
    int ret = wd_utils_serialize(fields, text);
    if (ret == 0) ret = kvs_write(key, text);
    if (ret != 0) PR_ERR("kvs_write fails %.*s %d", int(key.size()), key.data(), ret);
    return ret;
}

int wd_fields_read(std::string_view key, std::span<const TY_DB_RW_S> fields) {
    if (fields.empty()) return OPRT_INVALID_PARM;
    std::string text;
    const int ret = kvs_read(key, text);
    if (ret == 0) return wd_utils_deserialize(text, fields);
    const bool is_missing = ret == OPRT_NOT_FOUND;  // as all are in a new gateway
    PR_AT_LEVEL(is_missing ? LOG_LEVEL_INFO : LOG_LEVEL_ERR, "kvs_read fails %.*s %d",
                int(key.size()), key.data(), ret);
    return is_missing ? ret : WD_READ_FAILED;
}
