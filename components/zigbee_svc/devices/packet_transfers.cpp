#include "zigbee_svc/devices/packet_transfers.h"

#include <numeric>

#include "rori_z3/clusters.h"
#include "rori_z3/host_link.h"
#include "rori_z3/network/host_receiver.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"

namespace {

constexpr size_t LIST_MAX = 200;
constexpr int REQUEST_SENDS = 3;
constexpr int64_t REPEAT_MS = 3000;
constexpr int64_t INCOMING_SILENCE_MS = 60'000;
constexpr int64_t OUTGOING_SILENCE_MS = 180'000;
constexpr uint32_t ACCEPT_PAUSE_MS = 200;
constexpr size_t SERVED_BYTES = 50;
constexpr uint8_t ASKED_BYTES = 58;
constexpr size_t BLOCK_MIN_BYTES = 3;  // with less it names no transfer

enum NOTIFY_STATUS_E : uint8_t { ACCEPTED = 0, NO_ROOM = 1, BAD_TOTAL = 2 };
enum RESULT_STATUS_E : uint8_t { COMPLETE = 0, FRAME_ERROR = 1, UNKNOWN_TRANSFER = 2 };

void packet_frame_send(const PACKET_KEY_S& key, PACKET_CMD_E cmd,
                       std::span<const uint8_t> payload) {
    TY_APS_FRAME_S frame = rori_z3_frame_to(key.device, Z3_CLUSTER_BLOCK_TRANSFER, Z3_CMD_CLUSTER,
                                            cmd, {payload.begin(), payload.end()});
    frame.dstEp = Z3_ENDPOINT_ALL;
    frame.noApsRetry = true;
    if (rori_z3_send_zcl(frame) != 0) PR_ERR("packet send cmd[%d] err.", cmd);
}

ByteWriter& put_head(ByteWriter& out, const PACKET_KEY_S& key, const PACKET_HEAD_S& head) {
    out.le16(key.id).le32(head.total).le32(0);
    return out.le16(head.cluster).u8(head.is_clusters_own).u8(head.cmd_id).le16(0);
}

PACKET_HEAD_S read_head(ByteReader& in) {
    const uint32_t total = in.le32();
    in.skip(4);
    return {total, in.le16(), in.u8(), in.u8()};
}

uint8_t sum_of(std::span<const uint8_t> block) {
    return uint8_t(std::accumulate(block.begin(), block.end(), 0U));
}

auto find(auto& transfers, const PACKET_KEY_S& key) {
    return std::ranges::find(transfers, key, &PACKET_TRANSFER_S::key);
}

std::vector<PACKET_KEY_S> silent_since(const auto& transfers, int64_t since_ms) {
    std::vector<PACKET_KEY_S> keys;
    for (const PACKET_TRANSFER_S& transfer : transfers)
        if (transfer.active_ms <= since_ms) keys.push_back(transfer.key);
    return keys;
}

bool is_whole(const PACKET_TRANSFER_S& transfer) {
    return transfer.data.size() == transfer.head.total;
}

void tell_progress(const PACKET_TRANSFER_S& transfer, int progress) {
    if (!transfer.progress) return;
    const PACKET_KEY_S& key = transfer.key;
    if (const int ret = transfer.progress(zb_eui64_text(key.device), key.id, progress))
        PR_ERR("ret:%d", ret);
}

void packet_deliver(PACKET_TRANSFER_S& transfer) {
    const PACKET_HEAD_S& head = transfer.head;
    TY_APS_FRAME_S frame = rori_z3_frame_to(transfer.key.device, head.cluster,
                                            head.is_clusters_own ? Z3_CMD_CLUSTER : Z3_CMD_GLOBAL,
                                            head.cmd_id, std::move(transfer.data));
    frame.dstEp = Z3_ENDPOINT_ALL;
    if (delay_queue_msg_report(std::move(frame)) != 0) PR_ERR("delay_queue_msg_report failed.");
}

}  // namespace

void PacketTransfers::receive(const TY_APS_FRAME_S& frame) {
    constexpr struct {
        size_t least_bytes, most_bytes;
        void (PacketTransfers::*handle)(const EUI64&, ByteReader&);
    } BY_COMMAND[] = {
        {16, 16, &PacketTransfers::on_notify},
        {17, 17, &PacketTransfers::on_notify_rsp},
        {7, 7, &PacketTransfers::on_block_req},
        {BLOCK_MIN_BYTES, SIZE_MAX, &PacketTransfers::on_block},
        {5, 5, &PacketTransfers::on_result},
        {4, 4, &PacketTransfers::on_result_rsp},
    };
    if (frame.cmdId >= std::size(BY_COMMAND)) return;
    const auto& row = BY_COMMAND[frame.cmdId];
    ByteReader in(frame.data);
    if (in.left() < row.least_bytes || in.left() > row.most_bytes)
        PR_ERR("buf len is invalid.");
    else
        (this->*row.handle)(frame.eui64, in);
}

