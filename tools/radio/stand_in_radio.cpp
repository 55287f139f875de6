/*
 * Runs the radio on one thread: serve() reads the line, lets run_pass() feed the co-processor and
 * the due timers under the world's mutex, and then writes, tells and saves without it. Public
 * calls come from other threads; they take the same mutex, read the current run or alter it
 * through change(), which also wakes the thread. Waits sleep on a condition that the passes
 * signal. start() builds a fresh run, loads it from the file and only then hands it to the thread;
 * stop() joins the thread before it writes the file a last time.
 */
#include "tools/radio/stand_in_radio.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

#include "runtime/plat_clock.h"
#include "runtime/types.h"
#include "tools/radio/ota_client.h"
#include "tools/radio/radio_file.h"
#include "tools/radio/world.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t DEVICES_MAX = 999, UNREAD_MAX = 20000;
constexpr int64_t SAVE_REAL_MS = 1000;
constexpr int64_t GLANCE_REAL_MS = 10;  // at the line's time-outs, and at a clock set by hand
constexpr uint16_t FIRMWARE_IMAGE_TYPE = 0x0001;

// Not synced: this survives the end of its process, and a stalled radio would
// look like a dead one.
void save(const std::string& path, const std::string& text) {
    // Written beside the old file and renamed only after a good flush, so a write that breaks off
    // leaves the last whole text in place.
    const std::string fresh = path + ".new";
    std::error_code failure;  // the next change tries again
    if (std::ofstream(fresh) << text << std::flush) fs::rename(fresh, path, failure);
}

int load(const std::string& path, RADIO_CHIP_S& chip) {
    std::ifstream file(path);
    // No file means a first start: the chip stays as make_run() set it up.
    if (!file) return 0;
    std::ostringstream text;
    text << file.rdbuf();
    return radio_file_load(text.str(), chip);
}

void mark_changed(RADIO_RUN_S& run) {
    // Later changes don't move the time that the first one set, or steady traffic would put off
    // the save for good. Changes at 0, 400 and 900 ms share one save at about 1000 ms.
    if (!run.save_real_ms) run.save_real_ms = RADIO_INSTANT_S::now().real_ms + SAVE_REAL_MS;
}

// What one pass leaves to do without the lock.
struct PASS_S {
    RADIO_BYTES to_write;
    std::vector<std::string> to_tell;
    // Empty when no save is due.
    std::string to_save;
    int64_t wait_real_ms = GLANCE_REAL_MS;
};

// Needs the mutex held. Input goes in before the timers run and output is fetched last, so answers
// to both leave in the same pass.
PASS_S run_pass(RADIO_RUN_S& run, RADIO_BYTES bytes, const RADIO_INSTANT_S& looked) {
    PASS_S pass;
    radio_add_noise(run.noise, bytes);
    // Checked before the insert, so one read may go beyond the limit; further bytes are then
    // dropped until a thaw empties the buffer.
    if (run.unread.size() < UNREAD_MAX)
        run.unread.insert(run.unread.end(), bytes.begin(), bytes.end());
    // While frozen, input piles up in `unread` and nothing is given out, but the devices' timers
    // below go on.
    if (!run.frozen && !run.unread.empty()) {
        run.coprocessor.take(std::exchange(run.unread, {}));
        mark_changed(run);
    }
    if (run.chip.air.time.run_due()) mark_changed(run);
    if (!run.frozen) pass.to_write = run.coprocessor.give(looked);
    radio_add_noise(run.noise, pass.to_write);

    pass.to_tell = std::exchange(run.lines, {});
    if (run.save_real_ms && looked.real_ms >= *run.save_real_ms) {
        run.save_real_ms.reset();
        pass.to_save = radio_file_text(run.chip);
    }
    if (const auto next_ms = run.chip.air.time.next_ms()) {
        const int64_t left_ms = *next_ms - plat_now_ms();
        // An overdue timer gives 0, so the next pass follows at once. A distant one is approached
        // in slices of at most 10 real ms, because the clock may be set in the meantime.
        pass.wait_real_ms = left_ms > 0 ? std::min(plat_real_ms(left_ms), GLANCE_REAL_MS) : 0;
    }
    return pass;
}

