#include "rori_z3/decoders/decode.h"

#include <algorithm>

#include "rori_z3/decoders/dp_fill.h"
#include "rori_z3/report/dp_report.h"

namespace z3_decode {
namespace {

constexpr struct {
    uint8_t bytes;
    bool is_signed;
} WIDTHS[] = {{1, false}, {1, true}, {2, false}, {2, true}, {4, false}, {4, true}, {6, false}};
static_assert(std::size(WIDTHS) == U48 + 1);

// What a device says in the place of a value that it doesn't have.
constexpr struct {
    uint16_t cluster, id;
    WIDTH_E width;
    uint16_t mark;
    const char* log = nullptr;
} NO_VALUES[] = {
    {Z3_CLUSTER_POWER_CONFIG, 0x0021, U8, 0xFF},
    {COVERING, 0x0008, U8, 0xFF, "Wind covering position error.coverPos = %d"},
    {TEMPERATURE, 0x0000, U16, 0x8000},
    {THERMOSTAT, 0x0000, U16, 0x8000},
    {THERMOSTAT, 0x0011, U16, 0x8000},
    {THERMOSTAT, 0x0012, U16, 0x8000},
    {ELECTRICAL, 0x050B, U16, 0x8000},
    {ELECTRICAL, 0x0505, U16, 0xFFFF},
    {ELECTRICAL, 0x0508, U16, 0xFFFF},
    {HUMIDITY, 0x0000, U16, 0xFFFF},
    {ILLUMINANCE, 0x0000, U16, 0xFFFF, "error sMeasureVal = 0x%04x"},
    {COLOUR, 0x0007, U16, 0xFFFF},
};

bool has_no_value(uint16_t cluster, const ZCL_ATTR_S& record) {
    if (record.status != 0 || record.value.empty()) return true;
    for (const auto& row : NO_VALUES) {
        if (row.cluster != cluster || row.id != record.id) continue;
        if (number_of(record.value, row.width) != row.mark) return false;
        if (row.log) PR_ERR(row.log, row.mark);
        return true;
    }
    return false;
}

std::vector<ZCL_ATTR_S> records_of(const FAMILY_S& family, const TY_APS_FRAME_S& frame) {
    const BYTES payload = frame.data;
    if (frame.cmdType == Z3_CMD_CLUSTER) return {{frame.cmdId, payload}};
    if (frame.cmdId == ZCL_DEFAULT_RESPONSE) {
        const bool has_switched = family.default_response && frame.clusterId == ON_OFF &&
                                  payload.size() >= 2 && payload[0] <= 1 && payload[1] == 0;
        if (!has_switched) return {};
        return {{0x0000, payload.first(1)}};
    }
    std::vector<ZCL_ATTR_S> records = zcl_attribute_records(payload, frame.cmdId).records;
    std::erase_if(records, [&](const ZCL_ATTR_S& r) { return has_no_value(frame.clusterId, r); });
    return records;
}

bool is_for_cluster(const ROW_S& row, uint16_t cluster) {
    return row.cluster == cluster || row.cluster == ANY;
}

bool has_cluster(const FAMILY_S& family, uint16_t cluster) {
    return std::ranges::any_of(family.rows,
                               [&](const ROW_S& row) { return is_for_cluster(row, cluster); });
}

bool is_for_record(const ROW_S& row, const ZCL_ATTR_S& record) {
    return row.id == record.id || row.id == ANY;
}

void run_row(const ROW_S& row, DECODING_S& d, BYTES value) {
    const bool is_command = d.frame.cmdType == Z3_CMD_CLUSTER;
    if (is_command && !row.run && is_too_short(value, WIDTHS[row.width].bytes)) return;
    const int64_t number = number_of(value, row.width);
    if (row.log) PR_DEBUG(row.log, int(number));
    if (row.run)
        row.run(d, value);
    else
        d.add(row.dp, row.type, row.convert ? row.convert(number) : number);
}

void complain(const COMPLAINT_S& complaint, int number) {
    if (complaint.text) PR_AT_LEVEL(complaint.level, complaint.text, number);
}

void complain_if_unused(const FAMILY_S& family, const DECODING_S& d, const ZCL_ATTR_S& record) {
    bool is_known = false;
    for (const ROW_S& row : family.rows) {
        if (!is_for_cluster(row, d.frame.clusterId) || !is_for_record(row, record)) continue;
        if (!row.when || row.when(d)) return;
        is_known |= row.id == record.id;
    }
    if (is_known)
        complain(family.subtype, d.subtype());
    else
        complain(family.id, record.id);
}

void send(const DECODING_S& d, const char* failure_log) {
    if (d.dps.empty()) return;
    const int ret =
        rori_z3_dev_report_obj_dp(d.dev_id, d.dps, uint8_t(d.frame.queryFlag), d.first_dp);
    if (ret != 0) PR_AT_LEVEL(dp_report_level(ret), failure_log, ret);
}

}  // namespace

NUMBER DECODING_S::find(uint16_t id, WIDTH_E width) const {
    const ZCL_ATTR_S* record = rori_z3_attr_find(records, id);
    return record ? NUMBER(number_of(record->value, width)) : std::nullopt;
}

// Here and below, a DP that is refused is logged and costs no other.
void DECODING_S::add(DP_ID_S dp, DP_PROP_TP_E type, NUMBER number) {
    if (number) (void)rori_z3_dp_fill(dev_id, dp.at(endpoint), type, *number, dps);
}

void DECODING_S::add_text(DP_ID_S dp, std::string_view text) {
    (void)rori_z3_dp_fill(dev_id, dp.at(endpoint), text, dps);
}

void DECODING_S::report(const char* failure_log) {
    send(*this, failure_log);
    dps.clear();
}

std::vector<OBJ_DP_S> decode(const FAMILY_S& family, const Z3_INPUT_S& in) {
    const uint16_t cluster = in.frame.clusterId;
    if (!has_cluster(family, cluster)) {
        complain(family.cluster, cluster);
        return {};
    }
    DECODING_S d = {in, records_of(family, in.frame)};
    d.dps.reserve(d.records.size());
    for (const ROW_S& row : family.rows) {
        if (!is_for_cluster(row, cluster)) continue;
        for (const ZCL_ATTR_S& record : d.records)
            if (is_for_record(row, record) && (!row.when || row.when(d)))
                run_row(row, d, record.value);
    }
    if (family.id.text || family.subtype.text)
        for (const ZCL_ATTR_S& record : d.records) complain_if_unused(family, d, record);

    if (family.group_rule && in.frame.groupId != 0 && !d.dps.empty()) {
        in.frame.trigDpId = d.dps[0].dpid;
        PR_DEBUG("Group scene don't report.\n");
    } else {
        send(d, REPORT_FAILED);
    }
    return std::move(d.dps);
}

std::vector<OBJ_DP_S> decode(std::span<const FAMILY_S> families, const Z3_INPUT_S& in) {
    for (const FAMILY_S& family : families)
        if (has_cluster(family, in.frame.clusterId)) return decode(family, in);
    return decode(families.back(), in);
}

int64_t number_of(BYTES value, WIDTH_E width) {
    const size_t size = WIDTHS[width].bytes;
    ByteReader in(value);
    if (value.size() < size) return int64_t(in.le(value.size()));
    return WIDTHS[width].is_signed ? in.le_signed(size) : int64_t(in.le(size));
}

bool is_too_short(BYTES value, size_t needed) {
    if (value.size() < needed) PR_ERR("attr lenth error.");
    return value.size() < needed;
}

void report_raw(const Z3_INPUT_S& in, uint8_t dpid, BYTES value) {
    if (const int ret = rori_z3_dev_report_raw_dp(in.dev_id, dpid, value))
        PR_AT_LEVEL(dp_report_level(ret), "report_dev_dp_raw_sync op_ret:%d", ret);
}

}  // namespace z3_decode
