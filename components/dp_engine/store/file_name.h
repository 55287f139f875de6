// The names of translation files, and the keys that tie them to devices. Pure.
//
//   name   PRODUCT_SCHEMAID_VERSION.Z       key   PRODUCT_SCHEMAID_3
//          TYPECODE_tyZbTp_VERSION.json           TYPECODE_tyZbTp_2
#pragma once

#include <string>
#include <string_view>

constexpr char DP_ENGINE_VERSION[] = "0.0.13";

// `pro_type`: the kind of a file. Nothing here translates by a bridge file.
constexpr int PRO_TYPE_BRIDGE = 2, PRO_TYPE_ZIGBEE = 3;

std::string trans_file_key(std::string_view element1, std::string_view element2, int pro_type);

struct TRANS_FILE_NAME_S {
    std::string file_key;
    std::string version;
};

// -1, logged: it is none of this kind. A name that passes is safe behind a folder's path.
int _trans_file_name_parse(std::string_view name, int pro_type, TRANS_FILE_NAME_S& out);
bool trans_file_name_is_valid(std::string_view name);  // for either kind
