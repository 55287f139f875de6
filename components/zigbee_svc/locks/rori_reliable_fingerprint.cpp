#include "zigbee_svc/locks/rori_reliable_fingerprint.h"

#include <numeric>

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/dp_record.h"
#include "rori_z3/z3_work.h"
#include "runtime/hex_text.h"
#include "runtime/number_text.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "zigbee_svc/locks/lock_session.h"
#include "zigbee_svc/locks/password_sync.h"
#include "zigbee_svc/locks/rori_encrypt.h"

namespace {

constexpr size_t ID_CHARS = 16;
constexpr size_t TASKS_MAX = 51;
constexpr size_t FILE_MIN_DIGITS = 256;
constexpr size_t FILE_MAX_DIGITS = 2 * UINT16_MAX;
constexpr size_t BLOCK_MAX_BYTES = 48;
constexpr size_t RESULT_MIN_BYTES = 4;
enum MODE_E : uint8_t { MODE_BYTES = 0, MODE_DIGITS = 1 };

constexpr int64_t FIRST_TASK_MS = 5000;
constexpr int64_t RETRY_MS = 15'000;
constexpr int64_t NEXT_TASK_MS = 30'000;
constexpr int64_t SILENCE_MS = 45'000;
constexpr int64_t SYNC_AFTER_COMMAND_MS = 60'000;
constexpr uint32_t SYNC_PERIOD_S = 3600;

struct FINGER_TASK_S {
    std::string dev_id;  // the lock's id, perhaps with more behind it
    uint16_t finger_id = 0;
    uint32_t effective_time = 0;
    uint32_t invalid_time = 0;

    std::string lock_id() const { return dev_id.substr(0, ID_CHARS); }
};

struct TRANSFER_S {
    FINGER_TASK_S task;
    std::string digits;
    std::vector<uint8_t> bytes;
    uint32_t token = 0;  // the lock names it in each request
};

void ty_finger_sync_config_cb();
void ty_finger_task_run_cb();
void ty_finger_timeout_cb();

struct STATE_S {
    std::mutex mtx;                    // guards the next four
    std::vector<FINGER_TASK_S> tasks;  // oldest first
    std::optional<TRANSFER_S> transfer;
    bool busy = false;  // from the first task until a run finds none
    bool added_by_dp = false;

