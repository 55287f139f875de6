// The scenes of lights: hexadecimal text in a data point, packed bytes on the air.
//
//   dimmable scene   number, 1 to 8 units                         2 + 26 N digits, 2 + 8 N bytes
//   single colour    2 bytes, up to 10 groups of 5                4 + 10 N digits, 2 + 5 N bytes
//   mix light        2 bytes, white units, colour units; raw      packed with a loss
//
// Call from any thread. Results: 0, or -1 with the output as it was.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// --- dimmable scenes

int __zip_DimmableLight_SceneStr(std::string_view text, std::vector<uint8_t>& record);
int rori_z3_light_unit_decode(std::span<const uint8_t> record, std::string& text);

// A unit has room for bit 0 of its mode only; bit 1 lies in the record's second
// byte. Packing refuses a field that exceeds its bits, unpacking one out of range.
using LIGHT_SCENE_UNIT = std::array<uint8_t, 8>;
int rori_z3_light_scene_unit_zip(std::string_view text, LIGHT_SCENE_UNIT& unit, uint8_t& mode);
int rori_z3_light_scene_unit_unzip(const LIGHT_SCENE_UNIT& unit, bool mode_bit1, std::string& text);

// --- single-colour scenes

int SingleColorSceneStr(std::string_view text, std::vector<uint8_t>& record);
// Despite its name, the way back. It wants one group at least.
int rori_z3_light_unit_encode(std::span<const uint8_t> record, std::string& text);

// --- mix light

// Gives the packed length. OPRT_MIX_LIGHT_BOUNDS: the data is cut off, has more
// than 15 units in a group or not 1 to 5 values in a unit, or packs to more than
// `capacity`.
constexpr int OPRT_MIX_LIGHT_BOUNDS = -22;
int zip_MixLight_SceneStr(std::span<const uint8_t> data, std::vector<uint8_t>& packed,
                          size_t capacity);

// A lamp reports only the number of its mix-light scene, so the last data that was
// sent to it is kept, until the program ends. -2: no id; -6: none is kept.
int rori_z3_ceilinglight_save_mixlight(std::string_view dev_id, std::span<const uint8_t> data);
int ceilinglight_get_mixlight(std::string_view dev_id, std::vector<uint8_t>& data);
