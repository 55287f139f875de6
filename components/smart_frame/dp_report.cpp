/*
 * Takes values of a device or of the gateway itself, keeps what is news in the device's record and
 * sends it to the channels that are there. A report passes the pre hooks, then under the device's
 * send lock the schema check, the filter and the composing of one message, which goes to the LAN
 * before MQTT. The post hooks run after that, and only then does a caller that asked for it wait
 * for the answer. Validity and acceptance are kept as bits by place in the report, not by DP id.
 */
#include "smart_frame/dp_report.h"

#include <algorithm>

#include "gw_cntl/gw_cntl.h"
#include "runtime/callback.h"
#include "runtime/json_shown.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_json.h"
#include "smart_frame/dp_late.h"
#include "smart_frame/dp_rate.h"
#include "smart_frame/dp_reliable.h"
#include "smart_frame/dp_send.h"
#include "smart_frame/dp_sync.h"
#include "smart_frame/dp_value.h"
#include "smart_frame/needs.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/needs.h"

namespace {

// Size of the bit sets below. has_values refuses longer reports before any place is used as an
// index.
constexpr size_t DPS_MAX = 256;
constexpr size_t HOOKS_MAX = 8;
constexpr int HOOKS_FULL = -22;
// What a raw report returns when nothing of it was accepted. Unlike DP_NOTHING_LEFT, it is not
// turned into 0 for the caller.
constexpr int RAW_HELD = -24;

using HOOKS = std::vector<SF_DP_REPT_CBS_S>;

struct STATE_S {
    std::mutex mtx;  // guards both; the list itself is replaced, never changed
    std::shared_ptr<const HOOKS> hooks = std::make_shared<HOOKS>();
    SF_EVENT_DP_CB is_event;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// The returned pointer keeps this list alive after the lock is gone, so hooks run without the
// mutex and may register another hook.
std::shared_ptr<const HOOKS> hooks_now() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.hooks;
}

// --- channels

constexpr uint32_t CHAN_MQTT = 1;
constexpr uint32_t CHAN_LAN = 2;
constexpr uint32_t CHAN_BLE = 4;
constexpr uint32_t CHAN_LOCAL = 8;

// A local channel excludes the others, and BLE counts only when neither MQTT nor LAN is there.
// With the broker connected and one phone on the LAN the result is 1 | 2 = 3.
uint32_t choose_channels() {
    if (sf_get_local_channel()) return CHAN_LOCAL;
    uint32_t channels = 0;
    if (get_mqc_conn_stat()) channels |= CHAN_MQTT;
    if (lan_pro_cntl_valid_client_num() > 0) channels |= CHAN_LAN;
    if (channels == 0 && rori_ble_is_connected()) channels = CHAN_BLE;
    return channels;
}

// --- one report

using PLACES = std::bitset<DPS_MAX>;  // places in the array of a report; a raw report has one

// Lives on the stack of ty_dp_report and refers to its arguments, so nothing may keep it longer.
// What outlasts the call is in `out`, which is shared. A null `out` after send means that no
// message was composed.
struct REPORT_S {
    const SF_DP_REPT_S& what;
    const DP_REPT_OPT_S& opt;
    uint32_t channels;
    std::string_view cid;  // empty: the gateway itself
    bool is_bound = true;
    std::shared_ptr<DEV_CNTL_S> dev = nullptr;
    PLACES events = {};    // news in any case
    PLACES valid = {};     // what the schema allows
    PLACES accepted = {};  // what is news and goes into the message
    std::shared_ptr<DP_SEND_S> out = nullptr;
    size_t dps_size = 0;  // of the "dps" object in the message

