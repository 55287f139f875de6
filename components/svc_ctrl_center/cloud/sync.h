// When the mirror is fetched anew from the cloud.
//
// A sync takes rooms, products (only when it is forced), devices, what is shown, and icons,
// between "cc_sync" 1 and 2. One that fails tells 3 and comes again after 1, 4 and 10
// minutes, and up to one more. The first is forced, and force stays until a forced run
// completes. Nothing is synced while the home is not active (ability.h).
//
// Call from any thread: the calls start a timer or post a job. A kind of sync that is
// waiting for its turn is not posted again.
#pragma once

#include <cstdint>
#include <span>
#include <string>

int rori_ctrl_sync_init();
int rori_ctrl_sync_uninit();
void ctrl_sync_forget();  // at a reset

// `times`: the retries that it has had.
int rori_ctrl_sync_all_info(uint32_t delay_ms, int times);
int rori_ctrl_force_sync_all_info(uint32_t delay_ms, int times);
int rori_ctrl_sync_room(uint32_t delay_ms);

// For the result of a fetch that nobody else repeats: logs a failure, and lets a sync make up
// for it, one to two minutes later and with its retries, unless one is due. In a job (lanes.h);
// one whose home has ended asks for nothing. A sync must not call it for its own steps.
void ctrl_sync_after(const char* call, int result);

// Makes the home active, stores that, and syncs. In a job (lanes.h).
int ctrl_sync_activate(uint32_t delay_ms);
int rori_ctrl_delay_active(uint32_t delay_ms);  // the same then, unless the cloud has done it

// Hides something on the screen, or brings it back.
constexpr char TY_HTTP_HIDE_RESOURCE[] = "rori.device.screen.hide.resource";
constexpr char TY_HTTP_RESTORE_RESOURCE[] = "rori.device.screen.restore.resource";
enum TY_CTRL_RESOURCE_E {
    TY_CTRL_RESOURCE_DEVICE = 0,
    TY_CTRL_RESOURCE_GROUP = 1,
    TY_CTRL_RESOURCE_SCENE = 4,
};
int rori_ctrl_sync_post_resource(std::span<const std::string> ids, TY_CTRL_RESOURCE_E type,
                                 const std::string& api_name);  // -1: the panel has no id
