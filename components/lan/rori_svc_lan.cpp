#include "lan/rori_svc_lan.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "lan/lan_broadcast.h"
#include "lan/lan_client.h"
#include "lan/lan_handlers.h"
#include "lan/lan_keys.h"
#include "network_link/events.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "runtime/tal_os.h"
#include "svc_devos/rori_svc_devos.h"

namespace {

constexpr char SUBSCRIBER[] = "lan";
constexpr size_t CLOSED_HOOKS_MAX = 3;
constexpr int64_t WAIT_MS = 5000;
constexpr int ZERO_ADDRESS = -8;
constexpr int NO_ADDRESS = -9;

using CLIENTS = std::vector<std::shared_ptr<LanClient>>;

// What other threads ask of "lpc_task".
struct ORDERS_S {
    bool close_all = false;
    bool activated = false;
    std::optional<uint32_t> new_address;
};

void tell_closing(int number) {
    (void)ty_publish_event("lan.cli.close", &number);  // subscribers answer for themselves
}

struct STATE_S {
    LanServer server{{
        .make =
            [](const LAN_ACCEPTED_S& accepted) { return std::make_shared<LanClient>(accepted); },
        .client_limit = [] { return lan_svc_settings().client_limit; },
        .idle_ms = [] { return int64_t{lan_svc_settings().idle_timeout_s} * 1000; },
        .closing = tell_closing,
    }};

    std::mutex mtx;  // guards everything below; no other lock is taken under it
    bool enabled = true;
    bool running = false;
    LAN_SETTINGS_S settings;
    std::vector<std::function<int()>> closed_hooks;
    const NETMGR_LINKAGE_S* link = nullptr;
    ORDERS_S orders;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void give_order(const std::function<void(ORDERS_S&)>& change) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (st.running) change(st.orders);
    }
    st.server.wake();
}

// --- "lpc_task"

class Service final {
public:
    void run() {
        while (follow_orders()) {
            if (wanted_ && !server_.is_listening()) listen();
            const bool retries = wanted_ && !server_.is_listening();
            if (!server_.serve(retries ? LAN_SERVER_RETRY_MS : WAIT_MS, buffer_)) wanted_ = true;
        }
        server_.close_all();
    }

private:
    // False: the service is disabled.
    bool follow_orders() {
        std::unique_lock lock(st_.mtx);
        if (!st_.enabled) return false;
        const ORDERS_S orders = std::exchange(st_.orders, {});
        lock.unlock();

        const bool has_moved = orders.new_address && *orders.new_address != bound_to_;
        const bool anew = bound_to_ != 0 && (orders.activated || has_moved);
        if (!anew && !orders.close_all) return true;
        server_.close_all();
        wanted_ = anew;
        return true;
    }

    // A failure is tried again after the next wait.
    void listen() {
        std::string ip;
        if (lan_svc_link_ip(ip) != OPRT_OK) return;
        const bool is_active = rori_svc_devos_get_state() == DEVOS_STATE_ACTIVE;
        const uint32_t address = is_active ? 0 : tal_net_str2addr(ip.c_str());
        if (!is_active)
            PR_NOTICE("Not actived, use linkage addr[%s][%08x]", ip.c_str(), unsigned(address));
        if (server_.listen(address)) bound_to_ = address;
    }

    STATE_S& st_ = state();
    LanServer& server_ = st_.server;
    std::vector<uint8_t> buffer_ = std::vector<uint8_t>(lan_svc_settings().read_bytes);
    uint32_t bound_to_ = 0;  // the last time it listened; 0: any address
    bool wanted_ = true;     // false after lan_pro_cntl_close_all
};

// --- start and end

int on_link_change() {
    PR_TRACE("lan linkage switch");
    lan_broadcast_anew();  // which wakes "lpc_task"
    return OPRT_OK;
}

int on_run() {
    PR_NOTICE("lan recv devos run evt");
    give_order([](ORDERS_S& orders) { orders.activated = true; });
    return OPRT_OK;
}

constexpr struct {
    Event<> event;
    int (*handle)();
} EVENTS[] = {
    {EVENT_LINK_UP, on_link_change}, {EVENT_LINK_SWITCH, on_link_change}, {EVENT_RUN, on_run}};

