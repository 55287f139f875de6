#include "tal_zigbee_host_slabs/interview/special_reads.h"

#include "runtime/bytes.h"
#include "runtime/tal_os.h"
#include "tal_zigbee_host_slabs/loop/host_join_reports.h"
#include "tal_zigbee_host_slabs/loop/host_send.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr uint16_t OCCUPANCY = 0x0406;
constexpr uint16_t ELECTRICAL = 0x0B04;

struct READ_S {
    uint16_t cluster;
    std::span<const uint16_t> attributes;
};

constexpr uint16_t ELECTRICAL_IDS[] = {0x050B, 0x0600, 0x0601, 0x0602, 0x0603,
                                       0x0604, 0x0605, 0x0801, 0x0802, 0x0803};
constexpr uint16_t METERING_IDS[] = {0x0000, 0x0301, 0x0302, 0x0303};
constexpr uint16_t COVERING_IDS[] = {0x0000, 0x0008, 0x0017};
constexpr uint16_t ZONE_IDS[] = {0x0000, 0x0001};
constexpr uint16_t OCCUPANCY_IDS[] = {0x0001};
constexpr uint16_t LOCK_IDS[] = {0x0000, 0x0001, 0x0012, 0x0013, 0x0021, 0x0023,
                                 0x0024, 0x0025, 0x0030, 0x0031, 0x0034};

struct ZONE_KIND_S {
    uint16_t zone_type;
    uint8_t kind;
};

constexpr ZONE_KIND_S ZONE_KINDS[] = {
    {0x000D, 0},  // motion
    {0x0015, 1},  // contact
    {0x0028, 2},  // fire
    {0x002A, 3},  // water
    {0x002B, 4},  // gas
    {0x0115, 5},  // key fob
    {0x002C, 5},  // emergency button
    {0x002D, 6},  // vibration
    {0x0225, 7},  // siren
    {0x8001, 9},  // and makers' own
    {0x8003, 10}, {0x8002, 11},
};

void send_read(const TY_Z3_TABLE_TEMP_S& entry, const READ_S& read, uint8_t endpoint = 1) {
    constexpr int RADIO_FULL = 0x72;  // not over in 100 ms; the tick asks again
    constexpr int MAX_REPEATS = 3;
    for (int repeat = 1;; ++repeat) {
        const int status = rori_gw_host_zcl_read_attr_send(
            entry.eui64, endpoint, entry.dev_if.nodeId, read.cluster, read.attributes);
        if (status == 0 || status == RADIO_FULL || repeat > MAX_REPEATS) return;
        PR_ERR(" Error:globa read basic error,status = %d, after 100ms will send:%d.", status,
               repeat);
        tal_system_sleep(100);
    }
}

bool ask_plug(TY_Z3_TABLE_TEMP_S& entry) {
    if (z3_dev_if_find_cluster(entry.dev_if, ELECTRICAL)) {
        PR_DEBUG(" Socket measure dev.");
        send_read(entry, {ELECTRICAL, ELECTRICAL_IDS});
        send_read(entry, {0x0702, METERING_IDS});
    } else {
        entry.dev_if.dev_status = Z3_DEV_CONFIGURE;
        (void)rori_gw_host_send_dev_bind(entry, true);  // the tick repeats a failed one
    }
    return true;
}

bool ask_covering(TY_Z3_TABLE_TEMP_S& entry) {
    send_read(entry, {0x0102, COVERING_IDS});
    return true;
}

bool ask_zone(TY_Z3_TABLE_TEMP_S& entry) {
    send_read(entry, {0x0500, ZONE_IDS});
    return true;
}

bool ask_occupancy(TY_Z3_TABLE_TEMP_S& entry) {
    const auto slot = z3_dev_if_find_cluster(entry.dev_if, OCCUPANCY);
    if (!slot) return false;
    PR_DEBUG(" Occupancy sensor dev, ep:0x%x.", entry.dev_if.ucEnd[*slot]);
    send_read(entry, {OCCUPANCY, OCCUPANCY_IDS}, entry.dev_if.ucEnd[*slot]);
    return true;
}

// The answer is for the device layer.
bool ask_lock(TY_Z3_TABLE_TEMP_S& entry) {
    send_read(entry, {0x0101, LOCK_IDS});
    return false;
}

struct QUESTION_S {
    uint16_t devid;
    bool (*ask)(TY_Z3_TABLE_TEMP_S&);  // true: an answer is awaited
};

constexpr QUESTION_S QUESTIONS[] = {
    {0x0009, ask_plug}, {0x0051, ask_plug},      {0x0202, ask_covering}, {0x0402, ask_zone},
    {0x0403, ask_zone}, {0x0101, ask_occupancy}, {0x000A, ask_lock},
};

std::optional<uint64_t> value_of(const TY_APS_FRAME_S& frame, uint16_t id, size_t max_size) {
    const auto value = zcl_attribute_number(frame.data, id, max_size, ZCL_READ_ATTRIBUTES_RESPONSE);
    if (!value) PR_ERR(" Error: sokcet get attrribute:%x.", id);
    return value;
}

void set_type(TY_Z3_DEV_IF_S& dev, uint8_t type) {
    dev.ucType = type;
    dev.ucIsTypeVaild = true;
    dev.cSpcFlag = true;
}

// Hands an answer that the interview waits for to `take`.
int when_awaited(const TY_APS_FRAME_S& frame,
                 int (*take)(TY_Z3_TABLE_TEMP_S&, const TY_APS_FRAME_S&)) {
    TY_Z3_TABLE_TEMP_S* entry = get_dev_z3_table(zb_eui64_text(frame.eui64));
    if (!entry) return OPRT_COM_ERROR;
    PR_DEBUG(" nodeEuistr = %s.", entry->dev_if.nodeEuiStr.c_str());
    return entry->dev_if.dev_status == Z3_DEV_READ_SPECIAL ? take(*entry, frame) : 1;
}

