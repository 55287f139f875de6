#include "storage/simplekv.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>
#include <vector>

#include "runtime/aes128.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr const char* DATA_FILE = "rori_user.db";
constexpr const char* BACKUP_FILE = "rori_user.db_bak";
constexpr const char* KEY_FILE = "rori_enckey.db";

constexpr int REBUILD_BACKUP_MS = 1000;

bool is_key(std::string_view key) {
    return !key.empty() && key.size() <= KV_KEY_MAX && key.find('\0') == key.npos;
}

bool starts_with(const MAG_REC_S& slot, std::string_view prefix) {
    return uni_strncasecmp(slot.key, prefix, prefix.size()) == 0;
}

bool exists(const std::string& path) {
    return access(path.c_str(), F_OK) == 0 || errno != ENOENT;
}

bool is_whole(const KV_IMAGE_S& image) {
    return std::ranges::all_of(image.index.slots, [&](const auto& slot) {
        return !slot.valid || kv_is_sound(image.bytes, slot);
    });
}

bool put_making_room(KV_IMAGE_S& image, std::string_view key, std::span<const uint8_t> data) {
    if (kv_put(image, key, data)) return true;
    kv_compact(image);
    return kv_put(image, key, data);
}

}  // namespace

int SimpleKv::open(const std::string& folder, const STORE_KEY& data_key,
                   std::shared_ptr<SimpleKv>& out, int backup_ms) {
    const std::shared_ptr<SimpleKv> kv(new SimpleKv(folder, backup_ms));
    if (kv->make_timer() != 0) return SIMPLEKV_NO_TIMER;
    if (const int ret = kv->load(data_key); ret != 0) return ret;
    out = kv;
    return 0;
}

SimpleKv::SimpleKv(std::string folder, int backup_ms)
    : folder_(std::move(folder)), backup_ms_(backup_ms) {}

// --- opening and mending

int SimpleKv::load(const STORE_KEY& data_key) {
    const std::lock_guard lock(mtx_);
    const bool has_data = exists(folder_ + DATA_FILE) || exists(folder_ + BACKUP_FILE);
    const auto opens_data = [&](const STORE_KEY& key) { return is_key_of_data(key); };
    const bool takes_data_key = has_data && !is_foreign(DATA_FILE, data_key);
    if (load_store_key(folder_ + KEY_FILE, takes_data_key ? &data_key : nullptr, opens_data,
                       key_) != 0)
        return SIMPLEKV_CREATE_FAILED;
    if (put_foreign_aside() != 0) return SIMPLEKV_CREATE_FAILED;

    KV_IMAGE_S image;
    bool changed = false;
    if (load_best(image, changed) != 0) return SIMPLEKV_OPEN_FAILED;
    if (changed && store(image) == 0) return 0;
    if (changed) {
        // A damaged value must not keep the others away while the disk is full.
        bool converted = false;
        if (load_image(folder_ + DATA_FILE, image, converted) != 0 || converted)
            return SIMPLEKV_CREATE_FAILED;
    }
    if (open_file(folder_ + DATA_FILE, file_) != 0) return SIMPLEKV_OPEN_FAILED;
    index_ = std::move(image.index);
    if (!is_backup_current()) backup_later();
    return 0;
}

bool SimpleKv::is_key_of_data(const STORE_KEY& key) const {
    for (const char* name : {DATA_FILE, BACKUP_FILE}) {
        KV_IMAGE_S image;
        bool converted = false;
        if (load_image(folder_ + name, image, converted) != 0 || converted) continue;
        const auto fits = [&](const MAG_REC_S& slot) {
            return !slot.valid || !kv_is_sound(image.bytes, slot) ||
                   store_key_fits(key, kv_stored(image.bytes, slot));
        };
        return std::ranges::all_of(image.index.slots, fits);
    }
    return false;
}

