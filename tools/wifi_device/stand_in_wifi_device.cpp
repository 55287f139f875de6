/*
 * Plays a lamp on the network: one thread broadcasts, accepts connections and answers requests,
 * while calls from outside change the lamp under the same mutex. The thread lets the mutex go
 * around its poll, holding copies of the shared pointers meanwhile. A call that replaces sockets
 * or sets a flag wakes that poll, so the next round works with the new state. Requests pass from a
 * link through serve and on_request into a queue, from which wait_frame takes them. start comes
 * first, since it fills in the values and launches the thread.
 */
#include "tools/wifi_device/stand_in_wifi_device.h"

#include <sys/socket.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "lan/lan_frame_types.h"
#include "runtime/json_ptr.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_net.h"
#include "runtime/uni_codec.h"
#include "tools/netns/netns_socket.h"

namespace {

constexpr uint16_t TCP_PORT = 6668;
constexpr uint16_t BROADCAST_PORT = 6667;
constexpr uint32_t EVERYBODY = 0xFFFFFFFF;
constexpr int64_t BROADCAST_MS = 5000;
constexpr size_t FRAMES_MAX = 10000;

bool knows_version(const std::string& version) {
    return version == "3.3" || version == "3.4" || version == "3.5";
}

}  // namespace

// Closed with its last holder, which may be the thread that waits for it.
struct StandInWifiDevice::SOCKET_S {
    const int fd;
    ~SOCKET_S() { (void)tal_net_close(fd); }
};

// The mutex must be free during the join, because the thread needs it to see stops_ and leave its
// loop.
StandInWifiDevice::~StandInWifiDevice() {
    set_flag(stops_, true);
    if (thread_.joinable()) thread_.join();
}

// The DPS text is parsed before device is moved away. The new thread first waits for the mutex
// held here, so it begins with complete state. At -1 no thread has been started.
int StandInWifiDevice::start(WIFI_DEVICE_S device) {
    const JSON_PTR dps(cJSON_Parse(device.dps.c_str()));
    if (!knows_version(device.version) || device.key.size() != LAN_KEY_SIZE ||
        !cJSON_IsObject(dps.get()))
        return -2;
    const std::lock_guard lock(mtx_);
    device_ = std::move(device);
    for (const cJSON* dp = dps->child; dp; dp = dp->next) values_[dp->string] = json_text(dp);
    if (const int ret = open_sockets()) return ret;
    thread_ = std::thread([this] { run(); });
    return 0;
}

// As power, address and refusal now want them.
int StandInWifiDevice::open_sockets() {
    // The thread may still hold this socket in its poll, so dropping the pointer need not close
    // it. The shutdown ends the listening at once, which frees the address for the bind below.
    if (listener_) ::shutdown(listener_->fd, SHUT_RDWR);
    listener_ = broadcaster_ = nullptr;
    // Makes a broadcast due in the next round, so a new address or version is announced without
    // waiting out the 5 s.
    broadcast_ms_ = 0;
    wake_.wake();
    if (!has_power_) return 0;

    // Gives null if a step fails, and the socket then closes with its pointer. Port 0 lets the
    // system choose one; binding to the lamp's address makes the broadcasts come from there.
    const auto bound = [&](bool udp, uint16_t port) {
        auto socket = std::make_shared<SOCKET_S>(netns_socket(device_.netns, udp));
        const bool is_bound = tal_net_set_reuse(socket->fd) == 0 &&
                              tal_net_set_block(socket->fd, false) == 0 &&
                              uni_net_bind_str(socket->fd, device_.ip.c_str(), port) == 0;
        return is_bound ? socket : nullptr;
    };
    broadcaster_ = bound(true, 0);
    if (!broadcaster_ || tal_net_set_broadcast(broadcaster_->fd) != 0) return -1;
    // A refusing lamp still broadcasts, and connections that it already has stay in links_.
    if (refuses_) return 0;
    const auto listener = bound(false, TCP_PORT);
    if (!listener || tal_net_listen(listener->fd, SOMAXCONN) != 0) return -1;
    listener_ = listener;
    return 0;
}

// --- its thread

