/*
 * Holds the one table in memory and brings its changes to the files. Looking, changing and
 * clearing load it at first use; a change marks it pending, and group_scene_save_check writes it,
 * either when the due time has come or at the end of a GrpSceGather. save copies the list under
 * `mutex` and writes the copy under `save_mtx` alone, so users of a loaded table do not wait for
 * the writing. Whoever needs both locks takes `save_mtx` first. A failed write leaves the table
 * pending and due again.
 */
#include "group_scene/group_scene_sto.h"

#include <array>
#include <atomic>
#include <mutex>
#include <utility>

#include "group_scene/group_scene_query.h"
#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_file.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr char FLAG_FILE[] = "grp_sce_flag_file";
constexpr std::array TABLE_FILES = {"grp_sce_save_file", "grp_sce_save_bak_file"};  // by the flag
constexpr char OLD_KEY[] = "grp_sce_list";  // where earlier versions kept the table

constexpr int64_t GATHER_MS = 50;
constexpr int64_t RETRY_MS = 1000;

struct FILES_S {
    std::string folder;  // ends with "/"
    uint8_t current = 0;
    bool has_old_key = false;  // it goes once the files have its table

    std::string flag() const { return folder + FLAG_FILE; }
    std::string table(int which) const { return folder + TABLE_FILES[which]; }
};

struct STATE_S {
    // Tested without a lock at each use and once more in load under `save_mtx`, so that two first
    // users do not both read the files. It stays false while there is no folder.
    std::atomic<bool> loaded = false;

    std::mutex save_mtx;  // from taking the copy to the last write; before `mutex`
    FILES_S files;

