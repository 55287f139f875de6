#include "zigbee_svc/master_only/rori_z3_force_param_set.h"

#include <atomic>
#include <utility>

#include "rori_z3/host_link.h"
#include "rori_z3/needs/settings.h"
#include "rori_z3/needs/start.h"
#include "rori_z3/radio/radio.h"
#include "runtime/hex_text.h"
#include "runtime/log_call.h"
#include "runtime/tal_os.h"
#include "runtime/uni_codec.h"
#include "storage/rcd_db.h"

namespace {

constexpr char TABLE[] = "zb_force_param";
constexpr uint32_t TABLE_BYTES = 1024;
constexpr char POWER_KEY[] = "zb_tx_power";
constexpr int CHANNEL_TRIES = 3;
constexpr uint32_t CHANNEL_WAIT_MS = 1000;

std::atomic<bool> is_open = false;
std::atomic<int8_t> forced_dbm = 0;

template <class BYTE>
bool fits(int number, const char* name) {
    if (!std::in_range<BYTE>(number)) PR_ERR("%s %d is invalid.", name, number);
    return std::in_range<BYTE>(number);
}

int change_channel(uint8_t wanted) {
    uint8_t channel = 0;
    LOG_CALL(rori_z3_get_channel(channel));
    PR_NOTICE("Gw channel:%d change to :%d.", channel, wanted);
    for (int tries = 0; tries < CHANNEL_TRIES; ++tries) {
        LOG_CALL(rori_z3_set_channel(wanted));
        tal_system_sleep(CHANNEL_WAIT_MS);
        if (rori_z3_get_channel(channel) != 0 || channel != wanted) continue;
        rori_z3_gw_info_post_start();
        return 0;
    }
    PR_ERR("Gw channel change to %d fail", wanted);
    return OPRT_COM_ERROR;
}

}  // namespace

int rori_z3_force_param_init() {
    if (is_open) return 0;
    if (const int ret = rcd_db_create(TABLE, TABLE_BYTES)) {
        PR_ERR("rcd_db_create fail, %s ret:%d", TABLE, ret);
        return ret;
    }
    if (std::string power; rcd_entry_kv_read(TABLE, POWER_KEY, power) == 0 && power.size() == 1) {
        forced_dbm = int8_t(power[0]);
        PR_NOTICE("zigbee set force_tx_power %d", forced_dbm.load());
    }
    is_open = true;
    return 0;
}

int rori_z3_force_cca_set(int level) {
    if (!fits<uint8_t>(level, "cca_level")) return OPRT_COM_ERROR;
    PR_NOTICE("zigbee set cca_level: 0x%08x", unsigned(level));
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::cca, uint8_t(level)));
}

int8_t rori_z3_force_tx_power_get() {
    return forced_dbm;
}

int rori_z3_force_tx_power_set(int dbm) {
    if (!is_open) {
        PR_ERR("zigbee_force_param rcd not init.");
        return OPRT_COM_ERROR;
    }
    if (!fits<int8_t>(dbm, "tx_power")) return OPRT_COM_ERROR;
    const int8_t before_dbm = forced_dbm.exchange(int8_t(dbm));  // for 0 it is read back
    if (rori_z3_set_force_tx_power(dbm) != 0) {
        forced_dbm = before_dbm;
        return OPRT_COM_ERROR;
    }
    const int ret = rcd_entry_kv_write(TABLE, POWER_KEY, std::string(1, char(dbm)));
    if (ret != 0) PR_ERR("zigbee_force_param insert rcd fail, power: %d", dbm);
    return ret;
}

int rori_z3_force_channel_set(int channel, int flash_set) {
    if (channel != 0 && !rori_z3_is_channel(channel)) {
        PR_ERR("channel param is invalid, force channel set failed.");
        return OPRT_COM_ERROR;
    }
    if (flash_set != 0) {
        PR_ERR("param is invalid, force channel set failed.");
        return OPRT_COM_ERROR;
    }
    auto wanted = uint8_t(channel);
    if (wanted == 0 && rori_zigbee_read_app_channel(wanted) != 0) return OPRT_COM_ERROR;
    return change_channel(wanted);
}

int rori_z3_force_nwk_key_set(std::string_view hex_key) {
    if (hex_key.size() != 2 * sizeof(ZB_KEY) || !is_hex_text(hex_key)) {
        PR_ERR("key_len is invalid, len:%d", int(hex_key.size() / 2));
        return OPRT_COM_ERROR;
    }
    PR_NOTICE("set networkkey_force: ***");
    const std::vector<uint8_t> bytes = uni_ascs_to_hex(hex_key);
    const ZB_KEY key = ByteReader(bytes).array<sizeof(ZB_KEY)>();
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::force_key, key));
}

int rori_z3_force_nwk_fc_set(uint32_t counter) {
    PR_NOTICE("set networkfc_force: 0x%08X", unsigned(counter));
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::force_frame_counter, counter));
}

int rori_z3_force_nwk_seq_set(int sequence) {
    if (!fits<uint8_t>(sequence, "networkSeq_force")) return OPRT_COM_ERROR;
    PR_NOTICE("set networkSeq_force: %d", sequence);
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::force_key_sequence, uint32_t(sequence)));
}

int rori_z3_force_nwk_param_apply() {
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::force_apply));
}
