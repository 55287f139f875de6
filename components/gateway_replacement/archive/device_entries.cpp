#include "gateway_replacement/archive/device_entries.h"

#include <algorithm>
#include <sstream>

#include "gateway_replacement/archive/contents.h"
#include "runtime/number_text.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/files/table_files.h"
#include "tal_zigbee_host_slabs/files/table_text.h"

namespace {

constexpr char FILE_NAME[] = "new_dev_inf_extra";
constexpr size_t ENTRIES_MAX = 20;
constexpr size_t ENTRY_WORDS = 12 + ZB_DEVICE_CLUSTERS;
constexpr size_t IDENTITY_WORDS = 5;
constexpr size_t SW_VER_MAX = 10;
constexpr size_t PID_MAX = 16;
constexpr char LAST_WORD[] = "ffffffff";

using WORDS = std::span<const std::string>;

bool is_word(std::string_view text, size_t size_max) {
    return !text.empty() && text.size() <= size_max &&
           std::ranges::all_of(text, [](unsigned char c) { return c > ' '; });
}

std::vector<std::string> words_of(const std::string& text) {
    // A file that has more is refused anyway.
    constexpr size_t WORDS_MAX = 1 + ENTRIES_MAX * ENTRY_WORDS + IDENTITY_WORDS + 2;
    std::vector<std::string> words;
    std::istringstream in(text);
    for (std::string word; words.size() < WORDS_MAX && in >> word;) words.push_back(word);
    return words;
}

bool read_endpoints(WORDS words, ZG_RPL_DEV_INFO_S& dev) {
    const auto entries =
        device_table_parse(uni_join(words, ' ') + ' ' + LAST_WORD, ZB_DEVICE_CLUSTERS);
    if (!entries || entries->size() * ENTRY_WORDS != words.size()) return false;
    dev.endpoints.assign(entries->rbegin(), entries->rend());
    const EUI64& eui64 = entries->front().eui64;
    dev.id = zb_eui64_text(eui64);
    return std::ranges::all_of(*entries, [&](const auto& entry) { return entry.eui64 == eui64; });
}

bool read_identity(WORDS words, ZG_RPL_DEV_INFO_S& dev) {
    uint8_t oem = 0;
    if (!number_take(words[0], dev.uddd, 16) || !number_take(words[1], dev.uddd2, 16) ||
        !number_take(words[3], oem, 10))
        return false;
    dev.sw_ver = words[2];
    dev.oem = oem != 0;
    dev.pid = words[4];
    return is_word(dev.sw_ver, SW_VER_MAX) && is_word(dev.pid, PID_MAX);
}

bool read_words(WORDS words, ZG_RPL_DEV_INFO_S& dev) {
    if (!words.empty() && words.back() == LAST_WORD) words = words.first(words.size() - 1);
    size_t count = 0;
    if (words.empty() || !number_take(words[0], count, 10) || count == 0 || count > ENTRIES_MAX ||
        words.size() != 1 + count * ENTRY_WORDS + IDENTITY_WORDS)
        return false;
    PR_DEBUG("ep cnt:%d.", int(count));
    return read_endpoints(words.subspan(1, count * ENTRY_WORDS), dev) &&
           read_identity(words.last(IDENTITY_WORDS), dev);
}

void log_device(const ZG_RPL_DEV_INFO_S& dev) {
    PR_DEBUG("uddd =  %x.", unsigned(dev.uddd));
    PR_DEBUG("uddd2 =  %x.", unsigned(dev.uddd2));
    PR_DEBUG("sw_ver =  %s.", dev.sw_ver.c_str());
    PR_DEBUG("oem =  %d.", dev.oem);
    PR_DEBUG("pid =  %s.", dev.pid.c_str());
    for (const ZG_RPL_EP_INFO_S& entry : dev.endpoints) {
        PR_DEBUG("nodeId =  %x.", entry.node_id);
        PR_DEBUG("endpoint =  %d.", entry.endpoint);
        PR_DEBUG("deviceId =  %x.", entry.device_id);
    }
}

// A device table or a zone table.
template <class ENTRY>
std::vector<ENTRY> entries_of(std::vector<ENTRY> table, std::string_view dev_id) {
    std::erase_if(table,
                  [&](const ENTRY& e) { return !uni_same_text(zb_eui64_text(e.eui64), dev_id); });
    return table;
}

template <class ENTRY>
std::vector<ENTRY> merged(std::vector<ENTRY> table, const std::string& dev_id,
                          const std::vector<ENTRY>& entries) {
    std::erase_if(table, [&](const ENTRY& e) { return zb_eui64_text(e.eui64) == dev_id; });
    table.insert(table.end(), entries.begin(), entries.end());
    return table;
}

}  // namespace

