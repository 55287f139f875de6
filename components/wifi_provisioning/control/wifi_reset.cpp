#include "wifi_provisioning/control/wifi_reset.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <optional>

#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_svc_devos.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/link/wifi_connect.h"

namespace {

constexpr int SHORT_S = 10;
constexpr int LONG_S = 900;
constexpr char START_MODE_KEY[] = "wf_start_md";
constexpr uint8_t CUSTOM_MODE = 0x80;  // in the stored start mode

struct STATE_S {
    uint8_t mthd = 0;
    uint8_t md = 0;  // as it was at the open
    std::optional<QueueTimer> short_timer;
    std::optional<QueueTimer> long_timer;
    bool is_stopped = false;
};

// Never destroyed: the queue may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

uint8_t first_offer(uint8_t start_mode, uint8_t otherwise) {
    constexpr uint8_t BY_START_MODE[] = {NC_OFFERS_AP, NC_OFFERS_EZ, NC_OFFERS_AP, NC_OFFERS_EZ,
                                         NC_OFFERS_BOTH};
    return start_mode < std::size(BY_START_MODE) ? BY_START_MODE[start_mode] : otherwise;
}

// What `md` and an offer each stand for.
constexpr struct WAY_S {
    uint8_t md;
    uint8_t offered;
    uint8_t provisioned;
} WAYS[] = {
    {1, NC_OFFERS_EZ, NC_BY_EZ},
    {2, NC_OFFERS_AP, NC_BY_AP},
    {3, NC_OFFERS_BOTH, NC_BY_EITHER},
};

uint8_t provisioned_by(uint8_t WAY_S::*member, uint8_t value) {
    const auto* way = std::ranges::find(WAYS, value, member);
    return way == std::end(WAYS) ? uint8_t{NC_IDLE} : way->provisioned;
}

uint8_t provisioned_as_offered() {
    return provisioned_by(&WAY_S::offered, get_gw_cntl()->gw_wsm.nc_tp);
}

// --- the rules of a reset

enum KIND_E { KIND_EZ = 0, KIND_AP = 1, KIND_IN_TURN = 2, KIND_BOTH = 3 };

KIND_E kind_of(uint8_t start_mode) {
    constexpr KIND_E BY_START_MODE[] = {KIND_AP, KIND_EZ, KIND_IN_TURN, KIND_IN_TURN, KIND_BOTH};
    return start_mode < std::size(BY_START_MODE) ? BY_START_MODE[start_mode] : KIND_EZ;
}

uint8_t next_offer(uint8_t start_mode, uint8_t nc_tp) {
    if (kind_of(start_mode) != KIND_IN_TURN) return first_offer(start_mode, NC_OFFERS_EZ);
    if (nc_tp > NC_OFFERS_AP) return first_offer(start_mode, NC_OFFERS_EZ);
    return nc_tp == NC_OFFERS_EZ ? NC_OFFERS_AP : NC_OFFERS_EZ;
}

uint8_t next_md(uint8_t start_mode, uint8_t md) {
    constexpr uint8_t BY_KIND[] = {1, 2, 1, 3};
    const KIND_E kind = kind_of(start_mode);
    if (md == 0) return 0;
    return kind == KIND_IN_TURN && md == 1 ? 2 : BY_KIND[kind];
}

int common_rule(uint8_t start_mode, bool /*factory*/, GW_WSM& wsm) {
    wsm.nc_tp = next_offer(start_mode, wsm.nc_tp);
    wsm.md = 0;
    if (!rori_svc_devos_get_recover_enable()) rori_wifi_clear_credentials(wsm);
    return OPRT_OK;
}

int special_rule(uint8_t start_mode, bool factory, GW_WSM& wsm) {
    if (GW_WSM stored; const int ret = wd_gw_wsm_read(stored)) {
        PR_ERR("nc_tp in flash read failed");
        return ret;
    }
    wsm.md = factory || wsm.nc_tp == NC_META ? 0 : next_md(start_mode, wsm.md);
    wsm.nc_tp = wsm.nc_tp == NC_IDLE ? first_offer(start_mode, NC_OFFERS_EZ)
                                     : next_offer(start_mode, wsm.nc_tp);
    return OPRT_OK;
}

// --- the timers

#define LOG_TIMEOUT(text) \
    PR_NOTICE(text, state().mthd, get_gw_cntl()->gw_wsm.nc_tp, get_gw_cntl()->gw_wsm.md)

// The short timers decide what the next start finds; this one goes on offering.
void store_for_restart(uint8_t nc_tp) {
    (void)rori_wifi_cfg_update(nc_tp, state().md, false);  // logs its failure
}

void short_to_idle() {
    store_for_restart(NC_IDLE);
    LOG_TIMEOUT("short timer timeout, mthd:%d, nc_tp:%d ,md:%d");
}

void short_by_md() {
    store_for_restart(provisioned_by(&WAY_S::md, state().md));
    LOG_TIMEOUT("short timer timeout, mthd:%d, nc_tp:%d, md:%d");
}

void short_as_offered() {
    store_for_restart(provisioned_as_offered());
    LOG_TIMEOUT("short timer timeout, mthd:%d, nc_tp:%d, md:%d");
}

void long_to_idle() {
    rori_wifi_netcfg_stop_all();
    rori_wifi_netcfg_to_idle();
    LOG_TIMEOUT("long  timer timeout, mthd:%d, nc_tp:%d, md:%d");
}

void long_to_stored_idle() {
    long_to_idle();
    LOG_CALL(rori_wifi_cfg_update(NC_IDLE, state().md, true));
}

void rejoin() {
    LOG_CALL(rori_wifi_cfg_update(provisioned_as_offered(), state().md, true));
    LOG_CALL(rori_wifi_connect_queue());
}

// True: there was no home to return to.
bool return_home_or_idle() {
    GW_WSM stored;
    if (wd_gw_wsm_read(stored) != OPRT_OK) return false;
    rori_wifi_netcfg_stop_all();
    PR_DEBUG("active stat:%d", stored.stat);
    if (state().md == 0) {
        rori_wifi_netcfg_to_idle();
        return true;
    }
    rejoin();
    (void)rori_wifi_link_activate({});
    return false;
}

void long_special() {
    (void)return_home_or_idle();
    LOG_TIMEOUT("special long  timer timeout, mthd:%d, nc_tp:%d, md:%d");
}

void long_special_autocfg() {
    if (return_home_or_idle()) LOG_CALL(rori_wifi_cfg_update(NC_IDLE, 0, true));
    LOG_TIMEOUT("special autocfg long  timer timeout, mthd:%d, nc_tp:%d, md:%d");
}

void recover() {
    rori_wifi_netcfg_stop_all();
    rejoin();
    LOG_TIMEOUT("ruzuro long  timer timeout, mthd:%d, nc_tp:%d, md:%d");
}

// By method; any function may be missing.
constexpr struct METHOD_S {
    int (*rule)(uint8_t start_mode, bool factory, GW_WSM& wsm) = nullptr;
    void (*on_short)() = nullptr;
    void (*on_long)() = nullptr;
    bool short_needs_network = false;
} METHODS[] = {
    {common_rule},
    {common_rule, short_to_idle, long_to_idle},
    {special_rule, short_by_md, long_special},
    {common_rule},
    {common_rule, nullptr, long_to_stored_idle},
    {special_rule, short_as_offered, long_special_autocfg, true},
};

METHOD_S method_of(uint8_t mthd) {
    return mthd < std::size(METHODS) ? METHODS[mthd] : METHOD_S{};
}

void make_timers(uint8_t mthd, uint8_t md) {
    STATE_S& st = state();
    st.mthd = mthd;
    st.md = md;
    const METHOD_S method = method_of(mthd);
    const bool lacks_network = method.short_needs_network && wifi_configured_network().ssid.empty();
    if (method.on_short && !lacks_network)
        st.short_timer.emplace(wifi_queue().handle(), method.on_short);
    if (method.on_long) st.long_timer.emplace(wifi_queue().handle(), method.on_long);
    PR_DEBUG("reset init mthd:%d, short timer:%d long timer:%d", mthd, SHORT_S, LONG_S);
}

}  // namespace

