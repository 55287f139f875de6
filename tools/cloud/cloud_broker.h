// The broker of the stand-in cloud: mosquitto as a child process.
//
// The child dies with this process, however that ends. When it ends by itself
// it is started again. Call from any thread.
#pragma once

#include <sys/types.h>

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

struct CLOUD_LOGIN_S {
    std::string user;
    std::string password;
};

// A TCP port that nobody else gets, while a child listens on it and while
// nobody does.
class PortHold final {
public:
    PortHold() = default;
    ~PortHold() { release(); }
    PortHold(const PortHold&) = delete;
    PortHold& operator=(const PortHold&) = delete;

    // Takes `wanted` when it is free, else any free port. Returns it; 0: none.
    uint16_t take(const std::string& address, uint16_t wanted);
    void release();

private:
    int claim_ = -1;
    int fd_ = -1;
};

class CloudBroker final {
public:
    CloudBroker() = default;
    ~CloudBroker() { stop(); }
    CloudBroker(const CloudBroker&) = delete;
    CloudBroker& operator=(const CloudBroker&) = delete;

    // `dir` holds "broker-key.pem", "broker-cert.pem" and the logins. Returns
    // when the port accepts connections.
    int start(const std::string& dir, const std::string& address, uint16_t port);
    void stop();

    int restart();             // drops every session; also after `halt`
    void halt();               // no broker until `restart`
    void freeze(bool frozen);  // it keeps its connections and moves nothing
    // Makes it read the logins again. Only once it has served a client: before
    // that, the signal would end it.
    void reload();

private:
    void guard();
    pid_t spawn() const;
    int count_reloads() const;
    int wait_ready() const;
    void signal(int number);

    std::string dir_;
    std::string address_;
    uint16_t port_ = 0;
    // One thread starts and awaits the child, because the kernel ties the life
    // of a child to the thread that started it.
    std::thread guard_;
    std::mutex mtx_;  // guards everything below
    std::condition_variable changed_;
    pid_t pid_ = 0;        // 0: none runs
    bool wanted_ = false;  // a broker shall run
    bool quit_ = false;
};

// Replaces the logins in `dir`, with hashed passwords.
int cloud_write_logins(const std::string& dir, const std::vector<CLOUD_LOGIN_S>& logins);
