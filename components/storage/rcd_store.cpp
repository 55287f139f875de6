/*
 * Keeps the open databases of one directory by name and has their saving, backup and merging done
 * by timers on a queue. init settles directory and key and must succeed before a database can be
 * opened. create opens a table and gives it its timers; `with` hands the table to the caller's
 * work and then starts the timers for what has become due, as each job does when it ends. Pointers
 * are copied from the map under its lock and used outside it, so a database that is dropped
 * meanwhile lives on until its last user is done.
 */
#include "storage/rcd_store.h"

#include <unistd.h>

#include <array>
#include <filesystem>
#include <optional>
#include <set>
#include <vector>

#include "runtime/own_queue.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"

namespace {

constexpr size_t PATH_LEN_MAX = 120;
constexpr size_t NAME_LEN_MAX = 63;
constexpr std::string_view KEY_FILE = "tyRcdEncKey";

// Whether the key belongs to one of the databases. Plain ones don't answer to any.
bool opens_database(const std::string& dir, const STORE_KEY& key) {
    std::error_code error;  // an unreadable directory has no databases
    std::filesystem::directory_iterator it(dir, error), end;
    for (; !error && it != end; it.increment(error)) {
        StoreFile file;
        RCD_IMAGE_S image;
        // Backups end in .rdb_bak and are passed over.
        if (it->path().extension() != ".rdb") continue;
        if (rcd_image_load(it->path(), file, image) == 0 && rcd_image_key_fits(image, key))
            return true;
    }
    return false;
}

// Never destroyed: threads may still use it while the process exits.
OwnQueue& jobs() {
    static auto* queue = new OwnQueue("rcd_store");
    return *queue;
}

enum JOB_E { JOB_SAVE, JOB_BACKUP, JOB_MERGE_CHECK, JOB_MERGE, JOB_COUNT };

}  // namespace

// Jobs and callers may use the table at the same time, since it has a lock of its own.
struct RcdStore::OPEN_S {
    OPEN_S(const std::string& dir, std::string_view name, const RCD_DB_EXT_S& ext,
           const STORE_KEY& key, const RCD_PERIODS_S& times)
        : table(dir, name, ext, key), periods(times) {}
    static int add_timers(const OPEN& db);
    void run(JOB_E job);
    void start_timers();
    void start(JOB_E job, uint32_t delay_ms) { timers[job]->within(delay_ms); }

    RcdTable table;
    const RCD_PERIODS_S periods;
    std::array<std::optional<QueueTimer>, JOB_COUNT> timers;  // of `jobs`
};

int RcdStore::OPEN_S::add_timers(const OPEN& db) {
    for (int i = 0; i < JOB_COUNT; ++i) {
        // A dropped database may go while its timer fires.
        const auto run = [weak = std::weak_ptr(db), job = JOB_E(i)] {
            // The pointer keeps the database for the length of the job. Were it captured instead
            // of the weak one, database and timer would own each other and neither would be freed.
            if (const OPEN alive = weak.lock()) alive->run(job);
        };
        if (const int ret = db->timers[i].emplace(jobs().handle(), run).result(); ret != 0)
            return ret;
    }
    // The merge check repeats; the other timers run when start asks for them.
    db->timers[JOB_MERGE_CHECK]->repeat(db->periods.merge_check_ms);
    return 0;
}

void RcdStore::OPEN_S::run(JOB_E job) {
    // What fails is logged there and stays due.
    switch (job) {
        case JOB_SAVE:
            (void)table.save();
            break;
        case JOB_BACKUP:
            (void)table.backup();
            break;
        case JOB_MERGE_CHECK:
            // The merge comes later and checks again whether it is due, as the table may have been
            // compacted or changed by then. By default that is one minute after the check.
            if (table.merge_due()) start(JOB_MERGE, periods.merge_delay_ms);
            break;
        default:
            (void)table.merge_if_due();
    }
    // What failed is still due and gets its next try here. A merge also makes a backup due.
    start_timers();
}

