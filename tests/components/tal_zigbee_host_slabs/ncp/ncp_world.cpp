#include "tests/components/tal_zigbee_host_slabs/ncp/ncp_world.h"

#include "platform/zigbee/network_creator.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "storage/rcd_db.h"
#include "tal_zigbee_host_slabs/ncp/handlers.h"
#include "tal_zigbee_host_slabs/ncp/serial_link.h"
#include "tests/test_clock.h"

namespace {

std::string radio_port;

}  // namespace

// The port's name is led to the radio here, so no private root is needed and the
// tests also run in the emulator of the devices.
extern "C" int __real_open64(const char* path, int flags, mode_t mode);
extern "C" int __wrap_open64(const char* path, int flags, mode_t mode);
extern "C" int __wrap_open64(const char* path, int flags, mode_t mode) {
    return __real_open64(path == std::string_view("/dev/ttyS1") ? radio_port.c_str() : path, flags,
                         mode);
}

void z3_slabs_WriteLocalBasicAttrs() {}

int slabs_host_LPJ_start() {
    return 0;
}

NcpWorld::NcpWorld() {
    clock_set_rate(CLOCK_FAST);
    radio_port = dir / "port";
    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024, [this](std::string_view text) {
        const std::lock_guard lock(log_mtx_);
        log_ += text;
    });
    EXPECT_EQ(rcd_db_init(dir.path()), 0);
    tal_zg_host_storage_set({.tmp_dir = dir.path(), .backup_dir = dir / "backup"});
    std::filesystem::create_directory(paths.backup_dir);

    RORI_HOST_OPERATE_CBS_S& cbs = host_operate_cbs();
    cbs.reboot = [this] { ++reboots; };
    cbs.ncp_reset_init_flag = [this](uint8_t flag) { starts += flag; };
    cbs.send_errno = [this](int number) { return errnos.push_back(number), -1; };
    cbs.device_table_load = [this] { return saved_devices; };
    cbs.iaszone_table_load = [this] { return saved_zones; };
    cbs.device_table_save = [this](auto entries) {
        saved_devices.assign(entries.begin(), entries.end());
        return ++table_saves, 0;
    };
    cbs.iaszone_table_save = [this](auto zones) {
        saved_zones.assign(zones.begin(), zones.end());
        return 0;
    };
}

void NcpWorld::TearDown() {
    ncpSerialClose();
    rcd_db_drop("zigbee_net_ncp_rst");  // or it would be saved while the folder is removed
    const RADIO_STATE_S state = radio.port().empty() ? RADIO_STATE_S{} : radio.state();
    radio.stop();
    tal_log_del_output_term("def_output");
    if (HasFailure()) std::cerr << log_.substr(log_.size() - std::min<size_t>(log_.size(), 9000));

    std::string digits;
    for (const char c : log_)
        if (c != ' ') digits += char(std::toupper(c));
    std::vector<RADIO_KEY> keys = state.transient_keys;
    if (state.network.formed) keys.insert(keys.end(), {state.network.key, state.network.link_key});
    for (const RADIO_KEY& key : keys) EXPECT_EQ(digits.find(uni_hex_to_ascs(key)), digits.npos);
}

void NcpWorld::plug_in(RADIO_OPTIONS_S options) {
    options.port = radio_port;
    ASSERT_EQ(radio.start(dir / "radio", options), 0);
}

bool NcpWorld::start() {
    const std::string argv[] = {"host", "-p", "/dev/ttyS1", "-t", "1"};
    EXPECT_EQ(rori_zg_host_af_main_init(argv), 0);
    return host_ncp_ready();
}

bool NcpWorld::start_with_network() {
    plug_in();
    bool up = false;
    zb_hooks().stack_status = [&](EmberStatus status) { up = status == ZB_NETWORK_UP; };
    const bool formed = start() &&
                        emberAfPluginNetworkCreatorNetworkForm(true, 0x1A62, 8, 15) == ZB_OK &&
                        run_until([&] { return up; });
    zb_hooks().stack_status = {};
    return formed;
}

bool NcpWorld::run_until(const std::function<bool()>& done) {
    const auto until = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!done()) {
        if (std::chrono::steady_clock::now() > until) return false;
        pollfd line{ncpSerialWakeFd(), POLLIN, 0};
        plat_poll({&line, 1}, std::clamp<int64_t>(zb_next_deadline() - plat_now_ms(), 0, 100));
        rori_zg_host_af_tick();
    }
    return true;
}

uint16_t NcpWorld::join(const std::string& device) {
    uint16_t node = ZB_NO_NODE;
    zb_hooks().trust_center_join = [&](const ZB_JOIN_S& joined) {
        if (zb_eui64_text(joined.eui64) != device) return;
        node = joined.node;
        *zb_device_first_free() = {1, 0, 0, node, joined.eui64, ZB_DEVICE_JOINED};
    };
    EXPECT_EQ(networkCreatorSecurityOpen(3000), ZB_OK);
    EXPECT_TRUE(run_until([&] { return node != ZB_NO_NODE; }));
    zb_hooks().trust_center_join = {};
    return node;
}

bool NcpWorld::logged(const std::string& text) {
    const std::lock_guard lock(log_mtx_);
    return log_.find(text) != log_.npos;
}
