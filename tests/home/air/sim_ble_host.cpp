/*
 * Plays a Bluetooth host on one thread that turns between the gateway's queued requests and a
 * socket to a phone. The first byte of a packet tells its kind: 'A' carries the advertisement out
 * and 'N' a notification, 'C' asks to connect and 'W' writes a value. A phone gets the
 * advertisement on calling, and counts as connected only after its 'C'. Just this thread touches
 * the members of Host, so they need no lock.
 */
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>
#include <utility>

#include "runtime/tal_net.h"
#include "runtime/types.h"
#include "svc_bt/ble_host.h"
#include "tests/home/air/sim_radios.h"
#include "tools/phone/phone_air.h"

namespace {

constexpr uint16_t CONNECTION = 1;
constexpr uint16_t WRITE_HANDLE = 0x10;
constexpr uint16_t NOTIFY_HANDLE = 0x12;
constexpr size_t PACKET_MAX = 20;
// poll() sees the sockets but not the request queue, so this bounds how long a request can lie
// there while the phone is silent.
constexpr int LOOK_MS = 2;  // it has two things to wait for

class Host final {
public:
    explicit Host(int listener) : listener_(listener) {}

    void run() {
        ble_host_set_ready();
        ble_host_tell_gap({BLE_GAP_READY});
        for (;;) {
            while (const auto request = ble_host_take(0))
                rori_ble_mid_sync_done(*request, carry_out(*request));
            // `phone_` is -1 while nobody has called; poll() skips a negative descriptor and
            // leaves its `revents` zero.
            pollfd fds[] = {{phone_, POLLIN, 0}, {listener_, POLLIN, 0}};
            ::poll(fds, 2, LOOK_MS);
            if (fds[0].revents)
                read_phone();
            else if (fds[1].revents)
                accept();
        }
    }

private:
    int carry_out(const BLE_REQUEST_S& request) {
        switch (request.code) {
            case BLE_REQ_ADV_START:
            case BLE_REQ_ADV_STOP:
                advertises_ = request.code == BLE_REQ_ADV_START;
                return OPRT_OK;
            case BLE_REQ_ADV_DATA:
                payloads_ = ble_params_as<BLE_ADV_DATA_S>(request.params);
                return OPRT_OK;
            case BLE_REQ_DISCONNECT:
                if (is_connected_) close();
                return OPRT_OK;
            case BLE_REQ_NOTIFY:
                return notify(ble_params_as<BLE_VALUE_S>(request.params));
        }
        return OPRT_NOT_SUPPORTED;
    }

    int notify(const BLE_VALUE_S& value) const {
        // A value of 20 bytes still goes out, one of 21 is refused, as is one for another handle
        // or without a connection.
        if (!is_connected_ || value.handle != NOTIFY_HANDLE || value.data.size() > PACKET_MAX)
            return OPRT_INVALID_PARM;
        const int ret = tal_net_send(phone_, ByteWriter().u8('N').bytes(value.data).view());
        return ret < 0 ? OPRT_COM_ERROR : OPRT_OK;
    }

    // A caller takes the place of one that has only looked.
    void accept() {
        const int fd = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
        // Such a caller is accepted all the same and then hung up on: left in the backlog, it
        // would wake poll() every time.
        if (!advertises_ || is_connected_) return (void)::close(fd);
        close();
        phone_ = fd;
        ByteWriter message;
        // The length lets the phone split the two payloads: 3 bytes of advertising and 5 of scan
        // response make 'A', 3, then the 8 bytes.
        message.u8('A').u8(uint8_t(payloads_.advertising.size())).bytes(payloads_.advertising);
        (void)tal_net_send(fd, message.bytes(payloads_.scan_response).view());
    }

    void read_phone() {
        BLE_BYTES bytes(64);
        const int size = tal_net_recv(phone_, bytes);
        // The buffer is larger than the longest packet, 21 bytes with its letter, so a longer one
        // shows by its size and ends the link. Zero or less means that the phone is gone.
        if (size <= 0 || size_t(size) > 1 + PACKET_MAX) return close();
        if (bytes[0] == 'W' && is_connected_)
            ble_host_tell_gatt(
                {BLE_GATT_WRITTEN, CONNECTION, 0,
                 BLE_VALUE_S{WRITE_HANDLE, {bytes.begin() + 1, bytes.begin() + size}}});
        // A 'W' ends here too, and so does a second 'C', which must not report another connection.
        if (bytes[0] != 'C' || std::exchange(is_connected_, true)) return;
        advertises_ = false;
        ble_host_tell_gap({BLE_GAP_CONNECTED, CONNECTION, 0, BLE_PEER_S{BLE_PERIPHERAL}});
        ble_host_tell_gatt({BLE_GATT_NOTIFIABLE, CONNECTION, 0, BLE_NUMBERS{NOTIFY_HANDLE}});
    }

    // Can be called in any state: the exchanges see to it that a descriptor is closed once and a
    // disconnection told once, and only if there was a connection.
    void close() {
        if (phone_ >= 0) ::close(std::exchange(phone_, -1));
        if (std::exchange(is_connected_, false))
            ble_host_tell_gap({BLE_GAP_DISCONNECTED, CONNECTION, 0, BLE_PEER_S{BLE_PERIPHERAL}});
    }

    const int listener_;
    int phone_ = -1;
    bool is_connected_ = false;
    bool advertises_ = false;
    BLE_ADV_DATA_S payloads_;
};

}  // namespace

bool sim_ble_host_start() {
    // The socket listens before the thread starts, so a phone can call as soon as this has
    // returned true.
    const int listener = air_bind(AIR_BLUETOOTH, SOCK_SEQPACKET);
    if (listener < 0 || ::listen(listener, 4) != 0) return false;
    std::thread([listener] { Host(listener).run(); }).detach();
    return true;
}
