// Where sub-device management does its work in the background.
//
//   SubdevWorker bind{cloud_wait, bind_one_device};
//   bind.start(100);
//
// Timers and messages share one pool thread, "subdev_mod", and never wait there.
// What asks the cloud is a pass of a worker (gw_cntl/cloud_worker.h), on the
// temporary pool; the passes of all workers run one after the other unless one
// has a handle of its own. Call from any thread.
#pragma once

#include <functional>
#include <utility>

#include "gw_cntl/cloud_worker.h"

int gw_subdev_base_init();  // the first use does it too
GW_THRD_POOL_HDL subdev_base_get_thread();
int subdev_base_post(std::function<void()> work);      // to "subdev_mod"
int subdev_base_temp_add(std::function<void()> work);  // in turn with the passes

// On "subdev_mod".
class SubdevTimer final : public QueueTimer {
public:
    explicit SubdevTimer(std::function<void()> expire)
        : QueueTimer(subdev_base_get_thread(), std::move(expire)) {}
};

// In turn with all others here, or with a handle of its own.
class SubdevWorker final : public CloudWorker {
public:
    enum class Handle { shared, own };

    SubdevWorker(CLOUD_PASS_CB wait, CLOUD_PASS_CB pass, Handle handle = Handle::shared);
};
