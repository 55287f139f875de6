#include "tal_zigbee_host_slabs/ncp/serial_link.h"

#include <fcntl.h>
#include <poll.h>
#include <termios.h>

#include <sstream>

#include "platform/zigbee/ash_frame.h"
#include "runtime/bytes.h"
#include "tal_zigbee_host_slabs/ncp/ezsp_link.h"
#include "tal_zigbee_host_slabs/ncp/serial_options.h"
#include "tal_zigbee_host_slabs/ncp/xmodem.h"
#include "tests/components/tal_zigbee_host_slabs/ncp/ncp_world.h"
#include "tests/eventually.h"

namespace {

// The test itself is at the other end of the line.
class SerialLink : public NcpWorld {
protected:
    SerialLink() {
        EXPECT_EQ(::unlockpt(far_end), 0);
        std::filesystem::create_symlink(::ptsname(far_end), dir / "port");
        // Held open, or the far end would fail while the host has closed the port.
        EXPECT_GE(::open(::ptsname(far_end), O_RDWR | O_NOCTTY), 0);
        ncpHostSerialConfig().port = "/dev/ttyS1";
    }

    void put(ZB_BYTES bytes) const {
        EXPECT_EQ(::write(far_end, bytes.data(), bytes.size()), ssize_t(bytes.size()));
    }
    void put_frame(const ASH_FRAME_S& frame) const {
        std::vector<uint8_t> line;
        ash_frame_encode(frame, line);
        put(line);
    }
    std::vector<uint8_t> get(size_t size) const {
        std::vector<uint8_t> bytes(size);
        for (uint8_t& byte : bytes) EXPECT_EQ(::read(far_end, &byte, 1), 1);
        return bytes;
    }
    void connect() {
        std::jthread peer([this] {
            EXPECT_EQ(hex_text(get(5)), "1A C0 38 BC 7E");
            put(hex("C1 02 0B 0A 52 7E"));
        });
        ASSERT_EQ(ezspInit(), EZSP_SUCCESS);
    }
    static bool woken() {
        pollfd line{ncpSerialWakeFd(), POLLIN, 0};
        return ::poll(&line, 1, 0) == 1;
    }

