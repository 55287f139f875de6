#include "tal_zigbee_host_slabs/files/zone_writer.h"

#include <functional>
#include <mutex>
#include <utility>

#include "runtime/job_thread.h"
#include "runtime/queue_timer.h"
#include "tal_zigbee_host_slabs/files/table_files.h"

namespace {

constexpr int64_t AGAIN_MS = 60'000;

using WRITE = std::function<int()>;

void write_waiting();

struct STATE_S {
    std::mutex file_mtx;  // held while the file is written or read; taken before `mtx`
    std::mutex mtx;       // guards the next
    WRITE waiting;        // the newest change that is not on disk yet
    const JobThread thread{{.stack_size = 8192, .priority = 3, .name = "zone_writer"}};
    QueueTimer timer{thread.handle(), write_waiting};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int write_later(WRITE write) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.waiting = std::move(write);
    lock.unlock();
    st.timer.within(0);
    return 0;
}

void write_waiting() {
    STATE_S& st = state();
    const std::lock_guard file_lock(st.file_mtx);
    std::unique_lock lock(st.mtx);
    WRITE write = std::exchange(st.waiting, nullptr);
    lock.unlock();
    if (!write || write() == 0) return;
    lock.lock();
    if (!st.waiting) st.waiting = std::move(write);
    st.timer.within(AGAIN_MS);
}

}  // namespace

int zone_writer_save(std::span<const TAL_ZG_IAS_TABLE_S> entries) {
    return write_later([zones = std::vector(entries.begin(), entries.end())] {
        return rori_gw_host_iaszone_table_save_cb(zones);
    });
}

int zone_writer_clear() {
    return write_later(rori_gw_host_iaszone_table_clear_cb);
}

std::vector<TAL_ZG_IAS_TABLE_S> zone_writer_load() {
    write_waiting();
    return rori_gw_host_iaszone_table_load_cb();
}
