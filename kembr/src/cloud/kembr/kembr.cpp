/*
 * Starts the core and hands work from other threads to one task. Jobs enter an inbox under a lock,
 * and the task runs them in order; those that need the lists are held in waiting_ until the
 * constructor's job has made them. Sync requests gather in syncs_ and are answered at the end of a
 * run. The lists, waiting_ and syncs_ have no lock, so touch them in the task alone.
 */
#include "kembr/src/cloud/kembr/kembr.h"

#include <future>
#include <utility>

#include "gw_cntl/rori_iot_config.h"
#include "kembr/src/cloud/kembr/hmi_output.h"
#include "kembr/src/cloud/ty_src/cloud_main.h"
#include "ravlo_cxx/console.h"
#include "ravlo_cxx/stTask.h"

namespace app {
namespace {

constexpr char TASK[] = "qzotask_roriSdkCbRecv";
constexpr uint32_t TASK_PERIOD_MS = 10;

// True while this thread runs the inbox; post_message and with_lists then act at once instead of
// queueing.
thread_local bool in_task = false;

void on_message(JSON_PTR message) {
    const std::string name = json_string(message.get(), "name");
    if (name.empty()) {
        KIT_FAIL("input err");
        return;
    }
    KIT_LINE("recv tysdk [%s]", name.c_str());
    if (name == KEMBR_REPORT) {
        hmi_print(std::move(message));
    } else if (name == "gw_online_status_changed") {
        const bool online = cJSON_IsTrue(cJSON_GetObjectItem(message.get(), "online"));
        KIT_LINE("online status changed : %s", online ? "online" : "offline");
    }
}

}  // namespace

Kembr& Kembr::getInstance() {
    static auto* instance = new Kembr;
    return *instance;
}

Kembr::Kembr() {
    // Not through the scheduler's queue: that gives one message a run.
    stTask_reg(TASK, TASK_PERIOD_MS, [this](JSON_PTR) { return qzo_stTask_roriSdkCbRecv(); });
    obj_registry_add(this, KEMBR_OBJECT);  // the core calls back while it starts

    const int ret = kembr_main();
    if (ret != 0) KIT_FAIL("kembr-sdk 启动失败!!");
    KIT_ASSERT(ret == 0);

    // Runs in the task, so the lists are made on the thread that uses them. Jobs held back so far
    // run here, ahead of later ones in the inbox.
    post([this] {
        lists_.emplace(HmiProducts(rori_get_config().root.get()),
                       [this](JSON_PTR item) { send_rori_SdkCb_data(std::move(item)); });
        lists_->init_hmi_lists();
        syncs_.clear();  // it has read what they told of
        for (const Job& job : std::exchange(waiting_, {})) job.run();
    });
    KIT_WARN("qzo kembr init over");
}

void Kembr::send_rori_SdkCb_data(JSON_PTR item, const char* name) {
    JSON_PTR envelope = hmi_envelope(std::move(item), name);
    KIT_SHOW(json_text(envelope));
    post_message(std::move(envelope));
}

void Kembr::post_message(JSON_PTR message) {
    if (in_task) return on_message(std::move(message));
    // std::function needs a callable that can be copied, so the message it owns sits behind a
    // shared_ptr.
    post([held = std::make_shared<JSON_PTR>(std::move(message))] { on_message(std::move(*held)); });
}

void Kembr::post(std::function<void()> job) {
    enqueue({.needs_lists = false, .run = std::move(job)});
}

void Kembr::post_to_lists(std::function<void(HmiLists&)> job) {
    enqueue({.needs_lists = true, .run = [this, job = std::move(job)] { job(*lists_); }});
}

void Kembr::ask_for_sync(TY_CTRL_INFO_SYNC_E kind) {
    // A set, so repeated requests of one kind before the answer count once.
    post([this, kind] { syncs_.insert(kind); });
}

void Kembr::enqueue(Job job) {
    const std::lock_guard lock(mtx_);
    inbox_.push_back(std::move(job));
}

void Kembr::with_lists(const std::function<void(HmiLists&)>& job) {
    if (in_task && lists_) return job(*lists_);
    KIT_ASSERT(!in_task);  // it would wait for itself
    // The job can be held by reference because this call returns after it has run. The promise is
    // shared, so it lives until set_value is done even if the waiter wakes first.
    const auto done = std::make_shared<std::promise<void>>();
    const std::future<void> ran = done->get_future();
    post_to_lists([&job, done](HmiLists& lists) {
        job(lists);
        done->set_value();
    });
    ran.wait();
}

int Kembr::qzo_stTask_roriSdkCbRecv() {
    std::unique_lock lock(mtx_);
    // Taken out whole, so jobs run with the lock free and may post; what they add waits for the
    // next run.
    std::vector<Job> jobs = std::exchange(inbox_, {});
    lock.unlock();

    in_task = true;
    for (Job& job : jobs) {
        if (job.needs_lists && !lists_)
            waiting_.push_back(std::move(job));
        else
            job.run();
    }
    if (lists_) answer_syncs();
    in_task = false;
    return 0;
}

void Kembr::answer_syncs() {
    const auto asked = std::exchange(syncs_, {});
    if (asked.contains(TY_CTRL_INFO_ALL)) {
        lists_->unreg_all_rori_device();
        lists_->init_hmi_lists();
        return;
    }
    // Devices, rooms and scenes asked for together give a device and a scene update, with no
    // separate one for rooms.
    if (asked.contains(TY_CTRL_INFO_DEVICES))
        lists_->update_hmi_devList();
    else if (asked.contains(TY_CTRL_INFO_ROOMS))
        lists_->update_hmi_roomList();
    if (asked.contains(TY_CTRL_INFO_SCENES)) lists_->update_hmi_sceneList();
}

}  // namespace app
