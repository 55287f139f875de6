#include "platform/zigbee/local_clusters.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "platform/zigbee/framework.h"
#include "platform/zigbee/zcl.h"
#include "runtime/bytes.h"

namespace {

constexpr uint16_t HOME_SERVERS[] = {0x0000, 0x0003, 0x0006, 0x0008,
                                     0x000A, 0x0019, 0x001A, 0x0300};
constexpr uint16_t HOME_CLIENTS[] = {0x0000, 0x0001, 0x0003, 0x0004, 0x0005, 0x0006, 0x0008,
                                     0x0019, 0x0020, 0x0102, 0x0300, 0x0400, 0x0402, 0x0405,
                                     0x0406, 0x0500, 0x0502, 0x0702, 0x0B01, 0x0B03, 0x0B04,
                                     0xEB00, 0xED00, 0xEF00, 0xFC01, 0xFC02};
constexpr uint16_t GP_CLUSTERS[] = {ZB_CLUSTER_GREEN_POWER};
constexpr ZB_ENDPOINT_S ENDPOINTS[] = {
    {ZB_HOME_ENDPOINT, ZB_HOME_PROFILE, 0x0007, HOME_SERVERS, HOME_CLIENTS},
    {ZB_GP_ENDPOINT, ZB_GP_PROFILE, 0x0066, GP_CLUSTERS, GP_CLUSTERS},
};

constexpr uint8_t ALL_ENDPOINTS = 0xFF;
constexpr size_t ANSWER_MAX = ZB_MESSAGE_MAX - 5;  // behind the longest header
constexpr int64_t SECOND_MS = 1000;

constexpr uint8_t BITMAP8 = 0x18, UINT16 = 0x21, UINT32 = 0x23, UTC = 0xE2;  // data types
constexpr uint16_t IDENTIFY_TIME = 0x0000;
constexpr uint16_t TIME = 0x0000, TIME_STATUS = 0x0001, LOCAL_TIME = 0x0007;
constexpr uint8_t MASTER_AND_SYNCHRONIZED = 3;

// The types from `first` to `last` have `size` bytes, or each one more than the one before.
struct TYPES_S {
    uint8_t first, last, size;
    bool growing;
};
constexpr TYPES_S FIXED_TYPES[] = {
    {0x00, 0x00, 0, false}, {0x08, 0x0F, 1, true},  {0x10, 0x10, 1, false},  {0x18, 0x1F, 1, true},
    {0x20, 0x27, 1, true},  {0x28, 0x2F, 1, true},  {0x30, 0x31, 1, true},   {0x38, 0x38, 2, false},
    {0x39, 0x39, 4, false}, {0x3A, 0x3A, 8, false}, {0xE0, 0xE2, 4, false},  {0xE8, 0xE9, 2, false},
    {0xEA, 0xEA, 4, false}, {0xF0, 0xF0, 8, false}, {0xF1, 0xF1, 16, false},
};

using KEY = std::tuple<uint8_t, uint16_t, ZB_SIDE_E, uint16_t>;  // endpoint, cluster, side, id
struct ATTRIBUTE_S {
    uint8_t type;
    std::vector<uint8_t> value;
};

void keep_time();
void count_identify_down();

constexpr KEY IDENTIFY_KEY{ZB_HOME_ENDPOINT, ZB_CLUSTER_IDENTIFY, ZB_SIDE_E::server, IDENTIFY_TIME};

struct STATE_S {
    std::map<KEY, ATTRIBUTE_S> attributes{{IDENTIFY_KEY, {UINT16, {0, 0}}}};
    ZB_EVENT_S time{keep_time};
    ZB_EVENT_S identify{count_identify_down};
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

const ZB_ENDPOINT_S* find_endpoint(uint8_t number, uint16_t cluster, ZB_SIDE_E side) {
    for (const ZB_ENDPOINT_S& own : ENDPOINTS) {
        const auto clusters = side == ZB_SIDE_E::server ? own.servers : own.clients;
        if ((number == own.number || number == ALL_ENDPOINTS) &&
            std::ranges::count(clusters, cluster) > 0)
            return &own;
    }
    return nullptr;
}

ZB_SIDE_E side_of(const ZB_COMMAND_S& command) {
    return command.to_client ? ZB_SIDE_E::client : ZB_SIDE_E::server;
}

const ATTRIBUTE_S* find(const KEY& key) {
    const auto found = state().attributes.find(key);
    return found == state().attributes.end() ? nullptr : &found->second;
}

// None of ours belongs to a maker.
const ATTRIBUTE_S* find(const ZB_COMMAND_S& command, uint16_t id) {
    const ZB_ENDPOINT_S* own = zb_endpoint_of(command);
    if (!own || command.maker) return nullptr;
    return find({own->number, command.aps.cluster, side_of(command), id});
}

void set_number(uint16_t cluster, uint16_t id, uint8_t type, uint32_t value, size_t size) {
    state().attributes[{ZB_HOME_ENDPOINT, cluster, ZB_SIDE_E::server, id}] = {
        type, ByteWriter().le(value, size).take()};
}

// The reader goes bad for a type whose length we can't tell.
ZB_BYTES read_value(ByteReader& in, uint8_t type) {
    if (type == 0x41 || type == 0x42) return in.bytes(in.u8());  // strings
    if (type == 0x43 || type == 0x44) return in.bytes(in.le16());
    for (const TYPES_S& types : FIXED_TYPES)
        if (type >= types.first && type <= types.last)
            return in.bytes(types.size + (types.growing ? type - types.first : 0));
    in.fail();
    return {};
}

void keep_time() {
    zb_event_start(state().time, SECOND_MS);
    const uint32_t utc = zb_call(zb_hooks().utc_time);
    set_number(ZB_CLUSTER_TIME, TIME, UTC, utc, 4);
    set_number(ZB_CLUSTER_TIME, TIME_STATUS, BITMAP8, utc != 0 ? MASTER_AND_SYNCHRONIZED : 0, 1);
    set_number(ZB_CLUSTER_TIME, LOCAL_TIME, UINT32, zb_call(zb_hooks().local_time), 4);
}

uint16_t identify_left() {
    return ByteReader(find(IDENTIFY_KEY)->value).le16();
}

void identify(uint16_t seconds, bool tell) {
    set_number(ZB_CLUSTER_IDENTIFY, IDENTIFY_TIME, UINT16, seconds, 2);
    if (seconds > 0) {
        zb_event_start(state().identify, SECOND_MS);
    } else {
        zb_event_stop(state().identify);
    }
    if (tell) zb_call(zb_hooks().identify, seconds);
}

void count_identify_down() {
    const uint16_t left = std::max<uint16_t>(identify_left(), 1) - 1;
    identify(left, left == 0);
}

struct WRITE_S {
    uint16_t id;
    uint8_t type;
    ZB_BYTES value{};
};

uint8_t write(const ZB_COMMAND_S& command, const WRITE_S& record) {
    const ATTRIBUTE_S* attribute = find(command, record.id);
    if (!attribute) return ZB_ZCL_UNSUPPORTED_ATTRIBUTE;
    if (attribute != find(IDENTIFY_KEY)) return ZB_ZCL_READ_ONLY;
    if (record.type != UINT16) return ZB_ZCL_INVALID_TYPE;
    identify(ByteReader(record.value).le16(), true);
    return ZB_ZCL_SUCCESS;
}

// A device that misses its answer asks again, so a failed send changes nothing here.
uint8_t answer(ZB_COMMAND_S& command, uint8_t id, const ByteWriter& payload) {
    (void)zb_zcl_answer(command, id, payload.view());
    return ZB_ZCL_SUCCESS;
}

}  // namespace

std::span<const ZB_ENDPOINT_S> zb_endpoints() {
    return ENDPOINTS;
}

const ZB_ENDPOINT_S* zb_endpoint_of(const ZB_COMMAND_S& command) {
    return find_endpoint(command.aps.destination_endpoint, command.aps.cluster, side_of(command));
}

uint8_t zb_attribute_write(uint8_t endpoint, uint16_t cluster, ZB_SIDE_E side, uint16_t id,
                           uint8_t type, ZB_BYTES value) {
    const ZB_ENDPOINT_S* own = find_endpoint(endpoint, cluster, side);
    if (!own) return ZB_ZCL_UNSUPPORTED_ATTRIBUTE;
    state().attributes[{own->number, cluster, side, id}] = {type, {value.begin(), value.end()}};
    return ZB_ZCL_SUCCESS;
}

std::optional<uint32_t> zb_attribute_number(uint8_t endpoint, uint16_t cluster, ZB_SIDE_E side,
                                            uint16_t id) {
    const ATTRIBUTE_S* attribute = find({endpoint, cluster, side, id});
    if (!attribute) return {};
    return uint32_t(ByteReader(attribute->value).le(attribute->value.size()));
}

void zb_local_clusters_start() {
    zb_event_start(state().time, 0);
}

uint8_t zb_read_attributes(ZB_COMMAND_S& command) {
    if (command.payload.size() < 2) return ZB_ZCL_MALFORMED;
    ByteWriter out;
    for (ByteReader in(command.payload); in.left() >= 2;) {
        const uint16_t id = in.le16();
        ByteWriter record;
        record.le16(id);
        if (const ATTRIBUTE_S* attribute = find(command, id)) {
            record.u8(ZB_ZCL_SUCCESS).u8(attribute->type).bytes(attribute->value);
        } else {
            record.u8(ZB_ZCL_UNSUPPORTED_ATTRIBUTE);
        }
        if (out.size() + record.size() > ANSWER_MAX) break;
        out.bytes(record.view());
    }
    return answer(command, ZB_ZCL_READ_RESPONSE, out);
}

uint8_t zb_write_attributes(ZB_COMMAND_S& command) {
    std::vector<WRITE_S> records;
    ByteReader in(command.payload);
    do {
        records.push_back({in.le16(), in.u8()});
        records.back().value = read_value(in, records.back().type);
    } while (in.left() > 0);
    if (!in.ok()) return ZB_ZCL_MALFORMED;

    ByteWriter failures;
    for (const WRITE_S& record : records) {
        const uint8_t status = write(command, record);
        if (status != ZB_ZCL_SUCCESS && failures.size() + 3 <= ANSWER_MAX)
            failures.u8(status).le16(record.id);
    }
    if (failures.size() == 0) failures.u8(ZB_ZCL_SUCCESS);
    return answer(command, ZB_ZCL_WRITE_RESPONSE, failures);
}

uint8_t zb_identify_server(ZB_COMMAND_S& command) {
    constexpr uint8_t IDENTIFY = 0x00, QUERY = 0x01, QUERY_RESPONSE = 0x00;
    if (command.id == QUERY) {
        if (identify_left() == 0) return ZB_ZCL_SUCCESS;
        return answer(command, QUERY_RESPONSE, ByteWriter().le16(identify_left()));
    }
    if (command.id != IDENTIFY) return ZB_ZCL_UNSUPPORTED_COMMAND;
    if (command.payload.size() < 2) return ZB_ZCL_MALFORMED;
    identify(ByteReader(command.payload).le16(), true);
    return ZB_ZCL_SUCCESS;
}

uint8_t zb_poll_control_client(ZB_COMMAND_S& command) {
    constexpr uint8_t CHECK_IN = 0x00, CHECK_IN_RESPONSE = 0x00;
    if (command.id != CHECK_IN) return ZB_ZCL_UNSUPPORTED_COMMAND;
    return answer(command, CHECK_IN_RESPONSE, ByteWriter().u8(0).le16(0));  // it may sleep again
}
