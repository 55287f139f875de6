// The report callbacks: what the layer over the radio tells the host becomes a
// message to the device layer, a change of the host's state or a step of the interview.
#pragma once

int host_reports_register();  // host thread only
