#include "infrared/ir_code.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"

namespace {

constexpr std::string_view SYMBOLS = "@#$%^&*()QWRLTXKVNM{}[]JUP<>|=HS~";
constexpr std::string_view RUN_STARTS = "0123456789ABCDEF";
constexpr size_t HEAD_UNUSED = 10;

struct HEAD_S {
    uint8_t mode = 0;
    uint16_t feq_10hz = 0;
    IR_TIMINGS table;
    uint16_t mark = 0;
    uint16_t space[2] = {};  // of a 0 and of a 1

    uint16_t entry(size_t index) const { return index < table.size() ? table[index] : 0; }
};

uint16_t hex(ByteReader& in, size_t digits) {
    uint16_t value = 0;
    for (const char digit : in.text(digits))
        value = uint16_t(value << 4 | uni_hex_char_to_nibble(digit));
    return value;
}

std::optional<HEAD_S> read_head(std::string_view text) {
    ByteReader in(text);
    HEAD_S head;
    head.mode = uint8_t(hex(in, 2));
    head.feq_10hz = hex(in, 4);
    in.skip(HEAD_UNUSED);
    for (uint16_t left = hex(in, 2); left > 0; left--) head.table.push_back(hex(in, 4));
    if (!in.ok()) return {};
    if (head.mode == 1 || head.mode == 2) {
        const uint16_t one = head.entry(head.mode - 1), other = head.entry(head.mode);
        head.mark = head.entry(0);
        head.space[0] = std::min(one, other);
        head.space[1] = std::max(one, other);
    }
    return head;
}

std::string hex_text(uint16_t value, size_t bytes) {
    return uni_hex_to_ascs(ByteWriter().be(value, bytes).view());
}

std::string run_text(const std::vector<bool>& bits) {
    if (bits.empty()) return {};
    std::vector<uint8_t> bytes((bits.size() + 7) / 8);
    for (size_t i = 0; i < bits.size(); i++) bytes[i / 8] |= uint8_t(bits[i] << (7 - i % 8));
    return hex_text(uint16_t(bits.size()), 2) + uni_hex_to_ascs(bytes);
}

struct STATISTIC_S {
    std::mutex mtx;  // guards the counts
    std::map<uint16_t, int> counts;
};

// Never destroyed: threads may still use it while the process exits.
STATISTIC_S& statistic() {
    static auto* st = new STATISTIC_S;
    return *st;
}

}  // namespace

IR_TIMINGS rori_ir_code_decode(std::string_view head_text, std::string_view key_code,
                               uint8_t& send_count, uint16_t& feq_10hz) {
    if (head_text.empty() || key_code.empty()) PR_ERR("decode data is null");
    const std::optional<HEAD_S> head = read_head(head_text);
    if (!head) return {};
    ByteReader in(key_code);
    const uint8_t tens = in.u8() & 0x0F;  // of the character, not of its value
    send_count = uint8_t(tens << 4 | hex(in, 1));
    feq_10hz = head->feq_10hz;

    IR_TIMINGS timings;
    bool is_in_run = false;
    uint16_t bits_left = 0;
    while (in.left() > 0 && timings.size() < IR_TIMINGS_MAX) {
        const char next = key_code[key_code.size() - in.left()];
        if (RUN_STARTS.find(next) == RUN_STARTS.npos) {
            timings.push_back(head->entry(SYMBOLS.find(char(in.u8()))));
            is_in_run = false;
            continue;
        }
        if (!std::exchange(is_in_run, true)) bits_left = hex(in, 4);
        const uint16_t byte = hex(in, 2);
        for (int bit = 7; bit >= 0 && bits_left > 0; bit--, bits_left--) {
            timings.push_back(head->mark);
            timings.push_back(head->space[byte >> bit & 1]);
        }
    }
    return in.ok() && timings.size() < IR_TIMINGS_MAX ? timings : IR_TIMINGS();
}

