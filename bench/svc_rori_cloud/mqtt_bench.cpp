// How long a message takes between the cloud and the gateway, through a real
// broker on this machine and with TLS: a command from the cloud's publish to
// its handler, a report from the call to the cloud, and a command answered by
// a report. Beside them the same with the MQTT library alone.
//
// Times are given as median and 99th percentile, in microseconds.
#include <MQTTAsync.h>
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tests/temp_dir.h"
#include "tests/test_link.h"
#include "tools/cloud/cloud_broker.h"
#include "tools/cloud/cloud_certificate.h"

namespace {

constexpr const char* GW_ID = "gw0123456789abcdef01";
constexpr const char* SECRET = "SecKey0123456789";
constexpr const char* LOCAL_KEY = "LocalKey01234567";
constexpr const char* CLOUD_PASSWORD = "cloud";
constexpr const char* DATA = R"({"devId":"gw0123456789abcdef01","dps":{"1":true}})";
constexpr int PAUSE_US = 1000;  // a home is no stream: each message finds the line idle

// Uses _exit because threads of the gateway and the MQTT library may still run, and static
// destructors would take their objects away.
[[noreturn]] void fail(const char* what) {
    fprintf(stderr, "%s failed\n", what);
    _exit(1);
}

// One thread waits until another has let it go.
class Gate final {
public:
    void open() {
        // The flag stays set, so an open() that comes before pass() is not lost. It does not
        // count: two calls before one pass() let only one through.
        const std::lock_guard lock(mtx_);
        open_ = true;
        changed_.notify_one();
    }
    void pass() {
        std::unique_lock lock(mtx_);
        // The condition covers both a gate that is already open and a wakeup without cause. After
        // ten seconds the message counts as lost and the program ends.
        if (!changed_.wait_for(lock, std::chrono::seconds(10), [&] { return open_; }))
            fail("message");
        // Closes behind the one who passed, so the next round waits for its own message.
        open_ = false;
    }

private:
    std::mutex mtx_;
    std::condition_variable changed_;
    bool open_ = false;
};

// The broker, a gateway that is activated, and the cloud's own client.
class Line final {
public:
    Line() {
        // First of all, because the broker, the gateway's settings and the cloud's client all use
        // port_.
        port_ = hold_.take("127.0.0.1", 0);
        // The broker is given a login derived from SECRET, the same key start_gateway() stores for
        // the gateway.
        const std::string password = cloud_hex(cloud_key(SECRET, "mqtt"));
        // The certificate has to exist before the clients start, as ca_file() names it for both of
        // them.
        if (cloud_make_certificate(dir_.path(), "broker", {}) != 0 ||
            cloud_write_logins(dir_.path(), {{GW_ID, password}, {"cloud", CLOUD_PASSWORD}}) != 0 ||
            broker_.start(dir_.path(), "127.0.0.1", port_) != 0)
            fail("broker");
        start_gateway();
        cloud_.start();
        while (!get_mqc_conn_stat() || !cloud_.is_up()) usleep(1000);
    }
    ~Line() {
        // Both clients end before the broker does, so neither sees its connection break and tries
        // again.
        mqc_app_quit();
        cloud_.stop();
        broker_.stop();
    }

    std::string url() const { return "localhost:" + std::to_string(port_); }
    std::string ca_file() const { return dir_ / "broker-cert.pem"; }

    void send_command() {
        std::string payload;
        static uint32_t serial = 0;
        // The serial rises with each command, starting at 1. The 5 is the protocol for which
        // start_gateway() registers its handler.
        rori_pack_protocol_data(PROTOCOL_CMD_CLOUD, "2.3", DATA, 5, ++serial, 1, LOCAL_KEY,
                                payload);
        const std::string topic = "smart/device/in/" + std::string(GW_ID);
        if (cloud_.publish(topic, payload, 1, 5000) != 0) fail("command");
    }
    static void send_report() {
        if (mqc_prot_data_rept(4, DATA, 1, 5) != 0) fail("report");
    }

