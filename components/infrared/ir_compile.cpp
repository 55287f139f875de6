#include "infrared/ir_compile.h"

#include <utility>

#include "infrared/fastlz.h"
#include "infrared/ir_library.h"
#include "runtime/listeners.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"

namespace {

constexpr uint32_t LAST_MARK_US = 10;

Listener<IR_RAW_CODE_CB>& sink() {
    static auto* listener = new Listener<IR_RAW_CODE_CB>;  // threads may outlive `main`
    return *listener;
}

struct PRESS_S {
    IR_LIBRARY_PTR library;
    std::vector<const TY_IR_LIB_KEY_S*> keys;

    std::string next_code(const TY_IR_LIB_KEY_S& key) const {
        const size_t colon = key.code.find(':');
        if (colon == std::string::npos) return key.code;
        const bool is_first = ++library->toggle(key) % 2 == 1;
        return is_first ? key.code.substr(0, colon) : key.code.substr(colon + 1);
    }
};

int look_up(std::string_view dev_id, std::span<const std::string> names, PRESS_S& press) {
    if (dev_id.empty()) {
        PR_ERR("param is invalid.");
        return OPRT_INVALID_PARM;
    }
    press.library = ir_library_get(dev_id);
    if (!press.library) return OPRT_NOT_FOUND;
    const std::string lang = ir_library_language();
    for (const std::string& name : names) {
        const TY_IR_LIB_KEY_S* key = press.library->find(name);
        if (!key || !key->name_in(lang)) return OPRT_NOT_FOUND;
        press.keys.push_back(key);
    }
    return OPRT_OK;
}

// --- pulses

TY_IR_TIMECODE_S timecode_of(const PRESS_S& press, const TY_IR_LIB_KEY_S& key) {
    TY_IR_TIMECODE_S code;
    if (!key.learned) {
        // A failure leaves it without timings.
        (void)rori_ir_lib2timecode(press.library->base.head, press.next_code(key), code);
    } else if (auto bytes =
                   fastlz_decompress(ir_code_learned_bytes(key.code), IR_LEARNED_MAX_BYTES)) {
        PR_DEBUG("After decompression :%d byte", int(bytes->size()));
        code.timings = ir_code_timings_of(*bytes);
    }
    return code;
}

// --- the dialects of blasters

std::string key_member(size_t index) {
    return "key" + std::to_string(index + 1);
}

// Issue types 1 and 2: a DP for each item.
int add_items(const PRESS_S& press, cJSON* dps) {
    constexpr struct {
        int first[4];
        int later;                                           // added to the running count
    } NUMBERS[] = {{{4, 5, 6, 11}, 3}, {{7, 8, 9, 12}, 6}};  // of library and of learned keys
    if (press.keys.empty()) return OPRT_OK;
    const TY_IR_LIB_BASE_S& base = press.library->base;
    const bool blaster_toggles = base.issueType == 1;
    cJSON_AddStringToObject(dps, "1", press.keys[0]->learned ? "study_key" : "send_ir");
    cJSON_AddNumberToObject(dps, "10", base.delay);
    cJSON_AddNumberToObject(dps, "13", blaster_toggles ? 3 : 0);
    cJSON_AddStringToObject(dps, "3", base.head.c_str());

    int counts[2] = {};
    for (const TY_IR_LIB_KEY_S* key : press.keys) {
        const auto& numbers = NUMBERS[key->learned];
        const int count = ++counts[key->learned];
        const std::string dp = std::to_string(
            count <= std::ssize(numbers.first) ? numbers.first[count - 1] : count + numbers.later);
        if (cJSON_HasObjectItem(dps, dp.c_str())) return OPRT_INVALID_PARM;
        const std::string value = key->learned ? uni_base64_encode(ir_code_hex_bytes(key->code))
                                  : blaster_toggles ? key->code
                                                    : press.next_code(*key);
        cJSON_AddStringToObject(dps, dp.c_str(), value.c_str());
    }
    return OPRT_OK;
}

// Issue type 3.
JSON_PTR command_of_texts(const PRESS_S& press) {
    JSON_PTR command(cJSON_CreateObject());
    cJSON_AddStringToObject(command.get(), "control", "send_ir");
    cJSON_AddNumberToObject(command.get(), "type", 0);
    cJSON_AddNumberToObject(command.get(), "delay", press.library->base.delay);
    cJSON_AddStringToObject(command.get(), "head", press.library->base.head.c_str());
    for (size_t i = 0; i < press.keys.size(); i++) {
        const TY_IR_LIB_KEY_S& key = *press.keys[i];
        const std::string text = (key.learned ? '1' : '0') + press.next_code(key);
        cJSON_AddStringToObject(command.get(), key_member(i).c_str(), text.c_str());
    }
    return command;
}

// Issue type 4.
JSON_PTR command_of_objects(const PRESS_S& press, const std::string& dev_id,
                            const std::string& parent, bool by_name) {
    JSON_PTR command(cJSON_CreateObject());
    cJSON_AddStringToObject(command.get(), "control", "send_ir");
    cJSON_AddStringToObject(command.get(), "ver", "3");
    cJSON_AddNumberToObject(command.get(), "key_num", double(press.keys.size()));
    cJSON_AddNumberToObject(command.get(), "delay", press.library->base.delay);
    cJSON_AddStringToObject(command.get(), "devid", parent.c_str());
    cJSON_AddStringToObject(command.get(), "v_devid", dev_id.c_str());
    cJSON_AddStringToObject(command.get(), "head", press.library->base.head.c_str());
    for (size_t i = 0; i < press.keys.size(); i++) {
        const TY_IR_LIB_KEY_S& key = *press.keys[i];
        cJSON* item = cJSON_AddObjectToObject(command.get(), key_member(i).c_str());
        if (by_name)
            cJSON_AddStringToObject(item, "key", key.name.c_str());
        else
            cJSON_AddNumberToObject(item, "key_id", key.keyId);
        cJSON_AddStringToObject(item, "data", press.next_code(key).c_str());
        cJSON_AddNumberToObject(item, "data_type", key.learned ? 2 : 0);
        cJSON_AddFalseToObject(item, "relearn");
    }
    return command;
}

}  // namespace

