#include "tal_zigbee_host_slabs/host_cbs.h"

#include <atomic>

namespace {

struct STATE_S {
    RORI_HOST_REPORT_CBS_S report;
    RORI_HOST_OPERATE_CBS_S operate;
    bool ready = false;
    int safe_mode = 0;
    bool keep_table = false;
    std::atomic<bool> busy = false;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

RORI_HOST_REPORT_CBS_S& host_report_cbs() {
    return state().report;
}

RORI_HOST_OPERATE_CBS_S& host_operate_cbs() {
    return state().operate;
}

bool host_ncp_ready() {
    return state().ready;
}

void host_ncp_ready_set(bool ready) {
    state().ready = ready;
}

void z3_slabs_SetSubdevSafemode(int mode) {
    state().safe_mode = mode;
}

int z3_slabs_GetSubdevSafemode() {
    return state().safe_mode;
}

void host_keep_table_set(bool keep) {
    state().keep_table = keep;
}

bool host_keep_table() {
    return state().keep_table;
}

void z3_slabs_NcpBusySet(bool busy) {
    state().busy = busy;
}

bool z3_slabs_NcpBusyGet() {
    return state().busy;
}
