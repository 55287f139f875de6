/*
 * Opens Linux serial devices in raw mode and moves bytes through them without blocking. The open
 * ports live in one map from port id to a shared file, guarded by one mutex; a call takes its own
 * reference under the lock and does its I/O after letting go, so slow work on one port doesn't
 * hold up the others. Opening takes down what the id had before, configures the new file and only
 * then puts it into the map. Until then writing, reading and waiting answer -1.
 */
#include "runtime/tkl_uart.h"

#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

// Types 2 and 3 pass this limit but have no entry in DEVICES, so device_of refuses them in its
// third branch.
constexpr uint32_t TYPE_MAX = 3, NUMBER_MAX = 31;
// Caps one transfer, so that the count fits an int beside the negative codes. A longer span is
// moved in part, and the caller goes on from the count it gets.
constexpr size_t TRANSFER_MAX = 65535;

constexpr const char* DEVICES[] = {"/dev/ttyS", "/dev/ttyUSB"};  // by port type

struct RATE_S {
    uint32_t baudrate;
    speed_t speed;
};
constexpr RATE_S RATES[] = {
    {1800, B1800},   {2400, B2400},     {4800, B4800},     {9600, B9600},     {38400, B38400},
    {57600, B57600}, {115200, B115200}, {230400, B230400}, {460800, B460800}, {921600, B921600},
};

// Closed by the last user, so that a reader of a port that is being closed
// never reads from a file that got the same number.
struct PORT_S {
    int fd;
    explicit PORT_S(int open_fd) : fd(open_fd) {}
    ~PORT_S() { ::close(fd); }
    PORT_S(const PORT_S&) = delete;
    PORT_S& operator=(const PORT_S&) = delete;
};
using PORT_PTR = std::shared_ptr<PORT_S>;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::map<uint32_t, PORT_PTR> ports;
};
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

PORT_PTR port_of(uint32_t port_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.ports.find(port_id);
    return it == st.ports.end() ? nullptr : it->second;
}

// Takes the entry out of the map but hands its reference to the caller, so the file stays open at
// least until the caller is done with it.
PORT_PTR take_port(uint32_t port_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto node = st.ports.extract(port_id);
    return node ? node.mapped() : nullptr;
}

// Empty for a port id that has none.
std::string device_of(uint32_t port_id) {
    // For example 0x10002 is type 1, number 2, which gives /dev/ttyUSB2.
    const uint32_t type = port_id >> 16, number = port_id & 0xFFFF;
    if (type > TYPE_MAX) {
        PR_ERR("invalid uart type %u", type);
    } else if (number > NUMBER_MAX) {
        PR_ERR("invalid uart number %u", number);
    } else if (type >= std::size(DEVICES)) {
        PR_ERR("Invalid uart type %u", type);
    } else {
        return DEVICES[type] + std::to_string(number);
    }
    return {};
}

void set_bits(tcflag_t& flags, tcflag_t bits, bool on) {
    flags = on ? flags | bits : flags & ~bits;
}

speed_t speed_of(uint32_t baudrate) {
    // Only an exact match counts: 115201 gives 9600, not the nearest rate.
    const auto* rate = std::ranges::find(RATES, baudrate, &RATE_S::baudrate);
    return rate == std::end(RATES) ? speed_t{B9600} : rate->speed;
}

tcflag_t char_size(uint32_t databits) {
    constexpr tcflag_t SIZES[] = {CS5, CS6, CS7};
    // 5, 6 and 7 index the table from 0; 8 and any other number give eight bits.
    return databits >= 5 && databits <= 7 ? SIZES[databits - 5] : tcflag_t{CS8};
}

