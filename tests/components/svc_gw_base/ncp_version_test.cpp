#include "svc_gw_base/ncp_version.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <mutex>

#include "runtime/types.h"
#include "svc_devos/rori_svc_devos_daemons.h"

namespace {

using testing::ElementsAre;

std::mutex mtx;  // guards `updates`
std::condition_variable updated;
std::vector<std::string> updates;  // "type:version ..."

std::string wait_update() {
    std::unique_lock lock(mtx);
    if (!updated.wait_for(lock, std::chrono::minutes(1), [] { return !updates.empty(); }))
        return "none";
    const std::string first = updates.front();
    updates.erase(updates.begin());
    return first;
}

// Gives these answers, one after another; the last one stays. Empty: a failure.
NCP_VER_S radio(uint8_t type, uint32_t detect_time_s, std::vector<std::string> answers) {
    return {type, detect_time_s, [answers, next = size_t{0}](std::string& version) mutable {
                version = answers[next];
                if (next + 1 < answers.size()) ++next;
                return version.empty() ? OPRT_COM_ERROR : OPRT_OK;
            }};
}

TEST(NcpVersion, WaitsForEachRadioAndTakesLateOnes) {
    EXPECT_EQ(rori_iot_reg_ncp_ver_cb(radio(1, 60, {"1.0.1"})), 0);
    EXPECT_EQ(rori_iot_reg_ncp_ver_cb(radio(2, 60, {"", "1.x", "2.0"})), 0);
    EXPECT_EQ(rori_iot_reg_ncp_ver_cb(radio(3, 1, {""})), 0);
    EXPECT_EQ(ncp_version_upload_start(), 0);
    EXPECT_EQ(wait_update(), "1:1.0.1 2:2.0 ");

    EXPECT_EQ(rori_iot_reg_ncp_ver_cb(radio(4, 10, {"4.1.0"})), 0);
    EXPECT_EQ(wait_update(), "1:1.0.1 2:2.0 4:4.1.0 ");
}

TEST(NcpVersion, LimitsRegistrations) {
    EXPECT_EQ(ncp_version_upload_start(), 0) << "nobody has a radio";
    EXPECT_EQ(rori_iot_reg_ncp_ver_cb({}), -2);
    EXPECT_EQ(rori_iot_reg_ncp_ver_cb(radio(1, 61, {"1.0"})), -4);
    EXPECT_EQ(ncp_version_upload_start(), -1) << "somebody wanted to have one";
    for (uint8_t i = 0; i < 10; ++i) EXPECT_EQ(rori_iot_reg_ncp_ver_cb(radio(i, 60, {""})), 0);
    EXPECT_EQ(rori_iot_reg_ncp_ver_cb(radio(10, 1, {""})), -4);
}

}  // namespace

int rori_svc_devos_attach_update(std::span<const GW_ATTACH_ATTR_S> attrs) {
    std::string text;
    for (const auto& attr : attrs) text += std::to_string(attr.tp) + ":" + attr.ver + " ";
    const std::lock_guard lock(mtx);
    updates.push_back(text);
    updated.notify_all();
    return OPRT_OK;
}
