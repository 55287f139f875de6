/*
 * Dumps the running threads: name, id and those words of the stack that point into code. All of it
 * is read from files: "stat" gives the name and the stack pointer, "maps" the ranges of stack and
 * code, "mem" the words. The dump functions pass through one_at_a_time(), which needs
 * thread_dump_init() to have run and admits one dump at a time. Each ends in write_dump(), which
 * adds the code's mappings and writes both log and file.
 */
#include "panel_svc/diagnostics/thread_dump.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>
#include <mutex>
#include <optional>
#include <sstream>
#include <vector>

#include "panel_svc/diagnostics/dump_folder.h"
#include "panel_svc/diagnostics/memory_map.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/store_file.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t DUMPS_KEPT = 32;
constexpr size_t THREADS_MAX = 64;
constexpr size_t LIBRARIES_MAX = 32;
constexpr size_t WORDS_MAX = 64;
constexpr size_t WORDS_A_LINE = 4;
constexpr int STACK_POINTER_FIELD = 29;  // of a "stat" file, counted from 1

struct PLACES_S {
    std::string folder;  // of the dumps; both end with "/"
    std::string proc;

    // With `proc` "/proc/", of(12, "stat") gives "/proc/12/stat".
    std::string of(pid_t id, const char* file) const {
        return proc + std::to_string(id) + '/' + file;
    }
};

