// The keys of the LAN, 16 bytes each. An empty one is none: no frame is accepted
// or sent under it.
//
//   default   broadcasts, and frames between gateways    MD5 of the setting "key"
//   type 66   that frame type, before the activation     MD5 of the setting "key66"
//   netcfg    all other types, before the activation     HKDF of uuid, auth key, "label"
//   local     the negotiation of a session               from the cloud, at the activation
//   session   all else, for one connection               from the negotiation
//
// The settings are texts in the configuration's object "rori"."lan", and must be
// the same in all gateways and phones. Call from any thread, once the
// configuration is loaded.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// The MD5 of that setting, or of `otherwise` where it is not set.
std::string lan_key_of_setting(const char* name, const char* otherwise);

const std::string& lan_default_key();
inline void gw_ty_lan_default_key_init() {
    (void)lan_default_key();
}

// Makes the keys of the time before the activation, once the gateway knows its
// identity. Later calls do nothing.
void lan_keys_init();

// The key of a frame between a phone and this gateway as it is now. A phone that
// has no session has an empty `session_key`.
std::string lan_key_to_send(uint32_t frame_type, std::string_view session_key);
// Empty also for a frame that this phone may not send now.
std::string lan_key_to_receive(uint32_t frame_type, std::string_view session_key);

// What both ends of a negotiation make of their random bytes. `pv` is "3.4" or
// "3.5", else -4; -2 for a wrong size.
constexpr size_t LAN_RAND_SIZE = 16;
int lan_session_key(std::string_view pv, std::string_view local_key, std::string_view rand_a,
                    std::string_view rand_b, std::string& out);
