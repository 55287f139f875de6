// What the app gives to door locks.
#include "runtime/hex_text.h"
#include "runtime/uni_codec.h"
#include "tools/cloud/cloud_commands.h"

namespace {

void do_password(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const std::string lock = command_device(cloud.home(), args[0]);
    const auto dp = int(command_number(args[1], "DP", 1, UINT8_MAX));
    if (args[2].empty() || args[2].size() % 2 != 0 || !is_hex_text(args[2]))
        command_mistake("BYTES are two hexadecimal digits each");
    if (cloud.add_password(lock, dp, uni_ascs_to_hex(args[2])) != 0) command_fail("not stored");
    out << "listed; the gateway asks every hour or so, and a minute after it has connected\n";
}

void do_finger(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    if (cloud.add_finger(command_device(cloud.home(), args[0])) != 0) command_fail("not stored");
    out << "listed; the gateway asks every hour or so\n";
}

}  // namespace

TOPIC_S cloud_lock_commands(StandInCloud& cloud) {
    return {
        "locks: what waits for them in the cloud",
        {
            {"password", "DEVICE DP BYTES", "list a password until the lock has confirmed it",
             "password lock1 24 313233343536", command_on(cloud, do_password)},
            {"finger", "DEVICE", "list a fingerprint until it is fetched", "finger fingerlock1",
             command_on(cloud, do_finger)},
        },
    };
}
