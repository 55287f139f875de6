/*
 * Holds one record database: the table in memory, the values in the file. A write appends its
 * value to the file at once but changes the table in memory alone; until the next save the file
 * keeps its old table, with unknown bytes behind the values it knows. Saving, expanding and
 * compacting go one way: read_live joins the file's bytes with the table in memory, store mends
 * and packs them and replaces the whole file, and adopt takes over the result. The methods called
 * from outside lock mtx_; the helpers behind them expect it to be held.
 */
#include "storage/rcd_table.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "runtime/aes128.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"

// The name "a" gives a.rdb, a.rdb_bak and tmp_a.rdb. The backup's path is built from `db`, which
// must therefore be declared before it.
RCD_PATHS_S::RCD_PATHS_S(const std::string& dir, std::string_view name)
    : db(dir + std::string(name) + ".rdb"),
      backup(db + "_bak"),
      copy(dir + "tmp_" + std::string(name) + ".rdb") {}

RcdTable::RcdTable(const std::string& dir, std::string_view name, const RCD_DB_EXT_S& ext,
                   const STORE_KEY& key)
    : paths_(dir, name), ext_(ext), key_(key) {}

// --- opening and closing

int RcdTable::open(uint32_t rawdata_max) {
    const std::lock_guard lock(mtx_);
    RCD_IMAGE_S image;
    // `loaded` keeps the result for the main file while `ret` goes on to the backup; the steps
    // below need both.
    const int loaded = rcd_image_load(paths_.db, file_, image);
    int ret = loaded;
    // A main file that can't be read just now ends the open instead: the older backup would
    // otherwise replace data that may be good.
    if (rcd_image_unusable(ret)) ret = load_backup(image);
    // A new database is for files that are no good, not for a disk that is off.
    if (rcd_image_unusable(ret) && std::max(loaded, ret) == FILE_HAS_GAPS)
        return OPRT_RCD_OPEN_FAILED;
    if (rcd_image_unusable(ret)) {
        PR_NOTICE("[ty_rcd] init NEW normal file %s", paths_.db.c_str());
        image = rcd_image_new(rawdata_max);
        ret = 0;
    }
    if (ret != 0) return ret;

    // Before the store, which takes rcd_max from hd_. If the store fails on a file that did load,
    // the table is ready for use all the same.
    adopt(image);
    // Written when the image comes from the backup or is new, or when a value is damaged, which
    // store then mends.
    if (loaded != 0 || !rcd_image_is_whole(image)) ret = store(image, hd_.rcd_max, RCD_KEEP_E::all);
    if (ret != 0 && loaded == OPRT_NOT_FOUND) return OPRT_RCD_OPEN_FAILED;
    if (ret != 0 && loaded != 0) return OPRT_RCD_CREATE_FAILED;
    // A table with a damaged value serves all others, also while the disk is full.
    if (ret != 0) due_.save = due_.save_failed = true;

    cursor_ = nth_valid(1);
    due_.backup = backup_is_old();
    // A limit below the bytes in use is refused with a warning, and the open still succeeds.
    limit(rawdata_max);
    return 0;
}

int RcdTable::drop() {
    const std::lock_guard lock(mtx_);
    // What a later start would restore goes first.
    int ret = remove_file(paths_.copy);
    // Each file goes only after the one before it, so a failure can't leave a copy or backup
    // behind without its database file.
    if (ret == 0) ret = remove_file(paths_.backup);
    if (ret == 0) ret = remove_file(paths_.db);
    // Closed even if a file could not be deleted. With nothing due, a save that still comes finds
    // no work.
    file_.close();
    due_ = {};
    return ret;
}

int RcdTable::rawdata_max_set(uint32_t rawdata_max) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    limit(rawdata_max);
    return 0;
}

int RcdTable::rawdata_max_get(uint32_t& rawdata_max) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_NOT_FOUND;
    rawdata_max = hd_.rawdata_max;
    return 0;
}

void RcdTable::limit(uint32_t rawdata_max) {
    if (rawdata_max == hd_.rawdata_max) return;
    // Invalid records count too. With 600 valid and 400 invalid bytes a limit of 800 is refused
    // until a compaction has freed the 400.
    const uint64_t used = use().bytes;
    if (rawdata_max < used) {
        PR_WARN(
            "[ty_rcd] new max_len can't less than written data length, writtern length:%llu,"
            "max_len:%u",
            static_cast<unsigned long long>(used), rawdata_max);
        return;
    }
    hd_.rawdata_max = rawdata_max;
    changed();
}

