// Keeps the mirroring rules in step with the cloud.
//
//   {"reqType":"device_dp_bind","ackNo":12,"operate":1,"fromDevId":["a"], ...}
//   {"reqType":"device_dp_bind","ack_no":12,"ack":0}      once the rule is on disk
//
// "operate" 1 adds and 0 deletes; the other members are those of mirror_rule.h.
//
// All rules are fetched anew a second after "ng_dp_sync_cmd", and a minute after a
// coupled device was bound again or the gateway has replaced another. No rule goes
// before the cloud has said so. What fails is tried again each minute, also after
// a restart. Messages are handled on the MQTT thread; the fetch is a worker of
// subdev_worker.h.
#pragma once

int mirror_cloud_init();
