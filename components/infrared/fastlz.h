// The decompressor of FastLZ, in which learned infrared codes are packed.
//
// The upper three bits of a block's first byte are its level, 0 for 1 and 1 for 2, and count
// as 0 after that. A block is a row of instructions, each beginning with a byte c:
//   c below 32   the next c + 1 bytes are copied
//   else         n = c >> 5, and one more byte is added to it when it is 7; with the next
//                byte b, n + 2 bytes are repeated from (c & 31) * 256 + b + 1 bytes back
// On level 2 more bytes are added to n as long as they are 255. Where all 13 bits of the
// distance are set, two more bytes, the high one first, are added to it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// None for a block that is empty, of another level, cut, reaches before its start, or
// holds more than `max_bytes`.
std::optional<std::vector<uint8_t>> fastlz_decompress(std::span<const uint8_t> block,
                                                      size_t max_bytes);
