#include "cloud_storage/upload_notification.h"

#include <fstream>
#include <map>
#include <mutex>
#include <optional>

#include "cloud_storage/cloud_httpc.h"
#include "cloud_storage/picture_cipher.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_file.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr int64_t CONFIG_VALID_MS = 600'000;
constexpr uint32_t PRO_MAP_UPLOADED = 601;
constexpr char MAP_CONTENT_TYPE[] = "application/png";
constexpr STORAGE_KIND_E KINDS[] = {  // by configuration type
    STORAGE_KIND_MOTION, STORAGE_KIND_MEDIA, STORAGE_KIND_COMMON, STORAGE_KIND_COMMON_SIZE};

using STORAGE_PTR = std::shared_ptr<const STORAGE_CONFIG_S>;

// Which of the cloud's storages.
struct PLACE_S {
    UPLOAD_CFG_TYPE_E cfg_type = UPLOAD_CFG_MOTION;
    bool unify = false;
    std::string node_id;
    auto operator<=>(const PLACE_S&) const = default;
};

struct FILE_S {
    std::string name;
    std::string content_type;
    std::string_view data;
    std::string key;  // for the message
};

struct KNOWN_S {
    STORAGE_PTR storage;
    int64_t fetched_ms = 0;
};

struct FRAGMENTS_S {
    size_t total_len = 0;
    std::string data;
};

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::map<PLACE_S, KNOWN_S> known;
    std::map<UPLOAD_CFG_TYPE_E, FRAGMENTS_S> fragments;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int illegal_input(const char* function) {
    PR_ERR("%s illegal input", function);
    return notification_failed("param_err", OPRT_INVALID_PARM);
}

STORAGE_PTR known_storage(const PLACE_S& place) {
    const std::lock_guard lock(state().mtx);
    const auto found = state().known.find(place);
    if (found == state().known.end()) return nullptr;
    return plat_now_ms() - found->second.fetched_ms < CONFIG_VALID_MS ? found->second.storage
                                                                      : nullptr;
}

int fetch_storage(const PLACE_S& place, size_t size, STORAGE_PTR& storage) {
    PR_DEBUG("cloud config %d Not Inited", place.cfg_type);
    STORAGE_CONFIG_S cfg;
    const int ret = place.unify
                        ? get_unify_storage_config(place.node_id, cfg)
                        : get_storage_config(KINDS[place.cfg_type], place.node_id, size, cfg);
    if (ret != OPRT_OK) {
        PR_ERR("cloud_get_detect_storage_config fail, ret %d", ret);
        return ret;
    }
    PR_DEBUG("cloud config %d Init Success", place.cfg_type);
    storage = std::make_shared<STORAGE_CONFIG_S>(std::move(cfg));
    if (place.cfg_type == UPLOAD_CFG_COMMON_SIZE) return OPRT_OK;
    const std::lock_guard lock(state().mtx);
    state().known[place] = {storage, plat_now_ms()};
    return OPRT_OK;
}

int find_storage(const PLACE_S& place, size_t size, STORAGE_PTR& storage) {
    if (size_t(place.cfg_type) >= std::size(KINDS)) {
        PR_ERR("not found suit upload cfg type %d, dev index %d", place.cfg_type, 0);
        return notification_failed("param_err", OPRT_INVALID_PARM);
    }
    storage = known_storage(place);
    const int ret = storage ? OPRT_OK : fetch_storage(place, size, storage);
    if (ret == OPRT_OK) return OPRT_OK;
    PR_ERR("__notification_content_upload_from_buffer init failed:%d", ret);
    return notification_failed("get_cfg_err", OPRT_UPLOAD_CONFIG);
}

bool is_whole(const FILE_S& file) {
    return !file.name.empty() && !file.content_type.empty() && !file.data.empty();
}

int put(const STORAGE_PTR& storage, const FILE_S& file, NOTIFICATION_MSG_S& msg) {
    std::string object;
    if (int ret = cloud_storage_put(*storage, file.name, file.content_type, file.data, object)) {
        PR_ERR("__notification_content_upload_from_buffer put failed:%d", ret);
        return notification_failed("put_fail", OPRT_UPLOAD_PUT);
    }
    PR_DEBUG("Bucket:%s", uni_printable(storage->bucket).c_str());
    PR_DEBUG("Add Obj %s To Msg[%d]", uni_printable(object).c_str(), int(msg.files.size()));
    msg.bucket = storage->bucket;
    msg.files.push_back({object, file.key, storage});
    PR_DEBUG("__notification_content_upload_from_buffer success");
    return OPRT_OK;
}

