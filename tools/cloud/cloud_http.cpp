// The HTTPS side of the stand-in cloud.
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "runtime/uni_text.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_certificate.h"
#include "tools/cloud/cloud_objects.h"
#include "tools/cloud/cloud_state.h"

// Last, because it brings macros such as REFUSED.
#include <httplib.h>

namespace {

using httplib::Request;
using httplib::Response;

constexpr size_t UPLOAD_MAX = 256 << 20;
constexpr int START_TRIES = 5000;
constexpr const char* BINARY = "application/octet-stream";

enum STATUS_E {
    HTTP_OK = 200,
    HTTP_BAD_REQUEST = 400,
    HTTP_UNKNOWN_SENDER = 401,
    HTTP_REFUSED = 403,
    HTTP_NOT_FOUND = 404,
};

// Read at each connection, so that a new certificate counts from the next one on.
int use_certificate(SSL* ssl, void* arg) {
    const auto& dir = static_cast<CLOUD_STATE_S*>(arg)->dir;
    const bool ok =
        SSL_use_certificate_file(ssl, (dir + "/api-cert.pem").c_str(), SSL_FILETYPE_PEM) == 1 &&
        SSL_use_PrivateKey_file(ssl, (dir + "/api-key.pem").c_str(), SSL_FILETYPE_PEM) == 1;
    return ok ? 1 : 0;
}

void answer_json(Response& res, const JSON_PTR& json) {
    res.set_content(json_text(json), "application/json");
}

// Who signs with the uuid. A copy; no uuid in it: unknown.
CLOUD_GATEWAY_S sender_by_uuid(CLOUD_STATE_S& st, const Request& req) {
    const std::lock_guard lock(st.mtx);
    const CLOUD_GATEWAY_S* gw = cloud_find_uuid(st.home, req.get_param_value("uuid"));
    return gw ? *gw : CLOUD_GATEWAY_S{};
}

// 0 when a request that is signed with the auth key comes from a gateway of ours.
int refuse_status(CLOUD_STATE_S& st, const Request& req) {
    const CLOUD_GATEWAY_S gw = sender_by_uuid(st, req);
    if (gw.uuid.empty()) return HTTP_UNKNOWN_SENDER;
    return cloud_sign_fits(gw.auth_key, req.target) ? 0 : HTTP_REFUSED;
}

std::string fixed_answer(CLOUD_STATE_S& st, const std::string& api) {
    const std::lock_guard lock(st.mtx);
    const auto it = st.faults.answers.find(api);
    return it == st.faults.answers.end() ? "" : it->second;
}

void on_url(CLOUD_STATE_S& st, const Request& req, Response& res) {
    const int status = refuse_status(st, req);
    cloud_tell(st, "request", "url" + (status ? ": status " + std::to_string(status) : ""));
    if (status) {
        res.status = status;
        return;
    }
    if (const std::string fixed = fixed_answer(st, "url"); !fixed.empty()) {
        res.set_content(fixed, "application/json");
        return;
    }
    const std::string api = "https://" + st.host + ':' + std::to_string(st.api_port) + "/api";
    const std::string mqtt = st.host + ':' + std::to_string(st.mqtt_port);
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddNumberToObject(json.get(), "t", static_cast<double>(cloud_time(st)));
    cJSON_AddStringToObject(json.get(), "h_url", api.c_str());
    cJSON_AddStringToObject(json.get(), "hs_url", api.c_str());
    cJSON_AddStringToObject(json.get(), "hs_ip", st.options.listen.c_str());
    cJSON_AddStringToObject(json.get(), "mq_url", mqtt.c_str());
    cJSON_AddStringToObject(json.get(), "mqs_url", mqtt.c_str());
    cJSON_AddStringToObject(json.get(), "mqs_ip", st.options.listen.c_str());
    cJSON* ca = cJSON_AddArrayToObject(json.get(), "ca");
    const std::string api_ca = cloud_certificate_der(st.dir + "/api-cert.pem");
    const std::string broker_ca = cloud_certificate_der(st.dir + "/broker-cert.pem");
    cJSON_AddItemToArray(ca, cJSON_CreateString(api_ca.c_str()));
    if (broker_ca != api_ca) cJSON_AddItemToArray(ca, cJSON_CreateString(broker_ca.c_str()));
    answer_json(res, json);
}

void on_ca(CLOUD_STATE_S& st, const Request& req, Response& res) {
    const std::string host = req.get_param_value("host");
    const std::string port = req.get_param_value("port");
    int status = refuse_status(st, req);
    std::string path = st.dir + "/ca/" + host + '-' + port + ".pem";
    if (host == st.host && port == std::to_string(st.api_port)) path = st.dir + "/api-cert.pem";
    const std::string ca =
        !status && cloud_is_name(host + '-' + port) ? cloud_certificate_der(path) : "";
    if (!status && ca.empty()) status = HTTP_NOT_FOUND;
    cloud_tell(st, "request", "ca " + host + (status ? ": status " + std::to_string(status) : ""));
    if (status) {
        res.status = status;
        return;
    }
    const JSON_PTR json(cJSON_CreateObject());
    cJSON_AddStringToObject(json.get(), "ca", ca.c_str());
    answer_json(res, json);
}

// What faults do to one request.
struct FATE_S {
    int status = 0;
    std::string error_code;
    int delay_ms = 0;
    std::optional<CLOUD_SPOIL_E> spoil;
    std::string fixed_result;
};

FATE_S next_fate(CLOUD_STATE_S& st, const std::string& api) {
    FATE_S fate;
    fate.fixed_result = fixed_answer(st, api);
    const std::lock_guard lock(st.mtx);
    CLOUD_FAULTS_S& faults = st.faults;
    fate.delay_ms = faults.delay_ms;
    if (faults.fails > 0) {
        faults.fails--;
        fate.status = faults.status;
        fate.error_code = faults.error_code;
    } else if (faults.spoils > 0 && (faults.spoil_api.empty() || faults.spoil_api == api)) {
        faults.spoils--;
        fate.spoil = faults.spoil;
    }
    return fate;
}

CLOUD_ANSWER_S from_file(const CLOUD_STATE_S& st, const std::string& api) {
    const std::string text =
        cloud_is_name(api) ? cloud_read_file(st.dir + "/answers/" + api + ".json") : "";
    if (text.empty()) return {"", "API_OR_API_VERSION_WRONG"};
    return {text, ""};
}

CLOUD_ANSWER_S work_out(CLOUD_STATE_S& st, const CLOUD_GATEWAY_S& sender, const Request& req,
                        const cJSON* body) {
    const std::string api = req.get_param_value("api");
    const CLOUD_CALL_S call = {
        .api = api,
        .version = req.get_param_value("version"),
        .body = body,
        .schema = cloud_schema(st.dir, sender.pid),
        .url = "https://" + st.host + ':' + std::to_string(st.api_port),
        .dir = st.dir,
        .now_s = cloud_time(st),
    };
    CLOUD_ANSWER_S answer;
    bool known = false;
    bool logins_changed = false;
    {
        const std::lock_guard lock(st.mtx);
        if (CLOUD_GATEWAY_S* gw = cloud_find_uuid(st.home, sender.uuid)) {
            const std::string key = gw->sec_key;
            const bool bound = gw->bound;
            known = cloud_answer(st.home, *gw, call, answer);
            logins_changed = gw->bound != bound || gw->sec_key != key;
            if (logins_changed) st.listens.erase(CLOUD_TO_DEVICE + gw->dev_id);
        }
    }
    if (!known) return from_file(st, api);
    // The gateway may log in at the broker as soon as it has the answer.
    if (logins_changed) (void)cloud_update_logins(st);  // told by itself
    (void)cloud_save(st);                               // told by itself
    st.changed.notify_all();
    if (answer.protocol != 0) {
        cloud_tell(st, "notice", std::to_string(answer.protocol) + ' ' + answer.data);
        (void)cloud_publish(st, CLOUD_TO_DEVICE + sender.dev_id,  // else nobody listens
                            cloud_envelope(st, sender.local_key, answer.protocol, answer.data));
    }
    return answer;
}

std::string answer_text(const CLOUD_STATE_S& st, const CLOUD_ANSWER_S& answer) {
    const std::string now = std::to_string(cloud_time(st));
    if (answer.error_code.empty() && answer.result == "null")
        return R"({"success":true,"t":)" + now + '}';
    if (answer.error_code.empty())
        return R"({"success":true,"t":)" + now + R"(,"result":)" + answer.result + '}';
    return R"({"success":false,"t":)" + now + R"(,"errorCode":")" + answer.error_code + R"("})";
}

// The request as its sender sealed it.
struct OPENED_S {
    CLOUD_GATEWAY_S sender;
    std::string key;
    std::string text;
    JSON_PTR body;
    bool as_device = false;
};

int open_request(CLOUD_STATE_S& st, const Request& req, OPENED_S& out) {
    out.as_device = req.has_param("device");
    if (out.as_device) {
        const std::lock_guard lock(st.mtx);
        const auto* gw = cloud_find_gateway(st.home, req.get_param_value("device"));
        if (gw) out.sender = *gw;
    } else {
        out.sender = sender_by_uuid(st, req);
    }
    if (out.sender.uuid.empty()) return HTTP_UNKNOWN_SENDER;
    const std::string& secret = out.as_device ? out.sender.sec_key : out.sender.auth_key;
    if (!cloud_sign_fits(secret, req.target)) return HTTP_REFUSED;
    out.key = cloud_key(secret, "body");
    if (cloud_open(out.key, req.target, req.body, out.text) != 0) return HTTP_REFUSED;
    out.body.reset(cJSON_Parse(out.text.c_str()));
    return cJSON_IsObject(out.body.get()) ? 0 : HTTP_BAD_REQUEST;
}

void send_answer(const Request& req, Response& res, const std::string& key, const FATE_S& fate,
                 const std::string& answer) {
    std::string tag = req.body.substr(req.body.size() - CLOUD_TAG_SIZE);
    if (fate.spoil == CLOUD_SPOIL_E::FOREIGN) tag[0] = static_cast<char>(tag[0] ^ 1);
    std::string sealed = cloud_seal(key, tag, answer);
    if (fate.spoil == CLOUD_SPOIL_E::CUT) sealed.resize(sealed.size() - 10);
    res.set_content(sealed, BINARY);
}

void on_api(CLOUD_STATE_S& st, const Request& req, Response& res) {
    const std::string api = req.get_param_value("api");
    OPENED_S request;
    if (const int status = open_request(st, req, request)) {
        cloud_tell(st, "request", api + ": status " + std::to_string(status));
        res.status = status;
        return;
    }
    const FATE_S fate = next_fate(st, api);
    CLOUD_ANSWER_S answer;
    if (fate.status == 0 && !fate.error_code.empty())
        answer.error_code = fate.error_code;
    else if (request.as_device && !request.sender.bound)
        answer.error_code = "DEVICE_REMOVED";
    else if (!fate.fixed_result.empty())
        answer.result = fate.fixed_result;
    else if (fate.status == 0)
        answer = work_out(st, request.sender, req, request.body.get());

    std::string name;
    std::string id;
    {
        const std::lock_guard lock(st.mtx);
        const auto* gw = cloud_find_uuid(st.home, request.sender.uuid);
        id = gw && !gw->dev_id.empty() ? gw->dev_id : request.sender.uuid;
        name = cloud_short_name(st.home, id);
    }
    std::string outcome;
    if (fate.status) outcome = ": status " + std::to_string(fate.status);
    if (!answer.error_code.empty()) outcome = ": " + answer.error_code;
    const std::string line = cloud_tell(st, "request", name + ' ' + api + outcome);
    st.events.add({CLOUD_EVENT_E::REQUEST, id, api, request.text, line});

    std::this_thread::sleep_for(std::chrono::milliseconds(fate.delay_ms));
    if (fate.status)
        res.status = fate.status;
    else
        send_answer(req, res, request.key, fate, answer_text(st, answer));
}

void on_download(CLOUD_STATE_S& st, const Request& req, Response& res) {
    const std::string name = req.matches[1];
    auto bytes = std::make_shared<const std::string>(cloud_read_file(st.dir + "/files/" + name));
    if (!cloud_is_name(name) || bytes->empty()) {
        res.status = HTTP_NOT_FOUND;
        return;
    }
    CLOUD_FILE_S fault;
    {
        const std::lock_guard lock(st.mtx);
        if (const auto it = st.faults.files.find(name); it != st.faults.files.end()) {
            fault = it->second;
            if (it->second.cuts > 0) it->second.cuts--;
        }
    }
    const bool cut = fault.cuts > 0;
    const std::string query = req.target.substr(std::min(req.target.find('?'), req.target.size()));
    cloud_tell(st, "request", "file " + name + uni_printable(query) + (cut ? ": cut" : ""));
    if (!fault.ranges) {  // a body of unknown length is always sent whole
        res.status = HTTP_OK;
        res.set_chunked_content_provider(BINARY, [=](size_t offset, httplib::DataSink& sink) {
            const size_t end = cut ? bytes->size() / 2 : bytes->size();
            if (offset < end) return sink.write(bytes->data() + offset, end - offset);
            if (!cut) sink.done();
            return !cut;
        });
        return;
    }
    res.set_content_provider(bytes->size(), BINARY,
                             [=](size_t offset, size_t length, httplib::DataSink& sink) {
                                 if (!cut) return sink.write(bytes->data() + offset, length);
                                 sink.write(bytes->data() + offset, length / 2);
                                 return false;
                             });
}

// A test may have named the place itself, by a fixed answer.
bool brings_token(CLOUD_STATE_S& st, const std::string& name, const Request& req) {
    const std::lock_guard lock(st.mtx);
    const auto place = st.home.uploads.find(name);
    return place == st.home.uploads.end() ||
           cloud_equal(req.get_header_value(CLOUD_UPLOAD_HEADER), place->second.token);
}

void on_upload(CLOUD_STATE_S& st, const Request& req, Response& res) {
    const std::string name = req.matches[1];
    if (!cloud_is_name(name) || !name.starts_with(CLOUD_UPLOAD_PREFIX) ||
        !brings_token(st, name, req)) {
        res.status = HTTP_REFUSED;
        return;
    }
    std::ofstream(st.dir + "/files/" + name, std::ios::binary) << req.body;
    cloud_tell(st, "request", "file " + name + ", " + std::to_string(req.body.size()) + " bytes");
}

void on_object(CLOUD_STATE_S& st, const Request& req, Response& res) {
    const std::string object = req.matches[1];
    const std::string file = cloud_object_file(st.dir, object);
    res.status = HTTP_OK;
    if (!cloud_object_is_signed(req.method, req.target, req.get_header_value("Host"),
                                cloud_time(st)))
        res.status = HTTP_REFUSED;
    else if (req.method == "PUT")
        std::ofstream(file, std::ios::binary) << req.body;
    else if (std::filesystem::exists(file))
        res.set_content(cloud_read_file(file), BINARY);
    else
        res.status = HTTP_NOT_FOUND;
    cloud_tell(st, "request", req.method + ' ' + object + ": status " + std::to_string(res.status));
}

// A caller on this machine comes from the loopback or from the very address
// that we listen on; nobody else can have either. Other users of the machine
// lack the proof.
void on_admin(CLOUD_STATE_S& st, const Request& req, Response& res) {
    const bool local = req.remote_addr == "127.0.0.1" || req.remote_addr == st.options.listen;
    const bool owner =
        cloud_equal(req.get_header_value("Authorization"), cloud_admin_proof(st.dir));
    if (!local || !owner || !st.options.admin) {
        res.status = HTTP_REFUSED;
        return;
    }
    res.set_content(st.options.admin(req.body), "text/plain");
}

}  // namespace

