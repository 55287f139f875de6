// The client of Wi-Fi devices and gateways on the LAN ("lpc"): it hears their
// broadcasts, and holds a TCP connection to each that its user wants. What is said
// over them is in lpc_commands.h.
//
// A device is a "node" from its first broadcast until it has been silent for 20 s.
// Its key and the wish to connect go with it.
//
// Call from any thread; nothing waits or calls back. Callbacks run on "lpc_con" with
// no lock held and may call back in; all devices wait meanwhile.
//
// Results: 0, or -6 for an id that is no node.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum RORI_LAN_PRO_EVENT_E : uint8_t {
    LPC_EVENT_JOIN = 0,    // known, and no connection is wanted
    LPC_EVENT_LEAVE = 1,   // no node any more
    LPC_EVENT_CON = 2,     // wanted and usable
    LPC_EVENT_DISCON = 3,  // wanted, but not usable
};

struct RORI_LAN_PRO_DEV_INFO_S {
    std::string id;
    RORI_LAN_PRO_EVENT_E event = LPC_EVENT_JOIN;
};

int rori_lan_pro_client_init();  // 0 also the second time

// Takes any datagram of the ports for broadcasts. `ip` is its sender, in host order.
void __lpc_bcast_recv(uint32_t ip, std::string_view datagram);
// The node goes, and its broadcasts count no more.
int rori_lan_pro_forbid_node(std::string_view virt_id);

// Of each change, in their order. It replaces the one before.
using RORI_LAN_PRO_EVENT_CB =
    std::function<void(RORI_LAN_PRO_EVENT_E event, const std::string& dev_id)>;
int rori_lan_pro_reg_dev_st_change_cb(RORI_LAN_PRO_EVENT_CB tell);

int rori_lan_pro_dev_list_get(std::vector<RORI_LAN_PRO_DEV_INFO_S>& lan_dev_list);
int rori_lan_pro_dev_info_get(std::string_view virt_id, RORI_LAN_PRO_DEV_INFO_S& dev_info);

struct RORI_LAN_PRO_DEV_PV_S {
    std::string pv;  // "3.3", "3.4" or "3.5": what is spoken with it
    bool is_new_ver = false;
};
int rori_lan_pro_dev_pv_get(std::string_view virt_id, RORI_LAN_PRO_DEV_PV_S& out);

// Another key replaces the connection. An empty cad version is an older device's.
int rori_lan_pro_localkey_set(std::string_view virt_id, std::string_view localkey);
int rori_lan_pro_cad_version_set(std::string_view virt_id, std::string_view cad_version);
struct RORI_LAN_PRO_DEV_ATTR_S {
    std::optional<std::string> localkey;
    std::optional<std::string> cad_version;
};
int rori_lan_pro_dev_attr_set(std::string_view virt_id, const RORI_LAN_PRO_DEV_ATTR_S& attr);

// A connection that fails or breaks is tried again after 6, 9 and 12 s, then not before
// the wish, the key, the address or the version has changed. The own id needs no socket.
int rori_lan_pro_need_connect_set(std::string_view virt_id, bool need_connect);
int rori_lan_pro_disconnect_all();  // no connection is wanted any more
