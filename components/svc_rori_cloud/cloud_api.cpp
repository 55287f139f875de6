/*
 * Turns calls into signed, sealed HTTPS requests to the cloud, and the answers into result codes
 * and JSON. An API call builds a Target from the gateway's control record and signs it; post seals
 * the body to that target and opens the answer, and take_answer judges it. The URLs in that record
 * come from the directory, which ask_directory reaches by a signed request without a body, so the
 * directory must have answered before an API call can go out. Answers also set the clock and can
 * make the gateway leave its home. The removal flag and the upgrade hooks are shared between
 * threads behind one mutex.
 */
#include "svc_rori_cloud/cloud_api.h"

#include <curl/curl.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <mutex>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/https_client.h"
#include "svc_rori_cloud/needs.h"

namespace {

constexpr size_t URL_MAX = 128;     // of the fields of GW_AI
constexpr uint8_t TLS_BY_CERT = 4;  // the only TLS mode there is
// Inclusive: on a synchronised clock an error of 5 s stays and one of 6 s is corrected.
constexpr int64_t CLOCK_TOLERANCE_S = 5;
constexpr int64_t CLOCK_LOST_S = 3600;  // smaller errors are the system's own

struct STATE_S {
    std::mutex mtx;        // guards everything below
    bool removed = false;  // the cloud's word that we left the home is being acted on
    // Null until the first rori_iot_api_pre_handle_set. The set is const and replaced as a whole,
    // so a reader can go on using the one it got.
    std::shared_ptr<const RORI_IOT_API_PRE_HANDLE_S> hooks;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- targets

std::string escape(std::string_view text) {
    if (text.empty()) return {};  // curl takes the length 0 for "up to the NUL"
    // curl allocates the text, so it has to go back through curl_free on each way out.
    const std::unique_ptr<char, decltype(&curl_free)> out(
        curl_easy_escape(nullptr, text.data(), static_cast<int>(text.size())), curl_free);
    return out ? out.get() : "";
}

// A URL with a growing list of parameters. What is signed begins with the path.
class Target final {
public:
    Target(std::string_view url, std::string_view path) {
        while (url.ends_with('/')) url.remove_suffix(1);
        const size_t host = url.find("://") + 3;
        const size_t slash = std::min(url.find('/', host), url.size());
        server_ = url.substr(0, slash);
        target_ = url.substr(slash);
        target_ += path;
    }
    // Only the value is escaped; names have to be plain text already.
    Target& add(const char* name, std::string_view value) {
        return add_raw(std::string(name) + "=" + escape(value));
    }
    // Takes the parameter as it is, so the caller must have escaped it. The first one gets '?',
    // also when a path came before it, and the later ones '&'.
    Target& add_raw(std::string_view parameter) {
        target_ += target_.find('?') == std::string::npos ? '?' : '&';
        target_ += parameter;
        return *this;
    }
    // Has to be the last change to the target: the signature covers what is there now, and its
    // check expects it at the very end. It is joined with '&', so at least one parameter must have
    // been added before.
    void sign(std::string_view secret) { target_ = cloud_sign(secret, target_); }

