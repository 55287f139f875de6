#include "dp_engine/store/dp_eng_pid_table.h"

#include <atomic>
#include <optional>

#include "dp_engine/failure.h"
#include "runtime/log_call.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr char TABLE[] = "PID_TABLE_V2", OLD_TABLE[] = "PID_TABLE";
constexpr size_t PID_KEY_MAX = 64, PID_MAX = 16;  // each is stored with a NUL
constexpr size_t VALUE_BYTES = PID_KEY_MAX + 1 + PID_MAX + 1;

std::atomic<uint32_t> table_bytes = 0;

struct PID_RCD_VALUE_S {
    std::string pid_key;
    std::string pid;
};

std::optional<PID_RCD_VALUE_S> decode(std::string_view value) {
    if (value.size() != VALUE_BYTES) return std::nullopt;
    ByteReader in(value);
    return PID_RCD_VALUE_S{std::string(in.padded_text(PID_KEY_MAX + 1)),
                           std::string(in.padded_text(PID_MAX + 1))};
}

std::optional<PID_RCD_VALUE_S> read_entry(std::string_view rcd_key) {
    std::string value;
    return rcd_entry_kv_read(TABLE, rcd_key, value) == 0 ? decode(value) : std::nullopt;
}

int ask_cloud(const std::string& pid_key, std::string& pid) {
    const std::string body = R"({"key":)" + json_quoted(pid_key) + '}';
    PR_DEBUG("Will get pid from cloud, post_data:%s", body.c_str());
    JSON_PTR answer;
    if (const int ret = rori_iot_httpc_gw_common_post("rori.device.manufacturer.pid.get", "1.0",
                                                      body, {}, &answer))
        return DP_ENG_FAIL("Http get pid fail, ret:%d.", ret);
    PR_DEBUG("Start to analysis json data.");
    const std::string given = json_string(answer.get(), "productId");
    if (given.empty()) return DP_ENG_FAIL("Get productId from http json failed.");
    if (given.size() > PID_MAX)
        return DP_ENG_FAIL("Get pid success but out_buf_size is too short.");
    PR_DEBUG("Http get pid success, %s --> %s.", uni_printable(pid_key).c_str(),
             uni_printable(given).c_str());
    pid = given;
    return 0;
}

// The old table goes only when all of it is safe in the new one.
int take_over_old_table() {
    std::vector<std::string> keys;
    int ret = rcd_db_create(OLD_TABLE, table_bytes);
    if (ret == 0) ret = rcd_entry_keys_get(OLD_TABLE, keys);
    if (ret != 0) return DP_ENG_FAIL("PID_TABLE_V1 get number fail, ret:%d", ret);
    for (const std::string& key : keys) {
        std::string value;
        if (ret = rcd_entry_kv_read(OLD_TABLE, key, value); ret != 0) return ret;
        const std::optional<PID_RCD_VALUE_S> entry = decode(value);
        if (!entry) continue;
        PR_DEBUG("restore v1 --> v2  pid_key:%s pid:%s.", uni_printable(entry->pid_key).c_str(),
                 uni_printable(entry->pid).c_str());
        if (ret = dp_eng_pid_table_set(entry->pid_key, entry->pid); ret != 0) return ret;
    }
    ret = rcd_db_save_all();
    return ret == 0 ? rcd_db_drop(OLD_TABLE) : ret;
}

void log_all() {
    std::vector<std::string> keys;
    if (!tal_log_wanted(LOG_LEVEL_DEBUG) || rcd_entry_keys_get(TABLE, keys) != 0) return;
    PR_DEBUG(">>%s number:%zu", TABLE, keys.size());
    if (keys.empty()) return;
    PR_DEBUG("===============Start print all pid_key===============");
    for (const std::string& key : keys)
        if (const std::optional<PID_RCD_VALUE_S> entry = read_entry(key))
            PR_DEBUG("rcd_key:%s pid_key:%s pid:%s", key.c_str(),
                     uni_printable(entry->pid_key).c_str(), uni_printable(entry->pid).c_str());
    PR_DEBUG("===============Stop print all pid_key===============");
}

}  // namespace

