#include "svc_bt/ble_frame.h"

#include <algorithm>
#include <utility>

#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_random.h"

namespace {

constexpr size_t FRAME_MAX = 1024;
constexpr size_t HEAD_BYTES = 12;
constexpr size_t CRC_BYTES = 2;
constexpr uint8_t VERSION = 3;
constexpr uint8_t VERSION_MIN = 2;
constexpr uint16_t BEFORE_PAIRING[] = {BLE_CMD_DEVICE_INFO, BLE_CMD_PAIR, 0x0004, 0x0012,
                                       BLE_CMD_NET_CONFIG};

void write_varying(ByteWriter& out, size_t value) {
    for (; value > 0x7F; value >>= 7) out.u8(uint8_t(value | 0x80));
    out.u8(uint8_t(value));
}

uint32_t read_varying(ByteReader& in) {
    uint32_t value = 0;
    for (int shift = 0; shift < 28; shift += 7) {
        const uint8_t byte = in.u8();
        value |= uint32_t(byte & 0x7F) << shift;
        if (!(byte & 0x80)) return value;
    }
    in.fail();
    return 0;
}

}  // namespace

uint16_t rori_crc16(std::span<const uint8_t> bytes) {
    uint16_t crc = 0xFFFF;
    for (const uint8_t byte : bytes) {
        crc ^= byte;
        for (int bit = 0; bit < 8; bit++) crc = uint16_t(crc >> 1 ^ (crc & 1 ? 0xA001 : 0));
    }
    return crc;
}

void rori_ble_hex_dump(const char* title, std::span<const uint8_t> bytes) {
    PR_DEBUG("%s %zu", title, bytes.size());
}

std::vector<BLE_BYTES> rori_ble_mutli_tsf_encode(std::span<const uint8_t> frame, uint8_t counter) {
    std::vector<BLE_BYTES> packets;
    for (ByteReader in(frame); in.left() > 0;) {
        ByteWriter out;
        write_varying(out, packets.size());
        if (packets.empty()) {
            write_varying(out, frame.size());
            out.u8(uint8_t(VERSION << 4 | (counter & 0x0F)));
        }
        const size_t size = std::min(in.left(), BLE_SUB_PACKET_BYTES - out.size());
        PR_TRACE("pkg max len:%d, sunpkg_offset:%d, send_data:%d", int(BLE_SUB_PACKET_BYTES),
                 int(out.size()), int(size));
        packets.push_back(out.bytes(in.bytes(size)).take());
    }
    return packets;
}

int BleReassembly::rori_ble_mutli_tsf_decode(std::span<const uint8_t> packet) {
    const std::optional<uint32_t> before = std::exchange(last_, std::nullopt);
    ByteReader in(packet);
    const uint32_t number = read_varying(in);
    if (number == 0) {
        total_ = read_varying(in);
        version_ = in.u8() >> 4;
        frame_.clear();
    }
    if (!in.ok()) return OPRT_INVALID_PARM;
    if (number == 0 && (total_ == 0 || total_ > FRAME_MAX)) {
        PR_ERR("ty_ble_rx_proc size too large");
        return OPRT_INVALID_PARM;
    }
    if (number != 0 && (!before || (number != *before && number != *before + 1)))
        return OPRT_BLE_OUT_OF_ORDER;
    if (number == 0 || number != before) {
        const auto payload = in.bytes(std::min(in.left(), total_ - frame_.size()));
        frame_.insert(frame_.end(), payload.begin(), payload.end());
        const int desc = frame_.size() == total_ ? 3 : number == 0 ? 1 : 2;
        PR_TRACE("recive sub_pkg desc:%d, no:%d, pack_len:%d, total_len:%d", desc, int(number),
                 int(payload.size()), int(frame_.size()));
    }
    if (frame_.size() == total_) return OPRT_OK;
    last_ = number;
    return OPRT_BLE_MORE;
}

int BleTransport::rori_ble_data_packaging(const BLE_COMMAND_S& command,
                                          std::vector<BLE_BYTES>& packets) {
    if (command.mode > BLE_MODE_LOGIN_PAIRED) {
        PR_ERR("no support encrypt mode:%d", command.mode);
        return OPRT_INVALID_PARM;
    }
    ByteWriter plain;
    plain.be32(next_sn_).be32(command.sn).be16(command.cmd).be16(uint16_t(command.data.size()));
    plain.bytes(command.data);
    plain.be16(rori_crc16(plain.view()));
    BLE_BLOCK iv;
    uni_random_bytes(iv);
    BLE_BYTES frame;
    if (rori_ble_encrypt(keys, command.mode, iv, plain.take(), frame) != BLE_CIPHER_OK) {
        PR_ERR("ble_data_pkg encrypt err");
        return OPRT_COM_ERROR;
    }
    if (frame.size() > FRAME_MAX) {
        PR_ERR("len exceed");
        return OPRT_COM_ERROR;
    }
    ++next_sn_;
    packets = rori_ble_mutli_tsf_encode(frame, counter_++);
    return OPRT_OK;
}

