// The envelope of data points between tool and gateway: "3.3" under the local key
// (svc_rori_cloud/cloud_envelope.h, which names the results). Call from any thread.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// From then on the gateway's and its radio's firmware comes from the tool.
int com_protocol_engr_init();

int com_protocol_engr_pack(std::string_view json, uint32_t serial, std::string& payload);
int com_protocol_engr_unpack(std::string_view payload, std::string& json);
