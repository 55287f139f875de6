// HTTPS: requests and file transfers. Plain HTTP does not exist here.
//
// Every call runs in its caller's thread until it is done: at most 10 s to
// connect and 30 s for a request. Call with no lock held. Results: 0 when an
// answer came, whatever its status; -1 when none did; -2 for a URL that does
// not begin with "https://".
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct HTTPS_REQUEST_S {
    std::string method = "GET";
    std::string url;
    std::vector<std::string> headers;  // "Name: value"
    std::string_view body;
    // A refused certificate of the cloud itself is told to the handler of
    // rori_tls_init; for another host its CA is fetched once.
    bool own_cloud = false;
};
struct HTTPS_ANSWER_S {
    int status = 0;
    std::string body;  // at most 4 MiB, else the request fails
};
int https_send(const HTTPS_REQUEST_S& request, HTTPS_ANSWER_S& answer);

int https_get(std::string_view url, int& status, std::string& body);
int http_inf_put_file(std::string_view url, const std::vector<std::string>& headers,
                      std::string_view data, int& status);

// Gets the blocks of a file in order. What `remain` says was not taken comes
// again with the next call. Not 0 ends the download with that code.
using HTTPS_BLOCK_CB =
    std::function<int(int64_t total, int64_t offset, std::string_view data, size_t& remain)>;

// Downloads `total` bytes in blocks of at most `max_block`. A broken transfer
// goes on from where it was, and ends with -1 after 180 s without a byte.
// `digest`: 32 bytes, to be compared by the caller before the file is used.
int iot_httpc_download_file(std::string_view url, size_t max_block, const HTTPS_BLOCK_CB& take,
                            int64_t total, std::string_view key, std::string& digest);

// Addresses of the cloud's hosts, used only when a name does not resolve.
int iot_httpc_dns_cache_update();  // takes them from the control record
inline int init_dns_cache() {      // nothing to do
    return 0;
}