// --- by key

int RcdTable::read(std::string_view key, std::string& value) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    const RCD_INFO_S* rcd = find(key);
    return rcd ? read_value(*rcd, value) : OPRT_NOT_FOUND;
}

int RcdTable::write(std::string_view key, std::string_view value) {
    std::span<const uint8_t> stored = bytes_of(value);
    std::vector<uint8_t> cipher;
    // Done before the lock is taken, so others need not wait for the cipher.
    if (ext_.enable_encrypt) {
        if (const int ret = aes128_ecb_encode(stored, cipher, key_); ret != 0) {
            PR_ERR("aes128_ecb_encode fail:%d", ret);
            return ret;
        }
        stored = cipher;
    }

    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    // After a failed save the table in the file is behind the one in memory. Nothing more is
    // accepted until the file has caught up.
    if (due_.save_failed && save_pending() != 0) return OPRT_RCD_WRITE_FAILED;
    if (holds(key, stored)) return 0;
    // Room comes first, because a rewrite moves end_. The value is appended before the old record
    // is given up: if that fails, the old value still counts, and as end_ has not moved, the next
    // write goes to the same place.
    if (const int ret = make_room(stored.size()); ret != 0) return ret;
    if (append_at(file_, end_, stored) != 0) return OPRT_RCD_WRITE_FAILED;
    forget(key);
    add(key, stored);
    changed();
    return 0;
}

int RcdTable::remove(std::string_view key) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    if (!find(key)) return OPRT_NOT_FOUND;
    if (due_.save_failed && save_pending() != 0) return OPRT_RCD_WRITE_FAILED;
    // Only the table in memory changes; the bytes stay in the file until a compaction.
    forget(key);
    changed();
    return 0;
}

int RcdTable::exists(std::string_view key, bool& exists) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    exists = find(key) != nullptr;
    return exists ? 0 : OPRT_NOT_FOUND;
}

int RcdTable::keys(std::vector<std::string>& keys) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    keys.clear();
    for (const auto& rcd : rcds_)
        if (rcd.valid && rcd.key[0]) keys.emplace_back(rcd.key);
    return 0;
}

int RcdTable::num(uint32_t& num) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    num = use().valid;
    return 0;
}

// The pointer is good until records are added or the table is adopted anew.
RCD_INFO_S* RcdTable::find(std::string_view key) {
    const auto it = index_.find(std::string(key));
    return it == index_.end() ? nullptr : &rcds_[it->second];
}

// `stored` is left alone unless the bytes could be read and match their checksum.
int RcdTable::read_stored(const RCD_INFO_S& rcd, std::vector<uint8_t>& stored) const {
    std::vector<uint8_t> bytes(rcd.len);
    if (read_at(file_, rcd.offset, bytes) != 0) {
        PR_ERR("[ty_rcd] read data fails, len:%u", rcd.len);
        return OPRT_COM_ERROR;
    }
    if (const uint32_t crc = uni_crc32(bytes); crc != rcd.crc32) {
        PR_ERR("[ty_rcd] data crc32 check fails %u %u,len:%u", crc, rcd.crc32, rcd.len);
        return OPRT_RCD_DAMAGED;
    }
    stored = std::move(bytes);
    return 0;
}

int RcdTable::read_value(const RCD_INFO_S& rcd, std::string& value) const {
    std::vector<uint8_t> bytes;
    if (const int ret = read_stored(rcd, bytes); ret != 0) return ret;
    if (ext_.enable_encrypt) {
        const int ret = aes128_ecb_decode(bytes, bytes, key_);
        // Decrypted in place; the length without the padding is found afterwards from the plain
        // bytes. A negative length is an error.
        const int len = ret == 0 ? aes_get_actual_length(bytes) : ret;
        if (len < 0) {
            PR_ERR("aes128_ecb_decode fail. %d", len);
            return len;
        }
        bytes.resize(len);
    }
    value = text_of(bytes);
    return 0;
}

// Compares what is in the file, encrypted or not: under one key ECB turns equal input into equal
// output. Length and checksum come first to spare the read, and the bytes decide, since different
// values can share a checksum. A damaged old value counts as different and is written again.
bool RcdTable::holds(std::string_view key, std::span<const uint8_t> stored) {
    const RCD_INFO_S* rcd = find(key);
    if (!rcd || rcd->len != stored.size() || rcd->crc32 != uni_crc32(stored)) return false;
    std::vector<uint8_t> old;
    return read_stored(*rcd, old) == 0 && std::ranges::equal(old, stored);
}

