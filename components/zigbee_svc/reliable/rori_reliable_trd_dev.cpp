#include "zigbee_svc/reliable/rori_reliable_trd_dev.h"

#include "rori_z3/dp_record.h"
#include "rori_z3/hooks/local_control.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/z3_work.h"
#include "runtime/hex_text.h"
#include "runtime/log_call.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "zigbee_svc/locks/rori_encrypt.h"

namespace {

constexpr size_t PARENT_ID_CHARS = 16;
constexpr std::string_view INFIX = "-v-";
constexpr uint8_t CHILD_TYPE = 1;
constexpr size_t ADDR_BYTES = 2;
constexpr size_t HEAD_BYTES = 1 + ADDR_BYTES;
constexpr uint32_t CHILD_UDDD = 0x08120080;
constexpr char CHILD_VERSION[] = "1.0.0";
constexpr size_t PID_MIN_CHARS = 8, PID_MAX_CHARS = 16;

enum PARSED_E { IS_CHILD = 1, NO_CHILD_ID = -1, NO_PARENT = -2, NO_CHILD = -3 };

// Reads a head. Empty: it is cut, or of an unknown type.
std::string read_child_id(std::string_view parent_id, ByteReader& in) {
    const uint8_t type = in.u8();
    const auto addr = in.bytes(ADDR_BYTES);
    if (type != CHILD_TYPE) PR_ERR("error trd_dev_type = %d", type);
    if (type != CHILD_TYPE || !in.ok()) return {};
    const std::string digits = lower_hex(addr);
    return std::string(parent_id).append(INFIX).append(digits);
}

int send_to_parent(std::string_view parent_id, uint8_t cmd, const TRD_DEV_HEAD_S& head,
                   std::span<const uint8_t> data) {
    return gw_process_cmd(
        {.dev_id = std::string(parent_id),
         .cmd = cmd,
         .data = ByteWriter().be16(0).u8(head.type).bytes(head.addr).bytes(data).take()});
}

std::vector<std::string> children_of(std::string_view parent_id) {
    std::vector<std::string> ids;
    (void)subdev_core_dev_if_traversal([&](const DEV_IF_S& dev) {  // it ends with 0
        if (dev.tp == DEV_TYPE_ZIGBEE && rori_z3_uddd_is_bridge_child(dev.uddd) &&
            dev.id.starts_with(parent_id))
            ids.push_back(dev.id);
        return 0;
    });
    return ids;
}

// A child that is added again before its turn has a new node, and stays.
int unbind_later(const std::string& id) {
    return z3_cloud_post([id, node = subdev_core_find_node(id)] {
        if (subdev_core_find_node(id) != node) return;
        PR_DEBUG("delete dev: %s", id.c_str());
        if (const int ret = rori_iot_gw_unbind_dev(id)) PR_ERR("trd dev del err: %d.", ret);
    });
}

}  // namespace

int rori_reliable_trd_init() {
    return 0;  // the temporary threads are there already
}

const RELIABLE_TRD_OPS_S& rori_reliable_trd_get_ops() {
    static const auto* none = new RELIABLE_TRD_OPS_S;
    return *none;
}

// --- from the bridge

int rori_reliable_trd_dev_add(const DEV_IF_S& parent, std::span<const uint8_t> payload) {
    ByteReader in(payload);
    in.skip(RELIABLE_SEQ_BYTES);
    const uint8_t type = ByteReader(in).u8();
    const std::string id = read_child_id(parent.id, in);
    const std::string pid(text_of(in.rest()));
    if (type != CHILD_TYPE) {
        PR_ERR("trd dev add type[%d] error", type);
        return OPRT_COM_ERROR;
    }
    const auto is_printable = [](uint8_t c) { return c >= ' ' && c <= '~'; };
    if (pid.size() < PID_MIN_CHARS || pid.size() > PID_MAX_CHARS ||
        !std::ranges::all_of(pid, is_printable)) {
        PR_ERR("trd dev add buf len[%d] error", int(payload.size()));
        return OPRT_COM_ERROR;
    }
    PR_NOTICE("Trd Device add uddd:%08x, trd_dev_id:%s, pid:%s", unsigned(CHILD_UDDD), id.c_str(),
              pid.c_str());
    (void)rori_zigbee_lc_dev_join_notify(id, pid, CHILD_VERSION);  // always 0
    const int ret =
        rori_iot_gw_bind_dev_attr(DEV_TYPE_ZIGBEE, CHILD_UDDD, 0, id, pid, CHILD_VERSION);
    if (ret != 0) PR_ERR("trd dev add err: %d.", ret);
    return ret == 0 ? 0 : OPRT_COM_ERROR;
}

