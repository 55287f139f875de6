/*
 * Turns the bytes of a database file into a checked table of records and back. Parsing rejects a
 * file whose header or table is wrong but lets damaged values pass: each value has its own
 * checksum, looked at when an image is mended, tried with a key or asked whether it is whole.
 * Mending appends good values from a second image to the bytes. Packing copies header, table and
 * values into a new layout without gaps, with a new table checksum. A mended image must be packed
 * before it is written, because its bytes still begin with the old table.
 */
#include "storage/rcd_file.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <set>
#include <utility>

#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "storage/rcd_db.h"

namespace {

constexpr uint32_t RCD_MAX_NEW = 64;  // table of a new database

// In 64 bits, so that a huge rcd_max from a damaged header can't wrap to a small size. 64 records
// need 64 + 64 * 52 = 3392 bytes.
constexpr uint64_t metadata_size(uint64_t rcd_max) {
    return sizeof(META_DATA_S) + rcd_max * sizeof(RCD_INFO_S);
}

// Empty when the record reaches into header or table or past the end of the file. A length of zero
// gives the same, so such a record counts as damaged too.
std::span<const uint8_t> record_bytes(const RCD_IMAGE_S& image, const RCD_INFO_S& rcd) {
    const uint64_t end = uint64_t{rcd.offset} + rcd.len;
    if (rcd.offset < image.hd.metadata_size || end > image.bytes.size()) return {};
    return std::span(image.bytes).subspan(rcd.offset, rcd.len);
}

bool is_sound(const RCD_IMAGE_S& image, const RCD_INFO_S& rcd) {
    const auto bytes = record_bytes(image, rcd);
    return !bytes.empty() && uni_crc32(bytes) == rcd.crc32;
}

// Leaves out the checksum field itself and the free entries: with two records it covers bytes 4 to
// 167. The caller must know that the file is that long.
uint32_t table_crc(std::span<const uint8_t> file, uint32_t rcd_cnt) {
    return uni_crc32(file.first(metadata_size(rcd_cnt)).subspan(sizeof(uint32_t)));
}

int check_header(const META_DATA_S& hd, std::span<const uint8_t> file) {
    const META_DATA_S good;
    if (hd.magic != good.magic) {
        PR_ERR("[ty_rcd] magic check fail 0x%X 0x%X", hd.magic, good.magic);
        return OPRT_RCD_DAMAGED;
    }
    // The order of the checks matters: rcd_cnt is held against rcd_max and the table against the
    // file size before table_crc reads that far.
    if (hd.rcd_max == 0 || hd.rcd_max < hd.rcd_cnt ||
        hd.metadata_size != metadata_size(hd.rcd_max)) {
        PR_ERR("[ty_rcd] rcd_max %u, rcd_cnt:%u,rcd size check fails.", hd.rcd_max, hd.rcd_cnt);
        return OPRT_RCD_DAMAGED;
    }
    if (hd.metadata_size > file.size()) {
        PR_ERR("[ty_rcd] fread error %zu %u", file.size(), hd.metadata_size);
        return OPRT_RCD_CUT;
    }
    if (const uint32_t crc = table_crc(file, hd.rcd_cnt); crc != hd.crc32) {
        PR_ERR("[ty_rcd] crc calculated %u ,not equal with recorded %u ", crc, hd.crc32);
        return OPRT_RCD_DAMAGED;
    }
    return 0;
}

// Records never share bytes. A file where they do could grow without limit
// when it is packed.
bool records_fit(const RCD_IMAGE_S& image) {
    // Records outside the file add nothing here. With this bound the packed values can't take more
    // room than the whole file did.
    uint64_t total = 0;
    for (const auto& rcd : image.rcds) total += record_bytes(image, rcd).size();
    return total <= image.bytes.size();
}

const RCD_INFO_S* find_sound(const RCD_IMAGE_S& image, const RCD_INFO_S& lost) {
    const std::string_view key = lost.key;
    if (key.empty()) return nullptr;
    for (const auto& rcd : image.rcds)
        if (rcd.valid && key == rcd.key && is_sound(image, rcd)) return &rcd;
    return nullptr;
}

}  // namespace

RCD_IMAGE_S rcd_image_new(uint32_t rawdata_max) {
    RCD_IMAGE_S image;
    image.hd.rawdata_max = rawdata_max;
    image.hd.wr_count = 1;
    return rcd_image_pack(image, RCD_MAX_NEW, RCD_KEEP_E::all);
}

int rcd_image_parse(RCD_IMAGE_S& image) {
    META_DATA_S hd;
    if (image.bytes.size() < sizeof hd) {
        PR_ERR("[ty_rcd] fread error len:%zu,sizeof(META_DATA_S):%zu", image.bytes.size(),
               sizeof hd);
        return OPRT_RCD_CUT;
    }
    // Offsets in the table have 32 bits and could not reach the end of a larger file.
    if (image.bytes.size() > std::numeric_limits<uint32_t>::max()) return OPRT_RCD_DAMAGED;
    std::memcpy(&hd, image.bytes.data(), sizeof hd);
    if (const int ret = check_header(hd, image.bytes); ret != 0) {
        PR_ERR("[ty_rcd] check metadata failed.");
        return ret;
    }
    image.hd = hd;
    image.rcds.resize(hd.rcd_cnt);
    if (hd.rcd_cnt)
        std::memcpy(image.rcds.data(), image.bytes.data() + sizeof hd,
                    hd.rcd_cnt * sizeof(RCD_INFO_S));
    for (auto& rcd : image.rcds)  // no key without its NUL, whoever wrote the file
        if (std::exchange(rcd.key[RCD_KEY_LEN_MAX], 0) != 0) rcd.valid = 0;
    return records_fit(image) ? 0 : OPRT_RCD_DAMAGED;
}