void StandInWifiDevice::run() {
    std::unique_lock lock(mtx_);
    while (!stops_) {
        if (plat_now_ms() >= broadcast_ms_) {
            // Counted from now and not from the missed time, so a late round causes no burst: due
            // at 5000 but run at 5300, the next is due at 10300.
            broadcast_ms_ = plat_now_ms() + BROADCAST_MS;
            if (broadcaster_)  // there may be no way out just now
                (void)tal_net_send_to(broadcaster_->fd, bytes_of(datagram()), EVERYBODY,
                                      BROADCAST_PORT);
        }
        const auto listener = listener_;
        // Without power or while deaf the links are left out of the poll, but they stay open in
        // links_. The copies keep each link alive while the mutex is free.
        const LINKS links = has_power_ && !is_deaf_ ? links_ : LINKS();
        std::vector<pollfd> fds;
        for (const auto& link : links) fds.push_back({link->fd(), POLLIN, 0});
        // poll ignores a negative descriptor, so -1 keeps the places fixed: first the links, then
        // the listener at links.size(), and the wake last.
        fds.push_back({listener ? listener->fd : -1, POLLIN, 0});
        fds.push_back(wake_.to_poll());
        const int64_t left_ms = std::max<int64_t>(broadcast_ms_ - plat_now_ms(), 0);
        lock.unlock();
        (void)plat_poll(fds, left_ms);  // each descriptor tells for itself
        // Cleared before the mutex is taken again: a wake that comes later remains for the next
        // poll, and the change behind an earlier one is seen in this round.
        if (fds.back().revents) wake_.clear();

        lock.lock();
        // Power and deafness are asked again, as a call may have changed them during the poll.
        for (size_t i = 0; i < links.size() && has_power_ && !is_deaf_; i++)
            if (fds[i].revents) serve(*links[i]);
        // An event of a listener that was replaced during the poll says nothing about the new one,
        // so it is dropped.
        if (fds[links.size()].revents && listener == listener_) take_connection();
        // Links closed from outside are also removed here, with one line told for each.
        for (size_t ended = std::erase_if(links_, [](auto& link) { return !link->is_open(); });
             ended > 0; ended--)
            tell("disconnected");
        changed_.notify_all();
    }
}

void StandInWifiDevice::take_connection() {
    uint32_t ip = 0;
    uint16_t port = 0;
    const int fd = tal_net_accept(listener_->fd, ip, port);
    if (fd < 0) return;
    (void)tal_net_set_keepalive(fd, true, 5, 2, 2);  // a panel that gets another address just goes
    // The link is given the version and key of this moment, which is why update hangs up the
    // existing ones.
    links_.push_back(std::make_shared<LampLink>(fd, device_.version, device_.key));
    accepted_++;
    tell("connected from " + tal_net_addr2str(ip));
}

void StandInWifiDevice::serve(LampLink& link) {
    if (!link.is_open()) return;
    link.read();
    // One read may bring several frames, so the loop goes on until no whole one is left. A mute
    // lamp still queues them for wait_frame, and on_request runs before the frame is moved away.
    while (auto request = link.next()) {
        if (!is_mute_) on_request(link, *request);
        if (frames_.size() == FRAMES_MAX) frames_.pop_front();
        frames_.push_back(std::move(*request));
    }
    if (!link.is_faulty()) return;
    faults_++;
    tell("hangs up at a bad frame");
}

void StandInWifiDevice::on_request(LampLink& link, const LAMP_FRAME_S& request) {
    const auto answer = [&](uint32_t code, std::string_view text) {
        link.write(link.answer_bytes(request.sequence, request.type, code, text));
    };
    if (request.type != LAN_TYPE_HEARTBEAT) tell("request " + std::to_string(request.type));
    switch (request.type) {
        case LAN_TYPE_KEY_START:
            return link.on_key_start(request, lies_);
        case LAN_TYPE_KEY_FINISH:
            return link.on_key_finish(request);
        case LAN_TYPE_HEARTBEAT:
            return answer(LAN_WORD_OK, {});
        case LAN_TYPE_COMMAND:
        case LAN_TYPE_COMMAND_NEW:
            // The command is acknowledged before the report that it may cause.
            answer(LAN_WORD_OK, {});
            return on_command(request);
        case LAN_TYPE_QUERY:
        case LAN_TYPE_QUERY_NEW:
            return answer(LAN_WORD_OK, R"({"dps":)" + dps_text() + '}');
        default:
            return answer(LAN_WORD_ERROR, {});
    }
}

