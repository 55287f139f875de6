// The registry's changes, and the order in which they reach the disk.
//
// Each table is saved by itself, so a record must never be there without its
// schema: a schema is saved before the record that names it, and removed only
// after the last such record has gone. The helpers expect `change_mtx` held.
#include <algorithm>
#include <optional>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_core_state.h"
#include "subdev/subdev_events.h"
#include "subdev/subdev_sto.h"

namespace {

using CNTL_PTR = std::shared_ptr<DEV_CNTL_S>;

// --- records

void cut_texts(DEV_IF_S& dev) {
    const struct {
        std::string& text;
        size_t max;
    } widths[] = {
        {dev.sw_ver, 10},   {dev.s_id, 16},       {dev.pk, 16},         {dev.fk, 16},
        {dev.v_id, 25},     {dev.uuid, 25},       {dev.sm_dev_key, 32}, {dev.sm_mac, 32},
        {dev.sign, 8},      {dev.sm_sec_key, 32}, {dev.schema_ver, 16}, {dev.ble.srand, 20},
        {dev.ble.kind, 10}, {dev.ble.flag, 10},   {dev.ble.pv, 10},     {dev.ble.beacon_ext, 9},
    };
    for (const auto& [text, max] : widths) text.resize(std::min(text.size(), max));
    for (SUBDEV_ATTR_S& part : dev.attr)
        part = {part.tp, part.ver.substr(0, 10), part.md5.substr(0, 32)};
    dev.attr_num = uint8_t(dev.parts().size());
}

DEV_IF_PTR new_record(const DEV_IF_S& from, bool bind, const SUBDEV_CHANGE_CB& change = {}) {
    auto dev = std::make_shared<DEV_IF_S>(from);
    if (change) change(*dev);
    dev->id = from.id;
    dev->bind = bind;
    cut_texts(*dev);
    return dev;
}

bool is_stored_alike(const DEV_IF_S& a, const DEV_IF_S& b) {
    std::string text_a, text_b;
    return subdev_sto_if_text(a, text_a) == 0 && subdev_sto_if_text(b, text_b) == 0 &&
           text_a == text_b;
}

int write_record(const DEV_IF_S& dev) {
    const int ret = subdev_sto_if_write(dev);
    if (ret != 0) PR_ERR("subdev_sto_if_write %s err:%d ", dev.id.c_str(), ret);
    return ret;
}

void show(SUBDEV_REGISTRY_S& st, SUBDEV_NODE_S& node, DEV_IF_PTR dev) {
    const std::lock_guard lock(st.mtx);
    node.core.dev_if.swap(dev);  // the old one is freed after the lock
}

bool is_gone(const SUBDEV_NODE_S& node) {
    return node.core.state == SUBDEV_DELETED || node.core.leaving;
}

// --- schemas

void drop_unused_schema(const SUBDEV_REGISTRY_S& st, const std::string& schema_id) {
    const auto uses_it = [&](const SUBDEV_NODE_PTR& node) {
        return node->core.state == SUBDEV_BOUND && !node->core.leaving &&
               uni_same_text(node->core.dev_if->s_id, schema_id);
    };
    if (schema_id.empty() || std::ranges::any_of(st.nodes, uses_it)) return;
    PR_DEBUG("schema [%s] is not effectivel, will delete", schema_id.c_str());
    (void)subdev_sto_schema_delete(schema_id);  // logged there, and it only takes room
}

// The schema, then the record and the version, if there is one. After a failure
// the former ones are written back as far as the disk allows.
int store_with_schema(const DEV_IF_S& before, const DEV_IF_S& dev, std::string_view schema,
                      std::string_view version_record = {}) {
    std::string former;
    const bool had_schema = subdev_sto_schema_read(dev.s_id, former) == 0;
    int ret = subdev_sto_schema_write(dev.s_id, schema);
    if (ret == 0) ret = rcd_db_save_all();
    if (ret != 0) PR_ERR("schema write err:%d", ret);
    if (ret == 0) {
        ret = write_record(dev);
        if (ret == 0) ret = rcd_db_save_all();
        if (ret != 0) PR_ERR("dev write err:%d", ret);
    }
    if (ret == 0 && !version_record.empty()) {
        // Without it the next check finds the schema equal, and stores it then.
        if (subdev_sto_schema_ver_write(dev.s_id, version_record) != 0 || rcd_db_save_all() != 0)
            PR_ERR("write schema err");
    }
    if (ret == 0) return 0;

    PR_ERR("__save_schema_info %s fail:%d", dev.id.c_str(), ret);
    if (write_record(before) != 0) return ret;  // the new record may get through, and needs it
    (void)(had_schema ? subdev_sto_schema_write(dev.s_id, former)
                      : subdev_sto_schema_delete(dev.s_id));
    return ret;
}

// --- nodes

void link(SUBDEV_REGISTRY_S& st, const SUBDEV_NODE_PTR& node) {
    st.by_id.emplace(node->id, node);
    st.nodes.push_back(node);
    if (node->core.state == SUBDEV_BOUND) ++st.bound_num;
}

void unlink(SUBDEV_REGISTRY_S& st, const SUBDEV_NODE_PTR& node) {
    st.by_id.erase(node->id);
    std::erase(st.nodes, node);
    if (node->core.state == SUBDEV_BOUND) --st.bound_num;
    node->core.state = SUBDEV_DELETED;
}

// The node has been unlinked, and its record deleted or overwritten.
void release_schema(const SUBDEV_REGISTRY_S& st, const SUBDEV_NODE_S& node) {
    if (rcd_db_save_all() == 0 && node.core.dev_if->bind && !node.core.leaving)
        drop_unused_schema(st, node.core.dev_if->s_id);
}

void remove(SUBDEV_REGISTRY_S& st, const SUBDEV_NODE_PTR& node) {
    PR_DEBUG("__delay_del_node node %s", node->id.c_str());
    {
        const std::lock_guard lock(st.mtx);
        unlink(st, node);
    }
    // A record that stays is checked against the cloud's list after the next start.
    if (!node->core.leaving && subdev_sto_if_delete(node->id) == 0) release_schema(st, *node);
}

// A failure leaves the known device as it is.
int store_over(const DEV_IF_S& dev) {
    if (!subdev_registry_is_ready()) return 0;  // refused later
    const std::lock_guard change(subdev_registry().change_mtx);
    const SUBDEV_NODE_PTR old = subdev_core_find_node(dev.id);
    if (!old) return 0;
    int ret = write_record(*new_record(dev, false));
    if (ret == 0) ret = rcd_db_save_all();
    if (ret != 0) (void)write_record(*old->core.dev_if);
    return ret;
}

enum class CREATE_E { fresh, renew, load };

int create(const DEV_IF_S& dev, CNTL_PTR cntl, const SUBDEV_PREPARE_CB& prepare, CREATE_E how) {
    if (!subdev_registry_is_ready()) return OPRT_INVALID_PARM;
    if (dev.id.size() > DEV_ID_LEN || gw_is_self_dev_id(dev.id)) {
        PR_ERR("invalid param");
        return OPRT_INVALID_PARM;
    }
    const auto node = std::make_shared<SUBDEV_NODE_S>(dev.id);
    node->core.dev_if = new_record(dev, cntl != nullptr);
    node->core.state = cntl ? SUBDEV_BOUND : SUBDEV_NOT_BOUND;
    node->core.dev_cntl = std::move(cntl);
    if (prepare) prepare(*node);

    SUBDEV_REGISTRY_S& st = subdev_registry();
    SUBDEV_NODE_PTR old;
    const std::lock_guard change(st.change_mtx);
    old = subdev_core_find_node(dev.id);
    if (old && how != CREATE_E::renew) return OPRT_SUBDEV_EXISTS;
    if (!old && how != CREATE_E::load && subdev_limit_over()) return OPRT_SUBDEV_FULL;

    // Written over the old record, so that no power cut finds the id without one.
    if (const int ret = how == CREATE_E::load ? 0 : write_record(*node->core.dev_if); ret != 0) {
        if (old) remove(st, old);
        return ret;
    }
    {
        const std::lock_guard lock(st.mtx);
        if (old) unlink(st, old);
        link(st, node);
    }
    if (old) release_schema(st, *old);
    return 0;
}

// Runs `work` as the only change, unless the node is gone.
int change_node(const SUBDEV_NODE_PTR& node, const std::function<int(SUBDEV_REGISTRY_S&)>& work) {
    if (!node) {
        PR_ERR("invalid param");
        return OPRT_INVALID_PARM;
    }
    SUBDEV_REGISTRY_S& st = subdev_registry();
    const std::lock_guard change(st.change_mtx);
    return is_gone(*node) ? OPRT_NOT_FOUND : work(st);
}

int remove_if_there(const SUBDEV_NODE_PTR& node, std::string_view id) {
    PR_DEBUG("del node %.*s", int(id.size()), id.data());
    subdev_event_publish(SUBDEV_EVT_UNBIND, id);
    SUBDEV_REGISTRY_S& st = subdev_registry();
    SUBDEV_NODE_PTR found;
    const std::lock_guard change(st.change_mtx);
    found = subdev_core_find_node(id);
    if (!found || (node && node != found)) return OPRT_NOT_FOUND;
    remove(st, found);
    return 0;
}

int forget_former_home(const uint32_t&) {
    for (const auto state : {SUBDEV_BOUND, SUBDEV_NOT_BOUND})
        for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(state))
            if (node->is_gone()) (void)subdev_core_del_node(node);  // or somebody else just did
    return 0;
}

}  // namespace

