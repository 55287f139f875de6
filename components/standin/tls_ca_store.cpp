// Knows no certificate of any other host.
#include "svc_rori_cloud/tls_ca_store.h"

#include "runtime/types.h"

int rori_iot_load_ca_for_url(SSL_CTX*, std::string_view) {
    return OPRT_NOT_FOUND;
}
