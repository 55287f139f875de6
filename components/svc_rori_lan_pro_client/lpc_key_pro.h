// The client's texts under a key alone, without a frame of their own, and its two
// fixed keys:
//
//   of the master's confirms             the default LAN key (lan_keys.h)
//   of messages that are no device's     MD5 of the setting "key_msg"
//
// Call from any thread. Anybody can send such texts, so most failures to open one are
// logged only every 720th time.
#pragma once

#include <string>
#include <string_view>

int lpc_key_pro_init();  // once the configuration is loaded; always 0

// -2 unless the bytes begin with a whole 55AA frame of at most 512 bytes.
int lpc_check_lan_pro_frame(std::string_view data);
int lpc_decrpt_master_confirm(std::string_view frame, std::string& text);

// The JSON text, up to its last "}". -1: there is none.
int lpc_decrpt_frame_localkey(std::string_view data, std::string_view localkey, std::string& text);

// An empty key stands for that of messages.
int lpc_encrpt_lan_msg(std::string_view text, std::string_view key, std::string& out);
int lpc_decrpt_lan_msg(std::string_view data, std::string& text);
