// A root and a network for programs that use the gateway's own paths and
// interfaces, made with bubblewrap as `./run` does it.
//
// No rights are needed, the machine's own files and network stay as they are,
// and nothing that is started or written in there outlives the program.
#pragma once

#include <string>
#include <vector>

// Starts this program again in there, with the same arguments. Returns when it
// is inside; ends the program when that can't be.
void enter_private_root(std::vector<std::string> args);
bool in_private_root();
