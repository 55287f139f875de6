#include "ravlo_cxx/network_utils.h"

#include <arpa/inet.h>
#include <linux/if.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <linux/wireless.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "ravlo_cxx/console.h"

namespace {

// `REQUEST` is one of Linux's records that begin with the interface's name.
template <typename REQUEST>
REQUEST request_for(const std::string& name) {
    REQUEST request{};
    name.copy(reinterpret_cast<char*>(&request), IFNAMSIZ - 1);
    return request;
}

int failed(const char* function, const char* call) {
    ravlo::console_line("\33[31;1m", __FILE__, __LINE__, function, "%s, %s", call, strerror(errno));
    return -1;
}

// One ioctl on a packet socket of its own, for the public function `function`.
int control(const char* function, unsigned long code, void* request) {
    const int fd = socket(AF_PACKET, SOCK_RAW | SOCK_CLOEXEC, htons(ETH_P_ALL));
    if (fd < 0) return failed(function, "socket");
    const int ret = ioctl(fd, code, request) < 0 ? failed(function, "ioctl") : 0;
    close(fd);
    return ret;
}

// Sets and clears flags; writes nothing when they are so already.
int change_flags(const char* function, const std::string& name, int16_t set, int16_t clear) {
    auto request = request_for<ifreq>(name);
    if (control(function, SIOCGIFFLAGS, &request) != 0) return -1;
    const auto flags = static_cast<int16_t>((request.ifr_flags | set) & ~clear);
    if (flags == request.ifr_flags) return 0;
    request.ifr_flags = flags;
    return control(function, SIOCSIFFLAGS, &request);
}

int set_promisc(const std::string& name, const char* option) {
    (void)!system("ifconfig p2p0 down");  // most machines have none
    for (const std::string& action :
         {std::string("down"), std::string(option), std::string("up")}) {
        const int status = system(("ifconfig " + name + " " + action).c_str());
        if (!WIFEXITED(status) || WEXITSTATUS(status) != 0) return -1;
    }
    return 0;
}

}  // namespace

int ifconfig_promisc_on(const std::string& name) {
    return set_promisc(name, "promisc");
}

int ifconfig_promisc_off(const std::string& name) {
    return set_promisc(name, "-promisc");
}

int socket_bind_pf_packet(int socket_fd, const std::string& name, uint16_t protocol) {
    auto request = request_for<ifreq>(name);
    if (ioctl(socket_fd, SIOCGIFINDEX, &request) < 0) return failed(__func__, "ioctl");
    sockaddr_ll address{};
    address.sll_family = AF_PACKET;
    address.sll_protocol = protocol;
    address.sll_ifindex = request.ifr_ifindex;
    if (bind(socket_fd, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) < 0)
        return failed(__func__, "bind");
    return 0;
}

int if_get_flags(const std::string& name) {
    auto request = request_for<ifreq>(name);
    return control(__func__, SIOCGIFFLAGS, &request) == 0 ? request.ifr_flags : -1;
}

int if_set_down(const std::string& name) {
    return change_flags(__func__, name, 0, IFF_UP);
}

int if_set_up_with_flags(const std::string& name, int16_t flags) {
    const int more = flags == -1 ? 0 : flags;
    return change_flags(__func__, name, static_cast<int16_t>(IFF_UP | more), 0);
}

int if_set_mode(const std::string& name, uint32_t wireless_mode) {
    KIT_FAIL("dev: %s", name.c_str());
    auto request = request_for<iwreq>(name);
    request.u.mode = wireless_mode;
    return control(__func__, SIOCSIWMODE, &request);
}

int if_get_mac(const std::string& name, std::array<uint8_t, 6>& mac) {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (fd < 0) return -1;
    auto request = request_for<ifreq>(name);
    const int ret = ioctl(fd, SIOCGIFHWADDR, &request);
    close(fd);
    if (ret < 0) return -1;
    memcpy(mac.data(), request.ifr_hwaddr.sa_data, mac.size());
    return 0;
}
