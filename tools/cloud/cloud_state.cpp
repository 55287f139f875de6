#include "tools/cloud/cloud_state.h"

#include <array>
#include <filesystem>

#include "runtime/bytes.h"
#include "storage/store_file.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_certificate.h"
#include "tools/cloud/cloud_screens.h"
#include "tools/cloud/cloud_time.h"
#include "tools/cloud/mister_file.h"

namespace fs = std::filesystem;

namespace {

constexpr int LOGIN_WAIT_MS = 2000;
constexpr auto SAVE_PAUSE = std::chrono::seconds(1);

int prepare_directory(CLOUD_STATE_S& st) {
    std::error_code error;
    for (const char* part : {"answers", "ca", "files", "products"})
        fs::create_directories(fs::path(st.dir) / part, error);
    if (error) return -1;
    const bool is_new = fs::create_directory(fs::path(st.dir) / "trans", error);
    if (error || (is_new && cloud_trans_put(st.dir, MISTER_FILE) != 0)) return -1;
    fs::permissions(st.dir, fs::perms::owner_all, error);  // it holds keys
    return error ? -1 : 0;
}

// One pair serves both servers at first, and its certificate is what gateways
// are told to trust. It names the address, so another address needs a new one.
int prepare_certificates(CLOUD_STATE_S& st) {
    const std::string& dir = st.dir;
    const CLOUD_CERT_S cert = {.address = st.options.listen};
    if (st.home.listen == cert.address && fs::exists(dir + "/ca.pem")) return 0;
    st.home.listen = cert.address;
    if (cloud_make_certificate(dir, "api", cert) != 0) return -1;
    std::error_code error;
    const auto copy = [&](const char* from, const char* to) {
        if (!error)
            fs::copy_file(fs::path(dir) / from, fs::path(dir) / to,
                          fs::copy_options::overwrite_existing, error);
    };
    copy("api-key.pem", "broker-key.pem");
    copy("api-cert.pem", "broker-cert.pem");
    copy("api-cert.pem", "ca.pem");
    return error ? -1 : 0;
}

// The ports of the last time, else the wanted ones, else free ones.
int prepare_ports(CLOUD_STATE_S& st) {
    const auto choose = [&](PortHold& hold, uint16_t& kept, uint16_t wanted) {
        const uint16_t port = hold.take(st.options.listen, kept ? kept : wanted);
        if (kept && port != kept) {
            cloud_tell(st, "error", "port " + std::to_string(kept) + " is in use");
            return uint16_t{0};
        }
        return kept = port;
    };
    st.api_port = choose(st.api_hold, st.home.api_port, st.options.api_port);
    st.mqtt_port = choose(st.mqtt_hold, st.home.mqtt_port, st.options.mqtt_port);
    return st.api_port && st.mqtt_port ? 0 : -1;
}

int load_home(CLOUD_STATE_S& st) {
    const std::string path = st.dir + "/cloud.json";
    const std::string text = cloud_read_file(path);
    st.home = {};
    if (text.empty() || cloud_home_parse(text, st.home) == 0) return 0;
    cloud_tell(st, "error", path + " is damaged");
    return -1;
}

}  // namespace

int cloud_prepare(CLOUD_STATE_S& st) {
    for (const auto step : {prepare_directory, load_home, prepare_ports, prepare_certificates,
                            cloud_save, cloud_update_logins})
        if (const int ret = step(st)) return ret;
    return 0;
}

int64_t cloud_time(const CLOUD_STATE_S& st) {
    return cloud_posix_s() + st.options.clock_s;
}

std::string cloud_tell(CLOUD_STATE_S& st, const char* word, const std::string& text) {
    const std::string line = cloud_line(word, text);
    if (st.options.tell) st.options.tell(line);
    return line;
}

int cloud_save(CLOUD_STATE_S& st) {
    const std::lock_guard files(st.files);
    std::string text;
    {
        const std::lock_guard lock(st.mtx);
        cloud_screens_tidy(st.home);
        text = cloud_home_text(st.home);
        st.untold = true;
        st.to_tell.notify_one();
        st.unsaved = false;
    }
    const int ret = replace_file(st.dir + "/cloud.json", bytes_of(text));
    if (ret) cloud_tell(st, "error", "cloud.json cannot be written");
    return ret;
}

int cloud_save_news(CLOUD_STATE_S& st) {
    {
        const std::scoped_lock locks(st.files, st.mtx);  // a save under way ends first
        if (!st.unsaved) return 0;
    }
    return cloud_save(st);
}

void cloud_keep_saving(CLOUD_STATE_S& st, const std::stop_token& stop) {
    std::unique_lock lock(st.mtx);
    while (st.to_save.wait(lock, stop, [&] { return st.unsaved; }) && !stop.stop_requested()) {
        lock.unlock();
        (void)cloud_save(st);  // told by itself
        lock.lock();
        st.to_save.wait_for(lock, stop, SAVE_PAUSE, [] { return false; });
    }
}

int cloud_update_logins(CLOUD_STATE_S& st) {
    std::vector<CLOUD_LOGIN_S> logins = {{"cloud", st.password}};
    const auto add = [&](const std::string& user, const std::string& secret) {
        logins.push_back({user, cloud_hex(cloud_key(secret, "mqtt"))});
    };
    {
        const std::lock_guard files(st.files);
        {
            const std::lock_guard lock(st.mtx);
            for (const CLOUD_GATEWAY_S& gw : st.home.gateways) {
                if (!st.mqtt) break;  // the cloud must be the first at a new broker
                if (gw.wifi) continue;
                add(gw.uuid, gw.auth_key);
                if (gw.bound) add(gw.dev_id, gw.sec_key);
            }
        }
        if (cloud_write_logins(st.dir, logins) != 0) {
            cloud_tell(st, "error", "the broker takes no logins; is mosquitto installed?");
            return -1;
        }
    }
    // Before the first start there is nobody to tell.
    if (st.mqtt && cloud_mqtt_wait_up(st, LOGIN_WAIT_MS)) st.broker.reload();
    return 0;
}
