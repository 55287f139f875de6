// Running other programs.
//
// A child gets the three standard streams and no other descriptor. The calls wait
// for its end, so not on a thread that others share. With an `output`, the child's
// standard output is read to its end, and the first `output_max` bytes are kept.
#pragma once

#include <cstdio>
#include <span>
#include <string>
#include <string_view>

constexpr size_t TKL_CMD_OUTPUT_MAX = 1 << 20;

// `words[0]` is the program's path; no shell sees them. 0 when it has ended with
// 0, else -1; -2 without words.
int tkl_cmd_run_words(std::span<const std::string> words, std::string* output = nullptr,
                      size_t output_max = TKL_CMD_OUTPUT_MAX);
// The same for a line that is split at blanks. -2 from 1024 characters on.
int tkl_cmd_run(std::string_view line, std::string* output = nullptr,
                size_t output_max = TKL_CMD_OUTPUT_MAX);

// Through the shell, so never with text from outside. 0 whatever its status;
// without an `output` that is dropped.
int tkl_cmd_run_shell(const std::string& line, std::string* output = nullptr,
                      size_t output_max = TKL_CMD_OUTPUT_MAX);

// As popen and pclose, with the modes "r" and "w".
FILE* __popen(const std::string& line, std::string_view mode);
int __popen_close(FILE* stream);

int __open_max();
int __close_all_fd();  // from 3 on
