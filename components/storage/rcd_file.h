// The file of a record database (.rdb) as one image in memory: checked when it
// is read, repaired from a second one, laid out anew when it is written.
//
//   header, 64 bytes | table, 52 bytes for each of rcd_max records | their bytes
//
// A replaced or deleted record stays in the table, marked invalid, until a
// compaction leaves it out. All numbers are little-endian.
#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "storage/store_file.h"

constexpr size_t RCD_KEY_LEN_MAX = 31;

struct META_DATA_S {
    uint32_t crc32 = 0;  // of the header behind it and the records in use
    uint32_t version = 1;
    uint32_t wr_count = 0;  // grows with each change
    uint32_t magic = 0x55AA55AA;
    uint32_t metadata_size = 0;  // header and table
    uint32_t rawdata_max = 0;    // limit for the bytes of all records, valid or not
    uint32_t rcd_max = 0;
    uint32_t rcd_cnt = 0;
    uint32_t reserved[8] = {};
};

struct RCD_INFO_S {
    uint32_t crc32 = 0;
    uint32_t offset = 0;
    uint32_t len = 0;
    char key[RCD_KEY_LEN_MAX + 1] = {};
    uint8_t valid = 0;
    uint8_t reserved[7] = {};
};

// The structs are the bytes of the file.
static_assert(std::endian::native == std::endian::little);
static_assert(sizeof(META_DATA_S) == 64 && std::is_trivially_copyable_v<META_DATA_S>);
static_assert(sizeof(RCD_INFO_S) == 52 && std::is_trivially_copyable_v<RCD_INFO_S>);

struct RCD_IMAGE_S {
    META_DATA_S hd;
    std::vector<RCD_INFO_S> rcds;  // those in use, oldest first
    std::vector<uint8_t> bytes;    // the file
};

RCD_IMAGE_S rcd_image_new(uint32_t rawdata_max);

// Fills `image` from its bytes: 0, or OPRT_RCD_DAMAGED or OPRT_RCD_CUT when
// its table is of no use. Single records may still be damaged.
int rcd_image_parse(RCD_IMAGE_S& image);

// Opens and parses a file. Also OPRT_NOT_FOUND, and OPRT_RCD_OPEN_FAILED when
// the system cannot read it now, which says nothing about the file. The same
// with pages missing is FILE_HAS_GAPS.
int rcd_image_load(const std::string& path, StoreFile& file, RCD_IMAGE_S& image);
bool rcd_image_unusable(int load_result);  // absent or damaged: others may take its place

// Whether all valid records have their bytes.
bool rcd_image_is_whole(const RCD_IMAGE_S& image);

// Whether there are records and all are encrypted with this key.
bool rcd_image_key_fits(const RCD_IMAGE_S& image, const STORE_KEY& key);

// Replaces each damaged record by the spare's of the same key, or gives it up.
void rcd_image_mend(RCD_IMAGE_S& image, const RCD_IMAGE_S& spare);

// The records of `image` without gaps in a table of `rcd_max`.
enum class RCD_KEEP_E { all, valid };
RCD_IMAGE_S rcd_image_pack(const RCD_IMAGE_S& image, uint32_t rcd_max, RCD_KEEP_E keep);
