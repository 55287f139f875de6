// An archive on its way through the cloud: tar, compressed, encrypted.
//
//   55 AA AA 55 | 01 00 | tar type | app_ver, le16 | zeros up to 128 | AES-128-CBC
//
// A device's archive and the backups of old gateways are the ciphertext alone. The
// key is the first 16 characters of a text that the cloud gives. Nothing
// authenticates the file. No state; any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "gateway_replacement/archive/ty_tar.h"

constexpr size_t BACKUP_KEY_MIN = 16;
constexpr size_t BACKUP_FILE_MAX = 2 << 20;  // no gateway downloads more

enum BACKUP_TAR_TYPE_E : uint8_t { BACKUP_TAR_COMPRESSED = 0, BACKUP_TAR_PLAIN = 1 };

struct FLT_RPL_META_DATA_S {
    uint8_t tar_type = BACKUP_TAR_COMPRESSED;
    uint16_t app_ver = 0;  // of the handlers' files
};

// --- there

// -2: it would be too big to come back.
int backup_file_pack(const ARCHIVE& archive, std::string& packed);
// -2: the key is too short, or there is nothing to encrypt.
int backup_file_seal(std::string_view packed, std::string_view key,
                     std::optional<FLT_RPL_META_DATA_S> meta, std::string& file);

// --- and back

struct BACKUP_S {
    ARCHIVE archive;
    uint16_t app_ver = 0;
};
enum class BACKUP_OPEN_E { opened, not_decrypted, not_unpacked };

BACKUP_OPEN_E backup_file_open(std::string_view file, std::string_view key, BACKUP_S& backup);
