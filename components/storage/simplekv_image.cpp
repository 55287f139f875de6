/*
 * Turns the bytes of a data file into an index and its areas, edits the two, and makes a file of
 * them again. Loading checks the header before it trusts a length, and hands old or disorderly
 * layouts to kv_upgrade. After that the index in the image counts: edits change it and the areas,
 * while the header and slots inside `bytes` go stale. kv_seal must therefore be the last call
 * before the bytes are stored. Values pass through as stored bytes; the key goes only to
 * kv_upgrade.
 */
#include "storage/simplekv_image.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"

namespace {

constexpr uint32_t OLD_HD_SIZE = 2048;  // of most version 0 files
constexpr uint32_t SLACK_MAX = 128;     // room that a compaction leaves to an area

// Clearing all 33 bytes first leaves no rest of a longer former key, and copying at most 32 keeps
// the NUL that kv_find compares up to.
void set_key(MAG_REC_S& slot, std::string_view key) {
    std::ranges::fill(slot.key, 0);
    std::ranges::copy(key.substr(0, KV_KEY_MAX), slot.key);
}

// Skips the checksum's own four bytes: with 3 slots it covers bytes 4 to 195. The file must be at
// least that long, so callers bound `slots` first.
uint32_t index_crc(std::span<const uint8_t> file, size_t slots) {
    const size_t end = sizeof(DATA_HD_S) + slots * sizeof(MAG_REC_S);
    return uni_crc32(file.first(end).subspan(sizeof(uint32_t)));
}

bool is_old(const DATA_HD_S& hd) {
    return hd.version == 0 || hd.data_hd_size == OLD_HD_SIZE;
}

// Before any length of the header is used.
bool check_header(const DATA_HD_S& hd, std::span<const uint8_t> file) {
    const DATA_HD_S good;
    if (hd.version > good.version) {
        PR_ERR("undefined version %x", hd.version);
        return false;
    }
    // A 2048-byte header has room for 36 slots, the current one of 28700 bytes for 512. The count
    // is also held against the limit by itself, so a huge one is refused whatever the product
    // becomes.
    const size_t index_end = sizeof hd + uint64_t{hd.mag_rec_cnt} * sizeof(MAG_REC_S);
    if (hd.mag_rec_cnt > KV_SLOTS_MAX || index_end > hd.data_hd_size ||
        hd.data_hd_size > KV_HD_SIZE || hd.data_hd_size > file.size()) {
        PR_ERR("max cnt invalid %u mag_rec_size:%u", hd.mag_rec_cnt, hd.data_hd_size);
        return false;
    }
    if (is_old(hd)) return true;  // never had a checksum to rely on; its values have
    if (hd.magic != good.magic || hd.data_hd_size != KV_HD_SIZE || hd.mag_rec_max != KV_SLOTS_MAX) {
        PR_ERR("magic check fail 0x%X 0x%X", hd.magic, good.magic);
        return false;
    }
    // Comes after the length checks, because index_crc reads as many slots as the header claims.
    if (index_crc(file, hd.mag_rec_cnt) != hd.crc32) {
        PR_ERR("crc32 check fails");
        return false;
    }
    return true;
}

bool read_index(std::span<const uint8_t> file, KV_INDEX_S& index) {
    if (file.size() < sizeof index.hd) return false;
    std::memcpy(&index.hd, file.data(), sizeof index.hd);
    if (!check_header(index.hd, file)) return false;
    index.slots.resize(index.hd.mag_rec_cnt);
    // The data pointer of an empty vector may be null, which memcpy does not allow even for no
    // bytes.
    if (!index.slots.empty())
        std::memcpy(index.slots.data(), file.data() + sizeof index.hd,
                    index.slots.size() * sizeof(MAG_REC_S));
    // A slot that lacked its NUL becomes a deleted one rather than being dropped: its area stays
    // in the chain that is_in_order follows.
    for (auto& slot : index.slots)  // no key without its NUL, whoever wrote the file
        if (std::exchange(slot.key[KV_KEY_MAX], 0) != 0) slot.valid = 0;
    return true;
}

// One flipped bit turns version 2 into 0, whose values count as plain: they
// would be encrypted a second time. The checksum tells the two apart.
bool mend_version(std::vector<uint8_t>& file) {
    DATA_HD_S hd;
    if (file.size() < KV_HD_SIZE) return false;
    std::memcpy(&hd, file.data(), sizeof hd);
    if (hd.version != 0 || hd.data_hd_size != KV_HD_SIZE) return false;
    // Setting the lowest byte is enough, since the field is 0 and little-endian. A genuine version
    // 0 file fails the checksum in read_index and gets its 0 back.
    uint8_t& version = file[offsetof(DATA_HD_S, version)];
    version = DATA_HD_S().version;
    KV_INDEX_S index;
    if (read_index(file, index)) return true;
    version = 0;
    return false;
}

// One area behind the other, none larger than a value can need: only then may
// slots be used again.
bool is_in_order(const KV_INDEX_S& index) {
    uint64_t at = KV_HD_SIZE;
    for (const auto& slot : index.slots) {
        // The largest area is 65600 bytes, so 512 of them end below 34 MB. Later 32-bit sums of
        // start and size cannot wrap, and the file stays under FILE_SIZE_MAX.
        if (slot.start != at || slot.size < slot.datalen || slot.size > kv_area_size(KV_DATA_MAX))
            return false;
        at += slot.size;
    }
    return true;
}

// The slot for a value of `datalen` bytes: the key's own, else any free one.
MAG_REC_S* slot_with_room(KV_INDEX_S& index, MAG_REC_S* own, size_t datalen) {
    // An own area that is too small is not enlarged, as the next one begins right behind it; the
    // first deleted slot with enough room is taken instead. nullptr means that a new slot is
    // needed.
    if (own && own->size >= datalen) return own;
    const auto fits = [&](const auto& slot) { return !slot.valid && slot.size >= datalen; };
    const auto free = std::ranges::find_if(index.slots, fits);
    return free == index.slots.end() ? nullptr : &*free;
}

}  // namespace

