#include "infrared/fastlz.h"

#include "runtime/bytes.h"

namespace {

constexpr uint8_t FIRST_MATCH = 32;
constexpr size_t LONG_MATCH = 7;

}  // namespace

std::optional<std::vector<uint8_t>> fastlz_decompress(std::span<const uint8_t> block,
                                                      size_t max_bytes) {
    // The upper bits of the first byte name the level.
    if (block.empty() || block[0] >= FIRST_MATCH) return {};
    ByteReader in(block);
    std::vector<uint8_t> out;
    while (in.left() > 0 && out.size() <= max_bytes) {
        const uint8_t head = in.u8();
        if (head < FIRST_MATCH) {
            for (const uint8_t byte : in.bytes(head + 1)) out.push_back(byte);
            continue;
        }
        size_t size = head >> 5;
        if (size == LONG_MATCH) size += in.u8();
        const size_t distance = size_t{head & 31u} * 256 + in.u8() + 1;
        if (distance > out.size()) return {};
        // One at a time: a match may run into its own bytes.
        for (size_t i = 0; i < size + 2; i++) out.push_back(uint8_t{out[out.size() - distance]});
    }
    if (!in.ok() || out.size() > max_bytes) return {};
    return out;
}
