// Private to the stand-in cloud: what its files share.
#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "svc_rori_cloud/mqtt_client.h"
#include "tools/cloud/cloud_broker.h"
#include "tools/cloud/cloud_events.h"
#include "tools/cloud/cloud_home.h"
#include "tools/cloud/cloud_lines.h"
#include "tools/cloud/stand_in_cloud.h"

namespace httplib {
class SSLServer;
}

constexpr const char* CLOUD_TO_DEVICE = "smart/device/in/";  // and its id
constexpr const char* CLOUD_FROM_DEVICE = "smart/mb/in/";    // the same; for panels

// Protocols that several files send.
constexpr int CLOUD_TIMERS_CHANGED = 13;
constexpr int CLOUD_RULE_RUN = 403;

struct CLOUD_FAULTS_S {
    int fails = 0;  // so many requests still fail, with:
    int status = 0;
    std::string error_code;
    int spoils = 0;
    std::string spoil_api;  // empty: any
    CLOUD_SPOIL_E spoil = CLOUD_SPOIL_E::CUT;
    int delay_ms = 0;
    std::map<std::string, std::string, std::less<>> answers;  // API -> result
    std::map<std::string, CLOUD_FILE_S, std::less<>> files;
};

struct CLOUD_STATE_S {
    CLOUD_STATE_S();
    ~CLOUD_STATE_S();

    // Constant while the cloud runs.
    std::string dir;
    std::string host;  // as it stands in URLs
    uint16_t api_port = 0;
    uint16_t mqtt_port = 0;
    CLOUD_OPTIONS_S options;
    std::string password;  // of the cloud's own login at the broker
    uint32_t source = 0;   // of its messages

    PortHold api_hold;
    PortHold mqtt_hold;
    CloudBroker broker;
    CloudEvents events;
    std::unique_ptr<MqttClient> mqtt;
    std::unique_ptr<httplib::SSLServer> http;
    std::thread http_thread;
    std::jthread saver;
    std::jthread herald;  // of cloud_notices.cpp

    std::mutex files;  // guards the state file and the logins on disk; taken before mtx
    std::mutex mtx;    // guards everything below
    std::condition_variable changed;
    CLOUD_HOME_S home;
    CLOUD_FAULTS_S faults;
    std::map<std::string, int, std::less<>> listens;  // topic -> subscriptions seen
    std::map<std::string, uint64_t> last_listen;      // topic -> the number of its newest one
    uint64_t listen_count = 0;
    bool unsaved = false;  // the home has values that the state file lacks
    std::condition_variable_any to_save;
    bool untold = false;  // the home may have changed in a way that panels must hear of
    std::condition_variable_any to_tell;
};

// cloud_state.cpp
int cloud_prepare(CLOUD_STATE_S& st);         // all that must lie in the directory before the start
int64_t cloud_time(const CLOUD_STATE_S& st);  // posix seconds, as it tells them
int cloud_save(CLOUD_STATE_S& st);
int cloud_save_news(CLOUD_STATE_S& st);  // only when it is `unsaved`
// The saver's thread: reports can come faster than a disk takes them.
void cloud_keep_saving(CLOUD_STATE_S& st, const std::stop_token& stop);
int cloud_update_logins(CLOUD_STATE_S& st);
// Tells the line "TIME  WORD  TEXT" and returns it.
std::string cloud_tell(CLOUD_STATE_S& st, const char* word, const std::string& text);

// cloud_http.cpp
int cloud_http_start(CLOUD_STATE_S& st);
void cloud_http_stop(CLOUD_STATE_S& st);

// cloud_messages.cpp
void cloud_mqtt_start(CLOUD_STATE_S& st);
bool cloud_mqtt_wait_up(CLOUD_STATE_S& st, int timeout_ms);
void cloud_mqtt_wait_down(const CLOUD_STATE_S& st, int timeout_ms);  // once the broker has gone
int cloud_publish(CLOUD_STATE_S& st, const std::string& topic, const std::string& payload);
uint32_t cloud_next_serial(CLOUD_STATE_S& st);
// A sealed message, with the cloud's own time of day: a gateway refuses what is old.
std::string cloud_envelope(CLOUD_STATE_S& st, const std::string& key, int protocol,
                           std::string_view data, std::string_view members = {});

// cloud_notices.cpp
void cloud_notices_start(CLOUD_STATE_S& st);  // while `mqtt` is there