int __notification_content_upload_from_buffer(const PLACE_S& place, const FILE_S& file,
                                              NOTIFICATION_MSG_S& msg) {
    if (!is_whole(file)) return illegal_input(__func__);
    STORAGE_PTR storage;
    const int ret = find_storage(place, file.data.size(), storage);
    return ret != OPRT_OK ? ret : put(storage, file, msg);
}

enum class KEY_E { none, new_one, issued };

// A picture or a clip.
struct CONTENT_S {
    int index = 0;
    std::string_view suffix;
    std::string_view data;
    KEY_E key = KEY_E::none;
    std::string_view media_key;
};

int upload_content(const char* caller, const PLACE_S& place, const CONTENT_S& content,
                   NOTIFICATION_MSG_S& msg) {
    if (content.suffix.empty() || content.data.empty()) return illegal_input(caller);
    const std::string suffix(content.suffix);
    FILE_S file = {std::to_string(content.index) + "." + suffix, "image/" + suffix, content.data};

    std::string encrypted;
    if (suffix.starts_with("media")) {
        file.content_type = "media/av";
        file.key = content.media_key;
    } else if (content.key != KEY_E::none) {
        if (content.key == KEY_E::new_one)
            file.key = uni_random_string(PICTURE_KEY_LEN);
        else if (const int ret = picture_key_fetch(place.node_id, file.key))
            return notification_failed("key_err", ret);
        if (const int ret = picture_encrypt(content.data, file.key, encrypted))
            return notification_failed("enpic_err", ret);
        file.data = encrypted;
    }
    return __notification_content_upload_from_buffer(place, file, msg);
}

int read_local(const std::string& path, std::string& data) {
    const int64_t size = rori_hal_fs_get_size(path);
    if (size > int64_t{UPLOAD_SIZE_MAX}) {
        PR_ERR("Malloc Fail %d", int(std::min<int64_t>(size, INT32_MAX)));
        return notification_failed("malloc_err", OPRT_MALLOC_FAILED);
    }
    data.resize(size_t(std::max<int64_t>(size, 0)));
    if (std::ifstream(path, std::ios::binary).read(data.data(), std::ssize(data))) return OPRT_OK;
    PR_ERR("File Open Fails:%s", uni_printable(path).c_str());
    return notification_failed("content_err", OPRT_COM_ERROR);
}

// The file, once it is whole.
std::optional<std::string> gather(UPLOAD_CFG_TYPE_E cfg_type, std::string_view fragment,
                                  size_t total_len) {
    std::unique_lock lock(state().mtx);
    FRAGMENTS_S& file = state().fragments.try_emplace(cfg_type, total_len).first->second;
    const size_t had = file.data.size();
    file.data += fragment.substr(0, file.total_len - had);
    if (file.data.size() < file.total_len) return {};
    std::string whole = std::move(file.data);
    state().fragments.erase(cfg_type);
    lock.unlock();

    if (had + fragment.size() > whole.size())
        PR_ERR("upload len %d + data_len %d > total_len %d", int(had), int(fragment.size()),
               int(whole.size()));
    return whole;
}

int tell_map(const MAP_UPLOAD_S& map, const NOTIFICATION_MSG_S& msg) {
    const std::string& object = msg.files.front().file;
    const std::string text = "{\"mapType\":" + std::to_string(map.map_type) +
                             ",\"mapPath\":" + json_quoted(object) +
                             ",\"mapId\":" + std::to_string(map.id) + "}";
    const int by_mqtt = map.tell_mqtt ? mqc_send_custom_mqtt_msg(PRO_MAP_UPLOADED, text) : OPRT_OK;
    if (by_mqtt != OPRT_OK) PR_ERR("mqc_send_custom_mqtt_msg failed:%d", by_mqtt);
    if (!map.tell_http) return by_mqtt;

    const int by_http =
        cloud_httpc_upload_complete(uni_time_get_posix(), "pic", map.extend, msg.bucket, object);
    if (by_http != OPRT_OK) PR_ERR("__map_http_update_extend_msg failed:%d", by_http);
    return by_mqtt != OPRT_OK ? by_mqtt : by_http;
}

}  // namespace

int upload_notification_init() {
    return OPRT_OK;  // its state comes with the first use
}

int notification_check_start() {
    const std::lock_guard lock(state().mtx);
    state().known.clear();
    return OPRT_OK;
}

int rori_notification_content_upload_from_buffer(UPLOAD_CFG_TYPE_E cfg_type, int index,
                                                 std::string_view suffix, std::string_view data,
                                                 bool encrypt, NOTIFICATION_MSG_S& msg) {
    const KEY_E key = encrypt ? KEY_E::new_one : KEY_E::none;
    return upload_content(__func__, {cfg_type}, {index, suffix, data, key}, msg);
}

