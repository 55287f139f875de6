#include "infrared/rf_control.h"

#include <string_view>
#include <utility>

#include "infrared/ir_control_dp.h"
#include "runtime/json_ptr.h"
#include "runtime/listeners.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"

namespace {

constexpr size_t KEYS_MAX = 10;
constexpr std::string_view SEND_LEARNED = "rfstudy_send";

constexpr std::pair<std::string_view, RF_STUDY_E> STUDIES[] = {
    {"rf_study", RF_STUDY_START},
    {"rfstudy_exit", RF_STUDY_EXIT},
    {"rf_shortstudy", RF_SHORT_STUDY_START},
    {"rfshortstudy_exit", RF_SHORT_STUDY_EXIT},
};
constexpr std::pair<std::string_view, RF_INFO_E> INFOS[] = {
    {"send_config", RF_INFO_CONFIG},
    {"send_pair", RF_INFO_PAIR},
    {"send_cmd", RF_INFO_COMMAND},
    {SEND_LEARNED, RF_INFO_LEARNED},
};

struct STATE_S {
    Listener<decltype(RF_CONTROL_CBS_S::study_state_cb)> study;
    Listener<decltype(RF_CONTROL_CBS_S::info_cb)> info;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int refuse(int code, const char* why) {
    PR_ERR("%s", why);
    return code;
}

// What all keys share may stand beside them.
TY_RF_KEY_S read_key(const cJSON* command, const cJSON* item) {
    const auto number = [&](const char* member) {
        return json_int(item, member, json_int(command, member));
    };
    const std::string code = json_string(item, "code");
    PR_DEBUG("rf code:%s", uni_printable(code).c_str());
    return {ir_code_hex_bytes(code), number("times"), number("feq"),
            number("rate"),          number("delay"), number("intervals")};
}

}  // namespace

int rori_rf_control_sever_init(RF_CONTROL_CBS_S cbs) {
    if (!cbs.study_state_cb && !cbs.info_cb) return refuse(OPRT_INVALID_PARM, "invalid parm");
    state().study.set(std::move(cbs.study_state_cb));
    state().info.set(std::move(cbs.info_cb));
    const int ret = ir_control_dp_listen();
    if (ret == OPRT_OK) PR_DEBUG("rf control ok");
    return ret;
}

int rf_control_process(cJSON* command) {
    PR_DEBUG("found rf dp ir_ctl");
    const std::string control = json_string(command, "control");
    int ret = control.empty() ? refuse(OPRT_BAD_JSON, "not found control") : OPRT_OK;
    for (const auto& [name, mode] : STUDIES)
        if (name == control) state().study.tell(mode);
    for (const auto& [name, kind] : INFOS)
        if (name == control) ret = rori_get_rf_info(command, kind);
    if (ret != OPRT_OK) PR_ERR("rori_get_rf_info err :%d", ret);
    return ret;
}

int rori_get_rf_info(cJSON* command, RF_INFO_E kind) {
    if (!command) return refuse(OPRT_INVALID_PARM, "invalid parm");
    cJSON_DeleteItemFromObject(command, "rf_type");
    state().info.tell(json_text(command), kind);
    return OPRT_OK;
}

int rori_rf_data_analysis(const std::string& text, std::vector<TY_RF_KEY_S>& keys) {
    if (text.empty()) return refuse(OPRT_INVALID_PARM, "invalid parm");
    const JSON_PTR command(cJSON_Parse(text.c_str()));
    if (!command) return refuse(OPRT_BAD_JSON, "ty_cJSON_Parse failed!");
    const std::string control = json_string(command.get(), "control");

    std::vector<TY_RF_KEY_S> read;
    while (read.size() < KEYS_MAX) {
        const std::string member = "key" + std::to_string(read.size() + 1);
        const cJSON* item = cJSON_GetObjectItem(command.get(), member.c_str());
        if (!cJSON_IsObject(item)) break;
        read.push_back(control == SEND_LEARNED
                           ? TY_RF_KEY_S{ir_code_learned_bytes(json_string(item, "code")),
                                         json_int(item, "times")}
                           : read_key(command.get(), item));
    }
    if (read.empty()) return refuse(RF_NO_KEY, "rf keynum is zero!");
    if (control.empty()) return refuse(RF_NO_MEMBER, "cjson get control obj failed!");
    if (control != SEND_LEARNED && !cJSON_IsNumber(cJSON_GetObjectItem(command.get(), "feq")))
        return refuse(RF_NO_MEMBER, "cjson get feq obj failed!");
    keys = std::move(read);
    return OPRT_OK;
}

int rori_rf_study_state_report(bool exit) {
    return ir_control_dp_report(exit ? "rfstudy_exit" : SEND_LEARNED);
}

int rori_rf_study_code_report(std::span<const uint8_t> code, size_t limit) {
    if (code.empty() || code.size() >= limit) {
        PR_ERR("rf study code len err! len:%d", int(code.size()));
        PR_DEBUG("rfstudy exit");
        state().study.tell(RF_STUDY_EXIT);
        (void)rori_ir_study_error_report();  // logs its failure
        return OPRT_COM_ERROR;
    }
    const int ret = rori_ir_study_dp_report("", text_of(code));
    if (ret != OPRT_OK) PR_ERR("report study rf error:%d", ret);
    return ret;
}