int subdev_core_init() {
    SUBDEV_REGISTRY_S& st = subdev_registry();
    if (st.inited) return 0;
    // The radios subscribe as an emergency, and so see the devices first.
    const int ret = gw_event_subscribe(GW_EVT_RESET_STAT, "subdev_core", forget_former_home);
    st.inited = ret == 0;
    return ret;
}

// --- creating

int subdev_core_create_node(const DEV_IF_S& dev, const SUBDEV_PREPARE_CB& prepare) {
    PR_DEBUG("create node  %s", dev.id.c_str());
    return create(dev, nullptr, prepare, CREATE_E::fresh);
}

int subdev_core_renew_node(const DEV_IF_S& dev, const SUBDEV_PREPARE_CB& prepare) {
    // Nobody forgets a device that the disk then doesn't take.
    if (const int ret = store_over(dev); ret != 0) return ret;
    PR_DEBUG("del node %s", dev.id.c_str());
    subdev_event_publish(SUBDEV_EVT_UNBIND, dev.id);
    return create(dev, nullptr, prepare, CREATE_E::renew);
}

int subdev_core_create_bind_node(const DEV_IF_S& dev, CNTL_PTR cntl) {
    PR_DEBUG("create bind node  %s", dev.id.c_str());
    return cntl ? create(dev, std::move(cntl), {}, CREATE_E::fresh) : OPRT_INVALID_PARM;
}