uint8_t wifi_factory_nc_tp(uint8_t nc_tp) {
    const auto [mthd, start_mode] = rori_wifi_get_nc_cfg();
    nc_tp = wifi_method_starts_idle(mthd) ? uint8_t{NC_IDLE} : first_offer(start_mode, nc_tp);
    PR_DEBUG("nc_tp:%d, wifi_start_mode:%d", nc_tp, start_mode);
    return nc_tp;
}

int rori_wifi_reset_init(uint8_t mthd, uint8_t md) {
    const int ret = wifi_post([=] { make_timers(mthd, md); });
    if (ret != OPRT_OK || mthd != 0) return ret;
    return ty_subscribe_event(
        "devos.recover", "wifi", [](void*) { return wifi_post(recover); }, SUBSCRIBE_TYPE_ONETIME);
}

void rori_wifi_reset_timer_start() {
    STATE_S& st = state();
    if (st.is_stopped) return;
    if (st.short_timer) st.short_timer->start(SHORT_S * 1000);
    if (st.long_timer) st.long_timer->start(LONG_S * 1000);
    PR_DEBUG("timer stated, short timer:0x%x, long timer:0x%x", st.short_timer.has_value(),
             st.long_timer.has_value());
}

void rori_wifi_reset_timer_stop() {
    STATE_S& st = state();
    st.is_stopped = true;
    if (st.short_timer) st.short_timer->stop();
    if (st.long_timer) st.long_timer->stop();
}

