// Changes of the list of remotes: the cloud's requests, what blasters tell, and the
// comparison with the cloud's own list. Of "ir_remote_ctrl" alone.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "infrared/blaster/ir_remotes.h"

// Each is answered to the cloud. Adding a known one tries again what has failed.
void ir_change_add(const std::string& dev_id, const std::vector<IR_REMOTE_S>& remotes);
void ir_change_delete(const std::string& dev_id, const std::vector<std::string>& vir_ids);
void ir_change_keys(const std::string& dev_id, const std::string& vir_id, const std::string& lang,
                    const IR_KEY_LIST_S& list);

void ir_change_blaster_gone(const std::string& dev_id);
void ir_change_blaster_has(const std::string& dev_id, const std::string& vir_id);
void ir_change_blaster_emptied(const std::string& dev_id);

// What only the cloud has is added, and what only the panel has goes. A failed request is
// repeated after 1, 2 and 3 s.
void ir_topology_sync_within(int64_t ms);