    const std::string& target() const { return target_; }
    std::string url() const { return server_ + target_; }

private:
    std::string server_;
    std::string target_;
};

// --- answers

void set_clock(const cJSON* answer) {
    // A time below 1 or beyond 32 bits is dropped and the clock stays as it is.
    const double told = json_number(answer, "t");
    if (told < 1 || told > UINT32_MAX) return;
    const auto now = static_cast<TIME_S>(told);
    // Subtracted in 64 bits with a sign, so that a clock ahead of the cloud gives a small negative
    // number before abs and not a huge one.
    const int64_t off = std::abs(int64_t{now} - int64_t{uni_time_get_posix()});
    if (uni_time_check_time_sync() == OPRT_OK && off <= CLOCK_TOLERANCE_S) return;
    (void)uni_time_set(now, true);
}

// The system's, by which the broker's certificate is checked. A board without a battery has
// set it back, perhaps to before that certificate began.
void set_lost_system_clock() {
    // Moves the system's clock forward only. It must be at least 3600 s behind the gateway's own
    // time, which has to be synchronised itself; a system clock that is ahead gives a negative
    // difference and stays.
    const timespec now = {.tv_sec = time_t(uni_time_get_posix()), .tv_nsec = 0};
    if (uni_time_check_time_sync() != OPRT_OK || now.tv_sec - time(nullptr) < CLOCK_LOST_S) return;
    const bool is_set = clock_settime(CLOCK_REALTIME, &now) == 0;
    PR_NOTICE("the system's clock was lost, set:%d errno:%d", is_set, is_set ? 0 : errno);
}

// The cloud answers so when the gateway was taken out of its home while it was
// away. Every request gets that answer, one reset is enough.
void on_removed() {
    // A gateway that is not active ignores the message, and the flag stays clear for later.
    if (get_gw_cntl()->gw_wsm.stat != GW_STAT_ACTIVE) return;
    STATE_S& st = state();
    {
        // Held for the flag alone and released before gw_unactive. Another thread that gets the
        // same answer meanwhile finds the flag set and returns at once, where it would otherwise
        // wait for the whole reset.
        const std::lock_guard lock(st.mtx);
        if (st.removed) return;
        st.removed = true;
    }
    PR_NOTICE("gateway was removed by the cloud");
    const int ret = gw_unactive({.remote = 1, .lazy = 0});
    if (ret == OPRT_OK) return;
    PR_ERR("gw_unactive err:%d", ret);
    const std::lock_guard lock(st.mtx);
    st.removed = false;  // the next answer tries again
}

// A successful call as the gateway ends the removed state. After a reset that worked, nothing else
// clears the flag, so without this a second removal, from a later home, would be ignored.
void on_accepted() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.removed = false;
}

struct ERROR_CODE_S {
    std::string_view text;
    int code;
};

// Named because take_answer has to compare the text: its code, OPRT_API_FAILED, is shared with
// other errors and can't tell a removal from them.
constexpr std::string_view DEVICE_REMOVED = "DEVICE_REMOVED";

// Matched as whole texts. A text that is not listed gives OPRT_API_FAILED too.
constexpr ERROR_CODE_S ERROR_CODES[] = {
    {"API_OR_API_VERSION_WRONG", OPRT_API_WRONG},
    {"DEVICE_ALREADY_BIND", OPRT_API_ALREADY_BIND},
    {"DEVICE_IS_SUB_NODE_OR_IN_ELECTION", OPRT_API_SUB_NODE},
    {DEVICE_REMOVED, OPRT_API_FAILED},
    {"DEVICE_IS_NOT_WRONG", OPRT_API_FAILED},
};

struct CALL_S {
    // The API's name and version serve the log here; the request itself has them in its target.
    // They are strings and not views because "%s" needs the closing NUL.
    std::string api;
    std::string version;
    bool as_gateway = false;  // the answer is about the gateway, not another device
};

// The time is taken before the verdict, so that an answer with an error corrects the clock too.
// `result` is touched only on success.
int take_answer(const CALL_S& call, cJSON* answer, JSON_PTR* result) {
    set_clock(answer);
    if (cJSON_IsTrue(cJSON_GetObjectItem(answer, "success"))) {
        if (call.as_gateway) on_accepted();
        // Detached, because post deletes the rest of the tree when it returns. If the answer has
        // no "result", the reset leaves the caller's pointer null, whatever it held before.
        if (result) result->reset(cJSON_DetachItemFromObject(answer, "result"));
        return OPRT_OK;
    }
    const std::string error = json_string(answer, "errorCode");
    const int code = iot_httpc_err_code_parse(error);
    PR_ERR("api %s %s: %s %d", call.api.c_str(), call.version.c_str(), error.c_str(), code);
    // The same error about another device must not reset the gateway, hence as_gateway.
    if (error == DEVICE_REMOVED && call.as_gateway) on_removed();
    return code;
}

// Seals the body with the signed target as `extra`, so that it opens only together with exactly
// this target. The target must therefore be complete and signed before this call.
int post(const CALL_S& call, const Target& target, std::string_view secret, std::string_view json,
         JSON_PTR* result) {
    // An empty `json` becomes "{}" so that there is an object to put the time in: {"a":1} is sent
    // as {"a":1,"t":1700000000}. Text that is no object comes back empty and ends the call before
    // anything is sent.
    const std::string text = protocol_with_time(json.empty() ? "{}" : json, uni_time_get_posix());
    if (text.empty()) return OPRT_INVALID_PARM;
    const std::string key = cloud_key(secret, "body");
    const std::string body = cloud_seal(key, target.target(), text);

    HTTPS_ANSWER_S answer;
    const int ret = https_send({.method = "POST",
                                .url = target.url(),
                                .headers = {"Content-Type: application/octet-stream"},
                                .body = body,
                                .bad_cert = BAD_CERT_E::tell},
                               answer);
    if (ret != OPRT_OK) return ret;
    // Checked before the body is opened. 401 and 403 mean that the identity or signature was
    // turned down, which a repeat won't change; any other status counts as no answer.
    if (answer.status != 200) {
        PR_ERR("api %s %s: status %d", call.api.c_str(), call.version.c_str(), answer.status);
        return answer.status == 401 || answer.status == 403 ? OPRT_API_REFUSED : OPRT_COM_ERROR;
    }
    // Sealed with this request's tag, an answer fits no other request.
    const std::string_view tag = std::string_view(body).substr(body.size() - CLOUD_TAG_SIZE);
    std::string opened;
    // The key is the request's own, but `extra` is now the request's tag in place of the target.
    if (cloud_open(key, tag, answer.body, opened) != OPRT_OK) {
        PR_ERR("api %s %s: answer does not open", call.api.c_str(), call.version.c_str());
        return OPRT_COM_ERROR;
    }
    const JSON_PTR tree(cJSON_ParseWithLength(opened.data(), opened.size()));
    return cJSON_IsObject(tree.get()) ? take_answer(call, tree.get(), result) : OPRT_COM_ERROR;
}

// --- the cloud's URLs

struct URL_FIELD_S {
    const char* name;
    // A pointer to the member lets this one table drive both read_urls and keep_urls: a new row is
    // read, checked and stored without further code.
    std::string GW_AI::*field;
    // An empty value refuses the whole answer. Where this is false, an empty value is stored and
    // replaces the one known before.
    bool needed;
};

constexpr URL_FIELD_S URL_FIELDS[] = {
    {"h_url", &GW_AI::h_url, true},     {"h_ip", &GW_AI::h_ip, false},
    {"hs_url", &GW_AI::hs_url, true},   {"hs_ip", &GW_AI::hs_ip, false},
    {"hs_psk", &GW_AI::hs_psk, false},  {"hs_psk_ip", &GW_AI::hs_psk_ip, false},
    {"mq_url", &GW_AI::mq_url, true},   {"mq_ip", &GW_AI::mq_ip, false},
    {"mqs_url", &GW_AI::mqs_url, true}, {"mqs_ip", &GW_AI::mqs_ip, false},
    {"mq_psk", &GW_AI::mq_psk, false},  {"mq_psk_ip", &GW_AI::mq_psk_ip, false},
    {"ai_sp", &GW_AI::ai_sp, false},    {"ai_sp_ip", &GW_AI::ai_sp_ip, false},
    {"lp_url", &GW_AI::lp_url, false},  {"lp_ip", &GW_AI::lp_ip, false},
};

// On false `urls` may be filled in part, so the caller must drop it.
bool read_urls(const cJSON* answer, GW_AI& urls) {
    for (const URL_FIELD_S& field : URL_FIELDS) {
        const std::string value = json_string(answer, field.name);
        // 128 characters still pass; 129 refuse the whole answer, not just this field.
        if (value.size() > URL_MAX || (field.needed && value.empty())) return false;
        urls.*field.field = value;
    }
    // The API is used over HTTPS only, and Target needs the scheme of hs_url to find its path.
    return urls.hs_url.starts_with("https://") && urls.mqs_url.find(':') != std::string::npos;
}

// False when there is one that is no base64 text. None at all is fine.
bool read_certificates(const cJSON* answer, std::vector<std::string>& ders) {
    const cJSON* item = nullptr;
    // The loop runs zero times when "ca" is absent, which gives true and an empty list.
    cJSON_ArrayForEach(item, cJSON_GetObjectItem(answer, "ca")) {
        // Null for an item that is no string, which counts as a bad certificate.
        const char* text = cJSON_GetStringValue(item);
        std::vector<uint8_t> der;
        if (!text || uni_base64_decode(text, der) != OPRT_OK) return false;
        ders.emplace_back(text_of(der));
    }
    return true;
}

int keep_urls(const GW_AI& urls) {
    // Before the activation the record is not for the store yet.
    const bool stored = get_gw_cntl()->gw_wsm.stat == GW_STAT_ACTIVE;
    // Copies the table's fields one by one and not the whole GW_AI, because the record holds more
    // than the directory tells, such as the key of the activation.
    const int ret = gw_cntl_update(
        [&](GW_CNTL_S& gw) {
            for (const URL_FIELD_S& field : URL_FIELDS) gw.gw_ai.*field.field = urls.*field.field;
            gw.gw_ai.dy_tls_m = TLS_BY_CERT;
            return OPRT_OK;
        },
        stored ? uint32_t{GW_STORE_AI} : 0);
    // The DNS cache follows only once the record has the new URLs, and its result becomes this
    // function's.
    return ret == OPRT_OK ? iot_httpc_dns_cache_update() : ret;
}

// Asks the directory, whose answers are plain JSON. It must not tell of a
// refused certificate: the handler of that would ask the directory again.
int ask_directory(Target& target, JSON_PTR& answer) {
    const auto gw = get_gw_cntl();
    // The caller has added its own parameters by now. Time and uuid join them before the
    // signature, so that it covers them all.
    target.add("ts", std::to_string(uni_time_get_posix())).add("uuid", gw->gw_bi.uuid);
    target.sign(gw->gw_bi.auth_key);
    // No body is set: all that is asked stands in the signed target.
    HTTPS_REQUEST_S request;
    request.method = "POST";
    request.url = target.url();
    request.bad_cert = BAD_CERT_E::nothing;
    HTTPS_ANSWER_S got;
    const int ret = https_send(request, got);
    if (ret != OPRT_OK) return ret;
    if (got.status != 200) {
        PR_ERR("cloud url: status %d", got.status);
        return got.status == 401 || got.status == 403 ? OPRT_API_REFUSED : OPRT_COM_ERROR;
    }
    answer.reset(cJSON_ParseWithLength(got.body.data(), got.body.size()));
    return cJSON_IsObject(answer.get()) ? OPRT_OK : OPRT_COM_ERROR;
}

// Without one the gateway has said so at its start.
int find_cloud(std::string& url) {
    url = cloud_setting("url");
    return url.empty() ? OPRT_COM_ERROR : OPRT_OK;
}

}  // namespace

