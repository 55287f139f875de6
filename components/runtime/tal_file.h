// Files: the C library's streams under the names of the gateway core, and
// three questions about paths.
//
// All files close themselves in programs that this process starts. Records
// that must survive a power cut are written by the storage folder's helper.
#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <span>
#include <string>

#include "runtime/bytes.h"
#include "runtime/tal_log.h"

// --- Paths. 0 on success.
inline int rori_hal_fs_mkdir(const std::string& path) {
    return ::mkdir(path.c_str(), 0755);
}
inline int rori_hal_fs_remove(const std::string& path) {
    return std::remove(path.c_str());
}
inline int rori_hal_fs_access(const std::string& path, int mode) {
    return ::access(path.c_str(), mode);
}
inline int rori_hal_fs_is_exist(const std::string& path, bool& exists) {
    exists = rori_hal_fs_access(path, F_OK) == 0;
    return 0;
}
inline int64_t rori_hal_fs_get_size(const std::string& path) {  // -1: no such file
    struct stat st {};
    return ::stat(path.c_str(), &st) == 0 ? int64_t{st.st_size} : -1;
}

inline bool uni_fs_is_exist(const std::string& path) {
    return rori_hal_fs_access(path, F_OK) == 0;
}
// One level: a missing parent is a failure. An existing path is none.
inline int uni_fs_mkdir(const std::string& path) {
    const int ret = rori_hal_fs_mkdir(path);
    if (ret != 0 && errno == EEXIST) return 0;
    if (ret != 0) PR_ERR("mkdir fail:%d, path:%s", ret, path.c_str());
    return ret;
}
// With all parents.
inline int uni_fs_mkdir_all(const std::string& path) {
    std::error_code err;
    std::filesystem::create_directories(path, err);
    if (!err) return 0;
    PR_ERR("mkdir fail:%d, path:%s", err.value(), path.c_str());
    return -1;
}

// --- Streams. Counts are in bytes.
inline FILE* rori_hal_fopen(const std::string& path, const std::string& mode) {
    return std::fopen(path.c_str(), (mode + "e").c_str());
}
inline int rori_hal_fclose(FILE* file) {
    return std::fclose(file);
}
inline int rori_hal_fread(std::span<uint8_t> buffer, FILE* file) {
    return int(std::fread(buffer.data(), 1, buffer.size(), file));
}
inline int rori_hal_fwrite(std::span<const uint8_t> data, FILE* file) {
    return int(std::fwrite(data.data(), 1, data.size(), file));
}
inline char* rori_hal_fgets(std::span<char> buffer, FILE* file) {
    return std::fgets(buffer.data(), int(buffer.size()), file);
}
inline int rori_hal_feof(FILE* file) {
    return std::feof(file);
}
inline int rori_hal_fseek(FILE* file, int64_t offset, int whence) {
    return ::fseeko(file, offset, whence);
}
inline int64_t rori_hal_ftell(FILE* file) {
    return ::ftello(file);
}
inline int rori_hal_fflush(FILE* file) {
    return std::fflush(file);
}
inline int rori_hal_fileno(FILE* file) {
    return ::fileno(file);
}
inline int rori_hal_fsync(int fd) {
    return ::fsync(fd);
}
inline int rori_hal_ftruncate(int fd, int64_t size) {
    return ::ftruncate(fd, size);
}

// --- The same, stream first.
inline int uf_db_init() {
    return 0;
}
inline FILE* uf_open(const std::string& path, const std::string& mode) {
    return rori_hal_fopen(path, mode);
}
inline int uf_close(FILE* file) {
    return rori_hal_fclose(file);
}
inline int uf_read(FILE* file, std::span<uint8_t> buffer) {
    return rori_hal_fread(buffer, file);
}
inline int uf_write(FILE* file, std::span<const uint8_t> data) {
    return rori_hal_fwrite(data, file);
}
inline int uf_seek(FILE* file, int64_t offset, int whence) {
    return rori_hal_fseek(file, offset, whence);
}
inline int64_t uf_tell(FILE* file) {
    return rori_hal_ftell(file);
}
inline int uf_eof(FILE* file) {
    return rori_hal_feof(file);
}
inline int uf_flush(FILE* file) {
    return rori_hal_fflush(file);
}
inline int uf_fileno(FILE* file) {
    return rori_hal_fileno(file);
}
inline int uf_sync(FILE* file) {
    return rori_hal_fsync(uf_fileno(file));
}
inline char* uf_gets(FILE* file, std::span<char> buffer) {
    return rori_hal_fgets(buffer, file);
}
inline int uf_delete(const std::string& path) {
    return rori_hal_fs_remove(path);
}
inline int uf_access(const std::string& path, int mode) {
    return rori_hal_fs_access(path, mode);
}
inline int64_t uf_get_size(const std::string& path) {
    return rori_hal_fs_get_size(path);
}
inline bool uf_is_exist(const std::string& path) {
    return uni_fs_is_exist(path);
}

// Writes at most 255 bytes; the count, or -1 when nothing was written.
[[gnu::format(printf, 2, 3)]] inline int uf_printf(FILE* file, const char* format, ...) {
    char text[256];
    va_list args;
    va_start(args, format);
    const int wanted = std::vsnprintf(text, sizeof text, format, args);
    va_end(args);
    if (wanted <= 0) return -1;
    const size_t size = std::min<size_t>(wanted, sizeof text - 1);
    const int written = uf_write(file, bytes_of({text, size}));
    return written == 0 ? -1 : written;
}

// --- And once more under the names that some modules use.
constexpr auto uf_file_open = uf_open;
constexpr auto uf_file_close = uf_close;
constexpr auto uf_file_seek = uf_seek;
constexpr auto uf_file_tell = uf_tell;
constexpr auto uf_file_flush = uf_flush;
constexpr auto uf_file_sync = uf_sync;
constexpr auto uf_file_fileno = uf_fileno;
constexpr auto uf_file_delete = uf_delete;
constexpr auto uf_file_access = uf_access;
constexpr auto uf_file_size = uf_get_size;
constexpr auto uf_file_is_exist = uf_is_exist;
// These two are functions so that arrays turn into spans.
inline int uf_file_read(FILE* file, std::span<uint8_t> buffer) {
    return uf_read(file, buffer);
}
inline int uf_file_write(FILE* file, std::span<const uint8_t> data) {
    return uf_write(file, data);
}