// Type 1 is the plug for 16 A.
int take_plug(TY_Z3_TABLE_TEMP_S& entry, const TY_APS_FRAME_S& frame) {
    const auto overload = value_of(frame, 0x0802, 2);
    const auto divisor = value_of(frame, 0x0603, 2);
    if (!overload || !divisor) return 1;
    PR_DEBUG(" iACCurOverLodadVal = %d.", int16_t(*overload));
    PR_DEBUG("iACCurDivisor = %d.", int(*divisor));
    if (*divisor == 0)
        entry.dev_if.cSpcFlag = true;
    else
        set_type(entry.dev_if, int16_t(*overload) / int(*divisor) > 15);
    dev_spc_done_check(entry);
    return 0;
}

// Type 1 knows its position.
int take_covering(TY_Z3_TABLE_TEMP_S& entry, const TY_APS_FRAME_S& frame) {
    const auto type = value_of(frame, 0x0000, 1);
    const auto percent = value_of(frame, 0x0008, 1).value_or(255);
    const auto mode = value_of(frame, 0x0017, 1);
    if (!type || !mode) return 1;
    PR_DEBUG("cWinCoverType = %d.", int(*type));
    PR_DEBUG(" cWinCoverPos = %d.", int(percent));
    PR_DEBUG(" cWinCoverMode = 0x%x.", unsigned(*mode));
    set_type(entry.dev_if, percent <= 100);
    dev_spc_done_check(entry);
    return 0;
}

// Infrared, ultrasonic and both are the types 2 to 4.
int take_occupancy(TY_Z3_TABLE_TEMP_S& entry, const TY_APS_FRAME_S& frame) {
    const auto sensor = value_of(frame, 0x0001, 1);
    if (!sensor) return 1;
    PR_DEBUG(" cOccupancySensorType = %d.", int(*sensor));
    if (*sensor > 2) {
        PR_WARN("UnsupportType = %d.", int(*sensor));
        set_type(entry.dev_if, 0);  // no more asking, and no announcement
        return 0;
    }
    set_type(entry.dev_if, uint8_t(*sensor + 2));
    dev_spc_done_check(entry);
    return 0;
}

}  // namespace

bool dev_spc_dev_read(TY_Z3_TABLE_TEMP_S& entry) {
    const TY_Z3_DEV_IF_S& dev = entry.dev_if;
    PR_DEBUG(" Profiled = 0x%04x, devid = 0x%04x, status = 0x%02x, flag = 0x%02x.",
             dev.profileId[0], dev.devid[0], dev.dev_status, dev.cSpcFlag);
    if (dev.cSpcFlag) return false;
    const auto* question = std::ranges::find(QUESTIONS, dev.devid[0], &QUESTION_S::devid);
    if (question != std::end(QUESTIONS)) return question->ask(entry);
    PR_DEBUG(" Waring: Don't spc devid: 0x%04x.", dev.devid[0]);
    return false;
}

bool dev_spc_done_check(TY_Z3_TABLE_TEMP_S& entry) {
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    if (!dev.basicDone || !dev.cSpcFlag || dev.dev_status != Z3_DEV_READ_SPECIAL) return false;
    dev.dev_status = Z3_DEV_CONFIGURE;
    (void)rori_gw_host_send_dev_bind(entry, true);  // the tick repeats a failed one
    return true;
}

int dev_ias_zone_rsp(const TY_APS_FRAME_S& frame) {
    TY_Z3_TABLE_TEMP_S* entry = get_dev_z3_table(zb_eui64_text(frame.eui64));
    if (!entry) {
        PR_DEBUG(" Error: dev is not found.");
        return OPRT_COM_ERROR;
    }
    PR_DEBUG(" current dev type = 0x%x.", entry->dev_if.dev_status);

    const ZCL_RECORDS_S answer = zcl_attribute_records(frame.data, ZCL_READ_ATTRIBUTES_RESPONSE);
    for (const ZCL_ATTR_S& record : answer.records) {
        if (record.status != 0) continue;
        const auto value =
            uint16_t(ByteReader(record.value).le(std::min<size_t>(record.value.size(), 2)));
        if (record.id == 0x0000) {
            PR_DEBUG(" zone state =  0x%x.", value);
        } else if (record.id == 0x0002) {
            PR_DEBUG(" ucZoneStatus =  0x%02x.", value);
        } else if (record.id != 0x0001) {
            PR_DEBUG(" Waring: don't support attributer id : 0x%04x.", record.id);
        } else {
            PR_DEBUG(" ucZoneType =  0x%02x.", value);
            const auto* row = std::ranges::find(ZONE_KINDS, value, &ZONE_KIND_S::zone_type);
            if (row == std::end(ZONE_KINDS)) {
                PR_WARN(" Waring: don't support zone type : 0x%02x.", value);
                return 0;
            }
            set_type(entry->dev_if, row->kind);
        }
    }
    if (!dev_spc_done_check(*entry)) return OPRT_COM_ERROR;
    PR_DEBUG(" Waring: Join process.");
    return 0;
}

int dev_socket_rsp(const TY_APS_FRAME_S& frame) {
    return when_awaited(frame, take_plug);
}

int dev_cover_rsp(const TY_APS_FRAME_S& frame) {
    return when_awaited(frame, take_covering);
}

int dev_occupancy_rsp(const TY_APS_FRAME_S& frame) {
    return when_awaited(frame, take_occupancy);
}
