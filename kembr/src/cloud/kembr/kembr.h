// The panel's application: it starts the core, and shows the home to the screen.
//
// The lists belong to the tick thread. Callbacks come with other modules' locks held, so they
// only leave a copy in the inbox, which a task empties in order every 10 ms. Messages are
// printed from the start on; work on the lists waits until the core has started.
//
// There is one object, never destroyed, and registered as "cloud". Call from any thread.
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "kembr/src/cloud/kembr/hmi_lists.h"
#include "ravlo_cxx/obj_registry.h"

namespace app {

constexpr char KEMBR_OBJECT[] = "cloud";
constexpr char KEMBR_REPORT[] = "cloud_dev_report";  // the messages that reach the screen

class kembrInterface {};

class Kembr final : public kembrInterface, public ravlo::MD {
public:
    // The first call, after stTask_init, starts the core. It aborts when that fails.
    static Kembr& getInstance();

    // --- the inbox; nothing here waits

    void send_rori_SdkCb_data(JSON_PTR item, const char* name = KEMBR_REPORT);
    void post_message(JSON_PTR message);
    void post(std::function<void()> job);
    void post_to_lists(std::function<void(HmiLists&)> job);
    void ask_for_sync(TY_CTRL_INFO_SYNC_E kind);  // all of one run are answered together

    // --- from the screen to the home, in hmi_commands.cpp
    //
    // The screen has no way in yet, so nothing calls these. Those that need the lists wait for
    // the task: not from a callback of the core.

    // `item` is {attribute: value}. The set's code; -6: no such entry, -2: no such attribute.
    int s4_set_subDev_dp_ui2ty(const std::string& id, const cJSON* item);
    int s4_sync_localDev_2ty(std::span<const OBJ_DP_S> dps);
    int qzo_triggle_scene_2ty(const std::string& scene_id);
    int unregister_gw();
    JSON_PTR get_dev_list_json();  // the array of rooms
    std::optional<HmiDevice> find_dev_in_rooms(const std::string& id);
    std::optional<HmiDevice> find_dev_by_brief(const RORI_DEV_BRIEF_INFO_S& brief);
    std::optional<HmiScene> get_scene_by_sceneID(const std::string& scene_id);
    static int curtain_percent_by_text(HmiType type, std::string_view text);  // or -1

private:
    struct Job {
        bool needs_lists;
        std::function<void()> run;
    };

    Kembr();
    void enqueue(Job job);
    int qzo_stTask_roriSdkCbRecv();
    void answer_syncs();
    void with_lists(const std::function<void(HmiLists&)>& job);  // returns when it has run

    std::mutex mtx_;  // guards the inbox, and is a leaf
    std::vector<Job> inbox_;

    // The tick thread's.
    std::optional<HmiLists> lists_;
    std::vector<Job> waiting_;  // for the lists
    std::set<TY_CTRL_INFO_SYNC_E> syncs_;
};

}  // namespace app
