/*
 * Tests the socket functions with real sockets on the loopback address, so no other machine is
 * needed. The fixture connects a client to a server socket within one thread; its tests send on
 * one side and look at receiving, waiting and options on the other. The plain tests cover
 * datagrams, error numbers and addresses. Failures come back as negative codes, and the tests fix
 * their exact values.
 */
#include "runtime/tal_net.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <thread>

#include "runtime/plat_clock.h"

namespace {

constexpr uint32_t LOOPBACK = 0x7F000001;

// Sockets are bound to port 0, for which the system picks a free port; this asks which one it
// took.
uint16_t port_of(int fd) {
    sockaddr_in addr{};
    socklen_t size = sizeof addr;
    ::getsockname(fd, reinterpret_cast<sockaddr*>(&addr), &size);
    return ntohs(addr.sin_port);
}

class TcpPair : public testing::Test {
protected:
    int client = tal_net_socket_create(false);
    // No descriptor until accept, so TearDown may run after a SetUp that ended early.
    int server = -1;
    void SetUp() override {
        const int listener = tal_net_socket_create(false);
        ASSERT_EQ(tal_net_set_reuse(listener), 0);
        ASSERT_EQ(uni_net_bind_str(listener, "127.0.0.1", 0), 0);
        ASSERT_EQ(tal_net_listen(listener, 1), 0);
        // Can be called before accept in the same thread, because the kernel completes the
        // connection for a listening socket by itself.
        ASSERT_EQ(tal_net_connect(client, LOOPBACK, port_of(listener)), 0);
        uint32_t ip = 0;
        uint16_t port = 0;
        server = tal_net_accept(listener, ip, port);
        ASSERT_GE(server, 0);
        EXPECT_EQ(ip, LOOPBACK);
        EXPECT_EQ(port, port_of(client));
        // The accepted connection does not depend on the listener.
        tal_net_close(listener);
    }
    void TearDown() override {
        tal_net_close(client);
        tal_net_close(server);
    }
    std::array<uint8_t, 8> buffer{};
};

TEST_F(TcpPair, ReceivesExactlyWhatIsWanted) {
    std::thread sender([&] {
        EXPECT_EQ(tal_net_send(client, bytes_of("abc")), 3);
        // The pause lets the parts arrive apart, so the receiver gets 3 bytes first and has to go
        // on waiting for 2 more. It takes "de" and leaves "fg" for the next call.
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        EXPECT_EQ(tal_net_send(client, bytes_of("defg")), 4);
    });
    EXPECT_EQ(tal_net_recv_nd_size(server, buffer, 5), 5);
    sender.join();
    EXPECT_EQ(text_of(buffer).substr(0, 5), "abcde");
    EXPECT_EQ(tal_net_recv(server, buffer), 2);
    // 9 is more than the 8 bytes of the buffer and is refused before anything is received.
    EXPECT_EQ(tal_net_recv_nd_size(server, buffer, 9), -1);
}

TEST_F(TcpPair, GivesUpOnAPeerThatStallsOrCloses) {
    // The socket itself no longer waits, so tal_net_recv_nd_size() has to do the waiting.
    ASSERT_EQ(tal_net_set_block(server, false), 0);
    tal_net_send(client, bytes_of("a"));
    const int64_t start = plat_now_ms();
    EXPECT_EQ(tal_net_recv_nd_size(server, buffer, 2, 50), -2);
    // One less than 50, since both readings are cut to whole milliseconds.
    EXPECT_GE(plat_now_ms() - start, 49);
    tal_net_close(client);
    EXPECT_EQ(tal_net_recv_nd_size(server, buffer, 2), -2);
    // No signal ends the process when the peer is gone.
    while (tal_net_send(server, buffer) > 0) std::this_thread::yield();
    // Already closed above. TearDown must not close the number again, as it may belong to another
    // descriptor by then.
    client = -1;
}

TEST_F(TcpPair, TellsWhetherDataIsThere) {
    fd_set set;
    tal_net_fd_zero(set);
    ASSERT_EQ(tal_net_fd_set(server, set), 0);
    EXPECT_EQ(tal_net_poll_readable(server, 10), 0);
    EXPECT_EQ(tal_net_select(server + 1, &set, nullptr, nullptr, 10), 0);
    EXPECT_FALSE(tal_net_fd_isset(server, set));
    tal_net_send(client, bytes_of("a"));
    // select() removed the descriptor when its time ran out, so it has to be set again before the
    // next call.
    tal_net_fd_set(server, set);
    EXPECT_EQ(tal_net_select(server + 1, &set, nullptr, nullptr, 0), 1);
    EXPECT_TRUE(tal_net_fd_isset(server, set));
    // -1 waits without limit, and returns here because the byte is still unread.
    EXPECT_EQ(tal_net_poll_readable(server, -1), 1);
    EXPECT_EQ(tal_net_select(0, &set, nullptr, nullptr, 0), 0);
    // An fd_set has room for 0 to 1023. Setting 1024 would write behind it, so the number is
    // refused.
    EXPECT_EQ(tal_net_fd_set(1024, set), -2);
    EXPECT_FALSE(tal_net_fd_isset(1024, set));
}

TEST_F(TcpPair, SelectStaysInsideItsSets) {
    constexpr int HIGH_FD = 1500;
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    // 1500 can be used only if the limit for open files is above it. The hard limit is the most a
    // process may ask for.
    limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 2 * HIGH_FD);
    ::setrlimit(RLIMIT_NOFILE, &limit);
    ASSERT_EQ(::dup2(server, HIGH_FD), HIGH_FD);

