// The power of the whole home.
#include "tests/home/bad_day/troubles.h"

namespace {

bool fail_power(DAY_S& day) {
    day.journal.add("# the power of the whole home fails");
    Program* const others[] = {&day.second->program, &day.panel->program};
    // Both are dead before anything starts again, so neither runs through the cut.
    for (Program* one : others) one->kill();
    day.second->radio.power_cut();
    bool are_back = day.home.power_cut();
    // With &= the panel is started even if the second gateway didn't come back; && would skip it.
    for (Program* one : others) are_back &= one->restart();
    return are_back;
}

constexpr TROUBLE_S TROUBLES[] = {
    {"the power fails, just as the cloud returns",
     [](DAY_S& day, MEANWHILE meanwhile) {
         return while_cloud_is_off(day, meanwhile) && fail_power(day);
     }},
    {"the power fails while the cloud is away",
     [](DAY_S& day, MEANWHILE meanwhile) {
         bool are_back = true;
         // This stands in for meanwhile, which returns nothing, so the outcome of the cut leaves
         // through are_back. The cloud is off before, during and after the cut.
         const auto cut = [&] {
             meanwhile();
             are_back = fail_power(day);
             meanwhile();
         };
         return while_cloud_is_off(day, cut) && are_back;
     }},
    {"the power fails, and then the cloud goes away",
     [](DAY_S& day, MEANWHILE meanwhile) {
         meanwhile();
         return fail_power(day) && while_cloud_is_off(day, meanwhile);
     }},
    {"the power fails again and again",
     [](DAY_S& day, MEANWHILE meanwhile) {
         constexpr int CUTS = 3;
         bool are_back = true;
         for (int i = 0; i < CUTS; i++) {
             // It runs before each cut and not after the last one, so the trouble ends just as the
             // power is back.
             meanwhile();
             are_back &= fail_power(day);
         }
         return are_back;
     }},
};

}  // namespace

std::span<const TROUBLE_S> power_troubles() {
    return TROUBLES;
}