    bool is_raw() const { return what.type == T_RAW_REPT; }
    size_t count() const { return is_raw() ? 1 : what.cnt; }
    uint8_t dpid(size_t place) const { return is_raw() ? what.raw_dpid : what.dps[place].dpid; }
};

// A DP that the schema doesn't allow is left out; a value that it doesn't allow
// in kind ends the report, before anything is stored.
int check(REPORT_S& r, size_t place) {
    const uint8_t id = r.dpid(place);
    const DP_CNTL_S* dp = r.dev->find(id);
    if (!dp) {
        PR_ERR("devid:%s dparr[%zu]:%d not find", r.dev->id.c_str(), place, id);
        // 0 with the place's bit still unset means "left out": if DP 9 is unknown, DP 1 beside it
        // still goes on. A raw report has nothing beside it, so it fails.
        return r.is_raw() ? OPRT_NOT_FOUND : 0;
    }
    const DP_DESC_S& desc = dp->dp_desc;
    if (desc.mode == DP_MODE_WR || desc.type != (r.is_raw() ? T_RAW : T_OBJ)) {
        PR_ERR("DP ID:%d Verify Fail:%d %d %d", id, desc.mode, r.what.type, desc.type);
        return 0;
    }
    if (r.is_raw()) {
        r.valid.set(place);
        return 0;
    }

    const OBJ_DP_S& value = r.what.dps[place];
    if (value.type != desc.prop_tp) {
        PR_ERR("dparr[%zu] type not match:%d %d", place, value.type, desc.prop_tp);
        return DP_TYPE_MISMATCH;
    }
    // An enum comes as an index into the names, so with three names only 0 to 2 pass.
    if (value.type == PROP_ENUM && value.value.dp_enum >= dp->schema->names.size()) {
        PR_ERR("dparr[%zu] enum not match:%u %zu", place, unsigned(value.value.dp_enum),
               dp->schema->names.size());
        return DP_ENUM_RANGE;
    }
    std::string trial;
    // Printed once on trial, because print_dps ignores failures: an unprintable value has to be
    // found here, before anything is stored.
    if (value.type >= PROP_STRUCT &&
        dp_print_member(*dp->schema, value, DP_PRINT_REPORT, trial) != 0) {
        PR_ERR("dparr[%zu] dp %d: no value of its schema", place, id);
        return OPRT_COM_ERROR;
    }
    r.valid[place] = dp_value_check(*dp->schema, value) == 0;
    return 0;
}

// Raw values are never kept, and whoever waits for the cloud wants its answer.
bool is_always_sent(const REPORT_S& r) {
    // This only overrides the question whether the value is news. A rate rule still holds such a
    // report back.
    return r.opt.force || r.what.type != T_OBJ_REPT;
}

// Taken once per report, so all its DPs are judged by the same moment: `posix` for the rate rules,
// `ms` for the update times and the last command.
struct NOW_S {
    uint32_t posix;
    int64_t ms;
    DP_RATE_RULE_S all;  // the rate rule for all DPs
};

// Such a report is not taken as word from the device: it neither sets the update time nor counts
// as the answer to a command.
bool is_hearsay(const DP_REPT_OPT_S& opt) {
    return opt.only_unknown || opt.only_unheard || opt.only_late;
}

// Asked with the device's mutex held, against the record as it is now. A late report of 21 is
// dropped, for instance, if the record has 22 by then or is no longer PV_LOCAL.
bool is_outdated(const REPORT_S& r, size_t place, const DP_CNTL_S& dp) {
    return (r.opt.only_unknown && dp.pv_stat != PV_NONE) ||
           (r.opt.only_unheard && dp.update_ms != 0) ||
           (r.opt.only_late &&
            (dp.pv_stat != PV_LOCAL || !dp_value_equal(dp.prop, r.what.dps[place])));
}

// Whether the value goes into the message. What is news is stored in any case.
bool accept(const REPORT_S& r, size_t place, DP_CNTL_S& dp, const NOW_S& now,
            DP_RATE_RULE_S& held) {
    // This comes before the store below, for dp_reliable_report compares the value with the
    // previous one in `dp.prop`. After the store no value would look new to it.
    if (r.is_raw())
        dp.update_ms = now.ms;
    else if (!is_hearsay(r.opt))
        dp_reliable_report(*r.dev, dp, r.what.dps[place], now.ms);
    // A period of 0 in the result means that no rule holds the DP back.
    held = dp_rate_held(dp, now.all, now.posix);
    const bool is_new =
        !r.is_raw() && (dp.pv_stat == PV_NONE || !dp_value_equal(dp.prop, r.what.dps[place]));
    if (is_new) dp_value_store(r.what.dps[place], dp.prop);

    const bool wanted = is_new || is_always_sent(r) || r.events[place] || dp.pv_stat == PV_LOCAL ||
                        dp.dp_desc.trigger == DP_TRIG_DIRECT || dp.dp_desc.prop_tp == PROP_ARRAY;
    const bool accepted = wanted && held.period == 0;
    // A new value that a rate rule holds is stored and marked PV_LOCAL all the same. If the device
    // then repeats it, it is no news any more, but PV_LOCAL makes it wanted, so it goes out once
    // the rule allows.
    if (is_new || accepted) dp.pv_stat = PV_LOCAL;
    return accepted;
}

struct HELD_S {
    uint8_t dpid;
    DP_RATE_RULE_S rule;
    bool is_late;  // the cloud lacks its value
};

void log_filtered(const REPORT_S& r, const std::vector<HELD_S>& held, const NOW_S& now) {
    for (const HELD_S& h : held)
        PR_DEBUG("Flow Ctrl filterd. DP ID:%d, curr_t:%u, first_t:%u, period:%d, send:%d lmt:%d ",
                 h.dpid, unsigned(now.posix), unsigned(h.rule.first_time), int(h.rule.period),
                 int(h.rule.count), int(h.rule.limit));
    if (r.accepted == r.valid || !tal_log_wanted(LOG_LEVEL_DEBUG)) return;
    for (size_t i = 0; i < r.count(); ++i)
        if (r.valid[i] && !r.accepted[i])
            PR_DEBUG("%s dp rept filtered:%d", r.is_raw() ? "raw" : "obj", r.dpid(i));
}

// The device may say nothing more for hours.
void report_later(const REPORT_S& r, const std::vector<HELD_S>& held, const NOW_S& now) {
    // The delay is what remains of the rule's period: begun at 1000 with a period of 60, at 1045
    // it leaves 15 s.
    for (const HELD_S& h : held)
        if (h.is_late)
            dp_late_add(r.cid, h.dpid, h.rule.first_time + h.rule.period - now.posix,
                        h.rule.period);
}

// Without a receiver no serial is drawn and nothing is marked as sent. `is_bound` must be set
// before filter asks this.
bool has_receiver(const REPORT_S& r) {
    return r.is_bound && r.channels & (CHAN_MQTT | CHAN_LAN | CHAN_LOCAL);
}

// Chooses what is news and marks it as sent with the serial that it returns.
uint32_t filter(REPORT_S& r, DP_SET& ids) {
    const NOW_S now = {uni_time_get_posix(), plat_now_ms(), get_all_dp_rate_rule()};
    std::vector<HELD_S> held;
    uint32_t serial = 0;
    {
        // Held over all places, so the serial and the marks belong to just the values stored here.
        // The logging and dp_late_add wait until it is released.
        const std::lock_guard lock(r.dev->mtx);
        for (size_t i = 0; i < r.count(); ++i) {
            if (!r.valid[i]) continue;
            DP_CNTL_S& dp = *r.dev->find(r.dpid(i));
            r.valid[i] = !is_outdated(r, i, dp);  // then it is not for the hooks either
            if (!r.valid[i]) continue;
            DP_RATE_RULE_S rule;
            r.accepted[i] = accept(r, i, dp, now, rule);
            if (r.accepted[i]) ids.set(r.dpid(i));
            if (rule.period != 0) held.push_back({r.dpid(i), rule, dp.pv_stat == PV_LOCAL});
        }
        if (r.accepted.any() && has_receiver(r)) {
            serial = sf_get_serial_no();
            dp_send_mark(*r.dev, ids, serial);
        }
    }
    log_filtered(r, held, now);
    report_later(r, held, now);
    return serial;
}

// --- text

size_t room_for(const REPORT_S& r) {
    // Only an estimate for reserve; a wrong one costs another allocation. Base64 makes 4
    // characters of 3 bytes, so 300 raw bytes give 80 + 24 + 400 = 504. Strings get a quarter more
    // for escapes.
    constexpr size_t FRAME = 80;   // device id and form
    constexpr size_t MEMBER = 24;  // id and number, or a short name
    if (r.is_raw()) return FRAME + MEMBER + r.what.raw_data.size() * 4 / 3;
    size_t room = FRAME;
    for (size_t i = 0; i < r.what.cnt; ++i)
        room += MEMBER + r.what.dps[i].value.dp_str.size() * 5 / 4;
    return room;
}

// Needs at least one place set, since the last comma becomes the closing brace: {"1":true,"2":5,
// turns into {"1":true,"2":5}. With none, the opening brace would be overwritten. Both callers see
// to that.
void print_dps(const REPORT_S& r, const PLACES& places, std::string& out) {
    out += '{';
    for (size_t i = 0; i < r.count(); ++i) {
        if (!places[i]) continue;
        if (r.is_raw()) {
            out += '"';
            dp_json_number(r.what.raw_dpid, out);
            out.append("\":\"").append(uni_base64_encode(bytes_of(r.what.raw_data))).append("\"");
        } else {
            // It was printed before, so it can't fail.
            (void)dp_print_member(*r.dev->find(r.dpid(i))->schema, r.what.dps[i], DP_PRINT_REPORT,
                                  out);
        }
        out += ',';
    }
    out.back() = '}';
}

// The object with the times of the DPs that have one; empty without any.
std::string times_of(const REPORT_S& r) {
    std::string out;
    if (r.what.type != T_OBJ_SYNC_REPT) return out;
    for (size_t i = 0; i < r.what.cnt; ++i) {
        // A time of 0 stands for no time. With times for DPs 3 and 7 only, the result is
        // {"3":500,"7":620}.
        if (!r.accepted[i] || r.what.dps[i].time_stamp == 0) continue;
        out += out.empty() ? "{\"" : ",\"";
        dp_json_number(r.what.dps[i].dpid, out);
        out += "\":";
        dp_json_number(r.what.dps[i].time_stamp, out);
    }
    if (!out.empty()) out += '}';
    return out;
}

// has_values has limited the form to 2, so the index stays inside the table.
std::string_view form_of(const REPORT_S& r) {
    constexpr std::string_view FORMS[] = {"", "query", "sync"};
    return FORMS[r.what.form];
}

// A view into the message's own text, good only until that text changes. It needs `dps_size`, so
// compose must have run.
std::string_view dps_of(const REPORT_S& r) {
    return std::string_view(r.out->msg.text).substr(DP_MESSAGE_START.size(), r.dps_size);
}

void compose(REPORT_S& r, const DP_SET& ids, uint32_t serial) {
    r.out = std::make_shared<DP_SEND_S>();
    r.out->msg.serial = serial;
    r.out->dev_id = r.cid;
    r.out->dps = ids;
    r.out->is_raw = r.is_raw();
    r.out->retransmit = r.opt.retransmit;
    r.out->timeout_s = r.opt.timeout_s;

    std::string& text = r.out->msg.text;
    text.reserve(room_for(r));
    text = DP_MESSAGE_START;
    print_dps(r, r.accepted, text);
    // Measured before the tail is appended, so that dps_of can cut out just this object later.
    r.dps_size = text.size() - DP_MESSAGE_START.size();
    dp_message_end(r.cid, {}, form_of(r), text);
}

// --- sending

void post_to_lan(const SF_MSG_PTR& message) {
    // The last client may have left since the channels were chosen, so that result is not logged
    // as an error.
    const int ret = lan_pro_cntl_post_report(message);
    if (ret != 0 && ret != OPRT_LAN_NO_CLIENT) PR_ERR("lan_dp rept err:%d", ret);
}

int publish(const REPORT_S& r) {
    if (!(r.channels & CHAN_MQTT)) {
        // The DPs were marked as sent in filter, so the sending has to be settled even though the
        // broker gets nothing.
        dp_send_settle(*r.dev, *r.out, OPRT_MQTT_OFFLINE);
        return get_mqc_conn_stat() ? 0 : OPRT_MQTT_OFFLINE;
    }
    if (r.what.type == T_OBJ_REPT) {
        (void)dp_send_publish(*r.dev, r.out);  // the DP sync sends what fails now
        return 0;
    }
    if (!r.opt.wait) return dp_send_publish(*r.dev, r.out);
    // The semaphore must exist before publishing, since the answer may come at any moment after.
    // If it can't be made, nothing is published and the marks are settled with that error.
    const int ret = rori_hal_semaphore_create_init(r.out->done, 0, 1);
    if (ret == 0) return dp_send_publish(*r.dev, r.out);
    PR_ERR("create seme err: %d", ret);
    dp_send_settle(*r.dev, *r.out, ret);
    return ret;
}

// The gateway itself counts as bound, and so does each device while no sub-device operations are
// registered.
bool is_bound(std::string_view cid) {
    if (cid.empty()) return true;
    const auto ops = sf_get_subdev_ops();
    return !ops || ops->is_bind(cid);
}

int check_all(REPORT_S& r) {
    for (size_t i = 0; i < r.count(); ++i) {
        const int ret = check(r, i);
        if (ret == 0) continue;
        // One wrong kind of value withdraws the whole report, so the post hooks aren't given the
        // places that passed before it.
        r.valid.reset();
        return ret;
    }
    return 0;
}

// Holds `send_mtx` from the check to the publish call, so that messages leave in the
// order of their values, and no new schema takes the record away in between.
int send(REPORT_S& r) {
    const std::unique_lock order = dev_cntl_hold(r.cid, r.dev);
    if (!r.dev) {
        PR_ERR("dev_cntl null");
        return OPRT_NOT_FOUND;
    }
    if (const int ret = check_all(r); ret != 0) return ret;
    r.is_bound = is_bound(r.cid);
    DP_SET ids;
    const uint32_t serial = filter(r, ids);
    if (r.accepted.none()) return r.is_raw() ? RAW_HELD : DP_NOTHING_LEFT;
    // This and the next two returns leave `out` null while values were accepted and stay PV_LOCAL.
    // By that run knows that it has to start a DP sync.
    if (r.channels == 0) return DP_NO_CHANNEL;
    if (r.channels == CHAN_BLE) return 0;
    if (!r.is_bound) return DP_NOT_BOUND;

    compose(r, ids, serial);
    // If nobody is to be told, the message is only composed and settled as a success, so its
    // values count as delivered.
    if (!r.opt.is_told || r.channels == CHAN_LOCAL) {
        if (r.opt.is_told) sf_get_local_channel()(SF_MSG_PTR(r.out, &r.out->msg));
        dp_send_settle(*r.dev, *r.out, 0);
        return 0;
    }
    // Only the cloud gets the times, so then the phones need a message of their own.
    const std::string times = times_of(r);
    // The shared pointer made from `out` keeps the whole sending alive, not just its message. With
    // times the LAN gets a separate copy under the same serial, because the text of the shared one
    // is replaced below.
    if (r.channels & CHAN_LAN)
        post_to_lan(times.empty() ? SF_MSG_PTR(r.out, &r.out->msg)
                                  : mk_rfc_msg_data_seq(r.out->msg.text, serial));
    if (!times.empty())
        r.out->msg.text = add_devid_time_to_dpstr(r.cid, dps_of(r), times, form_of(r));
    return publish(r);
}

int run(REPORT_S& r) {
    // Asked before send takes the device's locks, since this calls a registered callback.
    for (size_t i = 0; i < r.count(); ++i) r.events[i] = sf_dp_is_event(r.cid, r.dpid(i));
    const int ret = send(r);
    if (ret == DP_NOT_BOUND) PR_ERR("devID:%s Not Bind", r.dev->id.c_str());
    // The cloud may have come back just now, and a new device is bound soon.
    if (r.accepted.any() && !r.out) (void)sf_start_dp_sync();  // logs
    if (r.out)
        PR_DEBUG("dp rept_type:%d, chan:%u, data:%s", r.what.type, unsigned(r.channels),
                 json_shown(r.out->msg.text).c_str());
    return ret;
}

// --- hooks

int run_pre_hooks(const HOOKS& hooks, const SF_DP_REPT_S& report) {
    // The first hook with a result other than 0 ends the report, and those after it aren't asked.
    // DP_HOOK_HANDLED then reaches the caller as 0.
    for (const auto& hook : hooks) {
        const int ret = hook.dp_rept_pre_cb ? hook.dp_rept_pre_cb(report) : 0;
        if (ret == 0) continue;
        PR_DEBUG("dp_rept_pre_cb ret:%d, func:%p", ret, callback_address(hook.dp_rept_pre_cb));
        return ret;
    }
    return 0;
}

void run_post_hooks(const HOOKS& hooks, const REPORT_S& r, int result) {
    if (hooks.empty() || r.opt.is_repeat) return;
    SF_DP_REPT_S report = r.what;
    std::string all;
    const bool want_all = std::ranges::any_of(hooks, &SF_DP_REPT_CBS_S::want_data);
    // If DPs 1 and 2 are valid but only 2 was accepted, the message lacks 1, so both are printed
    // anew for hooks that want the data. Otherwise the part in the message will do. Either text is
    // only lent for the duration of the call.
    if (want_all && r.valid.any() && (!r.out || r.valid != r.accepted)) {
        all.reserve(room_for(r));
        print_dps(r, r.valid, all);
        report.data = all;
    } else if (r.out) {
        report.data = dps_of(r);
    }
    for (const auto& hook : hooks) {
        const int ret = hook.dp_rept_post_cb ? hook.dp_rept_post_cb(result, report) : 0;
        if (ret != 0)
            PR_ERR("dp_rept_post_cb err:%d, func:%p", ret, callback_address(hook.dp_rept_post_cb));
    }
}

// Guards what the later steps index without asking: the table of forms and the bit sets.
bool has_values(const SF_DP_REPT_S& report) {
    if (report.form > 2) return false;
    if (report.type == T_RAW_REPT) return !report.raw_data.empty();
    return report.type <= T_OBJ_SYNC_REPT && report.dps && report.cnt > 0 && report.cnt <= DPS_MAX;
}

// Points to the caller's values without copying them, so they must outlive the report.
SF_DP_REPT_S objects(DP_REPT_TYPE_E type, std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                     uint8_t form = 0) {
    SF_DP_REPT_S report;
    report.type = type;
    report.dev_id = dev_id;
    report.dps = dps.data();
    report.cnt = uint32_t(dps.size());
    report.form = form;
    return report;
}

}  // namespace

