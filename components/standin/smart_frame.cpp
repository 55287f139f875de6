// Message serials, until the reports of data points count them.
#include <atomic>

#include "runtime/uni_random.h"
#include "svc_rori_cloud/needs.h"

uint32_t sf_get_serial_no() {
    static std::atomic<uint32_t> next = uni_random_range(65535);
    return next++;
}
