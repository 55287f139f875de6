#include "svc_bt/ble_adv.h"

#include "runtime/bytes.h"

namespace {

constexpr size_t PRODUCT_ID_MAX = 16;
constexpr size_t PACKED_UUID_SIZE = 20;
constexpr char NAME[] = "TY";
constexpr uint16_t SERVICE_UUID = 0xA201;
constexpr uint16_t COMPANY = 0x07D0;
constexpr uint8_t VERSION = 3;
constexpr uint8_t DISCOVERABLE_LE_ONLY = 0x06;
constexpr uint8_t FLAG_NO_CLOUD = 0x01;
constexpr uint8_t FLAG_BOUND = 0x80;

enum FIELD_E : uint8_t {
    FIELD_FLAGS = 0x01,
    FIELD_SERVICES = 0x02,
    FIELD_NAME = 0x09,
    FIELD_SERVICE_DATA = 0x16,
    FIELD_MAKER = 0xFF,
};

void add_field(ByteWriter& out, FIELD_E type, const ByteWriter& body) {
    out.u8(uint8_t(1 + body.size())).u8(type).bytes(body.view());
}

// Six bits for each character. Any other one keeps the value of the group before.
BLE_BLOCK pack(std::string_view uuid) {
    constexpr std::string_view DIGITS =
        "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    std::array<uint32_t, 4> group{};
    ByteWriter out;
    for (size_t i = 0; i < uuid.size(); i++) {
        if (const size_t value = DIGITS.find(uuid[i]); value != DIGITS.npos)
            group[i % 4] = uint32_t(value);
        if (i % 4 == 3) out.be(group[0] << 18 | group[1] << 12 | group[2] << 6 | group[3], 3);
    }
    return ByteReader(out.u8(0xFF).view()).array<16>();
}

// What stands in the product id's place.
std::string shown_product(const BLE_IDENTITY_S& identity, const BLE_ADV_STATE_S& now) {
    if (!now.is_bound) return identity.product_id;
    const auto both = ByteWriter().bytes(now.login_key).bytes(identity.device_id).take();
    const auto hidden =
        rori_ble_devid_hex_encrypt(ByteReader(both).array<16>(), identity.device_id);
    return std::string(text_of(hidden).substr(0, identity.product_id.size()));
}

}  // namespace

BLE_IDENTITY_S ble_identity_of(std::string_view uuid, std::string_view product_id, uint8_t type) {
    BLE_IDENTITY_S identity;
    if (!product_id.empty() && product_id.size() <= PRODUCT_ID_MAX) {
        identity.product_id = product_id;
        identity.product_id_type = type;
    }
    identity.is_packed = uuid.size() == PACKED_UUID_SIZE;
    identity.device_id = identity.is_packed ? pack(uuid) : ble_bytes_of<16>(uuid);
    return identity;
}

BLE_ADV_DATA_S rori_ble_adv_build(const BLE_IDENTITY_S& identity, const BLE_ADV_STATE_S& now) {
    const std::string product = shown_product(identity, now);
    ByteWriter advertising;
    add_field(advertising, FIELD_FLAGS, ByteWriter().u8(DISCOVERABLE_LE_ONLY));
    add_field(advertising, FIELD_SERVICES, ByteWriter().le16(SERVICE_UUID));
    add_field(advertising, FIELD_SERVICE_DATA,
              ByteWriter().le16(SERVICE_UUID).u8(identity.product_id_type).text(product));

    ByteWriter maker;
    maker.le16(COMPANY).u8((now.has_cloud ? 0 : FLAG_NO_CLOUD) | (now.is_bound ? FLAG_BOUND : 0));
    maker.u8(VERSION).u8(identity.is_packed ? 3 : 0).be16(ble_capabilities(now.has_cable)).u8(0);
    maker.bytes(rori_ble_devid_encrypt(bytes_of(product), identity.device_id));
    ByteWriter response;
    add_field(response, FIELD_NAME, ByteWriter().text(NAME));
    add_field(response, FIELD_MAKER, maker);
    return {advertising.take(), response.take()};
}
