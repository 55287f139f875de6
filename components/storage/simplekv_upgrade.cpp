#include <algorithm>

#include "runtime/aes128.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "storage/simplekv_image.h"

namespace {

// Covers what deleted values left behind in plain text.
constexpr uint8_t ERASED = 'X';

// The slot's value as the current version stores it. Nothing of a plain one that
// is damaged: without bytes it is mended like any other.
std::vector<uint8_t> convert(std::span<const uint8_t> file, bool plain, const STORE_KEY& key,
                             MAG_REC_S& slot) {
    const auto stored = kv_stored(file, slot);
    if (!plain) return {stored.begin(), stored.end()};
    const bool sound = kv_is_sound(file, slot);
    slot.datalen = 0;
    std::vector<uint8_t> data;
    if (!sound || aes128_ecb_encode(stored, data, key) != 0 || data.size() > KV_DATA_MAX) return {};
    slot.datalen = uint16_t(data.size());
    slot.crc32 = uni_crc32(data);
    return data;
}

}  // namespace

KV_IMAGE_S kv_upgrade(std::span<const uint8_t> file, const KV_INDEX_S& index,
                      const STORE_KEY& key) {
    const bool plain = index.hd.version < 2;
    PR_NOTICE("curr db is V%u %u. Upgrade to V2", index.hd.version, index.hd.data_hd_size);

    KV_IMAGE_S image;
    image.index.hd.wr_count = index.hd.wr_count;
    for (MAG_REC_S slot : index.slots) {
        std::vector<uint8_t> data;
        if (slot.valid) data = convert(file, plain, key, slot);
        const bool fits = slot.size >= std::max<size_t>(data.size(), slot.datalen);
        if (!fits || slot.size > kv_area_size(KV_DATA_MAX)) slot.size = kv_area_size(slot.datalen);
        kv_append(image, slot, data, slot.valid ? 0 : ERASED);
    }
    return image;
}
