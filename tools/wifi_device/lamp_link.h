// One TCP connection as a Wi-Fi lamp sees it: it opens requests, negotiates the
// session key and wraps answers, in the forms of the lamp's protocol version. What
// the frames ask for is the lamp's matter, and so is the lock.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "lan/lan_frame.h"

// A request as the lamp has read it.
struct LAMP_FRAME_S {
    uint32_t sequence = 0;
    uint32_t type = 0;
    std::string text;  // plain, and without a command's header
};

// An answer as it travels, its text encrypted as the form wants it. Empty for an unfit key.
std::string lamp_wrap(LAN_FORM_E form, std::string_view key, LAN_FRAME_S frame);

class LampLink final {
public:
    LampLink(int fd, std::string version, std::string local_key);  // takes over the socket
    ~LampLink();
    LampLink(const LampLink&) = delete;
    LampLink& operator=(const LampLink&) = delete;

    int fd() const { return fd_; }
    bool is_open() const { return is_open_; }
    bool is_usable() const { return is_open_ && (version_ == "3.3" || has_session_); }
    // It has ended at a frame that did not open, or whose number did not rise.
    bool is_faulty() const { return is_faulty_; }
    void hang_up();

    void read();                         // once; ends the connection when the peer has
    std::optional<LAMP_FRAME_S> next();  // of what was read

    void on_key_start(const LAMP_FRAME_S& request, bool lies);
    void on_key_finish(const LAMP_FRAME_S& request);

    std::string answer_bytes(uint32_t sequence, uint32_t type, uint32_t code,
                             std::string_view text) const;
    std::string report_bytes(uint32_t serial, std::string_view json) const;
    void write(std::string_view bytes);

private:
    bool open_request(const std::string& bytes, LAMP_FRAME_S& out) const;
    void fail();

    const int fd_;
    const std::string version_;
    std::string key_;  // the local key, then that of the session
    LanFrameCutter cutter_;
    std::string rand_a_, rand_b_;
    uint32_t last_sequence_ = 0;
    bool has_session_ = false;
    bool is_open_ = true;
    bool is_faulty_ = false;
};
