/*
 * Turns lists of URLs into PNG files and hands their paths to a callback. A request is checked on
 * the caller's thread and then queued; the queue prunes the folder, downloads what is missing and
 * reports the result. Every request carries the reset count from when it was made, and work whose
 * count is out of date stops without writing or reporting. One lock guards the settings and
 * another orders file writes against a reset; the two are never held together.
 */
#include "panel_services/img_service.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "runtime/event_bus.h"
#include "runtime/tal_file.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "runtime/workq.h"
#include "storage/store_file.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/https_client.h"

namespace {

constexpr size_t ID_NAME_LEN = 32;
constexpr uint16_t WAITING_MAX = 256;
constexpr int ATTEMPTS = 5;
constexpr int HTTP_OK = 200;
// Decides both whether a download is accepted and whether a file on disk counts as present.
constexpr std::string_view PNG_SIGNATURE = "\x89PNG\r\n\x1a\n";
constexpr mode_t FILE_MODE = 0644;  // the screen is another program

struct STATE_S {
    std::mutex disk_mtx;  // held over a file's write, and over a reset
    // Raised with disk_mtx held, but read without it where a late answer does no harm.
    std::atomic<uint32_t> resets = 0;

    std::mutex mtx;          // guards everything below
    WORKQUEUE_HANDLE queue;  // null before the init
    std::string root;
    int width = 60;
    int height = 60;
    // The transparent comparison lets callback_of search with a string_view.
    std::map<std::string, RORI_IMG_RESULT_CB, std::less<>> members;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

struct REQUEST_S {
    std::string id_name;
    std::string folder;
    std::vector<std::string> urls;
    uint32_t resets = 0;  // as counted when it was made

    bool is_dropped() const { return resets != state().resets; }
};

// --- the folder

std::string folder_of(const STATE_S& st, std::string_view id_name) {
    return st.root + "/" + std::string(id_name) + "/";
}

std::string file_name_of(std::string_view url) {
    // A digest gives 32 hex digits whatever characters the URL has, so the name is always valid.
    // The image size isn't part of it, which is why a new size doesn't replace files that exist.
    return uni_hex_to_ascs(uni_md5_digest(bytes_of(url))) + ".png";
}

bool is_png_file(const std::string& path) {
    // Starts as zeros, so a missing or too short file fails the comparison just as a wrong one
    // does, and is fetched again.
    std::array<char, PNG_SIGNATURE.size()> head{};
    std::ifstream(path, std::ios::binary).read(head.data(), head.size());
    return std::ranges::equal(head, PNG_SIGNATURE);
}

void delete_all_but(const std::string& folder, const std::set<std::string>& names) {
    // Paths are collected first, because deleting while the iterator runs could make it skip or
    // repeat entries. A folder that doesn't exist yet is no error.
    std::vector<std::string> unwanted;
    std::error_code err;
    for (std::filesystem::directory_iterator entry(folder, err), end; entry != end;
         entry.increment(err))
        if (!names.contains(entry->path().filename())) unwanted.push_back(entry->path());
    if (err && err != std::errc::no_such_file_or_directory)
        PR_ERR("open dir err:%s", folder.c_str());
    for (const std::string& path : unwanted)
        if (const int ret = remove_file(path))
            PR_ERR("rori_hal_fs_remove file err:%s---%d", path.c_str(), ret);
}

int write_image(const REQUEST_S& request, const std::string& path, std::string_view body) {
    if (!body.starts_with(PNG_SIGNATURE)) {
        PR_ERR("png image header verify is err, op_ret = %d", OPRT_COM_ERROR);
        return OPRT_COM_ERROR;
    }
    const std::lock_guard lock(state().disk_mtx);
    // Has to be checked with the lock held. on_reset counts and deletes under the same lock, so a
    // write comes either before it and is deleted, or after it and is refused here.
    if (request.is_dropped()) return OPRT_COM_ERROR;
    const int ret = replace_file(path, bytes_of(body), {FILE_MODE, geteuid(), getegid()});
    if (ret != OPRT_OK) PR_ERR("file write err:%d", ret);
    return ret;
}

// --- downloads

std::string_view host_of(std::string_view url) {
    const std::string_view server = https_server_of(url);
    // Cuts off a port: "host:443" gives "host". Without a colon, rfind gives npos and the whole
    // text stays.
    return server.substr(0, server.rfind(':'));
}

// Asks the server for a PNG of our size. The cloud's own server has its own words for that.
std::string with_size_query(std::string_view url) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const std::string width = std::to_string(st.width);
    const std::string height = std::to_string(st.height);
    lock.unlock();

