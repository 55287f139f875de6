// The program as its user types it.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <sstream>
#include <vector>

#include "tests/eventually.h"
#include "tests/temp_dir.h"
#include "tools/cloud/cloud_broker.h"
#include "tools/cloud/cloud_home.h"

namespace {

// "12:00:01.204  command" -> "TIME  command"
std::string without_times(const std::string& text) {
    constexpr size_t TIME_SIZE = 12;
    std::string out;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        const bool timed = line.size() > TIME_SIZE && line[2] == ':' && line[8] == '.';
        out += (timed ? "TIME" + line.substr(TIME_SIZE) : line) + '\n';
    }
    return out;
}

struct TYPED_S {
    int code = -1;
    std::string text;  // times replaced by TIME
};

class RoriCloud : public testing::Test {
protected:
    void SetUp() override {
        cloud = run({RORI_CLOUD, "--dir", dir / "data", "start"}, dir / "terminal1");
        ASSERT_TRUE(eventually([&] { return type("list").code == 0; }));
    }
    void TearDown() override {
        end(gateway, SIGKILL);
        end(cloud, SIGTERM);
    }

    static pid_t run(std::vector<std::string> words, const std::string& output) {
        std::vector<char*> argv;
        for (std::string& word : words) argv.push_back(word.data());
        argv.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, output.c_str(),
                                         O_WRONLY | O_CREAT, 0600);
        pid_t pid = 0;
        EXPECT_EQ(posix_spawn(&pid, argv[0], &actions, nullptr, argv.data(), environ), 0);
        posix_spawn_file_actions_destroy(&actions);
        return pid;
    }

    static void end(pid_t& pid, int number) {
        if (pid <= 0) return;
        kill(pid, number);
        waitpid(pid, nullptr, 0);
        pid = 0;
    }

    TYPED_S type(const std::string& words) const {
        const std::string line =
            std::string(RORI_CLOUD) + " --dir " + dir / "data" + " " + words + " 2>&1";
        TYPED_S out;
        FILE* pipe = popen(line.c_str(), "r");
        if (!pipe) return out;
        for (int c = fgetc(pipe); c != EOF; c = fgetc(pipe)) out.text += static_cast<char>(c);
        out.code = WEXITSTATUS(pclose(pipe));
        out.text = without_times(out.text);
        return out;
    }

    const TempDir dir;
    pid_t cloud = 0;
    pid_t gateway = 0;
};

TEST_F(RoriCloud, BindsAGatewayAndSwitchesIt) {
    const std::string file = dir / "config_nbx.json";
    std::ofstream(file) << R"({"storage_path":")" << dir.path() << R"("})";
    const TYPED_S added = type("add " + file);
    EXPECT_EQ(added.code, 0);
    const JSON_PTR config(cJSON_Parse(cloud_read_file(file).c_str()));
    const std::string uuid = json_string(config.get(), "uuid");
    EXPECT_EQ(added.text, uuid + " added, " + file + " completed\n");
    EXPECT_EQ(json_string(config.get(), "storage_path"), dir.path());
    EXPECT_EQ(type("list").text, uuid + "  not bound\n");
    EXPECT_EQ(type("set gw 1 true").code, 2);

    gateway = run({CORE_GATEWAY, file}, dir / "gateway");
    const std::string joined = type("bind").text;
    const std::string id = joined.substr(0, joined.find(' '));
    EXPECT_EQ(joined, id + " joined the home\n");

    EXPECT_EQ(type("set gw 1 true").text,
              "TIME  command  gw 1 = true\n"
              "TIME  report   gw 1 = true\n");
    EXPECT_TRUE(type("list").text.starts_with(id + "  gateway\n    1 = true "));
    // The second report of a second is saved too, though no third follows.
    EXPECT_EQ(type("set gw 2 5").code + type("set gw 2 6").code, 0);
    EXPECT_TRUE(eventually(
        [&] { return file_text(dir / "data/cloud.json").find(R"("2":6)") != std::string::npos; }));
    EXPECT_EQ(type("send gw 13 '{}'").text, "TIME  command  gw 13 {}\n");

    // Adding the file again keeps who the gateway is.
    const std::string before = cloud_read_file(file);
    EXPECT_EQ(type("add " + file).code, 0);
    EXPECT_EQ(cloud_read_file(file), before);

    end(gateway, SIGKILL);
    EXPECT_EQ(type("set gw 1 false").text, "TIME  command  gw 1 = false\nno report\n");
    EXPECT_EQ(type("nonsense").code, 2);

    const std::string seen = cloud_read_file(dir / "terminal1");
    EXPECT_NE(seen.find("  request  gw rori.device.active\n"), std::string::npos) << seen;
    EXPECT_EQ(seen.find(json_string(config.get(), "authkey")), std::string::npos);
}

TEST_F(RoriCloud, LeavesNoBrokerBehind) {
    CLOUD_HOME_S home;
    ASSERT_EQ(cloud_home_parse(cloud_read_file(dir / "data/cloud.json"), home), 0);
    const auto port_is_free = [&] {
        return PortHold().take("127.0.0.1", home.mqtt_port) == home.mqtt_port;
    };
    EXPECT_FALSE(port_is_free());
    end(cloud, SIGKILL);
    EXPECT_TRUE(eventually(port_is_free));
    EXPECT_NE(type("list").text.find("does not run"), std::string::npos);
}

}  // namespace
