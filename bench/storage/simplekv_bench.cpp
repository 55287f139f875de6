/*
 * Runs the three record benchmarks from record_bench.h on SimpleKv and SqliteRecords in turn; KV_S
 * gives SimpleKv the constructor, write and read the templates call, and aborts on a nonzero
 * result so that a failure is not timed.
 */
#include "storage/simplekv.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <memory>
#include <string>

#include "record_bench.h"
#include "sqlite_records.h"

namespace {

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

// Real time, because waiting for the disk uses no processor time.
BENCHMARK(write_changed<KV_S>)->UseRealTime();
BENCHMARK(write_changed<SqliteRecords>)->UseRealTime();
BENCHMARK(write_unchanged<KV_S>)->UseRealTime();
BENCHMARK(write_unchanged<SqliteRecords>)->UseRealTime();
BENCHMARK(read<KV_S>)->UseRealTime();
BENCHMARK(read<SqliteRecords>)->UseRealTime();

}  // namespace
