// Who sleeps moves the stopped clock on, for nobody else would. Not for a sleep in a timer's
// callback: the clock waits for these. Linked by `USES test_sleep`, beside `test_clock`.
#include "runtime/tal_os.h"
#include "tests/test_clock.h"

void tal_system_sleep(uint32_t ms) {
    clock_pass(ms);
}
