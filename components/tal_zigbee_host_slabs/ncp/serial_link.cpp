/*
 * Carries bytes between the host's loop and the UART. A reader thread waits at the port, appends
 * what it reads to a queue under a mutex and raises an eventfd; the host's loop swaps the whole
 * queue into its own window and takes single bytes from there. Output needs no thread: bytes
 * gather in a buffer that the loop writes out in blocks. Opening and closing change the shared
 * port, on which the reader runs or rests, and a close gives the reader time to leave the device
 * before it is shut.
 */
#include "tal_zigbee_host_slabs/ncp/serial_link.h"

#include <sys/eventfd.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <condition_variable>
#include <mutex>
#include <vector>

#include "platform/zigbee/ash_frame.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/tkl_uart.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/serial_options.h"

namespace {

// A full queue must fit the uint16_t count of ncpSerialReadAvailable. BLOCK_MAX is also the size
// of the reader's buffer, hence the upper bound in block_size.
constexpr size_t QUEUE_MAX = 10240, BLOCK_MAX = 512;
constexpr int BURST_MAX = 10;  // reads without a pause; with more the line is congested
constexpr int PAUSE_MS = 10, IDLE_MS = 100;
constexpr int PORT_CLOSED = 0, PORT_OPENED = 1;

struct PORT_NAME_S {
    std::string_view prefix;
    uint16_t type;
};
constexpr PORT_NAME_S PORT_NAMES[] = {{"/dev/ttyS", 0}, {"/dev/ttyUSB", 1}, {"/dev/ttyWCH", 3}};

struct STATE_S {
    const int wake_fd = ::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);

    // The reader reads with it held, which never waits: so no byte is taken from a closed port.
    std::mutex mtx;  // guards this group; the host's loop may read `port` without
    std::condition_variable changed;
    int32_t port = NCP_NO_PORT;
    size_t read_size = BLOCK_MAX;
    std::vector<uint8_t> queue;
    // Set by a read that fails; the reader then rests until the port is left.
    bool failed = false;
    // Mirrors the eventfd, so that it is touched only on a change.
    bool signalled = false;
    // True while the reader waits at the device with the lock released.
    bool reader_at_port = false;

    // The host's loop alone.
    TAL_THREAD_HANDLE reader;
    std::function<void(int, int32_t)> port_callback;
    std::vector<uint8_t> window;  // the queue, taken over as a whole
    size_t window_at = 0;
    std::vector<uint8_t> output;
    size_t output_block = BLOCK_MAX;
    bool half_flushed = false;
    bool told_no_port = false;
};

// Never freed, since the reader thread has no end and goes on using it.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Call it with the mutex held. One read sets the eventfd's count back to 0, so one write and one
// read cancel out.
void set_signal(STATE_S& st, bool on) {
    if (st.signalled == on) return;
    st.signalled = on;
    eventfd_t count = 1;
    (void)(on ? ::eventfd_write(st.wake_fd, count) : ::eventfd_read(st.wake_fd, &count));
}

// The count, or a negative code.
int read_into_queue(STATE_S& st) {
    std::array<uint8_t, BLOCK_MAX> chunk;
    // With 10000 bytes queued and blocks of 512, 240 are read. There is room for at least one,
    // since the wait asked for it and only the reader adds bytes.
    const size_t room = std::min(st.read_size, QUEUE_MAX - st.queue.size());
    const int got = tkl_uart_read(uint32_t(st.port), std::span(chunk).first(room));
    if (got > 0) st.queue.insert(st.queue.end(), chunk.begin(), chunk.begin() + got);
    st.failed = got < 0;
    // A failure wakes the host's loop too, which can then ask ncpSerialFailed.
    if (got != 0) set_signal(st, true);
    return got;
}

// One wait and one read; the count, or a negative code. While the queue is
// full, the port's own buffer and flow control hold what comes.
int wait_and_read(STATE_S& st, int wait_ms) {
    std::unique_lock lock(st.mtx);
    st.changed.wait(
        lock, [&] { return st.port != NCP_NO_PORT && !st.failed && st.queue.size() < QUEUE_MAX; });
    const int32_t port = st.port;
    st.reader_at_port = true;
    // Unlocked for a wait of up to 100 ms, so that the host's loop can take the queue or close the
    // port meanwhile.
    lock.unlock();
    (void)tkl_uart_wait_for_data(uint32_t(port), wait_ms);  // the read tells
    lock.lock();
    st.reader_at_port = false;
    // If the port has changed during the wait, nothing is read, and a leave_port that may be
    // waiting is woken.
    if (st.port == port) return read_into_queue(st);
    st.changed.notify_all();
    return 0;
}

