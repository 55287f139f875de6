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

// What to do when the server's certificate is refused; the request fails anyway
// unless the second try of `fetch_ca` succeeds.
enum class BAD_CERT_E {
    fetch_ca,  // another host: get its CA, try once more, then as `tell`
    tell,      // the cloud itself: call the handler of rori_tls_init
    nothing    // a request that this handler makes
};

struct HTTPS_REQUEST_S {
    std::string method = "GET";
    std::string url;
    std::vector<std::string> headers;  // "Name: value"
    std::string_view body;
    BAD_CERT_E bad_cert = BAD_CERT_E::fetch_ca;
};
struct HTTPS_ANSWER_S {
    int status = 0;
    std::string body;  // at most 4 MiB, else the request fails
};
int https_send(const HTTPS_REQUEST_S& request, HTTPS_ANSWER_S& answer);

int https_get(std::string_view url, int& status, std::string& body);

// Host and, when the URL names one, port. The URL may lack its scheme.
std::string_view https_server_of(std::string_view url);
int http_inf_put_file(std::string_view url, const std::vector<std::string>& headers,
                      std::string_view data, int& status);

// Gets the blocks of a file in order. What `remain` says was not taken comes
// again with the next call. Not 0 ends the download with that code.
using HTTPS_BLOCK_CB =
    std::function<int(int64_t total, int64_t offset, std::string_view data, size_t& remain)>;

// Downloads a file of `total` bytes (0: as the server says) in blocks of at most
// `max_block`. A broken transfer goes on from where it was, and ends with -1
// after 180 s without progress or when the server refuses it. `digest`: 32
// bytes, for the caller to compare before the file is used.
int iot_httpc_download_file(std::string_view url, size_t max_block, const HTTPS_BLOCK_CB& take,
                            int64_t total, std::string_view key, std::string& digest);

// Addresses of the cloud's hosts, used only when a name does not resolve.
int iot_httpc_dns_cache_update();  // takes them from the control record
inline int init_dns_cache() {      // nothing to do
    return 0;
}
