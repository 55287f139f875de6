#include "rori_z3/own_cluster/descriptor_update.h"

#include "rori_z3/clusters.h"
#include "rori_z3/host_link.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/join/models.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr uint8_t CMD_UPDATE = 0;
constexpr uint8_t RECORD_NAME = 0;
constexpr uint8_t RECORD_STATUS = 1;

enum STATUS_E : uint8_t { UPDATED = 0, BAD_CMD = 1, BAD_NAME = 2, NOT_STORED = 3, BAD_RECORD = 4 };

struct WORDS_S {
    uint32_t uddd = 0;
    uint32_t uddd2 = 0;
};

WORDS_S flags_of(const TYP5_ABILITIES& abilities) {
    WORDS_S flags;
    bool is_oem = false;
    rori_z3_typ5_abilities_apply(abilities, flags.uddd, flags.uddd2, is_oem);
    return flags;
}

WORDS_S updated(WORDS_S old, const TYP5_ABILITIES& abilities) {
    TYP5_ABILITIES every;
    every.fill(0xFF);
    const WORDS_S all = flags_of(every);
    const WORDS_S set = flags_of(abilities);
    return {(old.uddd & ~all.uddd) | set.uddd, (old.uddd2 & ~all.uddd2) | set.uddd2};
}

// Commands are encrypted by the queue of the acknowledged ones, so it takes both.
bool ends_encryption(uint32_t before, uint32_t after) {
    if (!rori_z3_uddd_is_encrypt(before)) return false;
    return !rori_z3_uddd_is_encrypt(after) ||
           (rori_z3_uddd_reliable_ver(before) != 0 && rori_z3_uddd_reliable_ver(after) == 0);
}

STATUS_E take_name(std::string_view name, const std::string& dev_id, WORDS_S old) {
    PR_DEBUG("dev_id:%s\told uddd:%0x,old uddd2:%0x.", dev_id.c_str(), unsigned(old.uddd),
             unsigned(old.uddd2));
    PR_DEBUG("manuName = %s.", uni_printable(name).c_str());
    std::string pid;
    TYP5_ABILITIES abilities{};
    if (!rori_z3_typ5_manu_name_parse(name, pid, Z3_MAX_PID, abilities)) {
        PR_ERR(" TYP5 Manu name error: %s.", uni_printable(name).c_str());
        return BAD_NAME;
    }
    PR_DEBUG(" TYP5 Manu match:pid:%s ability:%s.", uni_printable(pid).c_str(),
             uni_hex_to_ascs(abilities).c_str());

    const WORDS_S words = updated(old, abilities);
    PR_DEBUG("new uddd:%0x,new uddd2:%0x.", unsigned(words.uddd), unsigned(words.uddd2));
    if (ends_encryption(old.uddd, words.uddd)) {
        PR_ERR("set uddd failed. %s stays encrypted", dev_id.c_str());
        return NOT_STORED;
    }
    if (gw_subdev_set_uddd_uddd2(dev_id, words.uddd, words.uddd2) == 0) return UPDATED;
    PR_ERR("set uddd2 failed.");
    return NOT_STORED;
}

STATUS_E take(const TY_APS_FRAME_S& frame, std::string_view dev_id, WORDS_S old) {
    if (frame.cmdId != CMD_UPDATE) {
        PR_ERR("don't support cmdid:%0x.", frame.cmdId);
        return BAD_CMD;
    }
    ByteReader in(frame.data);
    const uint8_t record = in.u8();
    if (!in.ok() || record != RECORD_NAME) {
        PR_ERR("don't support type:%0x.", record);
        return BAD_RECORD;
    }
    return take_name(in.padded_text(in.left()), std::string(dev_id), old);
}

}  // namespace

int rori_z3_typ5_uddd_update(const TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd,
                             uint32_t uddd2) {
    const STATUS_E status = take(frame, dev_id, {uddd, uddd2});
    return rori_z3_send_zcl(rori_z3_frame_to(frame.eui64, Z3_CLUSTER_ABILITIES, Z3_CMD_CLUSTER,
                                             CMD_UPDATE, {RECORD_STATUS, status}));
}
