#include "smart_frame/dp_copies.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <string>

#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"

namespace {

constexpr size_t REMEMBERED_MAX = 64;
constexpr DP_CMD_TYPE_E ROADS[] = {DP_CMD_LAN, DP_CMD_MQ, DP_CMD_CLUSTER};

struct WISH_S {
    std::string text;  // may hold a password: never log it
    DP_CMD_TYPE_E road;
};

struct STATE_S {
    std::mutex mtx;  // guards the list
    std::deque<WISH_S> wishes;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// What both copies have in common; the roads add members of their own.
std::string text_of(const cJSON* wish) {
    std::string text;
    for (const char* name : {"t", "devId", "cid", "mbid", "sceneId", "dps"})
        text += json_text(cJSON_GetObjectItem(wish, name)) + '\n';
    return text;
}

}  // namespace

bool dp_copy_is_second(DP_CMD_TYPE_E road, const cJSON* wish) {
    if (!json_has_number(wish, "t") || !std::ranges::count(ROADS, road)) return false;
    const std::string text = text_of(wish);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto first = std::ranges::find(st.wishes, text, &WISH_S::text);
    if (first == st.wishes.end()) {
        if (st.wishes.size() == REMEMBERED_MAX) st.wishes.pop_front();
        st.wishes.push_back({text, road});
        return false;
    }
    const DP_CMD_TYPE_E first_road = first->road;
    lock.unlock();
    if (first_road == road) return false;
    PR_NOTICE("Cmd %d is the second copy of a Cmd %d, dropped", road, first_road);
    return true;
}
