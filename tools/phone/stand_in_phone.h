// The stand-in phone: what the app does on the LAN, to try gateways with at home
// and in tests. It speaks protocol 3.5, and knows the keys as an app would.
//
// Use one from one thread at a time. A device is named by its "cid"; an empty one
// is the gateway. A call that waits returns what it saw, or none when the time or
// the connection is over. What was waited for once is not returned again.
//
//     StandInPhone phone;
//     const JSON_PTR found = phone.find(cloud.device_id());
//     ASSERT_EQ(phone.connect(json_string(found.get(), "ip"), cloud.local_key()), 0);
//     phone.set("", 1, "true");
//     EXPECT_TRUE(cJSON_IsTrue(phone.wait_report("", 1).get()));
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "tools/phone/phone_link.h"

// The texts that all gateways and apps of a system make their fixed keys of.
struct PHONE_SETTINGS_S {
    std::string key = "rori-lan-default";
    std::string label = "rorinetcfg";
};

struct PHONE_ANSWER_S {
    int word = -1;  // 0 done, 1 refused with a text; -1: no answer came
    std::string text;
    bool operator==(const PHONE_ANSWER_S&) const = default;
};
// The text for a device of which the gateway has heard no value yet.
constexpr char PHONE_NO_VALUES[] = "json obj data unvalid";

class StandInPhone final {
public:
    // `netns`: the path of the network namespace that the phone is in; empty: the caller's.
    explicit StandInPhone(std::string netns = {}, PHONE_SETTINGS_S settings = {})
        : netns_(std::move(netns)), settings_(std::move(settings)) {}

    // The next broadcast of the gateway with this id or uuid (empty: of any). Its
    // "ip" is where it came from. That of a gateway's own access point counts too.
    JSON_PTR find(std::string_view id = {}, int timeout_ms = PHONE_WAIT_MS) const;

    // Each ends the connection before. -1: nobody listens, -2: the gateway hangs up
    // or is silent, -3: it does not prove that it has the key.
    int connect(const std::string& ip, std::string_view local_key, int timeout_ms = PHONE_WAIT_MS);
    int connect_unbound(const std::string& ip, std::string_view uuid, std::string_view auth_key,
                        int timeout_ms = PHONE_WAIT_MS);
    void disconnect();

    // Answers are matched by their type, in order. A report may overtake the answer
    // to its command.
    PHONE_ANSWER_S request(uint32_t type, std::string_view payload, int timeout_ms = PHONE_WAIT_MS);
    int send(uint32_t type, std::string_view payload);  // waits for no answer

    PHONE_ANSWER_S bind(std::string_view token);
    // The value is JSON text; what is none counts as a string. Reports of this DP
    // from before are forgotten, so that a wait finds the answer.
    PHONE_ANSWER_S set(std::string_view cid, int dp, std::string_view value);
    PHONE_ANSWER_S query(std::string_view cid);  // the values that the gateway knows
    PHONE_ANSWER_S refresh(std::string_view cid, std::span<const int> dpids);   // reports follow
    PHONE_ANSWER_S ext(std::string_view req_type, std::string_view data = {});  // `data`: JSON
    PHONE_ANSWER_S permit(int seconds);  // devices of any kind may join
    // {"online":[...],"offline":[...]} for 1 to 10 devices, without those that the
    // gateway doesn't know. For none: the first report on all of them.
    JSON_PTR online(std::span<const std::string> cids, int timeout_ms = PHONE_WAIT_MS);
    // A command's JSON text as it travels.
    std::string envelope(std::string_view json);

    JSON_PTR wait_report(std::string_view cid, int dp, int timeout_ms = PHONE_WAIT_MS);
    // The "data" of the next report that the call above has not looked at.
    JSON_PTR wait_any_report(int timeout_ms = PHONE_WAIT_MS);
    PHONE_ANSWER_S wait_frame(uint32_t type, int timeout_ms = PHONE_WAIT_MS);
    bool wait_closed(int timeout_ms = PHONE_WAIT_MS);

    // To misbehave.
    int send_raw(std::string_view bytes);
    void stop_reading(bool stop = true);

private:
    struct VALUE_S {
        std::string cid;
        int dp;
        std::string json;
    };

    int open(const std::string& ip, std::string key, int timeout_ms);
    int negotiate(std::string_view local_key, int timeout_ms);
    bool take_values(int timeout_ms);  // of one report

    const std::string netns_;
    const PHONE_SETTINGS_S settings_;
    std::unique_ptr<PhoneLink> link_;
    std::deque<VALUE_S> values_;  // reported, and not waited for yet
    uint32_t serial_ = 0;
};
