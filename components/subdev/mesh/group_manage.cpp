#include "subdev/mesh/group_manage.h"

#include <condition_variable>
#include <mutex>
#include <optional>

#include "runtime/bytes.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "subdev/mesh/mesh_adapter.h"
#include "subdev/subdev_core.h"

namespace {

constexpr uint32_t MODEL_ON_OFF = 0x1000;
constexpr uint32_t MODEL_LIGHTNESS = 0x1300;
constexpr uint32_t MODEL_CTL = 0x1306;
constexpr uint32_t MODEL_HSL = 0x1307;

constexpr uint32_t OP_SUB_ADD = 0x801B;
constexpr uint32_t OP_SUB_DELETE = 0x801C;
constexpr uint32_t OP_SIG_SUB_GET = 0x8029;
constexpr uint32_t OP_VENDOR_SUB_GET = 0x802B;
constexpr uint32_t OP_VENDOR_GROUP = 0xC9D007;

constexpr size_t MODELS_MAX = 10;
constexpr size_t GROUPS_MAX = 32;
constexpr int ATTEMPTS = 2;
constexpr int64_t ANSWER_MS = 10'000;
constexpr uint32_t PAUSE_MS = 100;

struct MODEL_SUB_S {
    uint16_t element = 0;
    std::optional<uint16_t> group;  // none: its list of groups is meant
    uint32_t model = 0;
    bool operator==(const MODEL_SUB_S&) const = default;
};

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::condition_variable answered;
    std::optional<MODEL_SUB_S> awaited;
    GROUP_MANAGE_STAT_E stat = GROUP_MANAGE_WAITING;
    std::vector<uint16_t> groups;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- a device and its models

struct DEVICE_S {
    uint16_t address = 0;
    uint16_t category = MESH_NO_CATEGORY;
    bool self_bind = false;  // its first element's models follow the vendor model
    MESH_NODE_KEY_S key = {};

    unsigned kind() const { return category >> 12 & 3; }
    bool is_light() const { return kind() == 1 && (category >> 4 & 0xF) == 1; }
    bool has_elements() const { return kind() == 1 && (category >> 4 & 0xF) == 2; }
    bool keeps_own_groups() const { return kind() == 3; }
    unsigned type() const { return category & 0xF; }  // of the light, or how many elements
};

uint16_t swapped(uint32_t word) {
    return uint16_t((word & 0xFF) << 8 | (word >> 8 & 0xFF));
}

DEVICE_S device_at(uint16_t address) {
    DEVICE_S device = {.address = address, .key = {.address = mesh_node_of(address)}};
    const DEV_IF_PTR dev = rori_iot_get_dev_if(mesh_dev_id(device.key.address));
    if (rori_gw_bt_comm_get_node_key(device.key) != 0 || !dev) return device;
    device.category = swapped(dev->uddd);
    device.self_bind = swapped(dev->uddd2) >> 9 & 1;
    return device;
}

std::vector<MODEL_SUB_S> models_of(const DEVICE_S& device, uint16_t group) {
    std::vector<MODEL_SUB_S> models;
    const auto add = [&](uint32_t model, unsigned element = 0) {
        models.push_back({uint16_t(device.address + element), uint16_t(group + element), model});
    };
    add(MESH_VENDOR_MODEL);
    const unsigned type = device.type();
    if (device.is_light() && !device.self_bind) {
        add(MODEL_ON_OFF);
        if (type != 3) add(MODEL_LIGHTNESS);
        if (type == 2 || type == 5) add(MODEL_CTL);
        if (type > 2) add(MODEL_HSL);
    }
    if (device.has_elements())
        for (unsigned element = device.self_bind; element < type; ++element)
            add(MODEL_ON_OFF, element);
    if (models.size() > MODELS_MAX) {
        PR_ERR("model_sub.cnt out of limit:%d", int(MODELS_MAX));
        models.resize(MODELS_MAX);
    }
    return models;
}

// --- messages

bool is_vendor(uint32_t model) {
    return uint16_t(model) == uint16_t(MESH_VENDOR_MODEL);
}

GROUP_MANAGE_MSG_S message(const DEVICE_S& device, uint32_t opcode, ByteWriter& params) {
    const uint32_t model = opcode == OP_VENDOR_GROUP ? MESH_VENDOR_MODEL : 0;
    return {{device.address, opcode, model, params.take(), device.key.dev_key}, device.category};
}

GROUP_MANAGE_MSG_S config_message(const DEVICE_S& device, uint32_t opcode, const MODEL_SUB_S& sub) {
    ByteWriter params;
    params.le16(sub.element);
    if (sub.group) params.le16(*sub.group);
    return message(device, opcode, params.le(sub.model, is_vendor(sub.model) ? 4 : 2));
}

GROUP_MANAGE_MSG_S set_message(const DEVICE_S& device, GROUP_MANAGE_OP_E op,
                               const MODEL_SUB_S& sub) {
    return config_message(device, op == GROUP_MANAGE_ADD ? OP_SUB_ADD : OP_SUB_DELETE, sub);
}

GROUP_MANAGE_MSG_S vendor_message(const DEVICE_S& device, GROUP_MANAGE_OP_E op, uint16_t group) {
    const uint8_t action = op == GROUP_MANAGE_ADD ? 3 : 2;
    return message(device, OP_VENDOR_GROUP, ByteWriter().u8(0x81).u8(0x03).u8(action).be16(group));
}

int send(const GROUP_MANAGE_MSG_S& msg, bool wait) {
    const bool vendor = msg.request.opcode == OP_VENDOR_GROUP;
    return mesh_reliable_model_msg_send(msg, wait, vendor ? MESH_PATH_VENDOR : MESH_PATH_CONFIG);
}

// --- answers

struct ANSWER_S {
    int sent = 0;
    GROUP_MANAGE_STAT_E stat = GROUP_MANAGE_WAITING;
    std::vector<uint16_t> groups = {};
};

ANSWER_S ask_once(const GROUP_MANAGE_MSG_S& msg, const MODEL_SUB_S& sub) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.awaited = sub;
    st.stat = GROUP_MANAGE_WAITING;
    lock.unlock();
    const int sent = send(msg, true);
    lock.lock();
    if (sent == 0)
        plat_wait_for(st.answered, lock, ANSWER_MS,
                      [&] { return st.stat != GROUP_MANAGE_WAITING; });
    st.awaited.reset();
    return {sent, st.stat, std::exchange(st.groups, {})};
}

