#include "infrared/fastlz.h"

#include "runtime/bytes.h"

namespace {

constexpr uint8_t FIRST_MATCH = 32;
constexpr size_t LONG_MATCH = 7;
constexpr uint8_t LEVEL_2 = 1;
constexpr uint8_t GOES_ON = 255;
constexpr size_t FAR = 8191;  // the greatest distance of 13 bits

size_t match_size(ByteReader& in, uint8_t head, bool is_level_2) {
    size_t size = head >> 5;
    if (size < LONG_MATCH) return size + 2;
    uint8_t more = in.u8();
    for (size += more; is_level_2 && more == GOES_ON; size += more) more = in.u8();
    return size + 2;
}

size_t match_distance(ByteReader& in, uint8_t head, bool is_level_2) {
    const size_t distance = size_t{head & 31u} * 256 + in.u8();
    return is_level_2 && distance == FAR ? FAR + in.be16() + 1 : distance + 1;
}

}  // namespace

std::optional<std::vector<uint8_t>> fastlz_decompress(std::span<const uint8_t> block,
                                                      size_t max_bytes) {
    const uint8_t level = block.empty() ? UINT8_MAX : block[0] >> 5;
    if (level > LEVEL_2) return {};
    const bool is_level_2 = level == LEVEL_2;
    ByteReader in(block);
    std::vector<uint8_t> out;
    while (in.left() > 0 && out.size() <= max_bytes) {
        const uint8_t head = in.left() == block.size() ? in.u8() % FIRST_MATCH : in.u8();
        if (head < FIRST_MATCH) {
            for (const uint8_t byte : in.bytes(head + 1)) out.push_back(byte);
            continue;
        }
        const size_t size = match_size(in, head, is_level_2);
        const size_t distance = match_distance(in, head, is_level_2);
        if (distance > out.size() || size > max_bytes) return {};
        // One at a time: a match may run into its own bytes.
        for (size_t i = 0; i < size; i++) out.push_back(uint8_t{out[out.size() - distance]});
    }
    if (!in.ok() || out.size() > max_bytes) return {};
    return out;
}
