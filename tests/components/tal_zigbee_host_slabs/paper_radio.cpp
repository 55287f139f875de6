#include "paper_radio.h"

#include "platform/zigbee/ezsp_commands.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"
#include "tal_zigbee_host_slabs/loop/host_process.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/ops/stack_events.h"
#include "tests/test_clock.h"

PAPER_S paper;

EmberStatus ezspSendUnicast(uint16_t node, ZB_APS_S& aps, ZB_BYTES message) {
    paper.sent.push_back({node, aps, {message.begin(), message.end()}, plat_now_ms()});
    return paper.send_status;
}

EmberStatus ezspSendBroadcast(uint16_t address, ZB_APS_S& aps, uint8_t, ZB_BYTES message) {
    return ezspSendUnicast(address, aps, message);
}

EmberStatus ezspCustomFrame(ZB_BYTES payload, BYTES& reply) {
    paper.custom_sent.assign(payload.begin(), payload.end());
    reply = paper.custom_reply;
    return ZB_OK;
}

const ZB_NETWORK_S& zb_network() {
    static const ZB_NETWORK_S UP{{0x88, 0x77, 0x66, 0x55, 0x44, 0x33, 0x22, 0x11}, 0, ZB_JOINED};
    return UP;
}

int rori_msg_send_now(const TY_Z3_MSG_S& msg) {
    paper.messages.push_back(msg);
    return paper.message_result;
}

PaperRadio::PaperRadio() {
    clock_stop();
    clock_pass(1'000'000 - plat_now_ms() % 1000);
    rori_gw_host_socket_adopt(dup(STDIN_FILENO));  // never read: no port is needed
    EXPECT_EQ(rori_gw_host_process_init(), 0);
    z3_stack_events_hook();
    host_ncp_ready_set(true);
    z3_slabs_SetNetworkStatus(1);
}

void PaperRadio::record_slots() {
    const auto note = [this](const char* name) {
        return [this, name](const auto&...) { slots_.push_back(name); };
    };
    RORI_HOST_REPORT_CBS_S& cbs = host_report_cbs() = {};
    cbs.new_device = note("endpoint");
    cbs.device_leave = note("leave");
    cbs.read_attr_rsp = note("read");
    cbs.active_ep_rsp = note("endpoints");
    cbs.command_received = note("frame");
    cbs.bind_rsp = note("bound");
    cbs.device_rejoin = note("rejoin");
    cbs.fast_dev_join = note("new");
    cbs.addr_rsp = note("stranger");
    cbs.node_id_change = note("moved");
    cbs.dev_online_fresh = [this](auto, bool, uint8_t, bool restarted, int, bool, uint8_t) {
        slots_.push_back(restarted ? "back" : "heard");
    };
    cbs.dev_join_double = [this](auto, uint16_t) { return slots_.push_back("anew"), 1; };
    cbs.whitelist_check = [this](auto) { return whitelisted_; };
}

void PaperRadio::hear(uint16_t cluster, const std::string& bytes, uint8_t endpoint, uint16_t node) {
    const BYTES message = bytes_from(bytes);
    const uint16_t profile = endpoint == 0 ? 0 : ZB_HOME_PROFILE;
    zb_on_message({.cast = ZB_CAST_E::broadcast,  // so that the kit answers nothing
                   .aps = {profile, cluster, endpoint, std::min<uint8_t>(endpoint, 1)},
                   .lqi = 200,
                   .sender = node,
                   .bytes = message});
}

void PaperRadio::announce(uint16_t node) {
    hear(0x0013, "01 3412 efcdab8967452301 8e", 0, node);
}

void PaperRadio::pass(int64_t ms) {
    const int64_t until_ms = plat_now_ms() + ms;
    for (int rounds = 0; rounds < 100'000; ++rounds) {
        const int64_t due_ms = std::min(zb_next_deadline(), dev_join_next_deadline());
        clock_pass(std::clamp(due_ms, plat_now_ms(), std::max(until_ms, plat_now_ms())) -
                   plat_now_ms());
        if (due_ms > until_ms) return;
        zb_events_run();
        dev_join_table_tick();
    }
    ADD_FAILURE() << "the host's loop would never sleep";
}

std::vector<PAPER_FRAME_S> PaperRadio::sent(uint16_t cluster, bool zdo) {
    std::vector<PAPER_FRAME_S> found;
    for (const PAPER_FRAME_S& frame : paper.sent)
        if (frame.aps.cluster == cluster && (frame.aps.destination_endpoint == 0) == zdo)
            found.push_back(frame);
    return found;
}

std::vector<TY_Z3_MSG_S> PaperRadio::messages(FROM_HOST_E type) {
    std::vector<TY_Z3_MSG_S> found;
    for (const TY_Z3_MSG_S& msg : paper.messages)
        if (msg.type == uint32_t(type)) found.push_back(msg);
    return found;
}
