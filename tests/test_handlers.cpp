#include "tests/test_handlers.h"

TEST_HANDLERS_S& test_handlers() {
    static auto* handlers = new TEST_HANDLERS_S;
    return *handlers;
}

int iot_mqc_app_register_cb(uint32_t protocol, MQC_PROTOCOL_CB handler) {
    test_handlers().protocols[protocol] = std::move(handler);
    return 0;
}

int mqc_ng_reg_ext_proto(std::string_view name, MQC_REQUEST_CB handler) {
    test_handlers().cloud_requests[std::string(name)] = std::move(handler);
    return 0;
}

int mqc_app_reg_ext_proto(std::string_view name, MQC_REQUEST_CB handler) {
    return mqc_ng_reg_ext_proto(name, std::move(handler));
}

int lan_pro_cntl_register_cb(uint32_t frame_type, LAN_FRAME_CB handler) {
    test_handlers().lan_frames[frame_type] = std::move(handler);
    return 0;
}

int lan_pro_cntl_ext_pro_register(std::string_view name, LAN_EXT_PRO_CB handler) {
    test_handlers().lan_requests[std::string(name)] = std::move(handler);
    return 0;
}