    const int far_end = ::posix_openpt(O_RDWR | O_NOCTTY);
};

bool parse(const std::string& line) {
    std::istringstream words("host " + line);
    return ncpSerialOptionsParse(
        std::vector<std::string>(std::istream_iterator<std::string>(words), {}));
}

TEST_F(SerialLink, KnowsItsPortsAndOptions) {
    const std::pair<const char*, int32_t> ports[] = {
        {"/dev/ttyS1", 1},    {"/dev/ttyUSB0", 0x10000}, {"/dev/ttyWCH2", 0x30002},
        {"/dev/ttyACM0", -1}, {"/dev/ttyS", -1},         {"/dev/ttyS65536", -1},
    };
    for (const auto& [name, id] : ports) EXPECT_EQ(ncpSerialPortId(name), id) << name;

    for (const char* bad : {"-n 2", "-p 1 -n 1", "-b fast", "-s 3", "-f n", "-i 2", "-o x", "-r x",
                            "-t 256", "-p", "-z 1", "-p 2 -p 12345678901234567890123456789012345"})
        EXPECT_FALSE(parse(bad)) << bad;
    EXPECT_EQ(ncpHostSerialConfig().port, "/dev/ttyS1");

    ASSERT_TRUE(parse("-n 1 -p 1 -s 2 -o 0"));
    termios line{};
    ASSERT_EQ(ncpSerialInit(), EZSP_SUCCESS);
    ::tcgetattr(far_end, &line);
    EXPECT_EQ(::cfgetospeed(&line), speed_t{B57600});
    EXPECT_TRUE((line.c_iflag & IXON) && (line.c_cflag & CSTOPB));
    ncpSerialWriteByte(0x42);
    EXPECT_EQ(hex_text(get(1)), "42") << "without a flush";

    ncpSerialClose();
    int32_t port = NCP_NO_PORT;
    std::string error;
    ASSERT_EQ(ezspSetupSerialPort(port, error, true), EZSP_SUCCESS);
    ::tcgetattr(far_end, &line);
    EXPECT_FALSE((line.c_iflag & IXON) || (line.c_cflag & CSTOPB));

    ASSERT_TRUE(parse("-p ttyWCH0"));
    EXPECT_EQ(ncpSerialInit(), EZSP_HOST_FATAL_ERROR);
    EXPECT_EQ(ezspInternalSerialInit(true), EZSP_SUCCESS);
}

TEST_F(SerialLink, LosesNoByteWhileTheHostIsBusy) {
    std::vector<int> events;
    EXPECT_TRUE(
        ncpSerialPortRegisterCallback([&](int event, int32_t) { events.push_back(event); }));
    EXPECT_FALSE(ncpSerialPortRegisterCallback([](int, int32_t) {}));
    ASSERT_EQ(ncpSerialInit(), EZSP_SUCCESS);
    EXPECT_FALSE(woken());

    std::vector<uint8_t> sent(50'000), got;
    for (size_t i = 0; i < sent.size(); ++i) sent[i] = uint8_t(i + i / 251);
    std::jthread peer([&] { put(sent); });
    EXPECT_TRUE(eventually([&] {
        uint16_t count = 0;
        if (woken()) ncpSerialReadAvailable(count);
        for (uint8_t byte = 0; count-- > 0 && ncpSerialReadByte(byte) == 0;) got.push_back(byte);
        return got.size() == sent.size();
    }));
    EXPECT_EQ(got, sent);
    ncpSerialReadFlush();
    EXPECT_FALSE(woken());
    EXPECT_TRUE(eventually([] { return !z3_slabs_NcpBusyGet(); }));

    ncpSerialClose();
    ncpSerialClose();
    EXPECT_THAT(events, testing::ElementsAre(1, 0));
}

TEST_F(SerialLink, GivesUpNoiseButNotBadFrames) {
    connect();
    std::vector<uint8_t> frame;
    const auto next = [&] {
        int status = 0;
        eventually(
            [&] { return (status = serialResponseReceived(frame, false)) != EZSP_NO_RX_DATA; });
        return status;
    };
    put(hex("01 02 03 7E 01 02 03 7E 01 02 03 7E" + std::string(600, '5') + "7E"));
    put_frame({.data = hex("01 02 03")});
    EXPECT_EQ(next(), EZSP_SUCCESS);
    EXPECT_EQ(hex_text(frame), "01 02 03");
    EXPECT_GE(ezspBadFrameCount(), 4u);

    for (int i = 0; i < 3; ++i) put(hex(std::string(600, '5') + "7E"));
    EXPECT_EQ(next(), EZSP_ERROR_LINE_NOISE);
    EXPECT_EQ(ncpSerialGetPort(), NCP_NO_PORT);
    EXPECT_EQ(serialSendCommand(hex("00 00 00 07")), EZSP_NOT_CONNECTED);
}

TEST_F(SerialLink, GivesUpACommandThatIsAcknowledgedButNotAnswered) {
    connect();
    ASSERT_EQ(serialSendCommand(hex("00 00 00 07")), EZSP_SUCCESS);
    put_frame({.type = ASH_TYPE_E::ack, .ack = 1});
    std::vector<uint8_t> frame;
    EXPECT_EQ(serialResponseReceived(frame, true), EZSP_ERROR_NO_RESPONSE);
    EXPECT_FALSE(ezspConnected());
}

TEST_F(SerialLink, RepeatsABlockThatTheBootloaderHasMissed) {
    std::jthread bootloader([this] {
        EXPECT_EQ(hex_text(get(2)), "0A 0A");
        put(bytes_of("menu\r\nBL >"));
        EXPECT_EQ(hex_text(get(1)), "31");
        put(bytes_of("\r\nCC"));
        const std::vector<uint8_t> first = get(133);
        EXPECT_EQ(hex_text(std::span(first).first(6)), "01 01 FE AB CD FF");
        put(bytes_of("CC"));
        EXPECT_EQ(get(133), first);
        put(bytes_of("C\x06"));
        EXPECT_EQ(hex_text(get(1)), "04");
        put(hex("06"));
    });
    ASSERT_TRUE(ncpBootloaderCommsStart());
    xmodemStateInit();
    EXPECT_TRUE(xmodemSendData(hex("AB CD"), true));
}

}  // namespace
