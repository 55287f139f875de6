// What a maker's name and a model id say about a device: the product tables and
// the ability bits. The host and the device layer identify by the same ones. Pure, but
// for the log.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

struct Z3_PRODUCT_S {
    uint32_t uddd;
    std::string_view model;
    std::string_view pid = {};
};

// In these two the order of the rows matters: models and descriptors repeat.
// A row without a model is found by its descriptor only.
std::span<const Z3_PRODUCT_S> rori_z3_rexense_table();

struct Z3_QANDOR_MODEL_S {
    uint32_t uddd;
    std::string_view long_model = {};  // empty: not known, matches nothing
    std::string_view short_model = {};
};
std::span<const Z3_QANDOR_MODEL_S> rori_z3_qandor_table();

// Our own makers' models, without product keys: those stand in the maker's name.
std::span<const Z3_PRODUCT_S> rori_z3_ts_model_table();

bool rori_z3_is_rori_manu_name(std::string_view name);
bool rori_z3_is_rexense_manu_name(std::string_view name);
// The prefix that makes the name one of ours; empty for any other.
std::string_view rori_z3_rori_manu_prefix(std::string_view name);

// A model id of the REXENSE family as its table has it: six characters at most,
// or the short model of a Qandor row.
std::string_view rori_z3_rexense_short_model(std::string_view model);

// Adds what the ability bits of a TYP5 name stand for.
void rori_z3_typ5_abilities_apply(const std::array<uint8_t, 8>& abilities, uint32_t& uddd,
                                  uint32_t& uddd2, bool& is_oem);
// The bits of `uddd` that a "_TYST" name of 7 characters or more stands for: the private
// protocol, its reliable version and whether it is encrypted.
uint32_t rori_z3_tyst_bits(std::string_view name);