int ty_dp_report(const SF_DP_REPT_S& report, const DP_REPT_OPT_S& opt) {
    if (get_gw_cntl()->gw_wsm.stat < GW_STAT_ACTIVE) {
        PR_WARN("dp filtered, dev no act");
        return OPRT_COM_ERROR;
    }
    if (!has_values(report)) {
        PR_ERR("ty_dp_report para invalid");
        return OPRT_INVALID_PARM;
    }
    // One list serves both the pre and the post hooks, even if another hook is registered in
    // between.
    const auto hooks = hooks_now();
    const int taken = run_pre_hooks(*hooks, report);
    if (taken != 0) return taken == DP_HOOK_HANDLED ? 0 : taken;

    REPORT_S r = {.what = report,
                  .opt = opt,
                  .channels = choose_channels(),
                  .cid = gw_is_self_dev_id(report.dev_id) ? std::string_view() : report.dev_id};
    int ret = run(r);
    if (ret == DP_NOTHING_LEFT) ret = 0;
    run_post_hooks(*hooks, r, ret);  // first: a rule must not wait for the broker
    // By now send has released the device's send lock, so other reports of the device can pass
    // during the wait. `done` is only set if an answer was asked for and the message went towards
    // MQTT.
    return ret == 0 && r.out && r.out->done ? dp_send_wait(*r.out) : ret;
}

