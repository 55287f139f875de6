/*
 * Plays the Wi-Fi port with two real interfaces and a datagram socket for frames. What the port's
 * functions change lies in one state behind a mutex. Connecting only notes the wish: a thread that
 * looks every 10 ms compares it with the routers on the air, sets the address and tells the
 * watcher. A second thread passes frames to the sniffer. Both copy the callback under the lock and
 * call it after letting go, so that it may use the port itself.
 */
#include <arpa/inet.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "runtime/tal_net.h"
#include "runtime/tal_os.h"
#include "tests/home/air/sim_radios.h"
#include "tools/home/private_root.h"
#include "tools/phone/phone_air.h"
#include "wifi_provisioning/link/tkl_wifi.h"

namespace {

// Indexed by WIFI_INTERFACE_E, like MACS and `addresses`, so the three must keep the same order.
constexpr const char* INTERFACES[] = {"wlan0", "ap0"};
constexpr WIFI_MAC MACS[] = {{0x02, 0, 0, 0, 0xAB, 0xCD}, {0x02, 0, 0, 1, 0xAB, 0xCD}};
constexpr char MASK[] = "255.255.255.0";
constexpr auto LOOK_PAUSE = std::chrono::milliseconds(10);

struct STATE_S {
    // Stands above the mutex because it is const and used without the lock.
    const AirSender air{AIR_FROM_GATEWAY};
    std::mutex mtx;  // guards everything below
    WIFI_WORK_MODE_E mode = WIFI_MODE_IDLE;
    uint8_t channel = 1;
    WIFI_SNIFFER_CB sniffer;
    WIFI_EVENT_CB watcher;
    WIFI_STATION_STATUS_E status = WIFI_STATION_IDLE;
    AIR_ROUTER_S router;  // that it joins or has joined, with the password that it was given
    std::string addresses[2];
    std::vector<WIFI_EVENT_E> events;  // not told yet
};

// Never destroyed: the threads run until the process ends.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// The mutex isn't recursive: `use` must not call locked() or a port function that does. The result
// is always OPRT_OK, so a caller that can fail works out its own.
template <class Use>
int locked(Use use) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    use(st);
    return OPRT_OK;
}

// An empty one takes it away.
void set_address(STATE_S& st, WIFI_INTERFACE_E interface, const std::string& ip) {
    const int fd = tal_net_socket_create(true);
    const auto set = [&](unsigned long what, const char* text) {
        ifreq request{};
        std::strcpy(request.ifr_name, INTERFACES[interface]);
        const sockaddr_in address = {AF_INET, 0, {inet_addr(text)}, {}};
        std::memcpy(&request.ifr_addr, &address, sizeof address);
        ::ioctl(fd, what, &request);
    };
    set(SIOCSIFADDR, ip.empty() ? "0.0.0.0" : ip.c_str());
    if (!ip.empty()) set(SIOCSIFNETMASK, MASK);
    ::close(fd);
    st.addresses[interface] = ip;
}

// Needs the lock held. The station is idle afterwards in any case, but only one that had joined
// loses an address and causes an event; an attempt is broken off silently.
void leave(STATE_S& st) {
    if (std::exchange(st.status, WIFI_STATION_IDLE) != WIFI_STATION_GOT_IP) return;
    set_address(st, WIFI_IF_STATION, {});
    st.events.push_back(WIFI_EVENT_DISCONNECTED);
}

std::optional<AIR_ROUTER_S> find_router(const std::string& ssid) {
    for (const AIR_ROUTER_S& router : air_routers().routers)
        if (router.ssid == ssid) return router;
    return {};
}

// One look at the air, with the lock held. It moves a station on from connecting, or drops it when
// its router has gone; in other states there is nothing to follow.
void follow_router(STATE_S& st) {
    if (st.status != WIFI_STATION_CONNECTING && st.status != WIFI_STATION_GOT_IP) return;
    const auto router = find_router(st.router.ssid);
    if (!router) return leave(st);
    // The password counts only on joining: changing it at the router later doesn't throw the
    // station out.
    if (st.status == WIFI_STATION_GOT_IP) return;
    // For "home" with "secret12", that password leads to GATEWAY_IP and WIFI_EVENT_CONNECTED. With
    // "secret13" the status becomes WIFI_STATION_WRONG_PASSWORD, which the first check above turns
    // away next time, so the failure is told once.
    const bool is_let_in = router->passwd == st.router.passwd;
    if (is_let_in) set_address(st, WIFI_IF_STATION, GATEWAY_IP);
    st.status = is_let_in ? WIFI_STATION_GOT_IP : WIFI_STATION_WRONG_PASSWORD;
    st.events.push_back(is_let_in ? WIFI_EVENT_CONNECTED : WIFI_EVENT_FAILED);
}

void run_station() {
    for (;; std::this_thread::sleep_for(LOOK_PAUSE)) {
        std::vector<WIFI_EVENT_E> events;
        WIFI_EVENT_CB tell;
        locked([&](STATE_S& st) {
            follow_router(st);
            // The swap takes the events out in their order and leaves the queue empty; what a
            // callback causes meanwhile waits for the next look.
            events.swap(st.events);
            tell = st.watcher;
        });
        for (const WIFI_EVENT_E event : events)
            if (tell) tell(event);
    }
}

void listen_to_air(int fd) {
    for (std::array<uint8_t, 2048> bytes;;) {
        const int size = tal_net_recv(fd, bytes);
        WIFI_SNIFFER_CB tell;
        locked([&](STATE_S& st) {
            // Two bytes precede the frame: its channel and a signed number for the sniffer. 11 and
            // 206 mean channel 11 and -50. A failed or too short receive leaves `tell` empty and
            // is dropped.
            if (size >= 2 && bytes[0] == st.channel) tell = st.sniffer;
        });
        if (tell) tell(std::span(bytes).first(size_t(size)).subspan(2), int8_t(bytes[1]));
    }
}

}  // namespace