bool kv_image_load(std::vector<uint8_t> file, const STORE_KEY& key, KV_IMAGE_S& image,
                   bool& changed) {
    KV_IMAGE_S read;
    if (mend_version(file)) changed = true;
    if (!read_index(file, read.index)) return false;
    // The header size is asked as well as the version, since a file with the old header may claim
    // version 2.
    if (read.index.hd.version < 2 || is_old(read.index.hd) || !is_in_order(read.index)) {
        image = kv_upgrade(file, read.index, key);
        changed = true;
        return true;
    }
    read.bytes = std::move(file);
    image = std::move(read);
    return true;
}

std::span<const uint8_t> kv_stored(std::span<const uint8_t> file, const MAG_REC_S& slot) {
    // The sum is made in 64 bits, because a damaged start near 4 GB would wrap and seem to lie
    // inside the file. Empty bytes count as damaged in kv_is_sound.
    if (uint64_t{slot.start} + slot.datalen > file.size()) return {};
    return file.subspan(slot.start, slot.datalen);
}

bool kv_is_sound(std::span<const uint8_t> file, const MAG_REC_S& slot) {
    const auto data = kv_stored(file, slot);
    return !data.empty() && slot.key[0] && uni_crc32(data) == slot.crc32;
}

const MAG_REC_S* kv_find(const KV_INDEX_S& index, std::string_view key) {
    for (const auto& slot : index.slots)
        if (slot.valid && key == slot.key) return &slot;
    return nullptr;
}

uint32_t kv_area_size(size_t datalen) {
    // Always a multiple of four, 65 to 68 bytes more than the value: 16 gives 84, and so does 17.
    return uint32_t((datalen + 64) & ~size_t{3}) + 4;
}

void kv_append(KV_IMAGE_S& image, MAG_REC_S slot, std::span<const uint8_t> data, uint8_t fill) {
    auto& slots = image.index.slots;
    slot.start = slots.empty() ? KV_HD_SIZE : slots.back().start + slots.back().size;
    // Cuts off whatever lies behind the last area, or fills up with zeros when the file was cut
    // short, so that the data lands exactly at `start`. `slot.size` must not be below the data's
    // size, or the resize after it cuts the data.
    image.bytes.resize(slot.start);
    image.bytes.insert(image.bytes.end(), data.begin(), data.end());
    image.bytes.resize(slot.start + slot.size, fill);
    slots.push_back(slot);
}

