// Self-signed key pairs for the servers of the stand-in cloud. The certificate
// is its own authority, so it is also what a gateway must trust.
#pragma once

#include <string>

#include "tools/cloud/stand_in_cloud.h"

// Writes "NAME-key.pem" and "NAME-cert.pem" to `dir`. 0, or -1.
int cloud_make_certificate(const std::string& dir, const std::string& name,
                           const CLOUD_CERT_S& cert);

// The certificate of a PEM file as base64 of its DER bytes; empty: unreadable.
std::string cloud_certificate_der(const std::string& path);
