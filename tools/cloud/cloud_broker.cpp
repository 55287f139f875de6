#include "tools/cloud/cloud_broker.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

namespace {

using namespace std::chrono_literals;

constexpr int READY_TRIES = 1000;
constexpr auto READY_PAUSE = 10ms;
constexpr int RELOAD_TRIES = 400;
constexpr int SIGNAL_TRIES = 10;  // between two signals
constexpr auto RELOAD_PAUSE = 5ms;
constexpr auto RESPAWN_PAUSE = 200ms;

// Below the ports that the kernel gives to outgoing connections.
constexpr int FIRST_PORT = 20000;
constexpr int LAST_PORT = 32000;
constexpr int PORT_TRIES = 200;

sockaddr_in socket_address(const std::string& address, uint16_t port) {
    sockaddr_in where = {};
    where.sin_family = AF_INET;
    where.sin_port = htons(port);
    inet_pton(AF_INET, address.c_str(), &where.sin_addr);
    return where;
}

// Fails while somebody listens there. Connections that linger from an earlier
// server are no hindrance.
int bind_port(const std::string& address, uint16_t port) {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in where = socket_address(address, port);
    const int yes = 1;
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    if (bind(fd, reinterpret_cast<const sockaddr*>(&where), sizeof where) == 0) return fd;
    close(fd);
    return -1;
}

// Two holders could share a port on which neither listens yet. A name that only
// one process can have, and that goes with it, keeps them apart.
int claim_port(uint16_t port) {
    const int fd = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_un name = {};
    name.sun_family = AF_UNIX;
    // The leading zero byte keeps the name out of the file system.
    const int size = snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "rori-port-%d", port);
    const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + size);
    if (bind(fd, reinterpret_cast<const sockaddr*>(&name), length) == 0) return fd;
    close(fd);
    return -1;
}

bool port_answers(const std::string& address, uint16_t port) {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (fd < 0) return false;
    const sockaddr_in where = socket_address(address, port);
    const bool ok = connect(fd, reinterpret_cast<const sockaddr*>(&where), sizeof where) == 0;
    close(fd);
    return ok;
}

// The patterns serve gateways (by their device id or uuid) and panels.
constexpr const char* ACL = R"(user cloud
topic readwrite #
topic read $SYS/#

pattern read smart/device/in/%u
pattern write smart/device/out/%u
pattern write log/+/%u
pattern read d/ai/%u
pattern read smart/mb/in/#
pattern write smart/mb/out/#
pattern read m/dg/#
)";

// "user root" keeps the rights of the caller: without it a broker started by
// root becomes somebody who cannot read these files. For others it says nothing.
void write_config(const std::string& dir, const std::string& address, uint16_t port) {
    std::ofstream(dir + "/broker.acl") << ACL;
    std::ofstream(dir + "/broker.conf") << "user root\n"
                                        << "listener " << port << ' ' << address << '\n'
                                        << "certfile " << dir << "/broker-cert.pem\n"
                                        << "keyfile " << dir << "/broker-key.pem\n"
                                        << "password_file " << dir << "/broker.logins\n"
                                        << "acl_file " << dir << "/broker.acl\n"
                                        << "allow_anonymous false\n"
                                        << "max_packet_size 1048576\n"
                                        << "persistence false\n"
                                        << "set_tcp_nodelay true\n"
                                        << "log_dest stderr\n"
                                        << "log_dest topic\n"
                                        << "log_type error\n"
                                        << "log_type warning\n"
                                        << "log_type notice\n"
                                        << "log_type information\n"  // tells of reloads
                                        << "log_type subscribe\n";
}

}  // namespace

uint16_t PortHold::take(const std::string& address, uint16_t wanted) {
    release();
    std::random_device random;
    std::uniform_int_distribution<int> any(FIRST_PORT, LAST_PORT);
    uint16_t port = wanted ? wanted : static_cast<uint16_t>(any(random));
    for (int i = 0; i < PORT_TRIES; i++) {
        if (i > 0) port = static_cast<uint16_t>(any(random));
        claim_ = claim_port(port);
        if (claim_ >= 0) fd_ = bind_port(address, port);
        if (fd_ >= 0) return port;
        release();
    }
    return 0;
}

void PortHold::release() {
    for (int* fd : {&claim_, &fd_}) {
        if (*fd >= 0) close(*fd);
        *fd = -1;
    }
}

int CloudBroker::start(const std::string& dir, const std::string& address, uint16_t port) {
    dir_ = dir;
    address_ = address;
    port_ = port;
    write_config(dir, address, port);
    std::ofstream(dir + "/broker.log");  // begins anew with each start of the cloud
    quit_ = false;
    guard_ = std::thread([this] { guard(); });
    return restart();
}

void CloudBroker::stop() {
    if (!guard_.joinable()) return;
    {
        const std::lock_guard lock(mtx_);
        quit_ = true;
        wanted_ = false;
        if (pid_) kill(pid_, SIGKILL);
    }
    changed_.notify_all();
    guard_.join();
}

