// A folder that lives as long as a test, and whole files.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

class TempDir final {
public:
    TempDir() {
        path_ = (std::filesystem::temp_directory_path() / "rori_XXXXXX").string();
        if (!mkdtemp(path_.data())) abort();
        path_ += '/';
    }
    // A store may be saving in the background, and so make it fail.
    ~TempDir() {
        std::error_code error;
        for (int tries = 0; tries == 0 || (error && tries < 10); ++tries)
            std::filesystem::remove_all(path_, error);
    }
    TempDir(const TempDir&) = delete;
    TempDir& operator=(const TempDir&) = delete;

    const std::string& path() const { return path_; }  // ends with '/'
    std::string operator/(const std::string& name) const { return path_ + name; }

private:
    std::string path_;
};

inline std::string file_text(const std::string& path) {
    std::ifstream f(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(f), {}};
}

inline void put_file(const std::string& path, const std::string& text) {
    std::ofstream(path, std::ios::binary | std::ios::trunc) << text;
}
