// A gateway with one topic. It publishes each word of its standard input, and prints
// what the others have published: "heard WORD after MICROSECONDS".
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <future>
#include <iostream>

#include "gw_cntl/gw_event.h"
#include "lan_cluster/messages/pub_sub.h"
#include "master/src/gateway.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"

namespace {

struct WORD_S {
    std::string text;
    double sent_us = 0;  // all gateways of a test have the same real clock
};

double now_us() {
    using namespace std::chrono;
    return duration<double, std::micro>(steady_clock::now().time_since_epoch()).count();
}

int print(const WORD_S& word, std::string& content) {
    content =
        R"({"text":)" + json_quoted(word.text) + R"(,"us":)" + std::to_string(word.sent_us) + '}';
    return 0;
}

int parse(const std::string& content, WORD_S& word) {
    const JSON_PTR root(cJSON_Parse(content.c_str()));
    word = {json_string(root.get(), "text"), json_number(root.get(), "us")};
    return 0;
}

int hear(const WORD_S& word) {
    std::printf("heard %s after %.0f\n", word.text.c_str(), now_us() - word.sent_us);
    return std::fflush(stdout);
}

}  // namespace

int main() {
    std::promise<void> runs;
    (void)GW_EVT_GW_BASE_RUN.listen("one topic", [&] {
        runs.set_value();
        return 0;
    });
    OwnDataPoints data_points;
    Gateway gateway("/appconfigs/config_nbx.json", data_points);
    if (gateway.start() != 0) _exit(1);
    runs.get_future().wait();

    LAN_PUB_SUB_TOPIC_S<WORD_S> topic;
    const LAN_PUB_SUB_SVC_PARAM_S<WORD_S> words = {"WORDS", hear, print, parse, true};
    if (lan_pub_sub_mq_svc_add(words, topic) != 0) _exit(1);
    for (std::string text; std::cin >> text;)
        (void)lan_pub_sub_mq_topic_publish(topic, {text, now_us()});  // a failure is in the log
    for (;;) pause();
}
