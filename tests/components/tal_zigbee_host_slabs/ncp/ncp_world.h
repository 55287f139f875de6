// The layer over the radio kit in the test's own thread, with the stand-in radio on "/dev/ttyS1".
#pragma once

#include <gmock/gmock.h>

#include <mutex>

#include "tal_zigbee_host_slabs/files/host_storage.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"
#include "tests/platform/zigbee/hex.h"
#include "tests/temp_dir.h"
#include "tools/radio/stand_in_radio.h"

class NcpWorld : public testing::Test {
protected:
    NcpWorld();
    void TearDown() override;  // no key is in the log

    void plug_in(RADIO_OPTIONS_S options = {});
    bool start();  // whether the co-processor is ready after it
    bool start_with_network();
    // The host's loop; false after a real minute.
    bool run_until(const std::function<bool()>& done);
    // Opens the network for it, and enters it in the device table. Its node id.
    uint16_t join(const std::string& device);
    bool logged(const std::string& text);

    const TAL_ZG_HOST_STORAGE_S& paths = tal_zg_host_storage_get();
    TempDir dir;
    StandInRadio radio;
    int reboots = 0, starts = 0, table_saves = 0;
    std::vector<int> errnos;
    std::vector<TAL_ZG_DEVICE_TABLE_S> saved_devices;
    std::vector<TAL_ZG_IAS_TABLE_S> saved_zones;

private:
    std::mutex log_mtx_;
    std::string log_;
};
