// Store files: every call by which the stores change the disk.
//
// The device loses power at any moment. So a file that others rely on is
// replaced, never overwritten: the complete new file is written beside it,
// synced, and renamed over it. After a cut the old file or the new one is
// there, whole. Only an append may touch a live file, where nothing in the
// file refers to the new bytes yet.
//
// The functions lock nothing: whoever calls them for a path holds the lock of
// that path's store. Bytes are in memory as they are on disk. Results: 0,
// OPRT_NOT_FOUND for an absent file, OPRT_COM_ERROR for a call of the system
// that failed (logged, and nothing is changed).
#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "runtime/types.h"

// An open file and its only owner. Closed with the object; movable.
class StoreFile final {
public:
    StoreFile() = default;
    explicit StoreFile(int fd) : fd_(fd) {}
    ~StoreFile() { close(); }
    StoreFile(StoreFile&& from) noexcept : fd_(from.release()) {}
    StoreFile& operator=(StoreFile&& from) noexcept;

    bool is_open() const { return fd_ >= 0; }
    int fd() const { return fd_; }
    int release();  // gives the descriptor away
    void close();

private:
    int fd_ = -1;
};

// Opens an existing file for reading and appending. Removes what an
// interrupted replacement of the same path left behind.
int open_file(const std::string& path, StoreFile& file);

// The whole file, but no more than FILE_SIZE_MAX: no store grows so large, a
// damaged or foreign file may. A page that the flash does not deliver reads as
// zeros, so that checksums fail where it lies and nowhere else; the result is
// then FILE_HAS_GAPS.
constexpr int64_t FILE_SIZE_MAX = 64 << 20;
constexpr int FILE_HAS_GAPS = 1;
int read_file(const StoreFile& file, std::vector<uint8_t>& bytes);

// Exactly `into.size()` bytes at `offset`, or OPRT_COM_ERROR.
int read_at(const StoreFile& file, int64_t offset, std::span<uint8_t> into);

// False when the open file was removed or replaced from outside.
bool names_file(const std::string& path, const StoreFile& file);

// Replaces `path` by a file that holds `bytes`, or creates it. On success
// `file` is the new file, open. An open `file` must be the one that `path`
// names: when it was removed or replaced from outside (a factory reset, a copy
// from another gateway), the call fails rather than bring the old data back.
// On failure the file on disk and `file` are as before.
int replace_file(const std::string& path, std::span<const uint8_t> bytes, StoreFile& file);

// The same for a file that nobody keeps open: backups, copies, keys.
int replace_file(const std::string& path, std::span<const uint8_t> bytes);

// The same for a file of the system, which others than its owner may have to read.
struct FILE_RIGHTS_S {
    mode_t mode;
    uid_t owner;
    gid_t group;
};
int replace_file(const std::string& path, std::span<const uint8_t> bytes,
                 const FILE_RIGHTS_S& rights);

// Writes behind the last byte in use. Not synced: the bytes count once a later
// replace_file refers to them. A failed call may leave bytes behind `offset`.
int append_at(const StoreFile& file, int64_t offset, std::span<const uint8_t> bytes);

// Removes a file, for good when the call returns; 0 also when there is none.
int remove_file(const std::string& path);

// Gives a file another name in its folder, for good when the call returns.
int rename_file(const std::string& path, const std::string& new_path);

// Creates a folder unless it is there, for good when the call returns: a folder
// that is lost in a power cut takes its files along. `path` has no "/" at its end.
int make_folder(const std::string& path);

// The AES-128 key of a store, kept in a key file and in a copy beside it
// (name + "_bak"). Whichever of the two is whole counts, and the other one is
// made good. When they differ, the key file came with data from another
// gateway, or a bad byte is in it: it counts unless only the copy's key opens
// the data. With neither, the key is `data_key`: the one that the existing
// data is encrypted with, when the caller knows it; nullptr makes a new random
// key. A key chosen that way is on disk when the call returns 0, otherwise the
// call fails. A key that cannot be read now is a failure, not an absent one.
using STORE_KEY = std::array<uint8_t, 16>;
using OPENS_DATA = std::function<bool(const STORE_KEY&)>;
int load_store_key(const std::string& path, const STORE_KEY* data_key, const OPENS_DATA& opens_data,
                   STORE_KEY& key);

// Whether these bytes are a value that was encrypted with the key. One foreign
// value in 256 seems to be.
bool store_key_fits(const STORE_KEY& key, std::span<const uint8_t> stored);

// For tests: what happens at the n-th change of the disk from now on (1: the
// next one). Creating, writing, syncing, renaming and removing count as one
// change each. A write that is hit has written half of its bytes.
enum class STORE_FAULT_E {
    fail,  // this one call fails, later ones work again
    exit,  // the process ends there with status STORE_FAULT_EXIT, like a power cut
};
constexpr int STORE_FAULT_EXIT = 77;
void store_fault_set(int nth, STORE_FAULT_E what);  // nth 0: none
int store_fault_count();                            // changes since store_fault_set