void serve(RADIO_WORLD_S& st) {
    std::string saved;
    while (true) {
        // Taken before the read and the wait for the lock, so a long wait doesn't make it later.
        const RADIO_INSTANT_S looked = RADIO_INSTANT_S::now();
        RADIO_BYTES bytes = st.line.read();
        std::unique_lock lock(st.mtx);
        // Looked at under the mutex, where stop() clears it; nothing is handled after that.
        if (!st.running) return;
        PASS_S pass = run_pass(*st.run, std::move(bytes), looked);
        lock.unlock();

        st.line.write(pass.to_write);
        // Comes with every pass, since the waiting conditions may depend on anything that a pass
        // can change.
        st.changed.notify_all();
        // Told without the mutex, so the callback may itself ask the radio for its state.
        if (st.options.tell)
            for (const std::string& line : pass.to_tell) st.options.tell(line);
        // A change that leaves the text the same writes nothing. `saved` starts empty, so the
        // first text due is written.
        if (!pass.to_save.empty() && pass.to_save != saved)
            save(st.file, saved = std::move(pass.to_save));
        st.line.wait(pass.wait_real_ms);
    }
}

std::unique_ptr<RADIO_RUN_S> make_run(RADIO_WORLD_S& st, const RADIO_OPTIONS_S& options) {
    auto run = std::make_unique<RADIO_RUN_S>();
    RADIO_AIR_S& air = run->chip.air;
    air.random.seed(options.seed);
    air.join_gap_ms = options.join_gap_ms;
    air.lock_salt = options.lock_salt;
    air.first_number = options.first_number;
    // The reference to `lines` holds because the run lies on the heap: moving the unique_ptr
    // doesn't move it.
    air.tell = [&lines = run->lines](std::string line) { lines.push_back(std::move(line)); };
    // Only for code that runs with the mutex held, which it gives up during the job and has again
    // afterwards. Other threads may change the run in between.
    air.unlocked = [&st](const std::function<void()>& job) {
        st.mtx.unlock();
        job();
        st.mtx.lock();
    };
    run->called = options.called;
    // A generator of its own, apart from that of the air, though both start from the same seed.
    run->noise.random.seed(options.seed);
    run->chip.firmware = {options.firmware, options.protocol, options.stack_type};
    // Draws from the air's generator, so it must come after the seeding.
    radio_choose_eui(run->chip);
    return run;
}

// Changes the radio from another thread than its own.
template <class Change>
auto change(RADIO_WORLD_S& st, Change make) {
    const std::lock_guard lock(st.mtx);
    const auto result = make(*st.run);
    mark_changed(*st.run);
    // Cuts the thread's wait short, so what the change has caused goes out now.
    if (st.running) st.line.wake();
    return result;
}

template <class Change>
int change_device(RADIO_WORLD_S& st, std::string_view device, Change make) {
    return change(st, [&](RADIO_RUN_S& run) {
        RADIO_NODE_S* node = radio_find_device(run, device);
        if (!node) return OPRT_NOT_FOUND;
        // A change that returns nothing counts as a success and gives 0.
        if constexpr (std::is_void_v<decltype(make(*node))>) {
            make(*node);
            return 0;
        } else {
            return make(*node);
        }
    });
}

bool wait_for_device(RADIO_WORLD_S& st, std::string_view device, int timeout_ms,
                     const std::function<bool(RADIO_NODE_S&)>& ready) {
    std::unique_lock lock(st.mtx);
    // The condition is tried at once and again after each signal, with the mutex held. At the
    // time-out its last result counts.
    return st.changed.wait_for(lock, std::chrono::milliseconds(timeout_ms), [&] {
        RADIO_NODE_S* node = radio_find_device(*st.run, device);
        return node && ready(*node);
    });
}

}  // namespace

RADIO_NODE_S* radio_find_device(RADIO_RUN_S& run, std::string_view device) {
    // An exact id wins, then a name or the id that `called` gives, then the start of an id if just
    // one device has it. With ids "a1" and "a2", "a" finds none. The caller holds the mutex, also
    // while `called` runs.
    std::deque<RADIO_NODE_S>& nodes = run.chip.air.nodes;
    // Without the people's names, which take a look at all that the home has.
    const auto exact = std::ranges::find(nodes, device, &RADIO_NODE_S::id);
    if (exact != nodes.end()) return &*exact;
    const std::string called = run.called ? run.called(device) : "";
    RADIO_NODE_S* found = nullptr;
    int count = 0;
    for (RADIO_NODE_S& node : nodes) {
        if (node.name == device || node.id == called) return &node;
        // Every id starts with an empty text, so that must not count as a match.
        if (device.empty() || !node.id.starts_with(device)) continue;
        found = &node;
        count++;
    }
    return count == 1 ? found : nullptr;
}

