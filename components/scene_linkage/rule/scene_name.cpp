/*
 * Keeps a table from scene names to rule ids and finds the rule that a name stands for. Names go
 * through plain() both when they are added and when they are looked up, so the two agree on the
 * key. Changes need scene_linkage_name_init first and touch the table only for LINKAGE_OWN. The
 * mutex guards the table, while the two flags are atomic and are read without it.
 */
#include "scene_linkage/rule/scene_name.h"

#include <atomic>
#include <map>
#include <mutex>
#include <optional>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/rule/rule.h"

namespace {

constexpr size_t NAME_SIZE = 128;
constexpr std::string_view PUNCTUATION = R"("'!@#$%^&*()_+-={}[];:,.)";

struct STATE_S {
    std::atomic<bool> inited = false;
    std::atomic<bool> app_inited = false;
    std::mutex mtx;                          // guards the table
    std::map<std::string, std::string> ids;  // by plain name
};

// Never freed, so threads that still run while the program ends can go on using it.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::string plain(std::string_view name) {
    std::string text;
    // "Living Room" and "livingroom" give the same key. Only the space character is dropped; a tab
    // stays.
    for (const char c : name)
        if (c != ' ') text += uni_tolower(c);
    return text;
}

// Runs change with the mutex held, so it must not call a function that locks it again. For another
// linkage type the result is still 0, though change doesn't run.
template <class Change>
int change_table(int linkage_type, Change change) {
    STATE_S& st = state();
    if (!st.inited) {
        PR_WARN("not init");
        return OPRT_INVALID_PARM;
    }
    const std::lock_guard lock(st.mtx);
    if (linkage_type == LINKAGE_OWN) change(st.ids);
    return 0;
}

}  // namespace

int scene_linkage_name_init() {
    if (state().inited.exchange(true)) PR_DEBUG("already init");
    return 0;
}

int scene_linkage_name_check(std::string_view name) {
    if (name.empty()) {
        PR_DEBUG("len is 0");
        return OPRT_INVALID_PARM;
    }
    if (name.size() >= NAME_SIZE) {
        PR_DEBUG("max len  is %d", int(NAME_SIZE));
        return OPRT_INVALID_PARM;
    }
    const bool is_fit = state().app_inited || name.find_first_of(PUNCTUATION) == name.npos;
    return is_fit ? 0 : OPRT_NOT_SUPPORTED;
}

int scene_linkage_name_add(int linkage_type, std::string_view name, std::string_view rule_id) {
    // Stays empty when change_table has not run the lambda, and then no line about the name is
    // logged.
    std::optional<bool> is_new;
    const int ret = change_table(linkage_type, [&](auto& ids) {
        // A name that is already there passes to this rule, and second is false.
        is_new = ids.insert_or_assign(plain(name), rule_id).second;
    });
    if (is_new)
        PR_DEBUG(*is_new ? "add scene name:%s id:%s " : "exist scene name:%s id:%s ",
                 uni_printable(name).c_str(), uni_printable(rule_id).c_str());
    return ret;
}

int scene_linkage_name_del(int linkage_type, std::string_view rule_id) {
    PR_DEBUG("name_del id:%s ", uni_printable(rule_id).c_str());
    size_t count = 0;
    const int ret = change_table(linkage_type, [&](auto& ids) {
        // A rule may stand under several names; all of them go.
        count = std::erase_if(ids, [&](const auto& entry) { return entry.second == rule_id; });
    });
    PR_DEBUG(count > 0 ? "del ok" : "no exist ");
    return ret;
}

int scene_linkage_name_del_all(int linkage_type) {
    PR_DEBUG("remove all name");
    return change_table(linkage_type, [](auto& ids) { ids.clear(); });
}

std::string scene_linkage_name_find(std::string_view name) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto found = st.ids.find(plain(name));
    return found == st.ids.end() ? "" : found->second;
}

int scene_linkage_set_app_inited(int inited) {
    state().app_inited = true;
    return inited;
}

int scene_linkage_oneclick_get_name_enable_get() {
    return state().app_inited;
}

void scene_linkage_name_id_update_notify() {
    PR_INFO("scene_linkage_name_id_update_notify");
}
