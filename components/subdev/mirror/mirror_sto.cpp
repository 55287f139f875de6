#include "subdev/mirror/mirror_sto.h"

#include "subdev/mirror/rule_store.h"

namespace {

constexpr RULE_STORE_S STORE = {GW_DB_RCD_FILE_NAME_DP_SYNC_TRANSFER, 65536,
                                "gw_dp_sync_transfer_db"};

}  // namespace

int gw_dp_sync_transfer_db_sto_init() {
    return STORE.open();
}

int gw_dp_sync_transfer_db_write(const std::string& rule_id, std::string_view text) {
    return STORE.write(rule_id, text);
}

int gw_dp_sync_transfer_db_read(const std::string& rule_id, std::string& text) {
    return STORE.read(rule_id, text);
}

int gw_dp_sync_transfer_db_delete(const std::string& rule_id) {
    return STORE.remove(rule_id);
}

int gw_dp_sync_transfer_db_read_all(
    const std::function<void(const std::string& rule_id, const std::string& text)>& take) {
    return STORE.read_all([&](const auto& rule_id, const auto& text) {
        take(rule_id, text);
        return 0;
    });
}