int subdev_core_load_node(const DEV_IF_S& dev, CNTL_PTR cntl) {
    return create(dev, std::move(cntl), {}, CREATE_E::load);
}

// --- changing

int subdev_core_sto_if_update(const SUBDEV_NODE_PTR& node, const SUBDEV_CHANGE_CB& change) {
    return change_node(node, [&](SUBDEV_REGISTRY_S& st) {
        const DEV_IF_S& before = *node->core.dev_if;
        DEV_IF_PTR dev = new_record(before, before.bind, change);
        const int ret = change && is_stored_alike(before, *dev) ? 0 : write_record(*dev);
        if (ret == 0) show(st, *node, std::move(dev));
        return ret;
    });
}

int subdev_core_sto_if_update(std::string_view id, const SUBDEV_CHANGE_CB& change) {
    SUBDEV_NODE_PTR node;
    const int ret = subdev_core_find_node(id, node);
    return ret == 0 ? subdev_core_sto_if_update(node, change) : ret;
}

int subdev_core_bind_node(const SUBDEV_NODE_PTR& node, CNTL_PTR cntl, std::string_view schema,
                          const SUBDEV_CHANGE_CB& fill) {
    const int ret = change_node(node, [&](SUBDEV_REGISTRY_S& st) {
        PR_DEBUG("bind node  %s", node->id.c_str());
        if (node->core.state != SUBDEV_NOT_BOUND) {
            PR_ERR("bind node %s, st %d is invalid", node->id.c_str(), node->core.state);
            return OPRT_INVALID_PARM;
        }
        DEV_IF_PTR dev = new_record(*node->core.dev_if, true, fill);
        if (!cntl || dev->s_id.empty()) return OPRT_INVALID_PARM;
        if (const int stored = store_with_schema(*node->core.dev_if, *dev, schema); stored != 0)
            return stored;

        const std::lock_guard lock(st.mtx);
        unlink(st, node);
        node->core.dev_if.swap(dev);
        node->core.dev_cntl = cntl;
        node->core.state = SUBDEV_BOUND;
        link(st, node);
        return 0;
    });
    if (ret == 0) subdev_event_publish(SUBDEV_EVT_BIND, node->id);
    return ret;
}

