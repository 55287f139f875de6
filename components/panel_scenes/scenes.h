// The home's scenes on the panel: tap-to-run and light scenes, which are rules of the cloud.
//
//   scene_rule      a rule of the cloud as a record, with its actions for the LAN
//   scene_store     those records, in memory and on disk
//   scene_sync      keeps them equal to the cloud's; scene_images gets their icons
//   scene_lists     what the screen shows
//   scene_trigger   chooses the road for a run
//   scene_actions   the run over the LAN; its pauses wait in timer_store
//   scene_switch    which button of a scene switch runs which
//
// scene_events.h has what they tell.
#pragma once

// Once, after the control center and the image service. Loads the scenes as they were last
// seen. A reset forgets them.
int rori_scene_init();
