#include "home_security/delay_times.h"

#include <atomic>

#include "components/home_security/security_world.h"
#include "eventually.h"
#include "test_clock.h"

using testing::ElementsAre;
using testing::StartsWith;

namespace {

const auto FETCH = testing::Eq(R"(post rori.device.h.s.boot.config.get {"devId":"gw1"})");
const auto UPLOAD = StartsWith("post rori.device.security.delay.time.save");
constexpr char SETTINGS[] = R"({"delayTimes":{"1":{"enable":5}}})";

TEXTS next_requests(size_t count) {
    TEXTS all;
    const auto are_there = [&] {
        for (const std::string& request : take_notes("post")) all.push_back(request);
        return all.size() >= count;
    };
    EXPECT_TRUE(clock_pass_until(are_there, 500));
    return all;
}

}  // namespace

TEST_F(Security, UploadsEachOwnDelayAndFetchesWhenTheCloudTakesNone) {
    static std::atomic<bool> takes = true;
    world.cloud = [](std::string_view api) {
        return api.ends_with("get") ? SETTINGS : takes ? "true" : "";
    };
    EXPECT_THAT(next_requests(1), ElementsAre(FETCH));
    ASSERT_TRUE(eventually([] { return delay_times_get("1") == 5u; }));

    ASSERT_EQ(home_security_clear_save_data(), 0);
    ASSERT_EQ(rori_iot_home_security_set("", "", R"({"1":10,"x":"y","2":20})"), 0);
    EXPECT_THAT(next_requests(2),
                ElementsAre(testing::ContainsRegex(R"(save \{"gwId":"gw1","mode":"1",)"
                                                   R"("enableDelayTime":10,"reportTime":17000)"),
                            testing::HasSubstr(R"("mode":"2","enableDelayTime":20)")));

    takes = false;
    ASSERT_EQ(home_security_init(), 0);  // a new connection
    EXPECT_THAT(next_requests(4), ElementsAre(UPLOAD, UPLOAD, UPLOAD, FETCH));
    EXPECT_TRUE(eventually([] { return delay_times_get("1") == 5u; }));
    EXPECT_EQ(stored("delay_time_list"), std::string(R"({"1":{"enable":5}})") + '\0');
}

TEST_F(Security, AFetchedDelayYieldsToOneThatCameMeanwhile) {
    static std::atomic<int> fetches = 0;
    world.cloud = [](std::string_view) {
        if (++fetches != 3) return "";
        EXPECT_EQ(command(R"({"type":"DELAY_TIMES","tid":"t","delayTimes":{"1":{"enable":9}}})"),
                  0);
        return SETTINGS;
    };
    next_requests(3);
    ASSERT_EQ(home_security_init(), 0);
    next_requests(1);  // so the sync before it has ended
    EXPECT_EQ(delay_times_get("1"), 9u);
}
