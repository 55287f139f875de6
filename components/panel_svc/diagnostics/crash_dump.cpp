// All but the three public functions runs in a signal handler, perhaps in the
// middle of malloc or of a log line. So: system calls and plain computing only.
#include "panel_svc/diagnostics/crash_dump.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <ctime>

#include "panel_svc/diagnostics/crash_text.h"
#include "panel_svc/diagnostics/dump_folder.h"
#include "panel_svc/diagnostics/memory_map.h"

namespace {

constexpr int SIGNALS[] = {SIGSEGV, SIGFPE, SIGILL, SIGABRT, SIGBUS};
constexpr size_t DUMPS_KEPT = 16;
constexpr unsigned DEADLINE_S = 10;
constexpr uintptr_t PAGE_BYTES = 4096;  // the least that there is
constexpr uintptr_t ROW_BYTES = 16;
constexpr int CONSOLE = STDOUT_FILENO;

// Plain statics: reaching them takes no lock.
char folder[PATH_MAX];
// Opened at the start, so that the handler can create its file and sync the folder without walking
// the path.
int folder_fd = -1;
std::atomic<CRASH_CB> crash_cb;
// Atomic, since set_stack_dump_len() may run in one thread while another crashes.
std::atomic<uint32_t> stack_dump_bytes = 8192;
// Set by the first crash and not cleared again: a process makes one dump.
std::atomic_flag dumping;

struct CRASH_S {
    int signal_number;
    uintptr_t stack;  // of the handler
    pid_t tid = gettid();
    // PR_GET_NAME writes up to 16 bytes, the NUL included.
    char thread[16] = "unkown";
    char file[64] = "";
};

// Shows `visit` each line, without its end. False: there is no such file.
template <class Visit>
bool read_maps(Visit visit) {
    // Static, to spare the crashed thread's stack. The `dumping` flag keeps other threads out, and
    // no visitor may call read_maps() itself.
    static char piece[1024];
    static char line[PATH_MAX + 128];
    const int fd = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    if (fd < 0) return false;
    size_t length = 0;
    // A piece may end in the middle of a line, so `length` carries over to the next read.
    for (ssize_t got; (got = TEMP_FAILURE_RETRY(read(fd, piece, sizeof piece))) > 0;) {
        for (const char c : std::string_view(piece, got)) {
            if (c == '\n') {
                visit(std::string_view(line, length));
                length = 0;
            } else if (length < sizeof line) {
                // A line longer than the buffer is cut, and its rest skipped up to the newline.
                line[length++] = c;
            }
        }
    }
    close(fd);
    return true;
}

// Other functions' frames lie there, with the gaps that a sanitizer guards.
[[gnu::noinline, gnu::no_sanitize("address", "thread")]] uint32_t word_at(uintptr_t address) {
    return *reinterpret_cast<const volatile uint32_t*>(address);
}

// Finds the end of the mapping that holds `stack` and writes the words from there upwards, where
// the callers' frames lie.
void write_stack(int fd, uintptr_t stack) {
    CrashText().text("stack_addr=").address(stack).text(" \n").write_to(fd);
    uintptr_t end = 0;
    read_maps([&](std::string_view line) {
        if (end == 0 && map_is_stack_of(line, stack)) end = map_range(line).end;
    });
    if (end != 0) {
        CrashText().text("stack_addr_start=").address(end).text(" \n").write_to(fd);
    } else {
        CrashText().text("stack_addr_start not find \n").write_to(fd);
        // Without the mapping, go no further than the current page, which must be present since
        // the handler's frame lies in it: 0x1234 gives 0x2000.
        end = (stack | (PAGE_BYTES - 1)) + 1;
    }
    // Compares the distance, since stack + stack_dump_bytes might overflow.
    if (end - stack > stack_dump_bytes) end = stack + stack_dump_bytes;

    CrashText().text("stack dump: \n").write_to(fd);
    // Rows start at a multiple of 16, at or below `stack`, and are written while a whole one fits:
    // from 0x1008 to 0x1030 these are 0x1000, 0x1010 and 0x1020. As `row` can't pass `end`, the
    // unsigned difference doesn't wrap.
    for (uintptr_t row = stack - stack % ROW_BYTES; end - row >= ROW_BYTES; row += ROW_BYTES) {
        CrashText line;
        for (uintptr_t at = 0; at < ROW_BYTES; at += sizeof(uint32_t))
            line.text(at == 0 ? "" : " ").word(word_at(row + at));
        line.text("\n").write_to(fd);
    }
    CrashText().text("stack dump End\n").write_to(fd);
}

// False when the maps can't be opened; errno then tells why.
bool write_code_ranges(int fd, std::string_view line_end) {
    CrashText().text("dump text section \n").write_to(fd);
    return read_maps([&](std::string_view line) {
        if (map_is_own_code(line) && !map_has(line, "librt-"))
            CrashText().text(line).text(line_end).write_to(fd);
    });
}

void name_the_dump(CRASH_S& crash) {
    prctl(PR_GET_NAME, crash.thread);
    // A slash would make openat() look for a subfolder.
    std::ranges::replace(crash.thread, '/', '_');
    CrashText name;
    name.decimal(crash.tid).text("_").text(crash.thread).text("_").decimal(time(nullptr));
    // The name must leave the shared buffer before the next CrashText overwrites it. `file` starts
    // out zeroed, so the last byte remains as its NUL.
    name.view().copy(crash.file, sizeof crash.file - 1);
}

// 0, or the errno of the file that can't be made.
int write_file(const CRASH_S& crash) {
    // Had the folder failed to open, folder_fd is -1 and this gives EBADF, which the console then
    // reports.
    const int fd =
        openat(folder_fd, crash.file, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, DUMP_FILE_MODE);
    if (fd < 0) return errno;
    CrashText().text("signal recv:").decimal(crash.signal_number).text("\n").write_to(fd);
    write_stack(fd, crash.stack);
    write_code_ranges(fd, "\n");
    // First the content, then the folder's entry for it: both must reach the disk for the dump to
    // survive a power cut.
    fsync(fd);
    close(fd);
    fsync(folder_fd);
    return 0;
}

void tell_console(const CRASH_S& crash, int file_error) {
    // Read once, so that the address shown is the function called, even if set_crash_cb() runs
    // meanwhile.
    const CRASH_CB tell = crash_cb;
    CrashText begin;
    begin.text("signal recv:").decimal(crash.signal_number).text("  crash cb:");
    begin.address(reinterpret_cast<uintptr_t>(tell)).text(" \n").write_to(CONSOLE);
    if (tell) tell(crash.signal_number);

    // Begun after the callback, which may have used the same buffer.
    CrashText who;
    who.text("after crash cb \n").text("pid=").decimal(getpid()).text(" tid=").decimal(crash.tid);
    who.text(" get_thread_name=").text(crash.thread).text("\n");
    who.text("gen dump file ").text(folder).text(crash.file);
    if (file_error != 0) who.text(" fail ").decimal(file_error);
    who.text(" \n").write_to(CONSOLE);
    if (file_error != 0) return;

    write_stack(CONSOLE, crash.stack);
    if (!write_code_ranges(CONSOLE, " \n")) {
        // Saved before the writes below can change it.
        const int error = errno;
        CrashText problem;
        problem.text("get_file_content /proc/self/maps err ").decimal(error).text(" \n");
        problem.write_to(CONSOLE);
    }
    CrashText().text("after dump. fsync \n").write_to(CONSOLE);
}

// The kernel blocks a signal during its handler, and the mask of init_dump_info() adds the others.
// Without the unblocking, a raised signal would stay pending instead of ending the process.
void let_end_the_process(int signal_number) {
    signal(signal_number, SIG_DFL);
    sigset_t only;
    sigemptyset(&only);
    sigaddset(&only, signal_number);
    pthread_sigmask(SIG_UNBLOCK, &only, nullptr);
}

void on_crash(int signal_number) {
    while (dumping.test_and_set()) pause();  // the first thread ends the process
    // The program may have caught or blocked SIGALRM; the deadline works through its default
    // action.
    let_end_the_process(SIGALRM);
    alarm(DEADLINE_S);

    // The handler has no stack of its own, so the words above its frame lead to the code that
    // crashed.
    CRASH_S crash = {signal_number, reinterpret_cast<uintptr_t>(__builtin_frame_address(0))};
    name_the_dump(crash);
    // The file first: the console may be a pipe that is full.
    tell_console(crash, write_file(crash));

    let_end_the_process(signal_number);
    raise(signal_number);
    // The first process of a namespace ignores such signals.
    CrashText().text("sig_proc over \n").write_to(CONSOLE);
    // The status that a shell shows for a signal: 139 for 11.
    _exit(128 + signal_number);
}

}  // namespace

