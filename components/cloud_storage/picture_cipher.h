// Pictures and maps as they lie in the cloud's storage: 64 bytes of header with the IV, then
// AES-128-CBC. That hides them, but doesn't show whether they were changed.
//
// Keys are texts of 1 to 16 characters. Call from any thread; the first use of a key of the
// cloud waits for the network.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

constexpr size_t PICTURE_KEY_LEN = 16;
constexpr size_t PICTURE_SIZE_MAX = 307119;

// The key that the cloud has issued for a sub-device, or without a node id for the panel.
// -9 for an answer without a usable one.
int picture_key_fetch(std::string_view node_id, std::string& key);
int picture_key_get(std::string_view node_id, std::string& key);  // -1 unless it was fetched

// Without a key: the panel's. -2 for no picture or one that is too large.
int picture_encrypt(std::string_view picture, std::string_view key, std::string& out);
// -2 for what is cut, or was not encrypted with this key.
int picture_decrypt(std::string_view data, std::string_view key, std::string& picture);

// Of any size, and the header has the length of the ciphertext.
int map_encrypt(std::string_view map, std::string_view key, std::string& out);

size_t encrypted_size(size_t plain_size);  // of both
