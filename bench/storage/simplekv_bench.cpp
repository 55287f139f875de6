// A record of 200 bytes in a store of 100: changed, written unchanged, read.
#include "storage/simplekv.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <memory>
#include <string>

#include "sqlite_records.h"

namespace {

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

struct KV_S {
    std::shared_ptr<SimpleKv> kv;
    explicit KV_S(const std::string& folder) {
        if (SimpleKv::open(folder, {}, kv) != 0) abort();
    }
    void write(const std::string& key, const std::string& value) {
        if (kv->write(key, value) != 0) abort();
    }
    std::string read(const std::string& key) {
        std::string value;
        if (kv->read(key, value) != 0) abort();
        return value;
    }
};

std::string record(int n) {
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

BENCHMARK(write_changed<KV_S>)->UseRealTime();
BENCHMARK(write_changed<SqliteRecords>)->UseRealTime();
BENCHMARK(write_unchanged<KV_S>)->UseRealTime();
BENCHMARK(write_unchanged<SqliteRecords>)->UseRealTime();
BENCHMARK(read<KV_S>)->UseRealTime();
BENCHMARK(read<SqliteRecords>)->UseRealTime();

}  // namespace