// Sets the DPs that the lamp has and reports just those, even if their value stays the same. With
// DPs 1 and 2, {"1":true,"9":5} sets 1 and reports {"1":true}. Text that does not parse, or has no
// dps object, changes nothing.
void StandInWifiDevice::on_command(const LAMP_FRAME_S& request) {
    const JSON_PTR root(cJSON_Parse(request.text.c_str()));
    // 3.3 has dps at the top level, the later versions have it inside "data".
    const cJSON* command =
        device_.version == "3.3" ? root.get() : cJSON_GetObjectItem(root.get(), "data");
    const cJSON* dps = cJSON_GetObjectItem(command, "dps");
    const JSON_PTR set(cJSON_CreateObject());
    for (const cJSON* dp = cJSON_IsObject(dps) ? dps->child : nullptr; dp; dp = dp->next) {
        if (!values_.contains(dp->string)) continue;
        values_[dp->string] = json_text(dp);
        // A copy, because the item itself still belongs to root, which frees it.
        cJSON_AddItemToObject(set.get(), dp->string, cJSON_Duplicate(dp, true));
    }
    if (set->child) report(json_text(set));
}

void StandInWifiDevice::report(const std::string& dps) {
    tell("reports " + dps);
    // One number serves all links for this report. report_bytes draws from the same counter, so
    // the numbers keep rising across both.
    serial_++;
    for (const auto& link : links_)
        if (link->is_usable()) link->write(link->report_bytes(serial_, R"({"dps":)" + dps + '}'));
}

// The key is the MD5 digest of the lan_key text, not the lamp's local key. 3.5 has its own frame
// form; 3.3 and 3.4 share the other and differ in the type, 19 or 35.
std::string StandInWifiDevice::datagram() const {
    const std::string text = R"({"ip":)" + json_quoted(device_.ip) + R"(,"gwId":)" +
                             json_quoted(device_.id) + R"(,"active":2,"version":)" +
                             json_quoted(device_.version) + '}';
    const auto key = uni_md5_digest(bytes_of(device_.lan_key));
    const uint32_t type = device_.version == "3.4" ? 35 : 19;
    return lamp_wrap(device_.version == "3.5" ? LAN_FORM_LPV35 : LAN_FORM_CODE_CRC, text_of(key),
                     {0, type, 0, text});
}

// The values are JSON text already and go in unquoted: false and 100 give {"1":false,"2":100}. The
// map sorts its keys as text, so "10" comes before "2".
std::string StandInWifiDevice::dps_text() const {
    std::string text;
    for (const auto& [dp, value] : values_)
        text += (text.empty() ? "" : ",") + json_quoted(dp) + ':' + value;
    return '{' + text + '}';
}

// Without power the links may still be open, yet they count as none.
int StandInWifiDevice::count_usable() const {
    return has_power_ ? int(std::ranges::count_if(links_, &LampLink::is_usable)) : 0;
}

void StandInWifiDevice::hang_up_all() {
    for (const auto& link : links_) link->hang_up();
}

// The callback runs under the mutex, so it must not call the lamp's public methods: they would
// wait for that same mutex forever.
void StandInWifiDevice::tell(const std::string& line) const {
    if (device_.tell) device_.tell(device_.id + ' ' + line);
}

// --- from outside

WIFI_DEVICE_S StandInWifiDevice::device() const {
    const std::lock_guard lock(mtx_);
    WIFI_DEVICE_S now = device_;
    // device_.dps still holds the text from the start, so the present values replace it.
    now.dps = dps_text();
    return now;
}

std::string StandInWifiDevice::broadcast() const {
    const std::lock_guard lock(mtx_);
    return datagram();
}

int StandInWifiDevice::press(int dp, std::string_view value) {
    // The last argument refuses text after the value, so "true x" gives -2.
    const JSON_PTR parsed(cJSON_ParseWithOpts(std::string(value).c_str(), nullptr, true));
    const std::lock_guard lock(mtx_);
    const auto it = values_.find(std::to_string(dp));
    if (!parsed || it == values_.end()) return -2;
    it->second = json_text(parsed);
    // Without power the new value is kept but not reported.
    if (has_power_) report('{' + json_quoted(it->first) + ':' + it->second + '}');
    return 0;
}

