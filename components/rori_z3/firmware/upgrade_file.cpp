/*
 * Keeps a downloaded image under a temporary name until every byte is there. Creating opens the
 * file and fills the handle, each write must continue at the count kept in that handle, and
 * releasing takes the handle over, syncs, closes, and then renames or removes the file.
 */
#include "rori_z3/firmware/upgrade_file.h"

#include <fcntl.h>

#include "runtime/tal_file.h"

namespace {

std::string part_of(const std::string& path) {
    return path + ".part";
}

}  // namespace

int create_upgrade_file(const std::string& folder, const std::string& name, uint32_t size_bytes,
                        GW_UG_FILE_PTR& handle) {
    PR_DEBUG("create upgrade file num:%d.", 1);
    const std::string path = std::filesystem::path(folder) / name;
    (void)uni_fs_mkdir_all(folder);  // else the file doesn't open
    StoreFile part(
        ::open(part_of(path).c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0755));
    if (!part.is_open()) {
        PR_ERR("open %s failed.", path.c_str());
        return OPRT_COM_ERROR;
    }
    handle = std::make_unique<GW_UG_FILE_S>(GW_UG_FILE_S{path, size_bytes, 0, std::move(part)});
    PR_DEBUG("create_upgrade_file %s success, fd:%d hd:%p", path.c_str(), handle->part.fd(),
             static_cast<void*>(handle.get()));
    return 0;
}

int write_upgrade_file(uint32_t offset, std::span<const uint8_t> data, GW_UG_FILE_S& file) {
    // The first test makes offset equal to the count so far, which never exceeds the size, so the
    // subtraction can't wrap. With 60 of 100 bytes written, a block at 60 may hold at most 40.
    if (offset != file.written_bytes || data.size() > file.size_bytes - offset ||
        append_at(file.part, offset, data) != 0) {
        PR_ERR("write %s failed.", file.path.c_str());
        return UPGRADE_WRITE_FAILED;
    }
    file.written_bytes += uint32_t(data.size());
    return 0;
}

int release_upgrade_file(GW_UG_FILE_PTR& handle, bool failed) {
    const GW_UG_FILE_PTR file = std::move(handle);
    if (!file) {
        PR_ERR("%s null", "gw_ug_file_hd");
        return OPRT_NOT_FOUND;
    }
    const int fd = file->part.fd();
    // Synced before the renaming, so that a power cut can't leave the final name on incomplete
    // data. A failed image is spared the sync.
    const bool is_good =
        !failed && file->written_bytes == file->size_bytes && rori_hal_fsync(fd) == 0;
    file->part.close();
    PR_DEBUG("release_upgrade_file %s success, fd:%d hd:%p", file->path.c_str(), fd,
             static_cast<void*>(file.get()));
    if (is_good && rename_file(part_of(file->path), file->path) == 0) return 0;
    (void)remove_file(part_of(file->path));  // else the next download replaces it
    return failed ? 0 : UPGRADE_WRITE_FAILED;
}
