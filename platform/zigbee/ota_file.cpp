#include "platform/zigbee/ota_file.h"

#include <memory>

#include "runtime/bytes.h"
#include "runtime/tal_file.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint32_t MAGIC = 0x0BEEF11E;
constexpr size_t HEADER_MIN = 56;
constexpr int64_t FILE_MAX = 16 << 20;  // far above the flash of any radio

bool read_whole(const std::string& path, std::vector<uint8_t>& bytes) {
    const int64_t size = rori_hal_fs_get_size(path);
    if (size < 0 || size > FILE_MAX) return false;
    const std::unique_ptr<FILE, decltype(&rori_hal_fclose)> file(rori_hal_fopen(path, "rb"),
                                                                 rori_hal_fclose);
    bytes.resize(size_t(size));
    return file && rori_hal_fread(bytes, file.get()) == size;
}

bool parse(ZB_OTA_FILE_S& file) {
    ByteReader in(file.bytes);
    const uint32_t magic = in.le32();
    in.skip(2);  // the header's version
    const size_t header_size = in.le16();
    in.skip(2);  // which optional fields follow
    file.id = {in.le16(), in.le16(), in.le32()};
    in.skip(2 + 32);  // stack version, and a text for people
    if (magic != MAGIC || header_size < HEADER_MIN || in.le32() != file.bytes.size()) return false;

    in.skip(header_size - HEADER_MIN);
    while (in.left() > 0) {
        ZB_OTA_ELEMENT_S element{.tag = in.le16(), .size = in.le32()};
        element.offset = uint32_t(file.bytes.size() - in.left());
        in.skip(element.size);
        file.elements.push_back(element);
    }
    return in.ok();
}

}  // namespace

std::optional<ZB_OTA_FILE_S> zb_ota_open(const std::string& path) {
    ZB_OTA_FILE_S file;
    if (!read_whole(path, file.bytes)) {
        PR_ERR("%s can't be read", path.c_str());
        return {};
    }
    if (!parse(file)) {
        PR_ERR("%s is cut off, or no OTA file", path.c_str());
        return {};
    }
    return file;
}
