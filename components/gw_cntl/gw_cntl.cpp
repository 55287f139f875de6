#include "gw_cntl/gw_cntl.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "runtime/hex_text.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"

namespace {

struct STATE_S {
    std::mutex update_mtx;  // one update at a time; taken before mtx
    std::mutex mtx;         // guards everything below
    std::shared_ptr<const GW_CNTL_S> cntl = std::make_shared<const GW_CNTL_S>();
    std::string active_attr;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::atomic<int64_t> last_cmd_ms = 0;

// Mode words.
std::atomic<uint32_t> base_attr = 1;
std::atomic<bool> engr_mode = false;
std::atomic<uint32_t> start_time = 0;

int write_records(const GW_CNTL_S& cntl, uint32_t store) {
    int ret = 0;
    if (store & GW_STORE_AI) ret = wd_gw_actv_if_write(cntl.gw_ai);
    if (ret == 0 && store & GW_STORE_DI) ret = wd_gw_desc_if_write(cntl.gw_if);
    if (ret == 0 && store & GW_STORE_BI) ret = wd_gw_base_if_write(cntl.gw_bi);
    if (ret == 0 && store & GW_STORE_WSM) ret = wd_gw_wsm_write(cntl.gw_wsm);
    return ret;
}

// For changes that can't fail.
template <class Change>
void change_in_memory(Change change) {
    (void)gw_cntl_update([&](GW_CNTL_S& cntl) {
        change(cntl);
        return 0;
    });
}

bool has_device(const GW_CNTL_S& cntl) {
    if (!cntl.is_init) PR_WARN("gw intf module is not init");
    return cntl.is_init && cntl.gw_wsm.stat != GW_STAT_FACTORY;
}

int read_attr(uint32_t attr, NETMGR_ATTR_S& out) {
    return rori_svc_netmgr_linkage_get_attr(attr, out);
}

TIME_S posix_of(const cJSON* item) {
    if (!cJSON_IsNumber(item)) return 0;
    return TIME_S(std::clamp(item->valuedouble, 0.0, double(UINT32_MAX)));
}

std::atomic<bool> is_oem_product = false;

}  // namespace

std::shared_ptr<const GW_CNTL_S> get_gw_cntl() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.cntl;
}

int gw_cntl_update(const std::function<int(GW_CNTL_S&)>& change, uint32_t store) {
    STATE_S& st = state();
    std::shared_ptr<const GW_CNTL_S> shown;  // afterwards the old one, freed without a lock
    const std::lock_guard update(st.update_mtx);

    auto copy = std::make_shared<GW_CNTL_S>(*get_gw_cntl());
    int ret = change(*copy);
    if (ret == 0) ret = write_records(*copy, store);
    if (ret != 0) return ret;

    shown = std::move(copy);
    const std::lock_guard lock(st.mtx);
    st.cntl.swap(shown);
    return 0;
}

std::shared_ptr<DEV_CNTL_S> get_gw_dev_cntl() {
    const auto cntl = get_gw_cntl();
    return has_device(*cntl) ? cntl->dev_cntl : nullptr;
}

std::shared_ptr<const GW_DI> get_gw_dev_if() {
    const auto cntl = get_gw_cntl();
    if (!has_device(*cntl)) return nullptr;
    return {cntl, &cntl->gw_if};
}

std::string get_gw_dev_id() {
    return get_gw_cntl()->gw_if.id;
}

std::string get_gw_ssid() {
    return get_gw_cntl()->gw_wsm.ssid;
}

std::string get_gw_bt_login_info() {
    return get_gw_cntl()->gw_ai.lckey;
}

void set_gw_ext_stat(uint8_t stat) {
    PR_DEBUG("set gw ext_stat:%d", stat);
    change_in_memory([&](GW_CNTL_S& cntl) { cntl.ext_stat = stat; });
}

