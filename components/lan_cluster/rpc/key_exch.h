// One key exchange as a value. The master (node A) and a member (node B) prove that
// both have the member's local key, and agree on a session key:
//
//   A -> B  type 3   randA
//   B -> A  type 4   randB, HMAC(randA)
//   A -> B  type 5   HMAC(randB)
//   B closes the connection. The key is randA XOR randB, encrypted.
//
// A frame, with big-endian numbers; the length counts what follows the bar:
//
//   55aa 00 type length 4, zeros 4 | data in AES-128-ECB, its HMAC 32, aa55
#pragma once

#include <string>
#include <string_view>

constexpr size_t KEY_EXCH_FRAME_OVERHEAD = 46;
constexpr int KEY_EXCH_SEND_FAILED = -14;
constexpr int KEY_EXCH_BAD_FRAME = -15;

enum KEY_EXCH_ST_E {
    KEY_EXCH_A_NEW = 0,
    KEY_EXCH_A_SENT_RAND = 2,
    KEY_EXCH_A_SENT_HMAC = 3,
    KEY_EXCH_A_DONE = 4,
    KEY_EXCH_A_FAILED = 5,
    KEY_EXCH_B_NEW = 10,
    KEY_EXCH_B_SENT_RAND = 11,
    KEY_EXCH_B_DONE = 12,
    KEY_EXCH_B_FAILED = 13,
};

struct LAN_KEY_EXCH_SESSION_S {
    KEY_EXCH_ST_E state;
    std::string key;  // the member's local key
    std::string own_rand;
    std::string peer_rand = {};
    std::string received = {};  // of a frame that is not whole yet
};

// `state` is KEY_EXCH_A_NEW or KEY_EXCH_B_NEW, and the key has 16 bytes.
LAN_KEY_EXCH_SESSION_S lan_key_exch_session_alloc(KEY_EXCH_ST_E state, std::string key);

std::string lan_key_exch_send_randA_msg(LAN_KEY_EXCH_SESSION_S& session);  // the frame to send

// Takes what was read, however it was cut; nothing stands for the peer's orderly
// close. `reply` is to be sent, also after a failure, which ends the session:
// KEY_EXCH_BAD_FRAME, or -1 for a frame out of turn or a wrong proof.
int lan_key_exch_on_data_recv(LAN_KEY_EXCH_SESSION_S& session, std::string_view bytes,
                              std::string& reply);

int lan_key_exch_session_key_get(const LAN_KEY_EXCH_SESSION_S& session, std::string& key);  // -1
