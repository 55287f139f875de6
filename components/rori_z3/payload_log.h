// Frames and payloads in the debug log.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// Up to 128 bytes; of more it tells the length. Never hand it a secret.
void rori_encrypt_print_hex(std::span<const uint8_t> bytes, const char* label);

// The same for what goes to or comes from a device. A lock's frames hold keys and
// passwords: of those, and of an unknown device's, it tells the length alone.
void rori_z3_print_payload(std::string_view dev_id, std::span<const uint8_t> bytes,
                           const char* label);

// Whether a device's frames and values may hold keys and passwords, as a lock's do.
bool rori_z3_has_secrets(uint32_t uddd);

// Where a frame goes to or comes from, without its payload.
void rori_z3_print_msg(const TY_APS_FRAME_S& frame, const char* label);
