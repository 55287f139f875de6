// A serial port played by a pseudo terminal under a free name of /dev.
#include "runtime/tkl_uart.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <termios.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <string>
#include <utility>

namespace {

// The test plays the device on the master side, far_end, while the port opens the slave side
// through a link named like a USB adapter. The link is needed because a port is given by type and
// number, not by a path.
class Uart : public testing::Test {
protected:
    int far_end = ::posix_openpt(O_RDWR | O_NOCTTY);
    std::string link;
    uint32_t port = 0;

    void SetUp() override {
        ASSERT_GE(far_end, 0);
        ASSERT_EQ(::grantpt(far_end), 0);
        ASSERT_EQ(::unlockpt(far_end), 0);
        // Tries 31 down to 16. symlink() fails if the name exists, so a real adapter is never
        // replaced. `port` is set in the same round as `link`, so the two belong together.
        for (uint16_t number = 31; number > 15 && link.empty(); --number) {
            std::string name = "/dev/ttyUSB";
            name += std::to_string(number);
            if (::symlink(::ptsname(far_end), name.c_str()) == 0) link = name;
            port = tkl_uart_port(1, number);
        }
        if (link.empty()) GTEST_SKIP() << "no right to add a name to /dev";
    }
    // Also runs when SetUp has skipped the test. Then there is no link to remove, and deinit
    // accepts a port that is not open.
    void TearDown() override {
        tkl_uart_deinit(port);
        if (!link.empty()) ::unlink(link.c_str());
        ::close(far_end);
    }
    termios settings() const {
        termios tio{};
        // The settings belong to the terminal and not to a descriptor, so a second one shows what
        // the port has set.
        const int fd = ::open(link.c_str(), O_RDWR | O_NOCTTY);
        ::tcgetattr(fd, &tio);
        ::close(fd);
        return tio;
    }
    std::array<uint8_t, 16> buffer{};
};

TEST_F(Uart, CarriesBytesUnchanged) {
    ASSERT_EQ(tkl_uart_init(port, {}), 0);
    // Reading does not wait: no data is 0 and no error. Waiting in vain has its own code, -20.
    EXPECT_EQ(tkl_uart_read(port, buffer), 0);
    EXPECT_EQ(tkl_uart_wait_for_data(port, 10), -20);

    // Each of these bytes means something to a terminal in its normal mode: return becomes
    // newline, 0x03 interrupts, 0x11 resumes output. They arrive unchanged only in raw mode.
    ASSERT_EQ(::write(far_end, "\r\x03\x11\n", 4), 4);
    EXPECT_EQ(tkl_uart_wait_for_data(port, -1), 0);
    EXPECT_EQ(tkl_uart_read(port, buffer), 4);
    EXPECT_EQ(text_of(buffer).substr(0, 4), "\r\x03\x11\n");

    EXPECT_EQ(tkl_uart_write(port, bytes_of("a\n")), 2);
    char got[4] = "";
    // A terminal that edits its output would send "\r\n" for the newline, which makes 3 bytes.
    EXPECT_EQ(::read(far_end, got, sizeof got), 2);
    EXPECT_STREQ(got, "a\n");
}

TEST_F(Uart, ReopensWithOtherSettings) {
    ASSERT_EQ(tkl_uart_init(port, {}), 0);
    const termios first = settings();
    EXPECT_EQ(::cfgetospeed(&first), speed_t{B115200});
    // The port is still open, and a second init replaces its settings. The rate of 19'200 does not
    // fail but ends up as 9600.
    ASSERT_EQ(tkl_uart_init(port, {.baudrate = 19'200,
                                   .stopbits = UART_STOP_BITS_2,
                                   .flowctrl = UART_FLOW_XONXOFF}),
              0);
    const termios tio = settings();
    EXPECT_EQ(::cfgetospeed(&tio), speed_t{B9600});
    EXPECT_TRUE(tio.c_cflag & CSTOPB);
    EXPECT_TRUE(tio.c_iflag & IXON);
    EXPECT_FALSE(tio.c_lflag & ICANON);
    EXPECT_EQ(tkl_uart_deinit(port), 0);
    EXPECT_EQ(tkl_uart_read(port, buffer), -1);
    EXPECT_EQ(tkl_uart_write(port, buffer), -1);
    EXPECT_EQ(tkl_uart_wait_for_data(port, 0), -1);
}

TEST_F(Uart, TellsWhenTheDeviceIsUnplugged) {
    ASSERT_EQ(tkl_uart_init(port, {}), 0);
    ::close(std::exchange(far_end, -1));
    // A hang-up ends the wait like data does, so 0 does not promise bytes. Only the read tells
    // that the device is gone.
    EXPECT_EQ(tkl_uart_wait_for_data(port, -1), 0);
    EXPECT_EQ(tkl_uart_read(port, buffer), -15);
}

TEST(UartPort, IsChecked) {
    // Number 32 and the types 4 and 2 are refused as such. Number 14 is valid but has no device
    // behind it, hence another code; it lies outside the range that the fixture uses for links.
    EXPECT_EQ(tkl_uart_init(tkl_uart_port(1, 32), {}), -2);
    EXPECT_EQ(tkl_uart_init(tkl_uart_port(4, 0), {}), -2);
    EXPECT_EQ(tkl_uart_init(tkl_uart_port(2, 0), {}), -2);
    EXPECT_EQ(tkl_uart_init(tkl_uart_port(1, 14), {}), -6);
    EXPECT_EQ(tkl_uart_deinit(tkl_uart_port(1, 14)), 0);
}

}  // namespace
