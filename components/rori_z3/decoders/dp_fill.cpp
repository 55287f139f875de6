/*
 * Checks a data point against its id range and the device's schema, then puts it into the list for
 * the report. Both overloads go the same way, one for numbers and one for texts: is_id(), fits(),
 * a log line, put(). As put() comes last, a refused value never touches the list.
 */
#include "rori_z3/decoders/dp_fill.h"

#include <algorithm>
#include <utility>

#include "runtime/tal_log.h"
#include "smart_frame/dp_model.h"

namespace {

// By DP_PROP_TP_E.
constexpr const char* NUMBER_LOGS[] = {"bool value = %d.", "value = %d.", nullptr,
                                       "enum value = %d.", "bitmap value = %d."};

// Must pass before the id is cut to uint8_t, or 257 would turn into DP 1.
bool is_id(int dpid) {
    if (dpid >= 1 && dpid <= 255) return true;
    PR_ERR("Wraing: Don't support dp id: %d.\n", dpid);
    return false;
}

// What is no object DP in the schema is the engine's to judge.
bool fits(const std::shared_ptr<DP_CNTL_S>& dp, DP_PROP_TP_E type) {
    return !dp || dp->dp_desc.type != T_OBJ || dp->dp_desc.prop_tp == type;
}

// A bitmap may use the whole unsigned range up to 4294967295, other numbers that of int32_t. An
// enum must also index the schema's names: with three names 0 to 2 fit and 3 doesn't.
bool fits(std::string_view dev_id, uint8_t dpid, DP_PROP_TP_E type, int64_t number) {
    const auto dp = get_dev_dp_cntl(dev_id, dpid);
    if (!fits(dp, type)) return false;
    if (type == PROP_BITMAP) return std::in_range<uint32_t>(number);
    if (type != PROP_ENUM || !std::in_range<int32_t>(number)) return std::in_range<int32_t>(number);
    return number >= 0 &&
           (!dp || dp->dp_desc.type != T_OBJ || size_t(number) < dp->schema->names.size());
}

// A replaced value keeps the place of the earlier one in the list.
void put(OBJ_DP_S dp, std::vector<OBJ_DP_S>& dps) {
    const auto earlier = std::ranges::find(dps, dp.dpid, &OBJ_DP_S::dpid);
    if (earlier == dps.end())
        dps.push_back(std::move(dp));
    else
        *earlier = std::move(dp);
}

}  // namespace

int rori_z3_dp_fill(std::string_view dev_id, int dpid, DP_PROP_TP_E type, int64_t number,
                    std::vector<OBJ_DP_S>& dps) {
    // The bound comes first because `type` indexes NUMBER_LOGS, whose slot for PROP_STR is null.
    if (type >= std::size(NUMBER_LOGS) || type == PROP_STR) {
        PR_ERR("Waring: don't susport dp_type :0x%x.\n", type);
        return OPRT_NOT_SUPPORTED;
    }
    if (!is_id(dpid)) return OPRT_INVALID_PARM;
    if (!fits(dev_id, uint8_t(dpid), type, number)) {
        PR_ERR("dp %d of type %d can't be %lld", dpid, type, static_cast<long long>(number));
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG(NUMBER_LOGS[type], int(number));
    // A large bitmap keeps its 32 bits but changes sign: 4294967295 is passed on as -1.
    put(dp_make(uint8_t(dpid), type, int32_t(number)), dps);
    return 0;
}

int rori_z3_dp_fill(std::string_view dev_id, int dpid, std::string_view text,
                    std::vector<OBJ_DP_S>& dps) {
    if (!is_id(dpid)) return OPRT_INVALID_PARM;
    if (!fits(get_dev_dp_cntl(dev_id, uint8_t(dpid)), PROP_STR)) {
        PR_ERR("dp %d can't be a text", dpid);
        return OPRT_INVALID_PARM;
    }
    text = text.substr(0, text.find('\0'));
    PR_DEBUG("str value = %s.", "***");  // may be a password
    put(dp_make_text(uint8_t(dpid), std::string(text)), dps);
    return 0;
}