    std::mutex mutex;  // guards everything below
    std::string given_folder;
    GRP_SCE_LIST list;
    bool pending = false;  // the files are behind
    std::optional<int64_t> due_ms;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the files

std::optional<std::string> read_whole(const std::string& path) {
    StoreFile file;
    std::vector<uint8_t> bytes;
    if (open_file(path, file) != 0 || read_file(file, bytes) != 0) return std::nullopt;
    return std::string(text_of(bytes));
}

int write_whole(const std::string& path, std::string_view text) {
    const int ret = replace_file(path, bytes_of(text));
    if (ret != 0) PR_ERR("write group scene file:%s error.", path.c_str());
    return ret;
}

// The flag is the raw byte 0 or 1, not a digit. `current` follows only a good write: after a
// failure the next save goes to the same other file again, and the valid table stays untouched.
int write_flag(FILES_S& files, uint8_t current) {
    const int ret = write_whole(files.flag(), std::string(1, char(current)));
    if (ret == 0) files.current = current;
    return ret;
}

// With `current` 0 the text goes to file 1, and then the flag becomes 1. If the flag were written
// first and the table then failed, the flag would point at the older table.
int __save_group_scene_list_to_file(FILES_S& files, const GRP_SCE_LIST& list) {
    const std::string text = grp_sce_list_print(list);
    PR_TRACE("Save group scene list: %s.", text.c_str());
    const uint8_t other = !files.current;
    const int ret = write_whole(files.table(other), text);
    return ret == 0 ? write_flag(files, other) : ret;
}

// The older file first: nothing must be left that the current one could yield to.
int clear_group_scene_file(FILES_S& files) {
    PR_DEBUG("clear_group_scene_file start.");
    int ret = write_whole(files.table(!files.current), "");
    if (ret == 0) ret = write_whole(files.table(files.current), "");
    if (ret == 0) ret = write_flag(files, 0);
    PR_DEBUG("clear_group_scene_file end.");
    return ret;
}

std::optional<GRP_SCE_LIST> read_table(const std::string& path) {
    const std::optional<std::string> text = read_whole(path);
    if (!text) {
        PR_ERR("fopen group scene file :%s error.", path.c_str());
        return std::nullopt;
    }
    // Empty text is a valid empty table, not an error. Only none sends the caller on to the other
    // file, which may hold older groups.
    if (text->empty()) {
        PR_WARN("loade_group_scene_file_to_list null.");
        return GRP_SCE_LIST();
    }
    std::optional<GRP_SCE_LIST> list = grp_sce_list_parse(*text);
    if (list)
        PR_DEBUG("grp sce list:%s.", uni_printable(*text).c_str());
    else
        PR_ERR("read group scene file data invalid:%s.", uni_printable(*text).c_str());
    return list;
}

GRP_SCE_LIST loade_group_scene_file_to_list(FILES_S& files) {
    const std::optional<std::string> flag = read_whole(files.flag());
    if (!flag) PR_ERR("open error group scene file %s.", files.flag().c_str());
    const uint8_t value = flag && !flag->empty() ? uint8_t(flag->front()) : 0;
    PR_DEBUG("group scene flag file val: 0x%x.", value);
    // A missing, empty or odd flag counts as 0. Should file 0 then be unreadable, the loop below
    // still tries file 1.
    files.current = value == 1;
    PR_DEBUG("flag:%d, %s,%s,%s.", files.current, files.table(files.current).c_str(),
             files.table(0).c_str(), files.table(1).c_str());

    for (const uint8_t which : {files.current, uint8_t(!files.current)}) {
        if (std::optional<GRP_SCE_LIST> list = read_table(files.table(which))) {
            files.current = which;  // the next save leaves the sound file alone
            return std::move(*list);
        }
    }
    return {};
}

GRP_SCE_LIST read_old_key(FILES_S& files) {
    std::string text;
    if (const int ret = wd_common_read(OLD_KEY, text); ret != 0) {
        PR_DEBUG("read %s err. %d", OLD_KEY, ret);
        PR_DEBUG("No old group scene flag file.");
        return {};
    }
    files.has_old_key = true;
    return grp_sce_list_parse(text).value_or(GRP_SCE_LIST());
}

void delete_old_key(FILES_S& files) {
    // One attempt at most. If the delete fails, the next start still reads the files, because the
    // flag file has been written by then.
    if (!std::exchange(files.has_old_key, false)) return;
    if (const int ret = wd_common_delete(OLD_KEY)) PR_ERR("clear %s err. %d", OLD_KEY, ret);
}

// --- memory and files; the first three need `save_mtx`

bool __group_scene_save_init(STATE_S& st, const std::string& folder) {
    if (folder.empty()) return false;
    PR_DEBUG("=====__group_scene_save_init=====");
    FILES_S& files = st.files = {folder.ends_with('/') ? folder : folder + '/'};
    PR_DEBUG("group scene flag file: %s.", files.flag().c_str());
    PR_DEBUG("group scene file: %s.", files.table(0).c_str());
    PR_DEBUG("group scene back file: %s.", files.table(1).c_str());
    GRP_SCE_LIST list =
        uni_fs_is_exist(files.flag()) ? loade_group_scene_file_to_list(files) : read_old_key(files);

    const std::lock_guard lock(st.mutex);
    if (!st.pending) st.list = std::move(list);  // else memory has the newer one
    st.pending |= files.has_old_key;
    st.loaded = true;
    return files.has_old_key;
}

bool are_files_empty(const FILES_S& files) {
    return rori_hal_fs_get_size(files.table(0)) <= 0 && rori_hal_fs_get_size(files.table(1)) <= 0;
}

int write_list(FILES_S& files, const GRP_SCE_LIST& list) {
    const int ret =
        list.empty() ? clear_group_scene_file(files) : __save_group_scene_list_to_file(files, list);
    if (ret == 0)
        delete_old_key(files);
    else
        PR_ERR("__save_group_scene_list_to_file error.");
    return ret;
}

void save_within(STATE_S& st, int64_t delay_ms) {
    {
        const std::lock_guard lock(st.mutex);
        st.pending = true;
        // The first due time stands, so a stream of changes cannot push the save off: changes at
        // 0, 20 and 40 ms are all due at 50.
        if (!st.due_ms) st.due_ms = plat_now_ms() + delay_ms;
    }
    group_scene_query_wake();
}

// Ends the turn at the disk that `saving` holds.
int save(STATE_S& st, std::unique_lock<std::mutex> saving) {
    std::unique_lock lock(st.mutex);
    st.due_ms.reset();
    // `pending` is cleared under the same lock that covers the copying. A change made during the
    // writing sets it again and gets a save of its own instead of being lost.
    if (!std::exchange(st.pending, false)) return 0;
    const GRP_SCE_LIST copy = st.list;
    lock.unlock();

    if (const int ret = write_list(st.files, copy); ret != 0) {
        save_within(st, RETRY_MS);
        return ret;
    }
    // Released before the event, so that a subscriber can save the table again even if it runs in
    // this thread.
    saving.unlock();
    (void)ty_publish_event(EVENT_GROUP_SCENE_STO);  // saved, whatever the subscribers say
    return 0;
}

void load(STATE_S& st, bool again) {
    const std::string folder = group_scene_get_sto_path();
    std::unique_lock saving(st.save_mtx);
    if (st.loaded && !again) return;
    const bool is_old_form = __group_scene_save_init(st, folder);
    if (is_old_form) (void)save(st, std::move(saving));  // a failure is repeated
}

STATE_S& loaded_state() {
    STATE_S& st = state();
    if (!st.loaded) load(st, false);
    return st;
}

}  // namespace

