#include "panel_port/tkl_cmd.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <iterator>
#include <map>
#include <mutex>
#include <sstream>
#include <vector>

#include "panel_port/tkl_log_backend.h"
#include "runtime/types.h"
#include "storage/store_file.h"

namespace {

constexpr char MODULE[] = "tkl_cmd";
constexpr size_t LINE_LIMIT = 1024;
constexpr int FIRST_OTHER_FD = STDERR_FILENO + 1;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::map<FILE*, pid_t> children;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// `piped` becomes the child's `stream`, unless it is -1. Gives 0 when it fails.
pid_t spawn(std::span<const std::string> words, int piped, int stream) {
    std::vector<char*> argv;
    for (const std::string& word : words) argv.push_back(const_cast<char*>(word.c_str()));
    argv.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    if (piped >= 0) posix_spawn_file_actions_adddup2(&files, piped, stream);
    posix_spawn_file_actions_addclosefrom_np(&files, FIRST_OTHER_FD);
    sigset_t ignored_here;
    sigemptyset(&ignored_here);
    sigaddset(&ignored_here, SIGPIPE);
    posix_spawnattr_t how;
    posix_spawnattr_init(&how);
    posix_spawnattr_setsigdefault(&how, &ignored_here);
    posix_spawnattr_setflags(&how, POSIX_SPAWN_SETSIGDEF);

    pid_t child = 0;
    const int error = posix_spawn(&child, argv[0], &files, &how, argv.data(), environ);
    posix_spawnattr_destroy(&how);
    posix_spawn_file_actions_destroy(&files);
    if (error != 0) TKL_FAIL(MODULE, "fork fail\n");
    return error == 0 ? child : 0;
}

int wait_status(pid_t child) {
    int status = 0;
    return TEMP_FAILURE_RETRY(waitpid(child, &status, 0)) == child ? status : -1;
}

// Our end of a pipe to a new child's standard input or output.
FILE* open_child(std::span<const std::string> words, bool reads) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        TKL_FAIL(MODULE, "pipe open fail\n");
        return nullptr;
    }
    StoreFile ours(ends[reads ? 0 : 1]);
    const StoreFile theirs(ends[reads ? 1 : 0]);
    FILE* stream = fdopen(ours.fd(), reads ? "r" : "w");
    if (!stream) return nullptr;
    ours.release();
    const pid_t child = spawn(words, theirs.fd(), reads ? STDOUT_FILENO : STDIN_FILENO);
    if (child == 0) {
        std::fclose(stream);
        return nullptr;
    }
    const std::lock_guard lock(state().mtx);
    state().children[stream] = child;
    return stream;
}

// To its end: else the child would wait for room, or die of SIGPIPE.
std::string read_all(FILE* stream, size_t keep) {
    std::string kept;
    char piece[4096];
    for (ssize_t got; (got = TEMP_FAILURE_RETRY(read(fileno(stream), piece, sizeof piece))) > 0;)
        kept.append(piece, std::min<size_t>(got, keep - kept.size()));
    return kept;
}

int run_and_wait(std::span<const std::string> words, std::string* output, size_t output_max) {
    if (!output) {
        const pid_t child = spawn(words, -1, -1);
        return child == 0 ? -1 : wait_status(child);
    }
    FILE* stream = open_child(words, true);
    if (!stream) return -1;
    *output = read_all(stream, output_max);
    return __popen_close(stream);
}

}  // namespace

int tkl_cmd_run_words(std::span<const std::string> words, std::string* output, size_t output_max) {
    if (words.empty()) {
        TKL_FAIL(MODULE, "cmd is not valid\n");
        return OPRT_INVALID_PARM;
    }
    if (words[0].find('/') == std::string::npos) {
        TKL_FAIL(MODULE, "run cmd need path\n");
        return OPRT_COM_ERROR;
    }
    if (access(words[0].c_str(), X_OK) != 0) {
        TKL_FAIL(MODULE, "%s is not valid cmd\n", words[0].c_str());
        return OPRT_COM_ERROR;
    }
    return run_and_wait(words, output, output_max) == 0 ? OPRT_OK : OPRT_COM_ERROR;
}

int tkl_cmd_run(std::string_view line, std::string* output, size_t output_max) {
    std::istringstream text(std::string(line.size() < LINE_LIMIT ? line : ""));
    const std::vector<std::string> words(std::istream_iterator<std::string>(text), {});
    return tkl_cmd_run_words(words, output, output_max);
}

int tkl_cmd_run_shell(const std::string& line, std::string* output, size_t output_max) {
    FILE* stream = __popen(line, "r");
    if (!stream) {
        TKL_FAIL(MODULE, "popen is null %s\n", line.c_str());
        return OPRT_COM_ERROR;
    }
    std::string kept = read_all(stream, output ? output_max : 0);
    if (output) *output = std::move(kept);
    (void)__popen_close(stream);  // it has run
    return OPRT_OK;
}

FILE* __popen(const std::string& line, std::string_view mode) {
    if (mode != "r" && mode != "w") {
        TKL_FAIL(MODULE, "popen is errno:%d cmdstring:%s\n", EINVAL, line.c_str());
        errno = EINVAL;
        return nullptr;
    }
    const std::string words[] = {"/bin/sh", "-c", line};
    return open_child(words, mode == "r");
}

int __popen_close(FILE* stream) {
    std::unique_lock lock(state().mtx);
    const auto child = state().children.extract(stream);
    lock.unlock();
    if (!child) return -1;
    const bool closed = std::fclose(stream) == 0;
    const int status = wait_status(child.mapped());
    return closed ? status : -1;
}

int __open_max() {
    constexpr int GUESS = 256;
    static const long limit = sysconf(_SC_OPEN_MAX);
    return limit > 0 ? int(std::min<long>(limit, INT_MAX)) : GUESS;
}

int __close_all_fd() {
    closefrom(FIRST_OTHER_FD);
    return OPRT_OK;
}
