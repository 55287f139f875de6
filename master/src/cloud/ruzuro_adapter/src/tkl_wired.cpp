// The gateway's wired network: one socket with a cable, "eth0".
#include "runtime/tkl_wired.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/types.h"

namespace {

constexpr char INTERFACE[] = "eth0";
constexpr uint32_t POLL_MS = 1000;
constexpr int SOCKET_FAILED = -11;

// One question to the kernel about the interface: 0, -1 or SOCKET_FAILED.
int ask(unsigned long request, ifreq& answer) {
    const int fd = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (fd < 0) return SOCKET_FAILED;
    answer = {};
    std::copy(std::begin(INTERFACE), std::end(INTERFACE), answer.ifr_name);
    const int ret = ::ioctl(fd, request, &answer);
    ::close(fd);
    return ret == 0 ? 0 : -1;
}

// Logs nothing: no address only means that the cable is out, and the watcher
// asks once a second.
int read_status(int& status) {
    ifreq flags, addr;
    status = 0;
    const int ret = ask(SIOCGIFFLAGS, flags);
    if (ret == 0) status = (flags.ifr_flags & IFF_UP) && ask(SIOCGIFADDR, addr) == 0;
    return ret;
}

void watch(const TKL_WIRED_STATUS_CB& cb) {
    for (int last = -1;; tal_system_sleep(POLL_MS)) {
        int status = 0;
        (void)read_status(status);  // 0 when it fails
        if (status != last) cb(status);
        last = status;
    }
}

}  // namespace

int tkl_wired_get_ip(TKL_WIRED_IP_S& ip) {
    ifreq answer;
    if (const int ret = ask(SIOCGIFADDR, answer)) {
        PR_ERR("%s", ret == SOCKET_FAILED ? "socket create failed" : "ioctl failed");
        return -1;
    }
    sockaddr_in addr;
    std::memcpy(&addr, &answer.ifr_addr, sizeof addr);
    char text[INET_ADDRSTRLEN] = "";
    ::inet_ntop(AF_INET, &addr.sin_addr, text, sizeof text);
    ip = {.ip = text, .mask = {}, .gw = {}};
    return 0;
}

int tkl_wired_get_status(int& status) {
    const int ret = read_status(status);
    if (ret == 0) return 0;
    PR_ERR("%s", ret == SOCKET_FAILED ? "socket failed" : "ioctl failed");
    return -1;
}

int tkl_wired_get_mac(TKL_WIRED_MAC& mac) {
    ifreq answer;
    if (const int ret = ask(SIOCGIFHWADDR, answer)) {
        PR_ERR("%s", ret == SOCKET_FAILED ? "socket failed" : "ioctl failed");
        return ret;
    }
    std::copy_n(answer.ifr_hwaddr.sa_data, mac.size(), mac.begin());
    return 0;
}

int tkl_wired_watch_status(TKL_WIRED_STATUS_CB cb) {
    if (!cb) return OPRT_INVALID_PARM;
    static std::atomic_flag watched;
    if (watched.test_and_set()) return 0;
    const int ret = tal_thread_start({.stack_size = 4096, .priority = 3, .name = "wired_status"},
                                     [cb = std::move(cb)] { watch(cb); });
    if (ret != 0) watched.clear();  // the next call may have more luck
    return ret;
}

// The gateway's board sets both itself.
int tkl_wired_set_mac(const TKL_WIRED_MAC& /*mac*/) {
    return -1;
}
int tkl_wired_set_iface_name(const std::string& /*name*/) {
    return -1;
}