bool sim_wifi_start() {
    const int fd = air_bind(AIR_TO_GATEWAY, SOCK_DGRAM);
    if (fd < 0) return false;
    locked([](STATE_S& st) {  // a power cut takes them
        set_address(st, WIFI_IF_STATION, {});
        set_address(st, WIFI_IF_AP, {});
    });
    std::thread(run_station).detach();
    std::thread(listen_to_air, fd).detach();
    return true;
}

int tkl_wifi_scan_all(std::vector<WIFI_AP_S>& found) {
    const AIR_ROUTERS_S air = air_routers();
    // The routers were read before the pause, so one switched on during the scan isn't found. The
    // lock isn't held, and other calls go on meanwhile.
    tal_system_sleep(uint32_t(air.scan_ms));
    found.clear();
    for (const AIR_ROUTER_S& router : air.routers)
        found.push_back({router.channel, router.rssi, router.bssid, router.ssid});
    return OPRT_OK;
}

int tkl_wifi_ap_start(const WIFI_AP_CFG_S& cfg) {
    return locked([&](STATE_S& st) {
        set_address(st, WIFI_IF_AP, cfg.ip.ip);
        // There is one channel for everything: a later connect or tkl_wifi_set_channel() moves it
        // away from the access point's.
        st.channel = cfg.channel;
    });
}

int tkl_wifi_ap_stop() {
    return locked([](STATE_S& st) { set_address(st, WIFI_IF_AP, {}); });
}

int tkl_wifi_set_channel(uint8_t channel) {
    return locked([&](STATE_S& st) { st.channel = channel; });
}

int tkl_wifi_get_channel(uint8_t& channel) {
    return locked([&](STATE_S& st) { channel = st.channel; });
}

int tkl_wifi_sniff(bool on, WIFI_SNIFFER_CB tell) {
    // A frame that listen_to_air() has already matched can still reach the old callback shortly
    // after switching off.
    return locked([&](STATE_S& st) { st.sniffer = on ? tell : nullptr; });
}

int tkl_wifi_send_mgnt(std::span<const uint8_t> frame) {
    uint8_t channel = 0;
    tkl_wifi_get_channel(channel);
    state().air.send(channel, frame);
    return OPRT_OK;
}

int tkl_wifi_connect_op(void*) {
    return OPRT_NOT_SUPPORTED;
}

int tkl_wifi_get_ip(WIFI_INTERFACE_E interface, TKL_WIRED_IP_S& ip) {
    locked([&](STATE_S& st) { ip = {st.addresses[interface], MASK, {}}; });
    return ip.ip.empty() ? OPRT_COM_ERROR : OPRT_OK;
}

int tkl_wifi_get_mac(WIFI_INTERFACE_E interface, WIFI_MAC& mac) {
    mac = MACS[interface];
    return OPRT_OK;
}

int tkl_wifi_set_work_mode(WIFI_WORK_MODE_E mode) {
    return locked([&](STATE_S& st) {
        // Setting the current mode again keeps the connection; a change of mode ends it.
        if (std::exchange(st.mode, mode) != mode) leave(st);
    });
}

int tkl_wifi_get_work_mode(WIFI_WORK_MODE_E& mode) {
    return locked([&](STATE_S& st) { mode = st.mode; });
}

int tkl_wifi_set_country(int) {
    return OPRT_OK;
}

int tkl_wifi_watch_station(WIFI_EVENT_CB tell) {
    return locked([&](STATE_S& st) { st.watcher = tell; });
}

int tkl_wifi_connect(const std::string& ssid, const std::string& passwd) {
    const auto router = find_router(ssid);
    locked([&](STATE_S& st) {
        // The old connection goes first, even if the new router isn't there, so the watcher hears
        // of its end before any news of the next.
        leave(st);
        st.status = router ? WIFI_STATION_CONNECTING : WIFI_STATION_NO_ROUTER;
        if (!router) return;
        st.router = *router;
        // The copy came with the router's true password; the given one replaces it, for
        // follow_router() to compare with the air.
        st.router.passwd = passwd;
        st.channel = router->channel;
    });
    return router ? OPRT_OK : OPRT_WIFI_NO_ROUTER;
}

int tkl_wifi_disconnect() {
    return locked(leave);
}

int tkl_wifi_get_station_status(WIFI_STATION_STATUS_E& status) {
    return locked([&](STATE_S& st) { status = st.status; });
}

int tkl_wifi_get_rssi(int8_t& rssi) {
    // As strong as when tkl_wifi_connect() copied the router; later changes on the air don't show.
    return locked([&](STATE_S& st) { rssi = st.router.rssi; });
}

int tkl_wifi_get_connected_ap_info(std::string& record) {
    bool has_joined = false;
    locked([&](STATE_S& st) {
        has_joined = st.status == WIFI_STATION_GOT_IP;
        // A zero byte parts the two: "home" and "secret12" make 13 bytes. tkl_wifi_fast_connect()
        // splits at the first zero.
        if (has_joined) record = st.router.ssid + '\0' + st.router.passwd;
    });
    return has_joined ? OPRT_OK : OPRT_COM_ERROR;
}

int tkl_wifi_fast_connect(const std::string& record) {
    const size_t end = record.find('\0');
    if (end == record.npos) return OPRT_INVALID_PARM;
    return tkl_wifi_connect(record.substr(0, end), record.substr(end + 1));
}
