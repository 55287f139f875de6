// The way to the host, and the central's discovery, against a host that the test plays.
#include <gmock/gmock.h>

#include "runtime/bytes.h"
#include "svc_bt/tal_ble.h"

namespace {

using TEXTS = std::vector<std::string>;
constexpr uint16_t PEER = 7;

TEST(BleHost, WithoutOneOnlyAdvertisingWaits) {
    EXPECT_EQ(tkl_ble_notify(1, 2, bytes_of("x")), OPRT_BLE_HOST_NOT_READY);
    EXPECT_EQ(rori_ble_mid_req_2005({}), OPRT_BLE_HOST_NOT_READY);
    EXPECT_EQ(tal_ble_notify_req(bytes_of("x")), OPRT_BLE_CANNOT_NOTIFY);
    EXPECT_EQ(tal_ble_client_exchange_mtu_request(1, 248), -2);
    EXPECT_EQ(tal_ble_client_exchange_mtu_request(1, 247), 0);
    for (int i = 0; i < 1000; i++) ASSERT_EQ(tal_ble_adv_stop_req(), 0);
    EXPECT_EQ(tal_ble_adv_stop_req(), -1);
}

TEST(BleHost, GivesTheResultAndAResponseThatFits) {
    ble_host_set_ready();
    const std::jthread host([] {
        for (const char* response : {"too long", "fit"})
            rori_ble_mid_sync_done(*ble_host_take(60'000), -7, bytes_of(response));
    });
    uint8_t bytes[4] = {};
    std::span<uint8_t> response = bytes;
    for (const std::string& expected : {std::string(4, '\0'), std::string("fit")}) {
        EXPECT_EQ(rori_ble_mid_sync_req({BLE_REQ_SERVICES}, &response), -7);
        EXPECT_EQ(text_of(response), expected);
    }
}

// Each has the handles from its position, counted in tens.
BLE_EVENT_S found(uint32_t type, std::initializer_list<uint16_t> uuids, uint16_t handle = 10) {
    BLE_ATTRIBUTES list;
    for (const uint16_t uuid : uuids) {
        list.push_back(
            {{BLE_UUID_16, {uint8_t(uuid), uint8_t(uuid >> 8)}}, handle, uint16_t(handle + 9)});
        handle += 10;
    }
    return {type, PEER, 0, list};
}
BLE_EVENT_S services(std::initializer_list<uint16_t> uuids) {
    return found(BLE_GATT_SERVICES, uuids);
}
BLE_EVENT_S values(std::initializer_list<uint16_t> uuids) {
    return found(BLE_GATT_CHARACTERISTICS, uuids, 100);
}

// The host's thread tells events and answers requests, so none may wait for it there.
class Discovery : public testing::Test {
protected:
    void SetUp() override {
        ble_host_set_ready();
        tal_ble_adapter_init(TAL_BLE_CENTRAL, [this](const BLE_EVENT_S& event, const auto&) {
            note("event " + std::to_string(event.type) + ' ' + std::to_string(event.result));
        });
    }

    // What follows from the event.
    TEXTS tell(void (*way)(const BLE_EVENT_S&), const BLE_EVENT_S& event) {
        way(event);
        std::atomic<bool> is_done = false;
        ble_queue().post([&] { is_done = true; });
        while (!is_done) {
            const auto request = ble_host_take(1);
            if (!request) continue;
            const auto numbers = ble_params_as<BLE_NUMBERS>(request->params);
            note((std::ostringstream() << std::hex << request->code << std::dec << ' ' << numbers[0]
                                       << '-' << numbers[1])
                     .str());
            rori_ble_mid_sync_done(*request, 0);
        }
        const std::lock_guard lock(mtx_);
        return std::exchange(notes_, {});
    }

    void note(const std::string& text) {
        const std::lock_guard lock(mtx_);
        notes_.push_back(text);
    }

    std::mutex mtx_;
    TEXTS notes_;
};

TEST_F(Discovery, AsksForWhatEachAnswerLeadsTo) {
    const BLE_EVENT_S descriptor = {BLE_GATT_DESCRIPTORS, PEER, 0, BLE_NUMBERS{111}};
    const std::vector<std::pair<BLE_EVENT_S, TEXTS>> peers[] = {
        {{services({0x1800, 0xFD50, 0x1910}), {"100a 30-39"}},
         {values({0x2B11, 0x2B10}), {"100b 110-114"}},
         {descriptor, {"100e 0-0", "event 5 0"}}},
        {{services({0x1912, 0x180A, 0x1828}), {"100a 10-19"}},
         {values({0x2B12, 0x2B10}), {"100a 20-29"}},
         {values({0x2A26}), {"100a 30-39"}},
         {values({0x2ADE, 0x2ADD}), {"100b 110-114"}},
         {{BLE_GATT_DESCRIPTORS, PEER + 1}, {"100e 0-0", "event 5 -28672"}}},
        {{services({0xFD50, 0x180A, 0x1828}), {"100a 10-19"}},
         {values({1, 2}), {"100a 20-29"}},
         {values({0x2A26}), {"100b 110-114"}},
         {{BLE_GATT_DESCRIPTORS, PEER, -5}, {"event 5 -5"}}},
        {{services({0x1912, 0x180A}), {"event 5 -28686"}}},
        {{services({0x180A, 0x180A, 0x180A, 0x180A, 0x180A, 0x180A, 0x1910}), {"event 5 -28686"}}},
        {{services({0x1910}), {"100a 10-19"}}, {values({0x2B11}), {"event 5 -28688"}}},
    };
    const BLE_EVENT_S connected = {BLE_GAP_CONNECTED, PEER, 0, BLE_PEER_S{BLE_CENTRAL}};
    const BLE_EVENT_S lost = {BLE_GAP_DISCONNECTED, PEER, 0, BLE_PEER_S{BLE_CENTRAL}};
    for (const auto& steps : peers) {
        SCOPED_TRACE(&steps - peers);
        EXPECT_EQ(tell(ble_host_tell_gap, connected), (TEXTS{"1009 0-0", "event 20 0"}));
        for (const auto& [event, follows] : steps)
            EXPECT_EQ(tell(ble_host_tell_gatt, event), follows);
        EXPECT_EQ(tell(ble_host_tell_gap, lost), TEXTS{"event 6 0"});
    }
    tell(ble_host_tell_gap, connected);
    EXPECT_EQ(tell(ble_host_tell_gap, lost), TEXTS{"event 5 -28680"});
    EXPECT_EQ(tell(ble_host_tell_gap, {BLE_GAP_CONNECTED, PEER, 0, BLE_PEER_S{BLE_CENTRAL, {1}}}),
              (TEXTS{"1006 19-0", "event 20 -28680"}));

    EXPECT_EQ(
        tal_ble_uuid16_get({BLE_UUID_128, {0x10, 0x19, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1}}),
        0x1910);
    EXPECT_EQ(
        tal_ble_uuid16_get(
            {BLE_UUID_128, {0xFB, 0x34, 0x9B, 0x5F, 0x80, 0, 0, 0x80, 0, 0x10, 0, 0, 0x0A, 0x18}}),
        0x180A);
    EXPECT_EQ(tal_ble_uuid16_get({BLE_UUID_32, {0x10, 0x19}}), 0xFFFF);
}

}  // namespace