int rori_ir_center_compile_code_dp(std::string_view dev_id, std::string_view parent,
                                   std::span<const std::string> keys, bool by_name, JSON_PTR& dps) {
    PRESS_S press;
    if (const int ret = look_up(dev_id, keys, press)) return ret;
    const int type = press.library->base.issueType;
    JSON_PTR made(cJSON_CreateObject());
    if (type == 1 || type == 2) {
        if (const int ret = add_items(press, made.get())) return ret;
    } else if (type == 3 || type == 4) {
        const JSON_PTR command = type == 3 ? command_of_texts(press)
                                           : command_of_objects(press, std::string(dev_id),
                                                                std::string(parent), by_name);
        cJSON_AddStringToObject(made.get(), "201", json_text(command).c_str());
    }
    dps = std::move(made);
    return OPRT_OK;
}

int rori_ir_center_raw_code_register(IR_RAW_CODE_CB take) {
    sink().set(std::move(take));
    return OPRT_OK;
}

int rori_ir_center_compile_code(std::string_view dev_id, std::span<const std::string> keys) {
    PRESS_S press;
    if (const int ret = look_up(dev_id, keys, press)) return ret;
    for (const TY_IR_LIB_KEY_S* key : press.keys) {
        const TY_IR_TIMECODE_S code = timecode_of(press, *key);
        TY_IR_RAW_CODE_S raw;
        for (int i = 0; i < code.send_count; i++)
            raw.codelist.insert(raw.codelist.end(), code.timings.begin(), code.timings.end());
        if (raw.codelist.empty()) {
            PR_ERR("compress ir_raw_code failed.");
            return OPRT_COM_ERROR;
        }
        if (raw.codelist.size() % 2 == 0) raw.codelist.push_back(LAST_MARK_US);
        sink().tell(raw, code.feq);
    }
    return OPRT_OK;
}
