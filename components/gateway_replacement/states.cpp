#include "gateway_replacement/states.h"

#include <charconv>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr size_t STATE_BYTES = 8;
constexpr char RESTORE_MAC_KEY[] = "flt_rpl_ncp_mac";
constexpr char JOB_MAC_KEY[] = "dev_rpl_ncp_mac";
constexpr char NEW_DEV_KEY[] = "dev_rpl_new_id";

struct STATE_S {
    StoredState restore{"flt_rpl_stat"};
    StoredState self_recovery{"flt_self_rc_stat"};
    StoredState last{"flt_last_stat"};
    StoredState job{"dev_rpl_stat"};
    std::atomic<bool> enabled = false;
    std::atomic<int> steps = 0;

    std::mutex mtx;  // guards the next
    std::optional<std::string> new_dev_id;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int logged(int ret) {
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

}  // namespace

std::optional<int> StoredState::read() {
    if (const int value = value_; value != UNREAD) return value;
    const std::lock_guard lock(writing_);
    return load();
}

int StoredState::set(int value) {
    const std::lock_guard lock(writing_);
    return store(value);
}

int StoredState::change(const std::function<int(int)>& next) {
    const std::lock_guard lock(writing_);
    const std::optional<int> present = load();
    if (!present) return OPRT_COM_ERROR;
    const int value = next(*present);
    return value == *present ? 0 : store(value);
}

std::optional<int> StoredState::load() {
    if (value_ != UNREAD) return value_;
    std::string text;
    if (const int ret = wd_common_read(key_, text); ret != 0 && ret != OPRT_NOT_FOUND)
        return std::nullopt;
    uint16_t value = 0;  // also of a text without digits
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value_ = value;
}

int StoredState::store(int value) {
    std::string text = std::to_string(value);
    text.resize(STATE_BYTES);
    const int ret = wd_common_write(key_, text);
    if (ret == 0) value_ = value;
    return logged(ret);
}

int stored_text_write(std::string_view key, std::string_view text) {
    return logged(wd_common_write(key, with_nul(text)));
}

int stored_text_read(std::string_view key, std::string& text) {
    const int ret = wd_common_read(key, text);
    if (ret == 0) up_to_nul(text);
    return ret;
}

// --- the gateway

StoredState& flt_rpl_stat() {
    return state().restore;
}

StoredState& flt_self_rc_stat() {
    return state().self_recovery;
}

StoredState& flt_last_stat() {
    return state().last;
}

void fault_replace_enable() {
    state().enabled = true;
}

int fault_replace_is_enabled() {
    return state().enabled;
}

int fault_replace_is_restoring() {
    const int stat = flt_rpl_stat().get();
    return stat == E_FLT_RPL_STAT_RESTORE_STAGE1 || stat == E_FLT_RPL_STAT_RESTORE_STAGE2;
}

int fault_replace_last_stat_set() {
    return flt_last_stat().get() != E_LAST_STAT_NORMAL;
}

int fault_replace_stat_clear() {
    return flt_rpl_stat().set(E_FLT_RPL_STAT_NORMAL);
}

int fault_replace_upgrade_allow(const FW_UG_S&) {
    const uint8_t stat = get_gw_ext_stat();
    if (stat != GW_EXT_BACKUP && stat != GW_EXT_RESTORE) return 1;
    PR_NOTICE("Gateway stat is %d, not upgrade.", stat);
    return 0;
}

uint8_t gw_ext_stat_move(GW_EXT_STAT_E from, GW_EXT_STAT_E to) {
    uint8_t before = GW_EXT_INVALID;
    (void)gw_cntl_update([&](GW_CNTL_S& gw) {  // stores nothing, so it can't fail
        before = gw.ext_stat;
        if (before == from) gw.ext_stat = to;
        return OPRT_OK;
    });
    return before;
}

int rori_gw_flt_rpl_ncp_mac_set(std::string_view mac) {
    return stored_text_write(RESTORE_MAC_KEY, mac);
}

int rori_gw_flt_rpl_ncp_mac_get(std::string& mac) {
    return stored_text_read(RESTORE_MAC_KEY, mac);
}

int rori_gw_flt_rpl_ncp_mac_delete() {
    return logged(wd_common_delete(RESTORE_MAC_KEY));
}

// --- a device

StoredState& dev_rpl_stat() {
    return state().job;
}

int dev_replace_is_idle() {
    return !dev_replace_has_other_network(dev_rpl_stat().get());
}

int dev_replace_is_gw_b() {
    const int stat = dev_rpl_stat().get();
    return stat == DEV_RPL_STAT_B || stat == DEV_RPL_STAT_MESH_B;
}

std::atomic<int>& dev_replace_steps() {
    return state().steps;
}

bool dev_replace_is_busy() {
    return state().steps > 0 || dev_rpl_stat().get() != DEV_RPL_STAT_NORMAL;
}

int dev_replace_new_dev_set(std::string_view dev_id) {
    const int ret = dev_id.empty() ? logged(wd_common_delete(NEW_DEV_KEY))
                                   : stored_text_write(NEW_DEV_KEY, dev_id);
    const std::lock_guard lock(state().mtx);
    if (ret == 0) state().new_dev_id = dev_id;
    return ret;
}

std::string dev_replace_new_dev_get() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.new_dev_id) return *st.new_dev_id;
    lock.unlock();
    std::string stored;
    if (const int ret = stored_text_read(NEW_DEV_KEY, stored); ret != 0 && ret != OPRT_NOT_FOUND)
        return {};
    lock.lock();
    if (!st.new_dev_id) st.new_dev_id = stored;
    return *st.new_dev_id;
}

int dev_replace_is_new_dev(std::string_view dev_id) {
    return !dev_id.empty() && dev_replace_is_gw_b() &&
           uni_same_text(dev_id, dev_replace_new_dev_get());
}

int dev_replace_ncp_mac_set(std::string_view mac) {
    return stored_text_write(JOB_MAC_KEY, mac);
}

int dev_replace_ncp_mac_get(std::string& mac) {
    return stored_text_read(JOB_MAC_KEY, mac);
}
