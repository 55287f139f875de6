// A message of data points on its way to the cloud, and what becomes of them.
//
//   pv_stat     event                              next
//   PV_SENT     acknowledged                       PV_CONFIRMED
//   PV_SENT     failed                             PV_LOCAL, or PV_NONE without retransmit
//   any         a newer value, or a newer message  unmoved by this one
//
// After a failure the DP sync is started, so that no value stays behind.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "runtime/tal_os.h"
#include "smart_frame/dp_message.h"
#include "smart_frame/dp_model.h"

struct DP_SEND_S {
    SF_MSG_S msg;
    std::string dev_id;  // empty: the gateway itself
    DP_SET dps;
    bool is_raw = false;  // raw DPs have no value that a sync could send
    bool retransmit = true;
    uint32_t timeout_s = 0;

    SEM_HANDLE done;  // only where somebody waits
    std::atomic<int> result = 0;
};

// In the place of cloud and phones, for good: reports, answers and echoes go there alone,
// and count as confirmed at once. It is called with a device's `send_mtx` held, so it must
// not wait or call back in.
using SF_LOCAL_CHANNEL_CB = void (*)(const SF_MSG_PTR& message);
void sf_set_local_channel(SF_LOCAL_CHANNEL_CB take);
SF_LOCAL_CHANNEL_CB sf_get_local_channel();  // null: none

// The DPs leave in the message with this serial. Call it with the device's mutex
// held, and keep `send_mtx` until the message is published.
void dp_send_mark(DEV_CNTL_S& dev, const DP_SET& dps, uint32_t serial);

// Publishes the message. A failure is settled at once.
int dp_send_publish(DEV_CNTL_S& dev, const std::shared_ptr<DP_SEND_S>& out);

// Moves the DPs as shown above. Call it with no lock of the device held, except
// `send_mtx`.
void dp_send_settle(DEV_CNTL_S& dev, const DP_SEND_S& out, int result);

// Waits for the end of a published message that has `done`.
int dp_send_wait(const DP_SEND_S& out);
