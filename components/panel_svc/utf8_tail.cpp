#include "panel_svc/utf8_tail.h"

#include <bit>
#include <cstdint>

#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

// 0 for ASCII, 1 within a character; of its first byte, the number of its bytes.
size_t leading_ones(char byte) {
    return std::countl_one(uint8_t(byte));
}

}  // namespace

int rori_ctrl_utils_fix_utf8_tail(std::string& text) {
    if (text.empty() || leading_ones(text.back()) == 0) return OPRT_OK;
    size_t lead = text.size() - 1;
    while (lead > 0 && leading_ones(text[lead]) == 1) --lead;
    if (leading_ones(text[lead]) < 2) return OPRT_COM_ERROR;

    const size_t count = text.size() - lead;
    if (count == leading_ones(text[lead])) return OPRT_OK;
    text.resize(lead);
    PR_DEBUG("truncates the last %zu characters of the string", count);
    return OPRT_OK;
}

std::string rori_ctrl_utils_cut_utf8(std::string_view text, size_t size_max) {
    std::string cut(text.substr(0, size_max));
    (void)rori_ctrl_utils_fix_utf8_tail(cut);  // what is no UTF-8 stays as it is
    return cut;
}
