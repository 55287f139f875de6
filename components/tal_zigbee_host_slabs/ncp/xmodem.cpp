/*
 * Drives a bootloader over the serial port: it finds the menu prompt, chooses the upload, sends an
 * image in numbered blocks with a CRC, and later has the program run. ncpBootloaderCommsStart
 * opens the port, which stays open until ncpBootloaderReboot closes it. In between,
 * xmodemStateInit comes before the first xmodemSendData of an image, whose last call carries
 * `last`. The port, the block number and the partly filled block are kept in one static record,
 * and all reads and writes work against a deadline.
 */
#include "tal_zigbee_host_slabs/ncp/xmodem.h"

#include <algorithm>
#include <array>
#include <string>

#include "platform/zigbee/ash_frame.h"
#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/tkl_uart.h"
#include "tal_zigbee_host_slabs/ncp/serial_link.h"

namespace {

constexpr uint8_t SOH = 0x01, EOT = 0x04, ACK = 0x06, NAK = 0x15, START = 'C', PADDING = 0xFF;
constexpr uint8_t SHOW_MENU = '\n', UPLOAD = '1', RUN = '2';
constexpr std::string_view PROMPT = "BL >";
constexpr int MENU_BYTES_MAX = 200, START_BYTES_MAX = 512, TRIES = 5;
constexpr int STALE_READS_MAX = 64;
constexpr int64_t BYTE_MS = 5000;
constexpr uint32_t DELAY_S = 4, WRITE_AGAIN_MS = 10;
constexpr int TIMED_OUT = -20;  // of tkl_uart_wait_for_data

struct STATE_S {
    int32_t port = NCP_NO_PORT;
    bool started = false;
    uint8_t block_number = 1;
    size_t filled = 0;
    std::array<uint8_t, XMODEM_BLOCK> block{};
};
constinit STATE_S st;

int64_t byte_deadline() {
    return plat_now_ms() + ncpLineTimeout(BYTE_MS);
}

// `who` and `what` go into the log line of a failure.
bool read_byte(uint8_t& byte, int64_t until_ms, const char* who, const char* what = "timeout") {
    for (;;) {
        const int64_t left_ms = until_ms - plat_now_ms();
        const int got = tkl_uart_read(uint32_t(st.port), {&byte, 1});
        if (got > 0) return true;
        if (got < 0) {
            PR_ERR("%s failed to read , serial port: 0x%08x , op ret: %d", who, st.port, got);
            return false;
        }
        if (left_ms <= 0) break;
        (void)tkl_uart_wait_for_data(uint32_t(st.port), int(left_ms));  // the read tells
    }
    PR_ERR("tkl_uart_wait_for_data %s %s serial port: 0x%08x, error:%d", who, what, st.port,
           TIMED_OUT);
    return false;
}

// Old menus, and calls for a transfer that was cut off, would use up the bytes that we allow.
void drop_stale_bytes() {
    std::array<uint8_t, 512> stale;
    // The bound of 64 reads, at most 32 KiB, ends this even when the peer never stops sending. A
    // read error ends it too.
    for (int i = 0; i < STALE_READS_MAX && tkl_uart_read(uint32_t(st.port), stale) > 0;) ++i;
}

bool close_port() {
    const int ret = st.port == NCP_NO_PORT ? 0 : tkl_uart_deinit(uint32_t(st.port));
    if (ret != 0) PR_ERR("Failed to tkl_uart_deinit port 0x%08x, error code:%d", st.port, ret);
    // The port is given up even when closing it fails, so a second call does nothing and returns
    // true.
    st.port = NCP_NO_PORT;
    return ret == 0;
}

bool choose_upload() {
    if (!checkForBootloaderMenu()) {
        PR_ERR("Error: checkForBootloaderMenu");
        return false;
    }
    if (!bootloadSendByte(UPLOAD)) {
        PR_ERR("Failed to set bootloader in download mode.\n");
        return false;
    }
    return checkForXmodemStart();
}

bool choose_run() {
    if (!checkForBootloaderMenu()) {
        PR_ERR("Failed to get bootloader menu prompt.\n");
        return false;
    }
    if (!bootloadSendByte(RUN)) return false;
    // The port stays open until the program has had its time to start.
    ncpBootloaderDelay();
    return true;
}

// A bootloader that has missed the first block goes on calling for it: that is a NAK.
uint8_t answer_to_block() {
    // One deadline for the whole wait: a new one for each byte would let a peer that keeps calling
    // hold us here for ever.
    const int64_t until_ms = byte_deadline();
    uint8_t answer = 0;
    bool called = false;
    while (read_byte(answer, until_ms, "emAfBootloadWaitChar")) {
        if (answer != START) return answer;
        called = true;
        if (plat_now_ms() >= until_ms) break;
    }
    // 0 means that no answer came at all, and xmodemSendBlock then gives up; after a call it sends
    // the block again.
    return called ? NAK : 0;
}

bool send_filled_block() {
    // Block and number count as used before the result is known, so after a failure the upload
    // can't be resumed, only begun anew with xmodemStateInit. The number wraps from 255 to 0, as
    // XMODEM has it.
    st.filled = 0;
    return xmodemSendBlock(st.block_number++, st.block);
}

}  // namespace

