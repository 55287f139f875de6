#include "infrared/ir_library.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <utility>

#include "panel_svc/rori_base_event.h"
#include "runtime/bytes.h"
#include "runtime/listeners.h"
#include "runtime/log_call.h"
#include "runtime/queue_timer.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "runtime/workq.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "storage/store_file.h"
#include "svc_ctrl_center/api/lists.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_devos/rori_devos_reset.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view DB_PREFIX = "ir_";
constexpr uint32_t DB_MAX_BYTES = 1 << 20;
constexpr size_t PATH_MAX_SIZE = 160;
constexpr uint16_t QUEUE_SIZE = 1024;
constexpr char SUBSCRIBER[] = "ir_lib_manage";
constexpr int RETRIES = 3;
constexpr uint32_t RETRY_MS = 60'000;  // and up to as much again by chance

struct STATE_S {
    Listener<IR_LIBRARY_READY_CB> ready;

    std::mutex disk_mtx;  // held over a change of store and libraries; taken before mtx
    std::mutex mtx;       // guards everything below
    WORKQUEUE_HANDLE downloads;
    std::string path;
    std::vector<std::string> languages = {"zh"};
    std::string language = "zh";
    std::map<std::string, IR_LIBRARY_PTR, std::less<>> libraries;
    std::set<std::string, std::less<>> queued;
    std::string awaited;  // whose download runs; emptied when that is no longer wanted
    std::map<std::string, int, std::less<>> failures;  // in a row; those devices are tried again
    std::unique_ptr<QueueTimer> retry;                 // set by the init
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int missing(const char* argument) {
    PR_ERR("%s null", argument);
    return OPRT_INVALID_PARM;
}

std::string category_of(std::string_view dev_id) {
    const auto info = rori_get_dev_brief_info(dev_id);
    return info ? info->category : "";
}

void show(const std::string& dev_id, IR_LIBRARY_PTR library) {
    PR_DEBUG("ir lib info lib->dev = %s head = %s num = %d code_type = %d", dev_id.c_str(),
             uni_printable(library->base.head).c_str(), int(library->keys.size()),
             library->base.codeDataType);
    const std::lock_guard lock(state().mtx);
    state().libraries[dev_id].swap(library);
}

// --- the store: a database for each device

std::string db_of(std::string_view dev_id) {
    return std::string(DB_PREFIX).append(dev_id);
}

int open_db(std::string_view dev_id) {
    const int ret = rcd_db_create(db_of(dev_id), DB_MAX_BYTES);
    if (ret != OPRT_OK) PR_ERR("rcd_db_create name:%s fail %d.", db_of(dev_id).c_str(), ret);
    return ret;
}

int store(const std::string& dev_id, const std::string& text) {
    if (const int ret = open_db(dev_id)) return ret;
    const int ret = rcd_entry_kv_write(db_of(dev_id), dev_id, with_nul(text));
    if (ret != OPRT_OK) PR_ERR("rcd_entry_kv_write ir code:%s fail %d.", dev_id.c_str(), ret);
    return ret;
}

int drop(std::string_view dev_id) {
    const int ret = open_db(dev_id);
    return ret == OPRT_OK ? rcd_db_drop(db_of(dev_id)) : ret;
}

std::vector<std::string> stored_ids() {
    std::vector<std::string> names, ids;
    LOG_CALL(rcd_db_names_get(names));
    for (const std::string& name : names)
        if (name.starts_with(DB_PREFIX) && ir_is_sound_id(name.substr(DB_PREFIX.size())))
            ids.push_back(name.substr(DB_PREFIX.size()));
    return ids;
}

IR_LIBRARY_PTR parse(const std::string& dev_id, const std::string& text) {
    return ir_library_read(JSON_PTR(cJSON_Parse(text.c_str())).get(), category_of(dev_id));
}

// The file goes only when the store has it for good.
void import_file(const fs::path& path) {
    const std::string dev_id = path.filename();
    StoreFile file;
    std::vector<uint8_t> bytes;
    if (!ir_is_sound_id(dev_id) || open_file(path, file) != 0 || read_file(file, bytes) != 0) {
        PR_ERR("open ir lib error!");
        return;
    }
    std::string text(text_of(bytes));
    up_to_nul(text);
    if (parse(dev_id, text) && store(dev_id, text) == OPRT_OK && rcd_db_save_all() == OPRT_OK)
        LOG_CALL(remove_file(path));
}

void rori_ir_center_update_libs(const std::string& folder) {
    std::error_code error;
    std::vector<fs::path> files;
    for (fs::directory_iterator it(folder, error), end; !error && it != end; it.increment(error))
        if (std::error_code unknown; it->is_regular_file(unknown)) files.push_back(it->path());
    if (error) PR_DEBUG("rori_ir_center_update_libs opendir error,error:%d", error.value());
    std::ranges::for_each(files, import_file);
}

void rori_ir_center_load_libs_rcd() {
    for (const std::string& dev_id : stored_ids()) {
        std::string text;
        if (open_db(dev_id) != OPRT_OK || rcd_entry_kv_read(db_of(dev_id), dev_id, text) != OPRT_OK)
            continue;
        IR_LIBRARY_PTR library = parse(dev_id, text);
        if (!library) continue;
        show(dev_id, std::move(library));
        state().ready.tell(dev_id);
    }
}

// --- downloads, on their thread

int rori_ir_center_http_post(const char* api, const std::string& body, JSON_PTR& result) {
    return rori_ctrl_http_post(api, "1.0", {}, body, {}, &result);
}

// False also when the cloud doesn't say.
bool is_up_to_date(const std::string& dev_id) {
    const char* id = dev_id.c_str();
    JSON_PTR time;
    const int ret = rori_ir_center_http_post("thing.infrared.remote.update.time",
                                             R"({"devId":)" + json_quoted(dev_id) + '}', time);
    if (ret == OPRT_OK && cJSON_IsNumber(time.get())) {
        const IR_LIBRARY_PTR known = ir_library_get(dev_id);
        return known && known->base.latestUpdateTime >= time->valuedouble;
    }
    if (ret == OPRT_OK && time) PR_ERR("get dev:%s result type:%d is not num", id, time->type);
    if (ret == OPRT_OK && !time) PR_ERR("get dev:%s result is null", id);
    PR_ERR("get dev:%s code update time error: %d", id, ret);
    return false;
}

IR_LIBRARY_PTR fetch(const std::string& dev_id, const std::vector<std::string>& languages) {
    std::shared_ptr<IR_LIBRARY_S> library;
    for (const std::string& lang : languages) {
        JSON_PTR answer;
        const std::string body =
            R"({"devId":)" + json_quoted(dev_id) + R"(,"lang":)" + json_quoted(lang) + '}';
        if (const int ret = rori_ir_center_http_post("rori.device.infrared.get.code.data.by.devId",
                                                     body, answer)) {
            PR_ERR("get dev error: %d", ret);
            return nullptr;
        }
        if (!library) library = ir_library_read(answer.get(), category_of(dev_id));
        if (!library || !cJSON_IsArray(cJSON_GetObjectItem(answer.get(), "keyCodeList")))
            return nullptr;
        ir_library_add_names(*library, answer.get(), lang);
    }
    return library;
}

bool install(const std::string& dev_id, IR_LIBRARY_PTR library) {
    STATE_S& st = state();
    const std::string text = ir_library_print(*library);
    const std::lock_guard disk(st.disk_mtx);
    std::unique_lock lock(st.mtx);
    const bool is_wanted = st.awaited == dev_id;
    lock.unlock();
    if (!is_wanted) PR_ERR("dev not exist");
    if (!is_wanted || store(dev_id, text) != OPRT_OK) return false;
    show(dev_id, std::move(library));
    return true;
}

void again_later(const std::string& dev_id, int failures) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (failures > RETRIES || st.awaited != dev_id) return;
    st.failures[dev_id] = failures;
    st.retry->within(RETRY_MS + uni_random_range(RETRY_MS));
}

