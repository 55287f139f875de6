#include <random>

#include "runtime/bytes.h"
#include "tests/mutator.h"
#include "tools/phone/phone_ez.h"
#include "wifi_provisioning/ez/ez_mc.h"
#include "wifi_provisioning/ez/tlink_bc.h"
#include "wifi_world.h"

namespace {

using testing::ElementsAre;
using VALUES = std::vector<uint16_t>;
using GROUPS = std::vector<uint32_t>;

const WIFI_CREDENTIALS_S SENT = {HOME, TOKEN};
const VALUES BROADCAST = ez_broadcast_round(HOME.ssid, HOME.passwd, TOKEN);
const GROUPS MULTICAST = ez_multicast_round(HOME.ssid, HOME.passwd, TOKEN);
constexpr size_t MAGIC_AT = 16, CRC_AT = 20, GROUPS_AT = 26;

struct Decoders {
    std::vector<WIFI_CREDENTIALS_S> finished;
    std::vector<int> locks;
    const EZ_DECODER_CBS_S cbs = {[this](auto, auto, uint8_t channel) { locks.push_back(channel); },
                                  [this](const auto& found) { finished.push_back(found); }};
    TlinkBc bc{cbs};
    EzMc mc{cbs, "k2v8m4q7w1x5z9r3"};

