/*
 * Turns light scenes from hex text into compact records and back, and keeps the latest mix light
 * data of each device. A scene of units has a number, a byte of mode bits and up to eight packed
 * units; the zip and unzip functions handle one unit, and the functions for whole records loop
 * over them. Single colour scenes are only changed between text and bytes, while mix light data is
 * packed one way, a white group and then a colour group. Results are handed over only once the
 * whole input has passed. The mix light store is shared and guarded by its mutex.
 */
#include "rori_z3/encoders/light_scenes.h"

#include <map>
#include <mutex>

#include "runtime/hex_text.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_codec.h"

namespace {

constexpr uint16_t HUE_MAX = 360, PER_MILLE_MAX = 1000;

// A unit is 13 bytes as text: two times, the mode, two bytes of hue and four values of two bytes.
constexpr size_t NUMBER_DIGITS = 2, UNIT_DIGITS = 26, UNITS_MAX = 8;
constexpr size_t HEAD_BYTES = 2;  // of each of the three records
constexpr size_t GROUP_BYTES = 5, GROUPS_MAX = 10;
// Bounds set by the group's head byte, which has four bits for the units and three for the values.
constexpr size_t MIX_UNITS_MAX = 15, MIX_VALUES_MAX = 5;

struct UNIT_S {
    uint8_t times[2];  // to switch and to fade, 0 to 100
    uint8_t mode;
    uint16_t hue;
    uint16_t per_mille[4];  // saturation, value, white brightness, colour temperature

    // The caller gives the limits: packing asks only whether the numbers fit their bits, unpacking
    // asks for the real ranges.
    bool is_within(uint8_t time_max, uint16_t hue_max, uint16_t per_mille_max) const {
        return std::ranges::max(times) <= time_max && mode <= 3 && hue <= hue_max &&
               std::ranges::max(per_mille) <= per_mille_max;
    }
};

struct STATE_S {
    std::mutex mtx;
    std::map<std::string, std::vector<uint8_t>, std::less<>> mix_light;  // by device id
};

STATE_S& state() {
    // Never freed, so it can still be used while other static objects are being destroyed.
    static auto* st = new STATE_S;
    return *st;
}

// Whether `size` is a head and `least` to `most` pieces.
bool is_whole(size_t size, size_t head, size_t piece, size_t least, size_t most) {
    // The lower bound is tested first, since size - head would wrap around for a short input. With
    // a head of 2 and pieces of 26, sizes 28, 54 and so on pass.
    return size >= head + least * piece && size <= head + most * piece &&
           (size - head) % piece == 0;
}

int refuse(const char* why) {
    PR_ERR("%s", why);
    return OPRT_COM_ERROR;
}

void pack_mix_unit(ByteReader& in, size_t values, ByteWriter& out) {
    const auto [time, unused_time, mode] = in.array<3>();
    // Two bits of mode above six bits of halved time: mode 1 and time 100 give 0x72. An odd time
    // loses its last unit.
    out.u8(uint8_t((mode & 3) << 6 | (time >> 1 & 0x3F)));
    for (size_t i = 0; i < values; ++i) {
        // With one or two values there is no hue, and the first is scaled like the rest.
        const bool is_hue = i == 0 && values >= 3;
        const uint16_t value = std::min(in.be16(), is_hue ? HUE_MAX : PER_MILLE_MAX);
        // Too large a value has been cut to its maximum above. Hue 180 becomes 127, and 1000 per
        // mille becomes 100.
        out.u8(uint8_t(is_hue ? value * 255 / HUE_MAX : value / 10));
    }
}

void pack_mix_group(ByteReader& in, ByteWriter& out) {
    const auto [flag, units] = in.array<2>();
    // An empty group has no byte for the number of values, so none may be read.
    if (units == 0) {
        out.u8(0);
        return;
    }
    const uint8_t values = in.u8();
    // The failure is left in the reader; the caller must look at in.ok() before it uses `out`.
    if (units > MIX_UNITS_MAX || values < 1 || values > MIX_VALUES_MAX) return in.fail();
    // Three values, two units and flag 1 give 0x65.
    out.u8(uint8_t(values << 5 | units << 1 | (flag & 1)));
    for (size_t i = 0; i < units; ++i) pack_mix_unit(in, values, out);
}

}  // namespace

