// The data file of the key-value store as one image in memory. Internal to
// simplekv.
//
//   header, 28 bytes | 512 slots of 56 bytes | areas, in slot order, no gaps
//
// A slot names a value and its area, which is some 64 bytes larger than the
// value, so that it can grow in place. A deleted value leaves its slot and
// area to the next one that fits. Values are encrypted (AES-128-ECB); version
// 1 and 0 files hold plain ones. All numbers are little-endian.
//
// The functions change only the image; simplekv.cpp writes it.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "storage/store_file.h"

constexpr size_t KV_KEY_MAX = 32;
constexpr size_t KV_SLOTS_MAX = 512;
constexpr size_t KV_DATA_MAX = 65535;  // encrypted

// The structs are the bytes of the file.
struct DATA_HD_S {
    uint32_t crc32 = 0;  // of the header behind it and the slots in use
    uint32_t version = 2;
    uint32_t wr_count = 0;  // grows with each write of the file
    uint32_t data_hd_size = 0x701C;
    uint32_t magic = 0x55AA55AA;
    uint32_t mag_rec_max = KV_SLOTS_MAX;
    uint32_t mag_rec_cnt = 0;  // slots in use, deleted ones included
};

struct MAG_REC_S {
    uint32_t valid = 0;
    char key[KV_KEY_MAX + 1] = {};
    uint8_t pad1[3] = {};
    uint32_t size = 0;  // of the area
    uint32_t start = 0;
    uint16_t datalen = 0;
    uint8_t pad2[2] = {};
    uint32_t crc32 = 0;  // of the `datalen` stored bytes
};

static_assert(std::endian::native == std::endian::little);
static_assert(sizeof(DATA_HD_S) == 28 && sizeof(MAG_REC_S) == 56);
static_assert(offsetof(MAG_REC_S, size) == 40 && offsetof(MAG_REC_S, crc32) == 52);
static_assert(std::is_trivially_copyable_v<DATA_HD_S> && std::is_trivially_copyable_v<MAG_REC_S>);

constexpr size_t KV_HD_SIZE = sizeof(DATA_HD_S) + KV_SLOTS_MAX * sizeof(MAG_REC_S);
static_assert(KV_HD_SIZE == 0x701C);

struct KV_INDEX_S {
    DATA_HD_S hd;
    std::vector<MAG_REC_S> slots;  // those in use
};

struct KV_IMAGE_S {
    KV_INDEX_S index;
    std::vector<uint8_t> bytes = std::vector<uint8_t>(KV_HD_SIZE);  // the file
};

// Reads the file of any version. False: its index is of no use. Single values
// may still be damaged. `changed` is set when the image differs from the file,
// because an old one was converted or a strange layout put in order.
bool kv_image_load(std::vector<uint8_t> file, const STORE_KEY& key, KV_IMAGE_S& image,
                   bool& changed);

// The stored bytes of a slot, and whether they are what was written.
std::span<const uint8_t> kv_stored(std::span<const uint8_t> file, const MAG_REC_S& slot);
bool kv_is_sound(std::span<const uint8_t> file, const MAG_REC_S& slot);

// The live slot of a key, or nullptr.
const MAG_REC_S* kv_find(const KV_INDEX_S& index, std::string_view key);
inline MAG_REC_S* kv_find(KV_INDEX_S& index, std::string_view key) {
    return const_cast<MAG_REC_S*>(kv_find(static_cast<const KV_INDEX_S&>(index), key));
}

// Puts encrypted bytes under a key, in place of its present ones. False: all
// slots are taken.
bool kv_put(KV_IMAGE_S& image, std::string_view key, std::span<const uint8_t> data);

// Adds a slot whose area of `slot.size` bytes holds `data`, then `fill`.
void kv_append(KV_IMAGE_S& image, MAG_REC_S slot, std::span<const uint8_t> data, uint8_t fill = 0);
uint32_t kv_area_size(size_t datalen);  // of a new area

// Replaces each damaged value by the spare's of the same key, or gives it up.
void kv_mend(KV_IMAGE_S& image, const KV_IMAGE_S& spare);

// Leaves out deleted slots and areas, and room that no value will need soon.
void kv_compact(KV_IMAGE_S& image);

// Writes the index into the bytes: the image is then the file to store.
void kv_seal(KV_IMAGE_S& image);

// A version 0 or 1 file, or one whose areas are out of order, laid out anew
// with encrypted values (simplekv_upgrade.cpp). `index` is that of the file.
KV_IMAGE_S kv_upgrade(std::span<const uint8_t> file, const KV_INDEX_S& index, const STORE_KEY& key);