    void feed(uint16_t value) { bc.tlk_bc_parse({}, value + 74, 6, false); }
    void feed(uint32_t group, uint8_t channel = 6) {
        mc.ez_mc_parse({1, 0, 0x5E, uint8_t(group >> 16), uint8_t(group >> 8), uint8_t(group)}, {},
                       channel);
    }
    template <class T>
    void rounds(const std::vector<T>& round, int count) {
        while (count-- > 0)
            for (const T value : round) feed(value);
    }
};

TEST(EzDecoders, ThePhoneSendsTheAgreedBytes) {
    const auto part = [](const auto& all, size_t at, size_t size) {
        return std::vector(all.begin() + at, all.begin() + at + size);
    };
    EXPECT_THAT(part(BROADCAST, MAGIC_AT, 16),
                ElementsAre(0x11, 0x2b, 0x3b, 0x4d, 0x11, 0x2b, 0x3b, 0x4d, 0x5e, 0x6a, 0xb5, 0x80,
                            0x108, 0x173, 0x165, 0x163));
    EXPECT_THAT(part(BROADCAST, GROUPS_AT + 36, 6),
                ElementsAre(0x86, 0x86, 0x16f, 0x16d, 0x165, 0x100));
    EXPECT_THAT(part(MULTICAST, 3, 16),
                ElementsAre(0x400400, 0x410cd0, 0x4271d6, 0x436f68, 0x44656d, 0x001000, 0x01758c,
                            0x02c28b, 0x03ed2d, 0x041ea0, 0x05765d, 0x06e219, 0x073313, 0x08d239,
                            0x09a4ac, 0x0ac437));
}

template <class T>
void expect_read_through_noise(const std::vector<T>& round, uint32_t foreign_end) {
    std::mt19937 chance(1);
    for (size_t start = 0; start < round.size(); start++) {
        Decoders ez;
        for (size_t i = start; i < 40 * round.size(); i++) {
            const auto fate = chance() % 40;
            if (fate != 0) ez.feed(round[i % round.size()]);
            if (fate == 1) ez.feed(round[i % round.size()]);
            if (fate == 2) ez.feed(T(chance() % foreign_end));
        }
        EXPECT_THAT(ez.finished, ElementsAre(SENT)) << start;
    }
}

TEST(EzDecoders, ReadFromAnyStartWithLostRepeatedAndForeignFrames) {
    expect_read_through_noise(BROADCAST, 1400);
    expect_read_through_noise(MULTICAST, 0x800000);
}

TEST(EzDecoders, ReadTheLongestAndTheShortest) {
    const WIFI_CREDENTIALS_S longest = {{std::string(32, 's'), std::string(48, 'p')},
                                        std::string(16, 't')};
    for (WIFI_CREDENTIALS_S sent : {longest, WIFI_CREDENTIALS_S{{"s", ""}, "t"}}) {
        Decoders ez;
        ez.rounds(ez_multicast_round(sent.network.ssid, sent.network.passwd, sent.token), 2);
        EXPECT_THAT(take(ez.finished), ElementsAre(sent));
        if (!sent.network.passwd.empty()) sent.network.passwd.resize(64, 'q');
        ez.rounds(ez_broadcast_round(sent.network.ssid, sent.network.passwd, sent.token), 2);
        EXPECT_THAT(ez.finished, ElementsAre(sent));
    }
}

void put_group(VALUES& round, uint8_t index, std::array<uint8_t, 4> bytes) {
    const auto at = round.begin() + GROUPS_AT + 6 * index;
    at[0] = 0x80 | rori_crc8(ByteWriter().u8(index).bytes(bytes).view());
    for (size_t i = 0; i < 4; i++) at[2 + i] = 0x100 | bytes[i];
}

void put_total(VALUES& round, uint8_t total) {
    const uint8_t crc = rori_crc8(std::array{total});
    const VALUES field = {uint16_t(0x10 | total >> 4), uint16_t(0x20 | (total & 15)),
                          uint16_t(0x30 | crc >> 4), uint16_t(0x40 | (crc & 15))};
    for (const size_t at : {MAGIC_AT, CRC_AT}) std::ranges::copy(field, round.begin() + at);
}

TEST(EzDecoders, ASpoiltBroadcastNeverFinishesAndTheNextGoodOneDoes) {
    const std::pair<const char*, void (*)(VALUES&)> cases[] = {
        {"wrong group, good CRC",
         [](VALUES& r) {
             put_group(r, 1, {'r', 'e', 't', '9'});
         }},
        {"password of 70",
         [](VALUES& r) {
             put_group(r, 0, {70, 's', 'e', 'c'});
         }},
        {"token beyond the end",
         [](VALUES& r) {
             put_group(r, 0, {26, 's', 'e', 'c'});
         }},
        {"T of 255", [](VALUES& r) { put_total(r, 255); }},
        {"T of 0", [](VALUES& r) { put_total(r, 0); }},
    };
    for (const auto& [what, spoil] : cases) {
        VALUES round = BROADCAST;
        spoil(round);
        Decoders ez;
        ez.rounds(round, 5);
        EXPECT_TRUE(ez.finished.empty()) << what;
        ez.rounds(BROADCAST, 5);
        EXPECT_THAT(ez.finished, ElementsAre(SENT)) << what;
    }
}

TEST(EzDecoders, APreambleIsFoundBetweenTheBroadcastsOfStrangers) {
    Decoders ez;
    uint8_t stranger = 0;
    for (size_t i = 0; i < 4; i++) {
        for (int j = 0; j < 40; j++) ez.bc.tlk_bc_parse({{2, ++stranger}}, 100, 1, false);
        ez.feed(BROADCAST[i]);
    }
    EXPECT_THAT(ez.locks, ElementsAre(6));
}

TEST(EzDecoders, ABroadcastNeedsNoCrcField) {
    VALUES round = BROADCAST;
    round.erase(round.begin() + CRC_AT, round.begin() + GROUPS_AT);
    Decoders ez;
    ez.rounds(round, 1);
    EXPECT_TRUE(ez.finished.empty());
    ez.feed(round[0]);
    EXPECT_THAT(ez.finished, ElementsAre(SENT));
}

TEST(EzDecoders, AnotherMulticastSpoilsOnlyItsRound) {
    // 224.0.0.251, a length of 64, a wrong half of a CRC, a part behind the text.
    for (const uint32_t other : {0x0000FBu, 0x004000u, 0x01FFFFu, 0x1E0101u}) {
        GROUPS round = MULTICAST;
        round.insert(round.begin() + 14, other);
        Decoders ez;
        ez.rounds(round, 1);
        ez.rounds(MULTICAST, 2);
        EXPECT_THAT(ez.finished, ElementsAre(SENT)) << other;
    }
}

TEST(EzDecoders, AMulticastLocksWhereItWasHeardMost) {
    Decoders ez;
    for (int i = 0; i < 4; i++) ez.feed(MULTICAST[0], 11);
    ez.feed(MULTICAST[1], 10);
    EXPECT_THAT(ez.locks, ElementsAre(11));
}

TEST(EzDecoders, SummariesOfTwoSendersAreToldApart) {
    const VALUES other = ez_broadcast_round("next door", "password", "AYzzzzzzzzpro");
    Decoders ez;
    for (size_t i = 0; i < 3 * BROADCAST.size(); i++) {
        const auto theirs = uint16_t(other[i % other.size()] + 60);
        ez.bc.mimo_tlk_bc_parse(
            {int8_t(-40 - i % 9), 1, uint16_t(BROADCAST[i % BROADCAST.size()] + 60), 6});
        if (i < 8) continue;
        ez.bc.mimo_tlk_bc_parse({-40, 2, theirs, 6});
        ez.bc.mimo_tlk_bc_parse({-70, 1, theirs, 6});
        ez.bc.mimo_tlk_bc_parse({-40, 200, theirs, 6});
    }
    EXPECT_THAT(ez.finished, ElementsAre(SENT));
}

TEST(EzDecoders, SurviveSpoiltInput) {
    fuzz([](Mutator& mutate) {
        VALUES values = BROADCAST;
        GROUPS groups = MULTICAST;
        for (size_t changes = mutate.below(4); changes > 0; changes--) {
            const auto byte = [&] { return uint8_t(mutate.below(256)); };
            if (mutate.one_in(4)) put_total(values, byte());
            if (mutate.one_in(2))
                put_group(values, uint8_t(mutate.below(7)), {byte(), byte(), byte(), byte()});
            values[mutate.below(values.size())] = uint16_t(mutate.below(0x200));
            groups[mutate.below(groups.size())] ^= uint32_t(byte() << 8 * mutate.below(3));
        }
        Decoders ez;
        ez.rounds(values, 3);
        ez.rounds(groups, 3);
        return !ez.finished.empty();
    });
}

}  // namespace
