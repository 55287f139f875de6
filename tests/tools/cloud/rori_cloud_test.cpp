// The program as its user types it.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <functional>
#include <sstream>
#include <thread>

#include "tools/cloud/cloud_broker.h"
#include "tools/cloud/cloud_home.h"
#include "tools/cloud/small_gateway.h"

namespace fs = std::filesystem;

namespace {

bool soon(const std::function<bool()>& holds) {
    for (int i = 0; i < 500 && !holds(); i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return holds();
}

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
        std::string name = fs::temp_directory_path() / "rori_cloud_XXXXXX";
        ASSERT_TRUE(mkdtemp(name.data()));
        dir = name;
        const std::string data = dir + "/data";
        const char* argv[] = {RORI_CLOUD, "--dir", data.c_str(), "start", nullptr};
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, (dir + "/terminal1").c_str(),
                                         O_WRONLY | O_CREAT, 0600);
        ASSERT_EQ(
            posix_spawn(&pid, RORI_CLOUD, &actions, nullptr, const_cast<char**>(argv), environ), 0);
        posix_spawn_file_actions_destroy(&actions);
        ASSERT_TRUE(soon([&] { return type("list").code == 0; }));
    }
    void TearDown() override {
        end(SIGTERM);
        fs::remove_all(dir);
    }

    void end(int number) {
        if (pid <= 0) return;
        kill(pid, number);
        waitpid(pid, nullptr, 0);
        pid = 0;
    }

    TYPED_S type(const std::string& words) const {
        const std::string line =
            std::string(RORI_CLOUD) + " --dir " + dir + "/data " + words + " 2>&1";
        TYPED_S out;
        FILE* pipe = popen(line.c_str(), "r");
        if (!pipe) return out;
        for (int c = fgetc(pipe); c != EOF; c = fgetc(pipe)) out.text += static_cast<char>(c);
        out.code = WEXITSTATUS(pclose(pipe));
        out.text = without_times(out.text);
        return out;
    }

    std::string dir;
    pid_t pid = 0;
};

TEST_F(RoriCloud, BindsAGatewayAndSwitchesIt) {
    const std::string config = dir + "/config_nbx.json";
    const TYPED_S added = type("add " + config);
    EXPECT_EQ(added.code, 0) << added.text;
    const JSON_PTR json(cJSON_Parse(cloud_read_file(config).c_str()));
    const std::string uuid = json_string(json.get(), "uuid");
    EXPECT_EQ(added.text, uuid + " added, " + config + " made\n");
    EXPECT_EQ(type("list").text, uuid + "  not bound\n");
    EXPECT_EQ(type("set gw 1 true").code, 1);

    SmallGateway gw(
        json_text(cJSON_GetObjectItem(cJSON_GetObjectItem(json.get(), "rori"), "cloud")), uuid,
        json_string(json.get(), "authkey"));
    ASSERT_EQ(gw.fetch_urls(), 0);
    gw.start_unbound();
    const TYPED_S bound = type("bind");
    EXPECT_EQ(bound.text, gw.dev_id() + " joined the home\n");
    ASSERT_TRUE(soon([&] { return gw.is_online(); }));

    EXPECT_EQ(type("set gw 1 true").text,
              "TIME  command  gw 1 = true\n"
              "TIME  report   gw 1 = true\n");
    EXPECT_EQ(type("list").text, gw.dev_id() + "  gateway  1 = true\n");
    EXPECT_EQ(type(R"(send gw 13 '{}')").text, "TIME  command  gw 13 {}\n");

    // Adding the file again keeps who the gateway is.
    const std::string before = cloud_read_file(config);
    EXPECT_EQ(type("add " + config).text, uuid + " added, " + config + " completed\n");
    EXPECT_EQ(cloud_read_file(config), before);
    EXPECT_EQ(type("set gw 1 false").code, 0);

    // A broker without this gateway: the command goes out and nothing comes back.
    EXPECT_EQ(type("nonsense").code, 2);
    const std::string seen = cloud_read_file(dir + "/terminal1");
    EXPECT_NE(seen.find("  request  gw rori.device.active\n"), std::string::npos) << seen;
    EXPECT_EQ(seen.find(json_string(json.get(), "authkey")), std::string::npos);
}

TEST_F(RoriCloud, LeavesNoBrokerBehind) {
    CLOUD_HOME_S home;
    ASSERT_EQ(cloud_home_parse(cloud_read_file(dir + "/data/cloud.json"), home), 0);
    const auto port_is_free = [&] {
        return PortHold().take("127.0.0.1", home.mqtt_port) == home.mqtt_port;
    };
    EXPECT_FALSE(port_is_free());
    end(SIGKILL);
    EXPECT_TRUE(soon(port_is_free));
    EXPECT_NE(type("list").text.find("does not run"), std::string::npos);
}

}  // namespace
