// Brings the translation file of one device from the cloud into the store.
//
// It waits for the cloud, with no lock held. After a failure the reliable queue tries
// five more times, once for all devices of the same product.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "dp_engine/store/rori_engine_file_download.h"

constexpr int TRANS_FILE_IS_CURRENT = 1;  // so says the cloud
constexpr int TRANS_FILE_NOT_WANTED = 2;  // a bad name, a full store, or it is loaded already

// `version`: of the file in use, or empty. `name`: as the cloud has it, also when
// nothing was fetched. 0: it is in use now; the two above;
// OPRT_TRANS_FILE_NOT_IN_CLOUD; or another failure, which has changed nothing.
int gw_matter_trans_file_download(std::string_view dev_id, std::string_view version,
                                  std::string& name, int pro_type);

// What GW_EVT_DP_ENGINE_FILE_CHECK carries: after a first attempt that has fetched a
// file, and without a key after the first check.
struct TRANS_FILE_CHECK_EVENT_S {
    std::string file_key = {};
    uint32_t is_new = 0;  // 0: an update
};
