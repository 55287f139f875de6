// What the modules of this folder share: their thread, the way of a request, and
// sets of ids as texts. Call from any thread, unless said otherwise.
//
// "ty_lan_dev" is a thread of the common pool, so nothing there may wait. Tables that
// only it touches have no lock.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "lan_cluster/messages/lan_simple_mq.h"
#include "lan_device/rori_lan_dev.h"
#include "runtime/gw_thread_pool.h"
#include "runtime/json_ptr.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"

// --- the thread

int rori_lan_dev_base_init();  // 0 also the second time
GW_THRD_POOL_HDL rori_lan_dev_base_get_thread();
int rori_lan_dev_post(std::function<void()> job);  // logs its failure

class LanServiceTimer final : public QueueTimer {
public:
    explicit LanServiceTimer(std::function<void()> run)
        : QueueTimer(rori_lan_dev_base_get_thread(), std::move(run)) {}
};

// --- who does what

std::string rori_lan_dev_get_vid();  // the own device id; empty while there is none
bool rori_lan_dev_is_self(std::string_view id);
bool rori_lan_dev_is_master();

enum LAN_DEV_ROUTE_E {
    LAN_ROUTE_SELF,       // the target is this panel
    LAN_ROUTE_AS_MASTER,  // over its own connection
    LAN_ROUTE_BY_MASTER,
};
// -2: no target; -1: no own id; LAN_DEV_NO_MASTER.
int rori_lan_dev_route(std::string_view target, LAN_DEV_ROUTE_E& route);

// Both ends of a message queue, since every panel may come to lead.
int rori_lan_dev_add_queue(LAN_SIMPLE_MQ_SEND_DESC_S desc,
                           decltype(LAN_SIMPLE_MQ_RECV_DESC_S::callback) receive,
                           LAN_SIMPLE_MQ_SVC_S& out);
int rori_lan_dev_send(const LAN_SIMPLE_MQ_SVC_S& queue, std::string_view node_id,
                      std::string text);  // logs its failure

// Adds to a Listeners. -1: no callback; -2: there is no room.
template <class LISTENERS, class CALLBACK>
int rori_lan_dev_listen(LISTENERS& listeners, CALLBACK tell) {
    if (!tell) {
        PR_ERR("Invalid param");
        return OPRT_COM_ERROR;
    }
    if (listeners.add(std::move(tell))) return OPRT_OK;
    PR_ERR("cb num is over");
    return OPRT_INVALID_PARM;
}

// --- sets as texts: "a,b,c". Reading skips empty ids, and gives -8 for what is no JSON.

std::string rori_lan_dev_join(const LAN_ID_SET& ids);
LAN_ID_SET rori_lan_dev_split(std::string_view text);

// {"list":"a,b"}; with a name and a value, that member too.
std::string rori_lan_dev_set2jsonObj(const LAN_ID_SET& ids, std::string_view name = {},
                                     std::string_view value = {});
// -8 without "list". `value` is that of the member `name`; empty when it is missing.
int rori_lan_dev_jsonObj2set(const cJSON* object, const char* name, LAN_ID_SET& ids,
                             std::string& value);
int rori_lan_dev_json2set(const std::string& text, const char* name, LAN_ID_SET& ids,
                          std::string& value);

// {"list":"a,b","app_list":"c"}, each only where it is given; -2 for neither.
struct LAN_MASTER_APP_SETS_S {
    std::optional<LAN_ID_SET> devices;
    std::optional<LAN_ID_SET> apps;
};
int rori_lan_dev_master_app_set2jsonObj(const LAN_MASTER_APP_SETS_S& sets, std::string& out);
int rori_lan_dev_master_app_jsonObj2set(const std::string& text, LAN_MASTER_APP_SETS_S& out);

// Null, and logged, for a message that is no JSON.
JSON_PTR rori_lan_dev_parse(const std::string& text);