int dp_eng_pid_table_init(int count) {
    // One more: an entry is replaced only where both values fit.
    table_bytes = uint32_t(count + 1) * uint32_t(VALUE_BYTES);
    if (const int ret = rcd_db_create(TABLE, table_bytes); ret != 0) {
        PR_ERR("gw pid table init fail.");
        return ret;
    }
    bool has_old = false;
    if (const int ret = rcd_db_is_exist(OLD_TABLE, has_old); ret != 0) {
        PR_ERR("check PID_TABLE_V1 exist fail.");
        return ret;
    }
    if (has_old) LOG_CALL(take_over_old_table());  // or again at the next start
    PR_DEBUG("create pid_table success. max_count:%d size:%u.", count, table_bytes.load());
    log_all();
    return 0;
}

int dp_eng_pid_table_get(std::string_view manu_name, std::string_view model, std::string& pid) {
    const std::string pid_key = std::string(manu_name).append("_").append(model);
    if (pid_key.size() >= PID_KEY_MAX)
        return DP_ENG_FAIL("Get pid but key buffer is too short, ret:%zu.", pid_key.size());
    PR_DEBUG("Will get pid by key:%s.", uni_printable(pid_key).c_str());
    const std::optional<PID_RCD_VALUE_S> entry = read_entry(__change_pidKey_to_rcdKey(pid_key));
    if (entry && entry->pid_key == pid_key) {
        pid = entry->pid;
        return 0;
    }
    if (ask_cloud(pid_key, pid) != 0) return DP_ENG_FAIL("Http get pid fail.");
    (void)dp_eng_pid_table_set(pid_key, pid);  // or the next device asks again
    return 0;
}

int dp_eng_pid_table_set(std::string_view pid_key, std::string_view pid) {
    ByteWriter value;
    value.padded_text(pid_key, PID_KEY_MAX).u8(0).padded_text(pid, PID_MAX).u8(0);
    const int ret =
        rcd_entry_kv_write(TABLE, __change_pidKey_to_rcdKey(pid_key), text_of(value.view()));
    const std::string key_text = uni_printable(pid_key), pid_text = uni_printable(pid);
    if (ret == 0)
        PR_DEBUG("Storage pid to rcd success, %s \t %s.", key_text.c_str(), pid_text.c_str());
    else
        PR_ERR("Storage pid to rcd fail, %s \t %s, ret:%d.", key_text.c_str(), pid_text.c_str(),
               ret);
    return ret;
}

int dp_eng_pid_table_remove(std::string_view pid_key) {
    const std::string rcd_key = __change_pidKey_to_rcdKey(pid_key);
    const std::string shown = uni_printable(pid_key);
    std::string value;
    const int ret = rcd_entry_kv_read(TABLE, rcd_key, value);
    if (ret == OPRT_NOT_FOUND) {
        PR_DEBUG("remove pid from pid_table fail, key not exist.key:%s.", shown.c_str());
        return 0;
    }
    if (ret != 0) {
        PR_ERR("read from pid_table db fail. key:%s.", shown.c_str());
        return ret;
    }
    const std::optional<PID_RCD_VALUE_S> entry = decode(value);
    if (!entry || entry->pid_key == pid_key) return rcd_entry_kv_delete(TABLE, rcd_key);
    PR_ERR("Failed to locate according to rcd_key:%s. because pid_key sto:%s != find:%s.",
           rcd_key.c_str(), uni_printable(entry->pid_key).c_str(), shown.c_str());
    return 0;
}

int dp_eng_pid_table_reopen() {
    LOG_CALL(rcd_db_drop(TABLE));
    return rcd_db_create(TABLE, table_bytes);
}

std::string __change_pidKey_to_rcdKey(std::string_view pid_key) {
    std::string rcd_key = uni_hex_to_ascs(uni_md5_digest(bytes_of(pid_key))).substr(0, RCD_KEY_LEN);
    PR_TRACE("__change_pidKey_to_rcdKey:pid_key[%s] rcd_key[%s].", uni_printable(pid_key).c_str(),
             rcd_key.c_str());
    return rcd_key;
}
