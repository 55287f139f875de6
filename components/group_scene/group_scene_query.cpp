/*
 * Asks the members of a group or scene for their state after it was used, and saves the table when
 * that falls due. Other threads put commands into the inbox through hand_over; the thread in run()
 * takes them out, feeds them to MemberQueries and sleeps until the next step, the next save or
 * more news. MemberQueries is the plan without any locking: add() keeps commands sorted by due
 * time, and step() yields at most one query and the wait until the next. Members get a first query
 * one by one, and those that stay silent are asked again.
 */
#include "group_scene/group_scene_query.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <utility>

#include "group_scene/group_scene_sto.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_reliable.h"
#include "svc_gw_base/needs.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

constexpr int64_t DELAY_MS = 15000;
constexpr uint8_t TYPE_WITHOUT_DELAY = 0;
constexpr int64_t FOLLOWER_MS = 3;  // behind the same command, whose members are being asked

constexpr int64_t PAUSE_MS = 1000;
constexpr int64_t MESH_PAUSE_MS = 2000;
constexpr int64_t QUIET_MS = 200;  // after anything else that went to a device
constexpr int64_t YIELD_MS = 100;
constexpr int YIELDS_MAX = 10;

constexpr int64_t SILENT_MS = 10000;
constexpr int REPEATS_MAX = 2;
constexpr int64_t REPEATS_AFTER_MS = 5000;  // after the last member's first query
constexpr int64_t REPEAT_PAUSE_MS = 1000;

// What others hand to the thread.
struct INBOX_S {
    std::vector<GRP_SCE_CMD_S> commands;
    bool forget = false;  // all that came before them
    bool has_news = false;
};

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::condition_variable changed;
    bool started = false;
    INBOX_S inbox;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// `put` runs under the lock, so it must not call hand_over itself. Until the thread is started
// there is no reader, and the call is dropped.
void hand_over(const std::function<void(INBOX_S&)>& put) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (!st.started) return;
    put(st.inbox);
    // Set even if `put` does nothing, which group_scene_query_wake relies on. It also keeps news
    // that comes while the thread is busy, when the notification reaches nobody.
    st.inbox.has_news = true;
    st.changed.notify_one();
}

// No value means no deadline, so the other one wins; without either the result is empty.
std::optional<int64_t> earlier(std::optional<int64_t> a, std::optional<int64_t> b) {
    return a && (!b || *a < *b) ? a : b;
}

// False for an unknown device as well, so group_scene_cmd_exce gives it the long delay.
bool is_of_type(std::string_view dev_id, uint8_t type) {
    const DEV_IF_PTR dev = dev_id.empty() ? nullptr : rori_iot_get_dev_if(dev_id);
    return dev && dev->tp == type;
}

// Whether the device has the DP, to read and write, and has not reported it after that time.
bool is_silent(const std::string& dev_id, uint8_t dpid, int64_t after_ms) {
    const std::shared_ptr<DEV_CNTL_S> dev = get_dev_cntl(dev_id);
    const DP_CNTL_S* dp = dev ? dev->find(dpid) : nullptr;
    if (!dp || dp->dp_desc.mode != DP_MODE_RW) return false;
    const std::lock_guard lock(dev->mtx);
    // With 0 the DP is silent whatever the limit. A report at exactly `after_ms` still counts as
    // silence.
    return dp->update_ms == 0 || dp->update_ms <= after_ms;
}

// The due time is left out on purpose: a command that comes again must match the one that waits.
bool is_same(const GRP_SCE_CMD_S& a, const GRP_SCE_CMD_S& b) {
    return a.grp_id == b.grp_id && a.sce_id == b.sce_id && a.dp_id == b.dp_id;
}

// The members have newer orders than what the engine still repeats to them.
void end_repetitions(uint16_t group, uint16_t scene, uint8_t dpid) {
    DP_SET dpids;
    if (scene == 0)
        dpids.set(dpid);
    else
        dpids.set();  // a scene is a whole state
    for (const GRP_SCE_MEMBER_S& member : group_scene_sto_members(group, scene))
        dp_reliable_supersede(member.dev_id, dpids);
}

// --- the thread

void group_scene_query_run(const SF_DP_QUERY_S& query) {
    // The query needs at least one DP, as the log reads the first. ask_member and ask_again return
    // none without.
    const auto gw = get_gw_cntl();
    if (!gw->cbs.dp_query_cb) return;
    PR_DEBUG("Query dev:%s, dp_id:%d.", query.cid.c_str(), query.dpid.front());
    gw->cbs.dp_query_cb(query);
    // Queries count as traffic too, so the quiet time before the next one runs from here as well.
    set_gw_last_cmd_ms(plat_now_ms());
}

INBOX_S wait_for_news(std::optional<int64_t> until_ms) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto has_news = [&] { return st.inbox.has_news; };
    if (until_ms)
        plat_wait_for(st.changed, lock, *until_ms - plat_now_ms(), has_news);
    else
        st.changed.wait(lock, has_news);
    // Leaves an empty inbox with `has_news` false, so the next wait sleeps again. After a timeout
    // the result is simply empty.
    return std::exchange(st.inbox, {});
}