// Made from the old one too, since the random numbers repeat with each start.
void radio_choose_eui(RADIO_CHIP_S& chip) {
    constexpr uint64_t SET_LOCALLY = 0x0200'0000'0000'0000;
    // The step is 1 to 0xFFFFFF, so the new serial always differs from the old one, even when the
    // sum wraps. From serial 0, a draw of 5 gives 6, and the bytes 06 00 00 00 00 00 00 02.
    const uint32_t serial = ByteReader(chip.next_eui).le32() + 1 + chip.air.random() % 0xFFFFFF;
    chip.next_eui = ByteReader(ByteWriter().le(SET_LOCALLY | serial, 8).view()).array<8>();
}

StandInRadio::StandInRadio() : st_(std::make_unique<RADIO_WORLD_S>()) {
    // Gives calls before start() a run to work on; start() replaces it.
    st_->run = make_run(*st_, {});
}

StandInRadio::~StandInRadio() {
    stop();
}

int StandInRadio::start(const std::string& dir, const RADIO_OPTIONS_S& options) {
    stop();
    std::error_code failure;
    fs::create_directories(dir, failure);
    if (failure) return OPRT_COM_ERROR;
    const std::string file = fs::path(dir) / "radio.json";
    auto run = make_run(*st_, options);
    // Loaded before the power comes on, so the co-processor starts with what was kept. If this or
    // the port fails, the radio stays stopped with its former run.
    if (const int ret = load(file, run->chip)) return ret;
    run->coprocessor.power_on();
    const std::string port =
        options.port.empty() ? (fs::path(dir) / "port").string() : options.port;
    if (const int ret = st_->line.open(port)) return ret;

    const std::lock_guard lock(st_->mtx);
    st_->run = std::move(run);
    st_->file = file;
    st_->options = options;
    // The path in use replaces an empty option, for port() to return.
    st_->options.port = port;
    st_->running = true;
    // Started with the mutex held, so its first pass waits until all the fields are set.
    st_->thread = std::thread(serve, std::ref(*st_));
    return 0;
}

void StandInRadio::stop() {
    std::unique_lock lock(st_->mtx);
    // Makes a second stop, or one before any start, do nothing.
    if (!std::exchange(st_->running, false)) return;
    st_->line.wake();
    // The thread needs the mutex to see that it should end, so joining with it held would hang.
    lock.unlock();
    st_->thread.join();
    st_->line.close();

    lock.lock();
    // Done before the text is made, so the file shows a radio that has lost its power. The run
    // stays, and state() still works.
    st_->run->coprocessor.power_on();
    const std::string text = radio_file_text(st_->run->chip);
    lock.unlock();
    save(st_->file, text);
}

void StandInRadio::power_cut() {
    change(*st_, [](RADIO_RUN_S& run) {
        run.coprocessor.power_on();
        return 0;
    });
}

std::string StandInRadio::port() const {
    const std::lock_guard lock(st_->mtx);
    return st_->options.port;
}

std::string StandInRadio::pair(std::string_view kind) {
    const auto row = radio_kind(kind);
    return row ? pair(*row) : "";
}

std::string StandInRadio::pair(const RADIO_DEVICE_S& own) {
    return change(*st_, [&](RADIO_RUN_S& run) {
        if (run.chip.air.nodes.size() >= DEVICES_MAX) return std::string();
        RADIO_NODE_S& node = device_add(run.chip.air, own);
        device_look_for_network(node);
        return node.id;
    });
}

bool StandInRadio::wait_joined(std::string_view device, int timeout_ms) {
    return wait_for_device(*st_, device, timeout_ms,
                           [](RADIO_NODE_S& node) { return device_state(node).joined; });
}

int StandInRadio::press(std::string_view device, uint8_t endpoint) {
    return change_device(*st_, device, [&](auto& node) { return device_press(node, endpoint); });
}

