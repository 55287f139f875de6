#include "dp_engine/zigbee/gw_sub_dev_table_zigbee.h"

#include <atomic>
#include <map>
#include <mutex>

#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"

namespace {

constexpr char TABLE[] = "sub_zg_dev";
constexpr uint32_t ID_FIELD = 33, RECORD_BYTES = 160;

struct ZG_SUB_DEV_TABLE_S {
    std::atomic<bool> is_open = false;
    std::mutex mtx;                                    // guards elements
    std::map<std::string, ZG_SUB_DEV_ELE_S> elements;  // by id
};

// Never destroyed: threads may still use it while the process exits.
ZG_SUB_DEV_TABLE_S& zigbee_sub_dev_table() {
    static auto* table = new ZG_SUB_DEV_TABLE_S;
    return *table;
}

}  // namespace

int gw_sub_dev_table_zigbee_init(int node_count) {
    if (const int ret = gw_sub_zg_rcd_init(node_count); ret != 0) {
        PR_ERR("Zigbee device rcd init fail, ret:%d.", ret);
        return ret;
    }
    PR_INFO("Zigbee sub device map reload from rcd start.");
    const int ret = gw_sub_zg_dev_reload();
    if (ret != 0) PR_ERR("Zigbee sub device map reload from rcd, fail:%d.", ret);
    PR_INFO("Zigbee sub device map reload from rcd end.");
    return ret;
}

int gw_sub_zg_rcd_init(int node_count) {
    if (zigbee_sub_dev_table().is_open) return OPRT_COM_ERROR;
    const uint32_t size = uint32_t(node_count) * RECORD_BYTES;
    if (const int ret = rcd_db_create(TABLE, size); ret != 0) {
        PR_ERR("Gw_sub_zg_rcd init fail, ret:%d", ret);
        return ret;
    }
    PR_DEBUG("create sub_zg_table sto success, max_node_count = %d size = %u.", node_count, size);
    zigbee_sub_dev_table().is_open = true;
    return 0;
}

int gw_sub_zg_dev_reload() {
    std::vector<std::string> keys;
    if (const int ret = rcd_entry_keys_get(TABLE, keys); ret != 0) {
        PR_ERR("Sub_dev_rcd get number fail, ret:%d", ret);
        return ret;
    }
    PR_DEBUG("Sub_dev_rcd number:%zu", keys.size());
    PR_DEBUG(
        "=============================Reload Zigbee device from db "
        "START==============================");
    for (const std::string& key : keys) {
        std::string value;
        if (rcd_entry_kv_read(TABLE, key, value) != 0 || value.size() != RECORD_BYTES) continue;
        ByteReader in(value);
        const ZG_SUB_DEV_ELE_S element = {std::string(in.padded_text(ID_FIELD)),
                                          std::string(in.padded_text(in.left()))};
        PR_DEBUG("Reload dev to map: key:%s data{id:%s, file_name:%s}", uni_printable(key).c_str(),
                 uni_printable(element.id).c_str(), uni_printable(element.file_name).c_str());
        LOG_CALL(gw_sub_zg_dev_add(element));
    }
    PR_DEBUG(
        "=============================Reload Zigbee device from db "
        "STOP==============================");
    return 0;
}

int gw_sub_zg_dev_add(const ZG_SUB_DEV_ELE_S& element) {
    ZG_SUB_DEV_TABLE_S& table = zigbee_sub_dev_table();
    std::unique_lock lock(table.mtx);
    table.elements[element.id] = element;
    lock.unlock();
    PR_DEBUG("Dev:%s add to zigbee_sub_dev_table success.", uni_printable(element.id).c_str());
    return 0;
}
