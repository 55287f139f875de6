// The radio takes over the network of an archive: that of a dead gateway, of
// another one for the length of a job, or its own again afterwards.
//
// The network files are written only now, not with the rest of the archive: until
// the radio has that network, the host may save its present one over them. What waits
// for the radio belongs on a lane (lane.h).
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "gateway_replacement/archive/ty_tar.h"
#include "tal_zigbee_host_slabs/host_cbs.h"

// The copy that the archive's flag names. None: one of the two is missing or damaged.
std::optional<TAL_ZG_NWK_DATA_S> archive_network(const ARCHIVE& archive);

// The oldest firmware with which a radio can do it; 0.0.0 at first.
class NcpMinimum final {
public:
    void set(std::string_view text);  // a number that it lacks stays
    std::string text() const;

private:
    int numbers_[3] = {};
};

// The cloud gets these numbers.
enum NCP_CHECK_E { NCP_FIT = 0, NCP_VERSION_UNKNOWN = 1, NCP_TOO_OLD = 2 };
// Gives a radio that is just starting a minute.
NCP_CHECK_E __ncp_version_check(const NcpMinimum& minimum);

struct TAKE_OVER_S {
    int ret = 0;            // 0: the radio has said that this network is up
    bool replaced = false;  // the network files are no longer what they were
};
// For good, the frame counter starts far above the archive's, for the old gateway may have
// raised it since. A network that goes back to its owner keeps the counter.
enum class TAKE_OVER_E { for_good, for_a_job };
// Waits for up to two minutes or so. It may be repeated, also after a power cut.
TAKE_OVER_S take_over(const ARCHIVE& archive, TAKE_OVER_E how);
