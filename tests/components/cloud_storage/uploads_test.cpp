// Signatures, ciphers, uploads and their reports, with answers that the test writes.
#include <gmock/gmock.h>

#include <utility>

#include "cloud_storage/ipc_log.h"
#include "cloud_storage/picture_cipher.h"
#include "cloud_storage/upload_notification.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_report.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/https_client.h"
#include "svc_rori_cloud/mqc_app.h"
#include "temp_dir.h"
#include "test_clock.h"

namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;
using TEXTS = std::vector<std::string>;

constexpr TIME_S NOW = 1700000000;
constexpr char KEY[] = "0123456789abcdef";
constexpr char NEW_KEY[] = "fedcba9876543210";  // and IV: what stands for chance here
const STORAGE_CONFIG_S STORAGE = {"s3", "store.example", "here", "home", "p",
                                  "id", "secret",        "a+b",  KEY,    604800};

struct PUT_S {
    std::string url, header, data;
};

std::string answer =
    R"({"provider":"s3","endpoint":"e","bucket":"home","path":"p","secret":"hidden1",)"
    R"("token":"hidden2","encryptKey":"0123456789abcdef","keepSeconds":100})";
int put_status = 200;
TEXTS requests, reports;
std::vector<PUT_S> puts_made;

TEXTS take(TEXTS& noted) {
    return std::exchange(noted, {});
}

std::string opened(const std::string& data, std::string_view key) {
    std::string plain;
    return picture_decrypt(data, key, plain) == 0 ? plain : "closed";
}

class Uploads : public testing::Test {
protected:
    void SetUp() override {
        clock_stop();
        uni_time_set(NOW, true);
        ASSERT_EQ(upload_notification_init(), 0);
    }

    int upload(UPLOAD_CFG_TYPE_E type = UPLOAD_CFG_MOTION, const char* suffix = "jpg") {
        return rori_notification_content_upload_from_buffer(type, 0, suffix, "hello", true, msg_);
    }

    NOTIFICATION_MSG_S msg_;
};

TEST(StorageUrl, IsSignedForEachProvider) {
    const std::string address = "https://store.example/home/p/0.jpg?";
    const std::string query =
        "X-Amz-Algorithm=AWS4-HMAC-SHA256&X-Amz-Credential=id%2F20231114%2Fhere%2Fs3%2Faws4_"
        "request&"
        "X-Amz-Date=20231114T221320Z&X-Amz-Expires=60&X-Amz-Security-Token=a%2Bb&X-Amz-"
        "SignedHeaders=host";
    EXPECT_EQ(
        cloud_storage_url(STORAGE, "PUT", "p/0.jpg", NOW),
        address + query +
            "&X-Amz-Signature=bf60bde64a29eb0740a27b12d4b56647ff00a3e63066e091c6ab6d489d38c678");
    EXPECT_EQ(cloud_storage_url(STORAGE, "GET", "p/0.jpg", NOW),
              address + query +
                  "&bucket=home&v=1.0&X-Amz-Signature="
                  "c9ab52832ef951f9f3836517c554c0612b8b8261ac6b4e144f664b1348078e1a");
    EXPECT_THAT(cloud_storage_url(STORAGE, "GET", "p/a b?ü", NOW),
                HasSubstr("/p/a%20b%3F%C3%BC?X-Amz-"));

    STORAGE_CONFIG_S other = STORAGE;
    other.provider = "oss";
    EXPECT_EQ(cloud_storage_url(other, "GET", "p/0.jpg", NOW),
              address +
                  "Expires=1700000060&OSSAccessKeyId=id&Signature=cKEGEbxcjeuPw9we6PwRI%2FgnC14%3D&"
                  "v=1.0&bucket=home&security-token=a%2Bb");
    other.provider = "azure";
    other.token = "sig=a%2B";
    EXPECT_EQ(cloud_storage_url(other, "GET", "p/0.jpg", NOW),
              address + "sig=a%2B&v=1.0&bucket=home&typath=p/0.jpg");

    std::string object;
    EXPECT_EQ(cloud_storage_put(other, "0.jpg", "image/jpg", "x", object), -4);
    for (const char* name : {"", "..", "../x", "a\nb"})
        EXPECT_EQ(cloud_storage_put(STORAGE, name, "image/jpg", "x", object), -2) << name;
    EXPECT_EQ(cloud_storage_put(STORAGE, "0.jpg", "image/jpg\r\nHost: x", "x", object), -2);
    EXPECT_THAT(puts_made, IsEmpty());
}

