/*
 * Carries simulated radio traffic over Unix sockets and passes the routers in range through a text
 * file. air_put_routers() writes that file and air_routers() reads it back, so the two must agree
 * on the order of the fields. air_bind() makes a receiving end at a path, and AirSender sends to
 * such a path.
 */
#include "tools/phone/phone_air.h"

#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iomanip>

#include "runtime/bytes.h"
#include "runtime/tal_net.h"
#include "runtime/uni_codec.h"

namespace fs = std::filesystem;

namespace {

constexpr char ROUTERS[] = "/run/air/routers";  // the scan's time, then a line for each
constexpr int SEND_WAIT_MS = 100;

}  // namespace

bool air_put_routers(const AIR_ROUTERS_S& air) {
    // Written beside the real file and renamed at the end, so a reader finds the old list or the
    // new one, not half of one.
    const fs::path next = fs::path(ROUTERS).replace_extension("new");
    std::error_code error;
    fs::create_directories(AIR_DIR, error);
    std::ofstream out(next);
    out << air.scan_ms << '\n';
    for (const AIR_ROUTER_S& router : air.routers)
        out << std::quoted(router.ssid) << ' ' << std::quoted(router.passwd) << ' '
            << int{router.channel} << ' ' << uni_hex_to_ascs(router.bssid) << ' '
            << int{router.rssi} << '\n';
    out.close();
    fs::rename(next, ROUTERS, error);
    return out && !error;
}

AIR_ROUTERS_S air_routers() {
    std::ifstream in(ROUTERS);
    AIR_ROUTERS_S air;
    in >> air.scan_ms;
    std::string ssid, passwd, bssid;
    // Numbers are read as int, since a uint8_t would be taken as a single character.
    for (int channel = 0, rssi = 0;
         in >> std::quoted(ssid) >> std::quoted(passwd) >> channel >> bssid >> rssi;)
        air.routers.push_back({ssid, passwd, uint8_t(channel),
                               ByteReader(uni_ascs_to_hex(bssid)).array<6>(), int8_t(rssi)});
    return air;
}

sockaddr_un air_address(const char* path) {
    sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
    std::string_view(path).copy(address.sun_path, sizeof address.sun_path - 1);
    return address;
}

// The old path must go first, or bind() would fail on it. The caller owns the socket.
int air_bind(const char* path, int type) {
    const sockaddr_un address = air_address(path);
    ::unlink(path);
    const int fd = ::socket(AF_UNIX, type | SOCK_CLOEXEC, 0);
    if (::bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return fd;
    ::close(fd);
    return -1;
}

// The socket stays unconnected, so the receiver may appear or restart later.
AirSender::AirSender(const char* path)
    : to_(air_address(path)), fd_(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    (void)tal_net_set_timeout(fd_, SEND_WAIT_MS, true);
}

AirSender::~AirSender() {
    ::close(fd_);
}

// Channel 6 at -50 goes out as the bytes 06 CE and then the frame.
void AirSender::send(uint8_t channel, std::span<const uint8_t> frame, int8_t rssi) const {
    const auto bytes = ByteWriter().u8(channel).u8(uint8_t(rssi)).bytes(frame).take();
    (void)::sendto(fd_, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&to_),
                   sizeof to_);
}
