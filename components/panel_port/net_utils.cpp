#include "panel_port/net_utils.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <fstream>

#include "runtime/tal_log.h"

namespace {

constexpr char INTERFACES[] = "/proc/net/dev";
constexpr char ROUTES[] = "/proc/net/route";

thread_local std::string* caught = nullptr;

// One request to the kernel. After -1, errno tells why.
int ask(const std::string& name, unsigned long request, ifreq& record) {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (fd < 0) {
        port_print("socket create fail\n");
        return OPRT_NO_SOCKET;
    }
    record.ifr_name[name.copy(record.ifr_name, IFNAMSIZ - 1)] = '\0';
    const int error = ioctl(fd, request, &record) == 0 ? 0 : errno;
    close(fd);
    errno = error;
    return error == 0 ? OPRT_OK : OPRT_COM_ERROR;
}

std::string dotted(in_addr address) {
    char text[INET_ADDRSTRLEN] = "";
    inet_ntop(AF_INET, &address, text, sizeof text);
    return text;
}

int ask_address(const std::string& name, unsigned long request, std::string& text) {
    ifreq record = {};
    if (const int ret = ask(name, request, record)) return ret;
    sockaddr_in address;
    std::memcpy(&address, &record.ifr_addr, sizeof address);
    text = dotted(address.sin_addr);
    return OPRT_OK;
}

int default_gateway(std::string& gateway) {
    std::ifstream routes(ROUTES);
    if (!routes) {
        port_print("open %s failed, %d, %s\n", ROUTES, errno, std::strerror(errno));
        return OPRT_COM_ERROR;
    }
    for (std::string line; std::getline(routes, line);) {
        unsigned destination = 0, via = 0;
        if (std::sscanf(line.c_str(), "%*s%x %x", &destination, &via) != 2) continue;
        if (destination != 0 || via == 0) continue;
        gateway = dotted({via});
        return OPRT_OK;
    }
    port_print("not find gw addr\n");
    return OPRT_OK;
}

}  // namespace

int net_utils_get_devname(std::string& name) {
    std::ifstream interfaces(INTERFACES);
    if (!interfaces) PORT_PRINT("%s is not exist\n", INTERFACES);
    for (std::string line; std::getline(interfaces >> std::ws, line);) {
        if (!line.starts_with("en") && !line.starts_with("wlan")) continue;
        name = line.substr(0, line.find(':'));
        return OPRT_OK;
    }
    PORT_PRINT("not get devname\n");
    return OPRT_COM_ERROR;
}

int net_utils_check_cable(const std::string& name, bool& running) {
    ifreq record = {};
    if (const int ret = ask(name, SIOCGIFFLAGS, record)) {
        PORT_PRINT("failed to get iterface info \n");
        return ret;
    }
    running = record.ifr_flags & IFF_RUNNING;
    return OPRT_OK;
}

int net_utils_get_status(int& status) {
    status = 0;
    std::string name, address;
    bool running = false;
    if (const int ret = net_utils_get_devname(name)) return ret;
    if (net_utils_check_cable(name, running) == OPRT_NO_SOCKET) return OPRT_NO_SOCKET;
    if (!running) return OPRT_OK;
    status = ask_address(name, SIOCGIFADDR, address) == OPRT_OK;
    if (!status) PORT_PRINT("%s get ip, error=%d,%s\n", name.c_str(), errno, std::strerror(errno));
    return OPRT_OK;
}

int net_utils_get_ip(const std::string& name, TKL_WIRED_IP_S& ip) {
    TKL_WIRED_IP_S found;
    if (const int ret = ask_address(name, SIOCGIFADDR, found.ip)) {
        PORT_PRINT("ip ioctl %s, error=%d,%s\n", name.c_str(), errno, std::strerror(errno));
        return ret;
    }
    if (const int ret = ask_address(name, SIOCGIFNETMASK, found.mask)) {
        PORT_PRINT("mask ioctl %s, error=%d,%s\n", name.c_str(), errno, std::strerror(errno));
        return ret;
    }
    if (const int ret = default_gateway(found.gw)) return ret;
    ip = found;
    return OPRT_OK;
}

int net_utils_get_mac(const std::string& name, TKL_WIRED_MAC& mac) {
    ifreq record = {};
    if (const int ret = ask(name, SIOCGIFHWADDR, record)) {
        PORT_PRINT("%s get mac, error=%d,%s\n", name.c_str(), errno, std::strerror(errno));
        return ret;
    }
    std::copy_n(record.ifr_hwaddr.sa_data, mac.size(), mac.begin());
    return OPRT_OK;
}

int net_utils_set_mac(const std::string& name, const TKL_WIRED_MAC& mac) {
    ifreq record = {};
    record.ifr_hwaddr.sa_family = ARPHRD_ETHER;
    std::ranges::copy(mac, record.ifr_hwaddr.sa_data);
    const int ret = ask(name, SIOCSIFHWADDR, record);
    if (ret != OPRT_OK)
        PORT_PRINT("%s set mac, error=%d,%s\n", name.c_str(), errno, std::strerror(errno));
    return ret;
}

void port_print(const char* format, ...) {
    char text[512];
    va_list args;
    va_start(args, format);
    std::vsnprintf(text, sizeof text, format, args);
    va_end(args);
    if (caught)
        *caught += text;
    else
        tkl_log_output(text);
}

PortPrintCatcher::PortPrintCatcher(std::string& text) {
    caught = &text;
}

PortPrintCatcher::~PortPrintCatcher() {
    caught = nullptr;
}
