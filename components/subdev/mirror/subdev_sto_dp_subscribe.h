// The rules of subdev_dp_subscribe.h on disk. As rule_store.h; -2 for an empty argument.
#pragma once

#include "subdev/mirror/rule_store.h"

constexpr std::string_view GW_DB_RCD_FILE_NAME_DP_SUBSCRIBE = "gw_rcd_dp_subscscribe";

int gw_dp_subscscribe_db_sto_init();
int gw_dp_subscscribe_db_write(const std::string& rule_id, std::string_view text);
int gw_dp_subscscribe_db_read(const std::string& rule_id, std::string& text);
int gw_dp_subscscribe_db_delete(const std::string& rule_id);
int gw_dp_subscscribe_db_drop();  // 0 also when it is not open
int gw_dp_subscscribe_db_traverse(const RULE_STORE_S::TAKE_CB& trave_all_cb);
