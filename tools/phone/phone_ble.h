// The phone's side of the Bluetooth service, against a simulated host. The messages of
// its socket begin with a letter:
//
//   A  the advertising data behind its length, and the scan response     C  connect
//   N  a notification                                                    W  a write
//
// Use one from one thread at a time; its waits count real time. Bytes travel as texts.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>

struct PHONE_ADVERTISEMENT_S {
    std::string data;
    std::string scan_response;

    bool is_bound() const { return scan_response.size() > 8 && (scan_response[8] & 0x80); }
};

class PhoneBle final {
public:
    ~PhoneBle() { hang_up(); }

    // Ends the connection before. None: the gateway does not advertise at this moment.
    std::optional<PHONE_ADVERTISEMENT_S> ble_scan();
    // Waits until it does. A `key` of 32 characters is the auth key, else the local key.
    bool ble_connect(std::string_view key);
    // Connects, fetches the device information and pairs: the status, or -1.
    int ble_pair(std::string_view uuid, std::string_view key);

    std::optional<std::string> ble_request(uint16_t command, std::string_view data = {});
    bool ble_send(uint16_t command, std::string_view data = {});  // waits for no answer
    // The data of the oldest such frame that was not taken yet. Frames whose key it lacks
    // are skipped. None: the connection or the time is over.
    std::optional<std::string> ble_wait(uint16_t command);
    bool wait_closed();
    void hang_up();

    uint32_t next_number = 1;  // to misbehave

private:
    struct FRAME_S {
        uint16_t command;
        std::string data;
    };

    std::optional<std::string> receive() const;
    bool take_packet();  // false: the connection or the time is over
    void open(std::string_view frame);
    std::string key_of(int mode) const;  // empty: it lacks that

    int fd_ = -1;
    std::string key_;
    std::string own_iv_;  // of its last frame in mode 1
    std::string pair_rand_;
    std::string incoming_;
    size_t incoming_total_ = 0;
    std::deque<FRAME_S> frames_;
};