// At most one expansion and one compaction.
int RcdTable::make_room(size_t size) {
    const USE_S used = use();
    // Invalid bytes can be won back, so only valid ones count here. The old value of the same key
    // is among them, as it is given up after the new one is written.
    if (used.valid_bytes + size > hd_.rawdata_max) {
        PR_ERR("[ty_rcd] records total length write out of range:%u,current size to write:%zu",
               hd_.rawdata_max, size);
        return OPRT_RCD_FULL;
    }
    int ret = 0;
    if (rcds_.size() == hd_.rcd_max) {
        // In a full table of 64, 48 valid records double it to 128; with 47 a compaction frees 17
        // entries.
        const bool expand = used.valid >= 3 * rcds_.size() / 4;
        ret = expand ? rewrite(2 * hd_.rcd_max, RCD_KEEP_E::all)
                     : rewrite(hd_.rcd_max, RCD_KEEP_E::valid);
    }
    // Counted anew, as the step above may have compacted. With a limit of 1000, 900 bytes in use
    // and 500 of them valid, a write of 200 passes the first check but needs this compaction,
    // which leaves 500.
    if (ret == 0 && use().bytes + size > hd_.rawdata_max)
        ret = rewrite(hd_.rcd_max, RCD_KEEP_E::valid);
    return ret;
}

void RcdTable::forget(std::string_view key) {
    const auto it = index_.find(std::string(key));
    if (it == index_.end()) return;
    // The entry stays in its place, so the positions in index_ and cursor_ remain right.
    rcds_[it->second].valid = 0;
    index_.erase(it);
}

// The value must already be in the file at end_, and an older record of the key must have been
// forgotten.
void RcdTable::add(std::string_view key, std::span<const uint8_t> stored) {
    RCD_INFO_S rcd;
    rcd.crc32 = uni_crc32(stored);
    rcd.offset = end_;
    rcd.len = uint32_t(stored.size());
    rcd.valid = 1;
    // copy adds no NUL; the last byte of the zeroed key serves as one.
    key.copy(rcd.key, RCD_KEY_LEN_MAX);
    index_[std::string(key)] = rcds_.size();
    rcds_.push_back(rcd);
    end_ += rcd.len;
}

// After every change: the cursor of a record that is gone moves on to the next.
void RcdTable::changed() {
    ++hd_.wr_count;
    due_.save = true;
    due_.backup = ext_.need_backup;
    if (rcds_.empty()) return;
    // Without a cursor the search starts at the last record, so the first write to an empty table
    // puts the cursor on it. If record 1 is removed while the cursor is there and 2 is invalid, it
    // moves to 3; with no valid record behind it, it becomes -1.
    const auto from = rcds_.begin() + (cursor_ < 0 ? int(rcds_.size()) - 1 : cursor_);
    const auto next = std::find_if(from, rcds_.end(), [](const auto& rcd) { return rcd.valid; });
    cursor_ = next == rcds_.end() ? -1 : int(next - rcds_.begin());
}

// --- by cursor

int RcdTable::seek(int offset, RCD_WHENCE_E whence) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    return move_cursor(offset, whence);
}

int RcdTable::read_cursor(std::string* key, std::string& value) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    return read_at_cursor(key, value);
}

int RcdTable::read_next(std::string* key, std::string& value) {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    const int ret = move_cursor(1, RCD_CUR);
    return ret == 0 ? read_at_cursor(key, value) : ret;
}

int RcdTable::read_at_cursor(std::string* key, std::string& value) const {
    if (cursor_ < 0) return OPRT_RCD_NO_RECORD;
    const int ret = read_value(rcds_[cursor_], value);
    if (ret == 0 && key) *key = rcds_[cursor_].key;
    return ret;
}

int RcdTable::move_cursor(int offset, RCD_WHENCE_E whence) {
    if ((whence == RCD_SET && offset < 0) || (whence == RCD_END && offset > 0))
        return OPRT_INVALID_PARM;
    // Valid records are numbered from 1; 0 means that there is no cursor.
    const int64_t now = cursor_number();
    const int64_t last = use().valid;
    if (whence == RCD_CUR && now == 0) return OPRT_RCD_NO_CURSOR;
    if (whence != RCD_SET && whence != RCD_CUR && whence != RCD_END) return OPRT_RCD_BAD_WHENCE;

    // RCD_SET with 0 is the first record and RCD_END with 0 the last.
    const int64_t base = whence == RCD_SET ? 1 : whence == RCD_CUR ? now : last;
    const int64_t target = base + offset;
    if (target > 0 && target <= last) {
        cursor_ = nth_valid(int(target));
        return 0;
    }
    if (now == 1 && target <= 0) return OPRT_RCD_BEGIN;
    // The cursor stays where it is on failure. Of five records, one step from the fifth is
    // OPRT_RCD_END, but two steps from the fourth are OPRT_RCD_OUT_OF_RANGE.
    return now == last && target > last ? OPRT_RCD_END : OPRT_RCD_OUT_OF_RANGE;
}