int dev_report_dp_json_async(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    return ty_dp_report(objects(T_OBJ_REPT, dev_id, dps));
}

int dev_report_dp_query_async(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    // Forced, because a query wants its answer even when the value hasn't changed.
    return ty_dp_report(objects(T_OBJ_REPT, dev_id, dps, 1), {.force = true});
}

int dev_report_dp_sync_async(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    // Only the form says "sync" here. The type remains T_OBJ_REPT, so no times are sent and the
    // call doesn't wait for the cloud, unlike dev_report_dp_stat_sync_extend.
    return ty_dp_report(objects(T_OBJ_REPT, dev_id, dps, 2));
}

int dev_report_dp_raw_sync(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> data,
                           uint32_t timeout_s, bool retransmit) {
    SF_DP_REPT_S report;
    report.type = T_RAW_REPT;
    report.dev_id = dev_id;
    report.raw_dpid = dpid;
    report.raw_data = text_of(data);
    return ty_dp_report(report, {.retransmit = retransmit, .timeout_s = timeout_s});
}

int dev_report_dp_stat_sync_extend(std::string_view dev_id, std::span<const OBJ_DP_S> dps,
                                   uint32_t timeout_s, bool retransmit) {
    return ty_dp_report(objects(T_OBJ_SYNC_REPT, dev_id, dps),
                        {.retransmit = retransmit, .timeout_s = timeout_s});
}

