// Reliable commands: a command to a sub-device is repeated until the device
// reports the value.
//
// Twice after the device's own interval, then every 10 s, five times in all. A DP
// that the device has never told a value of, such as "all on", is repeated only
// those first two times. If that was in vain the device is asked, since some obey and
// tell nothing. What has become of a command stands in LAST_CMD_E.
//
// A newer command replaces the older one, also a blind's "open" its percentage, and ends the
// repetitions of all DPs without a value, since it may undo what they do. A device that goes
// offline is left alone, and so is one that has done the command and was switched by hand since.
//
// Only the "off" of a plug or a siren comes late, within a day, when it sends anything: to the
// siren at once, to the plug if it tells that it is still on. It is asked, for it may not do so
// by itself.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/json_ptr.h"
#include "smart_frame/dp_model.h"

// For the device's record, which a command brings up to date. Called without its mutex.
APPLIANCE_E dp_reliable_appliance(std::string_view dev_id);

// Notes the value of a command; `repeat`: until it is reported. Called with the
// device's mutex held.
void dp_reliable_mark(DEV_CNTL_S& dev, DP_CNTL_S& dp, const OBJ_DP_S& value, bool repeat,
                      int64_t now_ms);

// Something newer is on its way to these DPs of the device: no older command is
// repeated behind it, and each counts as taken. The first is called with the
// device's mutex held; the second is for what reaches the device by another way, as
// a command to its group does, and belongs on "wq_subdev_cmd".
void dp_reliable_supersede(DEV_CNTL_S& dev, const DP_SET& dpids);
void dp_reliable_supersede(std::string_view dev_id, const DP_SET& dpids);

// The device's group was told this member of a command's "dps". Nobody repeats that, but a plug or
// a siren has missed an "off" unless it reports it. Belongs on "wq_subdev_cmd".
void dp_reliable_told(std::string_view dev_id, const cJSON* json);

// The device has announced itself. It was perhaps just powered on, because somebody wants it
// on: what it was told before is not repeated, and of what it has missed only an "on" is still
// wanted. The last 5 s are repeated, since it may have missed them while it started. Plugs and
// sirens have no switch at the wall, so they are told all the same.
void dp_reliable_restarted(std::string_view dev_id);

// It says that it was powered on when it announced itself, up to 10 s ago: the late "off" ends.
// One that never says so gets that after a power cut too.
void dp_reliable_powered(std::string_view dev_id);

// The device has sent something, whatever it is. Call from any thread.
void dp_reliable_heard(std::string_view dev_id);

// Notes a value that the device reports, and what that means for its last command. Both are
// called with the device's mutex held.
void dp_reliable_report(DEV_CNTL_S& dev, DP_CNTL_S& dp, const OBJ_DP_S& value, int64_t now_ms);
// Nothing is to come of the last command any more.
bool dp_reliable_is_taken(const DP_CNTL_S& dp);

// The part of such a command, {"cid":...,"dps":{...}}, whose repetitions were given up, if
// the device is there again and nobody has switched those DPs since, by whatever way. Null:
// none. Call from any thread.
JSON_PTR dp_reliable_missed(const cJSON* cmd);

// Whether a command after that time has told one of its DPs something else. Call from any thread.
bool dp_reliable_is_overruled(const cJSON* cmd, int64_t since_ms);

// Nobody wants such a command any more: it isn't repeated, unless a newer one has told the DP
// something else. Comes behind the commands that were given before. Call from any thread.
void dp_reliable_take_back(JSON_PTR cmd);

// Looks after the commands that wait: as long as there are any, every 200 ms on
// "wq_subdev_cmd". Behind the commands, it repeats none that has not gone out yet.
void dp_reliable_check();

int dp_reliable_init();  // by sf_init
