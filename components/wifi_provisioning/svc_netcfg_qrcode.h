// Binding by QR code, for a gateway that has a network but no home yet.
//
// It opens the direct connection with the cloud and hands the application a short
// URL to show. When a phone has scanned that, the cloud sends the token over the
// connection, and the activation begins.
//
//   waits for a link -> connects -> shows the code -> stopped by any activation
//          ^------------------- which has failed ----------------'
//
// Its work asks the cloud, and so runs on "wq_system"; the application's
// `short_url_cb` too. Call from any thread.
#pragma once

#include <string_view>

// Once, when the device OS waits for its activation. Does nothing while no cloud
// is configured.
int svc_netcfg_qrcode_start();

int svc_netcfg_qrcode_set_app_id(std::string_view app_id);  // the app that the code leads to
