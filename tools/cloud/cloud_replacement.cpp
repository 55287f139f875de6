// What the user does in the app to replace a gateway or a device: each is a talk of
// several steps with the gateways, which restart in between.
#include <algorithm>
#include <chrono>
#include <utility>

#include "runtime/uni_text.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_screens.h"
#include "tools/cloud/cloud_state.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int COMMAND = 22;
constexpr int GATEWAY_REQUEST = 55;
constexpr int PERMIT_JOIN = 200;
constexpr int STEP_MS = 180'000;  // a take-over may take two minutes
constexpr int GLANCE_MS = 50;
constexpr int PERMIT_AGAIN_MS = 2000;
constexpr int ASK_AGAIN_MS = 1000;

constexpr char SAVED[] = "rori.device.oss.filepath.save";
constexpr char INITED[] = "rori.device.transfer.gw.inited";
constexpr char RECOVERED[] = "rori.device.recover.status.report";
constexpr char REFUSED[] = "Current status is not allowed";
constexpr char STEP_DONE[] = "rori.device.transfer.sub.device.report";
constexpr char DEVICE_LIST[] = "rori.device.sub.list";
constexpr char DEVICE_BIND[] = "rori.device.sub.bind";

// One talk with one gateway.
struct TALK_S {
    StandInCloud& cloud;
    CLOUD_STATE_S& st;
    std::string gw;
    const CLOUD_TELL_CB& tell;

    void forget(const char* api) const { st.events.forget(CLOUD_EVENT_E::REQUEST, gw, api); }

    bool send(int protocol, const std::string& type, const std::string& members) const {
        return cloud.send(gw, protocol, R"({"reqType":")" + type + "\"," + members + '}') == 0;
    }

    // The body of the next such request that the cloud has not refused.
    JSON_PTR next(const char* api, int timeout_ms = STEP_MS) const {
        while (const auto event = st.events.take(CLOUD_EVENT_E::REQUEST, gw, api, timeout_ms))
            if (event->line.ends_with(api)) return json_parse_whole(event->json);
        return nullptr;
    }

    void show(const JSON_PTR& report) const {
        if (!tell) return;
        const std::string name = cloud_short_name(cloud.home(), gw);
        tell(cloud_line("report", name + ' ' + json_text(report)));
    }

    // Since forget_session.
    bool wait_restarts(int count) const {
        std::unique_lock lock(st.mtx);
        return st.changed.wait_for(lock, std::chrono::milliseconds(STEP_MS),
                                   [&] { return st.listens[CLOUD_TO_DEVICE + gw] >= count; });
    }
};

int new_number(CLOUD_STATE_S& st) {
    return int(cloud_next_serial(st) & 0x7FFFFFFF);
}

// --- jobs

struct JOB_S {
    std::string type;     // "zigbee_same_gateway"
    std::string members;  // that all its messages have

    bool send(const TALK_S& to, const std::string& event) const {
        return to.send(COMMAND, type, R"("event":"d_)" + type + '_' + event + "\"," + members);
    }

    bool step(const TALK_S& with, const std::string& event) const {
        with.forget(STEP_DONE);
        if (!send(with, event)) return false;
        while (const JSON_PTR report = with.next(STEP_DONE)) {
            if (!json_string(report.get(), "event").ends_with(event)) continue;
            with.show(report);
            return json_string(report.get(), "eventResult") == "0";
        }
        return false;
    }

    // A success is followed by a restart, and by no report.
    bool end(const TALK_S& with, bool success) const {
        with.cloud.forget_session(with.gw);
        return send(with, success ? "transfer_success" : "transfer_fail") && success &&
               with.wait_restarts(1);
    }
};

std::string member(const char* name, const std::string& text) {
    return ",\"" + std::string(name) + "\":" + json_quoted(text);
}

JOB_S job_for(const char* type, int id, const CLOUD_HOME_S& home, const std::string& broken,
              const std::string& gw_b) {
    const CLOUD_DEVICE_S& device = home.devices.at(broken);
    const std::vector<std::string> groups(device.groups.begin(), device.groups.end());
    return {type, R"("jobId":)" + std::to_string(id) + member("faultSubDevMac", broken) +
                      member("faultSubDevDevId", cloud_screen_id(home, broken)) +
                      member("existFaultSubDevGwId", device.gw) + member("gwId", gw_b) +
                      R"(,"message":{"action":0)" + member("groupIds", uni_join(groups, ',')) +
                      '}'};
}

void name_new_device(JOB_S& job, const CLOUD_HOME_S& home, const std::string& id) {
    job.members += member("newSubDevMac", id) + member("newSubDevDevId", cloud_screen_id(home, id));
}

bool is_sub_device(const CLOUD_HOME_S& home, const std::string& id) {
    return home.devices.contains(id) && home.devices.at(id).gw != id;
}

// Before the gateway restarts, and compares its groups with the cloud's.
void hand_groups_on(CLOUD_STATE_S& st, const std::string& broken, const std::string& fresh) {
    const std::lock_guard lock(st.mtx);
    auto& devices = st.home.devices;
    if (!devices.contains(broken) || !devices.contains(fresh)) return;
    devices.at(fresh).groups.merge(std::set(devices.at(broken).groups));
}