struct STATE_S {
    // Set for the whole of a dump, while the mutex is held just to copy or set the places.
    std::atomic_flag dumping;
    std::mutex mtx;  // guards everything below
    std::optional<PLACES_S> places;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

struct THREAD_S {
    pid_t tid = 0;
    std::string name;
    // 0 stands for unknown.
    uintptr_t stack_pointer = 0;
    std::vector<uintptr_t> callers;
};

// --- what the kernel tells

std::string text_in(const std::string& path) {
    // A file that can't be opened gives an empty text, as for a thread that has just ended.
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// The threads share one address space, so the process's own maps serve for each of them.
std::vector<std::string> own_maps(const PLACES_S& places) {
    std::ifstream file(places.of(getpid(), "maps"));
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    return lines;
}

// "12 (a name) S 1 ...": the name may hold blanks and parentheses.
THREAD_S read_stat(const PLACES_S& places, pid_t tid) {
    const std::string stat = text_in(places.of(tid, "stat"));
    // The first "(" and the last ")" enclose the name: "12 (a) b) S 1" gives "a) b".
    const size_t open = stat.find('('), close = stat.rfind(')');
    THREAD_S thread = {tid};
    if (close == stat.npos || open > close) return thread;
    thread.name = stat.substr(open + 1, close - open - 1);
    std::istringstream fields(stat.substr(close + 1));
    std::string skipped;
    // Field 3 comes right after the name, so 26 words are skipped, 3 to 28. A line that is too
    // short leaves the stack pointer at 0.
    for (int field = 3; field < STACK_POINTER_FIELD; ++field) fields >> skipped;
    fields >> thread.stack_pointer;
    return thread;
}

std::vector<pid_t> ids_in(const std::string& folder) {
    // atoi() makes 0 of names such as "self", which drops them. The ids are sorted because a
    // folder lists its entries in no fixed order.
    std::vector<pid_t> ids;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; entry != end; entry.increment(error))
        if (const pid_t id = std::atoi(entry->path().filename().c_str()); id > 0) ids.push_back(id);
    if (error) PR_ERR("opendir %s error:%d", folder.c_str(), error.value());
    std::ranges::sort(ids);
    return ids;
}

// Where each thread is a process, the program's are those with its command line.
std::vector<pid_t> processes_like_this(const PLACES_S& places) {
    const std::string own = text_in(places.of(getpid(), "cmdline"));
    std::vector<pid_t> ids = ids_in(places.proc);
    const int all = int(ids.size());
    std::erase_if(ids, [&](pid_t id) { return text_in(places.of(id, "cmdline")) != own; });
    PR_DEBUG("linuxThread get thread all:%d match:%d", all, int(ids.size()));
    return ids;
}

std::vector<pid_t> thread_ids(const PLACES_S& places) {
    // One entry means either a single thread or a system where each thread is a process; the
    // search by command line covers both, as it finds this process too.
    std::vector<pid_t> ids = ids_in(places.of(getpid(), "task"));
    if (ids.size() > 1)
        PR_DEBUG("NPTL get thread num:%d", int(ids.size()));
    else
        ids = processes_like_this(places);
    if (ids.size() > THREADS_MAX) {
        PR_ERR("thread num max is %d", int(THREADS_MAX));
        // The ids are sorted, so the lowest 64 remain.
        ids.resize(THREADS_MAX);
    }
    return ids;
}

// --- a thread's callers

std::vector<MAP_RANGE_S> code_ranges(const std::vector<std::string>& maps) {
    std::vector<MAP_RANGE_S> ranges;
    for (const std::string& line : maps) {
        if (!map_has(line, ".so") || !map_is_own_code(line)) continue;
        ranges.push_back(map_range(line));
        // The limit concerns libraries. The program's own range is added after the loop, which
        // makes 33 at most.
        if (ranges.size() < LIBRARIES_MAX) continue;
        PR_ERR("get so text max num is:%d", int(LIBRARIES_MAX));
        break;
    }
    // The program is the first executable mapping that is neither a library nor provided by the
    // kernel.
    const auto program = std::ranges::find_if(maps, [](const std::string& line) {
        return map_has(line, "r-xp") && !map_has(line, ".so") && !map_has(line, "vdso") &&
               !map_has(line, "vsyscall");
    });
    if (program != maps.end()) {
        const MAP_RANGE_S& text = ranges.emplace_back(map_range(*program));
        PR_DEBUG("get text start=%zx end=%zx", size_t{text.start}, size_t{text.end});
    }
    return ranges;
}

// Through the kernel: the thread runs on, and may end and take its stack along.
std::vector<uintptr_t> words_between(const PLACES_S& places, uintptr_t from, uintptr_t to) {
    // Rounds down to a whole word: with words of 8 bytes, 0x1003 becomes 0x1000.
    from -= from % sizeof(uintptr_t);
    std::vector<uintptr_t> words((to - from) / sizeof(uintptr_t));
    const StoreFile memory(open(places.of(getpid(), "mem").c_str(), O_RDONLY | O_CLOEXEC));
    // In "mem" the offset is the address itself. Memory that has vanished gives an error or a
    // short read here, where a plain access would crash the process.
    const ssize_t got =
        pread(memory.fd(), words.data(), words.size() * sizeof(uintptr_t), off_t(from));
    // Keeps the whole words that were read, none after an error.
    words.resize(got < 0 ? 0 : got / sizeof(uintptr_t));
    return words;
}

// `out` is written on success alone; thread_dump_all() relies on this to show a thread's id when
// the rest can't be read.
int read_thread(const PLACES_S& places, pid_t tid, THREAD_S& out) {
    THREAD_S thread = read_stat(places, tid);
    PR_DEBUG("tid name:%s stack_end:%lu", thread.name.c_str(),
             static_cast<unsigned long>(thread.stack_pointer));
    if (thread.stack_pointer == 0) {
        PR_ERR("get_thread_name_and_stack_end err:%d ", OPRT_NOT_FOUND);
        return OPRT_NOT_FOUND;
    }
    const std::vector<std::string> maps = own_maps(places);
    // A stack grows downwards, so the callers lie between the stack pointer and the end of its
    // mapping.
    const auto stack = std::ranges::find_if(
        maps, [&](const std::string& line) { return map_is_stack_of(line, thread.stack_pointer); });
    if (stack == maps.end()) {
        PR_ERR("get_stack_start err:%d ", OPRT_INVALID_PARM);
        PR_ERR("get_thread_bt err:%d ", OPRT_INVALID_PARM);
        return OPRT_INVALID_PARM;
    }

    const std::vector<MAP_RANGE_S> code = code_ranges(maps);
    // Nothing is unwound: a word counts if it falls within a code range. Function pointers and
    // remains of finished calls may thus stand among the return addresses. The first 64 hits are
    // kept, those nearest to the stack pointer.
    for (const uintptr_t word : words_between(places, thread.stack_pointer, map_range(*stack).end))
        if (thread.callers.size() < WORDS_MAX &&
            std::ranges::any_of(code, [&](MAP_RANGE_S range) { return range.contains(word); }))
            thread.callers.push_back(word);
    out = std::move(thread);
    return OPRT_OK;
}

// --- the files

std::string describe(const THREAD_S& thread) {
    std::string text = "\nname:" + thread.name + " id:" + std::to_string(thread.tid) + " \n";
    for (size_t i = 0; i < thread.callers.size(); ++i) {
        // Breaks the line before words 4, 8 and so on, counted from 0.
        if (i != 0 && i % WORDS_A_LINE == 0) text += '\n';
        text += uni_format("%08lx ", static_cast<unsigned long>(thread.callers[i]));
    }
    return text + "\n\n";
}

int write_dump(const PLACES_S& places, std::string name, std::string text) {
    // A thread's name may contain a slash, which would otherwise point into a subfolder.
    std::ranges::replace(name, '/', '_');
    const std::string path = places.folder + name + '_' + std::to_string(time(nullptr)) + ".txt";
    text += "dump text section \n";
    // The words above are bare addresses; these mappings tell which binary each lies in and at
    // what offset.
    for (const std::string& line : own_maps(places))
        if (map_is_own_code(line)) text += line + '\n';

    PR_NOTICE("dump_thread_info:%s", path.c_str());
    tkl_log_output(text);
    if (replace_file(path, bytes_of(text)) == OPRT_OK) return OPRT_OK;
    PR_ERR("fopen:%s err %d", path.c_str(), errno);
    return OPRT_NOT_FOUND;
}

int dump_thread(const PLACES_S& places, pid_t tid, std::string_view name) {
    THREAD_S thread;
    if (const int ret = read_thread(places, tid, thread)) return ret;
    // A given name goes into the file's name, while the text shows the thread's own.
    const std::string called = name.empty() ? thread.name : std::string(name);
    return write_dump(places, std::to_string(tid) + '_' + called, describe(thread));
}

// Copies the places under the mutex and releases it before the dump, which may take long.
int one_at_a_time(const std::function<int(const PLACES_S&)>& dump) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const std::optional<PLACES_S> places = st.places;
    lock.unlock();
    if (!places) {
        PR_ERR("no init");
        return OPRT_INVALID_PARM;
    }
    // A second caller isn't made to wait: it gets 0 at once, and no file of its own.
    if (st.dumping.test_and_set()) {
        PR_NOTICE("is dumping");
        return OPRT_OK;
    }
    const int ret = dump(*places);
    // A return added between setting the flag and this line would turn away all later dumps.
    st.dumping.clear();
    return ret;
}