int iot_httpc_err_code_parse(std::string_view error_code) {
    for (const ERROR_CODE_S& error : ERROR_CODES)
        if (error.text == error_code) return error.code;
    return OPRT_API_FAILED;
}

// Nothing is taken over from an answer that fails a check. URLs and certificates are both read in
// full first, then the CAs are learnt, and only then do the clock and the record change. The CAs
// come before the URLs because the new servers may need them at the first connection.
int http_iot_dns_get_cloud_url() {
    std::string url;
    if (find_cloud(url) != OPRT_OK) return OPRT_COM_ERROR;
    const auto gw = get_gw_cntl();
    const std::string& env = gw->gw_wsm.reg_key;
    Target target(url, "/url");
    // reg_key of the control record chooses the environment; the setting counts only while that is
    // empty.
    target.add("env", env.empty() ? cloud_setting("env", "pro") : env);
    target.add("region", gw->gw_wsm.region);

    JSON_PTR answer;
    const int ret = ask_directory(target, answer);
    if (ret != OPRT_OK) return ret;
    GW_AI urls;
    std::vector<std::string> ders;
    // An answer without "ca" leaves the learnt CAs alone, while one with an empty list still goes
    // to rori_tls_learn_ca.
    if (!read_urls(answer.get(), urls) || !read_certificates(answer.get(), ders) ||
        (cJSON_HasObjectItem(answer.get(), "ca") && rori_tls_learn_ca(ders) != OPRT_OK)) {
        PR_ERR("cloud url: answer refused");
        return OPRT_COM_ERROR;
    }
    set_clock(answer.get());
    return keep_urls(urls);
}

