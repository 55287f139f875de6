// The clusters Groups and Scenes of a simulated device.
//
// A scene keeps the fields that Add Scene brought, or those that Store Scene
// made of the present state: sets of {cluster, length, values}. For a device
// that speaks DPs they may also be bare DP records.
#pragma once

#include "tools/radio/zcl.h"

std::span<const RADIO_CLUSTER_COMMAND_S> groups_commands();
