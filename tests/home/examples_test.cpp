// Types the examples of README.md and the tour at the prompt, as they are written.
//
// In a block of code, "$ ./run" begins a new home, "home> " is typed, and each
// other line must be found in the answer; "..." stands for any text.
#include <regex>

#include "tests/home/both_programs.h"
#include "tests/home/home_fixture.h"
#include "tools/home/home_start.h"

namespace {

constexpr std::string_view RUN = "$ ./run", PROMPT = "home> ", ANY = "...";

struct EXAMPLE_S {
    const char* name;
    std::string page;
    std::string options;  // of ./run
};

// The options keep their leading blank, as they are the rest of the line after "$ ./run" and serve
// as the key into the sessions of the page.
const EXAMPLE_S EXAMPLES[] = {
    {"FirstMinute", "README.md", ""},
    {"Tour", "docs/tour.md", ""},
    {"SeveralGateways", "docs/tour.md", " --gateways 3"},
    {"Installer", "docs/tour.md", " --installer"},
};

// GoogleTest finds this by its name, and prints the example's name instead of the whole struct.
void PrintTo(const EXAMPLE_S& example, std::ostream* out) {
    *out << example.name;
}

// These change nothing. The test is quicker than any reader, so it looks again.
constexpr std::string_view LOOKS[] = {"devices",     "installer get",  "lamps",     "list",
                                      "panel lists", "panel messages", "phone get", "rules"};

struct STEP_S {
    std::string line;
    WORDS shown;
};

// By the options of their homes.
std::multimap<std::string, std::vector<STEP_S>> sessions_of(const std::string& page) {
    // A multimap, so that two homes with the same options stay two: WorkAsWritten wants exactly
    // one.
    std::multimap<std::string, std::vector<STEP_S>> sessions;
    auto session = sessions.end();
    bool in_answer = false;
    std::istringstream lines(file_text(page));
    for (std::string line; std::getline(lines, line);) {
        // The end of a block ends the answer but not the home: prompts in a later block go on in
        // the same session until the next "$ ./run".
        if (line.starts_with("```")) {
            in_answer = false;
        } else if (line.starts_with(RUN)) {
            session = sessions.insert({line.substr(RUN.size()), {}});
        } else if (line.starts_with(PROMPT)) {
            // A prompt before any "$ ./run" gets a key that no example has, so HaveNoOtherExamples
            // fails on it.
            if (session == sessions.end()) session = sessions.insert({" without ./run", {}});
            session->second.push_back({line.substr(PROMPT.size())});
            in_answer = true;
        } else if (in_answer) {
            session->second.back().shown.push_back(line);
        }
    }
    return sessions;
}

// Without the time of day, and with one blank for each run of them.
std::string plain(const std::string& line) {
    // The blanks added at both ends make indentation and trailing blanks alike: "12:00:01.5  a
    // b" becomes " a b ".
    static const std::regex time(R"(^\d\d:\d\d:\d\d\.\d+)"), blanks(R"(\s+)");
    return std::regex_replace(' ' + std::regex_replace(line, time, "") + ' ', blanks, " ");
}

bool matches(std::string_view shown, std::string_view line) {
    const size_t gap = shown.find(ANY);
    if (gap == shown.npos) return shown == line;
    if (!line.starts_with(shown.substr(0, gap))) return false;
    // Each place is tried for the rest, up to the very end, where "..." stands for nothing or ends
    // the pattern. "a ... c" fits "a b c": after "a " the rest " c" is found past the "b".
    for (size_t rest = gap; rest <= line.size(); rest++)
        if (matches(shown.substr(gap + ANY.size()), line.substr(rest))) return true;
    return false;
}

// Neither the order of the lines nor how often they come is compared, and the answer may have more
// of them.
bool has_all(const std::string& answer, const WORDS& shown) {
    WORDS lines;
    std::istringstream in(answer);
    for (std::string line; std::getline(in, line);) lines.push_back(plain(line));
    return std::ranges::all_of(shown, [&](const std::string& one) {
        return std::ranges::any_of(lines, std::bind_front(matches, plain(one)));
    });
}

class Examples : public HomeTest, public testing::WithParamInterface<EXAMPLE_S> {
protected:
    bool run(const std::string& options) {
        std::istringstream in(options);
        HOME_START_S how;
        if (!home_read_options({std::istream_iterator<std::string>(in), {}}, how)) return false;
        const BOTH_PROGRAMS_S programs = both_programs();
        // Set in the environment for the programs, which inherit it, and in this process too. Both
        // must come before the home starts, or the clocks would differ.
        setenv(CLOCK_RATE_VARIABLE, std::to_string(programs.clock_rate).c_str(), 1);
        clock_set_rate(programs.clock_rate);
        how.master = programs.master;
        how.kembr = programs.kembr;
        return home_start(home_, how, std::cout);
    }

    testing::AssertionResult answers(const STEP_S& step) {
        TYPED_S typed;
        const auto is_as_shown = [&] {
            typed = type(step.line);
            return typed.status == 0 && has_all(typed.text, step.shown);
        };
        // Only a look may be typed again until it fits. Any other line is typed once, since a
        // second time could change the home once more.
        const bool is_look = std::ranges::any_of(
            LOOKS, [&](std::string_view look) { return step.line.starts_with(look); });
        if (is_look ? eventually(is_as_shown) : is_as_shown()) return testing::AssertionSuccess();
        return testing::AssertionFailure() << PROMPT << step.line << '\n' << typed.text;
    }
};

TEST_P(Examples, WorkAsWritten) {
    const auto sessions = sessions_of(GetParam().page);
    ASSERT_EQ(sessions.count(GetParam().options), 1u);
    ASSERT_TRUE(run(GetParam().options));
    // The steps share one home and build on each other, so the first that fails ends the test.
    for (const STEP_S& step : sessions.find(GetParam().options)->second) ASSERT_TRUE(answers(step));
}

INSTANTIATE_TEST_SUITE_P(Docs, Examples, testing::ValuesIn(EXAMPLES));

TEST(Docs, HaveNoOtherExamples) {
    WORDS pages = {"README.md", "CONTRIBUTING.md"}, found, tried;
    for (const auto& entry : std::filesystem::directory_iterator("docs"))
        pages.push_back(entry.path());
    for (const std::string& page : pages)
        for (const auto& [options, steps] : sessions_of(page)) found.push_back(page + options);
    for (const EXAMPLE_S& example : EXAMPLES) tried.push_back(example.page + example.options);
    EXPECT_THAT(found, testing::UnorderedElementsAreArray(tried));
}

}  // namespace