void clean_up() {
    for (const auto& heard : EVENTS) (void)heard.event.ignore(SUBSCRIBER);
    lan_handlers_stop();
    lan_broadcast_stop();
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.running = false;
}

void lpc_task() {
    Service().run();
    PR_NOTICE("lpc_task exit");
    clean_up();
    PR_DEBUG("thread __lpc_task quit");
}

int start(STATE_S& st) {
    if (!st.server.ok()) return OPRT_COM_ERROR;
    lan_keys_init();
    lan_handlers_start();
    for (const auto& heard : EVENTS)
        (void)heard.event.listen(SUBSCRIBER, heard.handle);  // can't fail
    const int ret = lan_broadcast_start(lan_svc_settings().broadcast_period_s);
    if (ret != OPRT_OK) return ret;
    return tal_thread_start(
        {.stack_size = 4096, .priority = 3, .name = "lpc_task", .is_shared = true}, lpc_task);
}

// --- options

constexpr struct NUMBER_S {
    uint32_t option;
    uint32_t LAN_SETTINGS_S::*member;
    bool before_start;
    bool takes_zero;  // else 0 stands for the default
} NUMBERS[] = {
    {LAN_CFG_BROADCAST_WHEN_FULL, &LAN_SETTINGS_S::broadcast_when_full, false, true},
    {LAN_CFG_CLIENT_NUM, &LAN_SETTINGS_S::client_limit, true, true},
    {LAN_CFG_BROADCAST_PERIOD, &LAN_SETTINGS_S::broadcast_period_s, false, false},
    {LAN_CFG_RECV_BUFFER, &LAN_SETTINGS_S::read_bytes, true, false},
    {LAN_CFG_IDLE_TIMEOUT, &LAN_SETTINGS_S::idle_timeout_s, false, true},
    {LAN_CFG_SEQUENCE_THRESHOLD, &LAN_SETTINGS_S::sequence_threshold, false, true},
    {LAN_CFG_QUIET, &LAN_SETTINGS_S::quiet, false, true},
};

// One for each kind of value. False: the option takes another kind.
bool set_option(uint32_t option, uint32_t value) {
    const auto* number = std::ranges::find(NUMBERS, option, &NUMBER_S::option);
    if (number == std::end(NUMBERS)) return false;
    if (value == 0 && !number->takes_zero) value = LAN_SETTINGS_S().*number->member;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool refused = number->before_start && st.running;
    if (!refused) st.settings.*number->member = value;
    lock.unlock();
    if (refused) PR_ERR("refused");
    return true;
}

bool set_option(uint32_t option, const std::function<int()>& hook) {
    if (option != LAN_CFG_CLOSED_CB || !hook) return false;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_full = st.closed_hooks.size() == CLOSED_HOOKS_MAX;
    if (!is_full) st.closed_hooks.push_back(hook);
    lock.unlock();
    if (is_full) PR_ERR("out of limit");
    return true;
}

bool set_option(uint32_t option, cJSON* members) {
    if (option == LAN_CFG_BROADCAST_ADD) lan_broadcast_add_members(members);
    if (option == LAN_CFG_BROADCAST_REMOVE) lan_broadcast_remove_members(members);
    return option == LAN_CFG_BROADCAST_ADD || option == LAN_CFG_BROADCAST_REMOVE;
}

bool set_option(uint32_t option, const NETMGR_LINKAGE_S* link) {
    if (option != LAN_CFG_LINKAGE) return false;
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.link = link;
    }
    (void)EVENT_LAN_LINKAGE.tell();  // its subscribers answer for themselves
    return true;
}

}  // namespace

int lan_pro_cntl_init() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.running) return OPRT_OK;
    const bool enabled = st.running = st.enabled;
    lock.unlock();
    if (!enabled) {
        PR_NOTICE("Lan disabled");
        return OPRT_OK;
    }
    if (const int ret = start(st); ret != OPRT_OK) {
        PR_ERR("init error");
        clean_up();
        return ret;
    }
    (void)EVENT_LAN_ENABLE.tell();  // its subscribers answer for themselves
    return OPRT_OK;
}

