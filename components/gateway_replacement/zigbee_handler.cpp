#include "gateway_replacement/zigbee_handler.h"

#include <algorithm>

#include "gateway_replacement/archive/contents.h"
#include "gateway_replacement/archive/device_entries.h"
#include "gateway_replacement/archive/device_list.h"
#include "gateway_replacement/archive/staged.h"
#include "gateway_replacement/archive/take_over.h"
#include "gateway_replacement/gateway/handlers.h"
#include "gateway_replacement/states.h"
#include "rori_z3/network_state.h"
#include "runtime/hex_text.h"
#include "runtime/log_call.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_sto.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

NcpMinimum minimum;  // set before the lane runs

const CONTENTS_LIST ALL = {CONTENTS_DEVICE_TABLE, CONTENTS_ZONES,   CONTENTS_NETWORK,
                           CONTENTS_GP_SWITCHES,  CONTENTS_MARKERS, CONTENTS_RECORDS,
                           CONTENTS_USER_DEVICES};

int back_up(ARCHIVE& archive, uint16_t& app_ver) {
    app_ver = CONTENTS_APP_VER;
    const int ret = contents_collect(ALL, archive);
    PR_DEBUG("local config backup done.");
    return ret != 0 ? ret : contents_check(ALL, archive) ? 0 : OPRT_TAR_NO_FILE;
}

int back_up_done(int result) {
    PR_DEBUG("fault_replace back up done,result:%d.", result);
    return 0;
}

int remember_own_address(const TAL_ZG_NWK_DATA_S& network) {
    const std::string own = rori_z3_get_user_cfg_str();
    const std::string replaced = zb_eui64_text(network.eui64);
    PR_DEBUG("ncp_mac_cur:%s", own.c_str());
    PR_DEBUG("ncp_mac_fault:%s", replaced.c_str());
    if (own.empty() || uni_same_text(own, replaced)) return 0;
    const int ret = rori_gw_flt_rpl_ncp_mac_set(own);
    if (ret == 0) PR_DEBUG("ncp mac set success.");
    return ret;
}

int check(const BACKUP_S& backup, int& errcode) {
    PR_DEBUG("restore start,app_ver:%d", backup.app_ver);
    if (const NCP_CHECK_E radio = __ncp_version_check(minimum); radio != NCP_FIT) {
        errcode = radio;
        PR_ERR("restore validity check failed, errcode:%d", errcode);
        return OPRT_COM_ERROR;
    }
    if (!contents_check(ALL, backup.archive) || !archive_has_device_table(backup.archive))
        return OPRT_COM_ERROR;
    const std::optional<TAL_ZG_NWK_DATA_S> network = archive_network(backup.archive);
    return network ? remember_own_address(*network) : OPRT_COM_ERROR;
}

int restore_lock_key(const FLT_RPL_DEV_INF_S& dev) {
    if (rori_z3_uddd_is_encrypt(dev.uddd))
        PR_DEBUG("addr:%s is self encrypt dev", uni_printable(dev.id).c_str());
    else if (rex_lock_is_encrypt_dev(dev.uddd))
        PR_DEBUG("addr:%s is rex encrypt dev", uni_printable(dev.id).c_str());
    else
        return 0;

    SUBDEV_ENCRYPT_KEY key;
    if (dev.lock_key.size() != 2 * key.size() || !is_hex_text(dev.lock_key)) {
        PR_ERR("err:lock_key len:%d,is not %d", int(dev.lock_key.size()), int(2 * key.size()));
        return 0;  // it had none on the old gateway either
    }
    PR_DEBUG("id:%s,lock_key:%s", uni_printable(dev.id).c_str(), "***");
    std::ranges::copy(uni_ascs_to_hex(dev.lock_key), key.begin());
    return subdev_sto_encrypt_write(dev.id, key);
}

// The cloud may ask for the sync without a restore. Then the network is this gateway's own.
int read_network(BACKUP_S& kept) {
    const int ret = staged_read(STAGED_E::backup, kept);
    return ret == OPRT_NOT_FOUND
               ? contents_collect({CONTENTS_NETWORK, CONTENTS_GP_SWITCHES}, kept.archive)
               : ret;
}

int restore_stage2() {
    PR_DEBUG("restore lock config if exist.");
    for (const FLT_RPL_DEV_INF_S& dev : rori_gw_flt_rpl_dev_inf_traversal())
        if (const int ret = restore_lock_key(dev); ret != 0) return ret;

    PR_DEBUG("start restore z3");
    BACKUP_S kept;
    if (const int ret = read_network(kept); ret != 0) return ret;
    const TAKE_OVER_S outcome = take_over(kept.archive, TAKE_OVER_E::for_good);
    if (outcome.ret != 0 && outcome.replaced) LOG_CALL(host_network_file_remove());
    return outcome.ret;
}

int restore_done(int outcome) {
    PR_DEBUG("restore done");
    PR_NOTICE("%s", outcome == 0 ? "restore sucess." : "restore failed.");
    return 0;
}

}  // namespace

int rori_gw_fault_replace_zigbee_init(std::string_view min_version) {
    minimum.set(min_version);
    return rori_gw_fault_replace_handler_reg(
        {back_up, back_up_done, check, restore_stage2, restore_done});
}