TEST(PictureCipher, WritesItsFormatAndOpensNothingElse) {
    std::string file;
    ASSERT_EQ(picture_encrypt("hello", {}, file), 0);  // with the cloud's key
    EXPECT_EQ(uni_hex_to_ascs(bytes_of(file)), "01000000" + uni_hex_to_ascs(bytes_of(NEW_KEY)) +
                                                   "05000000" + std::string(80, '0') +
                                                   "7BEDCEB0655F38941069789F36462091");
    EXPECT_EQ(opened(file, KEY), "hello");
    EXPECT_EQ(opened(file, NEW_KEY), "closed");
    for (size_t size = 0; size < file.size(); ++size)
        EXPECT_EQ(opened(file.substr(0, size), KEY), "closed");
    EXPECT_EQ(opened(file + 'x', KEY), "closed");
    file[4 + 9] ^= 1;  // by way of the IV, a byte within the padding
    EXPECT_EQ(opened(file, KEY), "closed");

    EXPECT_EQ(picture_encrypt(std::string(307119, 'p'), KEY, file), 0);
    EXPECT_EQ(file.size(), encrypted_size(307119));
    EXPECT_EQ(picture_encrypt(std::string(307120, 'p'), KEY, file), -2);

    std::string key;
    EXPECT_EQ(picture_key_get("node", key), -1);
    for (const char* bad : {"{}", R"({"encryptKey":"0123456789abcdefg"})"}) {
        answer = bad;
        EXPECT_EQ(picture_key_fetch("node", key), -9);
    }
}

TEST_F(Uploads, AskForEachStorageOnceInTenMinutes) {
    for (int round = 0; round < 2; ++round)
        for (int type = 0; type < 4; ++type) EXPECT_EQ(upload(UPLOAD_CFG_TYPE_E(type)), 0);
    const std::string motion = R"(storage.config.get 3.0 {"type":"Motion"})";
    const std::string sized = R"(storage.config.get 4.0 {"type":"Common","size":"80"})";
    EXPECT_THAT(take(requests),
                ElementsAre(motion, R"(storage.config.get 3.0 {"type":"MediaStor"})",
                            R"(storage.config.get 2.0 {"type":"Common"})", sized, sized));
    for (const auto& [ms, asked] : {std::pair(599'999, 0u), {1, 1u}}) {
        clock_pass(ms);
        EXPECT_EQ(upload(), 0);
        EXPECT_EQ(take(requests).size(), asked);
    }
    notification_check_start();
    answer = R"({"provider":"s3","endpoint":7,"bucket":"home"})";
    EXPECT_EQ(upload(), -1100);
    EXPECT_EQ(msg_.files.size(), 10u);
}

TEST_F(Uploads, EncryptPicturesWithTheKeyOfTheirDevice) {
    std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 4096,
                                   [&](std::string_view text) { log += text; });
    const std::string of_panel = answer;
    answer = R"({"provider":"s3","endpoint":"e","bucket":"cam","encryptKey":"of the camera"})";
    RORI_NOTIFY_CONTENT_S content = {
        .cfg_type = UPLOAD_CFG_MEDIA, .node_id = "a\"1", .suffix = "png", .data = "one"};
    ASSERT_EQ(rori_notify_content_upload(content, msg_), 0);
    EXPECT_THAT(
        take(requests),
        ElementsAre(R"(ipc.ty.sub.storage.secret.get 1.0 {"nodeId":"a\"1"})",
                    R"(ty.sub.stor.config.get 2.0 {"nodeIds":["a\"1"],"type":"MediaStor"})"));
    answer = of_panel;
    ASSERT_EQ(rori_notification_content_upload_from_buffer_unify(UPLOAD_CFG_MEDIA, 1, "jpg", "two",
                                                                 "k", msg_),
              0);
    ASSERT_EQ(rori_notification_content_upload_from_buffer_unify(UPLOAD_CFG_MEDIA, 2, "media",
                                                                 "clip", "k", msg_),
              0);
    ASSERT_EQ(rori_notification_content_upload_from_buffer_generic(3, "jpg", "four", msg_), 0);

    const struct {
        const char *url, *type, *key, *data;
    } expected[] = {{"https://e/cam/fedcba98-0.png?", "image/png", "of the camera", "one"},
                    {"https://e/home/p/fedcba98-1.jpg?", "image/jpg", KEY, "two"},
                    {"https://e/home/p/fedcba98-2.media?", "media/av", "k", "clip"},
                    {"https://e/home/p/fedcba98-3.jpg?", "image/jpg", NEW_KEY, "four"}};
    ASSERT_EQ(puts_made.size(), 4u);
    for (size_t i = 0; i < 4; ++i) {
        const PUT_S& put = puts_made[i];
        EXPECT_THAT(put.url, StartsWith(expected[i].url));
        EXPECT_EQ(put.header, std::string("Content-Type: ") + expected[i].type);
        EXPECT_EQ(msg_.files[i].key, expected[i].key);
        EXPECT_EQ(i == 2 ? put.data : opened(put.data, expected[i].key), expected[i].data);
    }

    put_status = 403;
    EXPECT_EQ(upload(), -1102);
    content.index = 1;
    EXPECT_EQ(rori_notify_content_upload(content, msg_), -2);
    EXPECT_EQ(msg_.files.size(), 4u);
    EXPECT_THAT(log, HasSubstr("put failed"));
    for (const char* secret : {"hidden1", "hidden2", KEY, "of the camera", "X-Amz"})
        EXPECT_THAT(log, Not(HasSubstr(secret)));
}

