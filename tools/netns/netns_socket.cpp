#include "tools/netns/netns_socket.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

int netns_socket(const std::string& netns, bool udp) {
    const int type = (udp ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC;
    if (netns.empty()) return ::socket(AF_INET, type, 0);
    // A socket stays where it was made, so one thread may go there and end.
    int fd = -1;
    std::thread([&] {
        const int place = ::open(netns.c_str(), O_RDONLY | O_CLOEXEC);
        if (place < 0) return;
        if (::setns(place, CLONE_NEWNET) == 0) fd = ::socket(AF_INET, type, 0);
        ::close(place);
    }).join();
    return fd;
}
