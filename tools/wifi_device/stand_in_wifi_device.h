// The stand-in Wi-Fi lamp: what a wall panel finds, connects to and switches on the
// LAN, in protocol "3.3", "3.4" or "3.5". It never meets the cloud.
//
// It broadcasts every 5 s of the product's clock, and takes any number of connections
// on port 6668 of its address. Like a gateway it hangs up at a frame that does not
// open or whose sequence number does not rise. Call from any thread; the waits count
// real time.
//
//     StandInWifiDevice lamp;
//     ASSERT_EQ(lamp.start({.ip = address, .id = id, .key = cloud.local_key(id)}), 0);
//     ASSERT_TRUE(lamp.wait_connected());
//     lamp.press(1, "true");
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "lan/lan_wake.h"
#include "tools/wifi_device/lamp_link.h"

constexpr int LAMP_WAIT_MS = 60'000;

struct WIFI_DEVICE_S {
    std::string netns;  // the path of its network namespace; empty: the caller's
    std::string ip;     // which that has already
    std::string id;
    std::string key;
    std::string version = "3.5";
    std::string dps = R"({"1":false,"2":100})";  // a switch and a brightness
    std::string lan_key = "rori-lan-default";    // the text that the broadcasts' key is made of
    // Each event, one line; called with the lamp's lock held.
    std::function<void(std::string_view line)> tell;
};

class StandInWifiDevice final {
public:
    StandInWifiDevice() = default;
    ~StandInWifiDevice();
    StandInWifiDevice(const StandInWifiDevice&) = delete;
    StandInWifiDevice& operator=(const StandInWifiDevice&) = delete;

    int start(WIFI_DEVICE_S device);  // once; -2: an unfit member; -1: it can't listen there
    WIFI_DEVICE_S device() const;     // as it is now
    std::string broadcast() const;    // the datagram

    // --- what happens to it

    // By hand, so it reports. The value is JSON text. -2: it is none, or there is no such DP.
    int press(int dp, std::string_view value);
    // Off, it falls silent without a word; its connections end when it comes back.
    int power(bool on);
    int move(const std::string& ip);         // its connections end
    int update(const std::string& version);  // the same with other firmware; -2: an unknown version
    // With `announces` it says "local_key_update" first. Sessions keep their key.
    void set_key(const std::string& key, bool announces = true);

    // --- what it has seen

    std::string value(int dp) const;  // JSON text
    int connections() const;          // that are open and usable
    int accepted() const;             // ever
    int faults() const;               // frames at which it has hung up
    bool wait_connected(int timeout_ms = LAMP_WAIT_MS);
    // The oldest request of that type that was not taken yet.
    std::optional<LAMP_FRAME_S> wait_frame(uint32_t type, int timeout_ms = LAMP_WAIT_MS);

    // --- to misbehave

    int refuse(bool on = true);  // nobody listens
    void mute(bool on = true);   // it reads, and answers nothing
    void stop_reading(bool on = true);
    void wrong_answer(bool on = true);  // its proof of the key
    void hang_up();
    void send_raw(std::string_view bytes);  // to all connections
    // A report with any text, as its first usable connection would get it; for send_raw.
    std::string report_bytes(std::string_view json);

private:
    struct SOCKET_S;
    using LINKS = std::vector<std::shared_ptr<LampLink>>;

    // With the mutex held, but for `run` and `set_flag`.
    void run();
    int open_sockets();
    std::string datagram() const;
    std::string dps_text() const;
    int count_usable() const;
    void take_connection();
    void serve(LampLink& link);
    void on_request(LampLink& link, const LAMP_FRAME_S& request);
    void on_command(const LAMP_FRAME_S& request);
    void report(const std::string& dps);
    void hang_up_all();
    void tell(const std::string& line) const;
    void set_flag(bool& flag, bool on);

    const LanWake wake_;
    std::thread thread_;

    mutable std::mutex mtx_;  // guards everything below
    std::condition_variable changed_;
    WIFI_DEVICE_S device_;
    std::map<std::string, std::string> values_;
    std::shared_ptr<SOCKET_S> listener_, broadcaster_;
    LINKS links_;
    std::deque<LAMP_FRAME_S> frames_;  // the oldest of very many are lost
    int64_t broadcast_ms_ = 0;         // when the next one is due
    uint32_t serial_ = 0;
    int accepted_ = 0;
    int faults_ = 0;
    bool has_power_ = true;
    bool refuses_ = false;
    bool is_mute_ = false;
    bool is_deaf_ = false;
    bool lies_ = false;
    bool stops_ = false;
};
