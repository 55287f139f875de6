#include "svc_rori_cloud/https_client.h"

#include <curl/curl.h>
#include <mbedtls/sha256.h>
#include <openssl/ssl.h>
#include <strings.h>

#include <algorithm>
#include <ctime>
#include <map>
#include <memory>
#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_time.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/tls_ca_store.h"

namespace {

constexpr long CONNECT_TIMEOUT_MS = 10'000;
constexpr long REQUEST_TIMEOUT_MS = 30'000;
constexpr long FILE_SILENCE_S = 30;
constexpr size_t ANSWER_MAX = 4 << 20;

constexpr uint32_t RESUME_PAUSE_MS = 5'000;
constexpr uint32_t BUSY_PAUSE_MS = 100;
constexpr int64_t STALL_MS = 180'000;
constexpr size_t DEFAULT_BLOCK = 4096;

using EASY_PTR = std::unique_ptr<CURL, decltype(&curl_easy_cleanup)>;
using LIST_PTR = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

struct STATE_S {
    std::mutex mtx;                          // guards everything below
    std::map<std::string, std::string> ips;  // by host name
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void append(LIST_PTR& list, const std::string& text) {
    curl_slist* longer = curl_slist_append(list.get(), text.c_str());
    if (!longer) throw std::bad_alloc();
    (void)list.release();  // now the front of `longer`
    list.reset(longer);
}

// "host:port:address", as curl wants it; empty when no address is kept.
std::string kept_address(const std::string& url) {
    const std::string name(https_server_of(url));
    const size_t colon = name.rfind(':');
    const std::string port = colon == std::string::npos ? "443" : name.substr(colon + 1);
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.ips.find(name.substr(0, colon));
    return it == st.ips.end() ? std::string() : it->first + ":" + port + ":" + it->second;
}

// --- certificates that have not begun

// A board without a battery starts in the past, where the certificate of a server may not
// have begun. The cloud tells the time, and until then only the end can be checked.
int on_verify(int ok, X509_STORE_CTX* context) {
    if (ok || X509_STORE_CTX_get_error(context) != X509_V_ERR_CERT_NOT_YET_VALID) return ok;
    time_t now = uni_time_get_posix();
    const X509* cert = X509_STORE_CTX_get_current_cert(context);
    const bool is_known = uni_time_check_time_sync() == OPRT_OK;
    if (is_known && X509_cmp_time(X509_get0_notBefore(cert), &now) >= 0) return ok;
    X509_STORE_CTX_set_error(context, X509_V_OK);
    return 1;
}

CURLcode watch_dates(CURL* /*easy*/, void* ctx, void* /*unused*/) {
    SSL_CTX_set_verify(static_cast<SSL_CTX*>(ctx), SSL_VERIFY_PEER, on_verify);
    return CURLE_OK;
}

// --- one transfer

// The cloud's API or else the server: what else a URL holds may be secret.
std::string_view shown(std::string_view url) {
    constexpr std::string_view API = "?api=";
    const size_t at = url.find(API);
    if (at == url.npos) return https_server_of(url);
    return url.substr(at + API.size(), url.find('&', at) - at - API.size());
}

EASY_PTR open_easy(const std::string& url) {
    tal_thread_waits("https " + std::string(shown(url)));
    EASY_PTR easy(curl_easy_init(), curl_easy_cleanup);
    if (!easy) throw std::bad_alloc();
    const std::string ca_file = rori_tls_ca_file();
    CURL* c = easy.get();
    curl_easy_setopt(c, CURLOPT_URL, url.c_str());
    curl_easy_setopt(c, CURLOPT_PROTOCOLS_STR, "https");
    curl_easy_setopt(c, CURLOPT_CAINFO, ca_file.c_str());
    curl_easy_setopt(c, CURLOPT_CAPATH, nullptr);       // else the system's own stay trusted
    curl_easy_setopt(c, CURLOPT_CA_CACHE_TIMEOUT, 0L);  // it loses what load_other_ca adds
    curl_easy_setopt(c, CURLOPT_SSL_CTX_FUNCTION, watch_dates);
    curl_easy_setopt(c, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(c, CURLOPT_CONNECTTIMEOUT_MS, CONNECT_TIMEOUT_MS);
    return easy;
}

void set_file_times(CURL* easy) {
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(easy, CURLOPT_LOW_SPEED_TIME, FILE_SILENCE_S);
}

CURLcode load_other_ca(CURL* easy, void* ctx, void* host) {
    const int ret = rori_iot_load_ca_for_url(static_cast<SSL_CTX*>(ctx),
                                             *static_cast<const std::string*>(host));
    if (ret != OPRT_OK)
        PR_ERR("third cloud cert parse fail. op_ret: %x", static_cast<unsigned>(ret));
    return watch_dates(easy, ctx, nullptr);  // without the CA the handshake fails by itself
}

// A name server that never answers shows as a timeout.
bool has_no_address(CURL* easy, CURLcode code) {
    curl_off_t found_us = 0;
    curl_easy_getinfo(easy, CURLINFO_NAMELOOKUP_TIME_T, &found_us);
    return code == CURLE_COULDNT_RESOLVE_HOST ||
           (code == CURLE_OPERATION_TIMEDOUT && found_us == 0);
}

// Runs the transfer, once more where another address or CA may help. Both
// failures come before the first byte, so the second run repeats nothing.
CURLcode perform(CURL* easy, const std::string& url, BAD_CERT_E bad_cert) {
    CURLcode code = curl_easy_perform(easy);
    if (has_no_address(easy, code)) {
        const std::string address = kept_address(url);
        if (address.empty()) return code;
        LIST_PTR list(nullptr, curl_slist_free_all);
        append(list, address);
        curl_easy_setopt(easy, CURLOPT_RESOLVE, list.get());
        code = curl_easy_perform(easy);
        curl_easy_setopt(easy, CURLOPT_RESOLVE, nullptr);
    }
    if (code != CURLE_PEER_FAILED_VERIFICATION) return code;

    std::string host(https_server_of(url));
    // Dates are checked against the system clock, which may be what is wrong.
    PR_ERR("tls cert of %s refused, system time %lld", host.c_str(),
           static_cast<long long>(time(nullptr)));
    if (bad_cert == BAD_CERT_E::fetch_ca) {
        curl_easy_setopt(easy, CURLOPT_SSL_CTX_FUNCTION, load_other_ca);
        curl_easy_setopt(easy, CURLOPT_SSL_CTX_DATA, &host);
        code = curl_easy_perform(easy);
        curl_easy_setopt(easy, CURLOPT_SSL_CTX_FUNCTION, watch_dates);
    }
    // Also for another host: the CA that is kept for it may be an old one.
    const bool is_refused = code == CURLE_PEER_FAILED_VERIFICATION;
    if (is_refused && bad_cert != BAD_CERT_E::nothing) rori_tls_cert_refused(host);
    return code;
}

bool is_https(std::string_view url) {
    if (url.starts_with("https://")) return true;
    PR_ERR("no https url");
    return false;
}

size_t take_answer(char* data, size_t /*one*/, size_t size, void* body) {
    auto& text = *static_cast<std::string*>(body);
    if (text.size() + size > ANSWER_MAX) return CURL_WRITEFUNC_ERROR;
    text.append(data, size);
    return size;
}

bool names_type(const std::vector<std::string>& headers) {
    constexpr std::string_view NAME = "Content-Type:";
    return std::ranges::any_of(headers, [&](const std::string& header) {
        return strncasecmp(header.c_str(), NAME.data(), NAME.size()) == 0;
    });
}

int send(const HTTPS_REQUEST_S& request, bool is_file, HTTPS_ANSWER_S& answer) {
    if (!is_https(request.url)) return OPRT_INVALID_PARM;
    const EASY_PTR easy = open_easy(request.url);
    CURL* c = easy.get();
    LIST_PTR headers(nullptr, curl_slist_free_all);
    append(headers, "Expect:");  // no round trip before the body
    if (!names_type(request.headers)) append(headers, "Content-Type:");  // none, not curl's own
    for (const std::string& header : request.headers) append(headers, header);

    HTTPS_ANSWER_S got;
    curl_easy_setopt(c, CURLOPT_HTTPHEADER, headers.get());
    curl_easy_setopt(c, CURLOPT_WRITEFUNCTION, take_answer);
    curl_easy_setopt(c, CURLOPT_WRITEDATA, &got.body);
    if (request.method != "GET") {
        curl_easy_setopt(c, CURLOPT_POSTFIELDSIZE_LARGE,
                         static_cast<curl_off_t>(request.body.size()));
        curl_easy_setopt(c, CURLOPT_POSTFIELDS, request.body.empty() ? "" : request.body.data());
        curl_easy_setopt(c, CURLOPT_CUSTOMREQUEST, request.method.c_str());
    }
    if (is_file)
        set_file_times(c);
    else
        curl_easy_setopt(c, CURLOPT_TIMEOUT_MS, REQUEST_TIMEOUT_MS);

    const CURLcode code = perform(c, request.url, request.bad_cert);
    if (code != CURLE_OK) {
        PR_ERR("https %s %s: %s", request.method.c_str(),
               std::string(https_server_of(request.url)).c_str(), curl_easy_strerror(code));
        return OPRT_COM_ERROR;
    }
    long status = 0;
    curl_easy_getinfo(c, CURLINFO_RESPONSE_CODE, &status);
    got.status = static_cast<int>(status);
    answer = std::move(got);
    return OPRT_OK;
}

// --- files

// A file on its way: bytes come in as the server sends them and leave in blocks.
class Download final {
public:
    Download(size_t max_block, const HTTPS_BLOCK_CB& take, int64_t total)
        : max_block_(max_block ? max_block : DEFAULT_BLOCK), take_(take), total_(total) {
        mbedtls_sha256_init(&sha_);
        mbedtls_sha256_starts_ret(&sha_, 0);
    }
    ~Download() { mbedtls_sha256_free(&sha_); }
    Download(const Download&) = delete;
    Download& operator=(const Download&) = delete;

    // 0 when the file is complete, else why not.
    int run(const std::string& url) {
        while (true) {
            const CURLcode code = transfer(url);
            if (result_ != OPRT_OK) return result_;
            if (code == CURLE_OK && total_ == 0) total_ = received_;  // told by the end only
            if (status_ok() && received_ == total_ && code == CURLE_OK) return hand_out_rest();
            PR_WARN("download broke at %lld: status %ld, %s", static_cast<long long>(received_),
                    status_, curl_easy_strerror(code));
            const bool is_refused = status_ >= 400 && status_ < 500;  // it will stay so
            if (is_refused || plat_now_ms() - progress_ms_ > STALL_MS) return OPRT_COM_ERROR;
            tal_system_sleep(RESUME_PAUSE_MS);
        }
    }

    std::string sha256() {
        std::string out(32, '\0');
        mbedtls_sha256_finish_ret(&sha_, reinterpret_cast<unsigned char*>(out.data()));
        return out;
    }

private:
    bool status_ok() const { return status_ == 200 || status_ == 206; }

    CURLcode transfer(const std::string& url) {
        const EASY_PTR easy = open_easy(url);
        easy_ = easy.get();
        status_ = 0;
        skip_ = 0;
        // Not RESUME_FROM: that fails at a server without ranges.
        const std::string rest = std::to_string(received_) + "-";
        if (received_ > 0) curl_easy_setopt(easy_, CURLOPT_RANGE, rest.c_str());
        curl_easy_setopt(easy_, CURLOPT_WRITEFUNCTION, on_data);
        curl_easy_setopt(easy_, CURLOPT_WRITEDATA, this);
        set_file_times(easy_);
        const CURLcode code = perform(easy_, url, BAD_CERT_E::fetch_ca);
        if (status_ == 0) curl_easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &status_);
        return code;
    }

    static size_t on_data(char* data, size_t /*one*/, size_t size, void* self) {
        const bool ok = static_cast<Download*>(self)->take_bytes({data, size});
        return ok ? size : CURL_WRITEFUNC_ERROR;
    }

    // With the first bytes of an answer its status and length are known.
    bool begin_answer() {
        curl_easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &status_);
        if (!status_ok()) return false;
        const int64_t from = status_ == 206 ? received_ : 0;
        skip_ = received_ - from;  // a server without ranges sends all of it again
        curl_off_t length = -1;
        curl_easy_getinfo(easy_, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
        if (length < 0) return true;
        if (total_ == 0) total_ = from + length;
        if (total_ == from + length) return true;
        PR_ERR("download has %lld bytes, not %lld", static_cast<long long>(from + length),
               static_cast<long long>(total_));
        result_ = OPRT_COM_ERROR;
        return false;
    }

    bool take_bytes(std::string_view data) {
        if (status_ == 0 && !begin_answer()) return false;
        const auto known = std::min<int64_t>(skip_, static_cast<int64_t>(data.size()));
        skip_ -= known;
        data.remove_prefix(static_cast<size_t>(known));
        if (total_ > 0 && received_ + static_cast<int64_t>(data.size()) > total_) {
            result_ = OPRT_COM_ERROR;
            return false;
        }
        if (!data.empty()) progress_ms_ = plat_now_ms();
        while (!data.empty()) {
            const std::string_view part = data.substr(0, max_block_ - block_.size());
            mbedtls_sha256_update_ret(&sha_, reinterpret_cast<const unsigned char*>(part.data()),
                                      part.size());
            block_ += part;
            received_ += static_cast<int64_t>(part.size());
            data.remove_prefix(part.size());
            if (block_.size() == max_block_ && !hand_out()) return false;
        }
        return true;
    }

    // Offers the block until some of it is taken.
    bool hand_out() {
        const int64_t since_ms = plat_now_ms();
        while (true) {
            size_t remain = 0;
            const int64_t offset = received_ - static_cast<int64_t>(block_.size());
            result_ = take_(total_, offset, block_, remain);
            if (result_ != OPRT_OK) return false;
            if (remain < block_.size()) {
                block_.erase(0, block_.size() - remain);
                progress_ms_ = plat_now_ms();
                return true;
            }
            if (plat_now_ms() - since_ms > STALL_MS) {
                result_ = OPRT_COM_ERROR;
                return false;
            }
            tal_system_sleep(BUSY_PAUSE_MS);
        }
    }

    int hand_out_rest() {
        while (!block_.empty())
            if (!hand_out()) return result_;
        return OPRT_OK;
    }

    const size_t max_block_;
    const HTTPS_BLOCK_CB& take_;
    int64_t total_;         // 0 until it is known
    int64_t received_ = 0;  // bytes of the file so far, those in block_ included
    std::string block_;
    int64_t progress_ms_ = plat_now_ms();
    int result_ = OPRT_OK;  // not 0 ends it all
    mbedtls_sha256_context sha_{};
    // of the present transfer
    CURL* easy_ = nullptr;
    long status_ = 0;
    int64_t skip_ = 0;
};

}  // namespace

std::string_view https_server_of(std::string_view url) {
    const size_t scheme = url.find("://");
    if (scheme != std::string_view::npos) url.remove_prefix(scheme + 3);
    return url.substr(0, url.find_first_of("/?#"));
}

int https_send(const HTTPS_REQUEST_S& request, HTTPS_ANSWER_S& answer) {
    return send(request, false, answer);
}

int https_get(std::string_view url, int& status, std::string& body) {
    HTTPS_REQUEST_S request;
    request.url = url;
    HTTPS_ANSWER_S answer;
    const int ret = send(request, false, answer);
    if (ret != OPRT_OK) return ret;
    status = answer.status;
    body = std::move(answer.body);
    return OPRT_OK;
}

int http_inf_put_file(std::string_view url, const std::vector<std::string>& headers,
                      std::string_view data, int& status) {
    HTTPS_REQUEST_S request;
    request.method = "PUT";
    request.url = url;
    request.headers = headers;
    request.body = data;
    HTTPS_ANSWER_S answer;
    const int ret = send(request, true, answer);
    if (ret == OPRT_OK) status = answer.status;
    return ret;
}

int iot_httpc_download_file(std::string_view url, size_t max_block, const HTTPS_BLOCK_CB& take,
                            int64_t total, std::string_view key, std::string& digest) {
    if (!is_https(url) || !take) return OPRT_INVALID_PARM;
    Download download(max_block, take, total);
    const int ret = download.run(std::string(url));
    if (ret != OPRT_OK) return ret;
    digest = cloud_file_digest(key, download.sha256());
    return OPRT_OK;
}

int iot_httpc_dns_cache_update() {
    const auto gw = get_gw_cntl();
    const GW_AI& ai = gw->gw_ai;
    const std::pair<const std::string&, const std::string&> pairs[] = {
        {ai.h_url, ai.h_ip}, {ai.hs_url, ai.hs_ip}, {ai.mq_url, ai.mq_ip}, {ai.mqs_url, ai.mqs_ip}};
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    for (const auto& [url, ip] : pairs) {
        const std::string_view server = https_server_of(url);
        if (!url.empty() && !ip.empty())
            st.ips[std::string(server.substr(0, server.rfind(':')))] = ip;
    }
    return OPRT_OK;
}
