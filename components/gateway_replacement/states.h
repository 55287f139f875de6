// How far a restore and a job have come: kept over restarts, and asked by the rest
// of the gateway.
//
// The questions of other folders (their needs.h) are answered here, from memory. The
// store is read at the first use, which may be before the modules start. Any thread.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "gw_cntl/dp_types.h"
#include "gw_cntl/gw_cntl.h"
#include "rori_z3/needs/replacement.h"
#include "subdev/needs.h"

// A number in the key-value store, as text in 8 bytes. An absent one is 0.
class StoredState final {
public:
    explicit StoredState(const char* key) : key_(key) {}

    std::optional<int> read();  // none: the store can't tell now
    int get() { return read().value_or(0); }

    // On disk when they return 0, else as before. Writes wait for each other, reads
    // for none. `next` runs in that turn, and touches memory only.
    int set(int value);
    int change(const std::function<int(int present)>& next);

private:
    std::optional<int> load();
    int store(int value);

    static constexpr int UNREAD = -1;
    const char* const key_;
    std::mutex writing_;
    std::atomic<int> value_ = UNREAD;
};

// A text there, with its NUL.
int stored_text_write(std::string_view key, std::string_view text);
int stored_text_read(std::string_view key, std::string& text);

// --- the gateway

enum FLT_RPL_STAT_E {
    E_FLT_RPL_STAT_NORMAL = 0,
    E_FLT_RPL_STAT_BACKUP = 1,          // one is due
    E_FLT_RPL_STAT_RESTORE_STAGE1 = 2,  // the archive is fetched; nothing has changed yet
    E_FLT_RPL_STAT_RESTORE_STAGE2 = 3,  // it is kept, and each start installs it
    E_FLT_RPL_STAT_DONE = 4,            // until the cloud has heard it, as the next
    E_FLT_RPL_STAT_STAGE2_FAIL = 5,
};
StoredState& flt_rpl_stat();

StoredState& flt_self_rc_stat();  // 1: the restore is a self recovery

// While the home is only half there, no device is sent away and no backup is made.
enum FLT_LAST_STAT_E { E_LAST_STAT_NORMAL = 0, E_LAST_STAT_RECOVER = 1 };
StoredState& flt_last_stat();

void fault_replace_enable();
int fault_replace_stat_clear();
int fault_replace_upgrade_allow(const FW_UG_S& info);  // 1: yes

// Moves the extended state if it is `from`, and gives what it was.
uint8_t gw_ext_stat_move(GW_EXT_STAT_E from, GW_EXT_STAT_E to);

// The new radio's own address, which it loses in the take-over; for the final report.
int rori_gw_flt_rpl_ncp_mac_set(std::string_view mac);
int rori_gw_flt_rpl_ncp_mac_get(std::string& mac);
int rori_gw_flt_rpl_ncp_mac_delete();

// --- a device. A is the gateway that keeps the new one, B the one that prepares it.

enum DEV_RPL_STAT_E : uint8_t {
    DEV_RPL_STAT_NORMAL = 0,
    DEV_RPL_STAT_A = 1,
    DEV_RPL_STAT_TEMP = 2,    // B fetches A's network
    DEV_RPL_STAT_B_PRE = 3,   // B takes it over
    DEV_RPL_STAT_WAIT_B = 4,  // B waits for the device, without limit
    DEV_RPL_STAT_B = 5,       // B holds the device, or is on its way back
    DEV_RPL_STAT_MESH_A = 6,
    DEV_RPL_STAT_MESH_B = 7,
};
StoredState& dev_rpl_stat();

constexpr bool dev_replace_has_other_network(int stat) {
    return stat >= DEV_RPL_STAT_B_PRE && stat <= DEV_RPL_STAT_B;
}
int dev_replace_is_gw_b();

// Steps that have come and not ended yet; with them or a state, a job is under way.
std::atomic<int>& dev_replace_steps();
bool dev_replace_is_busy();

// The device that the job gives away or binds. Empty: none.
int dev_replace_new_dev_set(std::string_view dev_id);
std::string dev_replace_new_dev_get();

int dev_replace_ncp_mac_set(std::string_view mac);  // B's own
int dev_replace_ncp_mac_get(std::string& mac);
