#include "tal_zigbee_host_slabs/join/discovery.h"

#include <algorithm>
#include <tuple>
#include <vector>

#include "platform/zigbee/ias_zone.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/zdo.h"
#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/host_tables.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"
#include "tal_zigbee_host_slabs/ops/network.h"

namespace {

constexpr int64_t TICK_MS = 50;
constexpr int64_t DELAY_MS = 1000;  // for the answer, and again before the repeat
constexpr int64_t FULL_RADIO_DELAY_MS = 3000;
constexpr int64_t MAX_POSTPONED_MS = 30000;
constexpr int64_t TIMEOUT_MS = 60000;
constexpr int64_t LONG_WINDOW_TIMEOUT_MS = 90000;

constexpr uint8_t ENDPOINT_LIST = 0;  // a task's endpoint when it asks for all

struct TASK_S {
    EUI64 eui64;
    uint16_t node_id;
    uint8_t endpoint;
    int64_t queued_ms = plat_now_ms();
    int64_t due_ms = 0;
    bool asked = false;  // waits for the answer; else for its turn to ask
    unsigned unanswered = 0;
    unsigned postponed = 0;

    bool begun() const { return asked || endpoint != ENDPOINT_LIST; }
};

void tick();

struct STATE_S {
    std::vector<TASK_S> tasks;  // longest unserved first
    ZB_EVENT_S event{tick};
    unsigned full_radio_in_a_row = 0;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

using TASK_AT = std::vector<TASK_S>::iterator;

TASK_AT find(uint16_t node_id, uint8_t endpoint) {
    return std::ranges::find_if(state().tasks, [&](const TASK_S& task) {
        return task.node_id == node_id && task.endpoint == endpoint;
    });
}

void addQueue(const TASK_S& task) {
    STATE_S& st = state();
    st.tasks.push_back(task);
    PR_DEBUG("addQueue success queueSize == %d. nodeId:0x%04X ep:%d", int(st.tasks.size()),
             task.node_id, task.endpoint);
    if (!st.event.due_ms) zb_event_start(st.event, 0);
}

TASK_S deleteQueueEntry(TASK_AT at) {
    const TASK_S task = *at;
    state().tasks.erase(at);
    return task;
}

int64_t delay_ms(const TASK_S& task, int64_t now_ms) {
    return std::max<int64_t>(task.due_ms - now_ms, 0);
}

void log_queue(int64_t now_ms) {
    PR_WARN("index    node  ep  state  delay  wait");
    int index = 0;
    for (const TASK_S& task : state().tasks)
        PR_WARN("  %d   0x%2X  %d    %d     %d    %d", index++, task.node_id, task.endpoint,
                (task.endpoint == ENDPOINT_LIST ? 0 : 2) + task.asked,
                int(delay_ms(task, now_ms) / TICK_MS), int((now_ms - task.queued_ms) / TICK_MS));
}

EmberStatus ask(const TASK_S& task) {
    if (task.endpoint == ENDPOINT_LIST) {
        PR_DEBUG("Send active request.nodeId:0x%04X", task.node_id);
        return zb_zdo_active_ep(task.node_id, 0);
    }
    PR_DEBUG("Send simple descriptor.nodeId:0x%04X ep:%d", task.node_id, task.endpoint);
    return zb_zdo_simple_desc(task.node_id, task.endpoint, ZB_APS_ADDRESS_DISCOVERY);
}

// The device may have moved, or have another node id by now.
void note_no_answer(TASK_S& task) {
    if (++task.unanswered % 3 != 0) return;
    const EmberStatus status = emberAfFindNodeId(task.eui64);
    PR_DEBUG("DISCOVERY ROUTE REPAIR RETURN RESULT: status=%d", status);
}

void serve(TASK_S task, int64_t now_ms) {
    STATE_S& st = state();
    EmberStatus status = ZB_OK;
    if (task.asked)
        note_no_answer(task);
    else
        status = ask(task);

    const bool radio_full = status == EMBER_MAX_MESSAGE_LIMIT_REACHED;
    st.full_radio_in_a_row = radio_full ? (st.full_radio_in_a_row + 1) % 5 : 0;
    task.due_ms = now_ms + (st.full_radio_in_a_row >= 3 ? FULL_RADIO_DELAY_MS : DELAY_MS);
    task.asked = !task.asked;
    task.postponed = 0;
    st.tasks.push_back(task);
}

// The most postponed task, else the one with the least delay, else the longest unserved.
void serve_head(int64_t now_ms) {
    const TASK_AT head = std::ranges::min_element(state().tasks, {}, [&](const TASK_S& task) {
        return std::tuple(-int64_t{task.postponed}, delay_ms(task, now_ms));
    });
    const bool congested = z3_slabs_NcpBusyGet();
    if (head->due_ms > now_ms && (head->postponed == 0 || congested)) return;
    if (congested) {
        ++head->postponed;
        head->due_ms = now_ms + DELAY_MS;
        if (now_ms - head->queued_ms < MAX_POSTPONED_MS) return;
        log_queue(now_ms);
    }
    serve(deleteQueueEntry(head), now_ms);
}

void tick() {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    const int64_t timeout_ms =
        z3_slabs_GetPermitNetStatus() == Z3_PERMIT_LONG ? LONG_WINDOW_TIMEOUT_MS : TIMEOUT_MS;
    std::erase_if(st.tasks, [&](const TASK_S& task) {
        if (now_ms - task.queued_ms <= timeout_ms) return false;
        PR_WARN("delete taskQueue timeout, nodeId:0x%04X ep:%d.", task.node_id, task.endpoint);
        return true;
    });
    if (st.tasks.empty()) return;
    zb_event_start(st.event, TICK_MS);  // first, so that the work does not stretch the pace
    serve_head(now_ms);
}

// --- Responses

// Reads the head of a response; false unless the device has answered the question.
bool answered(ByteReader& in) {
    in.skip(1);
    const uint8_t status = in.u8();
    in.skip(2);
    return status == 0;
}

bool whole(const ByteReader& in, const ZB_MESSAGE_S& message) {
    if (!in.ok())
        PR_WARN("ZDO 0x%04x of node 0x%04x is cut off", message.aps.cluster, message.sender);
    return in.ok();
}

// Appends a counted list as far as there is room.
void read_clusters(ByteReader& in, ZB_CLUSTER_LIST& clusters, uint8_t& used) {
    const size_t count = in.u8();
    const size_t taken = std::min(count, clusters.size() - used);
    if (taken < count) PR_WARN("cluster count is out of limit, %d -> %d", int(count), int(taken));
    for (size_t i = 0; i < taken; ++i) clusters[used++] = in.le16();
    in.skip(2 * (count - taken));
}

// The entry that a device known by its names got before its endpoints.
TAL_ZG_DEVICE_TABLE_S* emAfFastAddGetDevTable_ty(uint16_t node_id) {
    TAL_ZG_DEVICE_TABLE_S* entry = zb_device_by_node(node_id);
    if (!entry || entry->endpoint != 0) return nullptr;
    PR_DEBUG("[%s:%d]: Nodeid:0x%02x is fast simple.", __func__, __LINE__, node_id);
    return entry;
}

TAL_ZG_DEVICE_TABLE_S* entry_for(uint16_t node_id, uint8_t endpoint) {
    if (auto* entry = zb_device_by_node(node_id, endpoint)) return entry;
    if (auto* entry = emAfFastAddGetDevTable_ty(node_id)) return entry;
    return zb_device_first_free();
}

}  // namespace

int z3_slabs_DevJoinStandardProcedure(uint16_t node_id, std::string_view dev_id) {
    const auto eui64 = z3_slabs_eui64_of(dev_id);
    if (!eui64) return OPRT_COM_ERROR;
    if (*eui64 == ZB_EUI64_ANY) {
        PR_ERR("The EUI64 invalid[%s], maybe this is a green power device? or some error, return.",
               zb_eui64_text(*eui64).c_str());
        return OPRT_COM_ERROR;
    }
    std::erase_if(state().tasks, [&](const TASK_S& task) {
        if (task.eui64 != *eui64) return false;
        if (task.node_id == node_id) return !task.begun();
        PR_DEBUG("Need deleteQueueEntry and create new task. oldNode:0x%04X node_id:0x%04X.",
                 task.node_id, node_id);
        return true;
    });
    addQueue({*eui64, node_id, ENDPOINT_LIST});
    return OPRT_OK;
}

void z3_slabs_QueuePurgeEui(const EUI64& eui64) {
    std::erase_if(state().tasks, [&](const TASK_S& task) { return task.eui64 == eui64; });
}

bool discovery_has_task(const EUI64& eui64) {
    return std::ranges::find(state().tasks, eui64, &TASK_S::eui64) != state().tasks.end();
}

bool discovery_asks(const EUI64& eui64, uint16_t node_id, bool begun) {
    return std::ranges::any_of(state().tasks, [&](const TASK_S& task) {
        return task.eui64 == eui64 && task.node_id == node_id && (task.begun() || !begun);
    });
}

void discovery_active_ep_rsp(const ZB_MESSAGE_S& message) {
    ByteReader in(message.bytes);
    if (!answered(in)) return;
    const ZB_BYTES listed = in.bytes(in.u8());
    const TASK_AT at = find(message.sender, ENDPOINT_LIST);
    if (!whole(in, message) || at == state().tasks.end()) return;
    const TASK_S task = deleteQueueEntry(at);

    std::vector<uint8_t> endpoints;
    for (const uint8_t endpoint : listed)
        if (endpoint != 0 && std::ranges::count(endpoints, endpoint) == 0)
            endpoints.push_back(endpoint);
    // The first endpoint says what the device is, and a proxy of Green Power is no part of that.
    std::ranges::stable_partition(endpoints, [](uint8_t ep) { return ep != ZB_GP_ENDPOINT; });
    PR_DEBUG("node_id:0x%04X number of ep: %d", task.node_id, int(endpoints.size()));
    if (endpoints.size() <= Z3_MAX_ENDPOINTS) {
        for (const uint8_t endpoint : endpoints) {
            PR_DEBUG("ep: %d", endpoint);
            addQueue({task.eui64, task.node_id, endpoint});
        }
    }
    zb_call(host_report_cbs().active_ep_rsp, task.eui64, task.node_id, endpoints);
}

void discovery_simple_desc_rsp(const ZB_MESSAGE_S& message) {
    ByteReader in(message.bytes);
    if (!answered(in)) return;
    in.skip(1);  // the descriptor's length
    TAL_ZG_NEW_DEVICE_S found{.node_id = message.sender,
                              .endpoint = in.u8(),
                              .profile_id = in.le16(),
                              .device_id = in.le16()};
    in.skip(1);  // its version
    uint8_t used = 0;
    read_clusters(in, found.clusters, used);
    const uint8_t client_start = used;
    read_clusters(in, found.clusters, used);
    if (!whole(in, message)) return;
    PR_DEBUG("nodeId = 0x%04X endpoint = 0x%x.", found.node_id, found.endpoint);

    const TASK_AT at = find(found.node_id, found.endpoint);
    if (found.endpoint == ENDPOINT_LIST || at == state().tasks.end()) return;
    TAL_ZG_DEVICE_TABLE_S* entry = entry_for(found.node_id, found.endpoint);
    if (!entry) {
        PR_ERR("Error: Device Table Full");
        return;
    }
    found.eui64 = deleteQueueEntry(at).eui64;
    entry->eui64 = found.eui64;
    entry->node_id = found.node_id;
    entry->endpoint = found.endpoint;
    entry->device_id = found.device_id;
    entry->clusters = found.clusters;
    entry->client_start = client_start;
    entry->state = ZB_DEVICE_JOINED;

    if (entry->serves(ZB_CLUSTER_IAS_ZONE)) {
        const EmberStatus status = zb_ias_write_cie_address(found.node_id, found.endpoint);
        if (status != ZB_OK)
            PR_ERR("zone 0x%04x was not told where to enrol: 0x%02x", found.node_id, status);
        iasZoneInviteAgain(found.eui64);
    }
    // Stored first: after a power cut the cloud must not hold a device that we have forgotten.
    deviceTableSave();
    zb_call(host_report_cbs().new_device, found);
}
