#include "ravlo_cxx/queue_utils.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "ravlo_cxx/console.h"
#include "ravlo_cxx/thread_queue.h"

namespace ravlo {

Queue_utils::Queue_utils(uint16_t capacity) : capacity_(capacity) {
    if (capacity_ <= 2) ravlo::exit("line 9 return code: 0", -1);
}

Queue_utils::~Queue_utils() {
    for (const auto& [name, queue] : queues_) pthque_QueueDestroy(queue);
    for (pthque_queue* queue : replaced_) pthque_QueueDestroy(queue);
}

int Queue_utils::add(const std::string& name) {
    pthque_queue* queue = nullptr;
    if (pthque_QueueCreateDefault(&queue, capacity_) != 0) return 0;
    const std::lock_guard lock(mtx_);
    pthque_queue*& place = queues_[name];
    if (place) replaced_.push_back(place);
    place = queue;
    return 1;
}

pthque_queue* Queue_utils::find(const std::string& name) {
    const std::lock_guard lock(mtx_);
    const auto it = queues_.find(name);
    return it == queues_.end() ? nullptr : it->second;
}

int Queue_utils::send(const std::string& name, void* entry, int timeout_ms) {
    pthque_queue* queue = find(name);
    if (!queue) {
        KIT_FAIL("error key: %s", name.c_str());
        return 0;
    }
    return pthque_QueuePost(queue, true, timeout_ms, entry) == 0;
}

int Queue_utils::receive(const std::string& name, void** out, int timeout_ms) {
    pthque_queue* queue = find(name);
    if (!queue) {
        KIT_FAIL("error key: %s", name.c_str());
        return 0;
    }
    return pthque_QueueGet(queue, timeout_ms, out) == 0;
}

}  // namespace ravlo

void close_files_on_exec() {
    std::error_code error;  // without /proc all stays as it is
    std::filesystem::directory_iterator file("/proc/self/fd", error), end;
    for (; !error && file != end; file.increment(error)) {
        const int fd = atoi(file->path().filename().c_str());
        if (fd > STDERR_FILENO) (void)fcntl(fd, F_SETFD, FD_CLOEXEC);  // fails when just closed
    }
}

int popen_read(const std::string& command, std::string& output) {
    output.clear();
    close_files_on_exec();
    FILE* pipe = popen(command.c_str(), "re");
    if (!pipe) return -1;
    char piece[2048];
    while (const size_t got = fread(piece, 1, sizeof(piece), pipe)) output.append(piece, got);
    pclose(pipe);
    return 0;
}

int popen_compare(const std::string& command, const std::string& expected, int length) {
    std::string output;
    if (popen_read(command, output) != 0) return -1;
    if (length < 0) return output != expected;
    return output.substr(0, length) != expected.substr(0, length);
}
