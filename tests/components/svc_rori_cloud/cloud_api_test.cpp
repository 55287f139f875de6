#include "svc_rori_cloud/cloud_api.h"

#include <gmock/gmock.h>

#include <httplib.h>

#include <ctime>
#include <thread>

#include "runtime/uni_codec.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/https_client.h"
#include "test_clock.h"
#include "test_gateway.h"
#include "tests/eventually.h"
#include "tools/cloud/cloud_certificate.h"

namespace {

// Serves "/x" under the certificate "test" of a directory.
class Server final {
public:
    explicit Server(const std::string& dir)
        : cert_(dir + "/test-cert.pem"),
          http_(cert_.c_str(), (dir + "/test-key.pem").c_str()),
          port_(http_.bind_to_any_port("127.0.0.1")) {
        http_.Get("/x", [](const httplib::Request&, httplib::Response& answer) {
            answer.set_content("hello", "text/plain");
        });
        thread_ = std::thread([this] { http_.listen_after_bind(); });
        while (!http_.is_running()) std::this_thread::yield();
    }
    ~Server() {
        http_.stop();
        thread_.join();
        EXPECT_EQ(rori_tls_learn_ca({}), 0);
    }
    void trust() const {
        std::vector<uint8_t> der;
        ASSERT_EQ(uni_base64_decode(cloud_certificate_der(cert_), der), 0);
        const std::string ders[] = {std::string(text_of(der))};
        ASSERT_EQ(rori_tls_learn_ca(ders), 0);
    }
    std::string url(const std::string& host) const {
        return "https://" + host + ":" + std::to_string(port_) + "/x";
    }

private:
    std::string cert_;
    httplib::SSLServer http_;
    int port_;
    std::thread thread_;
};

class CloudApi : public TestGateway {
protected:
    int ask(JSON_PTR* result = nullptr) {
        return iot_httpc_common_post("rori.device.uuid.pskkey.get", "1.0", TEST_UUID, "", "", "",
                                     result);
    }
};

TEST(CloudApiAlone, SaysOnceThatNoCloudIsConfigured) {
    const TempDir dir;
    const JSON_PTR config(cJSON_Parse((R"({"storage_path":")" + dir.path() + "\"}").c_str()));
    ASSERT_EQ(rori_set_config(config.get()), 0);
    int lines = 0;
    tal_log_add_output_term("test", [&](std::string_view line) {
        if (line.find("no cloud configured") != std::string_view::npos) lines++;
    });
    ASSERT_EQ(rori_tls_init({}), 0);
    EXPECT_EQ(lines, 1);
    EXPECT_EQ(http_iot_dns_get_cloud_url(), -1);
    EXPECT_EQ(lines, 1);
    tal_log_del_output_term("test");
}

TEST_F(CloudApi, SetsTheClockByTheFirstAnswer) {
    EXPECT_NE(uni_time_check_time_sync(), 0);
    ASSERT_EQ(http_iot_dns_get_cloud_url(), 0);
    EXPECT_EQ(uni_time_check_time_sync(), 0);
    EXPECT_NEAR(uni_time_get_posix(), time(nullptr), 5);

    uni_time_set(1000, true);
    JSON_PTR result;
    ASSERT_EQ(ask(&result), 0);
    EXPECT_TRUE(cJSON_IsString(cJSON_GetObjectItem(result.get(), "pskKey")));
    EXPECT_NEAR(uni_time_get_posix(), time(nullptr), 5) << "corrected by the next one";
}

