#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>

#include "record_bench.h"
#include "sqlite_records.h"
#include "storage/rcd_table.h"

namespace {

constexpr uint32_t AREA = 1 << 20;

// Each write is on disk when it returns, as in SQLite. The store itself saves
// a second later, so a burst of writes costs one save.
struct RCD_S {
    RcdTable table;
    explicit RCD_S(const std::string& folder) : table(folder, "t", {}, {}) {
        if (table.open(AREA) != 0) abort();
    }
    void write(const std::string& key, const std::string& value) {
        if (table.write(key, value) != 0 || table.save() != 0) abort();
    }
    std::string read(const std::string& key) {
        std::string value;
        if (table.read(key, value) != 0) abort();
        return value;
    }
};

// Same without the wait for the disk: what the caller of a write waits for.
struct RCD_BURST_S : RCD_S {
    using RCD_S::RCD_S;
    void write(const std::string& key, const std::string& value) {
        if (table.write(key, value) != 0) abort();
    }
};

void open_1000(benchmark::State& state) {
    const Folder folder;
    {
        RCD_S store(folder.path());
        for (int i = 0; i < 1000; ++i)
            if (store.table.write(std::to_string(i), record(i)) != 0) abort();
        if (store.table.save() != 0) abort();
    }
    for (auto _ : state) RCD_S{folder.path()};
}

BENCHMARK(write_changed<RCD_S>)->UseRealTime();
BENCHMARK(write_changed<RCD_BURST_S>)->UseRealTime();
BENCHMARK(write_changed<SqliteRecords>)->UseRealTime();
BENCHMARK(write_unchanged<RCD_S>)->UseRealTime();
BENCHMARK(write_unchanged<SqliteRecords>)->UseRealTime();
BENCHMARK(read<RCD_S>)->UseRealTime();
BENCHMARK(read<SqliteRecords>)->UseRealTime();
BENCHMARK(open_1000)->UseRealTime();

}  // namespace
