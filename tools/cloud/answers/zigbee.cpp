// What a Zigbee gateway tells of its settings, and what it asks when it is reset from
// afar. Here none takes the place of another; a test says otherwise with `answer`.
#include "tools/cloud/cloud_answers.h"

namespace {

CLOUD_ANSWER_S on_reset_reason(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return {R"({"reason":0})", {}};
}

constexpr CLOUD_API_S APIS[] = {
    {"thing.device.reset.reason.get", on_reset_reason},
    {"thing.device.transfer.gw.mac.get", cloud_says_nothing},
    {"thing.light.smb.gw.rule.interval.time.setting.report", cloud_says_true},
    {"rori.device.infrared.attribute.batch.save", cloud_says_true},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_ZIGBEE = {.apis = APIS};
