#include "tal_zigbee_host_slabs/files/unsettled_file.h"

#include <sstream>
#include <string>

#include "runtime/bytes.h"
#include "storage/store_file.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

namespace {

constexpr char JOINED[] = "joined", REMOVED[] = "removed";

}  // namespace

std::vector<UNSETTLED_S> unsettled_file_read() {
    std::string text;
    (void)host_file_read(rori_gw_host_path_get().unsettled, text);  // most homes have none
    std::istringstream in(text);
    std::vector<UNSETTLED_S> devices;
    for (std::string state, id; in >> state >> id;)
        if (const auto eui64 = z3_eui64_parse(id); eui64 && (state == JOINED || state == REMOVED))
            devices.push_back({*eui64, state == REMOVED});
    return devices;
}

int unsettled_file_write(std::span<const UNSETTLED_S> devices) {
    const std::string path = rori_gw_host_path_get().unsettled;
    if (devices.empty()) return remove_file(path);
    std::string text;
    for (const UNSETTLED_S& device : devices)
        text += std::string(device.removed ? REMOVED : JOINED) + ' ' + zb_eui64_text(device.eui64) +
                '\n';
    return replace_file(path, bytes_of(text));
}