int sf_regist_dp_rept_cb(const SF_DP_REPT_CBS_S& hooks) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (st.hooks->size() >= HOOKS_MAX) return HOOKS_FULL;
    // A changed copy takes the list's place, so reports that are running go on with the one they
    // hold.
    auto more = std::make_shared<HOOKS>(*st.hooks);
    more->push_back(hooks);
    st.hooks = std::move(more);
    return 0;
}

int sf_event_dp_register_cb(SF_EVENT_DP_CB is_event) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // The previous callback ends up in the parameter and is destroyed after the lock is released.
    st.is_event.swap(is_event);
    return 0;
}

bool sf_dp_is_event(std::string_view dev_id, uint8_t dpid) {
    if (dev_id.empty()) return false;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // Copied so that it is called without the mutex and may itself register another.
    const SF_EVENT_DP_CB is_event = st.is_event;
    lock.unlock();
    return is_event && is_event(dev_id, dpid);
}

bool dp_recv_filtered(uint16_t dpid, DP_CMD_TYPE_E cmd_from, std::string_view dev_id) {
    const auto hooks = hooks_now();
    // Stops at the first hook that filters the command, so later ones may not hear of it.
    const bool filtered = std::ranges::any_of(*hooks, [&](const SF_DP_REPT_CBS_S& hook) {
        return hook.dp_recv_filter_cb && hook.dp_recv_filter_cb(dpid, cmd_from, dev_id) != 0;
    });
    if (filtered) PR_DEBUG("dp_recv_filter_cb filterd, dpid:%d, cmd_from:%d", dpid, cmd_from);
    return filtered;
}

// Sends a finished text past the hooks, the schema check, the rate rules and the records. A local
// channel takes it alone; otherwise LAN errors are only logged, and the result is that of MQTT.
int report_async(std::string_view text, uint32_t timeout_s) {
    const SF_MSG_PTR message = mk_rfc_msg_data(std::string(text));
    if (!message) return OPRT_COM_ERROR;
    if (const auto local = sf_get_local_channel()) {
        local(message);
        return 0;
    }
    post_to_lan(message);
    return mqc_dp_report_async(message->serial, message->text, timeout_s, [message](int result) {
        PR_DEBUG("msg_data:%s, cb ret:%d", json_shown(message->text).c_str(), result);
    });
}
