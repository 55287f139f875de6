// A publication from one member through the master to another: beside a command and
// its report through the cloud, and while a further member is dead. In real time,
// so the cluster takes some two minutes to form.

#include "bench/round_trips.h"
#include "tests/home/test_home.h"

namespace {

constexpr int FORMING_MS = 300'000;
constexpr int QUEUE_FILLING = 256;

// As the receiver has measured it.
double publish_ms(Program& from, Program& to) {
    static int count = 0;
    const std::string word = "w" + std::to_string(++count);
    const std::string heard = "heard " + word + " after ";
    if (!from.type(word) || !to.wait_log(heard)) bench_fail("not heard");
    const std::string log = to.log();
    return std::stod(log.substr(log.rfind(heard) + heard.size())) / 1000;
}

}  // namespace

int main(int argc, char** argv) {
    enter_private_root({argv, argv + argc});
    Home home;
    if (!open_new_home(home, {}, HOME_CLUSTER)) bench_fail("no home");
    const auto gateways = start_gateways(home, 4, program("one_topic"), R"({"log_level":2})");
    if (gateways.empty()) bench_fail("no gateways");
    for (size_t i = 1; i < gateways.size(); i++)
        if (!gateways[0]->program.wait_log("sync " + home.device_id(*gateways[i]) + ". OK", 1,
                                           FORMING_MS))
            bench_fail("no cluster");

    const std::string sender = home.device_id(*gateways[1]);
    const TIMES_S cloud = measure("through the cloud", [&](const std::string& value) {
        return home.cloud.set(sender, 2, value) == 0 && home.cloud.wait_report(sender, 2);
    });
    const auto publish = [&](int) {
        return publish_ms(gateways[1]->program, gateways[2]->program);
    };
    const TIMES_S alive = measure_ms("from member to member", publish);

    gateways[3]->program.kill();
    for (int i = 0; i < QUEUE_FILLING; i++) publish(i);
    const TIMES_S dead = measure_ms("with a dead member", publish);
    compare("members / cloud", alive, cloud);
    compare("with a dead one / without", dead, alive);
}