// Tries the main thread, whose id is the process's, before anything else: a kernel may give 0 as
// the stack pointer, and then no thread's stack can be found.
int with_stacks(const char* how, const std::function<int(const PLACES_S&)>& dump) {
    return one_at_a_time([&](const PLACES_S& places) {
        if (read_stat(places, getpid()).stack_pointer != 0) return dump(places);
        PR_ERR("cannot get esp, so not support dump %s", how);
        return OPRT_NOT_SUPPORTED;
    });
}

}  // namespace

int thread_dump_init(const std::string& directory, const std::string& proc) {
    const PLACES_S places = {directory + "/thread_dump/", proc + '/'};
    {
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        // The first call decides the places; later ones change nothing and return 0.
        if (st.places) return OPRT_OK;
        st.places = places;
    }
    return dump_folder_prepare(places.folder, DUMPS_KEPT);
}

int thread_dump_all() {
    return with_stacks("", [](const PLACES_S& places) {
        std::string text;
        for (const pid_t tid : thread_ids(places)) {
            // The id is set beforehand, for the case that read_thread() fails.
            THREAD_S thread = {tid};
            (void)read_thread(places, tid, thread);  // else its id alone is shown
            text += describe(thread);
        }
        return write_dump(places, "pid_" + std::to_string(getpid()) + "_all_dump", text);
    });
}

int thread_dump_by_tid(pid_t tid) {
    return with_stacks("by pid",
                       [&](const PLACES_S& places) { return dump_thread(places, tid, {}); });
}

int thread_dump_by_name(std::string_view name) {
    return with_stacks("by name", [&](const PLACES_S& places) {
        // Part of a name is enough: "work" finds "worker1". Of several matches the lowest id is
        // dumped, and an empty name matches the first thread.
        for (const pid_t tid : thread_ids(places))
            if (read_stat(places, tid).name.find(name) != std::string::npos)
                return dump_thread(places, tid, name);
        const std::string shown(name);
        PR_ERR("thread name:%s not found", shown.c_str());
        PR_ERR("get_threadID_by_name:%s err:%d ", shown.c_str(), OPRT_NOT_FOUND);
        return OPRT_NOT_FOUND;
    });
}

int thread_dump_process_map(std::string_view reason) {
    // Goes past with_stacks(), since it needs no stack pointer and so also works where the kernel
    // gives none.
    return one_at_a_time([&](const PLACES_S& places) {
        return write_dump(places, "map_" + std::to_string(getpid()), std::string(reason) + '\n');
    });
}