ANSWER_S ask(const GROUP_MANAGE_MSG_S& msg, const MODEL_SUB_S& sub) {
    for (int attempt = 1;; ++attempt) {
        ANSWER_S answer = ask_once(msg, sub);
        if (answer.sent != 0 || answer.stat == GROUP_MANAGE_CONFIRMED ||
            answer.stat == GROUP_MANAGE_REFUSED)
            return answer;
        if (attempt == ATTEMPTS) {
            PR_ERR("model:0x%x, send failed, return group add or del.", unsigned(sub.model));
            return answer;
        }
        PR_NOTICE("Resend model:0x%x", unsigned(sub.model));
    }
}

void receive(const MODEL_SUB_S& sub, GROUP_MANAGE_STAT_E stat, std::span<const uint16_t> groups) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (st.awaited != sub) return;
    st.stat = stat;
    st.groups.assign(groups.begin(), groups.end());
    st.answered.notify_one();
}

DEVICE_S begin_set(GROUP_MANAGE_OP_E op, uint16_t node, uint16_t group) {
    DEVICE_S device = device_at(node);
    PR_DEBUG("mesh group 0x%4x op = %d, by dev 0x%04x, support self bind:%s", group, op, node,
             device.self_bind ? "yes" : "no");
    return device;
}

}  // namespace

int group_manage_sub_set(GROUP_MANAGE_OP_E op, uint16_t node, uint16_t group,
                         const GROUP_MANAGE_REPORT_CB& report) {
    const DEVICE_S device = begin_set(op, node, group);
    bool all_confirmed = true;
    std::optional<MODEL_SUB_S> refused;  // when that was the first failure
    for (const MODEL_SUB_S& sub : models_of(device, group)) {
        const ANSWER_S answer = ask(device.keeps_own_groups() ? vendor_message(device, op, group)
                                                              : set_message(device, op, sub),
                                    sub);
        if (answer.sent != 0) return answer.sent;
        if (answer.stat != GROUP_MANAGE_CONFIRMED && std::exchange(all_confirmed, false)) {
            PR_ERR("sub fial flg:%d sub model:%x", answer.stat, unsigned(sub.model));
            if (answer.stat == GROUP_MANAGE_REFUSED) refused = sub;
        }
        if (!all_confirmed && op == GROUP_MANAGE_ADD) break;
        tal_system_sleep(PAUSE_MS);
    }
    PR_DEBUG("group manage send ok");
    if (report && all_confirmed) report(0, 0, 0);
    if (report && refused) report(1, refused->element, refused->model);
    return 0;
}

int group_manage_sub_set_async(GROUP_MANAGE_OP_E op, uint16_t node, uint16_t group) {
    const DEVICE_S device = begin_set(op, node, group);
    std::vector<GROUP_MANAGE_MSG_S> messages;
    if (device.keeps_own_groups() && !device.self_bind)
        messages.push_back(vendor_message(device, op, group));
    for (const MODEL_SUB_S& sub : models_of(device, group))
        if (!device.self_bind || is_vendor(sub.model))
            messages.push_back(set_message(device, op, sub));

    for (const GROUP_MANAGE_MSG_S& msg : messages) {
        if (const int ret = send(msg, false); ret != 0) return ret;
        tal_system_sleep(PAUSE_MS);
    }
    PR_DEBUG("group manage asyn send ok");
    return 0;
}

int group_manage_sub_get(uint16_t node, uint32_t model, const GROUP_MANAGE_LIST_CB& take) {
    const MODEL_SUB_S list = {node, std::nullopt, model};
    const uint32_t opcode = is_vendor(model) ? OP_VENDOR_SUB_GET : OP_SIG_SUB_GET;
    const ANSWER_S answer = ask(config_message(device_at(node), opcode, list), list);
    if (answer.sent != 0) return answer.sent;
    if (answer.stat == GROUP_MANAGE_CONFIRMED) {
        PR_DEBUG("grp sub list report group_cnt: %d", int(answer.groups.size()));
        if (take) take(answer.groups);
    }
    PR_DEBUG("group get sub list send ok");
    return 0;
}

void group_manage_status_recv(uint16_t element, uint16_t group, uint32_t model,
                              GROUP_MANAGE_STAT_E stat) {
    receive({element, group, model}, stat, {});
}

void group_manage_list_recv(uint16_t node, uint32_t model, std::span<const uint16_t> groups) {
    receive({node, std::nullopt, model}, GROUP_MANAGE_CONFIRMED,
            groups.first(std::min(groups.size(), GROUPS_MAX)));
}
