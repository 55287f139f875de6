#include "dp_engine/store/gw_matter_trans_file_mana.h"

#include <algorithm>
#include <filesystem>
#include <mutex>

#include "dp_engine/failure.h"
#include "dp_engine/store/dp_eng_pid_table.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "runtime/log_call.h"
#include "runtime/tal_file.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"

namespace {

constexpr char DEFAULT_TRANS_FILE_NODE_RCD_NAME[] = "trans_file_node";
constexpr const char* TABLE = DEFAULT_TRANS_FILE_NODE_RCD_NAME;
constexpr size_t NAME_FIELD = 64, VERSION_FIELD = 16, RECORD_BYTES = 164;
constexpr int RECORDS_MIN = 25;

// A virtual switch for local scenes.
constexpr char BUILT_IN_KEY[] = "scene_local_2";
constexpr char BUILT_IN_FILE[] =
    R"({"VID":4701,"MPID":1,"TPID":"n8zvuhk2","FVer":"1.0.1","EVer":"0.0.4","MTDes":{"Basic":)"
    R"("[{\"57\":[{\"1\":\"rori\"},{\"2\":4821},{\"3\":\"local_scene\"},{\"4\":49},{\"7\":100},)"
    R"({\"8\":\"1.0\"},{\"9\":100},{\"10\":\"1.0\"},{\"11\":\"20230301\"}]},)"
    R"({\"47\":[{\"17\":true}]},{\"6\":[{\"65533\":4}]},{\"8\":[{\"65533\":5}]},)"
    R"({\"768\":[{\"65533\":5}]}]","EPs":[{"EPID":1,"CIDs":[{"CType":64,"FMap":0,"ICmds":[)"
    R"({"MFmt":"[{\"L\":0,\"T\":20}]","CmdID":0},{"MFmt":"[{\"L\":0,\"T\":20}]","CmdID":1},)"
    R"({"MFmt":"[{\"L\":0,\"T\":20}]","CmdID":2}],"AIDs":[{"AID":0}],"CID":6}],"MTDevID":259}]},)"
    R"("ClusterDP":[{"Cluster":{"MType":1,"Act":1,"SType":1,"MFmt":"[{\"L\":1,\"F\":1,\"T\":4}]",)"
    R"("EPID":1,"MName":1,"CID":6,"SID":255},"DP":{"MType":1,"DpID":1,"MName":1,"DPType":0},)"
    R"("Direct":1},{"Cluster":{"MType":1,"Act":5,"SType":2,"MFmt":"[{\"L\":1,\"F\":1,\"T\":4}]",)"
    R"("EPID":1,"MName":1,"CID":6,"SID":0},"DP":{"MType":1,"DpID":1,"MName":1,"DPType":0},)"
    R"("Direct":2}]})";

struct STATE_S {
    std::mutex mtx;         // guards everything below, the table and the folder
    std::string directory;  // ends with '/'; empty: not open
    int trans_file_number = 0;
    std::function<void(std::string_view file_key)> added;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- records

struct TRANS_FILE_NODE_S {
    int32_t pro_type = 0;
    std::string name;
    std::string key;
    std::string Fver;
    std::string Ever;
};

// The record store takes short keys only.
std::string record_key(std::string_view file_key) {
    return file_key.size() <= RCD_KEY_LEN ? std::string(file_key)
                                          : __change_pidKey_to_rcdKey(file_key);
}

int write_record(const TRANS_FILE_NODE_S& node) {
    ByteWriter out;
    const auto field = [&](std::string_view text, size_t size) {
        out.padded_text(text.substr(0, size - 1), size);
    };
    out.le32(uint32_t(node.pro_type));
    field(node.name, NAME_FIELD);
    field(node.key, NAME_FIELD);
    field(node.Fver, VERSION_FIELD);
    field(node.Ever, VERSION_FIELD);
    return rcd_entry_kv_write(TABLE, record_key(node.key), text_of(out.view()));
}

std::optional<TRANS_FILE_NODE_S> read_record(std::string_view rcd_key) {
    std::string value;
    if (rcd_entry_kv_read(TABLE, rcd_key, value) != 0 || value.size() != RECORD_BYTES)
        return std::nullopt;
    ByteReader in(value);
    const auto field = [&](size_t size) { return std::string(in.padded_text(size)); };
    return TRANS_FILE_NODE_S{int32_t(in.le32()), field(NAME_FIELD), field(NAME_FIELD),
                             field(VERSION_FIELD), field(VERSION_FIELD)};
}

std::optional<TRANS_FILE_NODE_S> find_record(std::string_view file_key) {
    std::optional<TRANS_FILE_NODE_S> node = read_record(record_key(file_key));
    if (!node)
        PR_DEBUG("DEFAULT_TRANS_FILE_NODE_RCD_NAME not find, %s", uni_printable(file_key).c_str());
    return node;
}

// By their keys in the table.
std::map<std::string, TRANS_FILE_NODE_S> all_records() {
    std::vector<std::string> keys;
    LOG_CALL(rcd_entry_keys_get(TABLE, keys));
    std::map<std::string, TRANS_FILE_NODE_S> all;
    for (const std::string& key : keys)
        if (std::optional<TRANS_FILE_NODE_S> node = read_record(key)) all[key] = std::move(*node);
    return all;
}

// On disk, or else the table is as it was.
int commit_record(const TRANS_FILE_NODE_S& node, const std::optional<TRANS_FILE_NODE_S>& old) {
    if (const int ret = write_record(node); ret != 0) return ret;
    const int ret = rcd_db_save_all();
    if (ret != 0)
        LOG_CALL(old ? write_record(*old) : rcd_entry_kv_delete(TABLE, record_key(node.key)));
    return ret;
}

// One more than the limit: a record is replaced only where both values fit.
int open_table(const STATE_S& st) {
    const uint32_t size = uint32_t(std::max(st.trans_file_number, RECORDS_MIN) + 1) * RECORD_BYTES;
    const int ret = rcd_db_create(TABLE, size);
    if (ret != 0)
        PR_ERR("dp_engine create %s fail.", TABLE);
    else
        PR_DEBUG("Create rcd success, rcd_name:%s rcd_max_size:%u file_num_limit:%d.", TABLE, size,
                 st.trans_file_number);
    return ret;
}

bool has_room(const STATE_S& st) {
    const int count = gw_matter_trans_file_count();
    if (count < st.trans_file_number) return true;
    PR_ERR("dp_engine trans_file_num check file_limit fail. limit:%d <= cur:%d",
           st.trans_file_number, count);
    return false;
}

// --- files

// Every name comes from outside, also one in a record.
std::optional<std::string> full_path(const STATE_S& st, std::string_view name) {
    if (!st.directory.empty() && trans_file_name_is_valid(name))
        return st.directory + std::string(name);
    PR_ERR("dp_engine get file_full_path fail, %s", uni_printable(name).c_str());
    return std::nullopt;
}

int delete_file(const STATE_S& st, std::string_view name) {
    const std::optional<std::string> path = full_path(st, name);
    if (!path) return OPRT_COM_ERROR;
    PR_DEBUG("dp engine delete trans_file:%s", path->c_str());
    return remove_file(*path);
}

int prepare_folder(const std::string& path) {
    if (std::error_code unused; std::filesystem::is_directory(path, unused)) {
        PR_DEBUG("Default trans_file storage directory already exists '%s'", path.c_str());
        return 0;
    }
    if (uni_fs_is_exist(path))
        return DP_ENG_FAIL("Default trans_file storage dir '%s' is not a directory!", path.c_str());
    PR_DEBUG("Create default trans_file directory '%s'", path.c_str());
    if (make_folder(path) == 0) return 0;
    return DP_ENG_FAIL("Could not create default directory '%s'", path.c_str());
}

void log_loaded(const std::string& path, const TRANS_FILE_NODE_S& node) {
    PR_NOTICE(
        "dp_engine trans_file insert success. full_path[%s] key[%s] name[%s] Fver[%s] "
        "Ever[%s] Pro[%d]",
        path.c_str(), node.key.c_str(), node.name.c_str(), node.Fver.c_str(), node.Ever.c_str(),
        node.pro_type);
}

void load_all(const STATE_S& st) {
    PR_DEBUG("global_file_reload number:%d", 1);
    if (!read_record(BUILT_IN_KEY))
        LOG_CALL(transition_eng_file_insert_buf(BUILT_IN_FILE, BUILT_IN_KEY));
    PR_NOTICE("dp_engine trans_file_node num %d.", gw_matter_trans_file_count());
    for (const auto& [rcd_key, node] : all_records()) {
        const std::optional<std::string> path = full_path(st, node.name);
        if (!path || !uni_fs_is_exist(*path)) {
            PR_NOTICE("dp_engine local_file not exist, del from rcd. %s", rcd_key.c_str());
            LOG_CALL(rcd_entry_kv_delete(TABLE, rcd_key));
        } else if (transition_eng_file_insert(*path, node.key) != 0) {
            PR_ERR("trans_file_node insert to map fail.%s", node.key.c_str());
        } else {
            log_loaded(*path, node);
        }
    }
}

int take_file(const STATE_S& st, const TRANS_FILE_NODE_S& node) {
    const std::optional<std::string> path = full_path(st, node.name);
    const std::optional<TRANS_FILE_NODE_S> old = find_record(node.key);
    if (!path || (!old && !has_room(st))) return OPRT_COM_ERROR;
    TRANS_FILE_PTR file;
    if (const int ret = transition_eng_file_read(*path, node.key, file); ret != 0) {
        PR_ERR("insert to matter_trans_file map fail.%d %s", ret, node.key.c_str());
        return ret;
    }
    if (const int ret = commit_record(node, old); ret != 0) {
        PR_ERR(old ? "update to matter_dp_trans_file rcd error.%s %d"
                   : "dp_engine trans_file_node insert to rcd error.%s %d",
               node.name.c_str(), ret);
        return ret;
    }
    _insert_to_file_map(std::move(file));
    log_loaded(*path, node);
    if (!old) {
        PR_DEBUG("dp_engine trans_file add to %d", gw_matter_trans_file_count());
        return 0;
    }
    PR_DEBUG("update to matter_dp_trans_file rcd success. %s", node.name.c_str());
    PR_DEBUG("dp_engine trans_file update_name: %s ---> %s", uni_printable(old->name).c_str(),
             node.name.c_str());
    if (old->name != node.name) LOG_CALL(delete_file(st, old->name));
    return 0;
}

}  // namespace

int gw_matter_trans_file_init(std::string_view directory, int trans_file_number) {
    if (directory.ends_with('/')) directory.remove_suffix(1);
    if (directory.empty()) return DP_ENG_FAIL("Liunx can not set sto_path == NULL.");
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (prepare_folder(std::string(directory)) != 0)
        return DP_ENG_FAIL("gw_matter_trans_file_init  fail !!!");
    st.trans_file_number = trans_file_number;
    PR_DEBUG("dp_engine trans_file_number limit set %d", trans_file_number);
    if (const int ret = open_table(st); ret != 0) return ret;
    st.directory = std::string(directory) + '/';
    load_all(st);
    return 0;
}

int rori_matter_trans_file_storage(std::string_view name, std::string_view content) {
    if (TRANS_FILE_PTR file; trans_file_parse(content, {}, file) != 0) return OPRT_COM_ERROR;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const std::optional<std::string> path = full_path(st, name);
    if (!path) return OPRT_COM_ERROR;
    PR_DEBUG("storage matter_dp_trans_file:%s", path->c_str());
    PR_DEBUG("storage matter_dp_trans_file len:%zu", content.size());
    if (replace_file(*path, bytes_of(content)) != 0)
        return DP_ENG_FAIL("Write data to file fail, %s.", path->c_str());
    PR_DEBUG("Write data to file success, %s.", path->c_str());
    return 0;
}

int gw_matter_trans_file_add(std::string_view name, int pro_type) {
    TRANS_FILE_NAME_S parts;
    if (const int ret = _trans_file_name_parse(name, pro_type, parts); ret != 0)
        return DP_ENG_FAIL("file name format error, %s, %d.", uni_printable(name).c_str(), ret);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto tell = transition_eng_file_check_exist(parts.file_key) ? nullptr : st.added;
    const int ret = take_file(
        st, {pro_type, std::string(name), parts.file_key, parts.version, DP_ENGINE_VERSION});
    lock.unlock();
    if (ret == 0 && tell) tell(parts.file_key);
    return ret;
}

int gw_matter_trans_file_discard(std::string_view name) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // The disk may still have a record that was taken back.
    if (const int ret = rcd_db_save_all(); ret != 0) return ret;
    for (const auto& [rcd_key, node] : all_records())
        if (node.name == name) return 0;
    return delete_file(st, name);
}

int gw_matter_trans_file_remove(std::string_view file_key) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (transition_eng_file_delete(file_key) != 0)
        PR_DEBUG("dp_engine file_key not exist, %s", uni_printable(file_key).c_str());
    const std::optional<TRANS_FILE_NODE_S> node = find_record(file_key);
    if (!node) return OPRT_NOT_FOUND;
    int ret = rcd_entry_kv_delete(TABLE, record_key(file_key));
    if (ret == 0) ret = rcd_db_save_all();
    if (ret != 0) return ret;
    PR_DEBUG("dp_engine trans_file change to %d", gw_matter_trans_file_count());
    return delete_file(st, node->name);
}

int gw_matter_trans_file_reset() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (st.directory.empty()) return OPRT_COM_ERROR;
    if (gw_matter_trans_file_count() == 0) PR_DEBUG("Not exist trans_file_node.");
    // The files first: records that outlive them are forgotten at the next start.
    for (const auto& [rcd_key, node] : all_records()) LOG_CALL(delete_file(st, node.name));
    LOG_CALL(rcd_db_drop(TABLE));
    return open_table(st);
}

int gw_matter_trans_file_key_exist(std::string_view element1, std::string_view element2,
                                   int pro_type) {
    return transition_eng_file_check_exist(trans_file_key(element1, element2, pro_type));
}

int gw_matter_trans_file_version_get(std::string_view file_key, std::string& version) {
    const std::lock_guard lock(state().mtx);
    const std::optional<TRANS_FILE_NODE_S> node = find_record(file_key);
    if (!node) return OPRT_NOT_FOUND;
    version = node->Fver;
    return 0;
}

int gw_matter_trans_file_count() {
    uint32_t count = 0;
    return rcd_entry_num_get(TABLE, count) == 0 ? int(count) : 0;
}

bool gw_matter_trans_file_has_room() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return !st.directory.empty() && has_room(st);
}

void gw_matter_trans_file_set_added_cb(std::function<void(std::string_view file_key)> tell) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.added.swap(tell);
}