    struct {
        fd_set set{};
        // Lies where bits 1024 to 2047 of the set would be. If select() were given all 1501, it
        // would take the 1 for descriptor 1024 and fail on it or clear it.
        uint64_t behind[16] = {1};  // descriptor 1024, which is closed
    } sets;
    tal_net_send(client, bytes_of("a"));
    tal_net_fd_set(server, sets.set);
    EXPECT_EQ(tal_net_select(HIGH_FD + 1, &sets.set, nullptr, nullptr, 1000), 1);
    EXPECT_EQ(sets.behind[0], 1u);
    ::close(HIGH_FD);
}

TEST_F(TcpPair, KeepsItsOptions) {
    // Programs started by this process must not inherit its sockets.
    EXPECT_TRUE(::fcntl(client, F_GETFD) & FD_CLOEXEC);
    EXPECT_TRUE(::fcntl(server, F_GETFD) & FD_CLOEXEC);
    EXPECT_EQ(tal_net_disable_nagle(client), 0);
    EXPECT_EQ(tal_net_set_keepalive(client, true, 10, 5, 3), 0);
    EXPECT_EQ(tal_net_set_bufsize(client, 8192, true), 0);
    EXPECT_EQ(tal_net_set_timeout(server, 20, false), 0);
    EXPECT_EQ(tal_net_recv(server, buffer), -1);  // comes back
    // A receive timeout leaves the same errno as an empty non-blocking socket. The answer
    // therefore has to depend on the mode of the socket too: false here, true once blocking is
    // turned off.
    EXPECT_FALSE(tal_net_would_block(server));
    tal_net_set_block(server, false);
    EXPECT_EQ(tal_net_recv(server, buffer), -1);
    EXPECT_TRUE(tal_net_would_block(server));
    EXPECT_EQ(tal_net_get_errno(), -4);
}

TEST(Net, SendsDatagrams) {
    const int a = tal_net_socket_create(true), b = tal_net_socket_create(true);
    ASSERT_EQ(tal_net_bind(a, LOOPBACK, 0), 0);
    ASSERT_EQ(tal_net_bind(b, LOOPBACK, 0), 0);
    EXPECT_EQ(tal_net_set_broadcast(a), 0);
    // Only an address in digits is accepted, not the name of an interface.
    EXPECT_EQ(uni_net_bind_str(a, "eth0", 0), -2);
    EXPECT_EQ(tal_net_send_to(a, bytes_of("hi"), LOOPBACK, port_of(b)), 2);
    std::array<uint8_t, 8> buffer{};
    uint32_t ip = 0;
    uint16_t port = 0;
    EXPECT_EQ(tal_net_recvfrom(b, buffer, ip, port), 2);
    EXPECT_EQ(ip, LOOPBACK);
    EXPECT_EQ(port, port_of(a));
    tal_net_close(a);
    tal_net_close(b);
}

TEST(Net, AnswersBadDescriptorsAndErrors) {
    std::array<uint8_t, 1> buffer{};
    // For both numbers tried the code is -3000 plus the descriptor: -1 gives -3001 and -2 gives
    // -3002.
    EXPECT_EQ(tal_net_recv(-1, buffer), -3001);
    EXPECT_EQ(tal_net_set_reuse(-2), -3002);
    EXPECT_EQ(tal_net_close(-1), -3001);
    const std::pair<int, int> codes[] = {
        {EAGAIN, -4}, {EINTR, -2}, {ENOENT, -102}, {ECONNREFUSED, -25}, {EMSGSIZE, -29}};
    for (const auto& [err, code] : codes) {
        errno = err;
        EXPECT_EQ(tal_net_get_errno(), code);
    }
}

TEST(Net, ReadsAndWritesAddresses) {
    EXPECT_EQ(tal_net_str2addr("10.1.2.3"), 0x0A010203u);
    EXPECT_EQ(tal_net_str2addr(nullptr), 0xFFFFFFFFu);
    EXPECT_EQ(tal_net_addr2str(0x0A010203), "10.1.2.3");
    uint32_t ip = 0;
    EXPECT_EQ(tal_net_gethostbyname("localhost", ip), 0);
    EXPECT_EQ(ip, LOOPBACK);
    EXPECT_EQ(tal_net_gethostbyname("", ip), -2);
    // A name with a space cannot be resolved, whatever name server the machine uses. An empty name
    // is refused with a code of its own.
    EXPECT_EQ(tal_net_gethostbyname("no host", ip), -1);
}

}  // namespace
