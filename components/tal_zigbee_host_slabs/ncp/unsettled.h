// The devices that are in the network but not in the home, or were until a moment ago:
// those whose interview has not ended, those that were removed while out of reach, and those
// that the home has lost.
//
// They are also on disk, for nobody else would know of them after a restart. The list has
// room for 200; the oldest goes first. Host thread only.
#pragma once

#include "platform/zigbee/zigbee_types.h"

void unsettled_load();
void unsettled_clear();  // the network is given up, or the home reset

void unsettled_joins(const EUI64& eui64);  // its interview begins, or will soon
// The device layer will soon have it on disk, unless the network is closed: then only those
// are taken that are in the home already.
void unsettled_announced(const EUI64& eui64);
void unsettled_removed(const EUI64& eui64);  // and has not left yet, as far as we have heard
void unsettled_forget(const EUI64& eui64);   // it is in the home, or out of the network

bool unsettled_is_removed(const EUI64& eui64);

// A restart, or its silence, has ended the interview too soon, or the network was closed by
// then. The device thinks that it is at home, and says nothing: so it is searched for
// whenever the network is opened.
void unsettled_cut_off(const EUI64& eui64);
// The home has lost a device that is still heard.
void unsettled_left_over(const EUI64& eui64);
bool unsettled_is_cut_off(const EUI64& eui64);
void unsettled_search();
