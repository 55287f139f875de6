/*
 * Reads the file of remotes and groups and splits it into tokens, under one lock for the whole
 * read. A file that doesn't exist counts as an empty one, while a failed open or read leaves the
 * caller's list alone.
 */
#include "rori_z3/decoders/group_file.h"

#include <filesystem>
#include <mutex>

#include "gw_cntl/rori_iot_config.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "storage/store_file.h"

namespace {

constexpr size_t TOKEN_MAX = 40;
// The comma is not among them, so it ends a token.
constexpr std::string_view TOKEN_LETTERS =
    "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_";

// Held over all work on the file, and over what that logs.
std::mutex& file_mutex() {
    // Never destroyed, so it can still be locked while the process exits.
    static auto* mtx = new std::mutex;
    return *mtx;
}

std::string file_path() {
    return std::filesystem::path(rori_get_config().storage_path) / "grpIds.txt";
}

// Stops at the first thing that is no token but keeps those before it: "a_1,b_2;c_3" gives "a_1"
// and "b_2". A run of more than TOKEN_MAX letters ends the list as well.
std::vector<std::string> tokens_of(std::string_view text) {
    std::vector<std::string> tokens;
    while (!text.empty()) {
        const size_t size = std::min(text.find_first_not_of(TOKEN_LETTERS), text.size());
        if (size == 0 || size > TOKEN_MAX) break;
        tokens.emplace_back(text.substr(0, size));
        text.remove_prefix(size);
        if (text.starts_with(',')) text.remove_prefix(1);
    }
    return tokens;
}

int read_tokens(std::vector<std::string>& tokens) {
    const std::string path = file_path();
    StoreFile file;
    std::vector<uint8_t> bytes;
    const int opened = open_file(path, file);
    if (opened != OPRT_NOT_FOUND) {
        PR_DEBUG("open %s", path.c_str());
        if (opened != 0 || read_file(file, bytes) != 0) {
            PR_DEBUG("%s failed.\r\n", path.c_str());
            return OPRT_COM_ERROR;
        }
    }
    tokens = tokens_of(text_of(bytes));
    return 0;
}

}  // namespace

int rori_z3_grp_file_read(std::vector<std::string>& tokens) {
    const std::lock_guard lock(file_mutex());
    return read_tokens(tokens);
}