void cloud_urls_refresh() {
    // Lets one request be pending or running at a time. Calls made meanwhile return without
    // queueing another.
    static std::atomic<bool> is_asking = false;
    if (is_asking.exchange(true)) return;
    const int ret = tal_workq_schedule(WORKQ_SYSTEM, [] {
        // Whoever needs the answer asks again. Without one the time may be a phone's.
        if (http_iot_dns_get_cloud_url() == OPRT_OK) set_lost_system_clock();
        is_asking = false;
    });
    // The job will not run and so can't clear the flag. If it stayed set, no later call would ask
    // again.
    if (ret != OPRT_OK) is_asking = false;
}

int http_get_url_ca(JSON_PTR& result, std::string_view url) {
    std::string cloud;
    if (find_cloud(cloud) != OPRT_OK) return OPRT_COM_ERROR;
    const std::string_view server = https_server_of(url);
    // Without a colon the size stands in, so that the whole text is the host. "host:8443" gives
    // colon 4 and port "8443"; "host" and "host:" both fall back to 443.
    const size_t colon = std::min(server.rfind(':'), server.size());

    Target target(cloud, "/ca");
    target.add("host", server.substr(0, colon));
    target.add("port", colon + 1 < server.size() ? server.substr(colon + 1) : "443");
    JSON_PTR answer;
    const int ret = ask_directory(target, answer);
    if (ret != OPRT_OK) return ret;
    // Taken out of the answer so that it outlives it. `result` changes only when this is a text.
    JSON_PTR ca(cJSON_DetachItemFromObject(answer.get(), "ca"));
    if (!cJSON_IsString(ca.get())) return OPRT_COM_ERROR;
    result = std::move(ca);
    return OPRT_OK;
}