void RcdStore::OPEN_S::start_timers() {
    const RCD_DUE_S due = table.due();
    // By default a save follows a change within one second, but is tried again after a minute once
    // it has failed.
    if (due.save) start(JOB_SAVE, due.save_failed ? periods.backup_ms : periods.save_ms);
    if (due.backup) start(JOB_BACKUP, periods.backup_ms);
}

int RcdStore::init(std::string_view path) {
    if (path.empty() || path.size() > PATH_LEN_MAX) {
        PR_ERR("[ty_rcd] err:path is null or too long.");
        return OPRT_INVALID_PARM;
    }
    // Held to the end, so a second init that runs at the same time waits and then finds dir_ set.
    const std::lock_guard files(files_mtx_);
    {
        const std::lock_guard lock(mtx_);
        // A later init succeeds without effect, even with another path.
        if (!dir_.empty()) return 0;
    }
    const std::string folder = std::string(path) + "/rcdDb";
    if (const int ret = make_folder(folder); ret != 0) return ret;
    const std::string dir = folder + '/';
    STORE_KEY key;
    const auto opens_data = [&](const STORE_KEY& tried) { return opens_database(dir, tried); };
    const std::string key_file = dir + std::string(KEY_FILE) + ".rdb";
    if (const int ret = load_store_key(key_file, nullptr, opens_data, key); ret != 0) return ret;
    // Set together and last, because a dir_ that is not empty tells check_name that the key is
    // ready too.
    const std::lock_guard lock(mtx_);
    dir_ = dir;
    key_ = key;
    return 0;
}

int RcdStore::check_name(std::string_view name) {
    // The name becomes a path, and the key file is no database.
    if (name.empty() || name.size() > NAME_LEN_MAX || name == KEY_FILE ||
        name.find('/') != name.npos || name.find('\0') != name.npos) {
        PR_ERR("[ty_rcd] err:file_name is null, too long or no name.");
        return OPRT_INVALID_PARM;
    }
    const std::lock_guard lock(mtx_);
    return dir_.empty() ? OPRT_RCD_NOT_INITED : 0;
}

RcdStore::OPEN RcdStore::find(std::string_view name) {
    const std::lock_guard lock(mtx_);
    const auto it = open_.find(name);
    return it == open_.end() ? nullptr : it->second;
}

int RcdStore::create(std::string_view name, uint32_t rawdata_max, const RCD_DB_EXT_S& ext) {
    if (const int ret = check_name(name); ret != 0) {
        if (ret != OPRT_RCD_NOT_INITED) return ret;
        PR_ERR("[ty_rcd] udb_mng not init yet.");
        return OPRT_COM_ERROR;
    }
    // Held until the database is in the map: two calls with one name must not open the same files
    // twice.
    const std::lock_guard files(files_mtx_);
    // For a database that is already open only the limit is applied; `ext` is not looked at.
    if (const OPEN db = find(name)) {
        const int ret = db->table.rawdata_max_set(rawdata_max);
        db->start_timers();
        return ret;
    }
    // dir_ and key_ don't change any more.
    const auto db = std::make_shared<OPEN_S>(dir_, name, ext, key_, periods_);
    int ret = db->table.open(rawdata_max);
    if (ret == 0) ret = OPEN_S::add_timers(db);
    if (ret != 0) {
        PR_ERR("[ty_rcd] open %.*s fails %d", int(name.size()), name.data(), ret);
        return ret;
    }
    db->start_timers();
    // Entered last, so find can't hand out a table that is not open yet or has no timers.
    const std::lock_guard lock(mtx_);
    open_.emplace(name, db);
    return 0;
}

