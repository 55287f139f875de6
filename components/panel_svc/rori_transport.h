// A list of two named transporters, such as a plain and a secure one to one peer.
// It locks nothing.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "svc_rori_cloud/base_resource_ref.h"

constexpr int OPRT_TRANSPORT_LIST_FULL = -22;

struct TRANSPORTER_S {
    std::string name;
    BASE_RESOURCE_REF_S transporter;
};
using RORI_TRANSPORT_LIST = std::vector<TRANSPORTER_S>;

RORI_TRANSPORT_LIST rori_transport_list_create();
int rori_transport_list_add(RORI_TRANSPORT_LIST& list, BASE_RESOURCE_REF_S transporter,
                            std::string_view name);
// The first of that name, or null.
BASE_RESOURCE_REF_S rori_transport_list_find(const RORI_TRANSPORT_LIST& list,
                                             std::string_view name);
int rori_transport_list_free(RORI_TRANSPORT_LIST& list);  // lets go of them all
