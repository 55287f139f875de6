// The crash dump: a fatal signal leaves a file "TID_THREAD_TIME", and then ends
// the process.
//
// The file holds the signal, the words of the crashed thread's stack, and where
// the program's code lay: enough to find the callers afterwards. Standard output
// gets the same once the file is safe. Of several threads that crash, the first is
// dumped. After 10 s the process ends whatever hangs. A stack overflow leaves no
// dump, since the handler has no room then.
#pragma once

#include <cstdint>
#include <string>

// Installs the handler. The dumps lie in "crash" below `directory` ("/rori" for an
// empty one), which keeps its 16 newest. Call it once, at the start.
void init_dump_info(const std::string& directory);

// Runs in the signal handler: it may write by crash_text.h, and never log.
using CRASH_CB = void (*)(int signal_number);
void set_crash_cb(CRASH_CB tell);

void set_stack_dump_len(uint32_t bytes);
