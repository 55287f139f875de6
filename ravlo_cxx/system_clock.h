// The system's clock on a board without a battery.
#pragma once

// After a power cut such a board starts in 1970, where no certificate is valid
// yet, and only a connection can tell it the time. So this sets a clock that is
// behind this program's own file to that file's time: good enough to connect.
// The cloud's answers and the system's time service do the rest.
void set_clock_if_lost();
