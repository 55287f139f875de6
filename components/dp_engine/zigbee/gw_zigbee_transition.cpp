#include "dp_engine/zigbee/gw_zigbee_transition.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "dp_engine/failure.h"
#include "dp_engine/store/device_file.h"
#include "dp_engine/store/dp_eng_pid_table.h"
#include "dp_engine/store/gw_matter_check_task.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "dp_engine/zigbee/admit.h"
#include "dp_engine/zigbee/gw_sub_dev_table_zigbee.h"
#include "dp_engine/zigbee/gw_zigbee_engr.h"
#include "dp_engine/zigbee/report.h"
#include "dp_engine/zigbee/send.h"
#include "gw_cntl/gw_cntl.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/ids.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_core.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

using DEV_ID = std::string_view;

struct STATE_S {
    std::mutex mtx;
    std::set<std::string> binding;         // devices whose bind looks for their file
    std::set<std::string> without_tables;  // whoever takes a device out sends them
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- endpoints and groups

int gw_zigbee_get_grp_index(DEV_ID dev_id, uint8_t endpoint, std::vector<int>& indexes) {
    const std::optional<ZG_SERVED_S> served = gw_zigbee_admit(dev_id);
    return served ? pro_data_grp_indexes(served->file->pro_data, endpoint, indexes)
                  : OPRT_COM_ERROR;
}

int gw_zigbee_get_grp_eps(DEV_ID dev_id, std::vector<uint8_t>& endpoints) {
    const std::optional<ZG_SERVED_S> served = gw_zigbee_admit(dev_id);
    return served ? pro_data_endpoints(served->file->pro_data, endpoints) : OPRT_COM_ERROR;
}

int gw_zigbee_get_ep_by_dp(DEV_ID dev_id, uint8_t dpid, uint8_t& endpoint) {
    const std::optional<ZG_SERVED_S> served = gw_zigbee_admit(dev_id);
    return served ? pro_data_ep_of_dp(served->file->pro_data, dpid, endpoint) : OPRT_COM_ERROR;
}

int gw_zigbee_is_fast_join_dev(DEV_ID dev_id, bool& is_fast) {
    const DEV_IF_PTR dev = gw_matter_engine_dev(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    is_fast = rori_z3_uddd2_is_fast_joined(dev->uddd2);
    return 0;
}

int gw_zigbee_get_hb_ep(DEV_ID dev_id, uint8_t& endpoint) {
    const std::optional<ZG_SERVED_S> served = gw_zigbee_admit(dev_id);
    if (!served || rori_z3_uddd2_is_fast_joined(served->dev->uddd2) || !served->file->mt_des)
        return OPRT_COM_ERROR;
    endpoint = UINT8_MAX;
    for (const MT_DES_EP_T& ep : served->file->mt_des->EPs)
        if (ep.EPID < endpoint) endpoint = uint8_t(ep.EPID);
    return 0;
}

// --- a device's life

int gw_zigbee_dev_register(DEV_ID, std::string_view, uint8_t) {
    return OPRT_COM_ERROR;  // nothing is known of it before its bind
}

template <class ITEM>
int send_table(DEV_ID dev_id, ZG_TABLE_T<ITEM> ZG_PRO_DATA_T::*which,
               int (*send)(const DEV_IF_S&, const ITEM&)) {
    const std::optional<ZG_SERVED_S> served = gw_zigbee_admit(dev_id);
    if (!served) return OPRT_COM_ERROR;
    const ZG_TABLE_T<ITEM>& table = served->file->pro_data.*which;
    if (table.error != 0) PR_ERR("Get zigbee pro_data fail, ret:%d.", table.error);
    for (const ITEM& item : table.items) (void)send(*served->dev, item);  // the others may do
    return table.error;
}

// False: it wasn't waiting, or somebody else has just taken it.
bool end_waiting(DEV_ID dev_id) {
    const std::lock_guard lock(state().mtx);
    return state().without_tables.erase(std::string(dev_id));
}

// A bind may have found no file long ago, before the last start.
void note_without_tables(std::string_view file_key) {
    (void)gw_subdev_dev_traversal_all([&](const DEV_IF_S& dev) {
        if (dev.tp != DEV_TYPE_ZIGBEE ||
            gw_matter_engine_product_key(dev, PRO_TYPE_ZIGBEE) != file_key)
            return 0;
        const std::lock_guard lock(state().mtx);
        if (!state().binding.contains(dev.id)) state().without_tables.insert(dev.id);
        return 0;
    });
}

void send_late_tables() {
    std::unique_lock lock(state().mtx);
    const std::set<std::string> waiting = state().without_tables;
    lock.unlock();
    for (const std::string& id : waiting) {
        if (!rori_iot_get_dev_if(id))
            end_waiting(id);
        else if (gw_zigbee_admit(id) && end_waiting(id))
            for (const auto send :
                 {gw_zigbee_read_attr_cfg, gw_zigbee_write_attr_cfg, gw_zigbee_report_cfg})
                (void)send(id);  // logged
    }
}

// 0 has the caller send the tables.
int gw_zigbee_dev_bind(DEV_ID dev_id) {
    std::unique_lock lock(state().mtx);
    state().binding.emplace(dev_id);
    lock.unlock();
    const int ret = gw_matter_engine_bind_trans_file(dev_id, PRO_TYPE_ZIGBEE);
    // Noted before the look, so that a file that arrives just now can't be missed.
    lock.lock();
    state().without_tables.emplace(dev_id);
    state().binding.erase(std::string(dev_id));
    lock.unlock();
    if (!gw_zigbee_admit(dev_id)) return ret;
    return end_waiting(dev_id) ? 0 : OPRT_COM_ERROR;
}

int gw_zigbee_dev_del(DEV_ID dev_id) {
    end_waiting(dev_id);
    if (!gw_mgr_get_engr_mode()) return transition_eng_del_device(dev_id, PRO_TYPE_ZIGBEE);
    PR_DEBUG("dp_engine engineer_mode not del file. %s", uni_printable(dev_id).c_str());
    return 0;
}

int gw_zigbee_reset() {
    PR_DEBUG("dp_engine clean all");
    LOG_CALL(gw_matter_engine_clean());
    return dp_eng_pid_table_reopen();
}

void __sub_device_pid_upgrade_callback(DEV_ID dev_id) {
    PR_DEBUG("%s", __func__);
    gw_matter_check_device(dev_id, PRO_TYPE_ZIGBEE);
}

// --- commands and queries

bool has_rule(const MATTER_DP_T& file, const Z3_CMD_S& cmd) {
    if (cmd.raw) return file.down_list.contains(cmd.raw->dpid);
    return std::ranges::any_of(
        cmd.obj->dps, [&](const OBJ_DP_S& dp) { return file.down_list.contains(dp.dpid); });
}

MATTER_FRAMES translate(const ZG_SERVED_S& served, const Z3_CMD_S& cmd) {
    const SecretsGuard guard(*served.dev);
    MATTER_FRAMES frames;
    const int ret = cmd.obj ? transition_eng_obj_dp_to_frame(*served.file, *cmd.obj, frames)
                            : transition_eng_raw_dp_to_frame(*served.file, *cmd.raw, frames);
    if (ret == 0) LOG_CALL(transition_eng_frames_filter(frames, FILTER_COM_PROTOCOL));
    return frames;
}

// Each gang of a device has a group of its own, behind that of the command.
int send_to_group(const ZG_SERVED_S& served, const MATTER_FRAME_T& frame, std::string_view mb_id) {
    uint8_t index = 0;
    (void)pro_data_grp_index_of_dp(served.file->pro_data, frame.dpid, index);  // or it stays 0
    std::optional<uint16_t> group = rori_z3_group_id_parse(mb_id);
    if (group) group = rori_z3_group_id_add(*group, index);
    if (!group) return OPRT_INVALID_PARM;
    PR_DEBUG("zigbee down groupId:%d + %d.", *group, index);
    return zigbee_dp_frame_down(*served.dev, frame, group);
}

int _query_dp_handle(const DP_QUERY_S& query, uint8_t mode, uint8_t origin) {
    if (mode != 1) {
        PR_DEBUG("_query_dp_handle invalid param ");
        return OPRT_INVALID_PARM;
    }
    const std::optional<ZG_SERVED_S> served = gw_zigbee_admit(query.cid);
    if (!served) return OPRT_COM_ERROR;
    int ret = OPRT_COM_ERROR;
    for (const uint8_t dpid : query.dpid) {
        MATTER_FRAME_T frame;
        ret = transition_send_read_frame(*served->file, dpid, frame);
        if (ret != 0) continue;
        PR_DEBUG(
            "dp_engine read attribute send dpid:%d, cluster:0x%04x, ep:0x%04x, "
            "attribut:0x%04x, query type:%d",
            dpid, frame.cid, frame.ep, frame.attrs[0].aid, origin);
        ret = _zigbee_frame_down(*served->dev, frame, origin);
    }
    return ret;
}

}  // namespace

int gw_zigbee_transition_register() {
    LOG_CALL(gw_sub_dev_table_zigbee_init(1));
    gw_matter_trans_file_set_added_cb([](std::string_view file_key) {
        note_without_tables(file_key);
        LOG_CALL(gw_matter_check_task_post(send_late_tables));
    });
    LOG_CALL(rori_z3_set_lua_operature({.get_grp_index = gw_zigbee_get_grp_index,
                                        .get_grp_eps = gw_zigbee_get_grp_eps,
                                        .get_ep_by_dp = gw_zigbee_get_ep_by_dp,
                                        .is_fast_join_dev = gw_zigbee_is_fast_join_dev,
                                        .get_hb_ep = gw_zigbee_get_hb_ep,
                                        .dev_register = gw_zigbee_dev_register,
                                        .dev_bind = gw_zigbee_dev_bind,
                                        .dev_del = gw_zigbee_dev_del,
                                        .data_down = gw_zigbee_data_down,
                                        .data_report = gw_zigbee_data_report,
                                        .write_attr_cfg = gw_zigbee_write_attr_cfg,
                                        .read_attr_cfg = gw_zigbee_read_attr_cfg,
                                        .report_cfg = gw_zigbee_report_cfg,
                                        .reset = gw_zigbee_reset,
                                        .dp_query = _query_dp_handle}));
    LOG_CALL(rori_z3_set_pid_operature(dp_eng_pid_table_get));
    LOG_CALL(app_agent_engr_reg_bind_cb(gw_zigbee_engr_bind_cb));
    LOG_CALL(gw_zigbee_engr_handlers_register());
    LOG_CALL(rori_iot_reg_subdev_schema_cb(__sub_device_pid_upgrade_callback));
    return 0;
}

int gw_zigbee_data_down(std::string_view dev_id, const Z3_CMD_S& cmd) {
    const std::optional<ZG_SERVED_S> served = gw_zigbee_admit(dev_id);
    // A lock's commands must go through its session.
    if (!served || rori_z3_uddd_is_encrypt(served->dev->uddd) || !has_rule(*served->file, cmd))
        return OPRT_COM_ERROR;
    const MATTER_FRAMES frames = translate(*served, cmd);
    if (frames.empty()) {
        PR_ERR(cmd.obj ? "dp trans fail." : "dp_engine raw_dp trans fail");
        return 0;
    }
    std::vector<uint8_t> endpoints;
    for (const MATTER_FRAME_T& frame : frames) {
        const int ret = cmd.dtt_tp() == DTT_SCT_MNC ? send_to_group(*served, frame, cmd.mb_id())
                                                    : zigbee_dp_frame_down(*served->dev, frame, {});
        if (ret == 0) endpoints.push_back(uint8_t(frame.ep));
    }
    if (!cmd.is_scene()) return 0;
    PR_DEBUG("DTT_SCT_SCENE ctrl add to ep_mark. cnt:%zu", endpoints.size());
    if (const int ret = __update_sce_list(dev_id, endpoints))
        PR_ERR("__update_sce_list err:%d", ret);
    return 0;
}

int gw_zigbee_read_attr_cfg(std::string_view dev_id) {
    return send_table(dev_id, &ZG_PRO_DATA_T::RTable, zigbee_read_attr_send);
}

int gw_zigbee_write_attr_cfg(std::string_view dev_id) {
    return send_table(dev_id, &ZG_PRO_DATA_T::WTable, zigbee_write_attr_send);
}

int gw_zigbee_report_cfg(std::string_view dev_id) {
    return send_table(dev_id, &ZG_PRO_DATA_T::CTable, zigbee_cfg_report_send);
}
