// The three steps of an upload: the cloud names a place, takes the file there, and
// is told that it is complete. Only then the file counts.
//
// Results, waiting and threads as in cloud_api.h.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What the cloud has left out is empty. All but the names and the id are secrets.
struct CLOUD_UPLOAD_S {
    std::string file_name;
    std::string dev_id = {};  // whose file it is; empty: the gateway's own

    std::string url = {};
    std::string allocate_id = {};
    std::string local_key = {};                            // for files that go encrypted
    std::optional<std::vector<std::string>> headers = {};  // "Name: value"
};

int cloud_upload_place_get(CLOUD_UPLOAD_S& upload);  // fills in all behind the id
// 0 for any status. -2: a header has a line break, which would begin another one.
int cloud_upload_put(const CLOUD_UPLOAD_S& upload, std::string_view data, int& status);
int cloud_upload_save(const CLOUD_UPLOAD_S& upload);
