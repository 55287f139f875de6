// The mirroring rules on disk: one text under the id of each source.
//
// The table is opened at its first use. Results are those of the record store.
#pragma once

#include <functional>
#include <string>
#include <string_view>

constexpr std::string_view GW_DB_RCD_FILE_NAME_DP_SYNC_TRANSFER = "gw_rcd_dp_sync_transfer";

int gw_dp_sync_transfer_db_sto_init();
int gw_dp_sync_transfer_db_write(const std::string& rule_id, std::string_view text);
int gw_dp_sync_transfer_db_read(const std::string& rule_id, std::string& text);
int gw_dp_sync_transfer_db_delete(const std::string& rule_id);

// `take` may write and delete. A record that can't be read comes as an empty text.
int gw_dp_sync_transfer_db_read_all(
    const std::function<void(const std::string& rule_id, const std::string& text)>& take);