int BleTransport::ty_ble_rx_proc(std::span<const uint8_t> packet, BLE_GATE_S gate,
                                 BLE_COMMAND_S& out) {
    rori_ble_hex_dump("bt_rev_raw", packet);
    int ret = incoming_.rori_ble_mutli_tsf_decode(packet);
    if (ret == OPRT_BLE_MORE) PR_TRACE("ble data pkg is multi-pack, receive...");
    if (ret != OPRT_BLE_MORE && ret != OPRT_OK) PR_ERR("ble_data_unpack err:%d", ret);
    BLE_BYTES plain;
    BLE_COMMAND_S command;
    if (ret == OPRT_OK) ret = decrypt(gate.is_bound, plain);
    if (ret == OPRT_OK) ret = parse(plain, command);
    if (ret != OPRT_OK) return ret;
    if (!gate.is_paired && std::ranges::count(BEFORE_PAIRING, command.cmd) == 0) {
        PR_ERR("ble is not bound. ignore cmd:%d", command.cmd);
        return OPRT_INVALID_PARM;
    }
    out = std::move(command);
    return OPRT_OK;
}

int BleTransport::decrypt(bool is_bound, BLE_BYTES& plain) {
    const BLE_BYTES& frame = incoming_.frame();
    if (incoming_.version() < VERSION_MIN) {
        PR_ERR("ty_ble_rx_proc version not compatibility!");
        return OPRT_INVALID_PARM;
    }
    if (is_bound && frame[0] == BLE_MODE_PLAIN) {
        PR_ERR("ty_ble_rx_proc data encrypt mode err since bound_flag == 1.");
        return OPRT_INVALID_PARM;
    }
    rori_ble_hex_dump("ble rev data", frame);
    // A gateway counts as bound before it has its local key, and anybody knows six zeros.
    const bool needs_login = frame[0] == BLE_MODE_LOGIN || frame[0] == BLE_MODE_LOGIN_PAIRED;
    const bool lacks_key = is_bound && needs_login && keys.login_key == BLE_SHORT_KEY{};
    if (const int ret = lacks_key ? BLE_CIPHER_NO_KEY : rori_ble_decrypt(keys, frame, plain)) {
        PR_ERR("ble recv data decrypt err:%d", ret);
        return OPRT_INVALID_PARM;
    }
    rori_ble_hex_dump("ble decryped data", plain);
    return OPRT_OK;
}

int BleTransport::parse(std::span<const uint8_t> plain, BLE_COMMAND_S& out) {
    ByteReader in(plain);
    const uint32_t sn = in.be32();
    in.skip(4);
    const uint16_t cmd = in.be16();
    const size_t size = in.be16();
    const auto data = in.bytes(size);
    const uint16_t crc = in.be16();
    if (!in.ok() || HEAD_BYTES + size + CRC_BYTES > FRAME_MAX) {
        PR_ERR("ble recv data len err:%d", int(HEAD_BYTES + size + CRC_BYTES));
        return OPRT_INVALID_PARM;
    }
    if (const uint16_t own = rori_crc16(plain.first(HEAD_BYTES + size)); crc != own) {
        PR_ERR("ble recv data crc check err:0x%04x, 0x%04x", crc, own);
        return OPRT_INVALID_PARM;
    }
    if (sn <= received_sn_) {
        PR_ERR("ble recv SN err");
        return OPRT_BLE_OLD_NUMBER;
    }
    received_sn_ = sn;
    out = {sn, cmd, {data.begin(), data.end()}, incoming_.frame()[0]};
    return OPRT_OK;
}

void BleTransport::rori_ble_sn_reset() {
    PR_DEBUG("ble reset sn");
    next_sn_ = 1;
    received_sn_ = 0;
    incoming_ = {};
}

void BleTransport::rori_ble_pair_rand_clear() {
    PR_DEBUG("ble clear pair rand");
    keys.pair_rand = {};
}
