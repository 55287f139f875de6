// The endpoints of each model, and the data points that they carry. Pure.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

constexpr int Z3_NO_GROUP = -1;

struct Z3_MAPPED_ENDPOINT_S {
    uint8_t endpoint;
    int grp_indx;  // it joins the group with this offset from the base id; or Z3_NO_GROUP
    std::initializer_list<uint8_t> dpids;
};

// By the low 22 bits. Empty: no model that we know.
std::span<const Z3_MAPPED_ENDPOINT_S> rori_z3_endpoint_map(uint32_t uddd);
