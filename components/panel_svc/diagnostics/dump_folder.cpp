/*
 * Makes a folder of dumps that is open to its owner alone, then deletes the oldest entries beyond
 * the number to keep.
 */
#include "panel_svc/diagnostics/dump_folder.h"

#include <algorithm>
#include <filesystem>
#include <utility>
#include <vector>

#include "runtime/tal_log.h"

namespace fs = std::filesystem;

int dump_folder_prepare(const std::string& path, size_t keep) {
    std::error_code error;
    fs::create_directories(path, error);
    // Applies to a folder that was there before as well.
    if (!error) fs::permissions(path, fs::perms::owner_all, error);
    if (error) {
        PR_ERR("mkdir [%s] error %d", path.c_str(), error.value());
        return OPRT_COM_ERROR;
    }

    std::vector<std::pair<fs::file_time_type, fs::path>> files;
    for (fs::directory_iterator file(path, error), end; file != end; file.increment(error))
        files.emplace_back(file->last_write_time(error), file->path());
    // Pairs compare by time first, so the newest lead. With 20 files and `keep` 16, those at 16 to
    // 19 are removed.
    std::ranges::sort(files, std::greater());
    for (size_t i = keep; i < files.size(); ++i) fs::remove(files[i].second, error);
    return OPRT_OK;
}
