/*
 * Reads and edits INI files by cutting the whole text into classified lines. A lookup loads the
 * file, parses it, narrows the lines to one section, finds the key there and cleans its raw value.
 * ini_puts goes the same way, but plans one replacement of a range of lines and writes the other
 * lines back unchanged through a temporary file. Lines and names are views into the loaded text,
 * so that string must outlive them. The parser also guards writing: a new key is accepted only if
 * parsing it gives back the same texts.
 */
#include "ravlo_cxx/ini.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <vector>

namespace {

using std::string_view;

constexpr size_t INI_BUFFERSIZE = 512;
constexpr size_t LINE_MAX_LENGTH = INI_BUFFERSIZE - 1;

struct LINE_S {
    enum KIND_E {
        OTHER,  // empty, a comment, or without '=' and ':'
        SECTION,
        BROKEN,  // '[' without ']': ends a section and begins none
        KEY,
    };
    KIND_E kind = OTHER;
    string_view text;  // all of it, with its line feed
    string_view name = {};
    string_view value = {};  // as it stands in the file
};

// A NUL is no space. Bytes above 127 aren't either, whether char is signed or not, so trim()
// leaves UTF-8 text whole.
bool is_space(char c) {
    return c >= 1 && c <= ' ';
}

string_view trim(string_view text) {
    while (!text.empty() && is_space(text.front())) text.remove_prefix(1);
    while (!text.empty() && is_space(text.back())) text.remove_suffix(1);
    return text;
}

bool same(string_view a, string_view b) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c + 'a' - 'A' : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

LINE_S parse_line(string_view text) {
    const string_view line = trim(text);
    if (line.empty() || line[0] == ';' || line[0] == '#') return {LINE_S::OTHER, text};
    if (line[0] == '[') {
        const size_t end = line.rfind(']');
        if (end == line.npos) return {LINE_S::BROKEN, text};
        return {LINE_S::SECTION, text, trim(line.substr(1, end - 1))};
    }
    // The first '=' wins even behind a ':', so "a:b=c" is the key a:b with the value c. Only
    // without any '=' does the first ':' split.
    const size_t equals = line.find('=');
    const size_t split = equals == line.npos ? line.find(':') : equals;
    if (split == line.npos) return {LINE_S::OTHER, text};
    return {LINE_S::KEY, text, trim(line.substr(0, split)), line.substr(split + 1)};
}

using LINES = std::vector<LINE_S>;

// Cuts without loss: the texts joined in order are the file again, which ini_puts relies on. 600
// characters and a line feed become two pieces, of 511 and 90, each parsed on its own.
LINES parse(string_view text) {
    LINES lines;
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size() - 1) + 1;
        const size_t length = std::min(end, LINE_MAX_LENGTH);
        lines.push_back(parse_line(text.substr(0, length)));
        text.remove_prefix(length);
    }
    return lines;
}

// Whether two quotes in a row, or a backslash and a quote, stand for one quote.
bool is_escaped_quote(string_view text, size_t at) {
    return (text[at] == '"' || text[at] == '\\') && at + 1 < text.size() && text[at + 1] == '"';
}

// A ';' or '#' inside quotes belongs to the value. Escaped quotes are stepped over as pairs, so
// they neither open nor close a quoted part.
string_view without_comment(string_view value) {
    bool quoted = false;
    for (size_t i = 0; i < value.size(); i++) {
        if (is_escaped_quote(value, i))
            i++;
        else if (value[i] == '"')
            quoted = !quoted;
        else if (!quoted && (value[i] == ';' || value[i] == '#'))
            return value.substr(0, i);
    }
    return value;
}

// The order matters: the comment must go before the last character can be tested for a quote. From
// "a\"b;c" ; note the comment is cut, then the outer quotes, and the loop turns \" into a quote,
// which leaves a"b;c.
std::string clean(string_view raw) {
    string_view value = trim(without_comment(trim(raw)));
    if (value.size() < 2 || value.front() != '"' || value.back() != '"') return std::string(value);

    value = value.substr(1, value.size() - 2);
    std::string plain;
    for (size_t i = 0; i < value.size(); i++) {
        if (is_escaped_quote(value, i)) i++;
        plain += value[i];
    }
    return plain;
}

// The counterpart of clean(). Quotes are added only where the value would not survive without
// them: for a quote, a comment sign or white space at either end.
std::string key_line(string_view key, string_view value) {
    std::string text = std::string(key) + "=";
    const bool plain = value.find_first_of("\";#") == value.npos && trim(value) == value;
    if (plain) return text + std::string(value) + "\n";
    text += '"';
    for (const char c : value) text += c == '"' ? "\\\"" : std::string(1, c);
    return text + "\"\n";
}

