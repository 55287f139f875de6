// No phone apps on the LAN: nobody asks for what is registered here.
#include "gw_cntl/needs.h"

int lan_pro_cntl_ext_pro_register(std::string_view, LAN_EXT_PRO_CB) {
    return 0;
}