// A gateway that has just started misses the first permits. Empty: none has come.
std::string let_one_join(const TALK_S& talk) {
    talk.forget(DEVICE_BIND);
    JSON_PTR bind;
    for (int waited = 0; !bind && waited < STEP_MS; waited += PERMIT_AGAIN_MS) {
        if (talk.cloud.send(talk.gw, PERMIT_JOIN, R"({"type":0,"time":60})") != 0) break;
        bind = talk.next(DEVICE_BIND, PERMIT_AGAIN_MS);
    }
    // Its first values show that the gateway has the answer too.
    const std::string id = json_string(bind.get(), "nodeId");
    for (int waited = 0; bind && waited < STEP_MS; waited += GLANCE_MS) {
        if (CLOUD_HOME_S home = talk.cloud.home(); !home.devices[id].dps.empty()) return id;
        std::this_thread::sleep_for(std::chrono::milliseconds(GLANCE_MS));
    }
    return "";
}

}  // namespace

int StandInCloud::backup(std::string_view gateway, const CLOUD_TELL_CB& tell) {
    const TALK_S talk = {*this, *st_, device_id(gateway), tell};
    talk.forget(SAVED);
    if (!talk.send(GATEWAY_REQUEST, "fault_replace_backup", R"("data":{"delay":0})")) return -2;
    const JSON_PTR saved = talk.next(SAVED, STEP_MS / 3);
    if (saved) talk.show(saved);
    return saved ? 0 : -1;
}

int StandInCloud::restore(std::string_view dead, std::string_view fresh,
                          const CLOUD_TELL_CB& tell) {
    const std::string former = device_id(dead);
    const TALK_S talk = {*this, *st_, device_id(fresh), tell};
    if (!home().archives.contains(former) || talk.gw.empty()) return -2;
    {
        const std::lock_guard lock(st_->mtx);
        st_->home.replaces[talk.gw] = former;
    }

    bool has_reported = false;
    for (auto until = Clock::now() + std::chrono::milliseconds(STEP_MS); Clock::now() < until;) {
        // Only a gateway that is in no restore asks for its devices, soon after its start.
        if (!has_reported && talk.next(DEVICE_LIST, 0))
            talk.send(COMMAND, "gwCfgRestore", R"("message":"restoreNotify")");
        const JSON_PTR report = talk.next(INITED, GLANCE_MS);
        if (!report) continue;
        talk.show(report);
        const int status = cloud_transfer_status(report.get());
        if (status != CLOUD_INSTALLED) return status == CLOUD_RESTORED ? 0 : -1;
        if (!std::exchange(has_reported, true)) (void)remove(former);  // which may have left
        talk.send(COMMAND, "gwCfgRestore", R"("message":"initNotify")");
        until = Clock::now() + std::chrono::milliseconds(STEP_MS);
    }
    return -1;
}

int StandInCloud::recover(std::string_view gateway, const CLOUD_TELL_CB& tell) {
    const TALK_S talk = {*this, *st_, device_id(gateway), tell};
    const std::string source = cloud_archive_source(home(), talk.gw, url());
    if (source.empty()) return -2;
    talk.forget(RECOVERED);
    forget_session(talk.gw);
    JSON_PTR report;
    // A gateway that is busy, be it with the end of a backup, refuses and forgets.
    for (const auto until = Clock::now() + std::chrono::milliseconds(STEP_MS); Clock::now() < until;
         std::this_thread::sleep_for(std::chrono::milliseconds(ASK_AGAIN_MS))) {
        if (!talk.send(COMMAND, "gateway_self_recovery",
                       R"("id":)" + std::to_string(new_number(*st_)) + ',' + source))
            return -2;
        report = talk.next(RECOVERED);
        if (json_string(report.get(), "resultReason") != REFUSED) break;
    }
    if (report) talk.show(report);
    return json_int(report.get(), "result") == 1 && talk.wait_restarts(2) ? 0 : -1;
}

int StandInCloud::replace(std::string_view broken_device, std::string_view fresh_device,
                          const CLOUD_TELL_CB& tell) {
    const std::string broken = device_id(broken_device), fresh = device_id(fresh_device);
    const CLOUD_HOME_S known = home();
    if (broken == fresh || !is_sub_device(known, broken) || !is_sub_device(known, fresh) ||
        known.devices.at(broken).gw != known.devices.at(fresh).gw)
        return -2;
    const TALK_S talk = {*this, *st_, known.devices.at(broken).gw, tell};
    JOB_S job = job_for("zigbee_same_gateway", new_number(*st_), known, broken, talk.gw);
    name_new_device(job, known, fresh);

    const bool is_done = job.step(talk, "save_local_data") && job.step(talk, "save_jupiter_data");
    if (is_done) hand_groups_on(*st_, broken, fresh);
    return job.end(talk, is_done) ? remove_sub_device(broken) : -1;
}

std::string StandInCloud::replace_by_way_of(std::string_view broken_device,
                                            std::string_view gateway, const CLOUD_TELL_CB& tell) {
    const std::string broken = device_id(broken_device);
    if (!is_sub_device(home(), broken)) return "";
    const TALK_S a = {*this, *st_, home().devices.at(broken).gw, tell};
    const TALK_S b = {*this, *st_, device_id(gateway), tell};
    JOB_S job = job_for("zigbee_diff_gateway", new_number(*st_), home(), broken, b.gw);

    forget_session(b.gw);
    const bool is_lent = job.step(b, "save_gw_config") && b.wait_restarts(2);
    const std::string fresh = is_lent ? let_one_join(b) : "";
    name_new_device(job, home(), fresh);
    const bool is_done = !fresh.empty() && job.step(b, "report_sub_device_config") &&
                         job.step(b, "save_local_data") && job.step(a, "sub_device_bind");
    if (is_done) hand_groups_on(*st_, broken, fresh);
    const bool b_is_back = job.end(b, is_done);
    return job.end(a, is_done) && b_is_back && remove_sub_device(broken) == 0 ? fresh : "";
}