void run() {
    MemberQueries queries;
    std::optional<int64_t> next_ms;
    for (;;) {
        const INBOX_S inbox = wait_for_news(earlier(next_ms, group_scene_sto_due_ms()));
        // Forgetting comes before adding: group_scene_query_clear empties the inbox as it sets the
        // flag, so commands found beside it are newer.
        if (inbox.forget) queries = {};
        for (const GRP_SCE_CMD_S& cmd : inbox.commands) queries.add(cmd);

        if (const auto due_ms = group_scene_sto_due_ms(); due_ms && *due_ms <= plat_now_ms())
            (void)group_scene_save_check();  // a failure is due again

        // Read after the save, which may have taken a while. next_ms is a point in time counted
        // from here, so sending the query doesn't push it back.
        const int64_t now_ms = plat_now_ms();
        const GRP_SCE_STEP_S step = queries.step(now_ms, get_gw_last_cmd_ms());
        next_ms = step.wait_ms ? std::optional(now_ms + *step.wait_ms) : std::nullopt;
        if (step.query) group_scene_query_run(*step.query);
    }
}

}  // namespace

// --- the plan

void MemberQueries::add(const GRP_SCE_CMD_S& cmd) {
    // A repeated command replaces the waiting one and brings its own due time. Used at 0 s and
    // again at 4 s with the delay of 15 s, a group is asked once, from 19 s on.
    std::erase_if(waiting_, [&](const GRP_SCE_CMD_S& old) { return is_same(old, cmd); });
    GRP_SCE_CMD_S added = cmd;
    // `running_` keeps its old value after its last member, so it means something only while
    // `members_` isn't empty.
    if (!members_.empty() && is_same(running_, cmd)) added.due_ms += FOLLOWER_MS;
    // begin() looks at the front alone, so the list has to stay sorted by due time.
    const auto place = std::ranges::lower_bound(waiting_, added.due_ms, {}, &GRP_SCE_CMD_S::due_ms);
    waiting_.insert(place, added);
}

GRP_SCE_STEP_S MemberQueries::step(int64_t now_ms, int64_t last_cmd_ms) {
    GRP_SCE_STEP_S step;
    // First queries go before repeats, and each kind has its own earliest time.
    if (now_ms >= pause_until_ms_) step.query = ask_member(now_ms, last_cmd_ms);
    if (!step.query && now_ms >= again_from_ms_) step.query = ask_again(now_ms);
    // Worked out after the choice of a query, which moves the times. If the next time is 5300 and
    // now is 5000, the wait is 300; a time already past gives 0.
    if (const std::optional<int64_t> next = next_ms())
        step.wait_ms = std::max<int64_t>(*next - now_ms, 0);
    return step;
}

// Takes the next command that is due and has members.
void MemberQueries::begin(int64_t now_ms) {
    // A due command without members is dropped, and the loop goes on to the next one that is due.
    while (members_.empty() && !waiting_.empty() && waiting_.front().due_ms <= now_ms) {
        running_ = waiting_.front();
        waiting_.erase(waiting_.begin());
        members_ = group_scene_sto_members(running_.grp_id, running_.sce_id);
        // The entry of group 0 and scene 0 stands in when the command's own gives no members.
        if (members_.empty()) members_ = group_scene_sto_members(0, 0);
        if (!members_.empty()) return;
        const std::string ids =
            std::to_string(running_.grp_id) + "," + std::to_string(running_.sce_id);
        PR_DEBUG("Don't find in grp sce list:%s.", ids.c_str());
    }
}

std::optional<SF_DP_QUERY_S> MemberQueries::ask_member(int64_t now_ms, int64_t last_cmd_ms) {
    for (begin(now_ms); !members_.empty(); begin(now_ms)) {
        // The member stays in the list until its case is decided, so a yield comes back to the
        // same one. The query has its own copies, as pop_back ends this reference.
        const GRP_SCE_MEMBER_S& member = members_.back();
        SF_DP_QUERY_S query = {DP_CMD_LAN, member.dev_id, member.dpids};
        if (running_.sce_id == 0) query.dpid = {running_.dp_id};
        // Leaves only DPs without a report since the command fell due. is_silent counts its limit
        // as silence, hence the - 1: if due at 5000, a report at 5000 spares the query.
        std::erase_if(query.dpid, [&](uint8_t dpid) {
            return !is_silent(query.cid, dpid, running_.due_ms - 1);
        });
        PR_DEBUG("query dp num is %zu.", query.dpid.size());

        // Gives way to other traffic, but only if there is something to ask. The count lasts over
        // the steps, and after 10 yields of 100 ms the member is asked anyway, so steady traffic
        // can't hold it back for ever.
        if (!query.dpid.empty() && now_ms - last_cmd_ms < QUIET_MS && yields_ < YIELDS_MAX) {
            ++yields_;
            pause_until_ms_ = now_ms + YIELD_MS;
            return std::nullopt;
        }
        yields_ = 0;
        members_.pop_back();
        if (query.dpid.empty()) {
            PR_DEBUG("Dev %s don't query.", query.cid.c_str());
            // No pause follows a member without a query; the next one is looked at in the same
            // step.
            continue;
        }
        ASKED_S& asked = asked_[query.cid];
        asked.at_ms = now_ms;
        // The count starts anew, also for a DP still being repeated from an earlier command.
        for (const uint8_t dpid : query.dpid) asked.repeats[dpid] = 0;
        again_from_ms_ = now_ms + REPEATS_AFTER_MS;
        pause_until_ms_ = now_ms + (is_of_type(query.cid, DEV_TYPE_BT) ? MESH_PAUSE_MS : PAUSE_MS);
        return query;
    }
    return std::nullopt;
}