    // A fragment isn't sent to a server, so a query added behind it would be lost. "a.png#x" at 60
    // by 60 becomes "a.png?" plus the size, and "a.png?v=1" goes on with "&".
    std::string asked(url.substr(0, url.find('#')));
    asked += asked.find('?') == asked.npos ? '?' : '&';
    if (uni_same_text(host_of(url), host_of(cloud_setting("url"))))
        return asked + "process=image/format,png/resize,h_" + height + ",w_" + width;
    return asked + "imageMogr2/format/png/thumbnail/" + width + "x" + height;
}

int get_dev_img_data_https_get(const REQUEST_S& request, const RORI_IMG_FILE_S& file) {
    const std::string url = with_size_query(file.url);
    const std::string shown = uni_printable(url);
    PR_DEBUG("url_buf----------:%s", shown.c_str());
    // Failed transfers and other status codes are tried again, until a reset at the latest. An
    // answer with code 200 ends the loop even if its body turns out not to be a PNG.
    for (int attempt = 1; attempt <= ATTEMPTS && !request.is_dropped(); ++attempt) {
        int status = 0;
        std::string body;
        const int ret = https_get(url, status, body);
        if (ret == OPRT_OK && status == HTTP_OK) return write_image(request, file.path, body);
        if (ret == OPRT_OK) PR_ERR("g_http_manager http_receive: code %d", status);
        PR_ERR("get_http_manager_session exec error! ret = %d, retry_cnt = %d, url_buf = %s", ret,
               attempt, shown.c_str());
        // The URL is the same in each attempt, so an invalid parameter would stay invalid.
        if (ret == OPRT_INVALID_PARM) return ret;
    }
    return OPRT_COM_ERROR;
}

// --- requests

std::vector<RORI_IMG_FILE_S> fill_folder(const REQUEST_S& request) {
    if (const int ret = uni_fs_mkdir_all(request.folder)) {
        PR_ERR("rori_set_img_set_root_path err:%d", ret);
        return {};
    }
    std::vector<RORI_IMG_FILE_S> wanted;
    std::set<std::string> names;
    for (const std::string& url : request.urls)
        wanted.push_back({url, request.folder + *names.insert(file_name_of(url)).first});
    // Comes before the downloads, so that old files free their space first. Files still wanted are
    // kept and needn't be fetched again.
    delete_all_but(request.folder, names);

    // One failed image doesn't stop the others; it is left out, and the rest keep the order of the
    // request.
    std::vector<RORI_IMG_FILE_S> files;
    for (RORI_IMG_FILE_S& file : wanted) {
        const int ret =
            is_png_file(file.path) ? OPRT_OK : get_dev_img_data_https_get(request, file);
        if (ret == OPRT_OK)
            files.push_back(std::move(file));
        else
            PR_ERR("rt is err:%d", ret);
    }
    return files;
}

RORI_IMG_RESULT_CB callback_of(std::string_view id_name) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto member = st.members.find(id_name);
    // Gives a copy, so that serve can call it after the lock is released.
    return member == st.members.end() ? nullptr : member->second;
}

void serve(const REQUEST_S& request) {
    if (request.is_dropped()) return;
    // Looked up when the request's turn comes, so a registration may still follow the request
    // while that waits.
    const RORI_IMG_RESULT_CB tell = callback_of(request.id_name);
    if (!tell) {
        PR_ERR("rori_img_service_member_find_list not find the id name sever:%s",
               uni_printable(request.id_name).c_str());
        return;
    }
    const std::vector<RORI_IMG_FILE_S> files = fill_folder(request);
    // A reset during the downloads has emptied the folder, and the callback must not get paths
    // that are gone.
    if (request.is_dropped()) return;
    if (files.empty()) PR_NOTICE("sucess cnt is 0");
    tell(files);
}

void on_reset(GW_RESET_TYPE_E type) {
    PR_NOTICE("reset_type: %d", type);
    STATE_S& st = state();
    // The names are copied so that the settings are free again before the wait for the disk, which
    // may last as long as a file's write.
    std::vector<std::string> folders;
    std::unique_lock lock(st.mtx);
    for (const auto& member : st.members) folders.push_back(folder_of(st, member.first));
    lock.unlock();

    const std::lock_guard disk_lock(st.disk_mtx);
    // Counted before the files go, under the lock that write_image takes, so that no older request
    // can refill an emptied folder.
    ++st.resets;
    for (const std::string& folder : folders) delete_all_but(folder, {});
}

