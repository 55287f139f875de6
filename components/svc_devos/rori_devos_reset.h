// Leaving the home: unactivation, or a reset to the factory state.
//
//   gw_unregister({}) or gw_unactive({})   queued on "wq_system", before others
//     tells the cloud, the links and the store
//     "dev.reset" and "dev.reset.gw", which `reset_listen` hears
//     the application's reset callback, which ends the process
//     "dev_reboot", when it has returned all the same
//
// Requests that wait together end in one reset, that of the one that clears more.
// Call from any thread.
#pragma once

#include <functional>
#include <string_view>

#include "svc_rori_cloud/needs.h"

// Each of them ends the home: what a module keeps of it goes, so that the next family finds
// nothing. Only the sub-devices with their groups and rules stay after an unactivation, until
// the next home's lists come.
enum GW_RESET_TYPE_E {
    GW_RESET_LOCAL_FACTORY = 0,
    GW_RESET_REMOTE_UNACTIVE = 1,
    GW_RESET_LOCAL_UNACTIVE = 2,
    GW_RESET_REMOTE_FACTORY = 3,
    // While the gateway starts: the stored data doesn't fit the firmware. The reset callback
    // while it is being activated: the cloud tells of a reset that was missed.
    GW_RESET_DATA_FACTORY = 4,
    GW_RESET_CLOUD_FACTORY = 5,  // that same reset, told to the listeners
    GW_RESET_CUT_UNACTIVE = 6,  // while the gateway starts: a power cut had ended one in the middle
};

struct RESET_KIND_S {
    bool to_factory;  // nothing stays
    bool by_cloud;    // which needn't be told of it
    bool goes_on;     // the process doesn't end: the next home begins in it
};
constexpr RESET_KIND_S RESET_KINDS[] = {
    {.to_factory = true, .by_cloud = false, .goes_on = false},   // GW_RESET_LOCAL_FACTORY
    {.to_factory = false, .by_cloud = true, .goes_on = false},   // GW_RESET_REMOTE_UNACTIVE
    {.to_factory = false, .by_cloud = false, .goes_on = false},  // GW_RESET_LOCAL_UNACTIVE
    {.to_factory = true, .by_cloud = true, .goes_on = false},    // GW_RESET_REMOTE_FACTORY
    {.to_factory = true, .by_cloud = false, .goes_on = true},    // GW_RESET_DATA_FACTORY
    {.to_factory = true, .by_cloud = true, .goes_on = true},     // GW_RESET_CLOUD_FACTORY
    {.to_factory = false, .by_cloud = true, .goes_on = true},    // GW_RESET_CUT_UNACTIVE
};
// A number that is none of them counts as the first.
constexpr const RESET_KIND_S& reset_kind(int type) {
    return RESET_KINDS[type >= 0 && type <= GW_RESET_CUT_UNACTIVE ? type : 0];
}

// The listeners run one after the other in the order of their coming, in the thread that
// leaves the home. `desc` as for ty_subscribe_event: use this door and not the events, whose
// data pointer carries the number itself.
int reset_listen(std::string_view desc, std::function<void(GW_RESET_TYPE_E)> on_reset);
void reset_tell(GW_RESET_TYPE_E type);

int gw_unregister(const GW_RESET_REQ_S& request);  // to the factory state
// gw_unactive, the other way out, is declared in needs.h of the cloud connection.

// The reset itself, for the queued requests: changes the records, tells nobody
// in this process. `lazy`: the cloud learns of it from the next activation.
int gw_reset(int type, int lazy);

// `reset_tell` for the device OS. After a power cut in the middle, `devos_reset_resume` tells
// those who listen by then.
void devos_reset_tell(GW_RESET_TYPE_E type);

// While the device OS starts: a power cut has ended a reset before all had heard of it, or
// the identity was changed before anybody listened. So they hear of it now.
void devos_reset_resume();

// The last step of a reset to the factory state, when nobody asks the cloud any more:
// the home's keys leave the flash. After a power cut the next start does it.
void devos_forget_keys();

// The start of a remote-reboot service, run once while the core starts. 0
// when there is none.
void rori_devos_rmt_reboot_hook_set(std::function<int()> hook);
int rori_devos_rmt_reboot_hook_run();