void try_again() {
    std::unique_lock lock(state().mtx);
    const auto failures = state().failures;
    lock.unlock();
    for (const auto& entry : failures) (void)rori_ir_center_lib_download(entry.first);  // logs
}

void download(const std::string& dev_id) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.queued.erase(dev_id) == 0) return;
    st.awaited = dev_id;
    const auto failed = st.failures.extract(dev_id);
    const std::vector<std::string> languages = st.languages;
    lock.unlock();

    if (is_up_to_date(dev_id)) {
        PR_DEBUG("dev:%s do not need update", dev_id.c_str());
    } else if (IR_LIBRARY_PTR fresh = fetch(dev_id, languages); fresh && install(dev_id, fresh)) {
        st.ready.tell(dev_id);
    } else {
        PR_ERR("ir center download lib error,dev_id = %s", dev_id.c_str());
        again_later(dev_id, failed ? failed.mapped() + 1 : 1);
    }
}

// --- events

int on_info_sync(void* data) {
    if (!data || *static_cast<const uint8_t*>(data) != TY_CTRL_INFO_DEVICES) return OPRT_OK;
    // Taken first: one that comes meanwhile may belong to a device that the list lacks yet.
    std::unique_lock lock(state().mtx);
    const auto libraries = state().libraries;
    lock.unlock();
    std::vector<RORI_DEV_BRIEF_INFO_S> shown;
    const int ret = rori_get_dev_brief_info_list(shown);
    if (ret != OPRT_OK && ret != OPRT_NOT_FOUND) return ret;
    for (const auto& [dev_id, library] : libraries)
        if (std::ranges::count(shown, dev_id, &RORI_DEV_BRIEF_INFO_S::dev_id) == 0)
            LOG_CALL(rori_ir_center_del_code_lib(dev_id));
    return OPRT_OK;
}