int CloudBroker::restart() {
    {
        std::unique_lock lock(mtx_);
        const pid_t old = pid_;
        wanted_ = true;
        if (old) kill(old, SIGKILL);
        changed_.notify_all();
        if (!changed_.wait_for(lock, 10s, [&] { return pid_ && pid_ != old; })) return -1;
    }
    return wait_ready();
}

void CloudBroker::halt() {
    std::unique_lock lock(mtx_);
    wanted_ = false;
    if (pid_) kill(pid_, SIGKILL);
    changed_.wait_for(lock, 10s, [&] { return !pid_; });
}

void CloudBroker::freeze(bool frozen) {
    signal(frozen ? SIGSTOP : SIGCONT);
}

// It forgets a signal that comes while it still reads for the one before.
void CloudBroker::reload() {
    const int before = count_reloads();
    for (int i = 0; i < RELOAD_TRIES && count_reloads() == before; i++) {
        if (i % SIGNAL_TRIES == 0) signal(SIGHUP);
        std::this_thread::sleep_for(RELOAD_PAUSE);
    }
}

int CloudBroker::count_reloads() const {
    std::ifstream log(dir_ + "/broker.log");
    int count = 0;
    for (std::string line; std::getline(log, line);)
        if (line.ends_with("Reloading config.")) count++;
    return count;
}

void CloudBroker::signal(int number) {
    const std::lock_guard lock(mtx_);
    if (pid_) kill(pid_, number);
}

int CloudBroker::wait_ready() const {
    for (int i = 0; i < READY_TRIES; i++) {
        if (port_answers(address_, port_)) return 0;
        std::this_thread::sleep_for(READY_PAUSE);
    }
    return -1;
}

void CloudBroker::guard() {
    std::unique_lock lock(mtx_);
    for (;;) {
        changed_.wait(lock, [&] { return quit_ || wanted_; });
        if (quit_) return;

        lock.unlock();
        const pid_t pid = spawn();
        lock.lock();
        if (pid > 0) {
            pid_ = pid;
            if (!wanted_) kill(pid, SIGKILL);  // changed its mind meanwhile
            changed_.notify_all();

            // The id stays taken until it is forgotten here, so that no signal
            // can reach a foreign process.
            lock.unlock();
            siginfo_t end = {};
            while (waitid(P_PID, static_cast<id_t>(pid), &end, WEXITED | WNOWAIT) < 0 &&
                   errno == EINTR) {
            }
            lock.lock();
            waitpid(pid, nullptr, 0);
            pid_ = 0;
            changed_.notify_all();
            if (end.si_code == CLD_KILLED && end.si_status == SIGKILL) continue;
        }
        changed_.wait_for(lock, RESPAWN_PAUSE, [&] { return quit_; });
    }
}

pid_t CloudBroker::spawn() const {
    const std::string config = dir_ + "/broker.conf";
    const std::string log = dir_ + "/broker.log";
    const int out = open(log.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    char name[] = "mosquitto";
    char option[] = "-c";
    char* argv[] = {name, option, const_cast<char*>(config.c_str()), nullptr};
    const pid_t parent = getpid();
    sigset_t none;
    sigemptyset(&none);

    const pid_t pid = fork();
    if (pid == 0) {  // only calls that are safe after a fork among threads
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        setpgid(0, 0);  // a Ctrl-C is for the parent
        sigprocmask(SIG_SETMASK, &none, nullptr);
        if (getppid() != parent) _exit(1);
        dup2(out, STDOUT_FILENO);
        dup2(out, STDERR_FILENO);
        close_range(STDERR_FILENO + 1, ~0U, 0);
        execvp(name, argv);
        execv("/usr/sbin/mosquitto", argv);  // not in every user's PATH
        _exit(127);
    }
    if (out >= 0) close(out);
    return pid;
}

int cloud_write_logins(const std::string& dir, const std::vector<CLOUD_LOGIN_S>& logins) {
    const std::string path = dir + "/broker.logins";
    std::string fresh = path + ".new";
    {
        const int fd = open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
        if (fd < 0) return -1;
        std::string text;
        for (const auto& login : logins) text += login.user + ':' + login.password + '\n';
        const ssize_t written = write(fd, text.data(), text.size());
        close(fd);
        if (written != static_cast<ssize_t>(text.size())) return -1;
    }
    // Hashes the passwords in place, so that none is ever in an argument list.
    char name[] = "mosquitto_passwd";
    char option[] = "-U";
    char* argv[] = {name, option, fresh.data(), nullptr};
    pid_t pid = 0;
    if (posix_spawnp(&pid, name, nullptr, nullptr, argv, environ) != 0) return -1;
    int status = 0;
    waitpid(pid, &status, 0);
    if (status != 0 || rename(fresh.c_str(), path.c_str()) != 0) return -1;
    return 0;
}