int rori_ir_lib2timecode(std::string_view head, std::string_view key_code, TY_IR_TIMECODE_S& out) {
    if (head.empty() || key_code.empty()) {
        PR_ERR("rori_ir_lib2timecode invalid parm");
        return OPRT_INVALID_PARM;
    }
    TY_IR_TIMECODE_S code;
    uint16_t feq_10hz = 0;
    code.timings = rori_ir_code_decode(head, key_code, code.send_count, feq_10hz);
    code.feq = uint32_t{feq_10hz} * 10;
    PR_DEBUG("send_count:%d code_len:%d feq:%d", code.send_count, int(code.timings.size()),
             int(code.feq));
    for (uint16_t& timing : code.timings) timing = rori_ir_code_to_us(timing, code.feq);
    out = std::move(code);
    return OPRT_OK;
}

uint16_t rori_ir_code_to_us(uint16_t periods, uint32_t feq_hz) {
    if (feq_hz == 0) return IR_PULSE_MAX_US;
    return uint16_t(std::min<uint64_t>(uint64_t{periods} * 1'000'000 / feq_hz, IR_PULSE_MAX_US));
}

int rori_ir_code_encode(uint8_t send_count, std::span<const uint16_t> timings,
                        std::string_view head_text, std::string& key_code, size_t max_size) {
    const std::optional<HEAD_S> head = read_head(head_text);
    if (!head || timings.empty() || timings.size() > UINT16_MAX) {
        PR_ERR("invalid param");
        return 0;
    }
    PR_DEBUG("ir_head:%s", uni_printable(head_text).c_str());
    PR_DEBUG("encode_mode:%d", head->mode);
    PR_DEBUG("basic:%04d low:%04d high:%04d", head->mark, head->space[0], head->space[1]);

    std::string text = hex_text(send_count, 1);
    std::vector<bool> run;
    for (size_t i = 0; i < timings.size(); i++) {
        if (i + 1 < timings.size() && timings[i] == head->mark &&
            std::ranges::count(head->space, timings[i + 1]) > 0) {
            run.push_back(timings[++i] != head->space[0]);
            continue;
        }
        const auto index = size_t(std::ranges::find(head->table, timings[i]) - head->table.begin());
        if (index >= std::min(head->table.size(), SYMBOLS.size())) return 0;
        text += run_text(std::exchange(run, {})) + SYMBOLS[index];
    }
    text += run_text(run);
    if (text.size() > max_size) return 0;
    PR_DEBUG("key:%s", text.c_str());
    key_code = std::move(text);
    return 1;
}

IR_TIMINGS ir_code_timings_of(std::span<const uint8_t> bytes) {
    IR_TIMINGS timings;
    for (ByteReader in(bytes); in.left() >= 2;) timings.push_back(in.le16());
    return timings;
}

std::vector<uint8_t> ir_code_hex_bytes(std::string_view text) {
    return uni_ascs_to_hex(text.substr(0, text.find_first_not_of("0123456789ABCDEFabcdef")));
}

std::vector<uint8_t> ir_code_learned_bytes(std::string_view text) {
    std::vector<uint8_t> bytes;
    if (uni_base64_decode(text, bytes) != OPRT_OK || bytes.size() > IR_LEARNED_MAX_BYTES) return {};
    return bytes;
}

void rori_ir_code_stat(std::span<const uint16_t> timings) {
    STATISTIC_S& st = statistic();
    std::vector<std::pair<int, uint16_t>> rows;
    std::unique_lock lock(st.mtx);
    for (const uint16_t timing : timings)
        if (st.counts.size() < SYMBOLS.size() || st.counts.contains(timing)) st.counts[timing]++;
    for (const auto& [timing, count] : st.counts) rows.emplace_back(-count, timing);
    lock.unlock();
    std::ranges::sort(rows);
    PR_DEBUG("ir_time: %d", int(rows.size()));
    for (const auto& [rank, timing] : rows) PR_DEBUG("%04d %04d", timing, -rank);
}

void rori_ir_code_stat_reset() {
    const std::lock_guard lock(statistic().mtx);
    statistic().counts.clear();
}
