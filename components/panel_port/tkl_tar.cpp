#include "panel_port/tkl_tar.h"

#include <fstream>
#include <vector>

#include "panel_port/tkl_cmd.h"
#include "panel_port/tkl_log_backend.h"
#include "runtime/types.h"

namespace {

constexpr char MODULE[] = "tkl_tar";

std::vector<std::string> tar(const char* action, const std::string& archive) {
    return {"/bin/busybox", "tar", action, archive == "-" ? "./-" : archive};  // not the console
}

// Not every busybox finds that out by itself.
bool is_gzip(const std::string& archive) {
    std::ifstream file(archive, std::ios::binary);
    return file.get() == 0x1F && file.get() == 0x8B;
}

}  // namespace

int tkl_tar_pack(const std::string& archive, std::span<const std::string> paths) {
    if (archive.empty() || paths.empty()) {
        TKL_FAIL(MODULE, "invalid param");
        return OPRT_INVALID_PARM;
    }
    std::vector<std::string> words = tar("-czf", archive);
    words.push_back("--");
    words.insert(words.end(), paths.begin(), paths.end());
    return tkl_cmd_run_words(words);
}

int tkl_tar_unpack(const std::string& archive, const std::string& directory) {
    if (archive.empty()) {
        TKL_FAIL(MODULE, "invalid param\n");
        return OPRT_INVALID_PARM;
    }
    std::vector<std::string> words = tar(is_gzip(archive) ? "-xzf" : "-xf", archive);
    if (!directory.empty()) words.insert(words.end(), {"-C", directory});
    return tkl_cmd_run_words(words);
}
