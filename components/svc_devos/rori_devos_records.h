// The gateway's stored records at the start: loaded into the control record,
// checked against this firmware, and cleared when they are another one's.
//
// "is_stride" 1 marks a member of a home whose firmware came with other
// product keys: it has to be activated anew under them.
//
// For the device OS itself, from the start thread.
#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "gw_cntl/gw_cntl.h"
#include "svc_devos/rori_svc_devos.h"

enum class DEVOS_RECORDS_E {
    FIT,
    CLEAR,        // first start, or the records of another product
    RESTORE,      // a member of a home whose records are lost: the cloud has them
    NO_IDENTITY,  // nothing can start
    UNREADABLE,   // not known whether it is activated: change nothing
};
DEVOS_RECORDS_E devos_records_load(const DEVOS_INIT_PARAM_S& firmware);

// A new description of the gateway, and no activation; tells the others by
// "dev.reset". After a power cut the next start does it again.
int devos_records_clear(const DEVOS_INIT_PARAM_S& firmware);

// The same in memory only, and still a member of its home.
void devos_records_await_restore(const DEVOS_INIT_PARAM_S& firmware);

// The data points, which a gateway that started without a home has not loaded.
// Without its schema it is marked `is_data_lost`. Inside a gw_cntl_update.
void devos_records_load_schema(GW_CNTL_S& gw);

constexpr std::string_view DEVOS_STRIDE_KEY = "is_stride";

// What is different about the attach modules, for the log; null: nothing.
const char* devos_attach_change(const GW_DI& di, std::span<const GW_ATTACH_ATTR_S> attrs);
void devos_attach_store(GW_DI& di,
                        std::span<const GW_ATTACH_ATTR_S> attrs);  // at most GW_ATTACH_MAX

// What stays of the network state without a home: how the gateway is connected.
inline GW_WSM devos_without_home(const GW_WSM& wsm) {
    GW_WSM left;
    left.nc_tp = wsm.nc_tp;
    left.md = wsm.md;
    left.ssid = wsm.ssid;
    left.passwd = wsm.passwd;
    return left;
}
