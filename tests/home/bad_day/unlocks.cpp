/*
 * Sends commands to open locks by cloud, phone or panel, and checks each opening that the
 * simulated radio has noted against the commands given before. Each command leaves a wish in its
 * lock's queue, and each opening that isn't a repeat uses up the oldest wish still in time.
 * Nothing is judged in the background: the notes are read only when a method looks at a lock, so
 * look_at_all has to be called now and then, and before the summary. A wish has no end until
 * roads_are_clear gives it one.
 */
#include "tests/home/bad_day/unlocks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "runtime/plat_clock.h"
#include "tests/home/bad_day/habits.h"

namespace {

// The journal's lines and the phone's write the same number out as text, so they change together.
constexpr int OPEN_DP = 21;

// The gateway tries for two of these; the rest is for a busy machine.
int64_t command_life_ms() {
    constexpr int64_t REPEAT_MS = 8000;
    // Where plat_peer_ms leaves the 8000 as they are, this makes 24 s, of which the gateway uses
    // 16.
    return 3 * plat_peer_ms(REPEAT_MS);
}

void by_cloud(DAY_S& day, const std::string& lock) {
    day.journal.add("set " + lock + " 21 true");
    (void)day.home.cloud.set(lock, OPEN_DP, "true");
}

// Only those of the first gateway, to which the phones are connected.
void by_phone(DAY_S& day, const std::string& lock) {
    StandInPhone& phone = day.phones[0];
    // by_cloud writes its own journal line, so the journal names the road that was really taken.
    if (lock == day.far.lock || !phone_is_connected(day, phone)) return by_cloud(day, lock);
    day.journal.add("phone set " + lock + " 21 true");
    phone.set(lock, OPEN_DP, "true");
}

// It goes over the LAN, and through the cloud too unless the lock answers at once.
void by_panel(DAY_S& day, const std::string& lock) {
    day.journal.add("# " + lock + " is opened at the kitchen's panel");
    (void)day.kitchen->machine.program.type("x mirror send " + day.home.cloud.screen_id(lock) +
                                            " open true");
}

constexpr void (*ROADS[])(DAY_S& day, const std::string& lock) = {by_cloud, by_phone, by_panel};

}  // namespace

std::vector<std::string> Unlocks::locks() const {
    std::vector<std::string> ids = day_.large.locks;
    ids.push_back(day_.far.lock);
    return ids;
}

std::vector<std::string> Unlocks::quick_locks() const {
    std::vector<std::string> ids = locks();
    // While no lock is lost, lost_ is empty and equals no id, so only the long sleepers go.
    std::erase_if(ids,
                  [this](const std::string& id) { return id == lost_ || sleeps_long(day_, id); });
    return ids;
}

bool Unlocks::has_opened(const std::string& lock) {
    return look_at(lock).has_opened;
}

bool Unlocks::awaits(const std::string& lock) {
    return !look_at(lock).wishes.empty();
}

void Unlocks::unlock(const std::string& id) {
    // Looking first settles the openings so far against the earlier wishes; otherwise one of them
    // could use up the new wish or set has_opened for it.
    LOCK_S& lock = look_at(id);
    lock.has_opened = false;
    // The wish is queued before the command leaves, so even an immediate opening finds it.
    lock.wishes.push_back({radio_of(day_, id).state().resets});
    commands_++;
    day_.one_of(ROADS)(day_, id);
}

void Unlocks::roads_are_clear() {
    const int64_t until_ms = plat_now_ms() + command_life_ms();
    // A wish that already has its end keeps it, so calling this often doesn't prolong anything.
    for (const std::string& id : locks())
        for (WISH_S& wish : look_at(id).wishes)
            if (!wish.until_ms) wish.until_ms = until_ms;
}

void Unlocks::lose_one() {
    if (!lost_.empty()) return;
    const std::string lock = day_.one_of(locks());
    // With an earlier wish still open, an opening could be for either command, and a double one
    // would go unnoticed.
    if (awaits(lock)) return;
    day_.journal.add("unplug " + lock);
    (void)radio_of(day_, lock).power(lock, false);
    lost_ = lock;
    // The lock returns before a command given now would be too old: with a life of 24000 ms, after
    // 0 to 23999.
    back_ms_ = plat_now_ms() + int64_t(day_.below(size_t(command_life_ms())));
    unlock(lock);
}

void Unlocks::look_at_all() {
    if (!lost_.empty() && plat_now_ms() >= back_ms_) {
        // The object of the call is evaluated before its argument, so radio_of still gets the id
        // that exchange then clears.
        day_.journal.add("replug " + lost_);
        (void)radio_of(day_, lost_).power(std::exchange(lost_, ""), true);
    }
    for (const std::string& id : locks()) look_at(id);
}

std::string Unlocks::summary() const {
    return (testing::Message() << commands_ << " unlocks: " << opened_ << " have opened, "
                               << repeats_ << " were repeated after a reset of the radio")
        .GetString();
}

Unlocks::LOCK_S& Unlocks::look_at(const std::string& id) {
    LOCK_S& lock = locks_[id];
    const RADIO_LOCK_S state = radio_of(day_, id).state(id)->lock;
    // i refers to lock.seen itself, so each opening is judged once: with 2 seen and 3 noted, only
    // the third is. It is a repeat if it has the same opened_by as the one before.
    for (size_t& i = lock.seen; i < state.opened_by.size(); i++)
        count_opening(id, lock, state.opened_ms[i],
                      i > 0 && state.opened_by[i] == state.opened_by[i - 1]);
    return lock;
}

void Unlocks::count_opening(const std::string& id, LOCK_S& lock, int64_t at_ms, bool is_repeat) {
    if (is_repeat) {
        // The exchange uses up the excuse, so a second repeat of the same frame fails, and so does
        // one without a reset since the command.
        const std::optional<int> resets = std::exchange(lock.resets_before_answer, std::nullopt);
        EXPECT_TRUE(resets && *resets != radio_of(day_, id).state().resets)
            << id << " has opened twice for one frame";
        repeats_++;
        return;
    }
    const auto is_over = [&](const WISH_S& wish) {
        return wish.until_ms && at_ms > *wish.until_ms;
    };
    // Wishes that ended before this opening go first, so it can't use them; one that ends at that
    // very millisecond still counts.
    const auto late = std::erase_if(lock.wishes, is_over);
    opened_++;
    lock.has_opened = true;
    if (lock.wishes.empty()) {
        ADD_FAILURE() << id << " has opened "
                      << (late ? "long after its command" : "more often than it was told to");
        return;
    }
    // The radio's count from the time of the command is kept, so that a repeat that follows can be
    // compared with it.
    lock.resets_before_answer = lock.wishes.front().resets;
    lock.wishes.pop_front();
}
