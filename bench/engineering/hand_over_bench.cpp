// The copy and the conversion of a site, with few devices and with many.
#include "bench/round_trips.h"
#include "engineering/hand_over.h"
#include "tests/components/engineering/site_world.h"
#include "tests/temp_dir.h"

namespace {

// Rounds for each size; every one builds and converts a site of its own.
constexpr int SITES = 9;

TIMES_S measure_site(const char* what, int devices) {
    const auto round = [&](int) {
        using namespace std::chrono;
        // A new directory and world for each round, since a converted site can't be measured
        // again.
        const TempDir dir;
        const SiteWorld world(dir.path());
        if (world.in_the_mode([&] { return fill_stores("site", devices); }) != 0)
            bench_fail("no site");
        // The clock starts after the stores are filled, so that just the two steps count: the
        // beginning in the mode, then the conversion in normal mode.
        const auto begin = steady_clock::now();
        if (world.in_the_mode(engr_hand_over_begin) != 0 || world.in_normal_mode(convert_site) != 0)
            bench_fail("no hand-over");
        return duration<double, std::milli>(steady_clock::now() - begin).count();
    };
    return measure_ms(what, round, SITES);
}

}  // namespace

int main() {
    const TIMES_S few = measure_site("hand-over of 10 devices", 10);
    const TIMES_S many = measure_site("hand-over of 200 devices", 200);
    compare("200 / 10; linear is at most 20", many, few);
}
