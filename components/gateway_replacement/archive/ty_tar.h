// Archives as values: a list of files, its tar form, and that compressed.
//
// No name of an archive ever becomes a path: whoever wants a file asks for it by
// name and knows where it goes. All functions keep no state; any thread.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct ARCHIVE_FILE_S {
    std::string name;  // without a folder
    std::string bytes;

    bool operator==(const ARCHIVE_FILE_S&) const = default;
};
using ARCHIVE = std::vector<ARCHIVE_FILE_S>;

const std::string* archive_find(const ARCHIVE& archive, std::string_view name);  // null: none

constexpr int OPRT_TAR_NO_FILE = -25;
constexpr int OPRT_TAR_FAILED = -1000;       // a stream is damaged, or a write has failed
constexpr int OPRT_TAR_OPEN_FAILED = -1001;  // a file that exists can't be read

// --- the tar form

std::string ty_tar_finalize(const ARCHIVE& archive);

// Only regular files without a folder count, and of a repeated name the first.
// None: a checksum is wrong, or the archive is cut.
std::optional<ARCHIVE> ty_tar_read(std::string_view tar);

// --- compressed: it writes a zlib stream, and reads that or a gzip file

constexpr size_t TAR_PLAIN_MAX = 8 << 20;  // of what is uncompressed

int ty_tar_compress_file(std::string_view plain, std::string& packed);
int ty_tar_uncompress_file(std::string_view packed, std::string& plain);

// --- between the disk and an archive, under the last part of the path

int ty_tar_file_add(const std::string& path, ARCHIVE& archive);
int ty_tar_file_extract(const std::string& path, const ARCHIVE& archive);  // -6: not in it

// The same by name and folder. -2: one is empty, or the name has a "/".
int rori_fr_tar_file_add(std::string_view name, std::string_view dir, ARCHIVE& archive);
int rori_fr_tar_file_extract(std::string_view name, std::string_view dir, const ARCHIVE& archive);

// As the handlers of a backup and the callbacks of a job know them.
constexpr auto rori_gw_flt_rpl_file_backup = rori_fr_tar_file_add;
constexpr auto rori_gw_flt_rpl_file_restore = rori_fr_tar_file_extract;
constexpr auto dev_replace_tar_add = rori_fr_tar_file_add;
constexpr auto dev_replace_tar_extract = rori_fr_tar_file_extract;