int subdev_core_schema_replace(const SUBDEV_NODE_PTR& node, std::string_view schema_id,
                               std::string_view schema, std::string_view version_record) {
    return change_node(node, [&](SUBDEV_REGISTRY_S& st) {
        const DEV_IF_PTR before = node->core.dev_if;
        if (!before->bind || schema_id.empty()) return OPRT_INVALID_PARM;
        const DEV_IF_PTR dev = new_record(*before, true, [&](DEV_IF_S& moved) {
            if (moved.s_id != schema_id) moved.schema_ver.clear();
            moved.s_id = schema_id;
        });
        if (const int ret = store_with_schema(*before, *dev, schema, version_record); ret != 0)
            return ret;
        show(st, *node, dev);
        drop_unused_schema(st, before->s_id);
        return 0;
    });
}

int subdev_core_schema_ver_replace(const SUBDEV_NODE_PTR& node, std::string_view expected,
                                   std::string_view version_record) {
    return change_node(node, [&](SUBDEV_REGISTRY_S&) {
        const std::string& schema_id = node->core.dev_if->s_id;
        std::string stored;
        if (const int ret = subdev_sto_schema_ver_read(schema_id, stored); ret != 0) return ret;
        return stored == expected ? subdev_sto_schema_ver_write(schema_id, version_record) : 0;
    });
}

int subdev_core_set_dev_cntl(const SUBDEV_NODE_PTR& node, CNTL_PTR cntl) {
    return change_node(node, [&](SUBDEV_REGISTRY_S& st) {
        if (!cntl || node->core.state != SUBDEV_BOUND) return OPRT_INVALID_PARM;
        const std::lock_guard lock(st.mtx);
        node->core.dev_cntl.swap(cntl);
        return 0;
    });
}

// --- deleting

int subdev_core_del_node(std::string_view id) {
    return subdev_registry_is_ready() ? remove_if_there(nullptr, id) : OPRT_INVALID_PARM;
}

int subdev_core_del_node(const SUBDEV_NODE_PTR& node) {
    if (!node) return OPRT_INVALID_PARM;
    return node->state() == SUBDEV_DELETED ? OPRT_NOT_FOUND : remove_if_there(node, node->id);
}

int subdev_core_leave_home() {
    SUBDEV_REGISTRY_S& st = subdev_registry();
    const std::lock_guard change(st.change_mtx);
    {
        const std::lock_guard lock(st.mtx);
        for (const SUBDEV_NODE_PTR& node : st.nodes) node->core.leaving = true;
    }
    return subdev_sto_clear();
}
