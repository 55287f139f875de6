#include "infrared/blaster/ir_commands.h"

#include <algorithm>

#include "infrared/blaster/ir_remotes.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"

namespace {

using KEYS = std::span<const TY_IR_SEND_KEY_S>;

constexpr uint16_t CLUSTER_INFRARED = 0xE004;

int refuse(const char* why) {
    PR_ERR("%s", why);
    return OPRT_INVALID_PARM;
}

int send(const std::string& dev_id, IR_COMMAND_E command, const std::string& json) {
    if (!ir_blaster_exists(dev_id)) return refuse("device is not infrared remote control.");
    TY_APS_FRAME_S frame = ir_command_frame(dev_id, command);
    frame.data.assign(json.begin(), json.end());
    const int ret = rori_z3_send_zcl(frame);
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    return ret;
}

std::string count_and_delay(KEYS keys) {
    return R"("key_num":)" + std::to_string(keys.size()) + R"(,"delay":)" +
           std::to_string(keys[0].delay);
}

std::string each_key(KEYS keys, std::string (*members)(const TY_IR_SEND_KEY_S&)) {
    std::string text;
    for (int number = 0; const TY_IR_SEND_KEY_S& key : keys)
        text += ",\"key" + std::to_string(++number) + "\":{" + members(key) + '}';
    return text;
}

std::string as_known(const TY_IR_SEND_KEY_S& key) {
    return (key.key.empty() ? R"("keyids":)" + std::to_string(key.key_id)
                            : R"("keys":)" + json_quoted(key.key)) +
           R"(,"type":)" + std::to_string(key.type);
}

std::string as_code(const TY_IR_SEND_KEY_S& key) {
    if (key.type == 0) return R"("type":0,"key_code":)" + json_quoted(key.key_code);
    return R"("type":1,"key_code":")" + uni_base64_encode(key.code) + R"(","num":)" +
           std::to_string(key.send_count) + R"(,"freq":)" + std::to_string(key.freq);
}

int send_codes(const std::string& dev_id, KEYS keys) {
    PR_DEBUG("__rori_ir_send KEY CODE");
    for (const TY_IR_SEND_KEY_S& key : keys)
        if (key.key_code.empty() && key.code.empty()) return refuse("param is invalid.");
    const auto of_library = std::ranges::find(keys, 0, &TY_IR_SEND_KEY_S::type);
    if (of_library != keys.end() && of_library->head.empty()) return refuse("ir header error");
    const std::string header =
        of_library == keys.end() ? "" : R"(,"header":)" + json_quoted(of_library->head);
    return send(dev_id, IR_CMD_SEND_CODES,
                '{' + count_and_delay(keys) + header + each_key(keys, as_code) + '}');
}

}  // namespace

TY_APS_FRAME_S ir_command_frame(const std::string& dev_id, IR_COMMAND_E command) {
    return {.eui64 = rori_z3_eui64_of(dev_id).value_or(EUI64()),
            .clusterId = CLUSTER_INFRARED,
            .srcEp = 1,
            .dstEp = 0xFF,
            .cmdType = Z3_CMD_CLUSTER,
            .cmdId = command};
}

int ir_command_study(const std::string& dev_id, IR_STUDY_E mode) {
    return send(dev_id, IR_CMD_STUDY, R"({"study":)" + std::to_string(mode) + '}');
}

int ir_command_delete(const std::string& dev_id, const std::string& vir_id) {
    return send(dev_id, IR_CMD_DELETE, R"({"vir_id":)" + json_quoted(vir_id) + '}');
}

int __rori_ir_send(KEYS keys, const IR_DEV_PAIR_S& pair) {
    if (keys.empty() || pair.devid.empty()) return OPRT_OK;
    const IR_REMOTE_S* remote = ir_remote_find(pair.devid, pair.vir_devid);
    if (!remote || remote->state != IR_ON_BLASTER ||
        std::ranges::any_of(keys, &TY_IR_SEND_KEY_S::relearn))
        return send_codes(pair.devid, keys);
    PR_DEBUG("__rori_ir_send KEY VALUE");
    return send(pair.devid, IR_CMD_SEND_KEYS,
                R"({"vir_id":)" + json_quoted(pair.vir_devid) + ',' + count_and_delay(keys) +
                    each_key(keys, as_known) + '}');
}
