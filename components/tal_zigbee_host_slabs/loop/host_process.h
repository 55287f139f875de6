// The host's own share of each pass of its loop: the steps that are due, then one
// message of the device layer.
//
// Messages are taken 10 ms apart at the least, and not at all for 1.5 s after the
// radio was congested; meanwhile they wait in the socket. The loop and all state
// in this folder belong to the host's thread and have no lock.
#pragma once

#include <cstdint>

// Gives the host its port, opened by host_channel_open. Whoever does so before
// the host starts loses no early message.
void rori_gw_host_socket_adopt(int fd);

// Registers the report callbacks, empties the interview list, and opens the host's
// port unless it has been given. -1: the port is taken.
int rori_gw_host_process_init();

void rori_gw_host_process_poll();

// While the radio is down, and after it has held up the loop: drops the frames that have
// come. They would switch a lamp, or open a lock, long after somebody asked for it.
void rori_gw_host_process_drop_frames();

// What the loop waits for between passes, beside the radio and the interview.
struct HOST_WAIT_S {
    int fd;            // to poll for reading; -1 while no message would be taken
    int64_t until_ms;  // the next step is due, on the steady clock
};
HOST_WAIT_S rori_gw_host_process_wait();

int rori_gw_host_send_time_req();