int RcdStore::drop(std::string_view name) {
    const std::lock_guard files(files_mtx_);
    const OPEN db = find(name);
    if (!db) {
        PR_ERR("[ty_rcd] err:__get_udb_handler is null,name:%.*s.", int(name.size()), name.data());
        return OPRT_COM_ERROR;
    }
    PR_NOTICE("rcd_file_drop [%.*s]", int(name.size()), name.data());
    {
        const std::lock_guard lock(mtx_);
        // Out of the map before the files go, so new callers don't find it. files_mtx_ keeps
        // create from opening the files until they are deleted.
        open_.erase(open_.find(name));
    }
    return db->table.drop();
}

int RcdStore::names(std::vector<std::string>& names) {
    std::unique_lock lock(mtx_);
    if (dir_.empty()) return OPRT_RCD_NOT_INITED;
    // Once set, dir_ stays the same, so the directory can be read without the lock.
    lock.unlock();
    std::set<std::string> found;
    std::error_code error;
    for (std::filesystem::directory_iterator it(dir_, error), end; !error && it != end;
         it.increment(error)) {
        // "a.rdb" and "a.rdb_bak" both have the stem "a", and the set keeps one of them. A
        // database of which just the backup is left is listed as well.
        const std::string name = it->path().stem();
        const RCD_PATHS_S paths(dir_, name);
        const bool is_database = it->path() == paths.db || it->path() == paths.backup;
        if (is_database && name != KEY_FILE && !name.starts_with("tmp_")) found.insert(name);
    }
    if (error) return OPRT_COM_ERROR;
    names.assign(found.begin(), found.end());
    return 0;
}

int RcdStore::is_exist(std::string_view name, bool& exists) {
    if (const int ret = check_name(name); ret != 0) return ret;
    const RCD_PATHS_S paths(dir_, name);
    exists = access(paths.db.c_str(), R_OK | W_OK) == 0 ||
             access(paths.backup.c_str(), R_OK | W_OK) == 0;
    return 0;
}

int RcdStore::save_all() {
    std::vector<OPEN> all;
    {
        // The list is copied so that mtx_ is free during the slow saves.
        const std::lock_guard lock(mtx_);
        for (const auto& [name, db] : open_) all.push_back(db);
    }
    int ret = 0;
    // One failure doesn't keep the others from being saved; the last error is returned.
    for (const OPEN& db : all)
        if (const int saved = db->table.save(); saved != 0) ret = saved;
    return ret;
}

int RcdStore::with(std::string_view name, const std::function<int(RcdTable&)>& work) {
    const OPEN db = find(name);
    if (!db) {
        PR_ERR("[ty_rcd] err:__get_udb_handler is null,name:%.*s.", int(name.size()), name.data());
        return OPRT_COM_ERROR;
    }
    const int ret = work(db->table);
    // Also after an error: work that failed may have rewritten the file and made a backup due.
    db->start_timers();
    return ret;
}

int RcdStore::copy_check(std::string_view name) {
    if (check_name(name) != 0) return OPRT_COM_ERROR;
    const std::string path = RCD_PATHS_S(dir_, name).copy;
    StoreFile file;
    RCD_IMAGE_S image;
    const int ret = rcd_image_load(path, file, image);
    if (ret == 0 && rcd_image_is_whole(image)) return 0;
    // A copy with a bad table or a damaged value is deleted. One that can't be read just now
    // stays, as it may be good.
    if (ret == 0 || (ret != OPRT_NOT_FOUND && rcd_image_unusable(ret))) (void)remove_file(path);
    return OPRT_COM_ERROR;
}

// The update is over once all of it is on disk: without its last records the
// next start needs the copy.
int RcdStore::copy_remove(std::string_view name) {
    int ret = check_name(name);
    const OPEN db = ret == 0 ? find(name) : nullptr;
    // A database that is not open has nothing to save. If the save fails, the copy stays.
    if (db) ret = db->table.save();
    return ret == 0 ? remove_file(RCD_PATHS_S(dir_, name).copy) : ret;
}
