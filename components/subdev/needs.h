// What sub-device management calls in higher folders.
#pragma once

// Prepares the gateway's own services; see gw_mgr of the SDK.
int gw_mgr_pre_init();
