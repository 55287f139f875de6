// Struct and array DPs: in JSON an object or an array, towards the devices a
// flat binary value.
//
// Every type has a fixed size. Integers take 4 bytes, little-endian; an enum is
// the index of its name; a text fills its longest length, the rest being 0; an
// array member takes room for all its elements; the members of a struct follow
// each other in the order of their ids. Only the value of an array DP itself is
// as long as it has elements. Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "runtime/types.h"

struct DP_MEMBER_S;

// A type as the schema gives it, read once.
struct DP_SPEC_S {
    DP_PROP_TP_E type = PROP_BOOL;
    uint32_t size = 0;       // bytes, at most 1 MiB
    bool has_range = false;  // PROP_VALUE: without limits no value is accepted
    int32_t min = 0;
    int32_t max = 0;
    uint32_t max_size = 0;             // PROP_ARRAY: elements
    std::vector<std::string> names;    // PROP_ENUM
    std::vector<DP_MEMBER_S> members;  // PROP_STRUCT: in binary order; PROP_ARRAY: the element
};

struct DP_MEMBER_S {
    std::string name;  // empty for the element of an array
    DP_SPEC_S spec;
};

// Until this call schemas with structs or arrays are refused with -4.
int rori_dp_codec_init();

// Read the "property" object of a schema entry. -2: not a usable type.
int rori_dp_struct_prop_parse(const cJSON* property, DP_SPEC_S& spec);
int rori_dp_array_prop_parse(const cJSON* property, DP_SPEC_S& spec);

// A command's JSON to the binary value. It must name every member of a struct.
int rori_dp_struct_serialize(const DP_SPEC_S& spec, const cJSON* json, std::string& data);
int rori_dp_array_serialize(const DP_SPEC_S& spec, const cJSON* json, std::string& data);

// A reported binary value to JSON text, which is appended. Bools come out as 0
// and 1.
int rori_dp_struct_deserialize(const DP_SPEC_S& spec, std::string_view data, std::string& json);
int rori_dp_array_deserialize(const DP_SPEC_S& spec, std::string_view data, std::string& json);

// Questions about a schema's JSON. Sizes are 0 for a type that gives none.
bool rori_dp_is_basic_type(std::string_view type);
uint32_t rori_dp_basic_size(const cJSON* type_spec);
int rori_dp_struct_size(const cJSON* properties, uint32_t& size);
int rori_dp_array_elem_size(const cJSON* array_schema, uint32_t& size);