    Gate at_gateway;
    Gate at_cloud;
    bool answers = false;  // the gateway reports on each command

private:
    void start_gateway() {
        const std::string text = R"({"storage_path":")" + dir_.path() +
                                 R"(","rori":{"cloud":{"url":"","ca":")" + ca_file() + R"("}}})";
        const JSON_PTR config(cJSON_Parse(text.c_str()));
        rori_set_config(config.get());
        if (ws_db_init(dir_.path()) != 0 || rori_tls_init({}) != 0) fail("gateway");
        // Fills in what an activated gateway would have, without an activation. The broker's
        // address leads to the one on this machine.
        gw_cntl_update([&](GW_CNTL_S& gw) {
            gw.is_init = true;
            gw.ext_stat = GW_EXT_NORMAL;
            gw.gw_if.id = GW_ID;
            gw.gw_if.pv = "2.3";
            gw.gw_ai.key = SECRET;
            gw.gw_ai.lckey = LOCAL_KEY;
            gw.gw_ai.mqs_url = url();
            return 0;
        });
        mqc_app_init();
        // Opens at_gateway or reports, not both. In command_and_report nobody passes at_gateway,
        // and a gate left open there would end the first round of a later command at once.
        iot_mqc_app_register_cb(5, [this](cJSON*) {
            if (answers)
                send_report();
            else
                at_gateway.open();
            return 0;
        });
        test_link_set(true);
        mqc_app_start();
        // The report is opened and parsed before the gate is, so that work is in the measured
        // time. One that cannot be read leaves the gate shut, and the round fails after its ten
        // seconds.
        cloud_.subscribe("smart/device/out/" + std::string(GW_ID), 1, [this](const auto& message) {
            std::string json;
            rori_parse_protocol_data(PROTOCOL_CMD_CLOUD, "2.3", message.payload, LOCAL_KEY, json);
            const JSON_PTR root(cJSON_Parse(json.c_str()));
            if (root) at_cloud.open();
        });
    }

    // First, so that it is destroyed last, after the broker and the client that use its files.
    const TempDir dir_;
    uint16_t port_ = 0;
    PortHold hold_;
    CloudBroker broker_;
    // The lambda reads port_ when it is called, not when this member is made; at that moment port_
    // is still 0.
    MqttClient cloud_{"cloud",
                      [this](MQTT_LOGIN_S& who) {
                          who = {url(), "cloud", "cloud", CLOUD_PASSWORD, ca_file()};
                          return true;
                      },
                      [](MQTT_STATE_E, int) {}};
};

Line& line() {
    // Made at first use, so the broker, gateway and cloud client start once and serve all the
    // benchmarks here.
    static Line made;
    return made;
}

// --- the library alone

class Bare final {
public:
    Bare(const char* name, const char* topic, const char* answer) : answer_(answer) {
        // The name is the client's MQTT id and has to differ between clients: a broker drops the
        // older connection when a second one comes with the same id.
        MQTTAsync_create(&handle_, ("ssl://" + line().url()).c_str(), name,
                         MQTTCLIENT_PERSISTENCE_NONE, nullptr);
        // Paho wants the callbacks set before the connect.
        MQTTAsync_setCallbacks(handle_, this, nullptr, on_message, nullptr);
        const std::string ca_file = line().ca_file();
        MQTTAsync_SSLOptions tls = MQTTAsync_SSLOptions_initializer;
        // Only the pointer is stored, so ca_file must live until the connect call.
        tls.trustStore = ca_file.c_str();
        MQTTAsync_connectOptions options = MQTTAsync_connectOptions_initializer;
        options.username = "cloud";
        options.password = CLOUD_PASSWORD;
        options.ssl = &tls;
        options.context = this;
        options.onSuccess = on_done;
        if (MQTTAsync_connect(handle_, &options) != MQTTASYNC_SUCCESS) fail("connect");
        // The connect only starts above; on_done opens the gate from the library's thread. With no
        // failure callback, a refused login shows as a timeout here.
        ready_.pass();
        mqtt_send_at_once(line().url());
        MQTTAsync_responseOptions response = MQTTAsync_responseOptions_initializer;
        response.context = this;
        response.onSuccess = on_done;
        if (MQTTAsync_subscribe(handle_, topic, 1, &response) != 0) fail("subscribe");
        // Waits until the broker has confirmed the subscription. A message sent earlier would
        // reach nobody, as it is not retained.
        ready_.pass();
    }

