// The master's side of the topics (pub_sub.h): who has subscribed to which, and the
// push to them. It forgets all when the role is lost; the nodes subscribe anew.
//
// Call from any thread. No lock is held over a filter, a send or a delivery.
#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>

#include "lan_cluster/messages/pub_sub.h"

int lan_pub_sub_mq_center_init();

// For this gateway's own subscriptions and publications.
void __lan_pub_sub_mq_sub_local(const std::string& topic, const std::optional<std::string>& param);
// To all subscribers but those. -6: nobody has subscribed.
int lan_pub_sub_mq_center_push(const std::string& topic, const std::string& content,
                               const std::string& src_id, const std::set<std::string>& but = {});

// What it needs of those subscriptions; in pub_sub.cpp.
LAN_PUB_SUB_FILTER_CB lan_pub_sub_mq_push_filter(const std::string& topic);  // may be empty
int lan_pub_sub_mq_on_push(const std::string& text);
// A message that may have to be repeated, who has it, and that somebody may lack one.
void lan_pub_sub_mq_keep(const std::string& topic, const std::string& content,
                         const std::string& src_id);
void lan_pub_sub_mq_on_told(int result, const std::string& id, const std::string& content);
void lan_pub_sub_mq_repeat_soon();

// The messages of both sides. Each has a "topic".
struct LAN_PUB_SUB_MSG_S {
    std::string topic;
    std::optional<std::string> param;
    std::string content;  // empty: none, or no object
    std::optional<std::string> src_id;
};
// OPRT_BAD_JSON; LAN_CLS_BAD_FORMAT also when it isn't whole.
int lan_pub_sub_mq_msgFromJson(const std::string& text, LAN_PUB_SUB_MSG_S& out,
                               bool (*is_whole)(const LAN_PUB_SUB_MSG_S&));