void on_reset(GW_RESET_TYPE_E) {
    STATE_S& st = state();
    const std::lock_guard disk(st.disk_mtx);
    std::unique_lock lock(st.mtx);
    st.libraries.clear();
    st.queued.clear();
    st.failures.clear();
    st.awaited.clear();
    lock.unlock();
    for (const std::string& dev_id : stored_ids()) LOG_CALL(drop(dev_id));
}

}  // namespace

int rori_ir_center_service_init(std::string_view path) {
    if (path.size() > PATH_MAX_SIZE) {
        PR_ERR("rori_ir_center_service_init parm err");
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    const std::lock_guard one_at_a_time(st.disk_mtx);
    if (st.downloads) {
        PR_DEBUG("rori_ir_center_service_init ok not need init");
        return OPRT_OK;
    }
    WORKQUEUE_HANDLE queue;
    if (const int ret = tal_workqueue_create(QUEUE_SIZE, {10240, 2, "ir_lib_sevice_http"}, queue)) {
        PR_ERR("CreateAndStart task ir lib service err:%d", ret);
        return ret;
    }
    const std::lock_guard lock(st.mtx);
    st.downloads = queue;
    st.retry = std::make_unique<QueueTimer>(queue, try_again);
    st.path = path;
    return OPRT_OK;
}

int rori_ir_center_service_register(std::string_view name, IR_LIBRARY_READY_CB ready) {
    if (name.empty()) return missing("dev_id");
    STATE_S& st = state();
    st.ready.set(std::move(ready));
    std::unique_lock lock(st.mtx);
    const std::string path = st.path;
    lock.unlock();
    if (!path.empty()) rori_ir_center_update_libs(path + '/' + std::string(name));
    rori_ir_center_load_libs_rcd();
    const int ret = rori_base_event_subscribe(TY_EVENT_ALL_INFO_SYNC, SUBSCRIBER, on_info_sync);
    return ret == OPRT_OK ? reset_listen(SUBSCRIBER, on_reset) : ret;
}

int rori_ir_center_lib_download(std::string_view dev_id) {
    if (!ir_is_sound_id(dev_id)) return missing("dev_id");
    STATE_S& st = state();
    const std::string id(dev_id);
    std::unique_lock lock(st.mtx);
    if (!st.queued.insert(id).second) return OPRT_OK;
    const WORKQUEUE_HANDLE queue = st.downloads;
    lock.unlock();
    const int ret = queue ? tal_workqueue_schedule(queue, [id] { download(id); }) : OPRT_COM_ERROR;
    if (ret == OPRT_OK) return OPRT_OK;
    PR_ERR("PostMessage err:%d", ret);
    lock.lock();
    st.queued.erase(id);
    return ret;
}

int rori_ir_center_del_code_lib(std::string_view dev_id) {
    STATE_S& st = state();
    const std::string id(dev_id);
    const std::lock_guard disk(st.disk_mtx);
    std::unique_lock lock(st.mtx);
    st.queued.erase(id);
    st.failures.erase(id);
    if (st.awaited == id) st.awaited.clear();
    const auto gone = st.libraries.extract(id);
    lock.unlock();
    return gone ? drop(id) : OPRT_NOT_FOUND;
}

int rori_ir_center_set_languages(std::span<const std::string> langs) {
    if (langs.empty()) return missing("langs");
    const std::lock_guard lock(state().mtx);
    state().languages.assign(langs.begin(), langs.end());
    return OPRT_OK;
}

int rori_ir_center_set_language(std::string_view lang) {
    if (lang.empty()) return missing("lang");
    std::unique_lock lock(state().mtx);
    const bool is_new = std::exchange(state().language, lang) != lang;
    lock.unlock();
    return is_new ? rori_base_event_publish(IR_EVT_LANGUAGE_CHANGE) : OPRT_OK;
}

std::string ir_library_language() {
    const std::lock_guard lock(state().mtx);
    return state().language;
}

IR_LIBRARY_PTR ir_library_get(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.libraries.find(dev_id);
    return it == st.libraries.end() ? nullptr : it->second;
}

int rori_ir_center_lib_exist(std::string_view dev_id) {
    return ir_library_get(dev_id) != nullptr;
}

int rori_ir_center_get_lib_base(std::string_view dev_id, TY_IR_LIB_BASE_S& code_base) {
    if (dev_id.empty()) return missing("dev_id");
    const IR_LIBRARY_PTR library = ir_library_get(dev_id);
    if (!library) return OPRT_NOT_FOUND;
    code_base = library->base;
    return OPRT_OK;
}

int rori_ir_center_get_lib_key_info(std::string_view dev_id,
                                    std::vector<TY_IR_KEY_INFO_S>& key_info) {
    if (dev_id.empty()) return missing("dev_id");
    const IR_LIBRARY_PTR library = ir_library_get(dev_id);
    if (!library) return OPRT_NOT_FOUND;
    const std::string lang = ir_library_language();
    std::vector<TY_IR_KEY_INFO_S> keys;
    for (const TY_IR_LIB_KEY_S& key : library->keys) {
        const std::string* name = key.name_in(lang);
        if (!name) return OPRT_NOT_FOUND;
        keys.push_back({key.name, key.keyId, *name});
        if (!key.learned) std::ranges::replace(keys.back().display_name, '_', ' ');
    }
    key_info = std::move(keys);
    return OPRT_OK;
}

int rori_ir_center_get_key_code_data(std::string_view dev_id, std::string_view key,
                                     TY_IR_CODE_DATA_S& code_data) {
    if (dev_id.empty() || key.empty()) return missing(dev_id.empty() ? "dev_id" : "key");
    const IR_LIBRARY_PTR library = ir_library_get(dev_id);
    const TY_IR_LIB_KEY_S* found = library ? library->find(key) : nullptr;
    const std::string* name = found ? found->name_in(ir_library_language()) : nullptr;
    if (!name) return OPRT_NOT_FOUND;
    code_data = {*found, *name};
    return OPRT_OK;
}

int rori_ir_center_get_key_code(std::string_view dev_id, std::string_view key) {
    const IR_LIBRARY_PTR library = ir_library_get(dev_id);
    return library && library->find(key);
}

uint32_t rori_ir_center_get_key_toggle(std::string_view dev_id, std::string_view key) {
    const IR_LIBRARY_PTR library = ir_library_get(dev_id);
    const TY_IR_LIB_KEY_S* found = library ? library->find(key) : nullptr;
    return found ? library->toggle(*found).load() : 0;
}

int rori_ir_center_set_key_toggle(std::string_view dev_id, std::string_view key, uint32_t value) {
    const IR_LIBRARY_PTR library = ir_library_get(dev_id);
    const TY_IR_LIB_KEY_S* found = library ? library->find(key) : nullptr;
    if (!found) return OPRT_NOT_FOUND;
    library->toggle(*found) = value;
    return OPRT_OK;
}