int rori_notification_content_upload_from_buffer_generic(int index, std::string_view suffix,
                                                         std::string_view data,
                                                         NOTIFICATION_MSG_S& msg) {
    return upload_content(__func__, {UPLOAD_CFG_MOTION}, {index, suffix, data, KEY_E::new_one},
                          msg);
}

int rori_notification_content_upload_from_buffer_unify(UPLOAD_CFG_TYPE_E cfg_type, int index,
                                                       std::string_view suffix,
                                                       std::string_view data,
                                                       std::string_view media_key,
                                                       NOTIFICATION_MSG_S& msg) {
    return upload_content(__func__, {cfg_type}, {index, suffix, data, KEY_E::issued, media_key},
                          msg);
}

int rori_notify_content_upload(const RORI_NOTIFY_CONTENT_S& content, NOTIFICATION_MSG_S& msg) {
    if (content.index != 0) {
        PR_ERR("index %d larger than %d", content.index, 0);
        return notification_failed("param_err", OPRT_INVALID_PARM);
    }
    const KEY_E key = content.plain ? KEY_E::none : KEY_E::issued;
    return upload_content(__func__, {content.cfg_type, content.unify, content.node_id},
                          {content.index, content.suffix, content.data, key}, msg);
}

int rori_notification_content_upload_from_file(UPLOAD_CFG_TYPE_E cfg_type, const std::string& local,
                                               std::string_view content_type, std::string_view name,
                                               NOTIFICATION_MSG_S& msg) {
    std::string data;
    if (const int ret = read_local(local, data)) return ret;
    return __notification_content_upload_from_buffer(
        {cfg_type}, {std::string(name), std::string(content_type), data}, msg);
}

int rori_notification_content_upload_from_custom_ctx(const STORAGE_CONFIG_S& ctx,
                                                     std::string_view content_type,
                                                     std::string_view name, std::string_view data,
                                                     NOTIFICATION_MSG_S& msg) {
    const FILE_S file = {std::string(name), std::string(content_type), data};
    if (!is_whole(file)) return illegal_input(__func__);
    return put(std::make_shared<STORAGE_CONFIG_S>(ctx), file, msg);
}

int __notification_content_upload_from_buffer_subpack(UPLOAD_CFG_TYPE_E cfg_type,
                                                      std::string_view content_type,
                                                      std::string_view name,
                                                      std::string_view fragment, size_t total_len,
                                                      NOTIFICATION_MSG_S& msg) {
    FILE_S file = {std::string(name), std::string(content_type), fragment};
    if (!is_whole(file) || total_len == 0 || total_len > UPLOAD_SIZE_MAX)
        return illegal_input(__func__);
    const auto whole = gather(cfg_type, fragment, total_len);
    if (!whole) return OPRT_OK;
    file.data = *whole;
    return __notification_content_upload_from_buffer({cfg_type}, file, msg);
}

int notification_subpack_reset(UPLOAD_CFG_TYPE_E cfg_type) {
    const std::lock_guard lock(state().mtx);
    state().fragments.erase(cfg_type);
    return OPRT_OK;
}

int map_upload_from_buffer(const MAP_UPLOAD_S& map, std::string_view data) {
    PR_DEBUG("map send data. id:%d buf_len:%u cloud_name:%s map_type:%d %d extend:%s %d", map.id,
             unsigned(data.size()), uni_printable(map.cloud_name).c_str(), map.map_type,
             map.tell_mqtt, uni_printable(map.extend).c_str(), map.tell_http);
    NOTIFICATION_MSG_S msg;
    const int ret = __notification_content_upload_from_buffer(
        {UPLOAD_CFG_COMMON}, {map.cloud_name, MAP_CONTENT_TYPE, data}, msg);
    return ret != OPRT_OK ? ret : tell_map(map, msg);
}

int map_upload_from_file(const MAP_UPLOAD_S& map, const std::string& local_name) {
    if (local_name.empty()) {
        PR_ERR("local_name is null");
        return OPRT_INVALID_PARM;
    }
    std::string data;
    const int ret = read_local(local_name, data);
    return ret != OPRT_OK ? ret : map_upload_from_buffer(map, data);
}

int map_content_upload_encrypted(UPLOAD_CFG_TYPE_E cfg_type, std::string_view name,
                                 std::string_view data, NOTIFICATION_MSG_S& msg) {
    if (name.empty() || data.empty()) return illegal_input(__func__);
    STORAGE_PTR storage;
    if (const int ret = find_storage({cfg_type}, encrypted_size(data.size()), storage)) return ret;
    std::string encrypted;
    if (const int ret = map_encrypt(data, storage->encrypt_key, encrypted))
        return notification_failed("enpic_err", ret);
    return put(storage, {std::string(name), MAP_CONTENT_TYPE, encrypted}, msg);
}
