// One open database of the record store.
//
// A write appends its bytes to the file, where nothing refers to them yet, and
// changes the table in memory. save() then replaces the file by a new one with
// the whole table. Who calls it, and when, is up to the owner: due() tells
// what is waiting.
//
// One lock, held over the file work and its logs. Results are those of
// rcd_db.h; every call on a dropped database is OPRT_COM_ERROR.
#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "storage/rcd_db.h"
#include "storage/rcd_file.h"
#include "storage/store_file.h"

struct RCD_PATHS_S {
    RCD_PATHS_S(const std::string& dir, std::string_view name);
    std::string db, backup, copy;
};

struct RCD_DUE_S {
    bool save = false;
    bool save_failed = false;  // the last one, so the next is better not at once
    bool backup = false;
};

class RcdTable final {
public:
    RcdTable(const std::string& dir, std::string_view name, const RCD_DB_EXT_S& ext,
             const STORE_KEY& key);

    int open(uint32_t rawdata_max);
    int drop();
    int rawdata_max_set(uint32_t rawdata_max);  // unless it holds more
    int rawdata_max_get(uint32_t& rawdata_max);

    int read(std::string_view key, std::string& value);
    int write(std::string_view key, std::string_view value);
    int remove(std::string_view key);
    int exists(std::string_view key, bool& exists);
    int keys(std::vector<std::string>& keys);
    int num(uint32_t& num);

    int seek(int offset, RCD_WHENCE_E whence);
    int read_cursor(std::string* key, std::string& value);  // without a key: nullptr
    int read_next(std::string* key, std::string& value);

    RCD_DUE_S due();
    int save();  // nothing when nothing is due
    int backup();
    int merge_if_due();  // leaves out invalid records when there are many
    bool merge_due();

    int copy_make();
    int copy_restore();

private:
    struct USE_S {
        uint32_t valid = 0;
        uint64_t bytes = 0;  // of all records in the table
        uint64_t valid_bytes = 0;
    };
    USE_S use() const;
    bool is_merge_due() const;

    int load_backup(RCD_IMAGE_S& image) const;
    bool backup_is_old() const;
    int read_live(RCD_IMAGE_S& image) const;
    int store(RCD_IMAGE_S& image, uint32_t rcd_max, RCD_KEEP_E keep);
    int rewrite(uint32_t rcd_max, RCD_KEEP_E keep);
    int save_pending();
    int copy_to(const std::string& path);
    void adopt(const RCD_IMAGE_S& image);
    void limit(uint32_t rawdata_max);

    RCD_INFO_S* find(std::string_view key);
    int read_stored(const RCD_INFO_S& rcd, std::vector<uint8_t>& stored) const;
    int read_value(const RCD_INFO_S& rcd, std::string& value) const;
    bool holds(std::string_view key, std::span<const uint8_t> stored);
    void add(std::string_view key, std::span<const uint8_t> stored);
    int make_room(size_t size);
    void forget(std::string_view key);
    void changed();

    int cursor_number() const;
    int nth_valid(int number) const;
    int move_cursor(int offset, RCD_WHENCE_E whence);
    int read_at_cursor(std::string* key, std::string& value) const;

    const RCD_PATHS_S paths_;
    const RCD_DB_EXT_S ext_;
    const STORE_KEY key_;

    std::mutex mtx_;  // guards everything below
    StoreFile file_;  // closed: not open yet, or dropped
    META_DATA_S hd_;
    std::vector<RCD_INFO_S> rcds_;
    std::unordered_map<std::string, size_t> index_;  // key -> valid record
    uint32_t end_ = 0;                               // where the next record goes
    int cursor_ = -1;                                // a valid record, or none
    RCD_DUE_S due_;
};
