#include "infrared/ir_send_forms.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"

namespace {

constexpr int MISSING = -9;
constexpr int NO_HEAD = 254;
constexpr int CODES_MAX = 10;
constexpr int TEXTS_MAX = 4;
constexpr int DATA_LIBRARY = 0, DATA_LEARNED = 2;

int refuse(int code, const char* why) {
    PR_ERR("%s", why);
    return code;
}

const cJSON* key_of(const cJSON* command, int number) {
    return cJSON_GetObjectItem(command, ("key" + std::to_string(number)).c_str());
}

uint16_t word_of(int number) {
    return uint16_t(std::clamp(number, 0, int{UINT16_MAX}));
}

IR_TIMINGS learned_timings(std::string_view base64) {
    IR_TIMINGS timings = ir_code_timings_of(ir_code_learned_bytes(base64));
    for (uint16_t& timing : timings) timing = std::min(timing, IR_PULSE_MAX_US);
    return timings;
}

// --- version 3

int read_code(const cJSON* item, const std::string& head, TY_IR_SEND_KEY_S& key) {
    key.relearn = cJSON_IsTrue(cJSON_GetObjectItem(item, "relearn"));
    key.key_id = json_int(item, "key_id");
    key.key = json_string(item, "key");
    if (!json_has_number(item, "data_type")) return refuse(OPRT_INVALID_PARM, "data_type no find");
    if (!json_find_text(item, "data")) return refuse(OPRT_INVALID_PARM, "data no find");

    const int data_type = json_int(item, "data_type");
    if (data_type == DATA_LIBRARY) {
        key.head = head;
        key.key_code = json_string(item, "data");
    } else if (data_type == DATA_LEARNED) {
        key.type = 1;
        key.code = ir_code_learned_bytes(json_string(item, "data"));
        key.freq = IR_LEARNED_HZ;
        key.send_count = 1;
        if (key.code.empty()) return refuse(OPRT_INVALID_PARM, "b64 dec err");
    } else {
        PR_ERR("ir data type err");  // a blaster may still know it by its id
    }
    return OPRT_OK;
}

// --- no version

int read_text(std::string text, const std::string& head, TY_IR_TIMECODE_S& key) {
    const char mode = text[0];
    text.erase(0, 1);
    std::erase_if(text, [](unsigned char c) { return std::isspace(c); });
    if (mode == '0') {
        if (head.empty()) return refuse(NO_HEAD, "head null");
        (void)rori_ir_lib2timecode(head, text, key);  // else it has no timings
    } else if (mode == '1') {
        key.timings = learned_timings(text);
    } else {
        PR_ERR("unkown mode:%d", mode);
    }
    return OPRT_OK;
}

// --- version 4

struct RULE_S {
    IR_TIMINGS bit[2];  // mark and space of a 0 and of a 1
    IR_TIMINGS frame;   // the fixed parts, and 0 where bits go; empty: the rule is unfit
    size_t bits = 0;
};

IR_TIMINGS numbers_of(const cJSON* object, const char* member) {
    const cJSON* array = cJSON_GetObjectItem(object, member);
    IR_TIMINGS numbers;
    for (const cJSON* item = cJSON_IsArray(array) ? array->child : nullptr; item; item = item->next)
        numbers.push_back(word_of(item->valueint));
    return numbers;
}

RULE_S read_rule(const std::string& text) {
    const JSON_PTR json(cJSON_Parse(text.c_str()));
    RULE_S rule = {{numbers_of(json.get(), "log0"), numbers_of(json.get(), "log1")}, {}};
    const int length = json_int(json.get(), "tl");
    const int bits = json_int(json.get(), "dl") / 2;
    if (length <= 0 || length > int(IR_TIMINGS_MAX) || bits <= 0) {
        PR_DEBUG("t_len or d_bit_len is 0 :%d,%d", length, bits);
        return {};
    }
    if (rule.bit[0].size() < 2 || rule.bit[1].size() < 2) return {};
    PR_DEBUG("log0:%d-%d log1:%d-%d tl:%d dl:%d", rule.bit[0][0], rule.bit[0][1], rule.bit[1][0],
             rule.bit[1][1], length, 2 * bits);
    rule.bits = size_t(bits);
    rule.frame.resize(size_t(length));
    const cJSON* part = nullptr;
    cJSON_ArrayForEach(part, cJSON_GetObjectItem(json.get(), "fl")) {
        const int offset = json_int(part, "o", -1);
        const IR_TIMINGS fixed = numbers_of(part, "v");
        if (offset < 0 || std::ssize(fixed) > length - offset) return {};
        std::ranges::copy(fixed, rule.frame.begin() + offset);
    }
    return rule;
}

int read_bits(const cJSON* item, const RULE_S& rule, TY_IR_TIMECODE_S& key) {
    if (rule.frame.empty()) return OPRT_INVALID_PARM;
    if (!json_has_number(item, "cnt")) return refuse(MISSING, "not find cnt item!");
    const std::vector<uint8_t> data = ir_code_hex_bytes(json_string(item, "data"));
    if (rule.bits > 8 * data.size()) return OPRT_INVALID_PARM;

    key.send_count = uint8_t(std::clamp(json_int(item, "cnt"), 0, int{UINT8_MAX}));
    key.timings = rule.frame;
    for (size_t slot = 0, bit = 0; bit < rule.bits && slot + 1 < key.timings.size(); slot++) {
        if (key.timings[slot] != 0) continue;
        const IR_TIMINGS& pair = rule.bit[data[bit / 8] >> (7 - bit % 8) & 1];
        key.timings[slot] = pair[0];
        key.timings[++slot] = pair[1];
        bit++;
    }
    return OPRT_OK;
}

}  // namespace