void init_dump_info(const std::string& directory) {
    std::puts("init_dump_info");
    // "/data" and "/data/" both give "/data/crash/", and "" gives "/rori/crash/". The last slash
    // is needed, as the console output puts the file's name right behind it.
    const std::string path = (directory.empty() ? "/rori" : directory) +
                             (directory.ends_with('/') ? "crash/" : "/crash/");
    (void)dump_folder_prepare(path, DUMPS_KEPT);  // logged; a crash then tells the console
    folder[path.copy(folder, sizeof folder - 1)] = '\0';
    folder_fd = open(folder, O_RDONLY | O_DIRECTORY | O_CLOEXEC);

    struct sigaction action = {};
    action.sa_handler = on_crash;
    sigemptyset(&action.sa_mask);
    // All five are blocked while the handler runs. On a fault inside it Linux then ends the
    // process, where a second entry would wait for `dumping` forever.
    for (const int number : SIGNALS) sigaddset(&action.sa_mask, number);
    for (const int number : SIGNALS) sigaction(number, &action, nullptr);
}

void set_crash_cb(CRASH_CB tell) {
    crash_cb = tell;
}

void set_stack_dump_len(uint32_t bytes) {
    std::printf("set stack dump len: %u \n", bytes);
    stack_dump_bytes = bytes;
}
