// The two requests for a translation file: which one a device needs, and its bytes.
//
// Both wait for the cloud. Results: 0, -1, or the request's own.
#pragma once

#include <string>
#include <string_view>

constexpr int OPRT_TRANS_FILE_NOT_IN_CLOUD = -952;

struct HTTP_GET_FILE_PARAM_T {
    std::string nodeId;        // the device's id
    int type = 0;              // `pro_type`
    std::string version = {};  // of the file in use; empty: there is none
    std::string engineVersion = {};
};
// With a version, the device's file must be loaded: else it stays out, with the engine's.
int gw_matter_trans_file_req_fill(HTTP_GET_FILE_PARAM_T& request, std::string_view dev_id,
                                  std::string_view version, int pro_type);

struct TRANS_FILE_INFO_S {
    std::string url;
    int type = 0;
    std::string latestVersion;
    bool needUpgrade = false;
    std::string name;  // not checked yet
    std::string hmac;
    int size = 0;
    int deviceType = -1;  // a bridge type code; -1: none
};
// Only for a bound device. Also stores the type code that the answer may hold.
int rori_engine_file_info_get(const HTTP_GET_FILE_PARAM_T& request, TRANS_FILE_INFO_S& info);

// Of that very size, 1 MiB at most, and with that digest.
int rori_engine_file_download(const TRANS_FILE_INFO_S& info, std::string& content);
