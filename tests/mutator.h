// Sound inputs, spoilt at random: for the parsers of what comes from outside.
//
//     fuzz([](Mutator& mutate) { return chime_parse(mutate.json(SOUND), chime) == 0; });
//
// The sanitizers do most of the judging. A test spoils the plain text and then seals it,
// or no input would get past a checksum.
//
// It is the same few hundred inputs in each run. With RORI_FUZZ_SECONDS in the environment
// it is new ones for so long, and RORI_FUZZ_SEED repeats such a run.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "runtime/bytes.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"

class Mutator final {
public:
    explicit Mutator(uint32_t seed) : random_(seed) {}

    size_t below(size_t end) { return random_() % end; }
    bool one_in(size_t count) { return below(count) == 0; }
    const auto& pick(const auto& list) { return std::data(list)[below(std::size(list))]; }

    std::string text(std::string sound) {
        do spoil(sound);
        while (one_in(2));
        return last_ = sound;
    }

    // With no room behind them, so that the sanitizer sees a read past the end.
    std::vector<uint8_t> bytes(std::span<const uint8_t> sound) {
        const std::string spoilt = text(std::string(text_of(sound)));
        return {spoilt.begin(), spoilt.end()};
    }

    // Mostly still JSON. Also gets into JSON that stands in a text.
    std::string json(const std::string& sound) {
        const JSON_PTR root(cJSON_Parse(sound.c_str()));
        if (!root || !root->child || one_in(16)) return text(sound);
        do spoil(root.get());
        while (root->child && one_in(2));
        return last_ = json_text(root);
    }

    const std::string& last() const { return last_; }

private:
    static constexpr const char* NUMBERS[] = {
        "0",          "-1",          "1",          "2",          "7",
        "127",        "128",         "255",        "256",        "65535",
        "65536",      "0.5",         "2147483647", "2147483648", "-2147483648",
        "4294967295", "-2147483649", "4294967296", "1e300",      "9223372036854775807",
        "-1e300",     "1e999",       "-32768",     "1000",       "-9223372036854775808"};
    static constexpr const char* KINDS[] = {
        "null", "true", "false",  "\"\"", "\"%s%n\"", "\"../\"", "\"1\"",   "\"-1\"",
        "[]",   "{}",   "[null]", "[[]]", "[{}]",     "[\"\"]",  "[1e300]", "[-1]"};
    static constexpr uint8_t EDGES[] = {0x00, 0x01, 0x7F, 0x80, 0xFE, 0xFF};
    static constexpr size_t LENGTHS[] = {2, 17, 33, 65, 129, 256, 1025, 4097};

    void spoil(std::string& text) {
        const size_t at = below(text.size() + 1);
        const size_t run = 1 + below(4);
        const std::string piece = text.substr(below(text.size() + 1), 4 * run);
        switch (below(10)) {
            case 0:
                text.resize(at);
                break;
            case 1:
                text.erase(at, run);
                break;
            case 2:
                text.insert(at, piece);
                break;
            case 3:
                text.insert(at, repeated(piece));
                break;
            case 4:
                text.replace(at, run, run, char(pick(EDGES)));
                break;
            case 5:
                text.replace(at, 1, 1, char(random_()));
                break;
            case 6:
                text.replace(at, 1, piece, 0, 1);
                break;
            case 7:
                replace_number(text, at);
                break;
            default:
                text.replace(at, 1, 1, char(text[at] + below(9) - 4));
        }
    }

    void replace_number(std::string& text, size_t from) {
        constexpr char DIGITS[] = "0123456789";
        const size_t at = text.find_first_of(DIGITS, from);
        if (at != text.npos)
            text.replace(at, text.find_first_not_of(DIGITS, at) - at, pick(NUMBERS));
    }

    std::string repeated(const std::string& piece) {
        std::string all;
        for (const size_t size = pick(LENGTHS); !piece.empty() && all.size() < size;) all += piece;
        return all;
    }

    struct PLACE_S {
        cJSON *parent, *item;
    };
    static void collect(cJSON* parent, std::vector<PLACE_S>& places) {
        for (cJSON* item = parent->child; item; item = item->next) {
            places.push_back({parent, item});
            collect(item, places);
        }
    }

    void spoil(cJSON* root) {
        std::vector<PLACE_S> places;
        collect(root, places);
        const auto [parent, item] = pick(places);
        if (one_in(8)) return cJSON_Delete(cJSON_DetachItemViaPointer(parent, item));
        if (one_in(12) && places.size() < 1000) {
            for (size_t copies = one_in(4) ? 260 : 1; copies > 0; copies--)
                cJSON_AddItemToArray(parent, cJSON_Duplicate(item, true));
            return;
        }
        const std::string value = one_in(8) ? json_text(pick(places).item) : other_value(item);
        cJSON* other = cJSON_CreateRaw(value.c_str());
        std::swap(other->string, item->string);
        cJSON_ReplaceItemViaPointer(parent, item, other);
    }

    std::string other_value(const cJSON* item) {
        if (one_in(4)) return pick(KINDS);
        if (cJSON_IsString(item) && !one_in(8))
            return json_quoted(one_in(8) ? repeated(item->valuestring) : json(item->valuestring));
        return one_in(3) ? std::to_string(below(24)) : pick(NUMBERS);
    }

    std::mt19937 random_;
    std::string last_;
};

// `feed` gives a parser one input, and says whether that was taken. Some must be: else they
// all end at the door. From here on each line of the log is made, and none is shown.
inline void fuzz(const std::function<bool(Mutator&)>& feed, size_t usual_count = 300) {
    using CLOCK = std::chrono::steady_clock;
    const char* seconds = std::getenv("RORI_FUZZ_SECONDS");
    const char* given_seed = std::getenv("RORI_FUZZ_SEED");
    const auto until = CLOCK::now() + std::chrono::seconds(seconds ? std::stoi(seconds) : 0);
    const uint32_t seed = given_seed ? uint32_t(std::stoul(given_seed))
                          : seconds  ? std::random_device()()
                                     : 1;
    std::cout << "RORI_FUZZ_SEED=" << seed << std::endl;
    const auto drop = [](std::string_view) {};
    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024, drop);
    tal_log_add_output_term("def_output", drop);  // also when there was a log already

    Mutator mutate(seed);
    size_t count = 0, taken = 0;
    for (; count < usual_count || CLOCK::now() < until; count++) {
        taken += feed(mutate);
        ASSERT_FALSE(testing::Test::HasFailure())
            << "input " << count << ": " << testing::PrintToString(mutate.last().substr(0, 2000));
    }
    std::cout << count << " inputs, " << taken << " taken" << std::endl;
    EXPECT_GT(taken, 0U);
}
