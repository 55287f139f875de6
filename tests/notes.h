// What the fakes of a test have seen, as lines of text in their order. From any thread.
#pragma once

#include <algorithm>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

using TEXTS = std::vector<std::string>;

struct ALL_NOTES_S {
    std::mutex mtx;  // guards the lines
    TEXTS lines;
};

// Never destroyed: threads may still note while the process exits.
inline ALL_NOTES_S& all_notes() {
    static auto* all = new ALL_NOTES_S;
    return *all;
}

inline void note(const std::string& line) {
    const std::lock_guard lock(all_notes().mtx);
    all_notes().lines.push_back(line);
}

// One line of the parts, with blanks between them. Gives 0, for a fake to return.
int noted(const auto&... parts) {
    std::ostringstream line;
    ((line << (line.tellp() > 0 ? " " : "") << parts), ...);
    note(line.str());
    return 0;
}

// Takes out the lines that begin so; the others stay.
inline TEXTS take_notes(const std::string& prefix = "") {
    const std::lock_guard lock(all_notes().mtx);
    TEXTS taken;
    std::erase_if(all_notes().lines, [&](const std::string& line) {
        return line.starts_with(prefix) && (taken.push_back(line), true);
    });
    return taken;
}

// The same, each without the prefix.
inline TEXTS take_after(const std::string& prefix) {
    TEXTS taken = take_notes(prefix);
    for (std::string& line : taken) line.erase(0, prefix.size());
    return taken;
}

inline int count_notes(const std::string& line) {
    const std::lock_guard lock(all_notes().mtx);
    return static_cast<int>(std::ranges::count(all_notes().lines, line));
}