TEST_F(CloudApi, TellsWhatTheCloudAnswered) {
    ASSERT_EQ(http_iot_dns_get_cloud_url(), 0);
    const struct {
        const char* what;
        std::function<void()> spoil;
        int ret;
    } cases[] = {
        {"plain", [] {}, 0},
        {"unknown api", [&] { cloud_.fail(1, "API_OR_API_VERSION_WRONG"); }, OPRT_API_WRONG},
        {"bound", [&] { cloud_.fail(1, "DEVICE_ALREADY_BIND"); }, OPRT_API_ALREADY_BIND},
        {"sub-node", [&] { cloud_.fail(1, "DEVICE_IS_SUB_NODE_OR_IN_ELECTION"); }, -2016},
        {"other error", [&] { cloud_.fail(1, "ANYTHING"); }, OPRT_API_FAILED},
        {"refused", [&] { cloud_.fail(1, 403); }, OPRT_API_REFUSED},
        {"not authorised", [&] { cloud_.fail(1, 401); }, OPRT_API_REFUSED},
        {"broken cloud", [&] { cloud_.fail(1, 500); }, -1},
        {"cut off", [&] { cloud_.spoil(1, CLOUD_SPOIL_E::CUT); }, -1},
        {"another request's", [&] { cloud_.spoil(1, CLOUD_SPOIL_E::FOREIGN); }, -1},
        {"plain again", [] {}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        c.spoil();
        JSON_PTR result;
        EXPECT_EQ(ask(&result), c.ret);
        EXPECT_EQ(result != nullptr, c.ret == 0);
    }

    JSON_PTR result;
    ASSERT_EQ(cloud_.answer("rori.device.uuid.pskkey.get", "null"), 0);
    EXPECT_EQ(ask(&result), 0);
    EXPECT_FALSE(result) << "success without a result";
    const std::string long_text = "\"" + std::string(5 << 20, 'x') + "\"";
    ASSERT_EQ(cloud_.answer("rori.device.uuid.pskkey.get", long_text), 0);
    EXPECT_EQ(ask(), -1) << "more than 4 MiB";
    EXPECT_EQ(iot_httpc_common_post("a", "1.0", TEST_UUID, "", "[1]", "", nullptr), -2);
}

TEST_F(CloudApi, TheLogNamesWhatASharedThreadAsks) {
    ASSERT_EQ(http_iot_dns_get_cloud_url(), 0);
    std::string log;
    tal_log_add_output_term("test", [&](std::string_view line) { log += line; });
    wait_behind([this](auto done) {
        tal_workq_schedule(WORKQ_HIGHPRI, [this, done] {
            EXPECT_EQ(ask(), 0);
            done();
        });
    });
    tal_log_del_output_term("test");
    EXPECT_THAT(log, testing::HasSubstr("the thread wq_highpri is shared, but waits: "
                                        "https rori.device.uuid.pskkey.get\r\n"));
}

TEST_F(CloudApi, TakesOverOnlyWholeUrlAnswers) {
    ASSERT_EQ(http_iot_dns_get_cloud_url(), 0);
    const std::string good = get_gw_cntl()->gw_ai.hs_url;
    const struct {
        const char* what;
        std::string members;
    } cases[] = {
        {"nothing", ""},
        {"no broker", R"("hs_url":"https://x/api")"},
        {"not encrypted", R"("hs_url":"http://x/api","mqs_url":"x:1")"},
        {"no port", R"("hs_url":"https://x/api","mqs_url":"x")"},
        {"too long", R"("hs_url":"https://x/)" + std::string(200, 'a') + R"(","mqs_url":"x:1")"},
        {"no certificate", R"("hs_url":"https://x/api","mqs_url":"x:1","ca":["aaaa"])"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const std::string comma = c.members.empty() ? "" : ",";
        ASSERT_EQ(cloud_.answer("url", R"({"h_url":"h","mq_url":"m")" + comma + c.members + "}"),
                  0);
        EXPECT_EQ(http_iot_dns_get_cloud_url(), -1);
        EXPECT_EQ(get_gw_cntl()->gw_ai.hs_url, good);
    }
    ASSERT_EQ(cloud_.answer("url", ""), 0);
    EXPECT_EQ(http_iot_dns_get_cloud_url(), 0);
}

TEST_F(CloudApi, ChecksCertificateAndHostName) {
    const std::string before = cloud_.url() + "/nothing";
    int status = 0;
    std::string body;
    ASSERT_EQ(https_get(before, status, body), 0);
    EXPECT_EQ(status, 404);
    EXPECT_EQ(https_get("http://localhost/", status, body), -2);

    const struct {
        const char* what;
        CLOUD_CERT_S cert;
        bool trusted;
        int ret;
    } cases[] = {
        {"unknown authority", {}, false, -1},
        {"right", {}, true, 0},
        {"foreign name", {"other.example", "127.0.0.9", 86400}, true, -1},
        {"expired", {"localhost", "127.0.0.1", -3600}, true, -1},
    };
    const std::string dir = dir_ / "certs";
    std::filesystem::create_directory(dir);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ASSERT_EQ(cloud_make_certificate(dir, "test", c.cert), 0);
        Server server(dir);
        if (c.trusted) server.trust();
        EXPECT_EQ(https_get(server.url("localhost"), status, body), c.ret);
    }
    // A name that does not resolve is reached by the address that the cloud gave,
    // and its certificate checked all the same.
    gw_cntl_update([](GW_CNTL_S& gw) {
        gw.gw_ai.hs_url = "https://gone.invalid:1/api";
        gw.gw_ai.hs_ip = "127.0.0.1";
        return 0;
    });
    ASSERT_EQ(iot_httpc_dns_cache_update(), 0);
    ASSERT_EQ(cloud_make_certificate(dir, "test", {.host = "gone.invalid"}), 0);
    Server server(dir);
    server.trust();
    EXPECT_EQ(https_get(server.url("gone.invalid"), status, body), 0);
    EXPECT_EQ(https_get(server.url("localhost"), status, body), -1);

    const std::string junk[] = {"junk"};
    EXPECT_EQ(rori_tls_learn_ca(junk), -1);
}

TEST_F(CloudApi, DownloadsFilesInOrderWhateverHappens) {
    clock_set_rate(CLOCK_FAST);  // seconds lie between the attempts
    std::string file;
    for (int i = 0; i < 300'000; i++) file += static_cast<char>(i * 7 + i / 251);
    const struct {
        const char* what;
        CLOUD_FILE_S fault;
        int64_t total;
        int ret;
    } cases[] = {
        {"whole", {}, 300'000, 0},
        {"size unknown", {}, 0, 0},
        {"cut twice", {.cuts = 2}, 300'000, 0},
        {"cut twice, no ranges", {.cuts = 2, .ranges = false}, 300'000, 0},
        {"other size", {}, 299'999, -1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::string got;
        bool left_some = false;
        const auto take = [&](int64_t total, int64_t offset, std::string_view data,
                              size_t& remain) {
            EXPECT_EQ(total, 300'000);
            EXPECT_EQ(offset, static_cast<int64_t>(got.size()));
            EXPECT_LE(data.size(), 5000U);
            remain = left_some ? 0 : 1000;
            left_some = true;
            got += data.substr(0, data.size() - remain);
            return 0;
        };
        std::string digest;
        EXPECT_EQ(iot_httpc_download_file(cloud_.put_file("f", file, c.fault), 5000, take, c.total,
                                          "key", digest),
                  c.ret);
        if (c.ret != 0) continue;
        EXPECT_TRUE(got == file);
        EXPECT_EQ(digest, cloud_file_digest("key", cloud_sha256(file)));
    }
    const auto refuse = [](int64_t, int64_t, std::string_view, size_t&) { return -77; };
    std::string digest;
    EXPECT_EQ(iot_httpc_download_file(cloud_.put_file("f", file), 5000, refuse, 0, "key", digest),
              -77);
    EXPECT_EQ(iot_httpc_download_file(cloud_.url() + "/files/none", 0, refuse, 0, "key", digest),
              -1);
}

}  // namespace
