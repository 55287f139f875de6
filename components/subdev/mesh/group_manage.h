// Puts a mesh device into a group, or takes it out: one message for each of its
// models, which its category names. A device that keeps its groups by itself gets
// one vendor message, and so does one that the registry lacks.
//
// The operations block, up to 20 s for each model, and only one may run at a time:
// callers use rori_gw_mesh_mgmt.h. They give 0, or the code of a send that failed,
// which ends them at once and without a callback.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

enum GROUP_MANAGE_OP_E { GROUP_MANAGE_ADD = 0, GROUP_MANAGE_DELETE = 1 };

constexpr uint32_t MESH_VENDOR_MODEL = 0x000407D0;  // the company is the low half

// `result` 0: all models have confirmed; 1: this one has refused. No call when the
// device kept quiet.
using GROUP_MANAGE_REPORT_CB = std::function<void(int result, uint16_t element, uint32_t model)>;
int group_manage_sub_set(GROUP_MANAGE_OP_E op, uint16_t node, uint16_t group,
                         const GROUP_MANAGE_REPORT_CB& report);
// Waits for no answer.
int group_manage_sub_set_async(GROUP_MANAGE_OP_E op, uint16_t node, uint16_t group);

// The groups of one model; no call when the device kept quiet.
using GROUP_MANAGE_LIST_CB = std::function<void(std::span<const uint16_t> groups)>;
int group_manage_sub_get(uint16_t node, uint32_t model, const GROUP_MANAGE_LIST_CB& take);

// --- the devices' answers, from any thread; also during the send

enum GROUP_MANAGE_STAT_E {
    GROUP_MANAGE_WAITING = 1,
    GROUP_MANAGE_CONFIRMED = 2,
    GROUP_MANAGE_FAILED = 3,  // to be sent again
    GROUP_MANAGE_REFUSED = 4,
};
void group_manage_status_recv(uint16_t element, uint16_t group, uint32_t model,
                              GROUP_MANAGE_STAT_E stat);
void group_manage_list_recv(uint16_t node, uint32_t model, std::span<const uint16_t> groups);
