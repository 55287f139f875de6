// Makes of `master` one whose Zigbee device layer never starts, so that a test can
// hold that layer's port.
#include "rori_z3/network/start.h"

int rori_z3_init() {
    return 0;
}
