// The frames between a phone and the gateway. Numbers are big-endian:
//
//   plain text   number 4, number of the frame that it answers 4, command 2, length 2,
//                data, CRC 2
//   frame        that, encrypted (ble_keys.h); 1024 bytes at most
//   sub-packets  20 bytes at most: their number; in the first one the frame's length, and
//                a byte of version and counter; then the next bytes of the frame
//
// The first two of a sub-packet have 7 bits a byte, low ones first. Pure: the state of a
// connection is in the objects.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "svc_bt/ble_host.h"
#include "svc_bt/ble_keys.h"

constexpr size_t BLE_SUB_PACKET_BYTES = 20;
constexpr int OPRT_BLE_MORE = -7936;  // the frame has further sub-packets
constexpr int OPRT_BLE_OUT_OF_ORDER = -7937;
constexpr int OPRT_BLE_OLD_NUMBER = -7938;  // somebody repeats frames: end the connection

enum BLE_CMD_E : uint16_t {
    BLE_CMD_DEVICE_INFO = 0x0000,
    BLE_CMD_PAIR = 0x0001,
    BLE_CMD_UNBIND = 0x0005,
    BLE_CMD_UNREGISTER = 0x0006,
    BLE_CMD_UNBIND_IF_ACTIVE = 0x0014,
    BLE_CMD_NET_STATE = 0x001E,
    BLE_CMD_NET_CONFIG = 0x0021,
    BLE_CMD_NET_RESULT = 0x0022,
    BLE_CMD_PASS_THROUGH = 0x0023,
    BLE_CMD_NO_ACTION = 0x8001,
    BLE_CMD_TIME = 0x8011,
};

struct BLE_COMMAND_S {
    uint32_t sn = 0;  // of the phone's frame: this one, or the one that this answers
    uint16_t cmd = 0;
    BLE_BYTES data = {};
    uint8_t mode = BLE_MODE_PLAIN;
    bool operator==(const BLE_COMMAND_S&) const = default;
};

uint16_t rori_crc16(std::span<const uint8_t> bytes);  // CRC-16/MODBUS

// Title and length only: frames carry passwords and tokens.
void rori_ble_hex_dump(const char* title, std::span<const uint8_t> bytes);

std::vector<BLE_BYTES> rori_ble_mutli_tsf_encode(std::span<const uint8_t> frame, uint8_t counter);

class BleReassembly final {
public:
    // 0: `frame` is whole. A repeated sub-packet changes nothing; a failure drops the frame.
    int rori_ble_mutli_tsf_decode(std::span<const uint8_t> packet);

    const BLE_BYTES& frame() const { return frame_; }
    uint8_t version() const { return version_; }

private:
    BLE_BYTES frame_;
    size_t total_ = 0;
    uint8_t version_ = 0;
    std::optional<uint32_t> last_;  // none: no frame is begun
};

// What a phone may send now.
struct BLE_GATE_S {
    bool is_bound = false;   // nothing in plain
    bool is_paired = false;  // else only what leads to the pairing
};

class BleTransport final {
public:
    // Numbers and seals it. -2: no such mode; -1: too long, or there is no key.
    int rori_ble_data_packaging(const BLE_COMMAND_S& command, std::vector<BLE_BYTES>& packets);
    // 0: it ends a good frame, whose command is in `out`. -2: that frame is refused.
    int ty_ble_rx_proc(std::span<const uint8_t> packet, BLE_GATE_S gate, BLE_COMMAND_S& out);

    void rori_ble_sn_reset();
    void rori_ble_pair_rand_clear();

    BLE_KEYS_S keys;

private:
    int decrypt(bool is_bound, BLE_BYTES& plain);
    int parse(std::span<const uint8_t> plain, BLE_COMMAND_S& out);

    BleReassembly incoming_;
    uint32_t next_sn_ = 1;
    uint32_t received_sn_ = 0;
    uint8_t counter_ = 0;
};
