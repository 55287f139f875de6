// What surrounds the network side of the device layer, played by the test: the
// host, the cloud, and the modules that get its frames. The registry is real.
//
// The clock stands still, and a pause takes no time but is counted. A pause or a
// send on the receive thread fails the test.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <set>

#include "gw_cntl/dev_if.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/needs/acknowledged.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tests/temp_dir.h"

constexpr char LAMP_ID[] = "a001000000000001";
constexpr char OTHER_ID[] = "a001000000000002";
constexpr uint32_t LAMP_UDDD = 0x02200200;

using TEXTS = std::vector<std::string>;

// Change it only while the layer rests, as it does after each call of the fixture.
struct LAYER_WORLD_S {
    int open_failures = 0;
    bool sends_fail = false;
    std::function<void(const TY_Z3_MSG_S&)> on_send;  // in the sender's thread

    int net_stat = 2;
    int cloud_result = 0;
    std::string cloud_answer = "{}";
    std::string key_value;  // of "lgw_nkey"
    int key_read_result = -6;
    int key_write_result = 0;
    int bind_result = 0;
    int reliable_result = OPRT_RELIABLE_PASS;
    int decode_result = 0;
    int lock_sync_result = 0;
    int script_result = -1;
    int scene_interval_ms = -1;
    int8_t forced_power = 0;
    uint32_t download_percent = 0;
    uint32_t stored_heartbeat_s = 0;  // 0: none
    bool is_restoring = false;
    std::set<std::string, std::less<>> user_devices;
    TEXTS group_members;
    Z3_PID_OPERATURE_CB find_pid;
};
LAYER_WORLD_S& layer_world();

extern thread_local uint32_t paused_ms;  // by this thread, in all

void host_says(const TY_Z3_MSG_S& msg);  // from any thread; doesn't wait
EUI64 eui(std::string_view dev_id);

class Layer : public testing::Test {
protected:
    Layer();

    void open_stores();
    void connect();  // the host has answered
    void start();    // ... and the layer has started, without its periodic work

    void add(const std::string& id, uint32_t uddd, uint32_t uddd2 = 0, uint8_t type = 3);

    // These return when all that follows from them is done.
    void settle();
    void pass_s(int seconds);
    void host(FROM_HOST_E type, const auto&... payload) {
        host_says(host_msg(type, payload...));
        settle();
    }

    // Since the last call: what the neighbours were told, what the host got, and the
    // same as "2:169" (type in hexadecimal, and the payload's first two bytes).
    TEXTS calls();
    std::vector<TY_Z3_MSG_S> messages();
    TEXTS sent();
    TY_APS_FRAME_S sent_frame();  // the one message, a frame

    LAYER_WORLD_S& world_ = layer_world();
    TempDir dir_;
};

void note(const char* format, ...) __attribute__((format(printf, 1, 2)));  // for `calls`
