#include "dp_engine/file/transition_engine_file_map.h"

#include <mutex>

namespace {

using FILES = std::map<std::string, TRANS_FILE_PTR, std::less<>>;

// A file that leaves is freed after the lock is given back, so no report waits for that.
struct STATE_S {
    std::mutex mtx;
    FILES file_map;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

void _insert_to_file_map(TRANS_FILE_PTR file) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.file_map[file->file_key].swap(file);
}

int transition_file_map_create_node(std::string_view text, std::string_view file_key) {
    TRANS_FILE_PTR file;
    const int ret = trans_file_parse(text, file_key, file);
    if (ret == 0) _insert_to_file_map(std::move(file));
    return ret;
}

TRANS_FILE_PTR transition_file_map_find_by_file_key(std::string_view file_key) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.file_map.find(file_key);
    return it == st.file_map.end() ? nullptr : it->second;
}

int transition_file_map_delete(std::string_view file_key) {
    STATE_S& st = state();
    FILES::node_type gone;
    const std::lock_guard lock(st.mtx);
    gone = st.file_map.extract(std::string(file_key));
    return gone ? 0 : OPRT_NOT_FOUND;
}

int transition_file_map_clear() {
    STATE_S& st = state();
    FILES gone;
    const std::lock_guard lock(st.mtx);
    gone.swap(st.file_map);
    return 0;
}
