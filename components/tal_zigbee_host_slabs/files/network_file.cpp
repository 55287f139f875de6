#include "tal_zigbee_host_slabs/files/network_file.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <sstream>
#include <utility>

#include "runtime/bytes.h"
#include "runtime/hex_text.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "storage/store_file.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/files/host_storage.h"

namespace {

constexpr size_t RECOVERY_LOG_MAX = 5120;

// Held over each change of the files. Never destroyed: threads may still use it while
// the process exits.
std::mutex& files_mtx() {
    static auto* mtx = new std::mutex;
    return *mtx;
}

struct FORCED_S {
    std::optional<ZB_KEY> key;
    std::optional<uint32_t> counter, sequence;
} forced;

// --- writing

std::string key_text(const ZB_KEY& key) {
    std::string text;
    for (const uint8_t byte : key) text += uni_format(text.empty() ? "%02X" : " %02X", byte);
    return text;
}

EUI64 reversed(EUI64 bytes) {
    std::ranges::reverse(bytes);
    return bytes;
}

struct LINE_S {
    const char* label;
    std::string value;
};
constexpr size_t GLOBAL_KEY_LINE = 6, NETWORK_KEY_LINE = 8;

// The two addresses run in opposite orders.
std::array<LINE_S, 11> lines_of(const TAL_ZG_NWK_DATA_S& network) {
    return {{
        {"Node ID:", uni_format("%d", network.node_id)},
        {"Pan ID:", uni_format("0x%04X", network.pan_id)},
        {"Radio Channel:", uni_format("%d", network.radio_channel)},
        {"Radio Power:", uni_format("%d", network.radio_power)},
        {"Extended Pan Id: ", uni_hex_to_ascs(reversed(network.extended_pan_id))},
        {"EUI64: ", uni_hex_to_ascs(network.eui64)},
        {"Global Key: ", key_text(network.global_key)},
        {"Global FC:", uni_format("0x%08X", network.global_fc)},
        {"Network Key: ", key_text(network.network_key)},
        {"Network FC:", uni_format("0x%08X", network.network_fc)},
        {"Network Sequence Number:", uni_format("0x%02X", network.network_key_seq)},
    }};
}

std::string copy_text(const TAL_ZG_NWK_DATA_S& network) {
    std::string text;
    for (const LINE_S& line : lines_of(network)) text += line.label + line.value + '\n';
    return text;
}

int remove_copies(const HOST_PATHS_S& paths) {
    for (const std::string& path :
         {paths.net_valid_flag, paths.net_info, paths.net_info_bak, paths.gp_switches})
        if (const int ret = remove_file(path); ret != 0) return ret;
    return 0;
}

std::string change_text(const TAL_ZG_NWK_DATA_S& coming, const TAL_ZG_NWK_DATA_S& present) {
    UNI_TM_S tm;
    (void)uni_local_time_get(tm);  // 1970 will do
    std::string text = uni_format("Time:%04d-%02d-%02d %02d:%02d:%02d\n", tm.tm_year + 1900,
                                  tm.tm_mon + 1, tm.tm_mday, tm.tm_hour, tm.tm_min, tm.tm_sec);
    const auto from = lines_of(present), to = lines_of(coming);
    for (size_t i = 0; i < from.size(); ++i) {
        if (i == GLOBAL_KEY_LINE)
            text += "Global Key now: " + from[i].value + " \nGlobal Key new: ";
        else if (i == NETWORK_KEY_LINE)
            text += "Network Key now: " + from[i].value + "\nNetwork Key new: ";
        else
            text += from[i].label + from[i].value + " ---> ";
        text += to[i].value + '\n';
    }
    return text + "-------------------------------------------0\n";
}

// --- reading

// Takes the value behind each line's ':'. A bad line makes it bad for good.
class LineReader final {
public:
    explicit LineReader(const std::string& text) : in_(text) {}
    bool ok() const { return ok_; }

    template <class NUMBER>
    void number(NUMBER& out, int base) {
        const std::string text = value();
        char* end = nullptr;
        const long long number = std::strtoll(text.c_str(), &end, base);
        ok_ = ok_ && !text.empty() && *end == '\0' && std::in_range<NUMBER>(number);
        out = NUMBER(number);
    }