uint8_t get_gw_ext_stat() {
    const uint8_t stat = get_gw_cntl()->ext_stat;
    PR_DEBUG("get gw ext_stat:%d", stat);
    return stat;
}

uint8_t get_gw_active_stat() {
    return get_gw_cntl()->gw_wsm.stat;
}

void set_gw_active_stat(uint8_t stat) {
    change_in_memory([&](GW_CNTL_S& cntl) { cntl.gw_wsm.stat = stat; });

    const auto cntl = get_gw_cntl();
    if (!cntl->cbs.active_stat_cb) return;
    if (stat == GW_STAT_ACTIVE) cntl->cbs.active_stat_cb(GW_STATUS_ACTIVATED);
    if (stat == GW_STAT_META) cntl->cbs.active_stat_cb(GW_STATUS_META);
}

void set_gw_dev_attribute(uint32_t attribute) {
    change_in_memory([&](GW_CNTL_S& cntl) { cntl.dev_attribute = attribute; });
}

uint32_t get_gw_dev_attribute() {
    return get_gw_cntl()->dev_attribute;
}

void set_gw_iot_cbs(const GW_IOT_CBS_S& cbs) {
    change_in_memory([&](GW_CNTL_S& cntl) { cntl.cbs = cbs; });
}

int64_t get_gw_last_cmd_ms() {
    return last_cmd_ms;
}

void set_gw_last_cmd_ms(int64_t now_ms) {
    last_cmd_ms = now_ms;
}

int get_gw_nw_stat() {
    const int net_stat = rori_svc_netmgr_get_net_stat();
    if (net_stat == NET_OFFLINE || net_stat == NET_LINK_UP) return net_stat;
    return get_mqc_conn_stat() ? NET_CLOUD : NET_OFFLINE;
}

int rori_devos_get_ip(std::string& ip) {
    NETMGR_ATTR_S attr;
    const int ret = read_attr(NETMGR_ATTR_IP, attr);
    if (ret == 0) ip = std::move(attr.ip);
    return ret;
}

int rori_devos_get_mac(std::array<uint8_t, 6>& mac) {
    NETMGR_ATTR_S attr;
    const int ret = read_attr(NETMGR_ATTR_MAC, attr);
    if (ret == 0) mac = attr.mac;
    return ret;
}

int rori_devos_get_rssi(int8_t& rssi) {
    NETMGR_ATTR_S attr;
    const int ret = read_attr(NETMGR_ATTR_RSSI, attr);
    rssi = ret == 0 ? attr.rssi : 0;  // callers report it whatever the result
    PR_DEBUG("Get Rssi:%d", rssi);
    return ret;
}

std::string rori_devos_get_serial_no() {
    std::array<uint8_t, 6> mac;
    if (rori_devos_get_mac(mac) != 0) return {};
    return lower_hex(mac);
}

int rori_devos_set_token_region(std::string_view token, std::string_view region,
                                std::string_view env) {
    const auto change = [&](GW_CNTL_S& cntl) {
        if (!cntl.is_init) return GW_NOT_READY;
        if (!token.empty()) cntl.gw_wsm.token = token.substr(0, 8);
        if (!region.empty()) cntl.gw_wsm.region = region.substr(0, 2);
        if (!env.empty()) cntl.gw_wsm.reg_key = env.substr(0, 4);
        return 0;
    };
    return gw_cntl_update(change, GW_STORE_WSM);
}

int rori_devos_user_bind_token(std::string_view token) {
    PR_DEBUG("user bind token: %s", token.empty() ? "NULL" : "***");
    LINK_ACTIVATE_S info;
    if (!token.empty()) info.data = std::make_shared<const std::string>(token);
    return rori_svc_netmgr_linkage_activate(nullptr, info);
}

