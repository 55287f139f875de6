// Texts for a signal handler, which may neither allocate, lock nor call printf.
//
//   CrashText().text("signal ").decimal(11).text("\n").write_to(STDOUT_FILENO);
//
// All share one static buffer, so one exists at a time, and only in the thread
// that the crash handler has admitted. What doesn't fit is cut.
#pragma once

#include <cstdint>
#include <string_view>

class CrashText final {
public:
    CrashText& text(std::string_view more);
    CrashText& decimal(uint64_t number) { return digits(number, 10, 1); }
    CrashText& word(uint32_t number) { return digits(number, 16, 8); }
    CrashText& address(uintptr_t number) { return text("0x").digits(number, 16, 1); }

    std::string_view view() const;  // until the next one is begun
    void write_to(int fd) const;

private:
    CrashText& digits(uint64_t number, int base, size_t least);

    size_t size_ = 0;
};