int StandInRadio::set(std::string_view device, RADIO_ATTR_S at, std::span<const uint8_t> value) {
    return change_device(*st_, device, [&](auto& node) { return device_set(node, at, value); });
}

std::optional<RADIO_BYTES> StandInRadio::get(std::string_view device, RADIO_ATTR_S at) const {
    const std::lock_guard lock(st_->mtx);
    RADIO_NODE_S* node = radio_find_device(*st_->run, device);
    const RADIO_SLOT_S* slot = node ? device_slot(*node, at) : nullptr;
    if (!slot) return std::nullopt;
    return slot->value.bytes;
}

int StandInRadio::send(std::string_view device, const RADIO_FRAME_S& frame) {
    // Checked before the device is looked up, so a frame that is too long gives this even for an
    // unknown device.
    if (frame.bytes.size() > RADIO_FRAME_MAX) return OPRT_INVALID_PARM;
    return change_device(*st_, device, [&](auto& node) { air_send(node, frame); });
}

int StandInRadio::power(std::string_view device, bool on) {
    return change_device(*st_, device, [&](auto& node) { device_power(node, on); });
}

int StandInRadio::leave(std::string_view device) {
    return change_device(*st_, device, device_leave);
}

int StandInRadio::rejoin(std::string_view device, bool new_node_id) {
    return change_device(*st_, device, [&](RADIO_NODE_S& node) {
        // `new_node_id` counts only for a device that is still joined.
        node.joined ? air_rejoin(node, new_node_id) : device_look_for_network(node);
    });
}

int StandInRadio::carry(std::string_view device, StandInRadio& to) {
    std::string text;
    const int ret = change_device(*st_, device, [&](RADIO_NODE_S& node) {
        // The order matters: the counter is cleared before the text is made, so the copy forgets
        // it too, while power and membership go only afterwards, so the copy keeps them as they
        // were.
        node.counter_seen = 0;
        text = radio_file_device_text(node);
        device_power(node, false);
        node.joined = node.looking = false;
    });
    if (ret != 0) return ret;
    // The first radio's mutex is free again by now; holding both could lock up two radios that
    // carry to each other.
    return change(*to.st_, [&](RADIO_RUN_S& run) {
        radio_file_device_load(text, run.chip.air);
        return 0;
    });
}

std::optional<RADIO_FRAME_S> StandInRadio::wait_frame(std::string_view device, uint16_t cluster,
                                                      int timeout_ms) {
    std::optional<RADIO_FRAME_S> frame;
    wait_for_device(*st_, device, timeout_ms, [&](RADIO_NODE_S& node) {
        const auto found = std::ranges::find(node.inbox, cluster, &RADIO_FRAME_S::cluster);
        if (found == node.inbox.end()) return false;
        // The condition itself takes the frame out, so the next wait gets the one after it. It
        // isn't tried again once it is true.
        frame = std::move(*found);
        node.inbox.erase(found);
        return true;
    });
    return frame;
}

void StandInRadio::on_frame(std::string_view device,
                            std::function<bool(const RADIO_FRAME_S&)> handler) {
    change_device(*st_, device, [&](auto& node) { node.handler = std::move(handler); });
}

RADIO_STATE_S StandInRadio::state() const {
    const std::lock_guard lock(st_->mtx);
    RADIO_STATE_S state;
    st_->run->coprocessor.describe(state);
    state.busy = chip_is_busy(st_->run->chip.session);
    // Copied under the same lock as the co-processor's part, so both show one moment.
    for (const auto& node : st_->run->chip.air.nodes) state.devices.push_back(device_state(node));
    return state;
}

std::optional<RADIO_DEVICE_STATE_S> StandInRadio::state(std::string_view device) const {
    const std::lock_guard lock(st_->mtx);
    const RADIO_NODE_S* node = radio_find_device(*st_->run, device);
    if (!node) return std::nullopt;
    return device_state(*node);
}

int StandInRadio::fault(std::string_view json) {
    return change(*st_, [&](RADIO_RUN_S& run) { return radio_apply_faults(run, json); });
}

std::string StandInRadio::firmware(uint16_t version, size_t size) {
    return radio_ota_file(FIRMWARE_IMAGE_TYPE, version, radio_firmware_image(version, size));
}

std::string StandInRadio::device_image(uint32_t version, size_t size) {
    return radio_device_image(version, size);
}