void PacketTransfers::tick() {
    const int64_t now_ms = plat_now_ms();
    repeat_requests(now_ms);
    for (const PACKET_KEY_S& key :
         silent_since(incoming_, now_ms - plat_peer_ms(INCOMING_SILENCE_MS)))
        end_incoming(key);
    for (const PACKET_KEY_S& key : silent_since(outgoing_, now_ms - OUTGOING_SILENCE_MS)) {
        PR_ERR("block request timeout");
        end_outgoing(key, PACKET_FAILED);
    }
}

// --- our requests

int PacketTransfers::packet_cmd_add(const PACKET_KEY_S& key, PACKET_CMD_E cmd,
                                    const ByteWriter& payload) {
    const auto is_same = [&](const REQUEST_S& each) { return each.key == key && each.cmd == cmd; };
    if (std::ranges::any_of(requests_, is_same)) {
        PR_DEBUG("cmd[%d] is already exist", cmd);
        return OPRT_COM_ERROR;
    }
    if (requests_.size() >= LIST_MAX) {
        PR_ERR("cmd num[%d] too many", int(requests_.size()));
        return OPRT_COM_ERROR;
    }
    const auto bytes = payload.view();
    requests_.push_back(
        {key, cmd, {bytes.begin(), bytes.end()}, 1, plat_now_ms() + plat_peer_ms(REPEAT_MS)});
    packet_frame_send(key, cmd, bytes);
    return 0;
}

void PacketTransfers::answered(const PACKET_KEY_S& key, PACKET_CMD_E cmd) {
    requests_.remove_if([&](const REQUEST_S& each) { return each.key == key && each.cmd == cmd; });
}

void PacketTransfers::repeat_requests(int64_t now_ms) {
    std::vector<REQUEST_S> given_up;
    for (REQUEST_S& request : requests_) {
        if (request.due_ms > now_ms) continue;
        request.due_ms = now_ms + plat_peer_ms(REPEAT_MS);
        if (request.sends++ < REQUEST_SENDS)
            packet_frame_send(request.key, request.cmd, request.payload);
        else
            given_up.push_back(request);
    }
    for (const REQUEST_S& request : given_up) {
        answered(request.key, request.cmd);
        if (request.cmd == PACKET_CMD_NOTIFY) end_outgoing(request.key, PACKET_FAILED);
        if (request.cmd == PACKET_CMD_RESULT) end_incoming(request.key);
    }
}

// --- outgoing

void PacketTransfers::send(PACKET_TRANSFER_S transfer) {
    const bool is_full = outgoing_.size() >= LIST_MAX;
    if (is_full) PR_ERR("temp list cmd num[%d] is too many", int(outgoing_.size()));
    if (is_full || transfer.data.empty()) return tell_progress(transfer, PACKET_FAILED);

    transfer.head.total = uint32_t(transfer.data.size());
    transfer.active_ms = plat_now_ms();
    const PACKET_KEY_S key = transfer.key;
    ByteWriter notify;
    put_head(notify, key, transfer.head);
    outgoing_.push_back(std::move(transfer));
    if (packet_cmd_add(key, PACKET_CMD_NOTIFY, notify) != 0) end_outgoing(key, PACKET_FAILED);
}

void PacketTransfers::cancel(const PACKET_KEY_S& key) {
    end_outgoing(key, PACKET_FAILED);
}

PacketTransfers::TRANSFERS::iterator PacketTransfers::find_outgoing(const PACKET_KEY_S& key) {
    answered(key, PACKET_CMD_NOTIFY);  // by whatever the device says of this transfer
    const auto transfer = find(outgoing_, key);
    if (transfer == outgoing_.end()) PR_ERR("block rsp cmd is not found.");
    return transfer;
}

void PacketTransfers::end_outgoing(const PACKET_KEY_S& key, int progress) {
    const auto transfer = find_outgoing(key);
    if (transfer == outgoing_.end()) return;
    tell_progress(*transfer, progress);
    outgoing_.erase(transfer);
}

void PacketTransfers::on_notify_rsp(const EUI64& device, ByteReader& in) {
    const uint8_t status = in.u8();
    const PACKET_KEY_S key = {device, in.le16()};
    const auto transfer = find_outgoing(key);
    // Once blocks are going, a refusal can only be that of a repeated notify.
    if (transfer == outgoing_.end() || status == ACCEPTED || transfer->offset > 0) return;
    if (read_head(in) != transfer->head) PR_ERR("CMD_LIST_BLOCK cmd error.");
    end_outgoing(key, PACKET_FAILED);
}