int lan_pro_cntl_disable() {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (!std::exchange(st.enabled, false)) return OPRT_COM_ERROR;
    }
    st.server.wake();
    (void)EVENT_LAN_DISABLE.tell();  // its subscribers answer for themselves
    return OPRT_OK;
}

int lan_pro_cntl_set_cfg(uint32_t option, const LAN_PRO_CFG_VALUE& value) {
    if (option > LAN_CFG_QUIET) return OPRT_OK;
    const bool fits = std::visit([&](const auto& kind) { return set_option(option, kind); }, value);
    return fits ? OPRT_OK : OPRT_INVALID_PARM;
}

const NETMGR_LINKAGE_S* lan_pro_cntl_get_linkage() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.link;
}

int lan_pro_cntl_get_socket_num() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool enabled = st.enabled;
    lock.unlock();
    return enabled ? int(st.server.count()) : 0;
}

int lan_pro_cntl_valid_client_num() {
    const int all = lan_pro_cntl_get_socket_num();
    const int valid = all == 0 ? 0 : int(lan_svc_clients().size());
    if (all != 0 && valid == 0) PR_TRACE("socket all falult:%d ", all);
    return valid;
}

int lan_pro_cntl_check_idle() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto hooks = st.closed_hooks;
    lock.unlock();
    const bool all_agree = std::ranges::all_of(hooks, [](const auto& ask) { return ask() != 0; });
    return all_agree && lan_pro_cntl_valid_client_num() == 0;
}

int lan_pro_cntl_close_all() {
    give_order([](ORDERS_S& orders) { orders.close_all = true; });
    return OPRT_OK;
}

int lan_pro_cntl_send_all(uint32_t frame_type, uint32_t result, std::string_view data) {
    if (lan_pro_cntl_get_socket_num() == 0) {
        PR_DEBUG("lan no client");
        return OPRT_LAN_NO_CLIENT;
    }
    const bool needs_session = get_gw_active_stat() == GW_STAT_ACTIVE;
    for (const auto& client : lan_svc_clients()) {
        if (needs_session && !client->has_session()) continue;
        const int ret = client->send(frame_type, result, data);
        if (ret != OPRT_OK) PR_ERR("tcp_send op_ret:%d", ret);
    }
    return OPRT_OK;
}

int lan_pro_cntl_send_to_socket(int socket, uint32_t /*sequence*/, uint32_t frame_type,
                                uint32_t result, std::string_view data) {
    const CLIENTS clients = lan_svc_clients();
    const auto client = std::ranges::find(clients, socket, &LanClient::number);
    if (client == clients.end()) {
        PR_ERR("socket %d is invalid", socket);
        return OPRT_LAN_NO_CLIENT;
    }
    const int ret = (*client)->send(frame_type, result, data);
    if (ret != OPRT_OK) PR_ERR("tcp_send op_ret:%d", ret);
    return ret;
}

LAN_SETTINGS_S lan_svc_settings() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.settings;
}

bool lan_svc_is_running() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.running;
}

CLIENTS lan_svc_clients() {
    return state().server.sound<LanClient>();
}

int lan_svc_link_ip(std::string& ip) {
    const NETMGR_LINKAGE_S* link = lan_pro_cntl_get_linkage();
    if (!link) link = rori_svc_netmgr_linkage_get(NETMGR_LINK_ACTIVE);
    // A port that is asked while it is down logs an error each time.
    if (!link || !link->get_attr_cb || !rori_svc_netmgr_linkage_is_up(link->type))
        return NO_ADDRESS;
    NETMGR_ATTR_S attr;
    if (link->get_attr_cb(NETMGR_ATTR_IP, attr) != OPRT_OK || attr.ip.empty()) {
        PR_ERR("Get IP Fails");
        return NO_ADDRESS;
    }
    if (attr.ip == "0.0.0.0") return ZERO_ADDRESS;
    ip = attr.ip;
    return OPRT_OK;
}

void lan_svc_wake() {
    state().server.wake();
}

void lan_svc_new_address(uint32_t ip) {
    give_order([ip](ORDERS_S& orders) { orders.new_address = ip; });
}
