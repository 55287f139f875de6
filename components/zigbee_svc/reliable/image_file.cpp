#include "zigbee_svc/reliable/image_file.h"

#include <fcntl.h>

#include "runtime/tal_file.h"
#include "storage/store_file.h"

int image_file_read(const std::string& path, std::vector<uint8_t>& bytes) {
    constexpr int64_t MAX_BYTES = 16 << 20;
    const StoreFile file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    const int64_t size = rori_hal_fs_get_size(path);
    if (!file.is_open() || size <= 0 || size > MAX_BYTES) return OPRT_COM_ERROR;
    std::vector<uint8_t> content(static_cast<size_t>(size));
    if (read_at(file, 0, content) != 0) return OPRT_COM_ERROR;
    bytes = std::move(content);
    return 0;
}
