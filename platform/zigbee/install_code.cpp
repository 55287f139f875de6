#include "platform/zigbee/install_code.h"

#include <algorithm>

#include "runtime/aes128.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"

namespace {

constexpr size_t SIZES[] = {8, 10, 14, 18};
constexpr size_t CRC_SIZE = 2;

uint16_t crc_x25(ZB_BYTES bytes) {
    uint16_t crc = 0xFFFF;
    for (const uint8_t byte : bytes) {
        crc ^= byte;
        for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ 0x8408 : crc >> 1;
    }
    return uint16_t(~crc);
}

// AES-MMO: each block is encrypted with the hash so far, and added to the result.
int hash(ZB_BYTES message, ZB_KEY& out) {
    ByteWriter padded;
    padded.bytes(message).u8(0x80);
    while (padded.size() % AES128_BLOCK != AES128_BLOCK - 2) padded.u8(0);
    padded.be16(uint16_t(message.size() * 8));

    ZB_KEY digest{};
    for (ByteReader in(padded.view()); in.left() > 0;) {
        const ZB_KEY block = in.array<AES128_BLOCK>();
        ZB_KEY encrypted{};
        if (const int ret = aes128_ecb_encode_raw(block, encrypted, digest)) return ret;
        std::ranges::transform(encrypted, block, digest.begin(), std::bit_xor<uint8_t>());
    }
    out = digest;
    return 0;
}

}  // namespace

EmberStatus emberAfInstallCodeToKey(ZB_BYTES code, ZB_KEY& key) {
    if (std::ranges::count(SIZES, code.size()) == 0) {
        PR_ERR("ERR: Install Code must be 8, 10, 14, or 18 bytes in length");
        return ZB_BAD_ARGUMENT;
    }
    if (crc_x25(code.first(code.size() - CRC_SIZE)) != ByteReader(code.last(CRC_SIZE)).le16()) {
        PR_ERR("ERR: Calculated CRC does not match");
        return ZB_BAD_CRC;
    }
    const int ret = hash(code, key);
    if (ret != 0) PR_ERR("ERR: AES-MMO hash failed: 0x%x", unsigned(ret));
    return ret == 0 ? ZB_OK : ZB_FAILED;
}