int rori_devos_set_dst_tbl(std::string_view json_text) {
    if (json_text.empty()) return OPRT_INVALID_PARM;
    const JSON_PTR root(cJSON_ParseWithLength(json_text.data(), json_text.size()));
    if (!cJSON_IsArray(root.get())) {
        PR_ERR("json parse err:%.*s", int(json_text.size()), json_text.data());
        return OPRT_BAD_JSON;
    }
    const int count = cJSON_GetArraySize(root.get());
    if (size_t(count) > SUM_ZONE_MAX) {
        PR_ERR("count:%d", count);
        return OPRT_INVALID_PARM;
    }

    std::array<SUM_ZONE_S, SUM_ZONE_MAX> periods{};
    const cJSON* pair = root->child;
    for (int i = 0; i < count; ++i, pair = pair->next) {
        if (!cJSON_IsArray(pair) || cJSON_GetArraySize(pair) != 2) continue;
        periods[i] = {posix_of(pair->child), posix_of(pair->child->next)};
    }
    uni_set_sum_zone_tbl(std::span(periods).first(count));
    return 0;
}

void rori_devos_add_active_attr(std::string_view members) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (!st.active_attr.empty()) st.active_attr += ',';
    st.active_attr += members;
}

std::string rori_devos_get_active_attr() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.active_attr;
}

void rori_devos_free_active_attr() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.active_attr.clear();
}

int ver_update(GW_DI& di, std::string_view old_ver, std::string_view new_ver, uint8_t dtp,
               std::span<const GW_ATTACH_ATTR_S> attach) {
    if (old_ver > "1.0.2" || new_ver < "1.0.3") return 0;
    const int ret = ver_102_to_103(di, dtp, attach);
    if (ret != 0) PR_ERR("ver_102_to_103 fail:%d", ret);
    return ret;
}

int ver_102_to_103(GW_DI& di, uint8_t dtp, std::span<const GW_ATTACH_ATTR_S> attach) {
    constexpr uint8_t MCU = 9;
    if (attach.size() > GW_ATTACH_MAX) return OPRT_INVALID_PARM;

    if (di.abi < 2 && dtp == MCU) {
        const auto mcu = std::ranges::find(attach, MCU, &GW_ATTACH_ATTR_S::tp);
        if (mcu != attach.end()) di.dev_swv = mcu->ver;
    }
    di.dtp = dtp;
    di.attr_num = uint8_t(attach.size());
    std::ranges::copy(attach, di.attach.begin());
    return 0;
}

bool gw_is_self_dev_id(std::string_view dev_id) {
    return dev_id.empty() || uni_same_text(get_gw_cntl()->gw_if.id, dev_id);
}

int gw_base_get_dev_id(std::string& dev_id) {
    const auto cntl = get_gw_cntl();
    if (cntl->gw_if.id.empty()) return OPRT_NOT_FOUND;
    dev_id = cntl->gw_if.id;
    return 0;
}

int gw_base_attr_set(int type, uint32_t value) {
    if (type != 0) {
        PR_ERR("param type %d is invalid", type);
        return OPRT_INVALID_PARM;
    }
    PR_INFO("set type %d %u", type, unsigned(value));
    base_attr = value;
    return 0;
}

uint32_t gw_base_attr_get(int type) {
    if (type == 0) return base_attr;
    PR_ERR("param type %d is invalid", type);
    return 0;
}

void gw_base_engr_mode_enter() {
    engr_mode = true;
    (void)gw_base_attr_set(0, 0);  // attribute 0 always exists
}

int gw_mgr_get_engr_mode() {
    return engr_mode;
}

void gw_base_start_time_take() {
    uint32_t none = 0;
    start_time.compare_exchange_strong(none, uni_time_get_posix());
}

uint32_t gw_base_get_start_time() {
    return start_time;
}

int gw_base_lan_cmd_reg(std::string_view name, LAN_EXT_PRO_CB handler) {
    return lan_pro_cntl_ext_pro_register(name, std::move(handler));
}

void rori_iot_oem_flag_set(bool is_oem) {
    is_oem_product = is_oem;
}

int rori_devos_get_is_fk() {
    return is_oem_product;
}