void __rori_uart_recv_process() {
    PR_DEBUG("spc_tag:select uart start!!!!");
    for (int burst = 0;;) {
        const int got = wait_and_read(state(), burst > 0 ? PAUSE_MS : IDLE_MS);
        if (got < 0) PR_ERR("__rori_uart_recv_process tkl_uart_wait_for_data, read: %d", got);
        // Counts the reads in a row that brought data, up to 11: the 11th reports the line as
        // busy, and the first empty or failed read goes back to 0.
        burst = got > 0 ? std::min(burst, BURST_MAX) + 1 : 0;
        z3_slabs_NcpBusySet(burst > BURST_MAX);
    }
}

// One thread serves all openings, resting while there is no port. A failed creation clears the
// handle, so the next opening tries again.
void ncpUartReaderStart(STATE_S& st) {
    if (st.reader) return;
    PR_DEBUG("create host_ncp_uart start");
    const int ret = tal_thread_create_and_start(st.reader, {}, {}, __rori_uart_recv_process,
                                                {2048, 5, "host_ncp_uart"});
    if (ret != 0) {
        PR_ERR("Create Thread host_ncp_uart error: %d", ret);
        st.reader.reset();
        return;
    }
    PR_DEBUG("create host_ncp_uart end\n");
}

// Call it when the window is used up, since its content is dropped. The reader waits for room only
// at a full queue, so it is woken only then. A fill lowers the signal only when it finds nothing,
// so the descriptor can wake the loop once more without new bytes; after a failure it stays raised
// until the port is left.
void ncpUartWindowFill(STATE_S& st) {
    st.window.clear();
    st.window_at = 0;
    const std::lock_guard lock(st.mtx);
    st.window.swap(st.queue);
    if (st.window.size() == QUEUE_MAX) st.changed.notify_all();
    if (st.window.empty() && !st.failed) set_signal(st, false);
}

void leave_port(STATE_S& st) {
    std::unique_lock lock(st.mtx);
    // Cleared before the wait, so that a reader coming back from the device sees the change and
    // does not read.
    st.port = NCP_NO_PORT;
    st.queue.clear();
    st.failed = false;
    set_signal(st, false);
    // Its wait keeps the device open. That ends by the product's clock, which a test may stop.
    st.changed.wait_for(lock, std::chrono::milliseconds(2 * IDLE_MS),
                        [&] { return !st.reader_at_port; });
}

// 0 becomes 1, as a block of 0 would never read a byte; 1000 becomes 512.
size_t block_size(uint16_t configured) {
    return std::clamp<size_t>(configured, 1, BLOCK_MAX);
}

}  // namespace

int32_t ncpSerialPortId(std::string_view name) {
    const std::string text(name);
    PR_DEBUG("get tkl port for dev:%s ", text.c_str());
    const auto* known = std::ranges::find_if(
        PORT_NAMES, [&](const PORT_NAME_S& port) { return name.starts_with(port.prefix); });
    if (known == std::end(PORT_NAMES)) {
        PR_ERR("Not find ttyS or ttyUSB");
        return NCP_NO_PORT;
    }
    // A name without digits becomes empty and fails below. /dev/ttyUSB12 leaves 12, while
    // /dev/ttyS70000 is refused, as 70000 does not fit 16 bits.
    name.remove_prefix(std::min(name.find_first_of("0123456789"), name.size()));
    uint16_t number = 0;
    const std::errc error = std::from_chars(name.begin(), name.end(), number).ec;
    if (error == std::errc()) return int32_t(tkl_uart_port(known->type, number));
    if (name.empty()) {
        PR_ERR("get tty [%s] index not matching", text.c_str());
    } else {
        PR_ERR("get tty [%s] index error: %s", text.c_str(),
               std::make_error_code(error).message().c_str());
    }
    return NCP_NO_PORT;
}

