// Named stores of texts: record sets (storage/rcd_db.h) with the panel's usual options.
//
// Each holds 1 MiB, encrypted and with a backup. Call from any thread. Results are the
// record store's; -2 for an empty name or key.
#pragma once

#include <functional>
#include <string>
#include <string_view>

int rcd_encap_create(std::string_view name);  // or opens it
int rcd_encap_delete(std::string_view name);  // 0 whatever comes of it

int rcd_encap_add_obj(std::string_view name, std::string_view key, std::string_view text);
int rcd_encap_del_obj(std::string_view name, std::string_view key);

// Oldest first. The function may change the store.
using RCD_ENCAP_VISIT_CB = std::function<void(const std::string& key, const std::string& text)>;
int rcd_encap_traversal_all_obj(std::string_view name, const RCD_ENCAP_VISIT_CB& traversal_cb);
