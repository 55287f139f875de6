// rori-wifi-device: the stand-in lamp as a program, in the network that it is started
// in. It prints a line for each event, and a line "DP VALUE" on its input presses it.
//
//   rori-wifi-device ADDRESS ID VERSION [DPS]
//
// Its local key comes from the environment, where other users can't read it.
#include <unistd.h>

#include <cstdlib>
#include <iostream>
#include <sstream>

#include "tools/wifi_device/stand_in_wifi_device.h"

int main(int argc, char** argv) {
    const char* key = std::getenv("RORI_LOCAL_KEY");
    int ret = -2;
    StandInWifiDevice lamp;
    if (key && (argc == 4 || argc == 5)) {
        WIFI_DEVICE_S device = {.ip = argv[1], .id = argv[2], .key = key, .version = argv[3]};
        if (argc == 5) device.dps = argv[4];
        device.tell = [](std::string_view line) { std::cout << line << std::endl; };
        ret = lamp.start(device);
    }
    if (ret == -1) {
        std::cerr << "it can't listen at " << argv[1] << '\n';
        return 1;
    }
    if (ret != 0) {
        std::cerr << "usage: RORI_LOCAL_KEY=<16 characters> rori-wifi-device ADDRESS ID "
                     "3.3|3.4|3.5 ['{\"1\":false}']\n";
        return 2;
    }

    std::cin.tie(nullptr);  // the lamp's thread writes the output
    for (std::string line; std::getline(std::cin, line);) {
        std::istringstream words(line);
        int dp = 0;
        std::string value;
        if (!std::getline(words >> dp >> std::ws, value) || lamp.press(dp, value) != 0)
            std::cerr << "try: 1 true\n";
    }
    for (;;) pause();
}
