#include "panel_port/tkl_file.h"

#include <fcntl.h>

#include "panel_port/tkl_log_backend.h"
#include "runtime/tal_file.h"
#include "storage/store_file.h"

namespace {

constexpr char MODULE[] = "tkl_file";

StoreFile open_existing(const std::string& path, int access) {
    StoreFile file(open(path.c_str(), access | O_CLOEXEC));
    if (!file.is_open()) TKL_FAIL(MODULE, "Failed to open %s\n", path.c_str());
    return file;
}

}  // namespace

int tkl_file_read(const std::string& path, std::span<uint8_t> buffer) {
    const StoreFile file = open_existing(path, O_RDONLY);
    if (!file.is_open()) return OPRT_INVALID_PARM;
    const ssize_t count = TEMP_FAILURE_RETRY(read(file.fd(), buffer.data(), buffer.size()));
    if (count < 0) TKL_FAIL(MODULE, "Failed to read %s\n", path.c_str());
    return int(count);
}

int tkl_file_write(const std::string& path, std::span<const uint8_t> data) {
    const StoreFile file = open_existing(path, O_WRONLY);
    if (!file.is_open()) return OPRT_INVALID_PARM;
    const ssize_t count = TEMP_FAILURE_RETRY(write(file.fd(), data.data(), data.size()));
    if (count < 0) TKL_FAIL(MODULE, "Failed to write %s\n", path.c_str());
    return int(count);
}

int tkl_file_exists_check(const std::string& path) {
    return rori_hal_fs_get_size(path) >= 0;
}

int tkl_file_size_get(const std::string& path, int64_t& size) {
    const int64_t found = rori_hal_fs_get_size(path);
    if (found < 0) return OPRT_COM_ERROR;
    size = found;
    return OPRT_OK;
}