std::optional<SF_DP_QUERY_S> MemberQueries::ask_again(int64_t now_ms) {
    SF_DP_QUERY_S query;
    // Stops at the first device with something to ask, so each call gives one query at most.
    for (auto it = asked_.begin(); it != asked_.end() && query.dpid.empty();) {
        auto& [dev_id, asked] = *it;
        if (asked.at_ms + SILENT_MS <= now_ms) {
            query.cid = dev_id;
            for (auto& [dpid, repeats] : asked.repeats) {
                const bool again = is_silent(dev_id, dpid, asked.at_ms);
                if (again) query.dpid.push_back(dpid);
                // A DP that has reported is set to the maximum, which removes it below. A silent
                // one goes from 0 to 1 and then 2, so it is asked three times in all: once at
                // first and twice again.
                repeats = again ? repeats + 1 : REPEATS_MAX;
            }
            std::erase_if(asked.repeats, [](const auto& dp) { return dp.second == REPEATS_MAX; });
            asked.at_ms = now_ms;
        }
        // This may erase the device that is about to be asked; the query holds a copy of its id.
        it = asked.repeats.empty() ? asked_.erase(it) : std::next(it);
    }
    if (query.dpid.empty()) return std::nullopt;
    again_from_ms_ = now_ms + REPEAT_PAUSE_MS;
    return query;
}

std::optional<int64_t> MemberQueries::next_ms() const {
    std::optional<int64_t> next;
    if (!members_.empty())
        next = pause_until_ms_;
    else if (!waiting_.empty())
        next = std::max(pause_until_ms_, waiting_.front().due_ms);
    // Both limits must have passed. A single member asked at 1000 allows repeats from 6000 but
    // counts as silent only at 11000, so 11000 is the time.
    for (const auto& [dev_id, asked] : asked_)
        next = earlier(next, std::max(again_from_ms_, asked.at_ms + SILENT_MS));
    return next;
}

// --- from any thread

int group_scene_cmd_exce(std::string_view group_id, uint16_t scene_id, std::string_view dev_id,
                         uint8_t dpid) {
    std::string member(dev_id);
    // The entry is found with a decimal id, as there is no device yet. Once the member is known,
    // the text is read again in the way that fits this device.
    if (member.empty()) {
        const std::optional<uint16_t> group = grp_sce_id_parse(group_id);
        if (!group) return OPRT_INVALID_PARM;
        group_scene_sto_look([&](const GRP_SCE_LIST& list) {
            if (const auto* entry = grp_sce_list_find(list, *group, scene_id))
                member = entry->members.front().dev_id;
        });
    }
    const std::optional<uint16_t> group = grp_sce_group_parse(group_id, member);
    if (!group) return OPRT_INVALID_PARM;
    PR_DEBUG("start group scene cmd exce, devid:%s,grp_id:%d,sce_id:%d,dp_id:%d",
             uni_printable(member).c_str(), *group, scene_id, dpid);
    end_repetitions(*group, scene_id, dpid);

    const int64_t due_ms = plat_now_ms() + (is_of_type(member, TYPE_WITHOUT_DELAY) ? 0 : DELAY_MS);
    // Without a running thread hand_over drops the command, and the result is still 0.
    hand_over([&](INBOX_S& inbox) { inbox.commands.push_back({*group, scene_id, dpid, due_ms}); });
    return 0;
}

int group_scene_query_init() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // Set before the thread exists, so a second call can't start another. Commands are accepted
    // from now on and wait in the inbox.
    if (std::exchange(st.started, true)) return 0;
    // Released because the new thread takes the same mutex in wait_for_news.
    lock.unlock();

    const int ret = tal_thread_start({4096, 3, "grp_sce"}, run);
    if (ret == 0) return 0;
    PR_ERR("start thread fails %d", ret);
    lock.lock();
    // Lets a later call try again; commands handed over in between stay in the inbox for it.
    st.started = false;
    return ret;
}

void group_scene_query_wake() {
    // Needs no entry in the inbox: waking is enough to make run() read the time of the next save
    // again.
    hand_over([](INBOX_S&) {});
}

void group_scene_query_clear() {
    // The assignment throws out the commands still in the inbox, and the flag makes run() drop its
    // plan. It also resets `has_news`, which hand_over sets again right after.
    hand_over([](INBOX_S& inbox) { inbox = {.commands = {}, .forget = true}; });
}
