/*
 * Turns the results of single tests into a steady view of the local network. The thread's body
 * hands each outcome to step(), which keeps one counter of successes in a row. The state is worked
 * out from that counter and not stored beside it, so the two can't disagree.
 */
#include "kembr/src/cloud/kembr/net_monitor.h"

#include <algorithm>

#include "panel_port/tkl_cmd.h"
#include "ravlo_cxx/console.h"
#include "runtime/tal_os.h"

namespace app {
namespace {

constexpr int SUCCESSES_FOR_UP = 3;
constexpr uint32_t PAUSE_MS = 1000;
// Indexed by State, so the order must follow the enum's values.
constexpr const char* CHANGES[] = {"网络（LOCAL）状态改变: DOWN", "网络（LOCAL）状态改变: UPPING",
                                   "网络（LOCAL）状态改变: UP"};

}  // namespace

NetMonitor::State NetMonitor::step(bool reached) {
    const State before = state();
    if (before == UPPING) KIT_LINE("UPPING...");
    // The cap at 3 keeps the counter from overflowing while the network stays up.
    successes_ = reached ? std::min(successes_ + 1, SUCCESSES_FOR_UP) : 0;
    if (state() != before) KIT_WARN("%s", CHANGES[state()]);
    return state();
}

NetMonitor::State NetMonitor::state() const {
    return successes_ == 0 ? DOWN : successes_ < SUCCESSES_FOR_UP ? UPPING : UP;
}

bool net_ping(const std::string& host) {
    // The "--" ends the options, so a host that starts with "-" is not read as one.
    const std::string words[] = {"/bin/ping", "-c", "1", "-W", "3", "--", host};
    std::string unread;  // standard output is the screen's
    return !host.empty() && tkl_cmd_run_words(words, &unread) == 0;
}

void thread_netStatusMonitor(const std::function<bool()>& test) {
    KIT_WARN("网络状态（本地）监视器启动...");
    for (NetMonitor monitor;; tal_system_sleep(PAUSE_MS)) monitor.step(test());
}

}  // namespace app
