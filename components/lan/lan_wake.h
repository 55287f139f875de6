// Ends another thread's `poll`: that thread waits on this descriptor beside its
// sockets. A wake-up that comes before the wait is not lost.
#pragma once

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

class LanWake final {
public:
    LanWake() = default;
    ~LanWake() { ::close(fd_); }
    LanWake(const LanWake&) = delete;
    LanWake& operator=(const LanWake&) = delete;

    bool ok() const { return fd_ >= 0; }  // false: the process had no descriptor left
    pollfd to_poll() const { return {fd_, POLLIN, 0}; }

    void wake() const { (void)eventfd_write(fd_, 1); }
    // After the wait, and before looking at what others have asked for.
    void clear() const {
        eventfd_t count = 0;
        (void)eventfd_read(fd_, &count);
    }

private:
    const int fd_ = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
};
