// The transfers of rori_z3_packet.h that are under way. One thread owns them, so there
// is no lock; each call may send and sleep.
#pragma once

#include <list>

#include "runtime/bytes.h"
#include "zigbee_svc/devices/rori_z3_packet.h"

enum PACKET_CMD_E : uint8_t {
    PACKET_CMD_NOTIFY = 0,
    PACKET_CMD_NOTIFY_RSP = 1,
    PACKET_CMD_BLOCK_REQ = 2,
    PACKET_CMD_BLOCK_RSP = 3,
    PACKET_CMD_RESULT = 4,
    PACKET_CMD_RESULT_RSP = 5,
};

struct PACKET_KEY_S {
    EUI64 device{};
    uint16_t id = 0;
    bool operator==(const PACKET_KEY_S&) const = default;
};

// The long frame, as a notify describes it.
struct PACKET_HEAD_S {
    uint32_t total = 0;
    uint16_t cluster = 0;
    uint8_t is_clusters_own = 0;
    uint8_t cmd_id = 0;
    bool operator==(const PACKET_HEAD_S&) const = default;
};

struct PACKET_TRANSFER_S {
    PACKET_KEY_S key;
    PACKET_HEAD_S head;
    std::vector<uint8_t> data = {};  // of an incoming one: what has come so far
    int64_t active_ms = 0;

    // Of an outgoing one.
    bool is_file = false;
    PACKET_PROGRESS_CB progress = {};
    uint32_t offset = 0;  // of the last request
};

class PacketTransfers final {
public:
    void send(PACKET_TRANSFER_S transfer);  // without data it fails at once
    void cancel(const PACKET_KEY_S& key);
    void receive(const TY_APS_FRAME_S& frame);

    void tick();  // each second, unless idle
    bool is_idle() const { return requests_.empty() && incoming_.empty() && outgoing_.empty(); }

private:
    using TRANSFERS = std::list<PACKET_TRANSFER_S>;

    // One of ours that waits for its answer.
    struct REQUEST_S {
        PACKET_KEY_S key;
        PACKET_CMD_E cmd;
        std::vector<uint8_t> payload;
        int sends;
        int64_t due_ms;
    };

    int packet_cmd_add(const PACKET_KEY_S& key, PACKET_CMD_E cmd, const ByteWriter& payload);
    void answered(const PACKET_KEY_S& key, PACKET_CMD_E cmd);
    void repeat_requests(int64_t now_ms);

    void on_notify_rsp(const EUI64& device, ByteReader& in);
    void on_block_req(const EUI64& device, ByteReader& in);
    void on_result(const EUI64& device, ByteReader& in);
    TRANSFERS::iterator find_outgoing(const PACKET_KEY_S& key);
    void end_outgoing(const PACKET_KEY_S& key, int progress);

    void on_notify(const EUI64& device, ByteReader& in);
    void on_block(const EUI64& device, ByteReader& in);
    void on_result_rsp(const EUI64& device, ByteReader& in);
    uint8_t accept(const PACKET_KEY_S& key, const PACKET_HEAD_S& head);
    void ask_next(const PACKET_TRANSFER_S& transfer);
    void tell_result(const PACKET_KEY_S& key, uint8_t status);
    void end_incoming(const PACKET_KEY_S& key);

    std::list<REQUEST_S> requests_;
    TRANSFERS incoming_, outgoing_;
};