// Whether the values in that file were encrypted with another key.
bool SimpleKv::is_foreign(const char* name, const STORE_KEY& key) const {
    KV_IMAGE_S image;
    bool converted = false;
    if (load_image(folder_ + name, image, converted) != 0 || converted) return false;
    int votes = 0;  // now and then a value fits by chance
    for (const MAG_REC_S& slot : image.index.slots)
        if (slot.valid && kv_is_sound(image.bytes, slot))
            votes += store_key_fits(key, kv_stored(image.bytes, slot)) ? -1 : 1;
    return votes > 0;
}

// Data whose key is lost must not keep the gateway from starting anew.
int SimpleKv::put_foreign_aside() const {
    for (const char* name : {BACKUP_FILE, DATA_FILE}) {
        if (!is_foreign(name, key_)) continue;
        const std::string path = folder_ + name;
        PR_ERR("the key of %s is lost, the file is put aside", path.c_str());
        if (const int ret = rename_file(path, path + "_unreadable"); ret != 0) return ret;
    }
    return 0;
}

bool SimpleKv::is_backup_current() const {
    DATA_HD_S backup;
    StoreFile file;
    const std::span into(reinterpret_cast<uint8_t*>(&backup), sizeof backup);
    return open_file(folder_ + BACKUP_FILE, file) == 0 && read_at(file, 0, into) == 0 &&
           std::memcmp(&backup, &index_.hd, sizeof backup) == 0;
}

// OPRT_NOT_FOUND for a file that is absent or of no use, FILE_HAS_GAPS when it
// may be of use at another time.
int SimpleKv::load_image(const std::string& path, KV_IMAGE_S& image, bool& changed) const {
    StoreFile file;
    std::vector<uint8_t> bytes;
    if (const int ret = open_file(path, file); ret != 0) return ret;
    const int read = read_file(file, bytes);
    if (read < 0) return read;
    if (kv_image_load(std::move(bytes), key_, image, changed)) return 0;
    return read == FILE_HAS_GAPS ? read : OPRT_NOT_FOUND;
}

// What the data file and, where it is damaged, the backup hold. `changed`: it
// differs from the data file.
int SimpleKv::load_best(KV_IMAGE_S& image, bool& changed) const {
    const int data = load_image(folder_ + DATA_FILE, image, changed);
    if (data == 0 && is_whole(image)) return 0;
    if (data < 0 && data != OPRT_NOT_FOUND) return data;

    KV_IMAGE_S spare;  // an empty store unless there is a backup
    bool converted = false;
    const int backup = load_image(folder_ + BACKUP_FILE, spare, converted);
    if (backup < 0 && backup != OPRT_NOT_FOUND) return backup;
    // An empty store is for files that are no good, not for a disk that is off.
    if (data != 0 && backup != 0 && std::max(data, backup) == FILE_HAS_GAPS) return OPRT_COM_ERROR;
    if (data != 0) {
        PR_NOTICE("no usable %s, begin with %s", DATA_FILE, backup ? "an empty one" : "its backup");
        image = spare;
    }
    kv_mend(image, spare);
    changed = true;
    return 0;
}

// --- reading

int SimpleKv::read_slot(const MAG_REC_S& slot, std::string& value) const {
    std::vector<uint8_t> data(slot.datalen);
    if (read_at(file_, slot.start, data) != 0) return OPRT_COM_ERROR;
    if (uni_crc32(data) != slot.crc32) {
        PR_ERR("data crc32 check fails %s", slot.key);
        return KVS_DAMAGED;
    }
    if (aes128_ecb_decode(data, data, key_) != 0) return OPRT_COM_ERROR;
    const int length = aes_get_actual_length(data);
    if (length < 0) return OPRT_COM_ERROR;
    value = text_of(data).substr(0, length);
    return 0;
}

int SimpleKv::read(std::string_view key, std::string& value) {
    if (!is_key(key)) return OPRT_INVALID_PARM;
    const std::lock_guard lock(mtx_);
    const MAG_REC_S* slot = kv_find(index_, key);
    return slot ? read_slot(*slot, value) : OPRT_NOT_FOUND;
}