int __extract_dev_table_info(std::string_view dev_id, ZG_RPL_DEV_INFO_S& dev) {
    dev = {.endpoints = entries_of(rori_gw_host_device_table_load_cb(), dev_id)};
    const std::string file = rori_gw_host_get_dev_file_name();
    if (dev.endpoints.empty()) {
        PR_ERR("%s not found %s info.", file.c_str(), uni_printable(dev_id).c_str());
        return OPRT_NOT_FOUND;
    }
    dev.id = zb_eui64_text(dev.endpoints.front().eui64);
    PR_DEBUG("%s save %s info success.", file.c_str(), dev.id.c_str());
    return 0;
}

int __create_file_new_dev_info(const ZG_RPL_DEV_INFO_S& dev, ARCHIVE& archive) {
    if (!is_word(dev.sw_ver, SW_VER_MAX) || !is_word(dev.pid, PID_MAX) ||
        dev.endpoints.size() > ENTRIES_MAX)
        return OPRT_INVALID_PARM;
    log_device(dev);

    const std::vector last_first(dev.endpoints.rbegin(), dev.endpoints.rend());
    std::string text = std::to_string(last_first.size()) + ' ' + device_table_text(last_first);
    text.insert(text.find('\r'),
                uni_format("%x %x %s %d %s ", unsigned(dev.uddd), unsigned(dev.uddd2),
                           dev.sw_ver.c_str(), dev.oem, dev.pid.c_str()));

    if (const int ret = contents_collect({CONTENTS_ZONES}, archive); ret != 0) return ret;
    // Gateways with older firmware refuse an archive without it.
    if (!archive_find(archive, FILE_ZONES)) archive.push_back({FILE_ZONES, {}});
    archive.push_back({FILE_NAME, text});
    PR_DEBUG("__create_file_new_dev_info sucess.");
    return 0;
}

std::optional<ZG_RPL_DEV_INFO_S> __read_file_new_dev_info(const ARCHIVE& archive) {
    const std::string* text = archive_find(archive, FILE_NAME);
    ZG_RPL_DEV_INFO_S dev;
    if (!text || !read_words(words_of(*text), dev)) {
        PR_ERR("read file fail.");
        return std::nullopt;
    }
    if (const std::string* zones = archive_find(archive, FILE_ZONES))
        dev.zones = entries_of(zone_table_parse(*zones), dev.id);
    log_device(dev);
    return dev;
}

int __append_dev_table_file(const ZG_RPL_DEV_INFO_S& dev) {
    const int ret = rori_gw_host_device_table_save_cb(
        merged(rori_gw_host_device_table_load_cb(), dev.id, dev.endpoints));
    if (ret != 0) {
        PR_ERR("devices.txt write fail.");
        return ret;
    }
    return rori_gw_host_iaszone_table_save_cb(
        merged(rori_gw_host_iaszone_table_load_cb(), dev.id, dev.zones));
}

bool archive_has_device_table(const ARCHIVE& archive) {
    const std::string* flag = archive_find(archive, FILE_DEVICE_FLAG);
    const std::string* table = nullptr;
    if (unsigned number = 0; flag && std::sscanf(flag->c_str(), "%8x", &number) == 1)
        table = archive_find(archive, number & 1 ? FILE_DEVICES_1 : FILE_DEVICES_0);
    if (table && (device_table_parse(*table, ZB_DEVICE_CLUSTERS) ||
                  device_table_parse(*table, TABLE_OLD_CLUSTERS)))
        return true;
    PR_ERR("the archive's device table is missing or damaged");
    return false;
}