    void bytes(std::span<uint8_t> out) {
        const std::string digits = value();
        ok_ = ok_ && digits.size() == 2 * out.size() && is_hex_text(digits);
        if (ok_) std::ranges::copy(uni_ascs_to_hex(digits), out.begin());
    }

private:
    // Without blanks. A line that has no end may have been cut.
    std::string value() {
        std::string line;
        if (!std::getline(in_, line) || in_.eof() || line.find(':') == std::string::npos) return {};
        line.erase(0, line.find(':') + 1);
        std::erase_if(line, [](uint8_t c) { return std::isspace(c) != 0; });
        return line;
    }

    std::istringstream in_;
    bool ok_ = true;
};

std::optional<TAL_ZG_NWK_DATA_S> parse(const std::string& text) {
    TAL_ZG_NWK_DATA_S network;
    LineReader in(text);
    in.number(network.node_id, 10);
    in.number(network.pan_id, 0);
    in.number(network.radio_channel, 10);
    in.number(network.radio_power, 10);
    in.bytes(network.extended_pan_id);
    in.bytes(network.eui64);
    in.bytes(network.global_key);
    in.number(network.global_fc, 0);
    in.bytes(network.network_key);
    in.number(network.network_fc, 0);
    in.number(network.network_key_seq, 0);
    if (!in.ok()) return std::nullopt;
    std::ranges::reverse(network.extended_pan_id);
    return network;
}

int read_flag(const HOST_PATHS_S& paths, bool& flag) {
    std::string text;
    if (const int ret = host_file_read(paths.net_valid_flag, text); ret != 0) return ret;
    if (text.empty()) return OPRT_COM_ERROR;
    PR_DEBUG("net info file val: 0x%x.", uint8_t(text[0]));
    flag = text[0] != 0;
    return 0;
}

const std::string& copy_named_by(const HOST_PATHS_S& paths, bool flag) {
    return flag ? paths.net_info : paths.net_info_bak;
}

// --- a network that the gateway has given up

std::string given_up_path(const HOST_PATHS_S& paths) {
    return paths.backup_dir + "zigbee_net_given_up";
}

std::string digest_text(const ZB_KEY& key) {
    return uni_hex_to_ascs(uni_md5_digest(key));
}

// --- the logs

int print_without_keys(const std::string& path, const char* missing_prefix) {
    std::string text;
    if (host_file_read(path, text) != 0) {
        PR_ERR("%sno %s file.", missing_prefix, path.c_str());
        return -1;
    }
    std::istringstream in(text);
    for (std::string line; std::getline(in, line);)
        if (line.find("Key") == std::string::npos) PR_NOTICE("%s", line.c_str());
    return 0;
}

}  // namespace

std::optional<TAL_ZG_NWK_DATA_S> host_network_text_parse(const std::string& text) {
    return parse(text);
}

int host_network_file_read(TAL_ZG_NWK_DATA_S& network) {
    const HOST_PATHS_S paths = rori_gw_host_path_get();
    bool flag = false;
    if (const int ret = read_flag(paths, flag); ret != 0) {
        if (ret == OPRT_NOT_FOUND)
            PR_ERR("no net_info_flag file.");
        else
            PR_ERR("read network info flag error from file %s.", paths.net_valid_flag.c_str());
        return -1;
    }
    const std::string& path = copy_named_by(paths, flag);
    PR_DEBUG("network info flag:%d,from file:%s.", flag, path.c_str());
    std::string text;
    const bool opened = host_file_read(path, text) == 0;
    const auto stored = parse(text);
    if (!stored) {
        PR_ERR("read network info error from file %s.", path.c_str());
        return opened ? -1 : -2;
    }
    network = *stored;
    return 0;
}

int host_network_file_install(const TAL_ZG_NWK_DATA_S& network) {
    std::unique_lock lock(files_mtx());
    const int ret = remove_file(given_up_path(rori_gw_host_path_get()));
    lock.unlock();
    return ret != 0 ? ret : rori_gw_host_nwk_info_save_cb(network);
}

int host_network_file_remove() {
    const HOST_PATHS_S paths = rori_gw_host_path_get();
    const std::lock_guard lock(files_mtx());
    if (TAL_ZG_NWK_DATA_S network; host_network_file_read(network) == 0)
        if (const int ret =
                replace_file(given_up_path(paths), bytes_of(digest_text(network.network_key))))
            return ret;
    return remove_copies(paths);
}

int host_network_forget() {
    int ret = host_network_file_remove();
    for (const std::string& path :
         {rori_gw_host_path_get().recovery_info, std::string(NWK_KEY_HISTORY_FILE)})
        if (const int removed = remove_file(path); removed != 0) ret = removed;
    return ret;
}

