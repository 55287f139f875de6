#include "gw_cntl/rori_iot_config.h"

#include <atomic>
#include <string_view>

#include "runtime/json_find.h"
#include "runtime/tal_file.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr size_t LOG_LINE_SIZE = 1024;

struct STATE_S {
    std::atomic<bool> loaded = false;  // set after `config`, which no longer changes then
    RORI_IOT_CONFIG_S config;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void need_log() {
    int level = 0;
    if (tal_log_get_level(level) == OPRT_OK) return;
    const int ret = tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, LOG_LINE_SIZE, tkl_log_output);
    if (ret != OPRT_OK) printf("CreateLogManageAndInit err: %d\n", ret);
}

int read_file(const std::string& path, std::string& text) {
    const int64_t size = uf_get_size(path);
    if (size <= 0) {
        PR_ERR("file size error, %d", static_cast<int>(size));
        return OPRT_COM_ERROR;
    }
    FILE* file = uf_open(path, "rb");
    if (!file) {
        PR_ERR("file open error");
        return OPRT_CONFIG_OPEN;
    }
    text.resize(static_cast<size_t>(size));
    const int got = uf_read(file, {reinterpret_cast<uint8_t*>(text.data()), text.size()});
    (void)uf_close(file);  // only read
    if (got == size) return OPRT_OK;
    PR_ERR("file read error, rbytes: %d, size: %d", got, static_cast<int>(size));
    return OPRT_CONFIG_READ;
}

void hide_secrets(cJSON* object) {
    for (cJSON* item = object ? object->child : nullptr; item; item = item->next) {
        std::string name = item->string ? item->string : "";
        std::ranges::transform(name, name.begin(), uni_tolower);
        if (cJSON_IsString(item) && (name.ends_with("key") || name.ends_with("salt")))
            cJSON_SetValuestring(item, "***");
        hide_secrets(item);
    }
}

struct TEXT_S {
    const char* name;
    std::string RORI_IOT_CONFIG_S::*field;
};

constexpr TEXT_S TEXTS[] = {
    {"product_name", &RORI_IOT_CONFIG_S::product_name},
    {"product_model", &RORI_IOT_CONFIG_S::product_model},
    {"pid", &RORI_IOT_CONFIG_S::pid},
    {"bin_path", &RORI_IOT_CONFIG_S::bin_path},
    {"backup_path", &RORI_IOT_CONFIG_S::backup_path},
    {"log_path", &RORI_IOT_CONFIG_S::log_path},
    {"cache_path", &RORI_IOT_CONFIG_S::cache_path},
};

}  // namespace

int rori_set_config(const cJSON* root) {
    need_log();
    if (!root) {
        PR_ERR("root is null");
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    if (st.loaded) {
        PR_WARN("config exists, wont set again");
        return OPRT_OK;
    }
    PR_DEBUG("%s", rori_config_shown(root).c_str());

    RORI_IOT_CONFIG_S config;
    json_take_text(root, "storage_path", config.storage_path);
    config.bin_path = config.backup_path = config.storage_path;
    for (const TEXT_S& text : TEXTS) json_take_text(root, text.name, config.*text.field);
    const cJSON* sync = cJSON_GetObjectItem(root, "sync_systime");
    config.sync_systime = cJSON_IsNumber(sync) && sync->valuedouble != 0;
    config.root.reset(cJSON_Duplicate(root, true));
    st.config = std::move(config);
    st.loaded = true;
    PR_DEBUG("set config success");
    return OPRT_OK;
}

int rori_load_config(const std::string& path) {
    need_log();
    if (path.empty()) {
        PR_ERR("file is null");
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("load config from %s", path.c_str());
    if (state().loaded) {
        PR_WARN("config exists, wont load again");
        return OPRT_OK;
    }
    std::string text;
    int ret = read_file(path, text);
    if (ret != OPRT_OK) return ret;
    const JSON_PTR root(cJSON_ParseWithLength(text.data(), text.size()));
    if (!root) {
        PR_ERR("file parse error");
        return OPRT_BAD_JSON;
    }
    ret = rori_set_config(root.get());
    if (ret != OPRT_OK) {
        PR_ERR("rori_set_config err: %d", ret);
        return ret;
    }
    PR_DEBUG("load config success");
    return OPRT_OK;
}

const RORI_IOT_CONFIG_S& rori_get_config() {
    return state().config;
}

int rori_config_is_loaded() {
    return state().loaded ? 1 : 0;
}

std::string rori_config_shown(const cJSON* config) {
    const JSON_PTR copy(cJSON_Duplicate(config, true));
    hide_secrets(copy.get());
    return json_text(copy);
}