// Whether the readers will find these texts as they are. A line feed, a '=' in
// the key or a value longer than a line would damage the file.
bool is_readable(string_view section, string_view key, string_view value) {
    // Tries the texts on the real parser instead of listing forbidden characters. Key "a=b" with
    // value "c" makes "a=b=c", which reads back as key a, so it is refused; a line feed in the
    // value makes a third line.
    const std::string text = "[" + std::string(section) + "]\n" + key_line(key, value);
    const LINES lines = parse(text);
    return lines.size() == 2 && lines[0].kind == LINE_S::SECTION && lines[0].name == section &&
           lines[1].kind == LINE_S::KEY && lines[1].name == key && clean(lines[1].value) == value;
}

// A section's lines: from `begin` to before `end`, its own line not counted.
struct SECTION_S {
    LINES::const_iterator begin;
    LINES::const_iterator end;
};

std::optional<SECTION_S> find_section(const LINES& lines, string_view section) {
    // Section "" has no line of its own, so it starts at the top and is found even in an empty
    // file. Of several sections with one name, the first counts.
    auto begin = lines.begin();
    if (!section.empty()) {
        begin = std::ranges::find_if(lines, [&](const LINE_S& line) {
            return line.kind == LINE_S::SECTION && same(line.name, section);
        });
        if (begin == lines.end()) return std::nullopt;
        ++begin;
    }
    const auto end = std::find_if(begin, lines.end(), [](const LINE_S& line) {
        return line.kind == LINE_S::SECTION || line.kind == LINE_S::BROKEN;
    });
    return SECTION_S{begin, end};
}

LINES::const_iterator find_key(const SECTION_S& section, string_view key) {
    return std::find_if(section.begin, section.end, [&](const LINE_S& line) {
        return line.kind == LINE_S::KEY && same(line.name, key);
    });
}

// Puts `added` in place of the lines from `from` to before `to`.
struct CHANGE_S {
    LINES::const_iterator from;
    LINES::const_iterator to;
    std::string added;
};

// None: nothing is to be changed.
std::optional<CHANGE_S> plan(const LINES& lines, string_view section,
                             std::optional<string_view> key, std::optional<string_view> value) {
    const auto found = find_section(lines, section);
    if (!found) {
        if (!key || !value) return std::nullopt;
        std::string added = "[";
        added.append(section).append("]\n").append(key_line(*key, *value));
        return CHANGE_S{lines.end(), lines.end(), added};
    }
    if (!key) {
        // begin - 1 is the section's own line, which must go too. Section "" has none, and its
        // begin may be the first line of all.
        const auto from = section.empty() ? found->begin : found->begin - 1;
        if (from == found->end) return std::nullopt;
        return CHANGE_S{from, found->end, ""};
    }
    const auto line = find_key(*found, *key);
    const bool exists = line != found->end;
    if (!exists && !value) return std::nullopt;
    // Here line is the section's end, so the new key lands just before the next section line or at
    // the end of the file.
    if (!exists) return CHANGE_S{line, line, key_line(*key, *value)};
    if (!value) return CHANGE_S{line, line + 1, ""};
    // Compared after clean(), so setting x where the file has "x" in quotes writes nothing. A real
    // change replaces the whole line, with any comment on it.
    if (clean(line->value) == *value) return std::nullopt;
    return CHANGE_S{line, line + 1, key_line(*key, *value)};
}

using FILE_PTR = std::unique_ptr<FILE, decltype(&fclose)>;

std::optional<std::string> read_file(const std::string& file) {
    const FILE_PTR f(fopen(file.c_str(), "re"), fclose);
    if (!f) return std::nullopt;
    std::string text;
    char piece[4096];
    while (const size_t got = fread(piece, 1, sizeof(piece), f.get())) text.append(piece, got);
    // A partial text must not pass for the file: ini_puts would write it back and lose the rest.
    if (ferror(f.get())) return std::nullopt;
    return text;
}

std::optional<std::string> find_value(string_view section, string_view key,
                                      const std::string& file) {
    const std::string text = read_file(file).value_or("");
    const LINES lines = parse(text);
    const auto found = find_section(lines, section);
    if (!found) return std::nullopt;
    const auto line = find_key(*found, key);
    if (line == found->end) return std::nullopt;
    return clean(line->value);
}

// The index-th name of that kind, or "".
std::string name_at(LINES::const_iterator begin, LINES::const_iterator end, LINE_S::KIND_E kind,
                    int index) {
    // The index counts down only on lines of the wanted kind: with 1, the first match makes it 0
    // and the second is returned. A negative index gives "" at once.
    for (auto line = begin; index >= 0 && line != end; ++line)
        if (line->kind == kind && index-- == 0) return std::string(line->name);
    return "";
}

// Each step runs only if the one before succeeded. fflush must come before fsync, which knows
// nothing of stdio's buffer. fsync must come before the caller's rename, else a power cut could
// leave the new name on incomplete data.
bool write_and_sync(const std::string& file, const std::string& text, mode_t mode) {
    const FILE_PTR f(fopen(file.c_str(), "we"), fclose);
    return f && fchmod(fileno(f.get()), mode) == 0 &&
           fwrite(text.data(), 1, text.size(), f.get()) == text.size() && fflush(f.get()) == 0 &&
           fsync(fileno(f.get())) == 0;
}

