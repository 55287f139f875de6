/*
 * Turns a Green Power notification into one DP report. The payload is parsed into the address of
 * the switch, a counter and a command; the address must belong to a registered Green Power device,
 * and a decommissioning command removes that device. For other commands the counter is compared
 * with the last one kept for the switch, and a new press is translated by the switch's subtype and
 * reported.
 */
#include "rori_z3/frames/green_power.h"

#include <algorithm>
#include <map>
#include <optional>

#include "rori_z3/command/device_commands.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/bytes.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

// How a switch is addressed.
constexpr unsigned BY_SOURCE_ID = 0;
constexpr unsigned BY_IEEE = 2;

constexpr uint8_t CMD_DECOMMISSION = 0xE1;
constexpr uint8_t NO_PAYLOAD = 0xFF;

struct PRESS_S {
    EUI64 eui64{};
    uint32_t counter = 0;
    uint8_t command = 0;
};

// Of each switch's last press. Never destroyed: the process may exit meanwhile.
std::map<std::string, uint32_t>& counters() {
    static auto* map = new std::map<std::string, uint32_t>;
    return *map;
}

std::optional<PRESS_S> parse(std::span<const uint8_t> notification) {
    ByteReader in(notification);
    PRESS_S press;
    // The low three bits of the options tell how the switch is addressed, which decides the length
    // of what follows.
    const unsigned addressing = in.le16() & 7;
    if (addressing != BY_SOURCE_ID && addressing != BY_IEEE) return std::nullopt;
    // A source id fills the first four bytes and the rest stay 0, so both kinds of address give an
    // id of the same form.
    std::ranges::copy(in.bytes(addressing == BY_IEEE ? 8 : 4), press.eui64.begin());
    if (addressing == BY_IEEE) in.skip(1);  // the endpoint
    press.counter = in.le32();
    press.command = in.u8();
    // 0xFF stands for no payload and must not be skipped as 255 bytes. Otherwise the skip proves
    // that the payload is whole, as `ok` is asked afterwards.
    if (const uint8_t length = in.u8(); length != NO_PAYLOAD) in.skip(length);
    return in.ok() ? std::optional(press) : std::nullopt;
}

std::optional<OBJ_DP_S> dp_of(uint8_t subtype, uint8_t command) {
    if (subtype == Z3_GP_VOZI01) {
        // The command number is itself the DP id, so 0x2F reports DP 47.
        if (command >= 0x01 && command <= 0x2F) return dp_make(command, PROP_ENUM, 0);
    } else if (subtype == Z3_GP_RERE01) {
        if (command == 0x24 || command == 0x25) return dp_make(1, PROP_BOOL, command == 0x25);
    } else {
        // The position gives the DP: 0x20 is 1, 0x21 is 2, 0x11 is 3 and 0x10 is 4. Changing the
        // order renumbers the buttons.
        constexpr uint8_t BUTTONS[] = {0x20, 0x21, 0x11, 0x10};
        const uint8_t* button = std::ranges::find(BUTTONS, command);
        if (button != std::end(BUTTONS))
            return dp_make(uint8_t(button - BUTTONS + 1), PROP_ENUM, 0);
    }
    return std::nullopt;
}

void rori_z3_GP_process(const DEV_IF_S& dev, uint8_t command) {
    PR_DEBUG("rori_z3_GP_process nodeEuistr=%s dev_if->uddd = 0x%08x.", dev.id.c_str(),
             unsigned(dev.uddd));
    // Stands before the tests, so a press that can't be translated still keeps the switch alive.
    if (const int ret = rori_iot_fresh_dev_hb(dev.id)) PR_ERR("rori_iot_fresh_dev_hb err:%d", ret);
    if (const uint8_t category = rori_z3_uddd_category(dev.uddd); category != Z3_GP_SWITCH) {
        PR_ERR("Don't susport GPD usTyDevId :0x%x.", category);
        return;
    }
    const uint8_t subtype = rori_z3_uddd_subtype(dev.uddd);
    const std::optional<OBJ_DP_S> dp = dp_of(subtype, command);
    if (!dp) {
        const bool is_known_model = subtype == Z3_GP_VOZI01 || subtype == Z3_GP_RERE01;
        PR_AT_LEVEL(is_known_model ? LOG_LEVEL_ERR : LOG_LEVEL_DEBUG, "don't suport commandid:%d",
                    command);
        return;
    }
    const int ret = rori_z3_dev_report_obj_dp(dev.id, {&*dp, 1}, NONE_QUERY_TYPE);
    if (ret != 0) PR_AT_LEVEL(dp_report_level(ret), "report_dev_dp_json_cycle op_ret:%d", ret);
}

}  // namespace

void rori_z3_GreenPower_DataReport_process(const TY_APS_FRAME_S& frame) {
    const std::optional<PRESS_S> press = parse(frame.data);
    if (!press) {
        PR_ERR("rori_z3_GreenPower_DataReport_process: can't read %zu bytes", frame.data.size());
        return;
    }
    // Any node may send a notification, and name any other device in it.
    const std::string id = zb_eui64_text(press->eui64);
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev || !rori_z3_uddd_is_green_power(dev->uddd)) {
        PR_WARN("Waring:Don't found device dev_id: %s.", id.c_str());
        return;
    }
    if (press->command == CMD_DECOMMISSION) {
        // The counter goes with the switch. Otherwise, if it were added again, its first press
        // could pass for a copy.
        counters().erase(id);
        // Both log by themselves.
        (void)rori_iot_dev_online_stat_update(id, 0, true);
        (void)rori_z3_dev_del(id);
        return;
    }
    const auto [last, is_first] = counters().try_emplace(id, press->counter);
    // A first press has just been stored and passes. Later the exchange stores the new counter and
    // gives the old one: after 41, a 42 passes, and the next 42 is dropped.
    if (!is_first && std::exchange(last->second, press->counter) == press->counter) {
        PR_DEBUG("SecurityFrameCounter equal, will return");
        return;
    }
    rori_z3_GP_process(*dev, press->command);
}
