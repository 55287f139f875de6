/*
 * Composes DP messages by appending members after a ready "dps" value, and joins a finished text
 * with its serial in an immutable shared message. An empty text passes through as empty and ends
 * as a null message.
 */
#include "smart_frame/dp_message.h"

#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "runtime/uni_random.h"
#include "smart_frame/dp_json.h"
#include "svc_rori_cloud/needs.h"

namespace {

constexpr uint32_t FIRST_SERIALS = 65535;

}  // namespace

uint32_t sf_get_serial_no() {
    // Starts at a random number on the first call; the atomic increment gives concurrent callers
    // different serials.
    static std::atomic<uint32_t> next = uni_random_range(FIRST_SERIALS);
    return next++;
}

void dp_message_end(std::string_view dev_id, std::string_view times, std::string_view form,
                    std::string& out) {
    // Only the id is escaped; `times` and `form` go in as they are.
    if (!gw_is_self_dev_id(dev_id)) {
        out += ",\"cid\":";
        dp_json_text(dev_id, out);
    }
    if (!times.empty()) out.append(",\"t\":").append(times);
    if (!form.empty()) out.append(",\"type\":\"").append(form).append("\"");
    out += '}';
}

std::string add_devid_time_to_dpstr(std::string_view dev_id, std::string_view dps,
                                    std::string_view times, std::string_view form) {
    if (dps.empty()) return {};
    std::string out(DP_MESSAGE_START);
    out += dps;
    dp_message_end(dev_id, times, form, out);
    return out;
}

SF_MSG_PTR mk_rfc_msg_data(std::string text) {
    // An empty text uses up no serial.
    return text.empty() ? nullptr : mk_rfc_msg_data_seq(std::move(text), sf_get_serial_no());
}

SF_MSG_PTR mk_rfc_msg_data_seq(std::string text, uint32_t serial) {
    if (text.empty()) return nullptr;
    return std::make_shared<const SF_MSG_S>(SF_MSG_S{serial, std::move(text)});
}