void PacketTransfers::on_block_req(const EUI64& device, ByteReader& in) {
    const PACKET_KEY_S key = {device, in.le16()};
    const uint32_t offset = in.le32();
    const size_t asked = in.u8();
    const auto transfer = find_outgoing(key);
    if (transfer == outgoing_.end()) return;
    if (offset >= transfer->head.total) {
        PR_ERR("file read error.");
        packet_frame_send(key, PACKET_CMD_BLOCK_RSP,
                          ByteWriter().u8(FRAME_ERROR).le16(key.id).fill(6).view());
        return end_outgoing(key, PACKET_FAILED);
    }
    transfer->offset = offset;
    transfer->active_ms = plat_now_ms();

    auto block = std::span(transfer->data).subspan(offset);
    if (block.size() >= SERVED_BYTES)  // the last one goes whole, however little was asked for
        block = block.first(transfer->is_file ? SERVED_BYTES : std::min(asked, SERVED_BYTES));
    ByteWriter out;
    out.u8(0).le16(key.id).le32(offset).u8(uint8_t(block.size())).bytes(block).u8(sum_of(block));
    packet_frame_send(key, PACKET_CMD_BLOCK_RSP, out.view());
    tell_progress(*transfer, int(uint64_t(offset) * 100 / transfer->head.total));
}

void PacketTransfers::on_result(const EUI64& device, ByteReader& in) {
    const uint8_t status = in.u8();
    const PACKET_KEY_S key = {device, in.le16()};
    packet_frame_send(key, PACKET_CMD_RESULT_RSP, ByteWriter().le16(key.id).le16(0).view());
    if (status != COMPLETE) PR_ERR("frame error, status = %d.", status);
    end_outgoing(key, status == COMPLETE ? PACKET_DONE : PACKET_FAILED);
}

// --- incoming

uint8_t PacketTransfers::accept(const PACKET_KEY_S& key, const PACKET_HEAD_S& head) {
    if (head.total == 0 || head.total > UINT16_MAX) {
        PR_ERR("total size is invalid.");
        return BAD_TOTAL;
    }
    const auto known = find(incoming_, key);
    if (known != incoming_.end() && known->head == head) return ACCEPTED;
    end_incoming(key);
    if (incoming_.size() >= LIST_MAX) {
        PR_ERR("add receive block error.");
        return NO_ROOM;
    }
    incoming_.push_back({.key = key, .head = head, .active_ms = plat_now_ms()});
    return ACCEPTED;
}

void PacketTransfers::on_notify(const EUI64& device, ByteReader& in) {
    const PACKET_KEY_S key = {device, in.le16()};
    const PACKET_HEAD_S head = read_head(in);
    const uint8_t status = accept(key, head);
    ByteWriter answer;
    packet_frame_send(key, PACKET_CMD_NOTIFY_RSP, put_head(answer.u8(status), key, head).view());
    if (status != ACCEPTED) {
        PR_ERR("packet notify respond cmd error, status = %d.", status);
        return;
    }
    tal_system_sleep(ACCEPT_PAUSE_MS);
    ask_next(*find(incoming_, key));
}

// A request that is waiting already is left to its repeats, here and in the next.
void PacketTransfers::ask_next(const PACKET_TRANSFER_S& transfer) {
    if (is_whole(transfer)) return tell_result(transfer.key, COMPLETE);
    const auto offset = uint32_t(transfer.data.size());
    (void)packet_cmd_add(transfer.key, PACKET_CMD_BLOCK_REQ,
                         ByteWriter().le16(transfer.key.id).le32(offset).u8(ASKED_BYTES));
}

void PacketTransfers::tell_result(const PACKET_KEY_S& key, uint8_t status) {
    answered(key, PACKET_CMD_BLOCK_REQ);
    (void)packet_cmd_add(key, PACKET_CMD_RESULT, ByteWriter().u8(status).le16(key.id).le16(0));
}

void PacketTransfers::on_block(const EUI64& device, ByteReader& in) {
    const uint8_t status = in.u8();
    const PACKET_KEY_S key = {device, in.le16()};
    const uint32_t offset = in.le32();
    const auto block = in.bytes(in.u8());
    const uint8_t sum = in.u8();
    if (!in.ok() || in.left() != 0 || status != 0 || block.empty() || sum != sum_of(block)) {
        PR_ERR("frame error.");
        return tell_result(key, FRAME_ERROR);
    }
    const auto transfer = find(incoming_, key);
    if (transfer == incoming_.end()) return tell_result(key, UNKNOWN_TRANSFER);
    std::vector<uint8_t>& data = transfer->data;
    if (offset != data.size() || block.size() > transfer->head.total - data.size()) return;

    answered(key, PACKET_CMD_BLOCK_REQ);
    data.insert(data.end(), block.begin(), block.end());
    transfer->active_ms = plat_now_ms();
    ask_next(*transfer);
}

void PacketTransfers::on_result_rsp(const EUI64& device, ByteReader& in) {
    end_incoming({device, in.le16()});
}

// What has come whole is delivered, however it ends.
void PacketTransfers::end_incoming(const PACKET_KEY_S& key) {
    answered(key, PACKET_CMD_BLOCK_REQ);
    answered(key, PACKET_CMD_RESULT);
    const auto transfer = find(incoming_, key);
    if (transfer == incoming_.end()) return;
    if (is_whole(*transfer)) packet_deliver(*transfer);
    incoming_.erase(transfer);
}