int configure(int fd, const TKL_UART_CFG_S& cfg) {
    termios tio{};
    // Starts from the port's present settings, so flags that aren't named below keep their values.
    if (::tcgetattr(fd, &tio) != 0) return -1;
    tio.c_iflag &=
        ~tcflag_t(IGNBRK | BRKINT | PARMRK | ISTRIP | INLCR | IGNCR | ICRNL | IXON | IXOFF | IXANY);
    tio.c_oflag &= ~tcflag_t(OPOST);
    tio.c_lflag &= ~tcflag_t(ISIG | ICANON | ECHO | ECHONL | IEXTEN);
    tio.c_cflag &= ~tcflag_t(CSIZE);
    // CLOCAL ignores the modem lines, so a peer that drives none of them still works; CREAD turns
    // the receiver on.
    tio.c_cflag |= char_size(cfg.databits) | CLOCAL | HUPCL | CREAD;
    // PARENB turns parity on and PARODD makes it odd, so even parity is PARENB alone.
    set_bits(tio.c_cflag, PARENB, cfg.parity == UART_PARITY_ODD || cfg.parity == UART_PARITY_EVEN);
    set_bits(tio.c_cflag, PARODD, cfg.parity == UART_PARITY_ODD);
    set_bits(tio.c_cflag, CSTOPB, cfg.stopbits == UART_STOP_BITS_2);
    set_bits(tio.c_cflag, CRTSCTS, cfg.flowctrl == UART_FLOW_RTSCTS);
    // Must come after the clearing of c_iflag above, which would wipe these bits again.
    set_bits(tio.c_iflag, IXON | IXOFF, cfg.flowctrl == UART_FLOW_XONXOFF);
    // With 0 here an empty line could answer a read with no bytes, and tkl_uart_read takes that
    // for a device that has gone.
    tio.c_cc[VMIN] = 1;
    ::cfsetispeed(&tio, speed_of(cfg.baudrate));
    ::cfsetospeed(&tio, speed_of(cfg.baudrate));
    return ::tcsetattr(fd, TCSANOW, &tio);
}

}  // namespace

int tkl_uart_init(uint32_t port_id, const TKL_UART_CFG_S& cfg) {
    const std::string device = device_of(port_id);
    if (device.empty()) return OPRT_INVALID_PARM;
    (void)tkl_uart_deinit(port_id);  // succeeds always

    // O_NOCTTY keeps the port from becoming the controlling terminal, O_NONBLOCK lets open return
    // without a carrier and makes reads and writes answer at once, and O_CLOEXEC keeps the file
    // out of programs started later.
    const int fd = ::open(device.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    if (fd < 0) {
        PR_ERR("Failed to open %s", device.c_str());
        return -6;
    }
    // From here on the file has an owner, so the early return below closes it.
    const auto port = std::make_shared<PORT_S>(fd);
    if (configure(fd, cfg) != 0) {
        PR_ERR("Failed to config uart: %s", device.c_str());
        return -1;
    }
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.ports[port_id] = port;
    return 0;
}

int tkl_uart_deinit(uint32_t port_id) {
    const PORT_PTR port = take_port(port_id);
    termios tio{};
    // A port that isn't open is no error, which lets tkl_uart_init call this unconditionally.
    if (!port || ::tcgetattr(port->fd, &tio) != 0) return 0;
    // Else closing would wait for a peer that no longer takes data.
    set_bits(tio.c_cflag, CRTSCTS, false);
    (void)::tcsetattr(port->fd, TCSANOW, &tio);
    return 0;
}

int tkl_uart_write(uint32_t port_id, std::span<const uint8_t> data) {
    const PORT_PTR port = port_of(port_id);
    if (!port) return -1;
    const ssize_t sent = ::write(port->fd, data.data(), std::min(data.size(), TRANSFER_MAX));
    if (sent >= 0) return int(sent);
    // A full output buffer or a signal is no failure: 0 tells the caller to try the same bytes
    // again.
    if (errno == EAGAIN || errno == EINTR) return 0;
    PR_ERR("uart send failed, port=0x%X", port_id);
    return -14;
}

int tkl_uart_read(uint32_t port_id, std::span<uint8_t> buffer) {
    const PORT_PTR port = port_of(port_id);
    if (!port) return -1;
    const ssize_t got = ::read(port->fd, buffer.data(), std::min(buffer.size(), TRANSFER_MAX));
    // An empty buffer can yield 0 bytes on a healthy line, so it must not reach the test for a
    // lost device below.
    if (got > 0 || buffer.empty()) return int(got);
    // A quiet line answers EAGAIN; no bytes means that the device has gone.
    return got < 0 && (errno == EAGAIN || errno == EINTR) ? 0 : -15;
}

int tkl_uart_wait_for_data(uint32_t port_id, int timeout_ms) {
    // This reference keeps the file open during the wait, even when another thread closes the port
    // meanwhile.
    const PORT_PTR port = port_of(port_id);
    if (!port) return -1;
    pollfd waiting{port->fd, POLLIN, 0};
    return plat_poll({&waiting, 1}, timeout_ms) > 0 && (waiting.revents & POLLIN) ? 0 : -20;
}
