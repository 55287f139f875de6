// Scenes and their switches, alarm clocks, and pictures for the cloud.
#include "cloud_storage/upload_notification.h"
#include "home_control/dev_dp.h"
#include "panel_scenes/scene_lists.h"
#include "panel_scenes/scene_trigger.h"
#include "panel_services/clock.h"
#include "runtime/uni_time.h"
#include "svc_rori_cloud/https_client.h"
#include "tests/home/test_panel/panel.h"

namespace {

constexpr NOTIFICATION_DP_S PICTURE_DP = {.dp = 185, .timeout_s = 60};

// Shown scenes come first, as "night icon" or plain "night", then hidden ones as "night hidden".
void do_list(const WORDS&, std::ostream& out) {
    RORI_SCENE_LIST shown, hidden;
    panel_check(rori_iot_scene_get_show_and_hide_list(shown, hidden));
    for (const RORI_SCENE_INFO_S& scene : shown)
        out << scene.id << (scene.icon_path.empty() ? "\n" : " icon\n");
    for (const RORI_SCENE_INFO_S& scene : hidden) out << scene.id << " hidden\n";
}

void do_icon(const WORDS& args, std::ostream& out) {
    RORI_SCENE_INFO_S scene;
    panel_check(rori_iot_scene_get_info(args[0], scene));
    out << scene.icon_path;
}

void do_run(const WORDS& args, std::ostream& out) {
    RORI_SCENE_STATUS_E status = RORI_SCENE_CANNOT_RUN;
    panel_check(rori_scene_triggle(args[0], status));
    out << status;
}

void do_hide(const WORDS& args, std::ostream&) {
    // The second list is the one to hide; the first, of those to show, stays empty.
    panel_check(rori_iot_scene_set_hide_stat({}, args));
}

// Without a value, so that only a button with a scene takes it.
void do_press(const WORDS& args, std::ostream&) {
    const RORI_HOME_CTRL_DEV_DES_S handle = rori_home_ctrl_dev_open(args[0], {});
    // The result is kept and checked after the close, since `panel_check` leaves the row on a
    // failure and the handle would stay open.
    const int ret = rori_home_ctrl_dev_set_dp_value(handle, args[1], TY_CTRL_PROP_NO_VALUE);
    rori_home_ctrl_dev_close(handle);
    panel_check(ret);
}

void do_clocks(const WORDS&, std::ostream& out) {
    std::vector<TY_CLOCK_DATA_S> list;
    (void)rori_iot_clock_get_list(list);  // fails when there are none
    for (const TY_CLOCK_DATA_S& clock : list) out << clock.triggle_time << '\n';
}

// Also prints what the storage says to its address, and to a forged one that would last longer.
void do_picture(const WORDS& args, std::ostream& out) {
    NOTIFICATION_MSG_S msg;
    // The typed text itself is uploaded as the content, under the type jpg. `msg` comes back with
    // the file's place in the storage, which the report and the address below both need.
    panel_check(rori_notification_content_upload_from_buffer_generic(0, "jpg", args[0], msg));
    panel_check(notification_message_upload(PICTURE_DP, msg));

    const NOTIFICATION_FILE_S& file = msg.files.front();
    const std::string url =
        cloud_storage_url(*file.storage, "GET", file.file, uni_time_get_posix());
    std::string forged = url;
    // Puts a 0 at the end of the parameter just before the token, so a lifetime of 600 would read
    // 6000. The signature covers the query, so it no longer fits the changed address. Without that
    // token in the URL, `find` gives npos and `insert` throws.
    forged.insert(forged.find("&X-Amz-Security-Token"), "0");
    for (const std::string& address : {url, forged}) {
        int status = 0;
        std::string body;
        // Checks the transfer alone. The HTTP status is printed and not judged, so a refusal shows
        // as a line of the answer.
        panel_check(https_get(address, status, body));
        out << status << ' ' << body.size() << '\n';
    }
}

}  // namespace

// Its lines read "heard: clock EVENT TIME", with the event as a number. The result goes back to
// the "clocks" step of main.cpp.
int panel_clocks_start() {
    return rori_iot_clock_init([](const TY_CLOCK_EVENT_S& event) {
        panel_print("clock " + std::to_string(event.event) + ' ' + event.data.triggle_time);
    });
}

TOPIC_S panel_scene_commands() {
    return {
        "Scenes, clocks and pictures",
        {
            {"scene list", "", "shown and hidden ones", "scene list", do_list},
            {"scene icon", "ID", "the path of its file", "scene icon night", do_icon},
            {"scene run", "ID", "prints the status", "scene run night", do_run},
            {"scene hide", "ID...", "take them off the screen", "scene hide night", do_hide},
            {"scene press", "ID CODE", "a button of a scene switch", "scene press a scene_1",
             do_press},
            {"clocks", "", "the times of the alarm clocks", "clocks", do_clocks},
            {"picture", "TEXT", "upload it, and report that", "picture hello", do_picture},
        },
    };
}
