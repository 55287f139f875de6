// INI files: read a value, walk the keys, change a key.
//
// Every call reads the file anew; nothing is kept. Section and key names ignore
// letter case; keys above the first section line have the section "". Values
// may stand in double quotes; ';' and '#' begin comments. A line has at most
// 511 characters, what is longer counts as further lines.
// A missing file, section or key gives the default, "" or false.
// Writers replace the file as a whole, so a reader, or a power cut, finds the
// old file or the new one. Two writers at once are the callers' affair.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

std::string ini_gets(std::string_view section, std::string_view key, std::string_view dft,
                     const std::string& file);
long ini_getl(std::string_view section, std::string_view key, long dft,
              const std::string& file);  // also 0x1F
double ini_getf(std::string_view section, std::string_view key, double dft,
                const std::string& file);
// By the first character: Y, 1, T or N, 0, F.
bool ini_getbool(std::string_view section, std::string_view key, bool dft, const std::string& file);

// Names by index, from 0; "" when there are no more.
std::string ini_getsection(int index, const std::string& file);
std::string ini_getkey(std::string_view section, int index, const std::string& file);

bool ini_hassection(std::string_view section, const std::string& file);  // with a key in it
bool ini_haskey(std::string_view section, std::string_view key, const std::string& file);

// Calls back for every key in file order until the callback returns false.
// Returns whether the file could be read.
using INI_CALLBACK =
    std::function<bool(std::string_view section, std::string_view key, std::string_view value)>;
bool ini_browse(const INI_CALLBACK& callback, const std::string& file);

// Sets or adds a key. Without a value it deletes the key, without a key the whole
// section. False: texts that could not be read back as they are (a line feed, a
// line too long), or a file that can't be written. The file stays as it was.
bool ini_puts(std::string_view section, std::optional<std::string_view> key,
              std::optional<std::string_view> value, const std::string& file);
bool ini_putl(std::string_view section, std::string_view key, long value, const std::string& file);
bool ini_putf(std::string_view section, std::string_view key, double value,
              const std::string& file);