CLOUD_STATE_S::CLOUD_STATE_S() = default;
CLOUD_STATE_S::~CLOUD_STATE_S() = default;

int cloud_http_start(CLOUD_STATE_S& st) {
    st.http = std::make_unique<httplib::SSLServer>([&st](SSL_CTX& context) {
        SSL_CTX_set_min_proto_version(&context, TLS1_2_VERSION);
        SSL_CTX_set_cert_cb(&context, use_certificate, &st);
        return true;
    });
    httplib::SSLServer& http = *st.http;
    // The library's own choice would let two servers share one port.
    http.set_socket_options([](socket_t fd) {
        const int yes = 1;
        setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    });
    http.set_tcp_nodelay(true);
    http.set_keep_alive_max_count(1);  // an idle connection would hold up the stop
    http.set_payload_max_length(UPLOAD_MAX);

    using HANDLER = void (*)(CLOUD_STATE_S&, const Request&, Response&);
    const auto bind = [&st](HANDLER handler) {
        return [&st, handler](const Request& req, Response& res) { handler(st, req, res); };
    };
    http.Post("/url", bind(on_url));
    http.Post("/ca", bind(on_ca));
    http.Post("/api", bind(on_api));
    http.Post("/admin", bind(on_admin));
    http.Get("/files/([^/]+)", bind(on_download));
    http.Put("/files/([^/]+)", bind(on_upload));
    const std::string objects = std::string("/") + CLOUD_BUCKET + "/(.+)";
    http.Get(objects, bind(on_object));
    http.Put(objects, bind(on_object));

    if (!http.bind_to_port(st.options.listen, st.api_port)) return -1;
    st.http_thread = std::thread([&http] { http.listen_after_bind(); });
    // A stop before it runs would be lost.
    for (int i = 0; i < START_TRIES && !http.is_running(); i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return http.is_running() ? 0 : -1;
}

void cloud_http_stop(CLOUD_STATE_S& st) {
    if (!st.http_thread.joinable()) return;
    st.http->stop();
    st.http_thread.join();
}
