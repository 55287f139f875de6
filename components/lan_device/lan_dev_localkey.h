// The local keys of the devices that this panel has met as the cluster's master.
//
// Wishes are gathered for a second, and one request asks the cloud for all keys that
// are known or wanted. Without the cloud, or after three failures 3 s apart, the
// connection-info callback of rori_lan_dev.h is asked, which this file defines; where
// that has none, the stored key serves. Up to 64 keys are stored, encrypted.
//
// Call from any thread; nothing waits. Both callbacks run on a temporary thread with
// no lock held.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "lan_device/rori_lan_dev.h"

int rori_lan_dev_localkey_mod_init();  // a store that can't be read is no failure

void rori_lan_dev_localkey_add_node(const std::string& dev_id);  // a reply will come
void rori_lan_dev_localkey_del_node(const std::string& dev_id);  // one with a key stays

struct LAN_DEV_KEY_REPLY_S {
    std::string id;
    LAN_DEV_CON_INFO_S info;  // an empty key: there is none
    bool changed = false;     // by the cloud's answer; then it is told also unasked
    bool answered = false;    // the cloud has spoken of this device
};
using LAN_DEV_KEY_CB = std::function<void(const std::vector<LAN_DEV_KEY_REPLY_S>& replies)>;
void rori_lan_dev_reg_localkey_get_cb(LAN_DEV_KEY_CB tell);

// -6: it has no key, or the cloud has refused it.
int rori_lan_dev_localkey_get(std::string_view dev_id, LAN_DEV_CON_INFO_S& key_cache);
