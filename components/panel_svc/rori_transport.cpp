#include "panel_svc/rori_transport.h"

#include <algorithm>
#include <utility>

#include "runtime/types.h"

RORI_TRANSPORT_LIST rori_transport_list_create() {
    return {};
}

int rori_transport_list_add(RORI_TRANSPORT_LIST& list, BASE_RESOURCE_REF_S transporter,
                            std::string_view name) {
    constexpr size_t ENTRIES_MAX = 2;
    if (list.size() >= ENTRIES_MAX) return OPRT_TRANSPORT_LIST_FULL;
    list.push_back({std::string(name), std::move(transporter)});
    return OPRT_OK;
}

BASE_RESOURCE_REF_S rori_transport_list_find(const RORI_TRANSPORT_LIST& list,
                                             std::string_view name) {
    const auto found = std::ranges::find(list, name, &TRANSPORTER_S::name);
    return found == list.end() ? nullptr : found->transporter;
}

int rori_transport_list_free(RORI_TRANSPORT_LIST& list) {
    list.clear();
    return OPRT_OK;
}