int SimpleKv::fuzzy_read(std::string_view prefix, int& index, std::string& value) {
    const std::lock_guard lock(mtx_);
    int count = 0;
    for (const auto& slot : index_.slots) {
        if (!slot.valid || !starts_with(slot, prefix) || ++count < index) continue;
        const int ret = read_slot(slot, value);
        if (ret == 0) index++;
        return ret;
    }
    return OPRT_NOT_FOUND;
}

// --- changing

// The bytes that go with the index. A file whose header is gone was harmed from
// outside or is on a disk that is off: the next start may have the backup.
bool SimpleKv::read_areas(KV_IMAGE_S& image) const {
    return read_file(file_, image.bytes) >= 0 && image.bytes.size() >= KV_HD_SIZE &&
           std::memcmp(image.bytes.data(), &index_.hd, sizeof index_.hd) == 0;
}

// Replaces the file by the image.
int SimpleKv::store(KV_IMAGE_S& image) {
    kv_seal(image);
    if (replace_file(folder_ + DATA_FILE, image.bytes, file_) != 0) return KVS_WRITE_FAILED;
    index_ = std::move(image.index);
    backup_later();
    return 0;
}

bool SimpleKv::holds(const MAG_REC_S* slot, std::span<const uint8_t> data) const {
    if (!slot || slot->datalen != data.size()) return false;
    std::vector<uint8_t> stored(data.size());
    return read_at(file_, slot->start, stored) == 0 && std::ranges::equal(stored, data);
}

int SimpleKv::write(std::string_view key, std::string_view value) {
    if (!is_key(key)) return OPRT_INVALID_PARM;
    const std::lock_guard lock(mtx_);
    std::vector<uint8_t> data;
    if (aes128_ecb_encode(bytes_of(value), data, key_) != 0) return OPRT_INVALID_PARM;
    if (data.size() > KV_DATA_MAX) return OPRT_INVALID_PARM;
    if (holds(kv_find(index_, key), data)) return 0;

    KV_IMAGE_S image{index_, {}};
    if (!read_areas(image)) return KVS_WRITE_FAILED;
    if (!put_making_room(image, key, data)) {
        PR_ERR("No Available Space %zu %zu!!", index_.slots.size(), KV_SLOTS_MAX);
        return KVS_FULL;
    }
    return store(image);
}

template <class Match>
int SimpleKv::remove_if(Match match) {
    const std::lock_guard lock(mtx_);
    KV_IMAGE_S image{index_, {}};
    bool found = false;
    for (auto& slot : image.index.slots) {
        if (!slot.valid || !match(slot)) continue;
        slot.valid = 0;
        found = true;
    }
    if (!found) return 0;
    return read_areas(image) ? store(image) : KVS_WRITE_FAILED;
}

int SimpleKv::remove(std::string_view key) {
    if (!is_key(key)) return OPRT_INVALID_PARM;
    return remove_if([&](const auto& slot) { return key == slot.key; });
}

int SimpleKv::fuzzy_remove(std::string_view prefix) {
    return remove_if([&](const auto& slot) { return starts_with(slot, prefix); });
}

int SimpleKv::rebuild() {
    const std::lock_guard lock(mtx_);
    KV_IMAGE_S image{index_, {}};
    if (!read_areas(image)) return KVS_WRITE_FAILED;
    kv_compact(image);
    if (const int ret = store(image); ret != 0) return ret;
    timer_->start(REBUILD_BACKUP_MS);
    return remove_file(folder_ + BACKUP_FILE) == 0 ? 0 : KVS_WRITE_FAILED;
}

int SimpleKv::format() {
    const std::lock_guard lock(mtx_);
    KV_IMAGE_S empty;
    return store(empty);
}