TEST_F(Uploads, AreReportedInEachForm) {
    const NOTIFICATION_DP_S to = {.dp = 185};
    NOTIFICATION_INFO_S info = {"bell\"", "image", "resources", true, 7, R"("x":1)"};
    EXPECT_EQ(notification_message_upload(to, msg_), 0);
    EXPECT_EQ(__notification_snapshot_message_upload(to, msg_), -1);
    EXPECT_THAT(take(reports), ElementsAre(R"({"v":"3.0","bucket":"","files":[]})"));

    ASSERT_EQ(upload() + upload(UPLOAD_CFG_MOTION, "media"), 0);
    notification_message_upload(to, msg_);
    notification_message_upload_with_cmd(to, msg_, info);
    notification_message_upload_v4(to, msg_, info);
    rori_notify_message_upload(to, msg_, info);
    __notification_snapshot_message_upload(to, msg_);
    const std::string what = R"("x":1,"cmd":"bell\"","type":"image","with":"resources",)";
    const std::string when = R"("alarm":true,"time":7,)";
    const std::string files =
        R"("files":[["p/fedcba98-0.jpg","fedcba9876543210"],["p/fedcba98-0.media",""]]})";
    EXPECT_THAT(
        take(reports),
        ElementsAre(R"({"v":"3.0","bucket":"home",)" + files,
                    R"({"v":"3.0","bucket":"home",)" + what + files,
                    R"({"v":"4.0","bucket":"home",)" + what + when + files,
                    R"({"v":"5.0",)" + what + when +
                        R"("files":[["home","p/fedcba98-0.jpg","fedcba9876543210","1700000100"],)"
                        R"(["home","p/fedcba98-0.media","","1700000100"]]})",
                    StartsWith("https://e/home/p/fedcba98-0.jpg?X-Amz-")));

    info.type = "text";
    notification_message_upload_v4(to, msg_, info);
    info.extra = "\"x\":";
    EXPECT_EQ(notification_message_upload_v4(to, msg_, info), -2);
    EXPECT_THAT(take(reports), ElementsAre(EndsWith(R"("alarm":true,"time":7})")));
}