    SyncSchedule schedule;
    Z3Timer sync{[] { (void)z3_cloud_post(ty_finger_sync_config_cb); }};  // that logs
    Z3Timer run{[] { (void)z3_cloud_post(ty_finger_task_run_cb); }};
    Z3Timer timeout{ty_finger_timeout_cb};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void plan_sync(STATE_S& st) {
    st.sync.start(int64_t(st.schedule.next_delay_s(SYNC_PERIOD_S)) * 1000);
}

// --- tasks

int ty_finger_task_push(const FINGER_TASK_S& task, bool by_dp) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    std::erase_if(st.tasks, [&](const FINGER_TASK_S& older) {
        return older.finger_id == task.finger_id && older.lock_id() == task.lock_id();
    });
    if (st.tasks.size() >= TASKS_MAX) {
        lock.unlock();
        PR_ERR("finger task queue is already full");
        return OPRT_COM_ERROR;
    }
    st.tasks.push_back(task);
    st.busy = true;
    st.added_by_dp |= by_dp;
    st.run.start(FIRST_TASK_MS);
    return 0;
}

std::optional<uint32_t> time_member(const cJSON* item, const char* name) {
    return number_of_text<uint32_t>(json_string(item, name));
}

std::optional<FINGER_TASK_S> ty_finger_task_parse(const cJSON* item) {
    const std::string mac = json_string(item, "mac");
    const int finger_id = json_int(item, "sn", -1);
    const auto from = time_member(item, "effectiveTime"), until = time_member(item, "invalidTime");
    if (mac.size() < ID_CHARS || finger_id < 0 || finger_id > UINT16_MAX || !from || !until)
        return std::nullopt;
    return FINGER_TASK_S{mac.substr(0, DEV_ID_LEN), uint16_t(finger_id), *from, *until};
}

bool is_busy() {
    const std::lock_guard lock(state().mtx);
    return state().busy;
}

int ty_finger_list_sync() {
    if (!gw_encrypt_has_devices(ENCRYPT_CTX_RORI)) {
        PR_DEBUG("gw don't have encrypt dev, don't need sync");
        return 0;
    }
    if (is_busy()) {
        PR_DEBUG("task is running");
        return 0;
    }
    JSON_PTR list;
    const std::string body = R"({"devId":)" + json_quoted(get_gw_dev_id()) + '}';
    if (const int ret =
            lock_cloud_request("rori.device.lock.finger.distributed.list", body, &list)) {
        PR_ERR("ty_finger_get_list_req:%d", ret);
        return OPRT_ENCRYPT_SYNC_CLOUD;
    }
    for (const cJSON* item = list ? list->child : nullptr; item; item = item->next)
        if (const auto task = ty_finger_task_parse(item))
            (void)ty_finger_task_push(*task, false);  // the next list has it again
    return 0;
}

void ty_finger_sync_config_cb() {
    const int stat = get_gw_nw_stat();
    if (stat != NET_CLOUD) PR_DEBUG("nw_stat error:%d", stat);
    if (stat == NET_CLOUD && ty_finger_list_sync() == 0) return plan_sync(state());
    state().sync.start(int64_t(SYNC_PERIOD_S) * 1000);
}

// --- a transfer

std::optional<TRANSFER_S> ty_finger_get_file_req(const FINGER_TASK_S& task) {
    JSON_PTR answer;
    const std::string body = R"({"mac":)" + json_quoted(task.dev_id) + R"(,"sn":)" +
                             std::to_string(task.finger_id) + '}';
    const int ret = lock_cloud_request("rori.device.lock.finger.distributed.get", body, &answer);
    std::string digits = ret == 0 && cJSON_IsString(answer.get()) ? answer->valuestring : "";
    if (digits.size() < FILE_MIN_DIGITS || digits.size() > FILE_MAX_DIGITS ||
        !is_hex_text(digits)) {
        PR_ERR("ty_finger_get_file_req:%d, no file in %zu characters", ret, digits.size());
        return std::nullopt;
    }
    digits.resize(digits.size() / 2 * 2);
    return TRANSFER_S{task, digits, uni_ascs_to_hex(digits), uni_random_u32()};
}

uint32_t ty_finger_file_sum(std::span<const uint8_t> file) {
    return std::accumulate(file.begin(), file.end(), uint32_t{0});
}

int rori_reliable_finger_start(const TRANSFER_S& transfer) {
    const FINGER_TASK_S& task = transfer.task;
    ByteWriter out;
    out.be16(0).u8(0).le32(transfer.token).be16(task.finger_id);
    out.be32(task.effective_time).be32(task.invalid_time).be16(uint16_t(transfer.bytes.size()));
    out.be32(ty_finger_file_sum(transfer.bytes))
        .be32(ty_finger_file_sum(bytes_of(transfer.digits)));
    return gw_process_cmd({.dev_id = task.lock_id(),
                           .cmd = RELIABLE_FINGER_START,
                           .data = out.take(),
                           .encrypt = LOCK_ENCRYPTED});
}

// Runs never overlap, so no second transfer begins while the cloud is asked.
void ty_finger_task_run_cb() {
    STATE_S& st = state();
    const bool has_cloud = get_gw_nw_stat() == NET_CLOUD;
    std::unique_lock lock(st.mtx);
    if (!has_cloud || st.transfer) return st.run.start(RETRY_MS);
    if (st.tasks.empty()) {
        st.busy = false;
        if (std::exchange(st.added_by_dp, false)) return st.sync.start(SYNC_AFTER_COMMAND_MS);
        lock.unlock();
        return plan_sync(st);
    }
    const FINGER_TASK_S task = st.tasks.back();
    st.tasks.pop_back();
    const size_t left = st.tasks.size();
    lock.unlock();

    PR_DEBUG("left task cnt:%d", int(left));
    PR_DEBUG("cur task:[%s] ID(0x%04x) 0x%08x ~ 0x%08x", uni_printable(task.dev_id).c_str(),
             task.finger_id, unsigned(task.effective_time), unsigned(task.invalid_time));
    const std::optional<TRANSFER_S> transfer = ty_finger_get_file_req(task);
    if (!transfer) return st.run.start(RETRY_MS);
    lock.lock();
    st.transfer = transfer;
    st.timeout.start(plat_peer_ms(SILENCE_MS));
    lock.unlock();
    if (rori_reliable_finger_start(*transfer) != 0)
        PR_ERR("rori_reliable_finger_start err, wait timeout");
}

void ty_finger_cur_reset(STATE_S& st) {
    st.transfer.reset();
    st.timeout.stop();
    st.run.start(NEXT_TASK_MS);
}

void ty_finger_timeout_cb() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.transfer) return;
    const FINGER_TASK_S task = st.transfer->task;
    ty_finger_cur_reset(st);
    lock.unlock();
    PR_ERR("[%s] ID(0x%04x) send time out", uni_printable(task.dev_id).c_str(), task.finger_id);
}

