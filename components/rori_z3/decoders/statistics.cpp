#include "rori_z3/decoders/statistics.h"

#include <string>

#include "rori_z3/decoders/dp_fill.h"
#include "rori_z3/payload_log.h"
#include "rori_z3/z3_work.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_report.h"

namespace {

constexpr int64_t DAY_S = 86400;
constexpr uint32_t TIMEOUT_S = 3;

void report_each(const std::string& dev_id, const std::vector<OBJ_DP_S>& days) {
    for (const OBJ_DP_S& day : days) {
        // Not sent again by the DP sync, which would lose its time.
        if (const int ret = dev_report_dp_json_sync(dev_id, {&day, 1}, TIMEOUT_S, false)) {
            PR_ERR("dev_report_dp_stat_sync_extend op_ret:%d", ret);
            return;
        }
    }
}

}  // namespace

void rori_z3_daily_statistics(const Z3_INPUT_S& in, uint8_t dpid) {
    rori_encrypt_print_hex(in.frame.data, "buffer");
    ByteReader payload(in.frame.data);
    const int count = payload.u8();
    const int64_t local_time = payload.le32();  // of the first; each further one is a day older
    if (z3_decode::is_too_short(in.frame.data, 5 + 4 * size_t(count))) return;

    const int zone_s = uni_get_time_zone_seconds();
    std::vector<OBJ_DP_S> days;
    for (int i = 0; i < count; ++i) {
        const int64_t energy = int64_t{payload.le32()} * 10;
        const int64_t stamp = local_time - i * DAY_S - zone_s;
        if (stamp <= 0 || stamp > UINT32_MAX) break;
        PR_DEBUG("SMARTPLUG_TOTAL_ELEC = %u.", unsigned(energy));
        PR_DEBUG("totalItem:%d, timestamp_%d = %d, time_zone:%d, queryType: %d", count, i,
                 int(stamp), zone_s, int(in.frame.queryFlag));
        std::vector<OBJ_DP_S> day;
        if (rori_z3_dp_fill(in.dev_id, dpid, PROP_VALUE, energy, day) != 0) continue;
        day[0].time_stamp = uint32_t(stamp);
        days.push_back(day[0]);
    }
    if (days.empty()) return;
    (void)z3_cloud_post([id = std::string(in.dev_id), days] { report_each(id, days); });  // logged
}