TEST_F(Uploads, GatherFragmentsAndReadFiles) {
    const auto fragment = [&](const char* data, size_t total) {
        return __notification_content_upload_from_buffer_subpack(UPLOAD_CFG_MEDIA, "media/av", "c",
                                                                 data, total, msg_);
    };
    EXPECT_EQ(fragment("lost", 5), 0);
    notification_subpack_reset(UPLOAD_CFG_MEDIA);
    EXPECT_EQ(fragment("x", UPLOAD_SIZE_MAX + 1), -2);
    EXPECT_EQ(fragment("abc", 5) + fragment("defg", 9) + fragment("hi", 2), 0);

    const TempDir dir;
    put_file(dir / "f", "local");
    EXPECT_EQ(
        rori_notification_content_upload_from_file(UPLOAD_CFG_COMMON, dir / "f", "a/b", "f", msg_),
        0);
    EXPECT_EQ(
        rori_notification_content_upload_from_file(UPLOAD_CFG_COMMON, dir / "no", "a/b", "f", msg_),
        -1);
    EXPECT_EQ(rori_notification_content_upload_from_custom_ctx(STORAGE, "a/b", "g", "own", msg_),
              0);
    TEXTS data;
    for (const PUT_S& put : puts_made) data.push_back(put.data);
    EXPECT_THAT(data, ElementsAre("abcde", "hi", "local", "own"));
    EXPECT_THAT(puts_made.back().url, StartsWith("https://store.example/"));
}

TEST_F(Uploads, TellOfMapsAndLogLines) {
    EXPECT_EQ(map_upload_from_buffer({4, "m.png", 1, true, true, "{\"a\"}"}, "map"), 0);
    EXPECT_THAT(take(reports),
                ElementsAre(R"(601 {"mapType":1,"mapPath":"p/fedcba98-m.png","mapId":4})"));
    EXPECT_EQ(take(requests).back(),
              R"(common.file.upload.complete 1.0 {"time":1700000000,"fileType":"pic",)"
              R"("extend":"{\"a\"}","bucket":"home","file":"p/fedcba98-m.png"})");
    EXPECT_EQ(map_content_upload_encrypted(UPLOAD_CFG_COMMON, "m.png", "map", msg_), 0);
    EXPECT_EQ(opened(puts_made.back().data, KEY), "map");
    EXPECT_EQ(puts_made.back().data[20], 16);

    EXPECT_EQ(ipc_log_report("a.c", 1, IPC_LOG_P2P, "early"), -2);
    ipc_log_report_init();
    uni_set_time_zone_seconds(0);
    EXPECT_EQ(ipc_log_report("src/a.c", 9, IPC_LOG_IPC, "%d", 5), 0);
    EXPECT_EQ(ipc_log_report("a.c", 9, IPC_LOG_PLAIN, "%5110s", ""), -1);
    EXPECT_THAT(
        take(requests),
        ElementsAre(
            R"(log.report 1.0 {"type":"ipc_log","data":"[11-14 22:13:20 RORI][a.c:9] 5"})"));
}

}  // namespace

std::string uni_random_string(size_t length) {
    return std::string(NEW_KEY).substr(0, length);
}

int iot_httpc_common_post_simple(std::string_view api, std::string_view version,
                                 std::string_view json, std::string_view, JSON_PTR* result) {
    api.remove_prefix(std::string_view("rori.device.").size());
    requests.push_back(std::string(api) + ' ' + std::string(version) + ' ' + std::string(json));
    if (result) result->reset(cJSON_Parse(answer.c_str()));
    return 0;
}

int http_inf_put_file(std::string_view url, const std::vector<std::string>& headers,
                      std::string_view data, int& status) {
    puts_made.push_back({std::string(url), headers.at(0), std::string(data)});
    status = put_status;
    return 0;
}

int dev_report_dp_raw_sync(std::string_view, uint8_t, std::span<const uint8_t> data, uint32_t,
                           bool) {
    reports.emplace_back(text_of(data));
    return 0;
}

int mqc_send_custom_mqtt_msg(uint32_t protocol, std::string_view json) {
    reports.push_back(std::to_string(protocol) + ' ' + std::string(json));
    return 0;
}