void group_scene_set_sto_path(std::string_view folder) {
    if (folder.empty()) return;
    STATE_S& st = state();
    std::unique_lock lock(st.mutex);
    const bool is_first = st.given_folder.empty();
    if (is_first) st.given_folder = folder;
    const std::string path = st.given_folder;
    // Unlocked first, because load takes `save_mtx` and then `mutex`; holding `mutex` here would
    // reverse that order and could deadlock.
    lock.unlock();
    if (!is_first) {
        PR_WARN("group_scene_serve_sto_path set repeat, skip. current path: %s", path.c_str());
        return;
    }
    PR_DEBUG("current path set: %s", path.c_str());
    load(st, true);  // an earlier use may have seen another folder
}

std::string group_scene_get_sto_path() {
    STATE_S& st = state();
    std::unique_lock lock(st.mutex);
    if (!st.given_folder.empty()) return st.given_folder;
    lock.unlock();
    return wd_common_get_path();
}

int group_scene_save_check() {
    STATE_S& st = state();
    return save(st, std::unique_lock(st.save_mtx));
}

// Before a folder is known this shows an empty list, since changes are refused until a load has
// succeeded.
void group_scene_sto_look(const std::function<void(const GRP_SCE_LIST&)>& look) {
    STATE_S& st = loaded_state();
    const std::lock_guard lock(st.mutex);
    look(st.list);
}

int group_scene_sto_change(const std::function<bool(GRP_SCE_LIST&)>& change) {
    STATE_S& st = loaded_state();
    if (!st.loaded) return OPRT_COM_ERROR;
    std::unique_lock lock(st.mutex);
    // A `change` that returns false must have left the list as it was, for no save will follow.
    if (!change(st.list)) return 0;
    st.pending = true;
    const bool is_empty = st.list.empty();
    lock.unlock();

    // While a gather is held, the change stays pending and the gather's end saves it. Otherwise an
    // emptied table is written at once in this thread, and any other waits for GATHER_MS. A failed
    // save does not show in the result.
    if (GrpSceGather::is_held()) return 0;
    if (is_empty)
        (void)group_scene_save_check();  // a failure is repeated
    else
        save_within(st, GATHER_MS);
    return 0;
}

std::vector<GRP_SCE_MEMBER_S> group_scene_sto_members(uint16_t group,
                                                      std::optional<uint16_t> scene) {
    std::vector<GRP_SCE_MEMBER_S> members;
    group_scene_sto_look([&](const GRP_SCE_LIST& list) {
        if (const auto* entry = grp_sce_list_find(list, group, scene)) members = entry->members;
    });
    return members;
}

GrpSceGather::~GrpSceGather() {
    // Gathers may nest, as `held` counts per thread: going from 2 to 1 saves nothing, from 1 to 0
    // saves. If nothing is pending, that save writes nothing.
    if (--held == 0) (void)group_scene_save_check();  // a failure is repeated
}

std::optional<int64_t> group_scene_sto_due_ms() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mutex);
    return st.due_ms;
}

int group_scene_sto_clear() {
    STATE_S& st = loaded_state();
    if (!st.loaded) return 0;
    // Held from here to the end of the writing, so a save under way finishes first and cannot
    // bring old groups back after the clearing.
    std::unique_lock saving(st.save_mtx);
    const bool is_stored = !are_files_empty(st.files);
    {
        const std::lock_guard lock(st.mutex);
        st.list.clear();
        // Files that are already empty are not written again, and then no event goes out. The
        // assignment also drops an earlier pending change, whose list is gone.
        st.pending = is_stored;
    }
    return save(st, std::move(saving));
}
