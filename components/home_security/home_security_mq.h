// The cloud's commands to home security, protocol 701:
//
//   {"type":"MODE","tid":"t1","value":"1","uid":"u1","sid":"c17000000000001"}
//
// Each one with a "tid" is acknowledged first, whatever it says. A member of the
// wrong kind counts as missing. They wait for the rules and the disk, so they run in
// order on a queue of their own.
#pragma once

#include <cjson/cJSON.h>

int home_security_mq_init();

// One command, with its acknowledgement; the result is the next one's, or -9.
int __home_security_mq_cb(const cJSON* message);

// -2: no data; -9: a member is missing; -4: no such command; else its own result.
int __home_security_cmd_handle(const cJSON* data);

// Tells the cloud by which kind of link it is reached; -2 while that is not known.
int __home_security_net_mode_report();
