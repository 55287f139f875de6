// Something that the cluster's master keeps for all panels. A change goes out on a
// topic; a node that is new, or may have missed one, asks for all of it.
//
// The question is "{}" on the queue NAME, the answers come on NAME_RSP. A node that
// gets none tries a few times, and a minute later all over again: its keys may take
// that long.
//
// Of "ty_lan_dev" alone, but for `init`; the callbacks run there too.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "lan_cluster/messages/pub_sub.h"
#include "lan_device/rori_lan_dev_base.h"

struct LAN_MASTER_QUERY_S {
    const char* topic;
    const char* queue;
    int tries;
    int64_t pause_ms;
    const char* try_log;                                    // before the number of a try
    const char* recv_log;                                   // before a question's text
    std::function<void(const std::string& text)> on_sync;   // what another has published
    std::function<int(const std::string& text)> on_answer;  // not 0: it counts as none
    std::function<std::vector<std::string>()> answers;      // on the master
    LAN_MSG_MERGE_CB merge = {};                            // of answers that wait
};

class LanMasterQuery final {
public:
    explicit LanMasterQuery(LAN_MASTER_QUERY_S desc) : desc_(std::move(desc)) {}

    int init();
    void start();
    void publish(const std::string& text) const;

private:
    void attempt();
    void answer(const std::string& node_id, const std::string& text) const;
    void on_answer(const std::string& text);

    const LAN_MASTER_QUERY_S desc_;
    LAN_PUB_SUB_PUB_SVC_S topic_;
    LAN_SIMPLE_MQ_SVC_S questions_;
    LAN_SIMPLE_MQ_SVC_S answers_;
    LanServiceTimer retry_{[this] { attempt(); }};
    int try_count_ = 0;
};
