#include "dp_engine/store/file_name.h"

#include <algorithm>
#include <cstdint>

#include "dp_engine/failure.h"
#include "runtime/uni_text.h"

namespace {

constexpr size_t NAME_BYTES_MAX = 63;  // what a record holds
constexpr std::string_view ZIGBEE_ENDING = ".Z", BRIDGE_ENDING = ".json";

bool is_harmless(char c) {
    return c != '/' && uint8_t(c) >= ' ' && c != 0x7F;
}

// Several '_' count as one.
std::string_view next_element(std::string_view& rest) {
    rest.remove_prefix(std::min(rest.find_first_not_of('_'), rest.size()));
    const std::string_view element = rest.substr(0, rest.find('_'));
    rest.remove_prefix(element.size());
    return element;
}

}  // namespace

std::string trans_file_key(std::string_view element1, std::string_view element2, int pro_type) {
    return std::string(element1).append("_").append(element2) + '_' + std::to_string(pro_type);
}

int _trans_file_name_parse(std::string_view name, int pro_type, TRANS_FILE_NAME_S& out) {
    const std::string shown = uni_printable(name);
    if (pro_type != PRO_TYPE_ZIGBEE && pro_type != PRO_TYPE_BRIDGE)
        return DP_ENG_FAIL("dp_engine dp_trans_file pro_type error,%d.", pro_type);
    const std::string_view ending = pro_type == PRO_TYPE_ZIGBEE ? ZIGBEE_ENDING : BRIDGE_ENDING;
    if (!name.ends_with(ending))
        return DP_ENG_FAIL("dp_engine dp_trans_file format error,%s.", shown.c_str());

    std::string_view rest = name.substr(0, name.size() - ending.size());
    const std::string_view elements[] = {next_element(rest), next_element(rest),
                                         next_element(rest)};
    if (elements[2].empty() || name.size() > NAME_BYTES_MAX ||
        !std::ranges::all_of(name, is_harmless))
        return DP_ENG_FAIL("Matter_dp_trans_file format error,%s.", shown.c_str());
    out = {trans_file_key(elements[0], elements[1], pro_type), std::string(elements[2])};
    PR_TRACE("dp_engine file_name check version[%s] file_key_tmp[%s] pro_type[%d]",
             out.version.c_str(), out.file_key.c_str(), pro_type);
    return 0;
}

bool trans_file_name_is_valid(std::string_view name) {
    TRANS_FILE_NAME_S parts;
    const int pro_type = name.ends_with(BRIDGE_ENDING) ? PRO_TYPE_BRIDGE : PRO_TYPE_ZIGBEE;
    return _trans_file_name_parse(name, pro_type, parts) == 0;
}
