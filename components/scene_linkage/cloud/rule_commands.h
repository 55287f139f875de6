// What the cloud and the phones ask of the rules.
//
//   MQTT 49    a rule has changed, see rule_sync.h
//   MQTT 403   {"sceneId":ID}     run this scene
//   LAN 19     {"sceneId":ID}     the same
//   LAN 17     {"gid":G,"sid":S}  run a scene that the devices have stored
//
// A scene is only handed to the worker, so the sender never hears that it failed. The
// handlers run on the MQTT thread and on "lpc_task".
#pragma once

// Carries the "data" of a message 49 with "linkageType" 7, a cJSON*.
constexpr char LINKAGE_EVT_NOTICE[] = "gw.lkg.noti";

int scene_linkage_mq_init();
int scene_linkage_lan_cmd_init();
