// The panel has no infrared codes.
#include "runtime/types.h"
#include "svc_ctrl_center/needs.h"

int rori_ctrl_ir_init(std::string_view) {
    return OPRT_OK;
}

int rori_ir_center_lib_exist(std::string_view) {
    return 0;
}

int rori_ir_center_lib_download(std::string_view) {
    return OPRT_OK;
}

int rori_ir_center_del_code_lib(std::string_view) {
    return OPRT_NOT_FOUND;
}

std::optional<TY_CTRL_CENTER_DEV_S> rori_ctrl_ir_get_dev(std::string_view, const TY_CTRL_IR_S&) {
    return {};
}

int rori_ctrl_ir_get_dp_name_list(std::string_view, std::vector<RORI_DP_NAME_S>&) {
    return OPRT_NOT_FOUND;
}

int rori_ctrl_get_ir_shurtcut_std_data(std::string_view, bool, TY_CTRL_STD_DP_S&) {
    return OPRT_NOT_FOUND;
}

int rori_ctrl_ir_dp_composition(std::string_view, std::string_view, std::string_view,
                                std::span<const TY_CTRL_STD_DP_S>, std::string&,
                                std::vector<std::string>&) {
    return OPRT_NOT_FOUND;
}

int rori_ctrl_ir_is_air_dev(std::string_view, std::string_view) {
    return 0;
}

bool rori_ctrl_ir_air_get_power(const RORI_DEV_DATA_S&) {
    return false;
}

int rori_ctrl_post_ir_com_air_custom_dp(std::string_view, std::string_view, const TY_CTRL_STD_DP_S&,
                                        std::span<const std::string>) {
    return OPRT_NOT_FOUND;
}

int rori_ctrl_get_std_dps_form_custom(std::span<const TY_CTRL_CUSTOM_DP_S>,
                                      std::vector<TY_CTRL_STD_DP_S>&) {
    return OPRT_NOT_FOUND;
}
