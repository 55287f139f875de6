// Images of the cloud as PNG files, for the screen.
//
//   rori_img_service_register("scene_img", take_paths);
//   rori_img_service_satrt(urls, "scene_img");
//
// Each id name has a folder under the root, and that folder is all the state there is: a
// request deletes what it doesn't name, fetches what is missing and reports what is there.
// A file's name is the MD5 of its URL. Leaving the home empties the folders, and drops the
// requests from before it.
//
// Call from any thread; before the init, registrations and requests do nothing and give 0.
// Requests run in their order on "img_sevice_http", and so do the callbacks, with no lock held.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

constexpr size_t RORI_IMG_ROOT_LEN = 75;  // so that the path of a device's icon has 125 at most

struct RORI_IMG_FILE_S {
    std::string url;
    std::string path;
    bool operator==(const RORI_IMG_FILE_S&) const = default;
};
// Those of a request that are on disk now, in its order; maybe none.
using RORI_IMG_RESULT_CB = std::function<void(std::span<const RORI_IMG_FILE_S> files)>;

int rori_img_service_init(std::string_view root_path);
// 60 by 60 without it. Files that are there stay as they are.
int rori_img_service_conf_img_size(int width, int height);

// `id_name` is a plain file name of at most 32 characters. Its first callback stays.
int rori_img_service_register(std::string_view id_name, RORI_IMG_RESULT_CB callback);
// All that this id name wants from now on. Blank and repeated URLs are dropped: -2 if none is left.
int rori_img_service_satrt(std::span<const std::string> urls, std::string_view id_name);