int rori_wifi_reset_apply(uint8_t start_mode, bool factory, GW_WSM& wsm) {
    const uint8_t mthd = rori_wifi_get_nc_cfg().mthd;
    if (const auto rule = method_of(mthd).rule) {
        LOG_CALL(rule(start_mode, factory, wsm));
        PR_DEBUG("<__wf_reset> nc_tp:%d, rst_tp:%d, wifi_start_mode:%d,mthd:%d,md:%d", wsm.nc_tp,
                 kind_of(start_mode), start_mode, mthd, wsm.md);
    }
    if (factory) rori_wifi_clear_credentials(wsm);
    PR_DEBUG("nc_tp:%d,md:%d", wsm.nc_tp, wsm.md);
    return OPRT_OK;
}

void rori_wifi_clear_credentials(GW_WSM& wsm) {
    LOG_CALL(wifi_wsm_set_network(wsm, {}));
    wsm.token.clear();
    wsm.region.clear();
    wsm.reg_key.clear();
}

int rori_wifi_cfg_update(uint8_t nc_tp, uint8_t md, bool apply) {
    return gw_cntl_update([&](GW_CNTL_S& gw) {
        GW_WSM stored;
        if (const int ret = wd_gw_wsm_read(stored); ret != OPRT_OK) {
            PR_ERR("wd_gw_wsm_read err:%d", ret);
            return ret;
        }
        GW_WSM next = gw.gw_wsm;
        next.nc_tp = nc_tp;
        next.md = md;
        next.stat = stored.stat;
        PR_DEBUG("wifi config update, mthd:%d, nc_tp:%d", rori_wifi_get_nc_cfg().mthd, nc_tp);
        const int ret = wd_gw_wsm_write(next);
        if (ret != OPRT_OK) PR_ERR("wd_gw_wsm_write err:%d", ret);
        if (apply) gw.gw_wsm = std::move(next);
        return ret;
    });
}

int rori_wifi_start_mode_write(uint8_t start_mode) {
    const int ret = wd_common_write(START_MODE_KEY, std::to_string(start_mode));
    if (ret != OPRT_OK) PR_ERR("write wf start mode err:%d", ret);
    return ret;
}

int rori_wifi_start_mode_read(uint8_t& start_mode) {
    std::string text;
    if (const int ret = wd_common_read(START_MODE_KEY, text); ret != OPRT_OK) {
        PR_DEBUG("read wf start mode err:%d", ret);  // there is none before the first reset
        return ret;
    }
    start_mode = uint8_t(std::strtol(text.c_str(), nullptr, 10));
    return OPRT_OK;
}

void gw_upd_nc_type(GW_WSM& wsm) {
    if (!wifi_is_offering(wsm.nc_tp)) return;
    const uint8_t now = rori_wifi_get_nc_cfg().wifi_start_mode;
    uint8_t stored = 0;
    const int ret = rori_wifi_start_mode_read(stored);
    const bool is_custom = stored & CUSTOM_MODE;
    const int before = stored & ~CUSTOM_MODE;
    if (ret == OPRT_OK) {
        PR_DEBUG("<__gw_upd_nc_type> bcustom_mode:%d, old_wf_start_mode: %d", is_custom, before);
        if (now == before || (is_custom && kind_of(now) == KIND_IN_TURN)) return;
    }
    PR_DEBUG("<__gw_upd_nc_type> wf start mode change:%d, %d->%d", ret, before, now);
    wsm.nc_tp = first_offer(now, wsm.nc_tp);
}