int rori_z3_light_scene_unit_zip(std::string_view text, LIGHT_SCENE_UNIT& unit, uint8_t& mode) {
    if (text.size() != UNIT_DIGITS || !is_hex_text(text)) return refuse("parm is null.");
    const std::vector<uint8_t> bytes = uni_ascs_to_hex(text);
    ByteReader in(bytes);
    // Braces evaluate their entries from left to right, so the reads follow the order of the
    // bytes. Arguments of an ordinary call would not guarantee that.
    const UNIT_S fields = {
        {in.u8(), in.u8()}, in.u8(), in.be16(), {in.be16(), in.be16(), in.be16(), in.be16()}};
    if (!fields.is_within(0x7F, 0x1FF, 0x3FF)) return refuse("parm is error.");

    // The top bits of the first two bytes hold the low bit of the mode and the ninth bit of the
    // hue: 300 is 0x12C, so its bit is set and 0x2C follows. The cast drops the mode's high bit,
    // which the caller must store from `mode`. Bytes not listed become 0, as the |= below needs.
    unit = {uint8_t(fields.mode << 7 | fields.times[0]),
            uint8_t(fields.hue >> 8 << 7 | fields.times[1]), uint8_t(fields.hue)};
    for (size_t i = 0; i < 4; ++i) {
        // Byte 3 collects the upper two bits of the four values, the first one topmost. 1000 is
        // 0x3E8: 3 goes here and 0xE8 into its own byte.
        unit[3] |= uint8_t(fields.per_mille[i] >> 8 << (6 - 2 * i));
        unit[4 + i] = uint8_t(fields.per_mille[i]);
    }
    mode = fields.mode;
    return 0;
}

int rori_z3_light_scene_unit_unzip(const LIGHT_SCENE_UNIT& unit, bool mode_bit1,
                                   std::string& text) {
    UNIT_S fields = {{uint8_t(unit[0] & 0x7F), uint8_t(unit[1] & 0x7F)},
                     uint8_t(mode_bit1 << 1 | unit[0] >> 7),
                     uint16_t(unit[1] >> 7 << 8 | unit[2])};
    for (size_t i = 0; i < 4; ++i)
        fields.per_mille[i] = uint16_t((unit[3] >> (6 - 2 * i) & 3) << 8 | unit[4 + i]);
    // The bits can hold more than the ranges allow, for example a time of 127 or a hue of 511;
    // such a unit is refused.
    if (!fields.is_within(100, HUE_MAX, PER_MILLE_MAX)) return refuse("parm is error.");

    ByteWriter out;
    out.bytes(fields.times).u8(fields.mode).be16(fields.hue);
    for (const uint16_t value : fields.per_mille) out.be16(value);
    text = lower_hex(out.view());
    return 0;
}

int __zip_DimmableLight_SceneStr(std::string_view text, std::vector<uint8_t>& record) {
    if (!is_whole(text.size(), NUMBER_DIGITS, UNIT_DIGITS, 1, UNITS_MAX) || !is_hex_text(text)) {
        PR_ERR("str lenth[%d] check error!", int(text.size()));
        return OPRT_COM_ERROR;
    }
    ByteReader in(text);
    std::vector<uint8_t> packed = {uni_ascs_to_hex(in.text(NUMBER_DIGITS))[0], 0};
    for (int n = 0; in.left(); ++n) {
        LIGHT_SCENE_UNIT unit;
        uint8_t mode = 0;
        if (rori_z3_light_scene_unit_zip(in.text(UNIT_DIGITS), unit, mode) != 0)
            return refuse("unit encode error!\n");
        // Bit n is the high bit of unit n's mode, so one byte serves at most eight units. Modes 2
        // and 1 give 0x01.
        packed[1] |= uint8_t(mode >> 1 << n);
        packed.insert(packed.end(), unit.begin(), unit.end());
    }
    record = std::move(packed);
    return 0;
}

