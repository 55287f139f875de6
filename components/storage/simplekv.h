// The file of the key-value store: up to 512 named values, encrypted, with an
// index that is also in memory.
//
// A change builds the whole new file and replaces the old one, so a failed or
// interrupted change leaves everything as it was. Damaged values are taken
// from the backup, a copy of the file made two minutes after a change; those
// that are damaged there too are lost, and only they. A disk that delivers
// nothing for a while costs nothing: the calls fail and change nothing. Files
// whose key is lost get the ending "_unreadable", and the store begins empty.
//
// Call from any thread. A call works on the disk, and logs, with the store's
// lock held. Modules use rori_ws_db.h, whose result codes these calls return.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/queue_timer.h"
#include "storage/simplekv_image.h"
#include "storage/store_file.h"

// Of simplekv_init.
constexpr int SIMPLEKV_OPEN_FAILED = -3;    // the system cannot read the files now
constexpr int SIMPLEKV_CREATE_FAILED = -5;  // a new or mended file cannot be stored, or the key
constexpr int SIMPLEKV_NO_TIMER = -6;

class SimpleKv final : public std::enable_shared_from_this<SimpleKv> {
public:
    // Opens or creates the store in `folder`, which ends with "/". `data_key`
    // decrypts files that came without their key file.
    static int open(const std::string& folder, const STORE_KEY& data_key,
                    std::shared_ptr<SimpleKv>& out, int backup_ms = 120000);
    SimpleKv(const SimpleKv&) = delete;
    SimpleKv& operator=(const SimpleKv&) = delete;

    int write(std::string_view key, std::string_view value);
    int read(std::string_view key, std::string& value);
    int fuzzy_read(std::string_view prefix, int& index, std::string& value);
    int remove(std::string_view key);
    int fuzzy_remove(std::string_view prefix);
    int rebuild();  // leaves out deleted values and unused room
    int format();   // removes all values
    int backup();   // now
    void dump();    // logs the index
    const std::string& folder() const { return folder_; }

private:
    SimpleKv(std::string folder, int backup_ms);
    int load(const STORE_KEY& data_key);
    bool is_key_of_data(const STORE_KEY& key) const;
    bool is_foreign(const char* name, const STORE_KEY& key) const;
    int put_foreign_aside() const;
    bool is_backup_current() const;
    int load_image(const std::string& path, KV_IMAGE_S& image, bool& changed) const;
    int load_best(KV_IMAGE_S& image, bool& changed) const;
    int read_slot(const MAG_REC_S& slot, std::string& value) const;
    bool holds(const MAG_REC_S* slot, std::span<const uint8_t> data) const;
    bool read_areas(KV_IMAGE_S& image) const;
    int store(KV_IMAGE_S& image);
    template <class Match>
    int remove_if(Match match);

    int make_timer();
    void backup_later();

    const std::string folder_;
    const int backup_ms_;
    std::optional<QueueTimer> timer_;  // runs while a backup is due

    std::mutex mtx_;  // guards everything below, and the data file
    STORE_KEY key_{};
    StoreFile file_;
    KV_INDEX_S index_;
};

// The one store of the process. KVS_NOT_INIT before simplekv_init; a second
// simplekv_init does nothing.
int simplekv_init(const std::string& folder, const STORE_KEY& data_key);
int simplekv_write(std::string_view key, std::string_view value);
int simplekv_read(std::string_view key, std::string& value);
int simplekv_fuzzy_read(std::string_view prefix, int& index, std::string& value);
int simplekv_delete(std::string_view key);
int simplekv_fuzzy_delete(std::string_view prefix);
int simplekv_rebuild();
int simplekv_format();
int simplekv_dump();
std::string simplekv_get_path();  // the folder, empty before simplekv_init