int ir_send_read_codes(const cJSON* command, std::vector<TY_IR_SEND_KEY_S>& keys) {
    const int count = json_int(command, "key_num");
    if (count < 1) return refuse(OPRT_INVALID_PARM, "key_num no find");
    if (count > CODES_MAX) PR_ERR("key_num  over max is:%d", count);
    if (!json_find_text(command, "head")) PR_ERR("head not find");
    if (!json_has_number(command, "delay")) return refuse(OPRT_INVALID_PARM, "delay no find");

    std::vector<TY_IR_SEND_KEY_S> read(size_t(std::min(count, CODES_MAX)));
    for (int found = 0; TY_IR_SEND_KEY_S & key : read) {
        const cJSON* item = key_of(command, found + 1);
        if (!cJSON_IsObject(item)) {
            PR_ERR("key find and key num not equality--find:%d---key_num:%d", found, count);
            return OPRT_INVALID_PARM;
        }
        key.delay = json_int(command, "delay");
        if (const int ret = read_code(item, json_string(command, "head"), key)) return ret;
        found++;
    }
    keys = std::move(read);
    return OPRT_OK;
}

int ir_send_read_texts(const cJSON* command, std::vector<TY_IR_TIMECODE_S>& keys) {
    if (const int type = json_int(command, "type", -1); type != 0) {
        PR_ERR("ir type:%d not support", type);
        PR_ERR("get ir config error:%d", OPRT_COM_ERROR);
        return OPRT_COM_ERROR;
    }
    const uint16_t delay = word_of(json_int(command, "delay"));
    std::vector<TY_IR_TIMECODE_S> read;
    for (int number = 1; number <= TEXTS_MAX; number++) {
        const char* text = cJSON_GetStringValue(key_of(command, number));
        if (!text) continue;
        if (const int ret = read_text(text, json_string(command, "head"), read.emplace_back())) {
            PR_ERR("get ir code error:%d", ret);
            return ret;
        }
        read.back().delay = delay;
    }
    if (read.empty()) return refuse(OPRT_COM_ERROR, "key_num error");
    PR_DEBUG("type:%d delay:%d key_num:%d", 0, delay, int(read.size()));
    keys = std::move(read);
    return OPRT_OK;
}

int ir_send_read_rule(const cJSON* command, std::vector<TY_IR_TIMECODE_S>& keys) {
    if (!json_has_number(command, "size")) return refuse(MISSING, "not find size item!");
    if (!json_has_number(command, "feq")) return refuse(MISSING, "not find feq item!");
    if (!json_has_number(command, "delay")) return refuse(MISSING, "not find delay item!");
    const int count = json_int(command, "size");
    if (count < 1) return OPRT_INVALID_PARM;
    const RULE_S rule = read_rule(json_string(command, "rule"));

    std::vector<TY_IR_TIMECODE_S> read;
    while (std::ssize(read) < count) {
        const cJSON* item = key_of(command, int(read.size()) + 1);
        if (!cJSON_IsObject(item)) return OPRT_INVALID_PARM;
        if (!json_find_text(item, "data")) return refuse(MISSING, "not find data item!");
        TY_IR_TIMECODE_S& key = read.emplace_back();
        if (cJSON_IsTrue(cJSON_GetObjectItem(item, "stu"))) {
            key.timings = learned_timings(json_string(item, "data"));
            if (key.timings.empty()) return refuse(OPRT_INVALID_PARM, "b64 dec err");
            continue;
        }
        key.feq = uint32_t(std::max(json_int(command, "feq"), 0));
        key.delay = word_of(json_int(command, "delay"));
        if (const int ret = read_bits(item, rule, key)) return ret;
    }
    keys = std::move(read);
    return OPRT_OK;
}
