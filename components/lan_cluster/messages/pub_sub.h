// Topics that the gateways of a home share. What one publishes, the master pushes
// to all that have subscribed (pub_sub_center.h). Contents are JSON objects.
//
// A subscription follows the master by itself; under a new one it is in place some
// seconds after the keys. What is published meanwhile, or without a role, is lost,
// unless it `holds`.
//
// Topics are added once the cluster has started (-2 before), and stay. Call from
// any thread; nothing waits. Handlers run on "lan_rpc" with no lock held. But on
// the master a publication runs the filter, and reaches the own handler, within
// the call: hold no lock that these take. The list of a topic's gateways reaches
// it on "lan_dev".
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/json_shown.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

// Asked on the master for each subscriber, with that one's param; 0 delivers.
using LAN_PUB_SUB_FILTER_CB = std::function<int(
    const std::string& content, const std::optional<std::string>& subscriber_param)>;

// For what nobody may miss: while a message holds, it goes again to those that haven't had it.
// Asked on "lan_dev".
using LAN_PUB_SUB_HOLDS_CB = std::function<bool(const std::string& content)>;

// --- texts

struct LAN_PUB_SUB_SUB_PARAM_S {
    std::string name;  // 32 characters count
    std::function<int(const std::string& content)> handler;
    bool ignore_own = false;  // what this gateway has published
    // With "_meta_need_dev_list" in it, the topic also brings
    // {"meta":{"topic_dev_list":"ID,ID","topic_owner":"ID"}}: all that say so, and the best.
    std::optional<std::string> param = {};
    LAN_PUB_SUB_FILTER_CB filter = {};
    LAN_PUB_SUB_HOLDS_CB holds = {};
};

struct LAN_PUB_SUB_PUB_SVC_S {
    std::string topic;
};

int lan_pub_sub_mq_init();
int lan_pub_sub_mq_add_subscribe_service(LAN_PUB_SUB_SUB_PARAM_S param);
int lan_pub_sub_mq_add_publish_service(std::string_view name, LAN_PUB_SUB_PUB_SVC_S& out);
// Subscribes anew. -2: not subscribed.
int lan_pub_sub_mq_sub_param_set(std::string_view topic, std::optional<std::string> param);
// On a node the results of lan_simple_mq_send; on the master -6 without a subscriber.
int lan_pub_sub_mq_publish(const LAN_PUB_SUB_PUB_SVC_S& service, const std::string& content);

// --- the same with records: SENT is published, HEARD is received

template <class SENT, class HEARD = SENT>
struct LAN_PUB_SUB_SVC_PARAM_S {
    std::string name;
    std::function<int(const HEARD& message)> func_from_remote;
    std::function<int(const SENT& message, std::string& content)> func_serail;
    std::function<int(const std::string& content, HEARD& message)> func_unserail;
    bool ignore_own = false;
    std::optional<std::string> param = {};
    LAN_PUB_SUB_FILTER_CB filter = {};
    LAN_PUB_SUB_HOLDS_CB holds = {};
};

template <class SENT>
struct LAN_PUB_SUB_TOPIC_S {
    LAN_PUB_SUB_PUB_SVC_S service;
    std::function<int(const SENT& message, std::string& content)> func_serail;
};

template <class SENT, class HEARD>
int lan_pub_sub_mq_svc_add(const LAN_PUB_SUB_SVC_PARAM_S<SENT, HEARD>& param,
                           LAN_PUB_SUB_TOPIC_S<SENT>& out) {
    if (!param.func_from_remote || !param.func_serail || !param.func_unserail) {
        PR_ERR("param func is invalid ");
        return OPRT_INVALID_PARM;
    }
    const auto receive = [param](const std::string& content) {
        HEARD message{};
        if (const int ret = param.func_unserail(content, message); ret != OPRT_OK) {
            PR_ERR("func_unserail ret:%d ", ret);
            return ret;
        }
        if (const int ret = param.func_from_remote(message); ret != OPRT_OK)
            PR_ERR("func_from_remote ret:%d ", ret);
        return OPRT_OK;
    };
    int ret = lan_pub_sub_mq_add_subscribe_service(
        {param.name, receive, param.ignore_own, param.param, param.filter, param.holds});
    if (ret == OPRT_OK) ret = lan_pub_sub_mq_add_publish_service(param.name, out.service);
    if (ret != OPRT_OK) {
        PR_ERR("lan_pub_sub_mq_add_subscribe_service ret:%d ", ret);
        return ret;
    }
    out.func_serail = param.func_serail;
    PR_DEBUG("add topic:[%s]", param.name.c_str());
    return OPRT_OK;
}

template <class SENT>
int lan_pub_sub_mq_topic_publish(const LAN_PUB_SUB_TOPIC_S<SENT>& topic, const SENT& message) {
    if (!topic.func_serail) {
        PR_ERR("param %p is invalid ", static_cast<const void*>(&topic));
        return OPRT_INVALID_PARM;
    }
    std::string content;
    if (const int ret = topic.func_serail(message, content); ret != OPRT_OK) {
        PR_ERR("func_serail ret:%d ", ret);
        return ret;
    }
    const int ret = lan_pub_sub_mq_publish(topic.service, content);
    if (ret == OPRT_OK)
        PR_TRACE("topic publish:[%s]", json_shown(content).c_str());
    else
        PR_ERR("lan_pub_sub_mq_publish ret:%d ", ret);
    return ret;
}

// --- for the other files of this folder

void lan_pub_sub_mq_subscribe_anew();  // the master may have missed or lost them