std::string iot_httpc_get_url() {
    return get_gw_cntl()->gw_ai.hs_url;
}

int iot_httpc_common_post(std::string_view api, std::string_view version, std::string_view uuid,
                          std::string_view device_id, std::string_view json, std::string_view extra,
                          JSON_PTR* result) {
    // Must live until post has returned: `secret` is a reference into this record, and device_id
    // may be a view of it.
    const auto gw = get_gw_cntl();
    if (api.empty() || version.empty()) return OPRT_INVALID_PARM;
    // The uuid decides the identity as a whole: the key that signs and seals here, and below
    // whether the target names "uuid" or "device". A device_id given beside a uuid is not sent.
    const std::string& secret = uuid.empty() ? gw->gw_ai.key : gw->gw_bi.auth_key;
    if (gw->gw_ai.hs_url.empty() || secret.empty()) {
        PR_ERR("api %.*s: no url or key yet", static_cast<int>(api.size()), api.data());
        return OPRT_COM_ERROR;
    }
    if (device_id.empty()) device_id = gw->gw_if.id;

    Target target(gw->gw_ai.hs_url, "");
    target.add("api", api);
    if (uuid.empty())
        target.add("device", device_id);
    else
        target.add("uuid", uuid);
    target.add("version", version);
    // Goes in unescaped and before the signature, so that it is signed like the rest.
    if (!extra.empty()) target.add_raw(extra);
    target.sign(secret);
    // Calls with a uuid are the gateway's own. For a call about another device this is false, and
    // a DEVICE_REMOVED then only comes back as OPRT_API_FAILED.
    const bool as_gateway = !uuid.empty() || gw_is_self_dev_id(device_id);
    return post({std::string(api), std::string(version), as_gateway}, target, secret, json, result);
}

// Passes everything on unchanged; `result` gets the "result" member here too, not the whole
// answer.
int iot_httpc_common_post_raw(std::string_view api, std::string_view version, std::string_view uuid,
                              std::string_view device_id, std::string_view json,
                              std::string_view extra, JSON_PTR* result) {
    return iot_httpc_common_post(api, version, uuid, device_id, json, extra, result);
}

// Speaks as the gateway itself with the key of the activation, so it fails with OPRT_COM_ERROR
// until there is one.
int iot_httpc_common_post_simple(std::string_view api, std::string_view version,
                                 std::string_view json, std::string_view extra, JSON_PTR* result) {
    return iot_httpc_common_post(api, version, {}, {}, json, extra, result);
}

// Replaces both hooks together; a hook left empty in the new set does not keep the old one.
int rori_iot_api_pre_handle_set(RORI_IOT_API_PRE_HANDLE_S hooks) {
    auto kept = std::make_shared<const RORI_IOT_API_PRE_HANDLE_S>(std::move(hooks));
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.hooks = std::move(kept);
    return OPRT_OK;
}

// The caller shares ownership, so it can run a hook without the lock even while another thread
// sets new ones.
std::shared_ptr<const RORI_IOT_API_PRE_HANDLE_S> rori_iot_api_pre_handle_get() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.hooks;
}
