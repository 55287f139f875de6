/*
 * Turns pairs of option and value into the settings of the serial line. A table maps the letter of
 * each option to a setter and to the log text for a refused value. The parser lets the setters
 * change a copy of the shared record, one after the other, so a later option overrides an earlier
 * one. The copy replaces the record only when the whole argument list has passed.
 */
#include "tal_zigbee_host_slabs/ncp/serial_options.h"

#include <sys/stat.h>

#include <algorithm>
#include <optional>

#include "runtime/number_text.h"
#include "runtime/tal_log.h"

namespace {

using CONFIG = NCP_SERIAL_CONFIG_S;

constexpr size_t PORT_NAME_MAX = 38;
constexpr uint16_t BLOCK_LEN = 256;

// Everything but the port falls back to its default here, so options handled earlier would be
// lost: that is why -n has to come first.
bool set_preset(CONFIG& config, const std::string& value) {
    config = {.port = config.port};
    config.rts_cts = value == "0";
    if (!config.rts_cts) config.baud_rate = 57600;
    return value == "0" || value == "1";
}

// A radio that is missing must not end the gateway, so that is only logged.
bool set_port(CONFIG& config, const std::string& value) {
    const auto number = number_of_text<uint8_t>(value);
    config.port = value.starts_with("/dev/") ? value
                  : number                   ? "/dev/ttyS" + std::to_string(*number)
                                             : "/dev/" + value;
    // The limit is for the whole path, "/dev/" included, so a bare name may have 33 characters.
    if (config.port.size() > PORT_NAME_MAX) {
        PR_ERR("Serial port name %s too long.\n", value.c_str());
        return false;
    }
    struct stat device {};
    if (::stat(config.port.c_str(), &device) != 0) {
        PR_ERR("Error: No such device '%s'\n", config.port.c_str());
    } else if (!S_ISCHR(device.st_mode)) {
        PR_ERR("Error: '%s' is not a character device.\n", config.port.c_str());
    }
    return true;
}

bool set_baud_rate(CONFIG& config, const std::string& value) {
    // Text that gives no number becomes 0, so one test refuses both.
    config.baud_rate = number_of_text<uint32_t>(value).value_or(0);
    return config.baud_rate > 0;
}

bool set_stop_bits(CONFIG& config, const std::string& value) {
    config.stop_bits = value == "2" ? 2 : 1;
    return value == "1" || value == "2";
}

bool set_flow_control(CONFIG& config, const std::string& value) {
    config.rts_cts = value == "r";
    return value == "r" || value == "x";
}

// The member pointer lets one function serve both -i and -o; a block of one byte means bytewise.
template <uint16_t CONFIG::*LENGTH>
bool set_block_len(CONFIG& config, const std::string& value) {
    config.*LENGTH = value == "0" ? 1 : BLOCK_LEN;
    return value == "0" || value == "1";
}

bool set_reset_method(CONFIG& config, const std::string& value) {
    config.reset_method = value == "d"   ? NCP_RESET_E::reopen
                          : value == "c" ? NCP_RESET_E::custom
                                         : NCP_RESET_E::frame;
    return value == "d" || value == "c" || value == "r";
}

bool set_trace_flags(CONFIG& config, const std::string& value) {
    const auto flags = number_of_text<uint8_t>(value);
    config.trace_flags = flags.value_or(0);
    // 0 is a valid value here, so what counts is whether a number was found.
    return flags.has_value();
}

// `set` may write to the config even when it returns false, because the parser then drops its
// copy. `invalid` is a format string that gets one argument, the refused value.
struct OPTION_S {
    char letter;
    bool (*set)(CONFIG& config, const std::string& value);
    const char* invalid;
};

constexpr OPTION_S OPTIONS[] = {
    {'n', set_preset, "Invalid NCP config choice %s.\n"},
    {'p', set_port, "Invalid serial port name %s.\n"},
    {'b', set_baud_rate, "Invalid baud rate %s.\n"},
    {'s', set_stop_bits, "Invalid number of stop bits %s.\n"},
    {'f', set_flow_control, "Invalid flow control choice %s.\n"},
    {'i', set_block_len<&CONFIG::in_block_len>, "Invalid input buffer choice %s.\n"},
    {'o', set_block_len<&CONFIG::out_block_len>, "Invalid output buffer choice %s.\n"},
    {'r', set_reset_method, "Invalid reset method %s.\n"},
    {'t', set_trace_flags, "Invalid trace flag value %s.\n"},
};

}  // namespace

// Never deleted, so the reference stays good until the process ends.
NCP_SERIAL_CONFIG_S& ncpHostSerialConfig() {
    static auto* config = new NCP_SERIAL_CONFIG_S;
    return *config;
}

bool ncpSerialOptionsParse(std::span<const std::string> argv) {
    CONFIG config = ncpHostSerialConfig();
    // Names stand at odd indices, each with its value behind it. With {prog, -n, 1, -b, 9600}, i =
    // 1 sets 57600 baud and XON/XOFF, then i = 3 changes only the rate.
    for (size_t i = 1; i < argv.size(); i += 2) {
        const std::string& name = argv[i];
        // A name that isn't a dash and one character becomes '\0', which no row has, and so counts
        // as unknown.
        const char letter = name.size() == 2 && name[0] == '-' ? name[1] : '\0';
        const auto* option = std::ranges::find(OPTIONS, letter, &OPTION_S::letter);
        if (option == std::end(OPTIONS) || i + 1 == argv.size()) {
            PR_ERR("Option %s is unknown, or has no value.", name.c_str());
            return false;
        }
        if (letter == 'n' && i > 1) {
            PR_ERR("NCP option, if present, must be first.\n");
            return false;
        }
        if (!option->set(config, argv[i + 1])) {
            PR_ERR(option->invalid, argv[i + 1].c_str());
            return false;
        }
    }
    ncpHostSerialConfig() = config;
    return true;
}
