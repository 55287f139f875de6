// A root and a network for programs that use the gateway's own paths and
// interfaces, made with bubblewrap. `./run` and the tests both live in one.
//
// No rights are needed, the machine's own files and network stay as they are,
// and nothing that is started in there outlives the program. The checkout and
// the build can be read at their own paths; the checkout is the working folder.
#pragma once

#include <string>
#include <vector>

// Starts this program again in there, with the same arguments. Returns when it
// is inside; ends the program when that can't be. The folders of the programs
// and peers lie in `keep`; without it they begin empty and are gone afterwards.
void enter_private_root(std::vector<std::string> args, const std::string& keep = "");
bool in_private_root();

// Empties those folders, for who opens one home after another.
bool empty_private_root();

// Lays the gateway's cable anew: `eth0` here, and its other end in a network
// namespace of its own, where the phones are.
bool lay_cable();
constexpr char GATEWAY_IP[] = "10.0.0.2";
constexpr char LAN_IP[] = "10.0.0.3";
constexpr char LAN_NAMESPACE[] = "/run/netns/lan";  // for setns, and nsenter --net=

// --- several machines

// In the cable's place: a bridge, which has this address here, with the phones'
// namespace as its first port. The machines of an earlier one go.
bool lay_bridge();
constexpr char BRIDGE_IP[] = "10.0.0.1";

struct MACHINE_S {
    std::string name;  // of its network namespace and its folder; 15 characters at most
    std::string ip;
    std::string interface = "eth0";
    std::string port = name;  // the other end, on the bridge
    std::string log = name;   // of its program
    bool own_folders = true;  // false: it has /appconfigs, /customer and /rori of this root
};
bool add_machine(const MACHINE_S& machine);  // its folders keep what they have
bool add_address(const MACHINE_S& machine, const std::string& ip);   // one more
bool move_machine(const MACHINE_S& machine, const std::string& ip);  // its only address from now on
bool plug_machine(const MACHINE_S& machine, bool on);
// Those that are apart hear all but each other, until they are plugged anew.
bool set_machine_apart(const MACHINE_S& machine, bool on);
std::string machine_root(const MACHINE_S& machine);       // where its folders are seen here
std::string machine_namespace(const MACHINE_S& machine);  // for setns
// Put before a command, runs that there, in the same process.
std::vector<std::string> machine_command(const MACHINE_S& machine);