bool kv_put(KV_IMAGE_S& image, std::string_view key, std::span<const uint8_t> data) {
    MAG_REC_S* const own = kv_find(image.index, key);
    MAG_REC_S* const target = slot_with_room(image.index, own, data.size());
    // Gives up before anything is changed, so the caller can compact the image and try again.
    if (!target && image.index.slots.size() == KV_SLOTS_MAX) return false;
    for (auto& slot : image.index.slots)  // a damaged file may have the key twice
        if (slot.valid && key == slot.key) slot.valid = 0;

    MAG_REC_S slot = target ? *target : MAG_REC_S{.size = kv_area_size(data.size())};
    slot.valid = 1;
    set_key(slot, key);
    // Holds only up to KV_DATA_MAX; the caller must not pass more.
    slot.datalen = uint16_t(data.size());
    slot.crc32 = uni_crc32(data);
    if (!target) {
        kv_append(image, slot, data);
        return true;
    }
    *target = slot;
    // A file that was cut short may end before this area does. The resize can move the bytes, so
    // `data` must not point into this image.
    if (image.bytes.size() < slot.start + slot.size) image.bytes.resize(slot.start + slot.size);
    std::ranges::copy(data, image.bytes.begin() + slot.start);
    return true;
}

void kv_mend(KV_IMAGE_S& image, const KV_IMAGE_S& spare) {
    // Points into the spare, which stays as it is. Putting values back within the first loop could
    // move the slots under it; waiting also frees every damaged slot before the first search for
    // room.
    std::vector<const MAG_REC_S*> found;
    for (auto& slot : image.index.slots) {
        if (!slot.valid || kv_is_sound(image.bytes, slot)) continue;
        const MAG_REC_S* good = kv_find(spare.index, slot.key);
        if (good && !kv_is_sound(spare.bytes, *good)) good = nullptr;
        PR_ERR("the value of %s is damaged, %s", slot.key, good ? "taken from the backup" : "lost");
        slot.valid = 0;
        if (good) found.push_back(good);
    }
    for (const MAG_REC_S* good : found) {
        const auto data = kv_stored(spare.bytes, *good);
        if (kv_put(image, good->key, data)) continue;
        // Makes room for certain: a value still to be put back stands for a slot that was given
        // up, so fewer than 512 are live.
        kv_compact(image);  // leaves out the damaged slots at least
        (void)kv_put(image, good->key, data);
    }
}

void kv_compact(KV_IMAGE_S& image) {
    KV_IMAGE_S packed;
    packed.index.hd = image.index.hd;
    for (MAG_REC_S slot : image.index.slots) {
        if (!slot.valid) continue;
        const auto data = kv_stored(image.bytes, slot);
        // A value of 100 bytes in an area of 400 gets 228; one in an area of 168 keeps its 168.
        slot.size = std::min(slot.size, slot.datalen + SLACK_MAX);
        kv_append(packed, slot, data);
    }
    image = std::move(packed);
}

void kv_seal(KV_IMAGE_S& image) {
    auto& [hd, slots] = image.index;
    hd.wr_count++;
    hd.mag_rec_cnt = uint32_t(slots.size());
    uint8_t* const out = image.bytes.data();
    // Slots beyond those in use must not keep entries of an earlier, longer index.
    std::fill_n(out, KV_HD_SIZE, 0);
    std::memcpy(out, &hd, sizeof hd);
    if (!slots.empty())
        std::memcpy(out + sizeof hd, slots.data(), slots.size() * sizeof(MAG_REC_S));
    // Computed from the bytes, so the header and slots have to be in place. The stale checksum
    // copied with the header does no harm, as index_crc leaves it out.
    hd.crc32 = index_crc(image.bytes, slots.size());
    std::memcpy(out, &hd.crc32, sizeof hd.crc32);
}
