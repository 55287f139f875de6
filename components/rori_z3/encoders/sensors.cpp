#include "rori_z3/encoders/sensors.h"

#include "group_scene/group_scene.h"
#include "rori_z3/basic_commands.h"
#include "rori_z3/encoders/light_texts.h"
#include "runtime/hex_text.h"

using namespace encoder;

namespace {

constexpr uint16_t ZONE = Z3_CLUSTER_IAS_ZONE, SETTINGS = 0xE002;

int identify(ENCODING_S& enc) {
    if (!fits(enc.number(), UINT16)) return OPRT_COM_ERROR;
    return enc.sent(rori_z3_identify(1, Z3_IDENTIFY_SWITCH, uint16_t(enc.number()), enc.to));
}

// --- zones, and sensors with settings

constexpr REFUSAL_S NO_MATCH = {"No matching ucTyType:%d", 0, TELLS_E::subtype};
constexpr NEED_S NEVER_MATCHES = {0, NO_MATCH};
template <unsigned TYPES>
constexpr NEED_S MATCHES = {TYPES, NO_MATCH};

// The last group of its entries; a lookup behind the last one changes nothing.
uint16_t controlled_group(std::string_view dev_id) {
    uint16_t group_id = 0, scene_id = 0;
    for (size_t index = 0;; ++index) {
        const uint16_t before = group_id;
        (void)rori_iot_get_group_scene_by_dev(group_id, scene_id, index, dev_id);
        if (group_id == before) return group_id;
    }
}

template <RUN SEND>
int to_its_group(ENCODING_S& enc) {
    const uint16_t group_id = controlled_group(enc.dev_id());
    if (group_id == 0) {
        PR_DEBUG("can not find grp info:%s", enc.dev_id().c_str());
        return OPRT_COM_ERROR;
    }
    address_group(enc.to, group_id);
    return SEND(enc);
}

int no_match(ENCODING_S& enc) {
    return enc.refuse(NO_MATCH);
}

template <RUN OTHERWISE>
int squawk_or(ENCODING_S& enc) {
    constexpr uint8_t SQUAWK = 0x01;
    if (enc.dp.type != PROP_BOOL || enc.number() != 1) return OTHERWISE(enc);
    return enc.command(Z3_CLUSTER_IAS_WD, SQUAWK, {0});
}

// An odd last digit becomes a byte of 0.
int hex_bytes(ENCODING_S& enc) {
    const std::string& digits = enc.dp.value.dp_str;
    if (!is_hex_text(digits)) return refuse_length(digits);
    std::vector<uint8_t> payload = uni_ascs_to_hex(digits);
    payload.resize((digits.size() + 1) / 2);
    return payload.empty() ? 0 : enc.command(0xE000, 0xF8, std::move(payload));
}

constexpr ROW_S shock_sensitivity(const NEED_S& need) {
    return attr(any_of(6, 9), ZONE, 0x0013, UINT8,
                {.need = &need, .log = "shock sensitivity set:%d\n"});
}

constexpr ROW_S SENSOR_ROWS[] = {
    shock_sensitivity(MATCHES<IS_VALUE>),
    own(16, squawk_or<no_match>),
    own(104, identify),
    // Those of the other subtypes.
    refuse({2, 8}, SKIPPED),
    refuse(any_of(12, 24, 27, 30), SKIPPED),
    refuse({10, 15}, NEVER_MATCHES),
    refuse(any_of(21, 22, 26), NEVER_MATCHES),
};
constexpr ROW_S SENSOR_00_ROWS[] = {
    shock_sensitivity(MATCHES<IS_VALUE | IS_ENUM>),
    attr(10, ZONE, 0xF001, UINT8, {.need = &MATCHES<IS_ENUM>}),
    attr(11, ZONE, 0xF002, UINT16, {.need = &MATCHES<IS_VALUE>}),
};
constexpr ROW_S SENSOR_01_ROWS[] = {
    attr(9, SETTINGS, 0xD000, ENUM8),  attr(10, SETTINGS, 0xD001, UINT8),
    attr(13, SETTINGS, 0xD002, BOOL),  attr(14, SETTINGS, 0xD003, ENUM8),
    attr(15, SETTINGS, 0xD004, UINT8), attr(16, SETTINGS, 0xD005, BOOL),
};
constexpr ROW_S SENSOR_08_ROWS[] = {
    attr(21, SETTINGS, 0xA002, UINT16),
    command(22, SETTINGS, 0x00, UINT8),
};
constexpr ROW_S SENSOR_09_ROWS[] = {command(26, SETTINGS, 0x00, UINT16_BE)};
constexpr ROW_S SENSOR_0A_ROWS[] = {
    attr(4, SETTINGS, 0xE00B, UINT16),
    attr(12, SETTINGS, 0xE001, UINT16),
    attr(13, SETTINGS, 0xE002, UINT16),
    attr(14, SETTINGS, 0xE003, UINT16),
    attr(15, SETTINGS, 0xE004, UINT8),
    attr(16, SETTINGS, 0xE005, UINT8).through(squawk_or<run_attr>),
    attr(24, SETTINGS, 0xE009, UINT8),
    attr(27, SETTINGS, 0xE00C, BOOL),
};
constexpr ROW_S SENSOR_0B_ROWS[] = {
    attr(2, SETTINGS, 0xA001, BOOL),
    attr(3, SETTINGS, 0xF001, ENUM8),
    attr(4, SETTINGS, 0xC001, ENUM8),
    attr(5, SETTINGS, 0xD001, UINT16),
    attr(6, SETTINGS, 0xC002, ENUM8),
    on_off(7, {.convert = is_one}),
    attr(8, 0xE001, 0xD010, ENUM8),
    attr(9, SETTINGS, 0xC003, ENUM8),
    countdown(10),
    own(11, hex_bytes, {.need = &A_STRING}),
};
constexpr ROW_S SENSOR_15_ROWS[] = {
    attr(4, SETTINGS, 0xE200, ENUM8),
    command(5, LEVEL, 0xF0, UINT16).through(to_its_group<run_command>),
    on_off(7).through(to_its_group<run_on_off>),
    attr(9, SETTINGS, 0xE201, BOOL),
    attr(10, SETTINGS, 0xE204, BOOL),
    attr(22, SETTINGS, 0xE202, UINT16),
    attr(30, SETTINGS, 0xE203, UINT16),
};
constexpr SUBTYPE_ROWS_S SENSOR_SUBTYPES[] = {
    {0x00, SENSOR_00_ROWS}, {0x01, SENSOR_01_ROWS}, {0x08, SENSOR_08_ROWS}, {0x09, SENSOR_09_ROWS},
    {0x0A, SENSOR_0A_ROWS}, {0x0B, SENSOR_0B_ROWS}, {0x15, SENSOR_15_ROWS},
};
constexpr TABLE_S SENSOR = {
    .rows = SENSOR_ROWS,
    .subtypes = SENSOR_SUBTYPES,
    .way = WAY_E::direct,
    .scene = SCENE_E::endpoint_1,
    .label = "Ias Zone set",
};

// --- temperature and air

constexpr OPTIONS_S TENTHS = {.convert = times<10>};
constexpr FIELD_S SIGNED_IN_UINT16 = {UINT16.zcl_type, 2, INT16_MIN, INT16_MAX};

constexpr ROW_S TEMPERATURE_ROWS[] = {
    attr(6, SETTINGS, 0xD008, UINT8),
    attr(7, SETTINGS, 0xD016, UINT16),
    attr(9, SETTINGS, 0xE00B, ENUM8),
    attr(10, SETTINGS, 0xD00A, INT16),
    attr(11, SETTINGS, 0xD00B, INT16),
    attr(12, SETTINGS, 0xD00D, INT16),
    attr(13, SETTINGS, 0xD00E, INT16),
    attr(17, SETTINGS, 0xD009, UINT8),
    attr(18, SETTINGS, 0xD017, SIGNED_IN_UINT16),
    attr(19, SETTINGS, 0xD00C, UINT8),
    attr(20, SETTINGS, 0xD012, UINT16, TENTHS),
    attr(21, SETTINGS, 0xD010, UINT8),
    attr(22, SETTINGS, 0xD013, INT32, TENTHS),
    attr(23, SETTINGS, 0xD014, INT16, TENTHS),
    attr(24, SETTINGS, 0xD015, INT16, TENTHS),
    own(104, identify),
};
constexpr TABLE_S TEMPERATURE = {
    .rows = TEMPERATURE_ROWS,
    .way = WAY_E::direct,
    .scene = SCENE_E::endpoint_1,
    .label = "Temp Sensor set",
    .unknown = {UNKNOWN_DP_TEXT, 0},
};

constexpr ROW_S AIR_ROWS[] = {
    command(102, 0xFC81, 0x01, UINT8),
    command(103, 0xFC81, 0x00, UINT8),
    attr(104, 0xFC81, 0xF00A, UINT16, {.convert = one_of<0, 0x8000, 0>}),
};
constexpr TABLE_S AIR = {
    .rows = AIR_ROWS,
    .way = WAY_E::direct,
    .scene = SCENE_E::endpoint_1,
    .label = "HaTempSensor_HM_AIR Set",
};

// --- simple ones

constexpr ROW_S IDENTIFY_ROWS[] = {own(101, identify)};
constexpr TABLE_S IDENTIFY_ONLY = {
    .rows = IDENTIFY_ROWS,
    .scene = SCENE_E::endpoint_1,
    .unknown = {UNKNOWN_DP_TEXT, OPRT_NOT_SUPPORTED},
};

constexpr NEED_S VALUE_OR_SKIP = {IS_VALUE, SKIP};
constexpr ROW_S LIGHT_SENSOR_ROWS[] = {
    attr(9, Z3_CLUSTER_ILLUMINANCE, 0xF001, UINT16, {.need = &VALUE_OR_SKIP}),  // the threshold
};
constexpr TABLE_S LIGHT_SENSOR = {
    .rows = LIGHT_SENSOR_ROWS,
    .way = WAY_E::direct,
    .scene = SCENE_E::none,
    .label = "SimpleSensorLight Set",
};

}  // namespace

int DevDataDown_HaSensor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    PR_DEBUG("Sensor ucTyType:%d\n", rori_z3_uddd_subtype(uddd));
    return encode(SENSOR, uddd, cmd, frame);
}

int DevDataDown_HaTempSensor(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    constexpr uint8_t AIR_SUBTYPE = 3;
    PR_DEBUG("DevDataDown_HaTempSensor");
    if (rori_z3_uddd_subtype(uddd) == AIR_SUBTYPE) return HaTempSensor_HM_AIR(uddd, cmd, frame);
    return encode(TEMPERATURE, uddd, cmd, frame);
}

int HaTempSensor_HM_AIR(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(AIR, uddd, cmd, frame);
}

int DevDataDown_Cat17(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(IDENTIFY_ONLY, uddd, cmd, frame);
}

int DevDataDown_SimpleSensorLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(LIGHT_SENSOR, uddd, cmd, frame);
}