int ezspSetupSerialPort(int32_t& port, std::string& error, bool bootloader) {
    const NCP_SERIAL_CONFIG_S& config = ncpHostSerialConfig();
    port = NCP_NO_PORT;
    const int32_t id = ncpSerialPortId(config.port);
    if (id == NCP_NO_PORT) {
        error = "Serial port [" + config.port + "] get tkl port error\r\n";
        PR_ERR("Serial port [%s] tkl port error", config.port.c_str());
        return EZSP_HOST_FATAL_ERROR;
    }

    TKL_UART_CFG_S cfg{.baudrate = config.baud_rate};
    // For the bootloader only the baud rate comes from the options; stop bits and flow control
    // keep their defaults.
    if (!bootloader) {
        if (config.stop_bits == 2) cfg.stopbits = UART_STOP_BITS_2;
        cfg.flowctrl = config.rts_cts ? UART_FLOW_RTSCTS : UART_FLOW_XONXOFF;
    }
    PR_DEBUG("flowControl:%d, rtsCts:%d", !bootloader, config.rts_cts);
    PR_DEBUG("ezspSetupSerialPort tkl_uart_port type=%d, port=%d", id >> 16, id & 0xFFFF);
    PR_DEBUG(
        "tkl_uart_cfg parameters: baudrate=%d, parity=%d, databits=%d, stopbits=%d, flowctrl=%d",
        cfg.baudrate, cfg.parity, cfg.databits, cfg.stopbits, cfg.flowctrl);
    if (const int ret = tkl_uart_init(uint32_t(id), cfg)) {
        error = uni_format("Serial port tkl_uart_init port [0x%08x] error:%d\r\n", id, ret);
        PR_ERR("tkl_uart_init port [0x%08x] error:%d", id, ret);
        return EZSP_HOST_FATAL_ERROR;
    }
    PR_DEBUG("tkl_uart_port init success, port:0x%08x", id);
    port = id;
    return EZSP_SUCCESS;
}

// The result is never below the given timeout. What goes to plat_peer_ms is a quarter of it, but
// at least 200 ms: 400 gives 200, 2000 gives 500.
int64_t ncpLineTimeout(int64_t timeout_ms) {
    constexpr int64_t REAL_MIN_MS = 200;
    return std::max(timeout_ms, plat_peer_ms(std::max(timeout_ms / 4, REAL_MIN_MS)));
}

int ezspInternalSerialInit(bool tolerant) {
    STATE_S& st = state();
    ncpSerialClose();
    int32_t port = NCP_NO_PORT;
    std::string error;  // logged already
    const int status = ezspSetupSerialPort(port, error, false);
    // A tolerant opening goes on with NCP_NO_PORT: the reader finds nothing to do, and success is
    // returned.
    if (status != EZSP_SUCCESS && !tolerant) return status;

    st.output_block = block_size(ncpHostSerialConfig().out_block_len);
    {
        const std::lock_guard lock(st.mtx);
        st.port = port;
        st.read_size = block_size(ncpHostSerialConfig().in_block_len);
    }
    st.changed.notify_all();
    if (status == EZSP_SUCCESS) zb_call(st.port_callback, PORT_OPENED, port);
    ncpUartReaderStart(st);
    return EZSP_SUCCESS;
}

int ncpSerialInit() {
    const int status = ezspInternalSerialInit(false);
    if (status != EZSP_SUCCESS) PR_ERR("ezspInternalSerialInit failed");
    return status;
}

// On a closed port it just empties the loop's buffers, unsent output included. Otherwise
// leave_port must come before tkl_uart_deinit, so that the reader does not read from a device that
// is shut; the port is copied first because leave_port clears it.
void ncpSerialClose() {
    STATE_S& st = state();
    const int32_t port = st.port;
    PR_DEBUG("zspSerialClose serialFd 0x%08x", port);
    st.window.clear();
    st.window_at = 0;
    st.output.clear();
    st.half_flushed = false;
    if (port == NCP_NO_PORT) return;

    leave_port(st);
    if (const int ret = tkl_uart_deinit(uint32_t(port)))
        PR_ERR("Failed to tkl_uart_deinit port 0x%08x, error code:%d", port, ret);
    z3_slabs_NcpBusySet(false);
    zb_call(st.port_callback, PORT_CLOSED, port);
}

