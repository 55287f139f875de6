#include "engineering/agent/engr_lan.h"

#include <algorithm>
#include <atomic>

#include "engineering/agent/commands.h"
#include "engineering/agent/discovery.h"
#include "engineering/agent/engr_protocol.h"
#include "engineering/agent/upgrade.h"
#include "gw_cntl/gw_cntl.h"
#include "lan/lan_server.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_codec.h"
#include "subdev/subdev_bind_engr.h"

namespace {

constexpr size_t FRAME_MAX_BYTES = 2098175;
constexpr size_t OUTBOX_MAX_BYTES = 4 << 20;  // the tool's own configuration goes in one frame
constexpr size_t READ_BYTES = 16384;
constexpr int64_t IDLE_MS = 120'000;
constexpr int64_t WAIT_MS = 10'000;
constexpr size_t PIECE_BYTES = 1024;
constexpr uint32_t PIECE_PAUSE_MS = 300;

class Tool final : public LanConnection {
public:
    explicit Tool(const LAN_ACCEPTED_S& accepted)
        : LanConnection(accepted, {LAN_HEAD_55AA, FRAME_MAX_BYTES}, LanOutbox(OUTBOX_MAX_BYTES)) {
        constexpr int SILENT_S = 30, INTERVAL_S = 5, PROBES = 1;
        if (tal_net_set_keepalive(accepted.fd, true, SILENT_S, INTERVAL_S, PROBES) != 0)
            PR_ERR("can't set keepalive");
    }

    int send(const LAN_FRAME_S& frame) {
        const auto [ret, size, error] = write([&](std::string& bytes) {
            return lan_frame_wrap(LAN_FORM_CODE_CRC, frame, {}, bytes);
        });
        if (ret != OPRT_LAN_SEND_FAILED) return ret;
        PR_ERR("ret:%d send_len:%zu errno:%d", ret, size, error);
        return OPRT_ENGR_SHORT_SEND;
    }

private:
    void on_frame(const std::string& bytes) override {
        LAN_FRAME_S frame;
        if (lan_frame_open(LAN_FORM_CRC, bytes, {}, frame) != 0) return;
        note_sign_of_life();
        note_key();  // it has none, but speaks the protocol
        if (frame.type != ENGR_FRM_HEARTBEAT)
            engr_lan_dispatch(number(), frame.sequence, frame.type, frame.payload);
        else if (const int ret = send({.type = ENGR_FRM_HEARTBEAT}); ret != 0)
            PR_ERR("mlp_gw_tcp_send op_ret:%d", ret);
    }
};

// Never destroyed: threads may still use it while the process exits.
LanServer& server() {
    static auto* made = new LanServer({
        .make = [](const LAN_ACCEPTED_S& accepted) { return std::make_shared<Tool>(accepted); },
        .client_limit = [] { return ENGR_LAN_CLIENTS_MAX; },
        .idle_ms = [] { return IDLE_MS; },
        .closing = engr_lan_ug_on_close,
    });
    return *made;
}

void __lpc_task() {
    PR_DEBUG("begint to execute __lpc_task");
    std::vector<uint8_t> buffer(READ_BYTES);
    for (;;) {
        if (server().is_listening() || server().listen(0)) {
            (void)server().serve(WAIT_MS, buffer);  // after a failure it listens anew
        } else {
            PR_ERR("create server socket err");
            tal_system_sleep(LAN_SERVER_RETRY_MS);
        }
    }
}

// The key is that of this moment.
int seal(std::string_view text, std::string& payload) {
    const int ret = text.empty() ? 0 : lan_ecb_encrypt(engr_lan_key_now(), text, payload);
    if (ret != 0) PR_ERR("aes128_ecb_encode error:%d", ret);
    return ret;
}

void send_to_all(const LAN_FRAME_S& frame) {
    for (const auto& tool : server().sound<Tool>())
        if (const int ret = tool->send(frame); ret != 0) PR_ERR("__mlp_gw_tcp_send op_ret:%d", ret);
}

}  // namespace

int engr_lan_pro_cntl_init() {
    static std::atomic<bool> inited = false;
    if (inited.exchange(true)) {
        PR_DEBUG("lan is inited before");
        return 0;
    }
    int ret = server().ok() ? engr_lan_discovery_start() : OPRT_COM_ERROR;
    if (ret == 0) {
        PR_DEBUG("RORI Mode, start RORI thread to listen Lan");
        // Not a shared one: it serves installers alone, and some of what they ask for waits.
        ret = tal_thread_start({.stack_size = 2048, .priority = 3, .name = "lpc_task"}, __lpc_task);
        if (ret != 0) PR_ERR("start thread fails %d", ret);
    }
    inited = ret == 0;
    return ret;
}

int engr_lan_sock_num() {
    return int(server().count());
}

int app_agent_engr_socket_num() {
    return int(server().sound<Tool>().size());
}

std::string engr_lan_key_now() {
    if (const auto gw = get_gw_cntl(); gw->gw_wsm.stat == GW_STAT_ACTIVE) return gw->gw_ai.lckey;
    const MD5_DIGEST engr_lan_key =
        uni_md5_digest(bytes_of(engr_setting("key", "rori-install-key")));
    return std::string(text_of(engr_lan_key));
}

int __mlp_gw_tcp_send(int socket, uint32_t sequence, uint32_t type, uint32_t code,
                      std::string_view data, bool encrypt) {
    const auto tools = server().sound<Tool>();
    const auto tool = std::ranges::find(tools, socket, &Tool::number);
    if (tool == tools.end()) {
        PR_ERR("the socket %d is fault", socket);
        return OPRT_LAN_CLIENT_FAULTY;
    }
    LAN_FRAME_S frame = {sequence, type, code, encrypt ? std::string() : std::string(data)};
    const int ret = encrypt ? seal(data, frame.payload) : 0;
    return ret == 0 ? (*tool)->send(frame) : ret;
}

int __mlp_gw_tcp_large_send(int socket, uint32_t sequence, uint32_t type, uint32_t code,
                            std::string_view data) {
    const size_t count = data.size() / PIECE_BYTES + 1;  // the last one may be empty
    for (size_t index = 0; index < count; ++index) {
        ByteWriter piece;
        piece.be32(uint32_t(count)).be32(uint32_t(index + 1));
        piece.text(data.substr(index * PIECE_BYTES, PIECE_BYTES));
        const int ret =
            __mlp_gw_tcp_send(socket, sequence, type, code, text_of(piece.view()), false);
        if (ret != 0) return ret;
        tal_system_sleep(PIECE_PAUSE_MS);
    }
    PR_DEBUG("TCP Send buf Success");
    return 0;
}

int engr_lan_data_report_cb(uint32_t type, uint32_t code, std::string_view text) {
    if (engr_lan_sock_num() == 0) {
        PR_DEBUG("lan no client");
        return OPRT_ENGR_NO_TOOL;
    }
    LAN_FRAME_S frame = {.type = type, .ret_code = code};
    if (const int ret = seal(text, frame.payload); ret != 0) return ret;
    send_to_all(frame);
    return 0;
}

int app_agent_engr_send_by_lan(const SF_MSG_PTR& message) {
    if (engr_lan_sock_num() == 0) {
        PR_TRACE("lan socket num is 0. skip send");
        return OPRT_ENGR_NO_TOOL;
    }
    LAN_FRAME_S frame = {.type = ENGR_FRM_REPORT};
    if (const int ret = com_protocol_engr_pack(message->text, message->serial, frame.payload)) {
        PR_ERR("pack_data_with_cmd error:%d", ret);
        return ret;
    }
    send_to_all(frame);
    return 0;
}
