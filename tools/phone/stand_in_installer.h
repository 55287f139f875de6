// The stand-in installer's tool: it speaks to a gateway in the installer's mode, and knows
// the built-in keys as such a tool would.
//
// Use one from one thread at a time. A device is named by its "cid"; an empty one is the
// gateway. Replies carry the number of their request, reports carry 0. What was waited
// for once is not returned again.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engineering/agent/frame_types.h"
#include "tools/phone/stand_in_phone.h"

constexpr char INSTALLER_KEY[] = "rori-install-key";  // its MD5 holds until the bind
constexpr char INSTALLER_LOCAL_KEY[] = "e83b6c05f9d1a247";

// Kinds of firmware.
constexpr int INSTALLER_FW_GATEWAY = 0, INSTALLER_FW_DEVICE = 10, INSTALLER_FW_MCU = 19;

class StandInInstaller final {
public:
    explicit StandInInstaller(std::string netns = {}) : netns_(std::move(netns)) {}

    // The next broadcast of a gateway in that mode. Its "ip" is where it came from.
    JSON_PTR find(int timeout_ms = PHONE_WAIT_MS) const;

    // Ends the connection before, and finds out which key holds. -1: nobody listens,
    // -2: it doesn't answer to either.
    int connect(const std::string& ip, int timeout_ms = PHONE_WAIT_MS);
    void disconnect();
    bool is_bound() const { return key_ == INSTALLER_LOCAL_KEY; }
    const std::string& gateway_id() const { return gateway_id_; }  // at `connect`; empty: not bound

    // The text is sealed as its type needs it. After a bind the local key holds.
    PHONE_ANSWER_S request(uint32_t type, std::string_view text = {},
                           int timeout_ms = PHONE_WAIT_MS);
    int send(uint32_t type, std::string_view text);  // waits for no reply
    int send_unsealed(uint32_t type, std::string_view payload);

    // A request by its name; `members` is JSON text without braces.
    PHONE_ANSWER_S ext(std::string_view req_type, std::string_view members = {});
    // The value is JSON text. Reports from before are forgotten.
    PHONE_ANSWER_S set(std::string_view cid, int dp, std::string_view value);
    // Gives the gateway the pieces that it asks for, up to the last one.
    PHONE_ANSWER_S upgrade(std::string_view cid, std::string_view image, std::string_view version,
                           int kind = INSTALLER_FW_DEVICE);
    std::optional<std::string> fetch_log();

    PHONE_ANSWER_S wait_reply(uint32_t type, int timeout_ms = PHONE_WAIT_MS);
    PHONE_ANSWER_S wait_frame(uint32_t type, int timeout_ms = PHONE_WAIT_MS);  // a report
    // Skips the reports before it.
    JSON_PTR wait_report(std::string_view cid, int dp, int timeout_ms = PHONE_WAIT_MS);
    bool wait_closed(int timeout_ms = PHONE_WAIT_MS);

private:
    std::optional<LAN_FRAME_S> take(uint32_t type, bool is_report, int timeout_ms);

    const std::string netns_;
    std::unique_ptr<PhoneLink> link_;
    std::string key_;
    std::string gateway_id_;
    std::deque<LAN_FRAME_S> passed_;  // reports while it waited for a reply, and the other way
    uint32_t serial_ = 0;
};

// The members by which a tool announces an image, without braces.
std::string installer_describe(std::string_view image, std::string_view version);
