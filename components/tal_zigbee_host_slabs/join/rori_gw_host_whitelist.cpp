#include "tal_zigbee_host_slabs/join/rori_gw_host_whitelist.h"

#include <map>
#include <mutex>
#include <string>

#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr size_t MAX_ID = 32;

struct STATE_S {
    std::mutex mtx;
    std::map<std::string, int64_t, std::less<>> expiry_s;  // by device id
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int64_t now_s() {
    return plat_now_ms() / 1000;
}

}  // namespace

int whitelist_timeout_add(std::string_view dev_id, uint32_t timeout_s) {
    const std::string id(dev_id.substr(0, MAX_ID));
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool added = st.expiry_s.insert_or_assign(id, now_s() + timeout_s).second;
    lock.unlock();

    if (added)
        whitelist_timeout_expire();
    else
        PR_DEBUG("dev[%s] update timeout", uni_printable(id).c_str());
    return OPRT_OK;
}

bool whitelist_timeout_check(std::string_view dev_id) {
    whitelist_timeout_expire();
    return whitelist_timeout_find(dev_id, 0);
}

bool whitelist_timeout_find(std::string_view dev_id, int64_t new_expiry_s) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto entry = st.expiry_s.find(dev_id.substr(0, MAX_ID));
    if (entry == st.expiry_s.end()) return false;
    if (new_expiry_s != 0) entry->second = new_expiry_s;
    return true;
}

void whitelist_timeout_expire() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    std::erase_if(st.expiry_s, [now = now_s()](const auto& entry) { return entry.second < now; });
}