struct BLOCK_REQUEST_S {
    uint16_t seq;
    uint8_t mode;
    uint32_t token;
    uint16_t finger_id;
    uint16_t offset;
    uint8_t size;
};

// Empty: the request is not to be served.
std::span<const uint8_t> ty_finger_block_read(const STATE_S& st, std::string_view dev_id,
                                              const BLOCK_REQUEST_S& request) {
    if (!st.transfer || request.mode > MODE_DIGITS || request.size > BLOCK_MAX_BYTES) return {};
    const TRANSFER_S& transfer = *st.transfer;
    if (transfer.task.lock_id() != dev_id || transfer.token != request.token ||
        transfer.task.finger_id != request.finger_id)
        return {};
    ByteReader file(request.mode == MODE_DIGITS ? bytes_of(transfer.digits) : transfer.bytes);
    file.skip(request.offset);
    return file.bytes(std::min<size_t>(request.size, file.left()));
}

}  // namespace

int rori_reliable_finger_init() {
    plan_sync(state());
    return 0;
}

int rori_reliable_finger_task_add(std::string_view dev_id, std::span<const uint8_t> record) {
    ByteReader in(record);
    in.skip(Z3_DP_HEAD_BYTES);
    const FINGER_TASK_S task = {std::string(dev_id), in.be16(), in.be32(), in.be32()};
    if (!in.ok()) return OPRT_INVALID_PARM;
    PR_DEBUG("[%s]add ID(0x%04x) 0x%08x ~ 0x%08x", task.dev_id.c_str(), task.finger_id,
             unsigned(task.effective_time), unsigned(task.invalid_time));
    return ty_finger_task_push(task, true);
}

int rori_reliable_finger_block_data_rep(const DEV_IF_S& dev, std::span<const uint8_t> payload) {
    ByteReader in(payload);
    const BLOCK_REQUEST_S request = {in.be16(), in.u8(), in.le32(), in.be16(), in.be16(), in.u8()};
    if (!in.ok()) return OPRT_INVALID_PARM;

    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto block = ty_finger_block_read(st, dev.id, request);
    const bool is_served = !block.empty();
    ByteWriter out;
    out.be16(request.seq).u8(request.mode).u8(!is_served);
    if (is_served) {
        out.be16(request.finger_id).be16(request.offset).u8(uint8_t(block.size())).bytes(block);
        st.timeout.start(plat_peer_ms(SILENCE_MS));
    }
    const bool is_running = st.transfer.has_value();
    const FINGER_TASK_S task = is_running ? st.transfer->task : FINGER_TASK_S{};
    const size_t file_size = is_running ? st.transfer->bytes.size() : 0;
    lock.unlock();

    if (!is_served) {
        PR_ERR("invaild rori_reliable_finger_block_data_rep");
        PR_DEBUG("g_cur_info.task_run_flag = %d, g_task.cur_task.dev_id = %s, g_task.random = ***",
                 is_running, uni_printable(task.dev_id).c_str());
        PR_DEBUG(
            "g_task.cur_task.finger_id = 0x%04x, offset = %d, size = %d, g_task.file_size = %d",
            task.finger_id, request.offset, request.size, int(file_size));
    }
    return gw_process_cmd({.dev_id = dev.id,
                           .cmd = RELIABLE_FINGER_BLOCK,
                           .data = out.take(),
                           .encrypt = LOCK_ENCRYPTED,
                           .keep_seq = true});
}

int rori_reliable_finger_send_result(const DEV_IF_S& dev, std::span<const uint8_t> payload) {
    if (payload.size() < RESULT_MIN_BYTES) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.transfer || st.transfer->task.lock_id() != dev.id) return 0;
    ty_finger_cur_reset(st);
    lock.unlock();
    PR_DEBUG("finger send success");
    return 0;
}
