#include "svc_rori_cloud/tls_ca_store.h"

#include "svc_rori_cloud/https_client.h"
#include "test_gateway.h"
#include "tests/eventually.h"

namespace {

// A second server, whose certificate only the cloud can tell.
class TlsCaStore : public TestGateway {
protected:
    void SetUp() override {
        TestGateway::SetUp();
        ASSERT_EQ(rori_tls_init(tls_ca_expired), 0);
        ASSERT_EQ(other_.start(dir_ / "other"), 0);
        file_ = other_.put_file("f", "hello");
    }
    void TearDown() override {
        other_.stop();
        TestGateway::TearDown();
    }

    void publish_ca() {
        const std::string cas = dir_ / "cloud/ca/";
        const std::string port = other_.url().substr(other_.url().rfind(':') + 1);
        std::filesystem::create_directories(cas);
        std::filesystem::copy_file(dir_ / "other/api-cert.pem", cas + "localhost-" + port + ".pem",
                                   std::filesystem::copy_options::overwrite_existing);
    }

    int get() const {
        int status = 0;
        std::string body;
        const int ret = https_get(file_, status, body);
        EXPECT_EQ(body, ret == 0 ? "hello" : "");
        return ret;
    }

    StandInCloud other_;
    std::string file_;
};

TEST_F(TlsCaStore, FetchesTheCaOfAnotherHostAndItsSuccessor) {
    EXPECT_EQ(get(), -1);  // the cloud doesn't know it either
    publish_ca();
    EXPECT_EQ(get(), 0);

    ASSERT_EQ(other_.api_certificate(), 0);
    publish_ca();
    EXPECT_EQ(get(), -1);  // with the old CA; the new one is fetched then
    EXPECT_EQ(get(), 0);

    cloud_.stop();  // what is known needs no cloud
    EXPECT_EQ(get(), 0);
}

TEST_F(TlsCaStore, TellsTheCloudsOwnServersFromOthers) {
    ASSERT_EQ(http_iot_dns_get_cloud_url(), 0);
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> ctx(SSL_CTX_new(TLS_client_method()),
                                                                SSL_CTX_free);
    const std::string own = cloud_.url();
    const struct {
        std::string url;
        int ret;
    } cases[] = {
        {own, 0},
        {own + "/files/f", 0},
        {own.substr(own.find("localhost")), 0},
        {own.substr(0, own.size() - 1), -6},  // a part of its name is another server
        {"localhos", -6},
        {"", -2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.url);
        EXPECT_EQ(rori_iot_load_ca_for_url(ctx.get(), c.url), c.ret);
    }
    EXPECT_EQ(rori_iot_load_ca_for_url(nullptr, own), -2);
}

TEST_F(TlsCaStore, RenewsTheCloudsOwnCertificate) {
    ASSERT_EQ(http_iot_dns_get_cloud_url(), 0);
    ASSERT_EQ(cloud_.broker_certificate(), 0);
    const auto size = [] { return std::filesystem::file_size(rori_tls_ca_file()); };
    const auto before = size();
    tls_ca_expired(0, cloud_.url());
    EXPECT_TRUE(eventually([&] { return size() > before; }));
}

TEST_F(TlsCaStore, WritesOnlyWhatHasChanged) {
    const std::string before = dir_ / "before";
    std::filesystem::create_hard_link(rori_tls_ca_file(), before);
    ASSERT_EQ(rori_tls_load_ca_from_db(), 0);  // each start does it
    EXPECT_TRUE(std::filesystem::equivalent(rori_tls_ca_file(), before));
}

}  // namespace