// Ends with the port closed: it is opened with the present options and given up again.
void ncpSerialReopen() {
    (void)ezspInternalSerialInit(true);  // never fails
    ncpSerialClose();
}

int32_t ncpSerialGetPort() {
    return state().port;
}

bool ncpSerialFailed() {
    const std::lock_guard lock(state().mtx);
    return state().failed;
}

bool ncpSerialPortRegisterCallback(std::function<void(int event, int32_t port)> callback) {
    if (state().port_callback) return false;
    state().port_callback = std::move(callback);
    return true;
}

int ncpSerialWakeFd() {
    return state().wake_fd;
}

// Counts the window alone; bytes still in the queue show up once the window is used up.
int ncpSerialReadAvailable(uint16_t& count) {
    STATE_S& st = state();
    if (st.window_at == st.window.size()) ncpUartWindowFill(st);
    count = uint16_t(st.window.size() - st.window_at);
    return count > 0 ? EZSP_SUCCESS : EZSP_NO_RX_DATA;
}

int ncpSerialReadByte(uint8_t& byte) {
    uint16_t count = 0;
    const int status = ncpSerialReadAvailable(count);
    if (status == EZSP_SUCCESS) byte = state().window[state().window_at++];
    return status;
}

void ncpSerialReadFlush() {
    // Each round skips a window and the next call takes over the queue, until both are empty.
    for (uint16_t count = 0; ncpSerialReadAvailable(count) == EZSP_SUCCESS;)
        state().window_at += count;
}

// Drops bytes up to and including the next ASH_FLAG or 0xFF, or to the end of the window, and
// returns how many: two stray bytes and the flag give 3. It takes nothing from the queue.
size_t ncpAshFlagCheck() {
    STATE_S& st = state();
    const size_t from = st.window_at;
    bool at_boundary = false;
    while (!at_boundary && st.window_at < st.window.size()) {
        const uint8_t byte = st.window[st.window_at++];
        at_boundary = byte == ASH_FLAG || byte == 0xFF;
    }
    // Never the bytes themselves: they may hold a key.
    if (at_boundary) PR_DEBUG("\nASH_FLAG RORI check.\n");
    PR_WARN("ASH_FLAG RORI check, abnormal_data_num:%u.\n", unsigned(st.window_at - from));
    return st.window_at - from;
}

void ncpSerialWriteByte(uint8_t byte) {
    STATE_S& st = state();
    st.output.push_back(byte);
    if (st.output.size() >= st.output_block) (void)ezspSerialWriteFlush();  // or by the next
}

int ncpSerialWriteAvailable() {
    const STATE_S& st = state();
    if (st.output.size() < st.output_block && !st.half_flushed) return EZSP_SUCCESS;
    (void)ezspSerialWriteFlush();  // the caller asks again
    return EZSP_NO_TX_SPACE;
}

// Without a port the bytes are discarded, and the error is logged once until a flush finds a port
// again. A short write keeps the rest in order: 60 of 100 written leaves 40 and returns
// EZSP_NO_TX_SPACE. After a write error all bytes stay for the next flush.
int ezspSerialWriteFlush() {
    STATE_S& st = state();
    if (st.port == NCP_NO_PORT) {
        if (!st.told_no_port) PR_ERR("ezspSerialWriteFlush serialFd is null");
        st.told_no_port = true;
        st.output.clear();
        return EZSP_NOT_CONNECTED;
    }
    if (st.output.empty()) return EZSP_SUCCESS;
    st.told_no_port = false;
    const int written = tkl_uart_write(uint32_t(st.port), st.output);
    if (written < 0) {
        PR_ERR("ezspSerialWriteFlush tkl_uart_write port 0x%08x ,error:%d", st.port, written);
    } else {
        st.output.erase(st.output.begin(), st.output.begin() + written);
    }
    st.half_flushed = !st.output.empty();
    return written < 0 ? EZSP_HOST_FATAL_ERROR : st.half_flushed ? EZSP_NO_TX_SPACE : EZSP_SUCCESS;
}

void ncpDebugFlush() {
    (void)std::fflush(stdout);
}
