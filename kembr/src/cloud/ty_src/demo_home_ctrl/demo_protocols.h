// The demo server's requests and answers. Each names its "protocol":
//
//   1 devices     2 open, gives a "devDes"   3 close      4 all DPs   5 one DP   6 set a DP
//   8 scenes      9 run a scene              10 rooms     11 DP names
//   101 a report of an open device, sent unasked
//
// What can't be understood or read gets no answer.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "home_control/dev_handles.h"
#include "kembr/src/cloud/ty_src/demo_home_ctrl/demo_client.h"

// Of one connection, for the server's thread alone.
struct DEMO_SESSION_S {
    std::shared_ptr<DemoClient> client;
    std::map<int64_t, RORI_HOME_CTRL_DEV_DES_S> handles = {};  // by "devDes"
    int64_t last_number = 0;
};

// Sends the answer, if there is one, and gives the request's result.
int home_ctrl_demo_request_handle(DEMO_SESSION_S& session, const std::string& line);
