#include "subdev/cloud/subdev_versions.h"

#include <algorithm>

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/needs.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

constexpr int64_t GATHER_MS = 2000;
constexpr int64_t RETRY_MS = 1000;
constexpr int64_t REWRITE_MS = 120'000;

// Of `upd_ver_stat`; below these it counts the failed reports.
constexpr uint8_t GIVEN_UP = 3;
constexpr uint8_t NOT_STORED = 6;

// --- reporting

bool has_same_versions(const DEV_IF_S& a, const DEV_IF_S& b) {
    return a.sw_ver == b.sw_ver && a.dev_attr == b.dev_attr &&
           std::ranges::equal(a.parts(), b.parts());
}

int report(const SUBDEV_NODE_PTR& node, const DEV_IF_S& sent) {
    if (const int ret = http_device_update_versions_v41(sent); ret != 0) {
        PR_ERR("dev upd ver err:%d", ret);
        ++node->bind.upd_ver_stat;
        return ret;
    }
    // A change during the request has started the worker again.
    const int ret = subdev_core_sto_if_update(node, [&](DEV_IF_S& dev) {
        if (has_same_versions(dev, sent)) dev.sync = false;
    });
    if (ret == 0) return 0;
    PR_ERR("subdev_sto_if_write error:%d", ret);
    node->bind.upd_ver_stat = NOT_STORED;
    return 0;
}

CLOUD_DELAY wait() {
    if (subdev_bind_get_engr_cb() || get_gw_nw_stat() == NET_CLOUD) return {};
    return RETRY_MS;
}

CLOUD_DELAY run_pass() {
    if (const auto engr = subdev_bind_get_engr_cb()) return engr->upd_ver_work();
    CLOUD_DELAY next;
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND)) {
        const DEV_IF_PTR dev = node->dev_if();
        const uint8_t stat = node->bind.upd_ver_stat;
        if (!dev->sync || stat >= NOT_STORED || node->is_gone()) continue;
        if (stat == GIVEN_UP) {
            (void)subdev_core_sto_if_update(node);  // logged there
            next = next.value_or(REWRITE_MS);
        } else if (report(node, *dev) != 0) {
            next = RETRY_MS;
        }
    }
    return next;
}

// Never destroyed: threads may still use it while the process exits.
SubdevWorker& worker() {
    // A request for each device: a new one must not wait for all of them.
    static auto* made = new SubdevWorker(wait, run_pass, SubdevWorker::Handle::own);
    return *made;
}

// --- changing

bool fits(const DEV_IF_S& dev, std::span<const SUBDEV_ATTR_S> attrs) {
    // These tell their parts only after the bind.
    if (dev.attr_num == 0 && (dev.tp == DEV_TYPE_BT || dev.tp == DEV_TYPE_MATTER)) return true;
    if (dev.attr_num != attrs.size()) {
        PR_ERR("attr num not match:%d %d", dev.attr_num, int(attrs.size()));
        return false;
    }
    for (size_t i = 0; i < attrs.size(); ++i) {
        if (dev.attr[i].tp == attrs[i].tp || subdev_attr_is_lost(dev.attr[i])) continue;
        PR_ERR("attr tp not match.idx:%d %d %d", int(i), dev.attr[i].tp, attrs[i].tp);
        return false;
    }
    return true;
}

// Whether anything has changed.
bool apply(const SUBDEV_VER_CHANGE_S& change, DEV_IF_S& dev) {
    const bool version = change.force || !uni_same_text(change.ver, dev.sw_ver);
    if (version) {
        PR_DEBUG("ver need update");
        dev.sw_ver = change.ver;
        dev.dev_attr &= ~SUBDEV_ATTR_FLAG;
        if (change.attr_flag == 1) dev.dev_attr |= SUBDEV_ATTR_FLAG;
    }
    const bool parts = !std::ranges::equal(change.attrs, dev.parts());
    if (parts) {
        PR_DEBUG("attr need update,ddi->attr_num:%d,attr_num:%d", dev.attr_num,
                 int(change.attrs.size()));
        std::ranges::copy(change.attrs, dev.attr.begin());
        dev.attr_num = uint8_t(change.attrs.size());
    }
    if (version || parts) dev.sync = !change.local;
    return version || parts;
}

}  // namespace

int gw_subdev_update_versions(const SUBDEV_VER_CHANGE_S& change) {
    if (change.id.empty() || change.ver.empty() || change.attrs.size() > SUBDEV_ATTR_MAX) {
        PR_ERR("Param null");
        return OPRT_INVALID_PARM;
    }
    if (fault_replace_is_restoring()) {
        PR_NOTICE("gw in restore state, do not update dev.");
        return 0;
    }
    SUBDEV_NODE_PTR node;
    if (const int ret = subdev_core_find_node(change.id, node); ret != 0) {
        PR_ERR("no found dev:%.*s", int(change.id.size()), change.id.data());
        return ret == OPRT_NOT_FOUND ? ret : OPRT_COM_ERROR;
    }
    bool refused = false, changed = false;
    const int ret = subdev_core_sto_if_update(node, [&](DEV_IF_S& dev) {
        refused = dev.bind && !fits(dev, change.attrs);
        changed = dev.bind && !refused && apply(change, dev);
    });
    if (refused) return OPRT_COM_ERROR;
    if (ret != 0 || !changed) return ret;
    node->bind.upd_ver_stat = 0;
    return change.local ? 0 : worker().start(GATHER_MS);
}

void gw_subdev_update_local(std::string_view id) {
    const SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    if (!node) PR_ERR("node %.*s not exist ", int(id.size()), id.data());
    if (!node || node->bind.upd_ver_stat < GIVEN_UP) return;
    const DEV_IF_PTR dev = node->dev_if();
    (void)gw_subdev_update_versions(  // logged there
        {.id = id, .ver = dev->sw_ver, .attrs = dev->parts(), .force = true, .attr_flag = 1});
}

int subdev_versions_active() {
    const bool pending = subdev_core_dev_if_traversal([](const DEV_IF_S& dev) { return dev.sync; });
    return pending ? worker().start(GATHER_MS) : 0;
}