// A cursor of -1 makes the range empty and gives 0, for which nth_valid returns -1 again. adopt
// relies on this pair.
int RcdTable::cursor_number() const {
    return int(std::count_if(rcds_.begin(), rcds_.begin() + (cursor_ + 1),
                             [](const auto& rcd) { return rcd.valid; }));
}

int RcdTable::nth_valid(int number) const {
    for (size_t i = 0; i < rcds_.size(); ++i)
        if (rcds_[i].valid && --number == 0) return int(i);
    return -1;
}

// --- saving

RCD_DUE_S RcdTable::due() {
    const std::lock_guard lock(mtx_);
    return due_;
}

int RcdTable::save() {
    const std::lock_guard lock(mtx_);
    return save_pending();
}

int RcdTable::backup() {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    if (!ext_.need_backup) return 0;
    const int ret = copy_to(paths_.backup);
    if (ret == 0) due_.backup = false;
    PR_DEBUG("[ty_rcd]backup normal file [%s] %s", paths_.db.c_str(), ret == 0 ? "done" : "failed");
    return ret;
}

bool RcdTable::merge_due() {
    const std::lock_guard lock(mtx_);
    return file_.is_open() && is_merge_due();
}

int RcdTable::merge_if_due() {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    return is_merge_due() ? rewrite(hd_.rcd_max, RCD_KEEP_E::valid) : 0;
}

int RcdTable::copy_make() {
    const std::lock_guard lock(mtx_);
    return file_.is_open() ? copy_to(paths_.copy) : OPRT_COM_ERROR;
}

int RcdTable::copy_restore() {
    const std::lock_guard lock(mtx_);
    if (!file_.is_open()) return OPRT_COM_ERROR;
    StoreFile copy;
    RCD_IMAGE_S image;
    if (rcd_image_load(paths_.copy, copy, image) != 0 || !rcd_image_is_whole(image))
        return OPRT_COM_ERROR;
    // The file comes first: if it can't be replaced, table and file stay as they were.
    if (replace_file(paths_.db, image.bytes, file_) != 0) return OPRT_COM_ERROR;
    adopt(image);
    cursor_ = nth_valid(1);
    // Changes not yet saved belonged to the replaced table and are dropped with it.
    due_ = {.backup = ext_.need_backup};
    return 0;
}

RcdTable::USE_S RcdTable::use() const {
    USE_S used;
    for (const auto& rcd : rcds_) {
        used.bytes += rcd.len;
        if (!rcd.valid) continue;
        used.valid_bytes += rcd.len;
        ++used.valid;
    }
    return used;
}

bool RcdTable::is_merge_due() const {
    const USE_S used = use();
    const uint64_t all = rcds_.size();
    const uint64_t invalid = all - used.valid;
    // The table needs more than half its entries in use and over a third of those invalid: of 33
    // in a table of 64, 12 invalid are enough and 11 are not.
    const bool table = 2 * all > hd_.rcd_max && 3 * invalid > all;
    // With a limit of 3000 this takes 1001 invalid bytes in at least six records; a few large ones
    // alone don't cause a rewrite.
    const bool data = 3 * (used.bytes - used.valid_bytes) > hd_.rawdata_max && invalid > 5;
    return table || data;
}

int RcdTable::load_backup(RCD_IMAGE_S& image) const {
    StoreFile unused;
    // Without backups the answer is the one for a missing file, which open and store already
    // handle.
    return ext_.need_backup ? rcd_image_load(paths_.backup, unused, image) : OPRT_NOT_FOUND;
}

bool RcdTable::backup_is_old() const {
    if (!ext_.need_backup) return false;
    StoreFile file;
    uint8_t hd[sizeof hd_];
    // Comparing headers is enough, as they hold the change count and the checksum of the table,
    // which in turn holds those of the values.
    return open_file(paths_.backup, file) != 0 || read_at(file, 0, hd) != 0 ||
           std::memcmp(hd, &hd_, sizeof hd) != 0;
}