int rcd_image_load(const std::string& path, StoreFile& file, RCD_IMAGE_S& image) {
    StoreFile opened;
    // Both results are built aside, so a failed load leaves the caller's file and image as they
    // were.
    RCD_IMAGE_S read;
    int ret = open_file(path, opened);
    if (ret == OPRT_NOT_FOUND) return ret;
    const int got = ret == 0 ? read_file(opened, read.bytes) : ret;
    if (got < 0) return OPRT_RCD_OPEN_FAILED;
    ret = rcd_image_parse(read);
    // Gaps count when they spoil the table. If it parses, they show up at most as damaged records,
    // which can be mended.
    if (ret != 0) return got == FILE_HAS_GAPS ? got : ret;
    file = std::move(opened);
    image = std::move(read);
    return 0;
}

bool rcd_image_unusable(int load_result) {
    return load_result == OPRT_NOT_FOUND || load_result == OPRT_RCD_DAMAGED ||
           load_result == OPRT_RCD_CUT || load_result == FILE_HAS_GAPS;
}

bool rcd_image_is_whole(const RCD_IMAGE_S& image) {
    return std::ranges::all_of(image.rcds,
                               [&](const auto& rcd) { return !rcd.valid || is_sound(image, rcd); });
}

bool rcd_image_key_fits(const RCD_IMAGE_S& image, const STORE_KEY& key) {
    // Replaced and deleted records are tried as well; damaged ones have no say.
    return !image.rcds.empty() && std::ranges::all_of(image.rcds, [&](const auto& rcd) {
        return !is_sound(image, rcd) || store_key_fits(key, record_bytes(image, rcd));
    });
}

void rcd_image_mend(RCD_IMAGE_S& image, const RCD_IMAGE_S& spare) {
    // A file made to harm has one key in all its records: a large value would
    // come back for each of them.
    std::set<std::string> mended;
    for (auto& rcd : image.rcds) {
        if (!rcd.valid || is_sound(image, rcd)) continue;
        const RCD_INFO_S* good = mended.insert(rcd.key).second ? find_sound(spare, rcd) : nullptr;
        PR_ERR("[ty_rcd] key[%s] data crc32 check fails, %s", rcd.key,
               good ? "taken from the backup" : "lost");
        if (!good) {
            rcd.valid = 0;
            continue;
        }
        const auto bytes = record_bytes(spare, *good);
        // The whole entry is taken over, as length and checksum may differ from the lost one; then
        // it is pointed at the bytes appended below.
        rcd = *good;
        rcd.offset = uint32_t(image.bytes.size());
        image.bytes.insert(image.bytes.end(), bytes.begin(), bytes.end());
    }
}

// Records without bytes are dropped even with `all`. rcd_max must not be below the number of
// records kept, or the table would run into the values.
RCD_IMAGE_S rcd_image_pack(const RCD_IMAGE_S& image, uint32_t rcd_max, RCD_KEEP_E keep) {
    RCD_IMAGE_S packed;
    packed.hd = image.hd;
    packed.hd.rcd_max = rcd_max;
    packed.hd.metadata_size = uint32_t(metadata_size(rcd_max));
    packed.bytes.reserve(image.bytes.size() + packed.hd.metadata_size);
    // Zero-filled, so the free entries are zero in the file.
    packed.bytes.resize(packed.hd.metadata_size);
    for (RCD_INFO_S rcd : image.rcds) {
        const auto bytes = record_bytes(image, rcd);
        if (bytes.empty() || (keep == RCD_KEEP_E::valid && !rcd.valid)) continue;
        // In a table for 64 the first value starts at 3392; if it has 16 bytes, the next starts at
        // 3408.
        rcd.offset = uint32_t(packed.bytes.size());
        packed.bytes.insert(packed.bytes.end(), bytes.begin(), bytes.end());
        packed.rcds.push_back(rcd);
    }
    packed.hd.rcd_cnt = uint32_t(packed.rcds.size());

    uint8_t* const out = packed.bytes.data();
    if (!packed.rcds.empty())
        std::memcpy(out + sizeof packed.hd, packed.rcds.data(),
                    packed.rcds.size() * sizeof(RCD_INFO_S));
    // The header has to be in place, with its final rcd_cnt, before the checksum is taken over it.
    // The first four bytes are not covered and are filled in last.
    std::memcpy(out, &packed.hd, sizeof packed.hd);
    packed.hd.crc32 = table_crc(packed.bytes, packed.hd.rcd_cnt);
    std::memcpy(out, &packed.hd.crc32, sizeof packed.hd.crc32);
    return packed;
}
