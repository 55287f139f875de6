// A record of 200 bytes in a store of 100: changed, written unchanged, read.
// A store for these rows is constructed with its folder and has write and read.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <string>

// In the working directory: /tmp is often no disk.
class Folder final {
public:
    Folder() {
        if (!mkdtemp(path_.data())) abort();
        path_ += '/';
    }
    ~Folder() { std::filesystem::remove_all(path_); }
    const std::string& path() const { return path_; }

private:
    std::string path_ = "bench_XXXXXX";
};

inline std::string record(int n) {
    std::string text = std::to_string(n);
    text.resize(200, 'r');
    return text;
}

template <class Store>
void fill(Store& store) {
    for (int i = 0; i < 100; ++i) store.write(std::to_string(i), record(i));
}

template <class Store>
void write_changed(benchmark::State& state) {
    const Folder folder;
    Store store(folder.path());
    fill(store);
    int n = 1000;
    for (auto _ : state) store.write("50", record(++n));
}

template <class Store>
void write_unchanged(benchmark::State& state) {
    const Folder folder;
    Store store(folder.path());
    fill(store);
    for (auto _ : state) store.write("50", record(50));
}

template <class Store>
void read(benchmark::State& state) {
    const Folder folder;
    Store store(folder.path());
    fill(store);
    for (auto _ : state) benchmark::DoNotOptimize(store.read("50"));
}
