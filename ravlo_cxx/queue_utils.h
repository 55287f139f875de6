// Named ring queues between threads, and the output of shell commands.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

struct pthque_queue;

namespace ravlo {

// Call from any thread. Entries that a queue drops are released with `free`.
// Results are 1, or 0 for a failure.
class Queue_utils final {
public:
    explicit Queue_utils(uint16_t capacity);  // of each queue; 2 or less ends the process
    ~Queue_utils();                           // nobody may wait on a queue any more
    Queue_utils(const Queue_utils&) = delete;
    Queue_utils& operator=(const Queue_utils&) = delete;

    // Takes the place of a queue of that name, which serves those who still wait on it.
    int add(const std::string& name);

    // A queue that stays full drops its oldest entry. -1 waits for ever.
    int send(const std::string& name, void* entry, int timeout_ms);
    int receive(const std::string& name, void** out, int timeout_ms);

private:
    pthque_queue* find(const std::string& name);

    const uint16_t capacity_;
    std::mutex mtx_;  // guards the two below, never held while waiting
    std::map<std::string, pthque_queue*> queues_;
    std::vector<pthque_queue*> replaced_;
};

}  // namespace ravlo

// Keeps this process's files and connections out of the programs that it starts
// from now on. The MQTT library opens its sockets for all of them: one that runs
// on would hold a connection long after it was closed here.
void close_files_on_exec();

// Runs a shell command and takes all that it prints. Returns 0 whatever its
// exit status, or -1 when it can't be started. Build commands from the
// program's own words only: the shell reads them.
int popen_read(const std::string& command, std::string& output);

// Compares the output, or its first `length` characters unless that is negative:
// 0 equal, 1 different, -1 when the command can't be started.
int popen_compare(const std::string& command, const std::string& expected, int length);
