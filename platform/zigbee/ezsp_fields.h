// The records that several commands and callbacks of EZSP share. Private to the kit.
#pragma once

#include "platform/zigbee/zigbee_types.h"
#include "runtime/bytes.h"

inline ZB_APS_S zb_read_aps(ByteReader& in) {
    return {in.le16(), in.le16(), in.u8(), in.u8(), in.le16(), in.le16(), in.u8()};
}

inline std::vector<uint8_t> zb_aps_bytes(const ZB_APS_S& aps) {
    ByteWriter out;
    out.le16(aps.profile).le16(aps.cluster).u8(aps.source_endpoint).u8(aps.destination_endpoint);
    return out.le16(aps.options).le16(aps.group).u8(aps.sequence).take();
}