int StandInWifiDevice::power(bool on) {
    const std::lock_guard lock(mtx_);
    if (std::exchange(has_power_, on) == on) return 0;
    tell(on ? "has power" : "has no power");
    // Hanging up waits until the power returns, so at power off the other side sees no connection
    // close.
    if (on) hang_up_all();
    return open_sockets();
}

int StandInWifiDevice::move(const std::string& ip) {
    const std::lock_guard lock(mtx_);
    // Set before open_sockets, which binds to it.
    device_.ip = ip;
    tell("moves to " + ip);
    hang_up_all();
    return open_sockets();
}

int StandInWifiDevice::update(const std::string& version) {
    if (!knows_version(version)) return -2;
    const std::lock_guard lock(mtx_);
    device_.version = version;
    tell("is updated to " + version);
    hang_up_all();
    return open_sockets();
}

// Links that are open keep the key they were made with; connections accepted from now on get the
// new one.
void StandInWifiDevice::set_key(const std::string& key, bool announces) {
    const std::lock_guard lock(mtx_);
    device_.key = key;
    tell("has a new key");
    for (const auto& link : links_)
        if (announces && link->is_usable())
            link->write(link->answer_bytes(0, LAN_TYPE_EXTENSION, LAN_WORD_OK,
                                           R"({"reqType":"local_key_update"})"));
}

std::string StandInWifiDevice::value(int dp) const {
    const std::lock_guard lock(mtx_);
    const auto it = values_.find(std::to_string(dp));
    return it == values_.end() ? "" : it->second;
}

int StandInWifiDevice::connections() const {
    const std::lock_guard lock(mtx_);
    return count_usable();
}

int StandInWifiDevice::accepted() const {
    const std::lock_guard lock(mtx_);
    return accepted_;
}

int StandInWifiDevice::faults() const {
    const std::lock_guard lock(mtx_);
    return faults_;
}

bool StandInWifiDevice::wait_connected(int timeout_ms) {
    std::unique_lock lock(mtx_);
    // The thread notifies at the end of each round, and the condition is checked before the first
    // wait, so an existing connection returns at once.
    return changed_.wait_for(lock, std::chrono::milliseconds(timeout_ms),
                             [&] { return count_usable() > 0; });
}

std::optional<LAMP_FRAME_S> StandInWifiDevice::wait_frame(uint32_t type, int timeout_ms) {
    std::unique_lock lock(mtx_);
    auto found = frames_.end();
    const auto has_come = [&] {
        // Finds the oldest of that type. The iterator stays valid below, since the mutex is held
        // from this check until the erase; frames of other types stay queued.
        found = std::ranges::find(frames_, type, &LAMP_FRAME_S::type);
        return found != frames_.end();
    };
    if (!changed_.wait_for(lock, std::chrono::milliseconds(timeout_ms), has_come))
        return std::nullopt;
    LAMP_FRAME_S frame = std::move(*found);
    frames_.erase(found);
    return frame;
}

void StandInWifiDevice::set_flag(bool& flag, bool on) {
    const std::lock_guard lock(mtx_);
    flag = on;
    // Without the wake, the thread would notice the flag only at its next event or broadcast.
    wake_.wake();
}

// During a power cut this only stores the wish, and open_sockets applies it when the power
// returns.
int StandInWifiDevice::refuse(bool on) {
    const std::lock_guard lock(mtx_);
    refuses_ = on;
    return open_sockets();
}

void StandInWifiDevice::mute(bool on) {
    set_flag(is_mute_, on);
}

void StandInWifiDevice::stop_reading(bool on) {
    set_flag(is_deaf_, on);
}

void StandInWifiDevice::wrong_answer(bool on) {
    set_flag(lies_, on);
}

void StandInWifiDevice::hang_up() {
    const std::lock_guard lock(mtx_);
    hang_up_all();
}

// Goes out as it is, without framing, also to links that are not usable yet.
void StandInWifiDevice::send_raw(std::string_view bytes) {
    const std::lock_guard lock(mtx_);
    for (const auto& link : links_) link->write(bytes);
}

std::string StandInWifiDevice::report_bytes(std::string_view json) {
    const std::lock_guard lock(mtx_);
    const auto link = std::ranges::find_if(links_, &LampLink::is_usable);
    // Builds the frame without sending it, but uses up a sequence number. With no usable link the
    // result is empty.
    return link == links_.end() ? "" : (*link)->report_bytes(++serial_, json);
}
