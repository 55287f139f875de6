// The start of the co-processor, and the tick that keeps it in service.
//
// The host's loop is: wait for ncpSerialWakeFd or zb_next_deadline, then tick.
// Every error of the link asks for a reset, and the next tick runs the whole
// start again; so a radio that is missing or dead is tried for ever, and each
// try holds the loop for up to 35 s. Host loop only.
#pragma once

#include <cstdint>
#include <span>
#include <string>

// Once. The callback records and the hooks of the layers above are set before;
// serial_options.h tells `argv`. 1 for an invalid option, else 0, also without a radio.
int rori_zg_host_af_main_init(std::span<const std::string> argv);
int rori_zg_host_af_tick();

int ncpResetRequest();  // done by the next tick

// Resets and configures the co-processor, and starts its network. It ends early
// when the link fails or firmware is flashed; a reset is requested then.
void emAfResetAndInitNCP();

enum : int {
    NCP_VERSION_USABLE = 0,
    NCP_VERSION_WRONG_STACK = 1,
    NCP_VERSION_FLASHED = 2,
    NCP_VERSION_MISMATCH = 3,
};
int emAfCliVersionCommand();
void ncpPostStartVersionCheck(uint16_t firmware_version);

void ezspErrorHandler(int status);
void tal_zg_host_af_post_init();  // loads the tables, and writes the local attributes

// The start calls these; the operations and the joining define them.
void z3_slabs_WriteLocalBasicAttrs();
int slabs_host_LPJ_start();