int rori_reliable_trd_dev_del(const DEV_IF_S& parent, std::span<const uint8_t> payload) {
    ByteReader in(payload);
    in.skip(RELIABLE_SEQ_BYTES);
    const std::string id = read_child_id(parent.id, in);
    if (id.empty() || in.left() != 1) {
        PR_ERR("trd dev del buf len[%d] error", int(payload.size()));
        return OPRT_COM_ERROR;
    }
    PR_NOTICE("Trd Device del id:%s", id.c_str());
    if (rori_iot_subdev_exist(id)) return unbind_later(id) == 0 ? 0 : OPRT_COM_ERROR;
    PR_DEBUG("Device not exists");
    return 0;
}

int rori_reliable_trd_get_dev_id(std::string_view parent_id, std::span<const uint8_t> payload,
                                 std::string& child_id, size_t& head_len) {
    ByteReader in(payload);
    const std::string id = read_child_id(parent_id, in);
    if (id.empty() || payload.size() < 2 * ADDR_BYTES + 1) {
        PR_ERR("trd_dev_addr_len err rpt_data_len = %d, trd_dev_type = %d", int(payload.size()),
               ByteReader(payload).u8());
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("get trd Device id:%s", id.c_str());
    child_id = id;
    head_len = HEAD_BYTES;
    return 0;
}

// --- to the bridge

int rori_reliable_trd_id_parse(std::string_view child_id, bool must_exist, TRD_DEV_HEAD_S* head) {
    constexpr size_t ADDR_AT = PARENT_ID_CHARS + INFIX.size();
    if (child_id.size() < ADDR_AT) {
        PR_DEBUG("trd_dev_id lenth error = %d.", int(child_id.size()));
        return NO_CHILD_ID;
    }
    const std::string_view digits = child_id.substr(ADDR_AT);
    if (digits.size() != 2 * ADDR_BYTES || !is_hex_text(digits)) {
        PR_ERR("trd_dev_id string lenth error = %d.", int(digits.size()));
        return NO_CHILD_ID;
    }
    if (!rori_iot_subdev_exist(child_id.substr(0, PARENT_ID_CHARS))) {
        PR_ERR("Father device not exists");
        return NO_PARENT;
    }
    if (must_exist && !rori_iot_subdev_exist(child_id)) {
        PR_ERR("son device not exists");
        return NO_CHILD;
    }
    if (head) *head = {CHILD_TYPE, uni_ascs_to_hex(digits)};
    return IS_CHILD;
}

int rori_reliable_trd_send(std::string_view child_id, uint8_t cmd, std::span<const uint8_t> data) {
    TRD_DEV_HEAD_S head;
    if (rori_reliable_trd_id_parse(child_id, false, &head) != IS_CHILD) return OPRT_INVALID_PARM;
    return send_to_parent(child_id.substr(0, PARENT_ID_CHARS), cmd, head, data);
}

int rori_reliable_trd_send_rsp(std::string_view parent_id, const TRD_DEV_HEAD_S& head) {
    if (parent_id.size() != PARENT_ID_CHARS) {
        PR_ERR("pram is null");
        return OPRT_INVALID_PARM;
    }
    if (head.type == 0 || head.addr.size() >= 4) {
        PR_ERR("pram is invalid trd_dev->type = %d, trd_dev->addr_len = %d", head.type,
               int(head.addr.size()));
        return OPRT_INVALID_PARM;
    }
    if (head.type != CHILD_TYPE || head.addr.size() != ADDR_BYTES) {
        PR_ERR("build trd head err.");
        return OPRT_COM_ERROR;
    }
    // It is called for a frame of the bridge, and other frames wait behind that.
    return z3_work_post([id = std::string(parent_id), head] {
        LOG_CALL(send_to_parent(id, RELIABLE_CHILD_INFO_REQ, head, {}));
    });
}

int rori_reliable_trd_dp_down(std::string_view child_id, std::span<const uint8_t> records) {
    if (records.size() < Z3_DP_HEAD_BYTES) return OPRT_INVALID_PARM;
    return rori_reliable_trd_send(child_id, RELIABLE_CHILD_DP_SET, records);
}

int rori_reliable_trd_dev_query(std::string_view child_id) {
    return rori_reliable_trd_send(child_id, RELIABLE_CHILD_QUERY);
}

int rori_reliable_trd_dev_match(std::string_view dev_id, int result) {
    const int parsed = rori_reliable_trd_id_parse(dev_id, false, nullptr);
    if (parsed == NO_CHILD_ID) return 0;
    if (parsed != IS_CHILD) {
        PR_ERR("match type trd device, cid:%s, not hander", uni_printable(dev_id).c_str());
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("match type trd device, cid:%s.", uni_printable(dev_id).c_str());
    const uint8_t is_bound[] = {result == 0};
    LOG_CALL(rori_reliable_trd_send(dev_id, RELIABLE_CHILD_BOUND, is_bound));
    return 0;
}

int rori_reliable_trd_dev_del_match(std::string_view child_id) {
    const int parsed = rori_reliable_trd_id_parse(child_id, false, nullptr);
    if (parsed == NO_CHILD_ID) return OPRT_COM_ERROR;
    if (parsed != IS_CHILD) {
        PR_DEBUG("match trd device del, cid:%s, not hander.", uni_printable(child_id).c_str());
        return 0;
    }
    PR_DEBUG("match trd device del, cid:%s.", uni_printable(child_id).c_str());
    LOG_CALL(rori_reliable_trd_send(child_id, RELIABLE_CHILD_REMOVE));
    return 0;
}

// --- children follow their bridge

int rori_reliable_trd_clean_list(std::string_view parent_id) {
    PR_DEBUG("trd_dev: clean list, father:%s", std::string(parent_id).c_str());
    const std::vector<std::string> children = children_of(parent_id);
    for (const std::string& id : children) {
        PR_DEBUG("unbind trd dev: %s", id.c_str());
        if (const int ret = unbind_later(id)) return ret;
    }
    PR_DEBUG("trd_dev: clean list end, cnt = %d", int(children.size()));
    return 0;
}

void rori_reliable_trd_father_online_update(std::string_view parent_id, bool online) {
    PR_DEBUG("father_dev[%s] is onlie stat change to %d, update all trd dev stat",
             std::string(parent_id).c_str(), online);
    for (const std::string& id : children_of(parent_id)) {
        PR_DEBUG("set offline stat trd dev: %s", id.c_str());
        LOG_CALL(rori_iot_dev_online_stat_update(id, online, false));
    }
}

int rori_reliable_trd_father_check(std::string_view child_id) {
    const std::string parent_id(child_id.substr(0, PARENT_ID_CHARS));
    if (!rori_iot_subdev_exist(parent_id)) {
        PR_WARN("father_dev[%s] is not exist, clean list", parent_id.c_str());
        return rori_reliable_trd_clean_list(parent_id);
    }
    bool online = false;
    if (rori_iot_get_dev_online_status(parent_id, online) == 0 && online)
        return rori_iot_fresh_dev_hb(child_id);
    if (rori_iot_get_dev_online_status(child_id, online) != 0 || online)
        rori_reliable_trd_father_online_update(parent_id, false);
    return 0;
}
