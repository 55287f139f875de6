#include "panel_port/tkl_wifi.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <utility>

#include "panel_port/net_utils.h"
#include "panel_port/tkl_cmd.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"

namespace {

constexpr uint32_t POLL_MS = 1000;

struct MODE_S {
    int mode;
    std::string_view name;
};
constexpr MODE_S MODES[] = {
    {TKL_WIFI_MONITOR, "Monitor"}, {TKL_WIFI_STATION, "Managed"}, {TKL_WIFI_SOFTAP, "Master"}};

std::atomic<uint8_t> last_channel = 0;

std::string command(const char* tool, const std::string& arguments = "") {
    return std::string(tool) + ' ' + TKL_WIFI_INTERFACE + (arguments.empty() ? "" : " ") +
           arguments;
}

bool run(const char* tool, const std::string& arguments) {
    return tkl_wifi_exec_cmd(command(tool, arguments)) == 0;
}

// What the command prints behind `label`: empty without the label, none when it
// can't be started.
std::optional<std::string> printed_after(const std::string& line, std::string_view label) {
    std::string output;
    if (tkl_cmd_run_shell(line, &output) != OPRT_OK) return std::nullopt;
    const size_t at = output.find(label);
    return at == output.npos ? "" : output.substr(at + label.size());
}

[[noreturn]] void watch_station(const std::function<void(int, int)>& tell) {
    constexpr int FAILED = 4, CONNECTED = 5;
    int last_connected = 0;  // also a step from "connected" to "has an address" is told
    for (int told = -1;; tal_system_sleep(POLL_MS)) {
        int status = 0;
        (void)tkl_wifi_station_get_status(status);  // can't fail
        const bool connected = status == CONNECTED || status == TKL_WIFI_STATION_GOT_IP;
        const int state = connected ? 0 : status == FAILED ? 1 : 2;
        const bool stepped = connected && std::exchange(last_connected, status) != status;
        if (std::exchange(told, state) != state || stepped) tell(state, 0);
    }
}

}  // namespace

std::string tkl_wifi_get_iface_name() {
    const std::string name = net_utils_iface_name();
    return name.empty() ? TKL_WIFI_INTERFACE : name;
}

int tkl_wifi_exec_cmd(const std::string& line) {
    port_print("Exec Cmd:%s \r\n", line.c_str());
    return std::system(line.c_str());
}

int tkl_wifi_station_get_status(int& status) {
    status = TKL_WIFI_STATION_GOT_IP;
    return OPRT_OK;
}

int tkl_wifi_init(std::function<void(int state, int argument)> tell) {
    if (!tell) return OPRT_INVALID_PARM;
    const int ret = tal_thread_start({.stack_size = 4096, .priority = 3, .name = "status_cs"},
                                     [tell = std::move(tell)] { watch_station(tell); });
    if (ret != OPRT_OK) port_print("create status_cs thread failed\n");
    return ret == OPRT_OK ? OPRT_OK : OPRT_COM_ERROR;
}

int tkl_wifi_station_disconnect() {
    port_print("STA Disconn AP\r\n");
    return OPRT_OK;
}

int tkl_wifi_station_get_conn_ap_rssi(int8_t& rssi) {
    rssi = 0;
    const auto text = printed_after(command("iwconfig"), "Quality=");
    if (!text) return OPRT_COM_ERROR;
    int quality = 0, best = 0;
    if (std::sscanf(text->c_str(), "%5d/%5d", &quality, &best) == 2 && best >= 0)
        rssi = int8_t(quality * 100 / (best + 1));
    port_print("Get Conn AP RSSI:%d\r\n", rssi);
    return OPRT_OK;
}

int tkl_wifi_set_work_mode(int mode) {
    bool done = run("ifconfig", "up");
    for (const MODE_S& known : MODES) {
        if (known.mode != mode) continue;
        done &= run("ifconfig", "down");
        done &= run("iwconfig", "mode " + std::string(known.name));
        done &= run("ifconfig", "up");  // also after a failure
    }
    if (!done) return OPRT_COM_ERROR;
    port_print("WIFI Set Mode %d\r\n", mode);
    return OPRT_OK;
}

int tkl_wifi_get_work_mode(int& mode) {
    mode = TKL_WIFI_STATION;
    const auto text = printed_after(command("iwconfig"), "Mode:");
    if (!text) port_print("WIFI Get Mode Fail. Force Set Station \r\n");
    for (const MODE_S& known : MODES)
        if (text && uni_strncasecmp(*text, known.name, known.name.size()) == 0) mode = known.mode;
    return OPRT_OK;
}

int tkl_wifi_set_cur_channel(uint8_t channel) {
    if (!run("iwconfig", "channel " + std::to_string(channel))) return OPRT_COM_ERROR;
    last_channel = channel;
    port_print("WIFI Set Channel:%d \r\n", channel);
    return OPRT_OK;
}

int tkl_wifi_get_cur_channel(uint8_t& channel) {
    const auto text = printed_after(command("iwlist", "channel"), " (Channel ");
    if (!text) return OPRT_COM_ERROR;
    if (std::sscanf(text->c_str(), "%3hhu", &channel) != 1) channel = last_channel;
    port_print("WIFI Get Curr Channel:%d \r\n", channel);
    return OPRT_OK;
}

int tkl_wifi_get_ip(int kind, TKL_WIRED_IP_S& ip) {
    if (kind == TKL_WIFI_IF_AP) ip = {"192.168.0.1", "255.255.255.0", "192.168.0.1"};
    if (kind == TKL_WIFI_IF_STATION && net_utils_get_ip(TKL_WIFI_INTERFACE, ip) != OPRT_OK)
        return OPRT_COM_ERROR;
    port_print("WIFI[%d] Get IP:%s\r\n", kind, ip.ip.c_str());
    return OPRT_OK;
}

int tkl_wifi_get_mac(TKL_WIRED_MAC& mac) {
    if (net_utils_get_mac(TKL_WIFI_INTERFACE, mac) != OPRT_OK) return OPRT_COM_ERROR;
    port_print("WIFI Get MAC %02X-%02X-%02X-%02X-%02X-%02X\r\n", mac[0], mac[1], mac[2], mac[3],
               mac[4], mac[5]);
    return OPRT_OK;
}

int tkl_wifi_set_mac(const TKL_WIRED_MAC& /*mac*/) {
    port_print("WIFI Set MAC\r\n");
    return OPRT_OK;
}

int tkl_wifi_set_country_code(int code) {
    port_print("Set Country Code:%d \r\n", code);
    return OPRT_OK;
}

int tkl_wifi_start_ap(const std::string& ssid) {
    port_print("Start AP SSID:%s \r\n", uni_printable(ssid).c_str());
    return OPRT_OK;
}

int tkl_wifi_stop_ap() {
    port_print("Stop AP \r\n");
    return OPRT_OK;
}
