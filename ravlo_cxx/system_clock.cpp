#include "ravlo_cxx/system_clock.h"

#include <sys/stat.h>
#include <time.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

void set_clock_if_lost() {
    struct stat program;
    if (stat("/proc/self/exe", &program) != 0 || time(nullptr) >= program.st_mtim.tv_sec) return;
    if (clock_settime(CLOCK_REALTIME, &program.st_mtim) != 0)
        std::fprintf(stderr, "the clock is wrong and can't be set: %s\n", std::strerror(errno));
}