bool host_network_is_given_up(const ZB_KEY& key) {
    std::string text;
    return host_file_read(given_up_path(rori_gw_host_path_get()), text) == 0 &&
           text == digest_text(key);
}

int rori_gw_host_nwk_info_save_cb(const TAL_ZG_NWK_DATA_S& network) {
    const HOST_PATHS_S paths = rori_gw_host_path_get();
    const std::lock_guard lock(files_mtx());
    if (host_network_is_given_up(network.network_key)) return -1;
    bool flag = false;
    if (read_flag(paths, flag) == OPRT_COM_ERROR)
        PR_ERR("open net info file error: %s.", paths.net_valid_flag.c_str());

    const std::string& path = copy_named_by(paths, !flag);
    if (replace_file(path, bytes_of(copy_text(network))) != 0) {
        PR_ERR("net_info_update_flag is %d open file failed:%s", flag, path.c_str());
        return -1;
    }
    const uint8_t flipped[] = {!flag};
    if (replace_file(paths.net_valid_flag, flipped) != 0) {
        PR_ERR("write net info file:%s error.", paths.net_valid_flag.c_str());
        return -1;
    }
    PR_DEBUG("write net info file:%d.", !flag);
    if (!host_network_is_given_up(network.network_key)) return 0;
    (void)remove_copies(paths);  // the gateway has given it up meanwhile
    return -1;
}

int rori_gw_host_nwk_info_restore_cb(TAL_ZG_NWK_DATA_S& network) {
    if (const int ret = host_network_file_read(network); ret != 0) return ret;
    if (const auto key = zigbee_host_nwkkey_force_get()) {
        PR_NOTICE("rori_gw_host_nwk_info_restore_cb use force_nwk_key.");
        network.network_key = *key;
    }
    if (const auto counter = zigbee_host_nwk_fc_force_get()) {
        PR_NOTICE("rori_gw_host_nwk_info_restore_cb use force_nwk_fc.");
        network.network_fc = *counter;
    }
    if (const auto sequence = zigbee_host_nwkKeySeq_force_get()) {
        PR_NOTICE("rori_gw_host_nwk_info_restore_cb use force_nwk_key_seq.");
        network.network_key_seq = uint8_t(*sequence);
    }
    return 0;
}

void rori_gw_host_nwk_info_free_cb() {
    PR_DEBUG("clean g_rori_host_networkkey_force");
    forced = {};
}

void zigbee_host_nwkkey_force_set(std::optional<ZB_KEY> key) {
    forced.key = key == ZB_KEY{} ? std::nullopt : key;
}

void zigbee_host_nwk_fc_force_set(std::optional<uint32_t> counter) {
    PR_DEBUG(" g_rori_host_nwk_fc_force");
    forced.counter = counter == UINT32_MAX ? std::nullopt : counter;
}

void zigbee_host_nwkKeySeq_force_set(std::optional<uint32_t> sequence) {
    PR_DEBUG("zigbee_host_nwkKeySeq_force_set set %d", int(sequence.value_or(UINT32_MAX)));
    forced.sequence = sequence == UINT32_MAX ? std::nullopt : sequence;
}

std::optional<ZB_KEY> zigbee_host_nwkkey_force_get() {
    return forced.key;
}

std::optional<uint32_t> zigbee_host_nwk_fc_force_get() {
    return forced.counter;
}

std::optional<uint32_t> zigbee_host_nwkKeySeq_force_get() {
    return forced.sequence;
}

int rori_gw_host_nwk_recovery_info_store_cb(const TAL_ZG_NWK_DATA_S& coming,
                                            const TAL_ZG_NWK_DATA_S& present) {
    const std::string path = rori_gw_host_path_get().recovery_info;
    std::string text;
    if (host_file_read(path, text) != 0 || text.size() >= RECOVERY_LOG_MAX) text.clear();
    if (replace_file(path, bytes_of(text + change_text(coming, present))) == 0) return 0;
    PR_ERR("open file failed:%s", path.c_str());
    return -1;
}

int rori_gw_host_nwk_recovery_info_print_cb() {
    return print_without_keys(rori_gw_host_path_get().recovery_info, "");
}

int rori_gw_host_nwk_key_history_print_cb() {
    return print_without_keys(NWK_KEY_HISTORY_FILE, "ERR: ");
}