    void send(const char* topic) {
        MQTTAsync_responseOptions response = MQTTAsync_responseOptions_initializer;
        // 129 bytes, the size of payload_, with QoS 1 and not retained.
        if (MQTTAsync_send(handle_, topic, 129, payload_, 1, 0, &response) != 0) fail("send");
    }

    Gate got;

private:
    static void on_done(void* self, MQTTAsync_successData*) {
        static_cast<Bare*>(self)->ready_.open();
    }
    static int on_message(void* context, char* topic, int, MQTTAsync_message* message) {
        auto* self = static_cast<Bare*>(context);
        if (self->answer_)
            self->send(self->answer_);
        else
            self->got.open();
        // Returning 1 tells Paho that the message is dealt with, so message and topic have to be
        // freed here.
        MQTTAsync_freeMessage(&message);
        MQTTAsync_free(topic);
        return 1;
    }

    const char* answer_;  // topic; null: tells `got`
    MQTTAsync handle_ = nullptr;
    Gate ready_;
    char payload_[129] = {};  // as long as the command is when it is sealed
};

// `near` sends to `far` for one way. For both ways it sends to `echo`, whose answer goes to the
// topic `near` has subscribed to.
struct BARE_S {
    Bare near{"near", "bench/near", nullptr};
    Bare far{"far", "bench/far", nullptr};
    Bare echo{"echo", "bench/echo", "bench/near"};
};

BARE_S& bare() {
    // Not deleted, so handles and gates stay valid for a callback that comes while the process
    // ends.
    static auto* made = new BARE_S;
    return *made;
}

// --- measuring

template <class Send, class Arrive>
void measure(benchmark::State& state, Send send, Arrive arrive) {
    std::vector<double> times_us;
    for (auto _ : state) {
        // Before the clock starts: with manual time the pause is in neither the benchmark's figure
        // nor the counters.
        usleep(PAUSE_US);
        const auto begin = std::chrono::steady_clock::now();
        send();
        arrive();
        const std::chrono::duration<double> took = std::chrono::steady_clock::now() - begin;
        state.SetIterationTime(took.count());
        times_us.push_back(took.count() * 1e6);
    }
    std::ranges::sort(times_us);
    state.counters["median_us"] = times_us[times_us.size() / 2];
    // With 1000 rounds this is index 990, with 300 it is 297.
    state.counters["p99_us"] = times_us[times_us.size() * 99 / 100];
}

void bare_message(benchmark::State& state) {
    BARE_S& to = bare();
    measure(
        state, [&] { to.near.send("bench/far"); }, [&] { to.far.got.pass(); });
}
void command(benchmark::State& state) {
    Line& to = line();
    // Set each time, because command_and_report leaves it true and line() is shared.
    to.answers = false;
    measure(
        state, [&] { to.send_command(); }, [&] { to.at_gateway.pass(); });
}
void report(benchmark::State& state) {
    Line& from = line();
    // Sends no command, so `answers` does not matter here.
    measure(
        state, [] { Line::send_report(); }, [&] { from.at_cloud.pass(); });
}
void bare_echo(benchmark::State& state) {
    BARE_S& both = bare();
    measure(
        state, [&] { both.near.send("bench/echo"); }, [&] { both.near.got.pass(); });
}
void command_and_report(benchmark::State& state) {
    Line& both = line();
    both.answers = true;
    // The gate at the cloud opens on the gateway's report, so the time covers the way down, the
    // handler and the way back.
    measure(
        state, [&] { both.send_command(); }, [&] { both.at_cloud.pass(); });
}

BENCHMARK(bare_message)->UseManualTime()->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(command)->UseManualTime()->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(report)->UseManualTime()->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(bare_echo)->UseManualTime()->Iterations(300)->Unit(benchmark::kMicrosecond);
BENCHMARK(command_and_report)->UseManualTime()->Iterations(300)->Unit(benchmark::kMicrosecond);

}  // namespace