bool replace_file(const std::string& file, const std::string& text) {
    struct stat old {};
    const bool exists = stat(file.c_str(), &old) == 0;
    std::string temporary = file;
    // "app.ini" is written as "app.in~" in the same directory, because rename can't cross file
    // systems. The name must not be empty here; ini_puts checks that.
    temporary.back() = '~';
    if (write_and_sync(temporary, text, exists ? old.st_mode & 0777 : 0644) &&
        rename(temporary.c_str(), file.c_str()) == 0)
        return true;
    unlink(temporary.c_str());
    return false;
}

}  // namespace

std::string ini_gets(string_view section, string_view key, string_view dft,
                     const std::string& file) {
    return find_value(section, key, file).value_or(std::string(dft));
}

// The default stands in only for a missing or empty value; text without digits gives 0. The base
// is fixed, so "010" is 10 and not octal 8, and "0x1F" is 31.
long ini_getl(string_view section, string_view key, long dft, const std::string& file) {
    const std::string value = ini_gets(section, key, "", file);
    if (value.empty()) return dft;
    const bool hex = value.size() > 1 && (value[1] == 'x' || value[1] == 'X');
    return strtol(value.c_str(), nullptr, hex ? 16 : 10);
}

double ini_getf(string_view section, string_view key, double dft, const std::string& file) {
    const std::string value = ini_gets(section, key, "", file);
    return value.empty() ? dft : strtod(value.c_str(), nullptr);
}

// Any other first character gives the default, so "on" and "off" don't count as answers.
bool ini_getbool(string_view section, string_view key, bool dft, const std::string& file) {
    const std::string value = ini_gets(section, key, "", file);
    if (value.empty()) return dft;
    if (string_view("Yy1Tt").find(value[0]) != string_view::npos) return true;
    if (string_view("Nn0Ff").find(value[0]) != string_view::npos) return false;
    return dft;
}

std::string ini_getsection(int index, const std::string& file) {
    const std::string text = read_file(file).value_or("");
    const LINES lines = parse(text);
    return name_at(lines.begin(), lines.end(), LINE_S::SECTION, index);
}

std::string ini_getkey(string_view section, int index, const std::string& file) {
    const std::string text = read_file(file).value_or("");
    const LINES lines = parse(text);
    const auto found = find_section(lines, section);
    return found ? name_at(found->begin, found->end, LINE_S::KEY, index) : "";
}

bool ini_hassection(string_view section, const std::string& file) {
    return !ini_getkey(section, 0, file).empty();
}

// A key with an empty value exists too, though ini_getl and its like then return their default.
bool ini_haskey(string_view section, string_view key, const std::string& file) {
    return find_value(section, key, file).has_value();
}

bool ini_browse(const INI_CALLBACK& callback, const std::string& file) {
    const auto text = read_file(file);
    if (!callback || !text) return false;
    string_view section;
    const LINES lines = parse(*text);
    for (const LINE_S& line : lines) {
        if (line.kind == LINE_S::SECTION) section = line.name;
        // The views end with this call, the value even with the callback, so a callback must copy
        // what it keeps. A key that occurs twice is reported twice, while lookups see the first.
        if (line.kind == LINE_S::KEY && !callback(section, line.name, clean(line.value))) break;
    }
    return true;
}

bool ini_puts(string_view section, std::optional<string_view> key, std::optional<string_view> value,
              const std::string& file) {
    if (file.empty() || (key && value && !is_readable(section, *key, *value))) return false;
    const auto read = read_file(file);
    // A file that exists but can't be read is an error. Taken as empty, it would be replaced by
    // one holding just the new key.
    if (!read && access(file.c_str(), F_OK) == 0) return false;

    const std::string text = read.value_or("");
    const LINES lines = parse(text);
    const auto change = plan(lines, section, key, value);
    // Deleting what isn't there, or setting the value already held, succeeds without touching the
    // file.
    if (!change) return true;
    std::string changed;
    for (auto line = lines.begin(); line != change->from; ++line) changed += line->text;
    // The last line of a file may lack its line feed: adding b=2 to "a=1" would otherwise give
    // "a=1b=2".
    if (!change->added.empty() && !changed.empty() && changed.back() != '\n') changed += '\n';
    changed += change->added;
    for (auto line = change->to; line != lines.end(); ++line) changed += line->text;
    return replace_file(file, changed);
}

// ini_puts compares texts, not numbers: 31 over a stored 0x1F rewrites the line as 31.
bool ini_putl(string_view section, string_view key, long value, const std::string& file) {
    return ini_puts(section, key, std::to_string(value), file);
}

bool ini_putf(string_view section, string_view key, double value, const std::string& file) {
    return ini_puts(section, key, std::to_string(value), file);
}
