// The cloud's object storage: where it is, signed addresses of its objects, and the PUT.
//
// No state; call from any thread. All but cloud_storage_url wait for the network. A
// configuration and a signed address are secrets, and reach no log.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/types.h"

constexpr int OPRT_STORAGE_BAD_ANSWER = -9;

struct STORAGE_CONFIG_S {
    std::string provider;  // "s3", "azure", "oss"
    std::string endpoint;  // host, with or without a port
    std::string region;
    std::string bucket;
    std::string path;  // what the names of our objects begin with
    std::string access_id;
    std::string secret;
    std::string token;
    std::string encrypt_key;  // for maps
    uint32_t keep_s = 0;      // how long the storage keeps an object
};

enum STORAGE_KIND_E {
    STORAGE_KIND_MOTION = 1,
    STORAGE_KIND_MEDIA = 2,
    STORAGE_KIND_COMMON = 4,
    STORAGE_KIND_COMMON_SIZE = 5,  // for one file of `size` bytes
};

// Without a node id: the panel's. -9 for an answer without provider, endpoint or bucket.
int get_storage_config(int kind, std::string_view node_id, size_t size, STORAGE_CONFIG_S& out);
int get_unify_storage_config(std::string_view node_id, STORAGE_CONFIG_S& out);

// For "GET" or "PUT", good for 60 s from `now`.
std::string cloud_storage_url(const STORAGE_CONFIG_S& cfg, std::string_view method,
                              std::string_view object, TIME_S now);

// Each call makes a new object, also for the same name. -2 unless the name is a plain file
// name and the content type fit for a header; -4 for another provider than "s3"; -1 when the
// storage refuses it.
int cloud_storage_put(const STORAGE_CONFIG_S& cfg, std::string_view name,
                      std::string_view content_type, std::string_view data, std::string& object);
