/*
 * Offers one end of a pseudo-terminal under a link at the port's path and talks through the other.
 * After open() has succeeded, read() and write() move bytes at our end, while wait() sleeps on
 * that end and on an event counter that wake() raises. radio_add_noise() is separate and damages a
 * buffer of bytes in place.
 */
#include "tools/radio/line.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <utility>

#include "runtime/types.h"

namespace {

bool make_raw(int fd) {
    termios mode{};
    if (tcgetattr(fd, &mode) != 0) return false;
    cfmakeraw(&mode);
    return tcsetattr(fd, TCSANOW, &mode) == 0;
}

bool make_link(const char* terminal, const std::string& port) {
    std::error_code absent;
    // Anything else at this path stays, and makes symlink() and with it open() fail.
    if (std::filesystem::is_symlink(port, absent)) unlink(port.c_str());
    return symlink(terminal, port.c_str()) == 0;
}

}  // namespace

int RadioLine::open(const std::string& port) {
    constexpr int FLAGS = O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC;
    std::array<char, 64> name{};
    wake_ = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    ours_ = posix_openpt(FLAGS);
    if (ours_ >= 0 && unlockpt(ours_) == 0 && ptsname_r(ours_, name.data(), name.size()) == 0)
        theirs_ = ::open(name.data(), FLAGS);
    if (wake_ < 0 || theirs_ < 0 || !make_raw(theirs_) || !make_link(name.data(), port)) {
        close();
        return OPRT_COM_ERROR;
    }
    // Set only on success: close() removes whatever port_ names, and after a failure that may be
    // somebody else's.
    port_ = port;
    return 0;
}

void RadioLine::close() {
    if (!port_.empty()) unlink(port_.c_str());
    port_.clear();
    for (int* fd : {&ours_, &theirs_, &wake_})
        if (*fd >= 0) ::close(std::exchange(*fd, -1));
}

void RadioLine::wait(int64_t real_ms) const {
    pollfd fds[] = {{ours_, POLLIN, 0}, {wake_, POLLIN, 0}};
    eventfd_t count = 0;
    // Reading sets the counter back to 0; otherwise the next poll() would return at once.
    if (poll(fds, std::size(fds), int(real_ms)) > 0 && fds[1].revents) eventfd_read(wake_, &count);
}

void RadioLine::wake() const {
    eventfd_write(wake_, 1);
}

RADIO_BYTES RadioLine::read() const {
    std::array<uint8_t, 4096> chunk;
    const ssize_t size = ::read(ours_, chunk.data(), chunk.size());
    return {chunk.begin(), chunk.begin() + std::max<ssize_t>(size, 0)};
}

void RadioLine::write(std::span<const uint8_t> bytes) const {
    while (!bytes.empty()) {
        const ssize_t size = ::write(ours_, bytes.data(), bytes.size());
        if (size <= 0) return;
        bytes = bytes.subspan(size_t(size));
    }
}

void radio_add_noise(RADIO_NOISE_S& noise, RADIO_BYTES& bytes) {
    // With 0 no random number is drawn, and nothing is divided by 0.
    const auto hit = [&](uint32_t one_in) { return one_in && noise.random() % one_in == 0; };
    std::erase_if(bytes, [&](uint8_t) { return hit(noise.lose); });
    // The mask is 1 to 255 and never 0, so a byte that is hit does change.
    for (uint8_t& byte : bytes)
        if (hit(noise.spoil)) byte ^= uint8_t(1 + noise.random() % 255);
}
