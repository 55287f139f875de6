// A real broker for one test: own port, own folder, gone when the test ends.
#pragma once

#include <arpa/inet.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "tests/eventually.h"
#include "tests/temp_dir.h"

// Starts mosquitto as a child process with a configuration written for it and counts it as up once
// the port accepts a connection. The constructor moves on to the next port when something already
// answers or the start fails. Port and folder stay the same across stop() and start(), so a test
// can restart the broker under the same address. The destructor kills it.
class Broker final {
public:
    explicit Broker(const std::string& more_settings = "") : more_settings_(more_settings) {
        // One port for each process, below those that the kernel gives to outgoing
        // connections: nobody takes it while the broker is stopped.
        port_ = static_cast<uint16_t>(10'000 + getpid() % 10'000);
        for (int tries = 0; tries < 5 && (answers() || !start()); tries++) port_++;
    }
    ~Broker() { stop(); }
    Broker(const Broker&) = delete;
    Broker& operator=(const Broker&) = delete;

    std::string uri() const { return "tcp://127.0.0.1:" + port(); }
    std::string port() const { return std::to_string(port_); }
    std::string log() const { return file_text(dir_ / "log"); }

    bool start() {
        put_file(dir_ / "conf", "user root\nlistener " + port() +
                                    " 127.0.0.1\nallow_anonymous true\nlog_type subscribe\n"
                                    "log_type error\nlog_dest file " +
                                    (dir_ / "log") + "\n" + more_settings_);
        const std::string conf = dir_ / "conf";
        pid_ = fork();
        if (pid_ == 0) {
            // The broker dies with the test even when no destructor runs.
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            execlp("mosquitto", "mosquitto", "-c", conf.c_str(), nullptr);
            // Not in every user's PATH.
            execl("/usr/sbin/mosquitto", "mosquitto", "-c", conf.c_str(), nullptr);
            _exit(127);
        }
        // Ends early if the child exits, for instance because the port is taken. That waitpid has
        // then reaped it, so the next one gives -1 and not 0.
        const bool up = eventually([&] { return answers() || waitpid(pid_, nullptr, WNOHANG); });
        if (up && waitpid(pid_, nullptr, WNOHANG) == 0) return true;
        pid_ = 0;
        return false;
    }

    void stop() {
        // 0 stands for no child; kill() with 0 would hit the test's own process group.
        if (pid_ <= 0) return;
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
        pid_ = 0;
    }

private:
    bool answers() const {
        const int fd = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in at{};
        at.sin_family = AF_INET;
        at.sin_port = htons(port_);
        at.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const int ret = connect(fd, reinterpret_cast<const sockaddr*>(&at), sizeof(at));
        close(fd);
        return ret == 0;
    }

    const std::string more_settings_;
    TempDir dir_;
    uint16_t port_ = 0;
    pid_t pid_ = 0;
};
