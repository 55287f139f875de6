#include "storage/live_file.h"

#include <fcntl.h>

#include <vector>

#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "storage/store_file.h"

int rori_iot_read_file(const std::string& path, std::string& bytes) {
    if (path.empty()) return OPRT_INVALID_PARM;
    const StoreFile file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file.is_open()) {
        PR_ERR("open error %s", path.c_str());
        return OPRT_COM_ERROR;
    }
    std::vector<uint8_t> read;
    if (read_file(file, read) != 0) {
        PR_ERR("read file:%s error", path.c_str());
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("file size:%d", int(read.size()));
    bytes = text_of(read);
    return 0;
}
