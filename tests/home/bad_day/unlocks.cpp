#include "tests/home/bad_day/unlocks.h"

#include <gtest/gtest.h>

#include <utility>

#include "runtime/plat_clock.h"

namespace {

constexpr int OPEN_DP = 21;

// The gateway tries for two of these; the rest is for a sleeping lock and a busy machine.
int64_t command_life_ms() {
    constexpr int64_t REPEAT_MS = 8000;
    return 4 * plat_peer_ms(REPEAT_MS);
}

}  // namespace

std::vector<std::string> Unlocks::free_locks() {
    std::vector<std::string> ids;
    for (const std::string& id : day_.large.locks)
        if (is_free(id)) ids.push_back(id);
    return ids;
}

bool Unlocks::is_free(const std::string& lock) {
    return !look_at(lock).awaits;
}

bool Unlocks::has_opened(const std::string& lock) {
    return look_at(lock).has_opened;
}

void Unlocks::unlock(const std::string& id) {
    LOCK_S& lock = look_at(id);
    lock.awaits = true;
    lock.has_opened = false;
    lock.lost_at_ms.reset();
    lock.resets_at_command = day_.home.radio.state().resets;
    commands_++;

    StandInPhone& phone = day_.phones[0];
    if (day_.below(2) && phone_is_connected(day_, phone))
        phone.set(id, OPEN_DP, "true");
    else
        (void)day_.home.cloud.set(id, OPEN_DP, "true");
}

void Unlocks::roads_are_clear() {
    for (const std::string& id : day_.large.locks)
        if (LOCK_S& lock = look_at(id); !lock.lost_at_ms)
            lock.lost_at_ms = plat_now_ms() + command_life_ms();
}

std::string Unlocks::summary() const {
    return (testing::Message() << commands_ << " unlocks: " << opened_ << " have opened, " << lost_
                               << " were lost, " << repeats_
                               << " were repeated after a reset of the radio")
        .GetString();
}

Unlocks::LOCK_S& Unlocks::look_at(const std::string& id) {
    LOCK_S& lock = locks_[id];
    const bool is_overdue = lock.lost_at_ms && plat_now_ms() > *lock.lost_at_ms;
    const std::vector<uint16_t> numbers = day_.home.radio.state(id)->lock.opened_by;
    for (size_t& i = lock.seen; i < numbers.size(); i++)
        count_opening(id, lock, i > 0 && numbers[i] == numbers[i - 1]);
    if (is_overdue && std::exchange(lock.awaits, false)) lost_++;
    return lock;
}

void Unlocks::count_opening(const std::string& id, LOCK_S& lock, bool is_repeat) {
    if (is_repeat) {
        const std::optional<int> resets = std::exchange(lock.resets_before_answer, std::nullopt);
        EXPECT_TRUE(resets && *resets != day_.home.radio.state().resets)
            << id << " has opened twice for one frame";
        repeats_++;
        return;
    }
    EXPECT_TRUE(lock.awaits) << id
                             << (lock.has_opened ? " has opened twice for one command"
                                                 : " has opened long after its command");
    lock.awaits = false;
    lock.has_opened = true;
    lock.resets_before_answer = lock.resets_at_command;
    opened_++;
}
