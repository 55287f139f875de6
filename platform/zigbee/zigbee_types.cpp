#include "platform/zigbee/zigbee_types.h"

std::string zb_eui64_text(const EUI64& eui64) {
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string text;
    for (auto byte = eui64.rbegin(); byte != eui64.rend(); ++byte) {
        text += DIGITS[*byte >> 4];
        text += DIGITS[*byte & 0x0F];
    }
    return text;
}