bool is_id_name(std::string_view name) {
    if (name.size() > ID_NAME_LEN) {
        PR_ERR("id name over max len:%d,now id name len is:%zu", int(ID_NAME_LEN), name.size());
        return false;
    }
    // The name becomes one folder below the root. A slash or ".." would lead elsewhere, and
    // on_reset would then delete files there.
    return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos &&
           uni_printable(name) == name;
}

std::vector<std::string> distinct(std::span<const std::string> urls) {
    std::vector<std::string> kept;
    // The views point into the caller's strings and not into `kept`, whose strings move when it
    // grows. For a, b, a the result is a, b.
    std::set<std::string_view> seen;
    for (const std::string& url : urls) {
        if (url.find_first_not_of(" \t\r\n") == url.npos)
            PR_WARN("url is blank string");
        else if (seen.insert(url).second)
            kept.push_back(url);
        else
            PR_DEBUG("url is repetition:%s", uni_printable(url).c_str());
    }
    return kept;
}

WORKQUEUE_HANDLE queue_or_null() {
    const std::lock_guard lock(state().mtx);
    return state().queue;
}

}  // namespace

int rori_img_service_init(std::string_view root_path) {
    if (root_path.empty() || root_path.size() > RORI_IMG_ROOT_LEN) {
        PR_ERR("rori_img_service_init parm err");
        return OPRT_INVALID_PARM;
    }
    if (queue_or_null()) {
        PR_NOTICE("rori_img_service_init ok not need init");
        return OPRT_OK;
    }
    if (const int ret = reset_listen("dev_ctrl", on_reset)) return ret;
    WORKQUEUE_HANDLE queue;
    if (const int ret = tal_workqueue_create(WAITING_MAX, {10240, 2, "img_sevice_http"}, queue)) {
        PR_ERR("CreateAndStart task img err:%d", ret);
        return ret;
    }
    // folder_of adds its own slash: "/data/" is kept as "/data", and "/" as an empty root.
    if (root_path.ends_with('/')) root_path.remove_suffix(1);
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Root and queue are set under one lock, so whoever gets the queue finds the root in place.
    st.root = root_path;
    st.queue = std::move(queue);
    return OPRT_OK;
}

int rori_img_service_conf_img_size(int width, int height) {
    if (width < 0 || height < 0) {
        // Only negative sizes are refused; zero is passed on to the server. A request that is
        // running uses the new size from its next image on.
        PR_ERR("rori_img_service_conf_img_size parameter is error!");
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.width = width;
    st.height = height;
    return OPRT_OK;
}

int rori_img_service_register(std::string_view id_name, RORI_IMG_RESULT_CB callback) {
    if (!callback || !is_id_name(id_name)) {
        PR_ERR("in parm is err null");
        return OPRT_INVALID_PARM;
    }
    if (!queue_or_null()) {
        PR_NOTICE("rori_img_service_register init not ok");
        return OPRT_OK;
    }
    STATE_S& st = state();
    const std::string name(id_name);
    std::unique_lock lock(st.mtx);
    // try_emplace leaves an existing callback untouched, and the second registration still returns
    // success.
    const bool is_new = st.members.try_emplace(name, std::move(callback)).second;
    const std::string folder = folder_of(st, name);
    lock.unlock();
    if (is_new)
        PR_DEBUG("id name path is:%s", folder.c_str());
    else
        PR_NOTICE("rori_img_service_member_find_list init find the id name sever:%s", name.c_str());
    return OPRT_OK;
}

int rori_img_service_satrt(std::span<const std::string> urls, std::string_view id_name) {
    if (urls.empty() || !is_id_name(id_name)) {
        PR_ERR("rori_img_service_satrt in parm is err");
        return OPRT_INVALID_PARM;
    }
    const WORKQUEUE_HANDLE queue = queue_or_null();
    if (!queue) {
        PR_NOTICE("rori_img_service_satrt init not ok");
        return OPRT_OK;
    }
    STATE_S& st = state();  // its root stays as the init has set it
    // The reset count is taken here and not in the queue, so a reset while the request waits drops
    // it.
    REQUEST_S request = {std::string(id_name), folder_of(st, id_name), distinct(urls), st.resets};
    if (request.urls.empty()) {
        PR_ERR("in parm is err null");
        return OPRT_INVALID_PARM;
    }
    // The result tells only whether the request was queued. Failed downloads show up later, as
    // files missing from the callback's list.
    const int ret =
        tal_workqueue_schedule(queue, [request = std::move(request)] { serve(request); });
    if (ret != OPRT_OK) PR_ERR("rori_img_server_manage_push err:%d", ret);
    return ret;
}
