/*
 * Tests the small record logs kept in files and the upload of logs to the cloud. Records wait in
 * memory until a flush appends them to the file of their name, which keeps the newest ten lines.
 * When the cloud asks with "logQry", the gateway sends the application's log and then the records,
 * and reports each file it has stored.
 */
#include "svc_rori_cloud/cloud_log.h"

#include <algorithm>
#include <fstream>
#include <set>

#include "test_gateway.h"

namespace {

class CloudLog : public TestGateway {
protected:
    // Gives the contents of the stored files, not their names, so a test can look for a text
    // without knowing where the cloud put it.
    std::set<std::string> uploads() {
        std::set<std::string> files;
        for (const auto& file : std::filesystem::directory_iterator(dir_ / "cloud/files"))
            files.insert(file_text(file.path()));
        return files;
    }
};

TEST_F(CloudLog, KeepsTheNewestRecordsOverARestart) {
    const std::string dir = dir_ / "gw/";
    std::ofstream(dir + "log_seq_subdev") << "1 4 before\n";
    ASSERT_EQ(log_seq_init(dir), 0);

    EXPECT_EQ(log_seq_add_str("subdev", 36, LOG_SEQ_DECIMAL, "-6"), 0);
    EXPECT_EQ(file_text(dir + "log_seq_subdev"), "1 4 before\n");  // not flushed yet
    // A line break in the text becomes a space, since one line is one record. The flush also
    // writes the "-6" that was waiting.
    EXPECT_EQ(log_seq_add_str_flush("subdev", 0, LOG_SEQ_TEXT, "a\nb"), 0);
    EXPECT_EQ(file_text(dir + "log_seq_subdev"), "1 4 before\n36 1 -6\n0 4 a b\n");
    // Twelve records with the three before: the two oldest have to go, so the file now starts with
    // "a b".
    for (int i = 0; i < 9; i++) EXPECT_EQ(log_seq_add_num_flush("subdev", 2, LOG_SEQ_HEX, 0xab), 0);
    const std::string last = file_text(dir + "log_seq_subdev");
    EXPECT_EQ(std::ranges::count(last, '\n'), 10);
    EXPECT_TRUE(last.starts_with("0 4 a b\n2 2 ab\n"));

    // The name becomes part of a file name, so it must not lead to another directory. The last one
    // has 16 characters, which is too long.
    for (const char* name : {"", "../x", ".hidden", "a/b", "sixteen-letters-"})
        EXPECT_EQ(log_seq_add_str_flush(name, 1, LOG_SEQ_TEXT, "x"), OPRT_LOG_SEQ_NAME) << name;
}

TEST_F(CloudLog, SendsTheLogsWhenTheCloudAsks) {
    const std::string log = dir_ / "app.log";
    const std::string lines(100'000, 'l');
    std::ofstream(log) << lines;
    EXPECT_EQ(rori_file_storage_upd_start(log), OPRT_MQTT_OFFLINE);
    join();
    ASSERT_EQ(log_seq_init(dir_ / "gw/"), 0);
    ASSERT_EQ(log_seq_add_str("zigbee", 1, LOG_SEQ_TEXT, "x"), 0);
    EXPECT_EQ(cloud_operation_pull_log_enabled(), 0);
    ASSERT_EQ(cloud_operation_reg_app_log_path_cb([&] { return log; }), 0);
    EXPECT_EQ(cloud_operation_pull_log_enabled(), 1);
    ASSERT_EQ(cloud_operation_init(), 0);
    EXPECT_EQ(cloud_operation_init(), 0);

    ASSERT_EQ(cloud_.send("gw", 64, R"({"reqType":"logQry"})"), 0);
    for (const char* name : {"app.log", "log_seq.txt"}) {
        const JSON_PTR saved = cloud_.wait_request("rori.device.oss.filepath.save");
        EXPECT_STREQ(cJSON_GetStringValue(cJSON_GetObjectItem(saved.get(), "fileName")), name);
        EXPECT_TRUE(cJSON_GetObjectItem(saved.get(), "allocateId"));
    }
    EXPECT_TRUE(uploads().contains(lines));
    EXPECT_TRUE(uploads().contains("[zigbee]\n1 4 x\n"));

    // The last 4 MB begin in the middle of the long line of "l". That cut line is dropped, and
    // "the end" is what remains.
    std::ofstream(log) << lines << std::string(4 << 20, 'l') << "\nthe end\n";
    EXPECT_EQ(rori_file_storage_upd_start(log), 0);
    EXPECT_TRUE(uploads().contains("the end\n")) << "the first line of the last 4 MB is cut off";
    EXPECT_EQ(rori_file_storage_upd_start(dir_ / "none"), -1);
    EXPECT_EQ(rori_file_storage_upd_start(dir_.path()), -1) << "opens, but can't be read";
}

}  // namespace
