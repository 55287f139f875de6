#include "kembr/src/cloud/ty_src/user_debug_svc.h"

#include <unistd.h>

#include <csignal>

#include "panel_svc/diagnostics/crash_dump.h"
#include "panel_svc/diagnostics/crash_text.h"
#include "panel_svc/diagnostics/thread_health_check.h"
#include "runtime/types.h"

namespace {

constexpr uint32_t STACK_DUMP_BYTES = 8192;

// Not by the log: another thread may hold it for good.
void kembr_crash_signal_cb(int signal_number) {
    CrashText().text("crash signo is ").decimal(signal_number).text("\n").write_to(STDOUT_FILENO);
}

}  // namespace

int user_debug_svc_init(const std::string& storage_path) {
    (void)std::signal(SIGPIPE, SIG_IGN);  // cannot fail for this signal
    init_dump_info(storage_path);
    set_crash_cb(kembr_crash_signal_cb);
    set_stack_dump_len(STACK_DUMP_BYTES);
    (void)thread_health_check_init();  // logs its failure; the panel works without
    return OPRT_OK;
}

std::string user_debug_log_path_get() {
    return "/vendor/rori.log";
}