void SimpleKv::dump() {
    std::unique_lock lock(mtx_);
    const KV_INDEX_S index = index_;
    lock.unlock();
    const DATA_HD_S& hd = index.hd;
    PR_TRACE("file path:%s%s", folder_.c_str(), DATA_FILE);
    PR_TRACE("version:%u wr_count:%u mag_rec_max:%u mag_rec_cnt:%u", hd.version, hd.wr_count,
             hd.mag_rec_max, hd.mag_rec_cnt);
    PR_TRACE("index\t\t valid\t\t key\t\t size\t\t start\t\t datalen\t\t crc32");
    for (size_t i = 0; i < index.slots.size(); i++) {
        const MAG_REC_S& slot = index.slots[i];
        PR_TRACE("%zu\t\t %u\t\t %.32s\t\t %u\t\t 0x%X\t\t %u\t\t %u", i, slot.valid, slot.key,
                 slot.size, slot.start, slot.datalen, slot.crc32);
    }
}

// --- the backup

int SimpleKv::backup() {
    const std::lock_guard lock(mtx_);
    KV_IMAGE_S image{index_, {}};
    if (!names_file(folder_ + DATA_FILE, file_) || !read_areas(image)) return KVS_WRITE_FAILED;
    if (!is_whole(image)) {
        KV_IMAGE_S spare;
        bool converted = false;
        const int ret = load_image(folder_ + BACKUP_FILE, spare, converted);
        if (ret < 0 && ret != OPRT_NOT_FOUND) return KVS_WRITE_FAILED;
        kv_mend(image, spare);
        if (store(image) != 0) return KVS_WRITE_FAILED;
    }
    return replace_file(folder_ + BACKUP_FILE, image.bytes);
}

int SimpleKv::make_timer() {
    const auto run = [weak = weak_from_this()] {
        const auto kv = weak.lock();
        if (kv && kv->backup() != 0) kv->backup_later();
    };
    return timer_.emplace(tal_workq_get_handle(WORKQ_SYSTEM), run).result();
}

// Not put off, so a store that changes all the time is backed up as well.
void SimpleKv::backup_later() {
    timer_->within(backup_ms_);
}

// --- the store of the process

namespace {

struct STATE_S {
    std::mutex mtx;  // guards `kv`; held while it is opened, before its own lock
    std::shared_ptr<SimpleKv> kv;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::shared_ptr<SimpleKv> opened() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.kv;
}

template <class Call>
int with_store(Call call) {
    const auto kv = opened();
    return kv ? call(*kv) : KVS_NOT_INIT;
}

}  // namespace

int simplekv_init(const std::string& folder, const STORE_KEY& data_key) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.kv ? 0 : SimpleKv::open(folder, data_key, st.kv);
}

int simplekv_write(std::string_view key, std::string_view value) {
    return with_store([&](SimpleKv& kv) { return kv.write(key, value); });
}

int simplekv_read(std::string_view key, std::string& value) {
    return with_store([&](SimpleKv& kv) { return kv.read(key, value); });
}

int simplekv_fuzzy_read(std::string_view prefix, int& index, std::string& value) {
    return with_store([&](SimpleKv& kv) { return kv.fuzzy_read(prefix, index, value); });
}

int simplekv_delete(std::string_view key) {
    return with_store([&](SimpleKv& kv) { return kv.remove(key); });
}

int simplekv_fuzzy_delete(std::string_view prefix) {
    return with_store([&](SimpleKv& kv) { return kv.fuzzy_remove(prefix); });
}

int simplekv_rebuild() {
    return with_store([](SimpleKv& kv) { return kv.rebuild(); });
}

int simplekv_format() {
    return with_store([](SimpleKv& kv) { return kv.format(); });
}

int simplekv_dump() {
    return with_store([](SimpleKv& kv) {
        kv.dump();
        return 0;
    });
}

std::string simplekv_get_path() {
    const auto kv = opened();
    return kv ? kv->folder() : std::string();
}
