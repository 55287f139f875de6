// The host over the real kit, but without a co-processor: what it sends is kept,
// and what it hears the test writes. The clock stands still.
#pragma once

#include <gmock/gmock.h>

#include "host_bytes.h"

constexpr char DEVICE_ID[] = "0123456789abcdef";
constexpr EUI64 DEVICE = {0xEF, 0xCD, 0xAB, 0x89, 0x67, 0x45, 0x23, 0x01};
constexpr uint16_t NODE = 0x1234;

struct PAPER_FRAME_S {
    uint16_t node;
    ZB_APS_S aps;
    BYTES bytes;
    int64_t time_ms;
};

struct PAPER_S {
    std::vector<PAPER_FRAME_S> sent;  // also those that were refused
    EmberStatus send_status = ZB_OK;
    std::vector<TY_Z3_MSG_S> messages;  // to the device layer, the same
    int message_result = 0;
    BYTES custom_sent, custom_reply;
};
extern PAPER_S paper;

class PaperRadio : public testing::Test {
protected:
    PaperRadio();

    // Puts a line for each report callback into `slots_`, in the place of its work.
    void record_slots();
    std::vector<std::string> slots() { return std::exchange(slots_, {}); }

    // The bytes as bytes_from takes them.
    static void hear(uint16_t cluster, const std::string& bytes, uint8_t endpoint = 1,
                     uint16_t node = NODE);
    static void hear_zdo(uint16_t cluster, const std::string& bytes) { hear(cluster, bytes, 0); }
    static void announce(uint16_t node = NODE);
    static void pass(int64_t ms);  // runs the kit's events and the interview, each when it is due

    static std::vector<PAPER_FRAME_S> sent(uint16_t cluster, bool zdo);
    static std::vector<TY_Z3_MSG_S> messages(FROM_HOST_E type);

    bool whitelisted_ = false;

private:
    std::vector<std::string> slots_;
};
