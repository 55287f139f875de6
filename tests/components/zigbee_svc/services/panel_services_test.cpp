// The service as `kembr` links it.
#include "components/zigbee_svc/services/service_world.h"
#include "zigbee_svc/device_layer.h"
#include "zigbee_svc/devices/zigbee_data_query.h"
#include "zigbee_svc/locks/lock_timers.h"
#include "zigbee_svc/master_only/rori_z3_force_param_set.h"
#include "zigbee_svc/rori_zigbee_api.h"

namespace {

using Panel = Services;

TEST_F(Panel, StartsAndAnswersTheDaemonAtOnce) {
    add(DEV, 0x0200);
    EXPECT_EQ(rori_encrypt_init(), 0);
    EXPECT_EQ(rori_z3_dev_layer_start(), 0);
    EXPECT_EQ(rori_zigbee_svc_init_complete(), 0);
    EXPECT_EQ(rori_zigbee_svc_start(), 0);
    EXPECT_EQ(zigbee_dev_dp_query({DP_CMD_DAEMON, DEV, {1}}), 0);
    settle();
    EXPECT_EQ(sent(), hexes({"00 0000 FDFE"}));
    EXPECT_EQ(rori_z3_force_tx_power_set(5), -4);
}

}  // namespace
