#include "zigbee_svc/master_only/rori_z3_dev_info_sto.h"

#include <atomic>

#include "rori_z3/needs/settings.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "storage/rcd_db.h"
#include "subdev/subdev_api.h"

namespace {

// A record is {low-power flag, device id, time-out in seconds}.
constexpr char TABLE[] = "zig_ifo_sto_file";
constexpr size_t ID_BYTES = 36;
constexpr uint32_t RECORD_BYTES = 4 + ID_BYTES + 4;
constexpr int RECORDS_MIN = 100;
constexpr uint32_t HEARTBEAT_QUERIES = 4;

std::atomic<bool> is_open = false;

// Room for one more: a record is replaced only where both values fit.
int open_table() {
    const int ret =
        rori_z3_dev_info_sto_init(uint32_t(std::max(subdev_limit_get_max(), RECORDS_MIN)) + 1);
    if (ret != 0) PR_ERR("rori_z3_dev_info_sto_init fail, ret:%d", ret);
    return ret;
}

int read_timeout(std::string_view dev_id, uint32_t& timeout_s) {
    std::string record;
    if (const int ret = rcd_entry_kv_read(TABLE, dev_id, record)) return ret;
    if (record.size() != RECORD_BYTES) return OPRT_RCD_DAMAGED;
    timeout_s = ByteReader(record.substr(RECORD_BYTES - 4)).le32();
    return 0;
}

}  // namespace

int rori_z3_dev_info_sto_init(uint32_t max_node_count) {
    if (is_open) return 0;
    const uint32_t size = max_node_count * RECORD_BYTES;
    if (const int ret = rcd_db_create(TABLE, size)) {
        PR_ERR("rcd_db_create fail, ret:%d", ret);
        return ret;
    }
    is_open = true;
    PR_DEBUG("create dev info sto success, max_node_count = %d size = %d.", int(max_node_count),
             int(size));
    return 0;
}

int rori_z3_dev_info_sto_set(std::string_view dev_id, uint32_t hb_timeout_s, bool low_power) {
    int ret = open_table();
    if (uint32_t stored_s = 0; ret == 0 && read_timeout(dev_id, stored_s) == 0)
        if (stored_s == hb_timeout_s) return 0;

    ByteWriter record;
    record.le32(low_power).padded_text(dev_id, ID_BYTES).le32(hb_timeout_s);
    if (ret == 0) ret = rcd_entry_kv_write(TABLE, dev_id, text_of(record.view()));
    if (ret != 0) PR_ERR("rcd_entry_kv_write fail, ret:%d", ret);
    LOG_CALL(rori_iot_set_dev_hb_cfg(dev_id, hb_timeout_s, HEARTBEAT_QUERIES, low_power));
    PR_DEBUG("hb_set %s , time = %d, is_low = %u", std::string(dev_id).c_str(), int(hb_timeout_s),
             low_power);
    return ret;
}

int rori_z3_dev_info_sto_get(std::string_view dev_id, uint32_t& hb_timeout_s) {
    if (const int ret = open_table()) return ret;
    const std::string id(dev_id);
    const int ret = read_timeout(id, hb_timeout_s);
    if (ret != 0)
        PR_DEBUG("rcd_entry_kv_read fail, %s:%d", id.c_str(), ret);
    else
        PR_DEBUG("%s get dev info sto success.", id.c_str());
    return ret;
}

int rori_z3_dev_info_sto_del(std::string_view dev_id) {
    if (const int ret = open_table()) return ret;
    const int ret = rcd_entry_kv_delete(TABLE, dev_id);
    if (ret != 0)  // most devices have no record
        PR_AT_LEVEL(ret == OPRT_NOT_FOUND ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR,
                    "rcd_entry_kv_delete fail, ret:%d", ret);
    else
        PR_DEBUG("%s delete dev info sto success.", std::string(dev_id).c_str());
    return ret;
}
