/*
 * Runs the INI reader and writer on small files in a temporary folder. Reading is checked by
 * lookup, by index and by walking the pairs. Writing is checked against the whole text of the file
 * afterwards, so a blank or comment changed by mistake would show. A change goes to a sibling file
 * first, which is why a failed write is expected to return false and leave the old content in
 * place.
 */
#include "ravlo_cxx/ini.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <vector>

#include "tests/temp_dir.h"

using testing::ElementsAre;

namespace {

// Outside quotes `;` and `#` end a value: `cut = a#b` reads as `a`. The second [main] is not
// reached by name, since the lookup takes the first section that fits. `[ Net ]x]` closes at its
// last bracket and is trimmed to `Net ]x`.
constexpr char EVERY_KIND[] = R"(top = 1
; comment = no
no key here

[Main]
  Key = value ; comment
# hash = no
colon: x=y
quoted = "a;b"
cut = a#b
slash = "say \"hi\""
double = "say ""hi"""
empty =
[ Net ]x]
hex = 0x1F
ten = 10
half = -0.5
yes = True
no = 0
odd = maybe
[main]
second = hidden
last = end)";

}  // namespace

TEST(Ini, ReadsEveryKindOfLine) {
    const TempDir dir;
    const std::string file = dir / "app.ini";
    put_file(file, EVERY_KIND);
    // "-" is the fallback and marks what must not be found; ini_haskey() has to be false in just
    // these cases, but true for the empty value.
    const struct {
        const char* section;
        const char* key;
        const char* value;
    } cases[] = {
        {"", "top", "1"},        {"", "; comment", "-"},          {"", "Key", "-"},
        {"main", "top", "-"},    {"main", "KEY", "value"},        {"MAIN", "ke", "-"},
        {"Main", "# hash", "-"}, {"Main", "colon: x", "y"},       {"Main", "quoted", "a;b"},
        {"Main", "cut", "a"},    {"Main", "slash", "say \"hi\""}, {"Main", "double", "say \"hi\""},
        {"Main", "empty", ""},   {"Main", "second", "-"},         {"net ]x", "hex", "0x1F"},
        {"Net", "hex", "-"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.key);
        EXPECT_EQ(ini_gets(c.section, c.key, "-", file), c.value);
        EXPECT_EQ(ini_haskey(c.section, c.key, file), std::string(c.value) != "-");
    }
    EXPECT_EQ(ini_gets("Main", "Key", "-", dir / "none"), "-");

    const std::string net = "Net ]x";
    EXPECT_EQ(ini_getl(net, "hex", 5, file), 31);
    EXPECT_EQ(ini_getl(net, "ten", 5, file), 10);
    // An empty value counts as no number and gives the default, as does a word that is neither yes
    // nor no for ini_getbool().
    EXPECT_EQ(ini_getl("Main", "empty", 5, file), 5);
    EXPECT_EQ(ini_getf(net, "half", 5, file), -0.5);
    EXPECT_EQ(ini_getf(net, "none", 5, file), 5);
    EXPECT_TRUE(ini_getbool(net, "yes", false, file));
    EXPECT_FALSE(ini_getbool(net, "no", true, file));
    EXPECT_TRUE(ini_getbool(net, "odd", true, file));
}

TEST(Ini, WalksSectionsAndKeys) {
    const TempDir dir;
    const std::string file = dir / "app.ini";
    put_file(file, "a=1\n;x=1\nb:2\n[One]\nc=\"3;\"\n[none]\n[Two]\nd=4\ne=5\n");
    EXPECT_EQ(ini_getkey("", 1, file), "b");
    EXPECT_EQ(ini_getkey("", 2, file), "");
    EXPECT_EQ(ini_getkey("two", 1, file), "e");
    EXPECT_EQ(ini_getkey("two", -1, file), "");
    // Indexes start at 0 and count [none] too, whereas ini_hassection() wants a section with at
    // least one key.
    EXPECT_EQ(ini_getsection(2, file), "Two");
    EXPECT_EQ(ini_getsection(3, file), "");
    EXPECT_TRUE(ini_hassection("ONE", file));
    EXPECT_FALSE(ini_hassection("none", file));

    std::vector<std::string> got;
    const auto take = [&](std::string_view section, std::string_view key, std::string_view value) {
        got.push_back(std::string(section) + "/" + std::string(key) + "/" + std::string(value));
        // False ends the walk, so `e` is not taken; ini_browse() still returns true because the
        // file could be read.
        return key != "d";
    };
    EXPECT_TRUE(ini_browse(take, file));
    EXPECT_THAT(got, ElementsAre("/a/1", "/b/2", "One/c/3;", "Two/d/4"));
    EXPECT_FALSE(ini_browse(take, dir / "none"));
}

