// Function marks: abilities of the gateway's hardware that the cloud switches.
//
// The cloud's last word is stored and holds from the next start on. A reset to
// the factory state forgets it, also from the next start on. Call from any
// thread.
#pragma once

#include <cstdint>
#include <functional>

// Numbers are known to the services that read them.
enum FUNC_MARK_E {
    FUNC_MARK_GTWA9 = 0,  // 0 or 1; named after the end of the cloud's key
    FUNC_MARK_RQ2OU = 1,  // 30, or -1
    FUNC_MARK_LXXIM = 2,  // 0 or 1
    FUNC_MARK_PUWFX = 3,  // 0 or 1
    FUNC_MARK_URYQ9 = 4,  // a number, 200 at first
    FUNC_MARK_AVSPQ = 5,  // 0 or 1
    FUNC_MARK_UUHT3 = 6,  // 0 or 1
};
constexpr int FUNC_MARK_NUM = 7;

int rori_iot_func_mark_init();  // after the store; once, later calls do nothing
int rori_iot_func_mark_get(int type, int32_t& value);

// Told of each mark that changed, in the thread that brings the news, with no
// lock held. -1: 6 are there.
using FUNC_MARK_CB = std::function<int(int type, int32_t value)>;
int rori_iot_func_mark_cb_register(FUNC_MARK_CB tell);
