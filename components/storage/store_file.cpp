/*
 * Reads store files and changes them so that a power cut leaves a whole file. A replacement runs
 * through write_new, the check for changes from outside, the rename and the sync of the folder, in
 * that order; a new descriptor reaches the caller only after the rename. load_store_key builds on
 * this to keep two copies of a key. The atomics at the top are the only shared state: they count
 * disk changes for the whole process and let tests make one of them fail.
 */
#include "storage/store_file.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <utility>

#include "runtime/aes128.h"
#include "runtime/tal_log.h"

namespace {

constexpr size_t PAGE_BYTES = 4096;
constexpr int PAGE_TRIES = 3;  // a weak page of the flash may come at the next one

// The count starts at 1 with the first change, so 0 stands for no fault.
std::atomic<int> fault_nth{0};
std::atomic<int> changes{0};
std::atomic<STORE_FAULT_E> fault_what{STORE_FAULT_E::fail};

// Stands before every change of the disk. True: the change has to fail.
bool fault_here(int fd = -1, std::span<const uint8_t> bytes = {}, int64_t offset = 0) {
    // Counting and comparing use one atomic step, so a single thread meets the n-th change; the
    // count then moves on and later calls work again.
    if (++changes != fault_nth) return false;
    // Leaves a torn write behind, 50 of 100 bytes, as a power cut might.
    if (fd >= 0) (void)!pwrite(fd, bytes.data(), bytes.size() / 2, offset);
    if (fault_what == STORE_FAULT_E::exit) _exit(STORE_FAULT_EXIT);
    errno = EIO;
    return true;
}

int failed(const char* what, const std::string& path) {
    // Saved before logging, which may change errno. For the same reason this has to be called
    // right after the call that failed.
    const int error = errno;
    PR_ERR("%s %s fails: %s", what, path.c_str(), strerror(error));
    return OPRT_COM_ERROR;
}

int write_all(int fd, int64_t offset, std::span<const uint8_t> bytes) {
    if (fault_here(fd, bytes, offset)) return OPRT_COM_ERROR;
    while (!bytes.empty()) {
        const ssize_t wrote = pwrite(fd, bytes.data(), bytes.size(), offset);
        if (wrote < 0 && errno == EINTR) continue;
        // A write of nothing counts as a failure, or the loop might never end. Short writes go on
        // where they stopped.
        if (wrote <= 0) return OPRT_COM_ERROR;
        bytes = bytes.subspan(wrote);
        offset += wrote;
    }
    return 0;
}

// A new, changed or removed name lasts only once its folder is synced. For "/a/b" that is "/a/",
// for a bare name the current folder.
int sync_folder(const std::string& path) {
    const size_t slash = path.rfind('/');
    const std::string folder = slash == std::string::npos ? "." : path.substr(0, slash + 1);
    const StoreFile dir(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!dir.is_open() || fault_here() || fsync(dir.fd()) != 0) return failed("sync", folder);
    return 0;
}

// The complete new file, synced, under its temporary name.
int write_new(const std::string& temp, std::span<const uint8_t> bytes, const FILE_RIGHTS_S* rights,
              StoreFile& made) {
    if (fault_here()) return failed("create", temp);
    StoreFile file(open(temp.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    if (!file.is_open()) return failed("create", temp);
    // The rights are set while the file is still empty, and explicitly, since the umask limits
    // only the mode given to open. The owner comes first because a change of owner can clear bits
    // of the mode.
    if (rights && (fchown(file.fd(), rights->owner, rights->group) != 0 ||
                   fchmod(file.fd(), rights->mode) != 0))
        return failed("set the rights of", temp);
    if (write_all(file.fd(), 0, bytes) != 0) return failed("write", temp);
    // Must come before the rename, or after a power cut the real name could stand for a file whose
    // bytes never reached the disk.
    if (fault_here() || fsync(file.fd()) != 0) return failed("sync", temp);
    made = std::move(file);
    return 0;
}

// In the same folder, because a rename cannot cross file systems. open_file looks for leftovers
// under this name.
std::string temp_name(const std::string& path) {
    return path + "_bak_new";
}

int replace(const std::string& path, std::span<const uint8_t> bytes, const FILE_RIGHTS_S* rights,
            StoreFile& file) {
    const std::string temp = temp_name(path);
    StoreFile made;
    int ret = write_new(temp, bytes, rights, made);
    // Checked after the slow writing and right before the rename, to keep the time short in which
    // a change from outside goes unnoticed. A closed `file` skips the check.
    if (ret == 0 && file.is_open() && !names_file(path, file)) {
        PR_ERR("%s was removed or replaced from outside", path.c_str());
        ret = OPRT_COM_ERROR;
    }
    if (ret == 0 && (fault_here() || rename(temp.c_str(), path.c_str()) != 0))
        ret = failed("rename", temp);
    if (ret != 0) {
        unlink(temp.c_str());
        return ret;
    }
    (void)sync_folder(path);  // logged there: the new file already counts
    // Closes the descriptor of the old file, which has no name any more.
    file = std::move(made);
    return 0;
}

// The key is stored with its bytes in reverse order. OPRT_NOT_FOUND: absent or
// cut short.
constexpr int KEY_UNREADABLE = 1;  // the flash does not deliver it
// KEY_UNREADABLE is positive, so it passes the tests for negative results in load_store_key, and
// the other copy can still supply the key.
int read_key(const std::string& path, STORE_KEY& key) {
    StoreFile file;
    if (const int ret = open_file(path, file); ret != 0) return ret;
    STORE_KEY stored;
    const ssize_t got = TEMP_FAILURE_RETRY(pread(file.fd(), stored.data(), stored.size(), 0));
    if (got < 0) return KEY_UNREADABLE;
    if (got != ssize_t(stored.size())) return OPRT_NOT_FOUND;
    std::ranges::reverse_copy(stored, key.begin());
    return 0;
}

int write_key(const std::string& path, const STORE_KEY& key) {
    STORE_KEY stored;
    std::ranges::reverse_copy(key, stored.begin());
    return replace_file(path, stored);
}

}  // namespace

StoreFile& StoreFile::operator=(StoreFile&& from) noexcept {
    // Taking the descriptor before closing makes self-assignment harmless: fd_ is then -1, close
    // does nothing, and the descriptor is put back.
    const int fd = from.release();
    close();
    fd_ = fd;
    return *this;
}

int StoreFile::release() {
    return std::exchange(fd_, -1);
}

void StoreFile::close() {
    // release sets fd_ to -1 first, so a second close, or the destructor, does not close a number
    // that may by then belong to another file.
    if (fd_ >= 0) ::close(release());
}

// Must not run during a replacement of the same path, whose temporary file it would remove. `file`
// stays as it was unless the open succeeds.
int open_file(const std::string& path, StoreFile& file) {
    (void)remove_file(temp_name(path));  // only takes room; the next replacement truncates it
    StoreFile opened(open(path.c_str(), O_RDWR | O_CLOEXEC));
    if (!opened.is_open()) return errno == ENOENT ? OPRT_NOT_FOUND : failed("open", path);
    file = std::move(opened);
    return 0;
}

int read_file(const StoreFile& file, std::vector<uint8_t>& bytes) {
    struct stat info {};
    if (fstat(file.fd(), &info) != 0) return OPRT_COM_ERROR;
    std::vector<uint8_t> all(std::min<int64_t>(info.st_size, FILE_SIZE_MAX));
    int ret = 0;
    int tries = 0;
    for (size_t at = 0; at < all.size();) {
        ssize_t got = pread(file.fd(), &all[at], all.size() - at, off_t(at));
        if (got < 0 && errno == EINTR) continue;
        if (got < 0 && (errno == EIO || errno == EBADMSG)) {
            // Every third error gives a page up: with two pages that never come, the first goes at
            // error 3, the second at error 6.
            if (++tries % PAGE_TRIES != 0) continue;
            // Skips to the next page boundary or the end: from 5000 it is 3192 bytes, to 8192. The
            // vector was made of zeros, so the gap already reads as such.
            got = ssize_t(std::min(PAGE_BYTES - at % PAGE_BYTES, all.size() - at));
            ret = FILE_HAS_GAPS;
        }
        // An end before the size that fstat gave means that the file shrank meanwhile. `bytes` is
        // then left alone.
        if (got <= 0) return OPRT_COM_ERROR;
        at += got;
    }
    bytes = std::move(all);
    return ret;
}

int read_at(const StoreFile& file, int64_t offset, std::span<uint8_t> into) {
    while (!into.empty()) {
        const ssize_t got = pread(file.fd(), into.data(), into.size(), offset);
        if (got < 0 && errno == EINTR) continue;
        // The end of the file before `into` is full is a failure too; part of `into` may have been
        // written by then.
        if (got <= 0) return OPRT_COM_ERROR;
        into = into.subspan(got);
        offset += got;
    }
    return 0;
}

bool names_file(const std::string& path, const StoreFile& file) {
    struct stat there {
    }, ours{};
    // Device and inode together identify a file, and the open descriptor keeps its inode from
    // being given to a new one.
    return stat(path.c_str(), &there) == 0 && fstat(file.fd(), &ours) == 0 &&
           there.st_dev == ours.st_dev && there.st_ino == ours.st_ino;
}

int replace_file(const std::string& path, std::span<const uint8_t> bytes, StoreFile& file) {
    return replace(path, bytes, nullptr, file);
}

int replace_file(const std::string& path, std::span<const uint8_t> bytes,
                 const FILE_RIGHTS_S& rights) {
    // Being closed, it turns off the check for changes from outside, and it closes the new file on
    // return.
    StoreFile unused;
    return replace(path, bytes, &rights, unused);
}

int replace_file(const std::string& path, std::span<const uint8_t> bytes) {
    StoreFile unused;
    return replace_file(path, bytes, unused);
}

int append_at(const StoreFile& file, int64_t offset, std::span<const uint8_t> bytes) {
    if (write_all(file.fd(), offset, bytes) != 0) return failed("append", "to a store");
    return 0;
}

int remove_file(const std::string& path) {
    struct stat info {};
    // lstat looks at a link itself, so one that leads nowhere is still removed. An absent file
    // returns before fault_here and does not count as a change.
    if (lstat(path.c_str(), &info) != 0 && errno == ENOENT) return 0;
    if (fault_here() || unlink(path.c_str()) != 0) return failed("remove", path);
    return sync_folder(path);
}

int rename_file(const std::string& path, const std::string& new_path) {
    if (fault_here() || rename(path.c_str(), new_path.c_str()) != 0) return failed("rename", path);
    // One sync covers both names, as they lie in the same folder.
    return sync_folder(new_path);
}

int make_folder(const std::string& path) {
    struct stat info {};
    if (stat(path.c_str(), &info) == 0) return 0;
    if (fault_here() || mkdir(path.c_str(), 0775) != 0) return failed("create", path);
    // With a "/" at the end of `path` this would sync the new folder instead of the one that holds
    // its name.
    return sync_folder(path);
}

int load_store_key(const std::string& path, const STORE_KEY* data_key, const OPENS_DATA& opens_data,
                   STORE_KEY& key) {
    const std::string copy = path + "_bak";
    STORE_KEY first, second;
    const int in_file = read_key(path, first);
    const int in_copy = read_key(copy, second);
    // A descriptor or a right that is missing today does not mean a lost key.
    if (in_file < 0 && in_file != OPRT_NOT_FOUND) return in_file;
    // Trouble with the copy matters only when the key file gave no key.
    if (in_file != 0 && in_copy < 0 && in_copy != OPRT_NOT_FOUND) return in_copy;

    STORE_KEY chosen;
    if (in_file == 0 && in_copy == 0 && first != second) {
        // The copy wins only if it alone opens the data; when both or neither do, the key file
        // counts.
        chosen = !opens_data(first) && opens_data(second) ? second : first;
        PR_ERR("%s and its copy differ, the %s counts", path.c_str(),
               chosen == first ? "file" : "copy");
    } else if (in_file == 0) {
        chosen = first;
    } else if (in_copy == 0) {
        chosen = second;
    } else if (in_file == KEY_UNREADABLE || in_copy == KEY_UNREADABLE) {
        // Making a new key here would leave the existing values unreadable, though the old key may
        // be readable again later.
        return failed("read", path);
    } else if (data_key) {
        chosen = *data_key;
    } else if (getrandom(chosen.data(), chosen.size(), 0) != ssize_t(chosen.size())) {
        return failed("random key for", path);
    }

    const bool stored = in_file == 0 || in_copy == 0;
    // A failed write is tolerated only when the chosen key was already on disk. A new one that was
    // not stored would be gone at the next start, with all that was encrypted under it.
    if ((in_file != 0 || first != chosen) && write_key(path, chosen) != 0 && !stored)
        return OPRT_COM_ERROR;
    if (in_copy != 0 || second != chosen) (void)write_key(copy, chosen);  // logged; one is enough
    key = chosen;
    return 0;
}

bool store_key_fits(const STORE_KEY& key, std::span<const uint8_t> stored) {
    if (stored.empty() || stored.size() % AES128_BLOCK != 0) return false;
    std::vector<uint8_t> end;
    // ECB decodes each block by itself, so the last one is enough to check the padding. A value of
    // 20 bytes fills two blocks, and the second must end in twelve bytes of 12.
    if (aes128_ecb_decode(stored.last(AES128_BLOCK), end, key) != 0) return false;
    const uint8_t padding = end.back();
    return padding != 0 && padding <= AES128_BLOCK &&
           std::all_of(end.end() - padding, end.end(), [&](uint8_t b) { return b == padding; });
}

void store_fault_set(int nth, STORE_FAULT_E what) {
    fault_what = what;
    changes = 0;
    // Set last, so that the kind of fault and the count are ready when it takes effect.
    fault_nth = nth;
}

int store_fault_count() {
    return changes;
}
