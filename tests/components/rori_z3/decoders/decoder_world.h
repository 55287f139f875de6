// Frames of one device through the real dispatch to the real engine. The test plays
// the host, the registry, the cloud and the services; pauses take no time.
//
// A frame is "endpoint cluster kind payload", where the kind is "report", "answer",
// "default", "raw" or a command's id. A report is its DPs: 1=500 is a value, 1=b1 a
// bool, e an enum, m a bitmap, 'text' and #raw. Reports are joined by " | ".
#pragma once

#include <gmock/gmock.h>

#include <map>
#include <mutex>

#include "gw_cntl/dev_if.h"
#include "rori_z3/needs/locks.h"
#include "smart_frame/dp_model.h"
#include "tal_zigbee_host_slabs/host_message.h"

constexpr char DEVICE[] = "a001000000000001";
constexpr uint32_t STD = 0x200000;  // the standard DP set
constexpr uint32_t ZLL = 0x010000;

using TEXTS = std::vector<std::string>;

// Change it only while nothing that was posted runs.
struct DECODER_WORLD_S {
    std::map<std::string, DEV_IF_S, std::less<>> devices;
    std::vector<TY_APS_FRAME_S> sent;
    REX_LOCK_ANSWER_S decrypted;
    int engr_mode = 0;
};
extern DECODER_WORLD_S decoder_world;

void note(const std::string& call);  // for `calls`; from any thread
TY_APS_FRAME_S frame_of(const std::string& text);

struct CASE_S {
    uint32_t uddd;
    const char* frame;
    const char* reports;
    const char* logged = "";
};

class Decoders : public testing::Test {
protected:
    Decoders();
    void TearDown() override;  // feeds spoilt forms of the frames of `expect_all`

    // The reports that the engine was given meanwhile. It keeps only those of a
    // device with a schema.
    std::string hear(uint32_t uddd, TY_APS_FRAME_S& frame, const std::string& id = DEVICE);
    std::string hear(uint32_t uddd, const std::string& frame, const std::string& id = DEVICE);
    // And then each payload cut at each length, also from the endpoints 0 and 255.
    void expect_all(std::initializer_list<CASE_S> cases);

    // DPs as "bool", "raw", "value" or the names of an enum in JSON.
    void give_schema(const std::map<int, std::string>& dps, const std::string& id = DEVICE);
    void settle();  // until what was posted is done

    // Each since the last call.
    std::string reports();
    TEXTS calls();
    std::string log();

    DECODER_WORLD_S& world_ = decoder_world;

private:
    std::vector<std::pair<uint32_t, TY_APS_FRAME_S>> sound_;  // with their uddd
};
