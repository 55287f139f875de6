// The serial line: a pseudo-terminal with a symbolic link as its port.
#pragma once

#include <random>
#include <string>

#include "tools/radio/radio_frame.h"

class RadioLine final {
public:
    RadioLine() = default;
    ~RadioLine() { close(); }
    RadioLine(const RadioLine&) = delete;
    RadioLine& operator=(const RadioLine&) = delete;

    int open(const std::string& port);  // replaces an old link, and nothing else
    void close();

    // Until there are bytes, wake() is called, or the real time is over.
    void wait(int64_t real_ms) const;
    void wake() const;
    RADIO_BYTES read() const;
    // Never blocks: what finds the line full, after some 20 KB, is lost.
    void write(std::span<const uint8_t> bytes) const;

private:
    std::string port_;
    int ours_ = -1;
    // Kept open and raw, or we would read errors and our own echo while the gateway is away.
    int theirs_ = -1;
    int wake_ = -1;
};

// What a bad cable does.
struct RADIO_NOISE_S {
    uint32_t lose = 0;  // one byte in so many; 0: none
    uint32_t spoil = 0;
    std::mt19937 random{};
};
void radio_add_noise(RADIO_NOISE_S& noise, RADIO_BYTES& bytes);
