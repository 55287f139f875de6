// Groups and scenes in the devices, with their answer awaited.
//
// Ids are decimal texts. A group above 9999 is a base id and goes by index: each
// endpoint joins the base plus its group index. A plain group, like a scene, takes
// the endpoints that scene commands have booked before, see scene_list.h.
//
// One operation runs at a time: its turn is the one lock that is held over sends
// and waits. Never call one on "delay_queue", which brings its answer, on
// "wq_subdev_cmd", whose commands it waits for, or on a shared thread.
//
// The first frame that fails ends an operation. Results: 0; the outcomes below; -1
// not sent; -2 an id is no number or too big; -4 a device behind a bridge; -6
// nothing is booked.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// The cloud gets these numbers.
constexpr int Z3_GRP_SCE_FULL = 1;
constexpr int Z3_GRP_SCE_TIMEOUT = 2;
constexpr int Z3_GRP_SCE_INVALID = 3;
constexpr int Z3_GRP_SCE_REFUSED = 5;

struct Z3_PANEL_SCENE_S {
    uint32_t button = 0;
    std::string grp_id;  // both decimal
    std::string sce_id;
    std::string sce_name;
};

int rori_z3_sce_init();

int gw_adapter_grp_add(std::string_view dev_id, std::string_view grp_id);
int gw_adapter_grp_del(std::string_view dev_id, std::string_view grp_id);
int gw_adapter_grp_add_by_index(std::string_view dev_id, std::string_view grp_id);
int gw_adapter_grp_del_by_index(std::string_view dev_id, std::string_view grp_id);

int gw_adapter_sce_add(std::string_view dev_id, std::string_view grp_id, std::string_view sce_id);
int gw_adapter_sce_del(std::string_view dev_id, std::string_view grp_id, std::string_view sce_id);
// Binds the buttons of a scene panel.
int gw_adapter_sce_panel_set(std::string_view dev_id, std::span<const Z3_PANEL_SCENE_S> scenes);

// Despite its name: runs the scene on all devices. From any thread: the frame goes out
// behind the commands that were given before. -1: the radio is away.
int rori_z3_scene_del_all(std::string_view dev_id, std::string_view grp_id,
                          std::string_view sce_id);

// True: this frame of the Groups or Scenes cluster has answered the waiting
// operation, and is of no further use. It doesn't wait.
bool rori_z3_grp_sce_answer(std::string_view dev_id, const TY_APS_FRAME_S& frame);
