#include "svc_rori_lan_pro_client/rori_lan_pro_client.h"

#include <utility>

#include "lan/lan_frame.h"
#include "runtime/steps.h"
#include "runtime/types.h"
#include "svc_rori_lan_pro_client/lpc_key_pro.h"
#include "svc_rori_lan_pro_client/lpc_loop.h"
#include "svc_rori_lan_pro_client/lpc_nodes.h"

namespace {

int update(std::string_view virt_id, const LPC_NODE_CHANGE_CB& change) {
    const int ret = rori_lan_pro_client_db_update(virt_id, change);
    if (ret != OPRT_OK)
        PR_ERR("call %s return %d", "rori_lan_pro_client_db_update(virt_id, &up_data, &is_update)",
               ret);
    return ret;
}

}  // namespace

int rori_lan_pro_client_init() {
    const STEP_S steps[] = {
        {"call lpc_key_pro_init() return ", lpc_key_pro_init},
        {"call rori_lan_pro_client_connet_init() return ", rori_lan_pro_client_connet_init},
    };
    return run_steps(steps);
}

int rori_lan_pro_dev_list_get(std::vector<RORI_LAN_PRO_DEV_INFO_S>& lan_dev_list) {
    lan_dev_list.clear();
    for (const LPC_NODE_S& node : rori_lan_pro_client_db_get_list())
        lan_dev_list.push_back({node.id, node.event()});
    return OPRT_OK;
}

int rori_lan_pro_dev_info_get(std::string_view virt_id, RORI_LAN_PRO_DEV_INFO_S& dev_info) {
    LPC_NODE_S node;
    const int ret = rori_lan_pro_client_db_get_node(virt_id, node);
    if (ret == OPRT_OK) dev_info = {node.id, node.event()};
    return ret;
}

int rori_lan_pro_dev_pv_get(std::string_view virt_id, RORI_LAN_PRO_DEV_PV_S& out) {
    LPC_NODE_S node;
    const int ret = rori_lan_pro_client_db_get_node(virt_id, node);
    out = {node.pv, node.is_new_ver};
    return ret;
}

int rori_lan_pro_localkey_set(std::string_view virt_id, std::string_view localkey) {
    return rori_lan_pro_dev_attr_set(virt_id, {.localkey = std::string(localkey)});
}

int rori_lan_pro_cad_version_set(std::string_view virt_id, std::string_view cad_version) {
    return rori_lan_pro_dev_attr_set(virt_id, {.cad_version = std::string(cad_version)});
}

int rori_lan_pro_dev_attr_set(std::string_view virt_id, const RORI_LAN_PRO_DEV_ATTR_S& attr) {
    return update(virt_id, [&](LPC_NODE_S& node) {
        if (attr.localkey) node.localkey = attr.localkey->substr(0, LAN_KEY_SIZE);
        if (attr.cad_version) node.is_new_ver = !attr.cad_version->empty();
    });
}

int rori_lan_pro_need_connect_set(std::string_view virt_id, bool need_connect) {
    return update(virt_id, [&](LPC_NODE_S& node) { node.need_connect = need_connect; });
}

int rori_lan_pro_disconnect_all() {
    PR_DEBUG("rori_lan_pro_client_connet_del_all_peer_node ");
    for (const LPC_NODE_S& node : rori_lan_pro_client_db_get_list())
        if (node.need_connect)
            (void)rori_lan_pro_need_connect_set(node.id, false);  // or it has just left
    return OPRT_OK;
}