TEST(Ini, ChangesOnlyWhatItIsAskedTo) {
    const TempDir dir;
    const std::string file = dir / "app.ini";
    constexpr auto NONE = std::nullopt;
    using TEXT = std::optional<std::string_view>;
    // No value deletes the key, no key deletes the section. A replaced line loses its blanks and
    // comment, but an equal value leaves the file as it is. A new key goes behind the last line of
    // its section that is not blank, comments included.
    const struct {
        const char* what;
        const char* before;
        const char* section;
        TEXT key, value;
        const char* after;
    } cases[] = {
        {"same length", "[a]\nk=1\nl=2\n", "A", "k", "3", "[a]\nk=3\nl=2\n"},
        {"longer", "[a]\n  K = 1 ;x\nl=2\n", "a", "k", "long", "[a]\nk=long\nl=2\n"},
        {"unchanged value", "[a]\n k = 1 ;x\n", "a", "k", "1", "[a]\n k = 1 ;x\n"},
        {"quotes", "", "a", "note", "a;b \"c\"", "[a]\nnote=\"a;b \\\"c\\\"\"\n"},
        {"blank at the end", "[a]\n", "a", "k", "x ", "[a]\nk=\"x \"\n"},
        {"new key", "[a]\nk=1\n\n;x\n[b]\n", "a", "l", "2", "[a]\nk=1\n\n;x\nl=2\n[b]\n"},
        {"no final line feed", "[a]\nk=1", "a", "l", "2", "[a]\nk=1\nl=2\n"},
        {"new section", "[a]\nk=1", "b", "l", "2", "[a]\nk=1\n[b]\nl=2\n"},
        {"above all sections", "[a]\nk=1\n", "", "l", "2", "l=2\n[a]\nk=1\n"},
        {"delete a key", "[a]\nk=1\nl=2\n", "a", "k", NONE, "[a]\nl=2\n"},
        {"delete no key", "[a]\nk=1\n", "a", "x", NONE, "[a]\nk=1\n"},
        {"delete a section", "x=1\n[a]\nk=1\n\n[b]\nl=2", "a", NONE, NONE, "x=1\n[b]\nl=2"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        put_file(file, c.before);
        EXPECT_TRUE(ini_puts(c.section, c.key, c.value, file));
        EXPECT_EQ(file_text(file), c.after);
        if (c.value) {
            EXPECT_EQ(ini_gets(c.section, *c.key, "-", file), *c.value);
        }
    }
}

TEST(Ini, KeepsTheFileWhenItCannotWrite) {
    const TempDir dir;
    const std::string file = dir / "app.ini";
    EXPECT_TRUE(ini_puts("a", "k", std::nullopt, file));
    EXPECT_FALSE(std::filesystem::exists(file));
    EXPECT_TRUE(ini_putl("a", "k", -5, file));
    EXPECT_TRUE(ini_putf("a", "f", 0.5, file));
    const std::string long_value(600, 'x');
    // The line feed in `1\n[b]` would open a section and `k=l` would be split at its first `=`, so
    // such texts are refused and the file stays as it was.
    const struct {
        const char *section, *key;
        std::string_view value;
    } unreadable[] = {
        {"a", "k", "1\n[b]"}, {"a", "k", long_value}, {"a", "k=l", "1"},
        {"a", "[k", "1"},     {"a", " k", "1"},       {"a\n[b", "k", "1"},
    };
    for (const auto& c : unreadable) {
        EXPECT_FALSE(ini_puts(c.section, c.key, c.value, file)) << c.section << c.key << c.value;
    }
    EXPECT_FALSE(ini_puts("a", "k", "1", ""));
    chmod(file.c_str(), 0600);
    std::filesystem::create_directory(dir / "app.in~");  // in the way of the new file
    EXPECT_FALSE(ini_puts("a", "k", "6", file));
    EXPECT_EQ(file_text(file), "[a]\nk=-5\nf=0.500000\n");
    std::filesystem::remove(dir / "app.in~");
    EXPECT_TRUE(ini_puts("a", "k", "6", file));
    struct stat now {};
    stat(file.c_str(), &now);
    // The file is replaced by a new one, which must take over the mode set above; the mask drops
    // the file type bits.
    EXPECT_EQ(now.st_mode & 0777, 0600u);
    EXPECT_FALSE(ini_puts("a", "k", "6", dir / "none/app.ini"));
}

TEST(Ini, FileThatFailsToReadHasNothing) {
    const TempDir dir;
    std::filesystem::create_directory(dir / "app.ini");  // opens, but gives no bytes
    EXPECT_EQ(ini_gets("a", "k", "-", dir / "app.ini"), "-");
    // A failed read must not pass for an empty file, or the write would replace content that was
    // never seen.
    EXPECT_FALSE(ini_puts("a", "k", "1", dir / "app.ini"));
}
