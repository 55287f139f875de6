#include "gateway_replacement/archive/backup_file.h"

#include <algorithm>

#include "runtime/aes128.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"

namespace {

constexpr std::string_view MAGIC = "\x55\xAA\xAA\x55";
constexpr uint8_t FORMAT_VERSION = 1;
constexpr size_t META_SIZE = 128;
constexpr std::string_view IV = "QomeBirchVantPel";  // no secret; every stored backup has it

AES128_KEY first_block(std::string_view text) {
    return bytes_of(text).first<AES128_BLOCK>();
}

// A wrong key shows only here and when the text is unpacked, so every byte of the
// padding is looked at.
std::optional<std::string> __fr_aes_decrypt(std::span<const uint8_t> cipher, std::string_view key) {
    std::vector<uint8_t> plain;
    if (key.size() < BACKUP_KEY_MIN ||
        aes128_cbc_decode(cipher, first_block(key), first_block(IV), plain) != 0)
        return std::nullopt;
    PR_DEBUG("size before dec:%d, size after dec:%d", int(cipher.size()), int(plain.size()));

    const int size = aes_get_actual_length(plain);
    const uint8_t padding = plain.back();
    if (size < 0 || padding == 0 ||
        std::count(plain.begin() + size, plain.end(), padding) != padding)
        return std::nullopt;
    PR_DEBUG("actual size dec:%d", size);
    return std::string(text_of(plain).substr(0, size));
}

FLT_RPL_META_DATA_S read_meta(ByteReader& in) {
    ByteReader block(in.bytes(META_SIZE));
    block.skip(MAGIC.size() + 2);
    return {.tar_type = block.u8(), .app_ver = block.le16()};
}

std::optional<ARCHIVE> unpack(std::string_view plain, uint8_t tar_type) {
    if (tar_type != BACKUP_TAR_COMPRESSED) {
        PR_DEBUG("%s", tar_type == BACKUP_TAR_PLAIN ? "mini type." : "unknown tar type.");
        return ty_tar_read(plain);
    }
    PR_DEBUG("zip type.");
    std::string tar;
    return ty_tar_uncompress_file(plain, tar) == 0 ? ty_tar_read(tar) : std::nullopt;
}

}  // namespace

int backup_file_pack(const ARCHIVE& archive, std::string& packed) {
    const std::string tar = ty_tar_finalize(archive);
    if (tar.size() <= TAR_PLAIN_MAX) {
        if (const int ret = ty_tar_compress_file(tar, packed); ret != 0) return ret;
        if (META_SIZE + packed.size() < BACKUP_FILE_MAX) return 0;
    }
    PR_ERR("an archive of %zu bytes is too big", tar.size());
    return OPRT_INVALID_PARM;
}

int backup_file_seal(std::string_view packed, std::string_view key,
                     std::optional<FLT_RPL_META_DATA_S> meta, std::string& file) {
    if (key.size() < BACKUP_KEY_MIN) return OPRT_INVALID_PARM;
    std::vector<uint8_t> cipher;
    if (const int ret =
            aes128_cbc_encode(bytes_of(packed), first_block(key), first_block(IV), cipher))
        return ret;

    ByteWriter out;
    if (meta) {
        out.text(MAGIC).u8(FORMAT_VERSION).u8(0).u8(meta->tar_type).le16(meta->app_ver);
        out.fill(META_SIZE - out.size());
    }
    file = text_of(out.bytes(cipher).view());
    PR_DEBUG("post Size:%d,en_size:%d", int(file.size()), int(cipher.size()));
    return 0;
}

BACKUP_OPEN_E backup_file_open(std::string_view file, std::string_view key, BACKUP_S& backup) {
    ByteReader in(file);
    FLT_RPL_META_DATA_S meta;
    if (file.starts_with(MAGIC))
        meta = read_meta(in);
    else
        PR_DEBUG("legacy pack.");

    const std::optional<std::string> plain = __fr_aes_decrypt(in.rest(), key);
    if (!plain) return BACKUP_OPEN_E::not_decrypted;
    std::optional<ARCHIVE> archive = unpack(*plain, meta.tar_type);
    if (!archive) return BACKUP_OPEN_E::not_unpacked;
    backup = {std::move(*archive), meta.app_ver};
    return BACKUP_OPEN_E::opened;
}