int rori_z3_light_unit_decode(std::span<const uint8_t> record, std::string& text) {
    constexpr size_t UNIT_BYTES = sizeof(LIGHT_SCENE_UNIT);
    if (!is_whole(record.size(), HEAD_BYTES, UNIT_BYTES, 1, UNITS_MAX))
        return refuse("parm is null.");
    ByteReader in(record);
    std::string whole = lower_hex(in.bytes(1));
    // Shifts once for each unit read, so bit 0 is always that of the current unit.
    for (unsigned mode_bits = in.u8(); in.left(); mode_bits >>= 1) {
        std::string unit;
        if (rori_z3_light_scene_unit_unzip(in.array<UNIT_BYTES>(), mode_bits & 1, unit) != 0)
            return refuse("unit decode error.");
        whole += unit;
    }
    text = std::move(whole);
    return 0;
}

int SingleColorSceneStr(std::string_view text, std::vector<uint8_t>& record) {
    // Counts digits, so sizes are doubled: 4 for a head alone, then 10 more for each group.
    if (!is_whole(text.size(), 2 * HEAD_BYTES, 2 * GROUP_BYTES, 0, GROUPS_MAX) ||
        !is_hex_text(text)) {
        PR_ERR("SingleColorSceneStr: len:%d. ", int(text.size()));
        return OPRT_COM_ERROR;
    }
    record = uni_ascs_to_hex(text);
    PR_DEBUG("SingleColorScene down lenth = %d", int(record.size()));
    return 0;
}

int rori_z3_light_unit_encode(std::span<const uint8_t> record, std::string& text) {
    // Unlike the way down, this needs at least one group after the head.
    if (!is_whole(record.size(), HEAD_BYTES, GROUP_BYTES, 1, GROUPS_MAX))
        return refuse("parm is null.");
    text = lower_hex(record);
    return 0;
}

// Gives the packed size, not 0, on success. Two empty groups take 6 bytes of data and pack into 4.
int zip_MixLight_SceneStr(std::span<const uint8_t> data, std::vector<uint8_t>& packed,
                          size_t capacity) {
    if (data.size() < 4 || capacity < 3) return refuse("zip_MixLight_SceneStr parm is null!");
    ByteReader in(data);
    ByteWriter out;
    out.bytes(in.bytes(HEAD_BYTES));
    pack_mix_group(in, out);  // white
    const size_t white_end = data.size() - in.left();
    // Must be checked before the colour group, which starts where the white one ended.
    if (!in.ok()) {
        PR_ERR("output buffer too short or input data too short,data_len %d,max_buf %d ",
               int(data.size()), int(capacity));
        return OPRT_MIX_LIGHT_BOUNDS;
    }
    pack_mix_group(in, out);  // colour
    if (!in.ok()) {
        PR_ERR("Out of range for output buffer,data_offset %d,data_len %d,output_len %d,max_buf %d",
               int(white_end), int(data.size()), int(out.size()), int(capacity));
        return OPRT_MIX_LIGHT_BOUNDS;
    }
    // The writer isn't bound by `capacity`, so the size is compared afterwards; `packed` is still
    // untouched at this point.
    if (out.size() > capacity) {
        PR_ERR("Buffer Out of range output_len %d ,max_buf %d .data_offset %d, data_len %d",
               int(out.size()), int(capacity), int(data.size() - in.left()), int(data.size()));
        return OPRT_MIX_LIGHT_BOUNDS;
    }
    packed = out.take();
    return int(packed.size());
}

int rori_z3_ceilinglight_save_mixlight(std::string_view dev_id, std::span<const uint8_t> data) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Replaces what was kept for the device. Empty data is stored too, and is then found as an
    // empty entry.
    st.mix_light[std::string(dev_id)].assign(data.begin(), data.end());
    return 0;
}

int ceilinglight_get_mixlight(std::string_view dev_id, std::vector<uint8_t>& data) {
    if (dev_id.empty()) {
        PR_ERR("ceilinglight_get_mixlight INVALID_PARM");
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto kept = st.mix_light.find(dev_id);
    if (kept == st.mix_light.end()) return OPRT_NOT_FOUND;
    // Copied under the lock, so a later save can't change what the caller holds.
    data = kept->second;
    return 0;
}
