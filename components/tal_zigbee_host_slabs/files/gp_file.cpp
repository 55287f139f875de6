#include "tal_zigbee_host_slabs/files/gp_file.h"

#include <sstream>
#include <string>

#include "runtime/bytes.h"
#include "runtime/hex_text.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "storage/store_file.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"

std::vector<GP_SWITCH_S> gp_file_read() {
    constexpr size_t COUNTER_DIGITS = 8;
    std::string text;
    (void)host_file_read(rori_gw_host_path_get().gp_switches, text);  // most homes have none
    std::istringstream in(text);
    std::vector<GP_SWITCH_S> switches;
    for (std::string pairing, counter; in >> pairing >> counter;)
        if (is_hex_text(pairing) && is_hex_text(counter) && counter.size() == COUNTER_DIGITS)
            switches.push_back(
                {uni_ascs_to_hex(pairing), uint32_t(std::stoul(counter, nullptr, 16))});
    return switches;
}

int gp_file_write(std::span<const GP_SWITCH_S> switches) {
    const std::string path = rori_gw_host_path_get().gp_switches;
    if (switches.empty()) return remove_file(path);
    std::string text;
    for (const GP_SWITCH_S& one : switches)
        text += uni_hex_to_ascs(one.pairing) + uni_format(" %08X\n", one.counter);
    return replace_file(path, bytes_of(text));
}
