// Thread dumps: files with those words of a running thread's stack that point
// into code, and with where the code lies. They show where a thread hangs.
//
// Results: -2 before the init. -4 where the kernel doesn't show a thread's stack
// pointer, as none has since Linux 4.9; the map alone can always be had. -6 for a
// thread or file that is not there. Call from any thread: while one dump is made,
// other calls give 0 and do nothing.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

// The dumps lie in "thread_dump" below `directory`, which keeps its 32 newest.
// The first call decides. `proc` is where the kernel tells about processes.
int thread_dump_init(const std::string& directory, const std::string& proc = "/proc");

int thread_dump_all();
int thread_dump_by_tid(pid_t tid);
int thread_dump_by_name(std::string_view name);  // the first thread whose name has this in it
int thread_dump_process_map(std::string_view reason);
