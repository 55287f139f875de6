// What the services of the device OS say to a cloud and do at its word.
#include <gmock/gmock.h>

#include <fstream>
#include <future>

#include "components/svc_rori_cloud/test_gateway.h"
#include "network_link/network_link.h"
#include "runtime/json_ptr.h"
#include "svc_devos/rori_devos_log_upd.h"
#include "svc_devos/rori_devos_mqc.h"
#include "svc_devos/rori_svc_devos_daemons.h"
#include "svc_devos/ty_meta_report.h"

using ::testing::HasSubstr;

namespace {

class DevosCloud : public TestGateway {
protected:
    void SetUp() override {
        TestGateway::SetUp();
        ASSERT_EQ(rori_svc_netmgr_linkage_init_all(1), 0);
    }
    std::string ask(const std::string& request) {
        EXPECT_EQ(cloud_.send("gw", 22, request), 0);
        return answer();
    }
    std::string answer() {
        const JSON_PTR message = cloud_.wait_message("gw", 23);
        const JSON_PTR data(cJSON_DetachItemFromObject(message.get(), "data"));
        return json_text(data);
    }
};

TEST_F(DevosCloud, UploadsTheLog) {
    const std::string path = dir_ / "rori.log";
    std::ofstream(path) << "what happened";
    std::promise<int> ended;
    rori_devos_log_upd_set_cb({[&](std::string& out) {
                                   out = path;
                                   return 0;
                               },
                               [&](int status) { ended.set_value(status); }});
    ASSERT_EQ(rori_log_upd_init(), 0);
    const std::string place =
        R"({"url":")" + cloud_.url() + R"(/files/up-log","headers":{},"allocateId":"1"})";
    ASSERT_EQ(cloud_.answer("rori.device.oss.upload.filepath.get", place), 0);
    ASSERT_EQ(cloud_.answer("rori.device.oss.filepath.save", "true"), 0);
    join();
    EXPECT_THAT(ask(R"({"reqType":"logUpd_Qry","data":{}})"), HasSubstr(R"("logType":1)"));
    EXPECT_THAT(ask(R"({"reqType":"logUpd_Start","data":{"ts":60}})"), HasSubstr(R"("status":0)"));
    EXPECT_EQ(answer(), R"({"reqType":"logUpd_Fin","data":{"signal":-30},"status":0})");
    EXPECT_EQ(cloud_.get_file("up-log"), "what happened");
    EXPECT_EQ(ended.get_future().get(), 0);

    // The cloud learns once that there is a log.
    const JSON_PTR metas = cloud_.wait_request("rori.device.meta.save");
    EXPECT_THAT(json_text(metas), HasSubstr(R"({"metas":{"supportLogUpd":true})"));
}

TEST_F(DevosCloud, TellsItsVersionsAndTakesSettings) {
    ASSERT_EQ(cloud_.answer("rori.device.dynamic.config.get",
                            R"({"rateRule":{"rules":[],"ackId":"r1"}})"),
              0);
    join();
    const GW_ATTACH_ATTR_S radio{.tp = 1, .ver = "2.0.0", .md5 = {}};
    ASSERT_EQ(rori_svc_devos_attach_update({&radio, 1}), 0);
    ASSERT_EQ(ty_meta_report_init(), 0);
    ASSERT_EQ(rori_svc_devos_daemons_start(), 0);
    ASSERT_EQ(rori_devos_mqc_init(), 0);
    EXPECT_THAT(ask(R"({"reqType":"sigQry"})"), HasSubstr(R"("data":{"signal":99}})"));
    EXPECT_THAT(json_text(cloud_.wait_request("rori.device.versions.update")), HasSubstr("2.0.0"));

    EXPECT_EQ(cloud_.send("gw", 27, R"({"cfgType":"rateRule"})"), 0);
    EXPECT_THAT(json_text(cloud_.wait_request("rori.device.dynamic.config.ack")), HasSubstr("r1"));
}

}  // namespace