int RcdTable::read_live(RCD_IMAGE_S& image) const {
    // The table comes from memory and the bytes from the file, so appended values are included
    // that the file's own table doesn't list.
    image.hd = hd_;
    image.rcds = rcds_;
    const int ret = read_file(file_, image.bytes);
    if (ret < 0 || image.bytes.size() < sizeof hd_) return OPRT_COM_ERROR;
    // The checksum in memory is that of the last save. Without the header the
    // file was harmed from outside, or the disk is off.
    return std::memcmp(image.bytes.data(), &hd_.crc32, sizeof hd_.crc32) == 0 ? 0 : OPRT_COM_ERROR;
}

int RcdTable::save_pending() {
    return due_.save ? rewrite(hd_.rcd_max, RCD_KEEP_E::all) : 0;
}

int RcdTable::rewrite(uint32_t rcd_max, RCD_KEEP_E keep) {
    RCD_IMAGE_S image;
    if (read_live(image) != 0) return OPRT_RCD_WRITE_FAILED;
    // A plain save was counted by changed() already. A new layout counts as a change of its own,
    // so the header differs from the backup's. The count is raised in the image, and hd_ gets it
    // once the file is written.
    if (rcd_max != hd_.rcd_max || keep == RCD_KEEP_E::valid) {
        PR_DEBUG("[ty_rcd] [%s] %s procedure.", paths_.db.c_str(),
                 keep == RCD_KEEP_E::valid ? "Record merge" : "Record entry expand");
        ++image.hd.wr_count;
        due_.backup = ext_.need_backup;
    }
    return store(image, rcd_max, keep);
}

// Repairs the image, lays it out and makes it the file; it is then what the
// file holds. On failure the file and the table are as before.
int RcdTable::store(RCD_IMAGE_S& image, uint32_t rcd_max, RCD_KEEP_E keep) {
    if (!rcd_image_is_whole(image)) {
        RCD_IMAGE_S spare;
        const int ret = load_backup(spare);
        // The backup may hold the lost values but can't be read now, so nothing is written. With a
        // missing or damaged one `spare` stays empty and mending gives the records up.
        if (ret != 0 && !rcd_image_unusable(ret)) return OPRT_RCD_WRITE_FAILED;
        rcd_image_mend(image, spare);
    }
    image = rcd_image_pack(image, rcd_max, keep);
    if (replace_file(paths_.db, image.bytes, file_) != 0) {
        // Marks a failure only when changes are waiting. A compaction that fails with nothing
        // unsaved doesn't hold up later writes.
        due_.save_failed = due_.save;
        return OPRT_RCD_WRITE_FAILED;
    }
    // Each rewrite carries the whole table, so a pending save is done with it.
    due_.save = due_.save_failed = false;
    adopt(image);
    return 0;
}

int RcdTable::copy_to(const std::string& path) {
    RCD_IMAGE_S image;
    int ret = read_live(image);
    // Unsaved changes or damaged values go through the database file first, and the copy gets the
    // packed bytes. Otherwise the bytes just read are copied as they are.
    if (ret == 0 && (due_.save || !rcd_image_is_whole(image)))
        ret = store(image, hd_.rcd_max, RCD_KEEP_E::all);
    // Removed by a factory reset or replaced by another gateway's: no copy of it
    // may bring the old data back.
    if (ret == 0 && !names_file(paths_.db, file_)) ret = OPRT_COM_ERROR;
    return ret == 0 ? replace_file(path, image.bytes) : ret;
}

// Takes over the table of what is now the file.
void RcdTable::adopt(const RCD_IMAGE_S& image) {
    // Counted in the old table, since a compaction shifts the positions. If record 0 is invalid
    // and the cursor is at 2, it is on the second valid record, which a compaction moves to 1.
    const int number = cursor_number();
    hd_ = image.hd;
    rcds_ = image.rcds;
    end_ = uint32_t(image.bytes.size());
    index_.clear();
    for (size_t i = 0; i < rcds_.size(); ++i) {
        // A valid record without a key can't be found by key, but still takes part in the cursor's
        // numbering.
        if (!rcds_[i].valid || !rcds_[i].key[0]) continue;
        const auto [it, added] = index_.try_emplace(rcds_[i].key, i);
        if (added) continue;
        rcds_[it->second].valid = 0;  // the later of two counts
        it->second = i;
    }
    cursor_ = nth_valid(number);
}
