// A gateway that takes requests for groups and scenes on its standard input:
//
//   TAG command ID JSON      TAG group ID ACTION GROUP      TAG scene ID ACTION GROUP SCENE
//
// It carries them out one after the other, and logs "TAG gives RESULT." for each.
#include <unistd.h>

#include <iostream>

#include "master/src/gateway.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_command.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

int carry_out(const std::string& what, const std::string& id) {
    std::string text, scene;
    int action = 0;
    if (what == "command") {
        std::cin >> text;
        JSON_PTR command(cJSON_Parse(text.c_str()));
        cJSON_AddStringToObject(command.get(), "cid", id.c_str());
        return send_gw_dev_cmd(DP_CMD_MQ, std::move(command));
    }
    std::cin >> action >> text;
    if (what == "group") return protocol_mgr_subdev_cbs().gw_dev_grp_cb(action, id, text);
    std::cin >> scene;
    return protocol_mgr_subdev_cbs().gw_dev_scene_cb(action, id, text, scene);
}

}  // namespace

int main() {
    OwnDataPoints data_points;
    Gateway gateway("/appconfigs/config_nbx.json", data_points);
    if (gateway.start() != 0) _exit(1);

    for (std::string tag, what, id; std::cin >> tag >> what >> id;) {
        const int ret = carry_out(what, id);
        PR_NOTICE("%s gives %d.", tag.c_str(), ret);
    }
    for (;;) pause();
}
