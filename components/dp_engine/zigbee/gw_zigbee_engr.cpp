#include "dp_engine/zigbee/gw_zigbee_engr.h"

#include <utility>
#include <vector>

#include "dp_engine/store/dp_eng_pid_table.h"
#include "dp_engine/store/gw_matter_trans_file_mana.h"
#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "zigbee_svc/needs.h"

namespace {

constexpr size_t NAME_LEN = 63;
constexpr size_t FILE_MAX_BYTES = 1 << 20;
constexpr size_t PID_LEN = 16;

int lacks(const char* member) {
    PR_ERR("Get %s from json failed.", member);
    return OPRT_COM_ERROR;
}

int lua_file_handler(const cJSON* data) {
    const std::string name = json_string(data, "fileName");
    const std::string text = json_string(data, "luaFileData");
    if (name.empty() || name.size() > NAME_LEN) return lacks("fileName");
    if (!cJSON_IsNumber(cJSON_GetObjectItem(data, "fileSize"))) return lacks("fileSize");
    if (text.empty() || text.size() > FILE_MAX_BYTES) return lacks("luaFileData");
    PR_DEBUG("engr_mode get trans info: reqType[%s] file_name[%s] file_size[%d].",
             json_string(data, "reqType").c_str(), uni_printable(name).c_str(),
             json_int(data, "fileSize"));
    PR_DEBUG("engr_mode get trans_file real_file_size:%d", int(text.size()));

    if (rori_matter_trans_file_storage(name, text) != 0) return OPRT_COM_ERROR;
    if (gw_matter_trans_file_add(name, PRO_TYPE_ZIGBEE) == 0) return 0;
    LOG_CALL(gw_matter_trans_file_discard(name));
    return OPRT_COM_ERROR;
}

int get_lua_enginer_ver_handler(const cJSON*) {
    const int ret = gw_engr_app_ext_report(R"({"data":{"reqType":"engr_lua_ability","engineVer":)" +
                                           json_quoted(DP_ENGINE_VERSION) + "}}");
    if (ret != 0) PR_ERR("Report lua enginer version fail, %d", ret);
    return ret;
}

int engr_trd_pid_table_handler(const cJSON* data) {
    PR_DEBUG("hello download pid_table");
    const cJSON* table = cJSON_GetObjectItem(data, "pidTable");
    if (!cJSON_IsArray(table)) {
        PR_ERR("pid_table format error.");
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("pid_table num:%d.", cJSON_GetArraySize(table));
    std::vector<std::pair<std::string, std::string>> rows;
    for (const cJSON* row = table->child; row; row = row->next) {
        const auto& [key, pid] =
            rows.emplace_back(json_string(row, "pidKey"), json_string(row, "pid"));
        if (key.empty() || pid.empty() || pid.size() > PID_LEN) return lacks("pid_key");
    }
    for (const auto& [key, pid] : rows) {
        PR_DEBUG("%s:%s", uni_printable(key).c_str(), uni_printable(pid).c_str());
        if (dp_eng_pid_table_set(key, pid) != 0) return OPRT_COM_ERROR;
    }
    return rcd_db_save_all() == 0 ? 0 : OPRT_COM_ERROR;
}

int open_request(int (*handle)(const cJSON* data), std::string_view text) {
    const JSON_PTR root(cJSON_ParseWithLength(text.data(), text.size()));
    if (!root) {
        PR_ERR("lua_file json init fail.");
        return OPRT_BAD_JSON;
    }
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    if (!cJSON_IsObject(data)) return lacks("data");
    return json_string(data, "reqType").empty() ? lacks("reqType") : handle(data);
}

constexpr struct {
    const char* req_type;
    const char* name;
    int (*handle)(const cJSON* data);
} REQUESTS[] = {
    {"engr_lua_dev_file_download", "lua_file_handler", lua_file_handler},
    {"engr_trd_pid_table", "engr_trd_pid_table_handler", engr_trd_pid_table_handler},
    // Last: a tool that gets this answer may count on the others.
    {"engr_get_lua_ability", "get_lua_enginer_ver_handler", get_lua_enginer_ver_handler},
};

}  // namespace

int gw_zigbee_engr_handlers_register() {
    for (const auto& [req_type, name, handle] : REQUESTS) {
        const int ret =
            rori_iot_engr_reg_extra_lan(req_type, std::bind_front(open_request, handle));
        if (ret == 0) continue;
        PR_ERR("register %s fail, %d.", name, ret);
        return ret;
    }
    PR_DEBUG("register lan ext api success.");
    return 0;
}

void gw_zigbee_engr_bind_cb(ENGR_BIND_STAGE_E stage) {
    if (stage != ENGR_BIND_DONE) return;
    LOG_CALL(gw_matter_trans_file_reset());
    LOG_CALL(dp_eng_pid_table_reopen());
}