bool ncpBootloaderCommsStart() {
    ncpBootloaderDelay();
    PR_DEBUG("Setting up serial port");
    std::string error;
    if (ezspSetupSerialPort(st.port, error, true) != EZSP_SUCCESS) {
        PR_ERR("Error: Could not setup serial port: %s", error.c_str());
        PR_ERR("Init boot seria port failed");
        return false;
    }
    if (choose_upload()) return true;
    close_port();
    return false;
}

bool ncpBootloaderReboot() {
    ncpBootloaderDelay();
    PR_NOTICE("Rebooting NCP\n");
    const bool running = choose_run();
    // Closing comes first in the expression, so that it also happens when the program was not
    // started.
    return close_port() && running;
}

void ncpBootloaderDelay() {
    PR_DEBUG(" ota bootloader delaying %d seconds", DELAY_S);
    tal_system_sleep(DELAY_S * 1000);
}

bool checkForBootloaderMenu() {
    drop_stale_bytes();
    if (!bootloadSendByteTwice(SHOW_MENU)) return false;
    std::string seen;
    while (seen.size() <= MENU_BYTES_MAX) {
        uint8_t byte = 0;
        if (!read_byte(byte, byte_deadline(), "checkForBootloaderMenu", "error")) return false;
        seen += char(byte);
        // Looked for after each byte, so it doesn't matter how the reads split the prompt, and
        // nothing behind it is consumed.
        if (seen.ends_with(PROMPT)) return true;
    }
    PR_ERR("Got %d bytes without seeing the bootloader menu prompt.\n", MENU_BYTES_MAX);
    return false;
}

bool checkForXmodemStart() {
    PR_DEBUG("checkForXmodemStart\n");
    for (int count = 0; count < START_BYTES_MAX; ++count) {
        uint8_t byte = 0;
        if (!read_byte(byte, byte_deadline(), "checkForXmodemStart")) return false;
        if (byte == START) return true;
    }
    PR_ERR("Failed to get Xmodem start message from bootloader.");
    return false;
}

// Only the port survives; numbering begins at 1 again, and the next xmodemSendData waits for a
// call before it sends.
void xmodemStateInit() {
    st = {.port = st.port};
}

// Pieces may have any length, as the rest waits in st.block for the next call. Of 300 bytes,
// blocks 1 and 2 take 256; with `last`, the other 44 go out as block 3 with 84 bytes of padding.
bool xmodemSendData(ZB_BYTES bytes, bool last) {
    uint8_t answer = 0;
    // checkForXmodemStart has used up one call, so this waits for the next; the bootloader repeats
    // it until data comes.
    if (!st.started && !emAfBootloadWaitChar(answer, true, START)) return false;
    st.started = true;
    for (const uint8_t byte : bytes) {
        st.block[st.filled++] = byte;
        if (st.filled == XMODEM_BLOCK && !send_filled_block()) return false;
    }
    if (!last) return true;
    // An image that ends on a block boundary gets no block of mere padding.
    if (st.filled > 0) {
        std::ranges::fill(std::span(st.block).subspan(st.filled), PADDING);
        if (!send_filled_block()) return false;
    }
    return bootloadSendByte(EOT) && emAfBootloadWaitChar(answer, true, ACK);
}

bool xmodemSendBlock(uint8_t number, std::span<const uint8_t, XMODEM_BLOCK> data) {
    ByteWriter block;
    // 133 bytes in all: the number is followed by its complement, 0x01 by 0xFE, and the CRC covers
    // the 128 data bytes alone.
    block.u8(SOH).u8(number).u8(255 - number).bytes(data).be16(zb_crc16(data, 0));
    // Starting with NAK lets the first try through; after that only a NAK leads to another, up to
    // five in all.
    uint8_t answer = NAK;
    for (int tries = 0; tries < TRIES && answer == NAK; ++tries) {
        if (!emAfBootloadSendData(block.view())) return false;
        answer = answer_to_block();
    }
    if (answer != ACK) PR_ERR("block %u is not taken: 0x%02x", number, answer);
    return answer == ACK;
}

// The port may take a part only; the rest follows after 10 ms, until all is written, the port
// reports an error or the deadline has passed.
bool emAfBootloadSendData(ZB_BYTES bytes) {
    const int64_t until_ms = byte_deadline();
    for (ZB_BYTES rest = bytes;; tal_system_sleep(WRITE_AGAIN_MS)) {
        const int written = tkl_uart_write(uint32_t(st.port), rest);
        if (written > 0) rest = rest.subspan(size_t(written));
        // Tested before error and deadline, so a write that completes late is still a success.
        if (rest.empty()) return true;
        if (written >= 0 && plat_now_ms() < until_ms) continue;
        PR_ERR(
            "emAfBootloadSendData failed to write to serial port: 0x%08x ,length: %d, op ret: %d",
            st.port, int(bytes.size()), written);
        return false;
    }
}

bool bootloadSendByte(uint8_t byte) {
    return emAfBootloadSendData({&byte, 1});
}

bool bootloadSendByteTwice(uint8_t byte) {
    return emAfBootloadSendData(std::array{byte, byte});
}

// Exactly one byte is read. With `check`, a different one is used up and gives false without a log
// line, but `byte` still holds it.
bool emAfBootloadWaitChar(uint8_t& byte, bool check, uint8_t expected) {
    return read_byte(byte, byte_deadline(), "emAfBootloadWaitChar") && (!check || byte == expected);
}
