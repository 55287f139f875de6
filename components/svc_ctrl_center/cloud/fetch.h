// Fetches the devices of the home into the mirror, with the products that they need.
//
// All calls but the last two wait for the cloud: make them in a job (lanes.h). They give the
// code of the request, or -9 for an answer of another form, which changes nothing.
#pragma once

#include <cstdint>
#include <string_view>

// All devices; those that the cloud doesn't list go. "cc_dp_sync" follows in any case.
int rori_ctrl_http_get_dev_and_group();
// That, then which of them are shown, also when the list has failed. `force`: see display.h.
int rori_ctrl_http_get_dev_list(bool force);
int rori_ctrl_http_get_sub_dev(std::string_view gw_id);

// `is_updated`: the mirror had it before. -1 for an answer that is no device.
int rori_ctrl_http_get_dev(std::string_view id, bool* is_updated = nullptr);
// The same, and first its product if need be.
int rori_ctrl_add_dev(std::string_view id, std::string_view pid, bool* is_updated = nullptr);
inline int rori_ctrl_restore_dev(std::string_view id, std::string_view pid) {
    return rori_ctrl_add_dev(id, pid);
}

// With its topic and its IR codes. -6: there is no such device; after any other code it is gone.
int rori_ctrl_del_dev(std::string_view id);

// A message had to be dropped, for a device that the mirror lacks: by its id, or by its
// gateway's id and its node id. A fetch that is under way may bring it with an older state, so
// it is then fetched once more. From any thread.
void ctrl_fetch_missed(std::string_view id, std::string_view node_id = {});
