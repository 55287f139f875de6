/*
 * Opens a DataSync store on a schema and an SQLite file in a temporary folder and checks what it
 * reads, keeps on disk and exchanges with peers. The fixture passes callbacks that log their calls
 * in `told_` and that a test steers through `change_`, `send_` and `ready_`. A test then drives
 * the store by write(), message_cb() or sync_in() and compares the log, the value in memory and
 * the value in the database. Opening a second store on the same file plays a restart. The last
 * test uses the process-wide stores of DataSyncCreator instead.
 */
#include "ravlo_cxx/dataSync.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <thread>

#include "ravlo_cxx/sqlite3_cli.h"
#include "runtime/json_ptr.h"
#include "tests/temp_dir.h"

using ravlo::DataSync;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr auto GENERAL = DataSyncInterface::SYNC_GENERAL;
constexpr auto OTA = DataSyncInterface::SYNC_OTA;

JSON_PTR json(const std::string& text) {
    return JSON_PTR(cJSON_Parse(text.c_str()));
}

// The arguments are pasted in as raw JSON: a text needs its own quotes, and `more` must not be
// empty because a comma precedes it. entry("a", "5") gives
// {"tran_name":"a","value_dft":5,"type":7,"dctype":0,"db":true}.
std::string entry(const std::string& name, const std::string& value_dft,
                  const std::string& more = "\"db\":true", int dctype = 0) {
    return "{\"tran_name\":\"" + name + "\",\"value_dft\":" + value_dft +
           ",\"type\":7,\"dctype\":" + std::to_string(dctype) + "," + more + "}";
}

// A store in a folder of its own, with what its callbacks were told.
class DataSyncTest : public testing::Test {
protected:
    using STORE_PTR = std::unique_ptr<DataSync>;

    // Writes the schema anew but leaves the database as it is, so a later open() in the same test
    // meets what an earlier store has kept.
    STORE_PTR open(const std::vector<std::string>& entries, DataSync::syncType kind = GENERAL,
                   const std::string& must_key = "") {
        std::string list;
        for (const auto& e : entries) list += (list.empty() ? "" : ",") + e;
        put_file(schema_, "{\"list\":[" + list + "]}");
        return std::make_unique<DataSync>(
            schema_,
            [this](const std::string& name, const cJSON* old_value, const cJSON* new_value, int) {
                told_.push_back("change " + name + " " + json_text(old_value) + ">" +
                                json_text(new_value));
                return change_ ? change_() : true;
            },
            [this](const std::string& name, int) {
                told_.push_back("read " + name);
                return true;
            },
            [this](int) { return ready_; },
            [this](MessageSrc_E destination, const std::string& message, int driver) {
                told_.push_back("send " + std::to_string(destination) + "/" +
                                std::to_string(driver) + " " + message);
                if (send_) send_();
                return true;
            },
            must_key, database_, kind);
    }

    // The final false lets the change callback decide. With no drivers nothing is sent.
    bool write(DataSync& store, const std::string& name, const std::string& value,
               const std::vector<int>& drivers = {}) {
        return store.write(name, json(value).get(), drivers, MESSAGE_QZO2UI, 0, false);
    }

    std::vector<std::string> take_told() { return std::exchange(told_, {}); }

    // Comes first because the paths below are built from it.
    TempDir dir_;
    const std::string schema_ = dir_ / "schema.json";
    std::string database_ = dir_ / "data.db";
    std::vector<std::string> told_;
    std::function<bool()> change_;
    std::function<void()> send_;
    bool ready_ = true;
};

}  // namespace

TEST_F(DataSyncTest, StartsFromWhateverIsOnDisk) {
    const std::string TABLE =
        "CREATE TABLE \"sys\" (\"uuid\" TEXT NOT NULL PRIMARY KEY, \"a\" TEXT DEFAULT '1');";
    // The OTA kind keeps its values here. With a boolean default a stored 1 reads as true and 0 or
    // 5 as false, while the same 1 in `sys` counts as a wrong type and gives way to the default.
    const std::string CFG =
        "CREATE TABLE \"cfg\" (\"uuid\" TEXT NOT NULL PRIMARY KEY, \"a\" TEXT DEFAULT '1');";
    // Names no value for `a`, so the column default '1' becomes the stored value and wins over the
    // schema's 5.
    const std::string ROW = "INSERT INTO \"sys\"(\"uuid\") VALUES('1');";
    const std::string CFG_ROW = "INSERT INTO \"cfg\"(\"uuid\") VALUES('1');";
    // The column exists but holds an empty text, which is no JSON value, so the schema default
    // takes its place.
    const std::string ADD = "ALTER TABLE \"sys\" ADD COLUMN \"b\" TEXT DEFAULT '';";
    const struct {
        const char* what;
        std::optional<std::vector<std::string>> on_disk;  // none: no file
        DataSync::syncType kind;
        const char* name;
        const char* value_dft;
        const char* value;
    } cases[] = {
        {"no file", std::nullopt, GENERAL, "a", "\"it's\"", "\"it's\""},
        {"empty file", {{}}, GENERAL, "a", "5", "5"},
        {"another table", {{TABLE, ROW}}, OTA, "a", "5", "5"},
        {"stored", {{TABLE, ROW}}, GENERAL, "a", "5", "1"},
        {"table without row", {{TABLE}}, GENERAL, "a", "5", "5"},
        {"new column", {{TABLE, ROW}}, GENERAL, "b", "[1]", "[1]"},
        {"empty column", {{TABLE, ROW, ADD}}, GENERAL, "b", "[1]", "[1]"},
        {"other letter case", {{TABLE, ROW}}, GENERAL, "A", "5", "1"},
        {"other type", {{TABLE, ROW}}, GENERAL, "a", "\"x\"", "\"x\""},
        {"number for a boolean", {{TABLE, ROW}}, GENERAL, "a", "false", "false"},
        {"cfg: 1", {{CFG, CFG_ROW}}, OTA, "a", "false", "true"},
        {"cfg: 0", {{CFG, CFG_ROW, "UPDATE cfg SET a = '0'"}}, OTA, "a", "true", "false"},
        {"cfg: 5", {{CFG, CFG_ROW, "UPDATE cfg SET a = '5'"}}, OTA, "a", "true", "false"},
        {"cfg: a text", {{CFG, CFG_ROW}}, OTA, "a", "\"x\"", "\"x\""},
        {"like a JSON word", {{TABLE, ROW}}, GENERAL, "true_alarm", "false", "false"},
        {"like a number", {{TABLE, ROW}}, GENERAL, "2nd_floor", "7", "7"},
        {"an SQL word", {{TABLE, ROW}}, GENERAL, "group", "7", "7"},
        {"quotes", {{TABLE, ROW}}, GENERAL, "it's `x`", "7", "7"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::filesystem::remove(database_);
        if (c.on_disk) {
            put_file(database_, "");
            const auto cli = sqlite3_cli_init(database_);
            for (const auto& statement : *c.on_disk)
                ASSERT_TRUE(sqlite3_cli_execute(*cli, statement));
        }
        // The second start must find the same value in memory and on disk, which shows that the
        // first one settled the file and did not just fall back to the default in memory.
        for (int start = 0; start < 2; start++) {
            const auto store = open({entry(c.name, c.value_dft, "\"db\":true", c.kind)}, c.kind);
            EXPECT_EQ(json_text(store->read(c.name).get()), c.value);
            EXPECT_EQ(json_text(store->read_db(c.name).get()), c.value);
        }
    }
}

TEST_F(DataSyncTest, MakesTheTableAndKeepsOtherColumns) {
    // The store is a temporary and is gone at the end of this statement, before the checks open
    // the file. `volatile` has the number 1 for `db`, which is not true, so it gets no column.
    open({entry("home_name", "\"it's home\""), entry("is_binded", "false"),
          entry("volatile", "1", "\"db\":1")});
    {
        const auto cli = sqlite3_cli_init(database_);
        const JSON_PTR text = sqlite3_cli_read(*cli, "sys", "is_binded");
        EXPECT_TRUE(cJSON_IsFalse(text.get()));
        EXPECT_FALSE(sqlite3_cli_has_column(*cli, "sys", "volatile"));
    }
    // SQLite keeps the text of CREATE TABLE as it was given, so the raw file shows it. The quote
    // in the default is doubled, as SQL asks.
    EXPECT_THAT(file_text(database_),
                HasSubstr("CREATE TABLE \"sys\" (\"uuid\" TEXT NOT NULL PRIMARY KEY, \"home_name\" "
                          "TEXT DEFAULT '\"it''s home\"', \"is_binded\" TEXT DEFAULT 'false')"));
    {
        // This schema leaves out `is_binded`. Its column must stay, because the next open()
        // expects the stored false and not the new default true.
        const auto store = open({entry("home_name", "\"\""), entry("list", "[]")});
        EXPECT_EQ(store->read_string("home_name"), "it's home");
        EXPECT_TRUE(write(*store, "list", R"([{"id":"a'b","on":true}])"));
    }
    const auto store = open({entry("list", "[]"), entry("is_binded", "true")});
    EXPECT_EQ(json_text(store->read("list").get()), R"([{"id":"a'b","on":true}])");
    EXPECT_FALSE(store->read_bool("is_binded"));
}

TEST_F(DataSyncTest, StoresAnyTextAsAValue) {
    // Pasted into a statement as it is, the quote would end the SQL text and the rest would run as
    // SQL.
    const std::string attack = "\"x'; DELETE FROM sys; --\"";
    const std::string large = "\"" + std::string(100'000, 'y') + "\"";
    const auto store = open({entry("a", "\"\""), entry("b", "\"\"")});
    EXPECT_TRUE(write(*store, "a", attack));
    EXPECT_TRUE(write(*store, "b", large));
    EXPECT_EQ(json_text(store->read_db("a").get()), attack);
    EXPECT_EQ(json_text(store->read_db("b").get()), large);
}

TEST_F(DataSyncTest, SelectsEntriesOfItsKindAndKey) {
    database_.clear();
    // With the key "m" two general entries count: `both` and `known`, as the key must be there but
    // may be false. Without a key `keyless` joins them, which makes three. `ota` is of the other
    // kind, and the last two lack a type or have a name that is no text.
    const std::vector<std::string> entries = {
        entry("both", "1", "\"m\":true"),
        entry("known", "1", "\"m\":false"),
        entry("keyless", "1"),
        entry("ota", "1", "\"m\":true", 1),
        R"({"tran_name":"typeless","value_dft":1,"dctype":0,"m":true})",
        R"({"tran_name":5,"value_dft":1,"type":1,"dctype":0,"m":true})",
    };
    const auto store = open(entries, GENERAL, "m");
    EXPECT_THAT(store->dump(), HasSubstr("\n元素个数: 2\n"));
    EXPECT_FALSE(store->sync_in_check("both"));
    EXPECT_TRUE(store->sync_in_check("known"));
    EXPECT_THAT(open(entries)->dump(), HasSubstr("\n元素个数: 3\n"));
    EXPECT_TRUE(open(entries, OTA)->read("ota"));
}

TEST_F(DataSyncTest, ReadsByType) {
    const auto store = open({entry("n", "3"), entry("s", "\"x\""), entry("t", "true")});
    EXPECT_EQ(store->read_int("n"), 3);
    EXPECT_EQ(store->read_string("s"), "x");
    EXPECT_TRUE(store->read_bool("t"));
    EXPECT_FALSE(store->read_bool("n"));
    EXPECT_FALSE(store->read_bool("none"));
    EXPECT_FALSE(store->read("none"));
    EXPECT_EQ(store->read_ref("none"), nullptr);
    EXPECT_THROW(store->read_int("s"), DataSync::ERROR_INVALID_VAL);
    EXPECT_THROW(store->read_int("none"), DataSync::ERROR_INVALID_VAL);
    EXPECT_THROW(store->read_string("n"), DataSync::ERROR_INVALID_VAL);
}

TEST_F(DataSyncTest, DumpsInColumns) {
    const auto store = open({entry("a", "1", "\"db\":true,\"m\":true")}, GENERAL, "m");
    // The name is padded to 20 characters and the next two fields to 10 each: 1 + 19, 4 + 6 and 2
    // + 8.
    EXPECT_EQ(store->dump(), "\n元素个数: 1\na" + std::string(19, ' ') + "must" +
                                 std::string(6, ' ') + "db" + std::string(8, ' ') +
                                 "waitting: 1    1\n");
}

TEST_F(DataSyncTest, WriteAsksStoresAndSends) {
    const auto store = open({entry("a", "1")});
    std::string stored;
    send_ = [&] { stored = json_text(store->read_db("a").get()); };
    EXPECT_TRUE(write(*store, "a", "2", {0, 3}));
    EXPECT_EQ(stored, "2") << "stored before any peer knows";
    EXPECT_THAT(
        take_told(),
        ElementsAre("change a 1>2",
                    R"(send 4/0 {"name":"wr","seq":1,"appid":"XXX","items_dat":[{"a":2}]})",
                    R"(send 4/3 {"name":"wr","seq":2,"appid":"XXX","items_dat":[{"a":2}]})"));

    change_ = [] { return false; };
    EXPECT_FALSE(write(*store, "a", "3", {0}));
    EXPECT_THAT(take_told(), ElementsAre("change a 2>3"));
    // The callback still refuses, but the final true passes it by: the value is taken and the log
    // stays empty.
    EXPECT_TRUE(store->write("a", json("4").get(), {}, MESSAGE_QZO2UI, 0, true));
    EXPECT_FALSE(write(*store, "none", "3", {0}));
    EXPECT_THAT(take_told(), ElementsAre());
    EXPECT_EQ(store->read_int("a"), 4);
    EXPECT_EQ(json_text(store->read_db("a").get()), "4");
}

TEST_F(DataSyncTest, KeepsAndSendsAValueThatCannotBeStored) {
    const auto store = open({entry("a", "1")});
    const auto other = sqlite3_cli_init(database_);
    // Takes SQLite's write lock on a second connection, so the store can still read but its own
    // write fails.
    ASSERT_TRUE(sqlite3_cli_execute(*other, "BEGIN IMMEDIATE"));  // nobody else may write
    // True tells that the value was taken, not that it was stored: memory has 2, the file still 1.
    EXPECT_TRUE(write(*store, "a", "2", {0}));
    EXPECT_EQ(take_told().size(), 2u);
    EXPECT_EQ(store->read_int("a"), 2);
    EXPECT_EQ(json_text(store->read_db("a").get()), "1");
    ASSERT_TRUE(sqlite3_cli_execute(*other, "ROLLBACK"));
    EXPECT_TRUE(write(*store, "a", "3"));
    EXPECT_EQ(json_text(store->read_db("a").get()), "3");
}

TEST_F(DataSyncTest, ChangeCallbackMaySetTheSameObject) {
    const auto store = open({entry("a", "1")});
    for (const bool accept : {false, true}) {
        // The nested write() gets through while the outer one waits for the answer, so a lock held
        // around the callback must not shut out its own thread. The nested value 10 stays even if
        // 99 is accepted.
        change_ = [&] {
            store->write("a", json("10").get(), {}, MESSAGE_QZO2UI, 0, true);  // the limit
            return accept;
        };
        EXPECT_EQ(write(*store, "a", "99"), accept);
        EXPECT_EQ(store->read_int("a"), 10);
        EXPECT_EQ(json_text(store->read_db("a").get()), "10");
    }
}

TEST_F(DataSyncTest, AnswersMessages) {
    const std::string ACK_9 = R"({"name":"wr.ack","seq":9,"appid":"XXX"})";
    // A write is acknowledged once one item names a known object with a value of the right type,
    // even if the callback then refuses it; `none` and the text "2" for a number do not count. A
    // read skips repeats and what is no text, but still asks the callback about `none`.
    const struct {
        const char* message;
        // The sequence number is echoed without its fraction: 1798260139123.7 comes back as
        // 1798260139123, which is beyond 32 bits.
        std::string reply;
        const char* value;
        std::vector<std::string> told;
        bool accept = true;
    } cases[] = {
        {R"({"name":"rd","seq":7,"items":["a","none",5,"a"]})",
         R"({"name":"rp","seq":7,"appid":"XXX","items_dat":[{"a":1}]})",
         "1",
         {"read a", "read none"}},
        {R"({"name":"rd","seq":1798260139123.7,"items":[]})",
         R"({"name":"rp","seq":1798260139123,"appid":"XXX","items_dat":[]})",
         "1",
         {}},
        {R"({"name":"wr","seq":9,"items_dat":[{"a":2}]})", ACK_9, "2", {"change a 1>2"}},
        {R"({"name":"rp","seq":9,"items_dat":[{"a":2,"b":false}]})", ACK_9, "2", {"change a 1>2"}},
        {R"({"name":"wr","seq":9,"items_dat":[{"a":2}]})", ACK_9, "1", {"change a 1>2"}, false},
        {R"({"name":"wr","seq":9,"items_dat":[{},7,{"none":2},{"a":"2"}]})", "", "1", {}},
        {R"({"name":"wr","seq":9,"items_dat":[{"b":false},{"b":0}]})",
         ACK_9,
         "1",
         {"change b true>false"}},
        {R"({"name":"wr.ack","seq":3})", "", "1", {}},
        {R"({"name":"rd","seq":"3","items":["a"]})", "", "1", {}},
        {R"({"name":"wr","seq":9,"items_dat":{"a":2}})", "", "1", {}},
        {"[]", "", "1", {}},
        {"no JSON", "", "1", {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        std::filesystem::remove(database_);
        const auto store = open({entry("a", "1"), entry("b", "true")});
        change_ = [&] { return c.accept; };
        take_told();
        EXPECT_EQ(store->message_cb(c.message, 0), c.reply);
        EXPECT_EQ(json_text(store->read("a").get()), c.value);
        EXPECT_EQ(json_text(store->read_db("a").get()), c.value);
        EXPECT_EQ(take_told(), c.told);
    }
}

TEST_F(DataSyncTest, AsksPeersAndWaitsForThem) {
    // The entries come as `b`, `a`, yet the request lists `a`, `b`. `free` is left out of requests
    // by type because its key is false, but can be asked for by name.
    const auto store = open({entry("b", "1", "\"m\":true"), entry("a", "1", "\"m\":true"),
                             entry("free", "1", "\"m\":false")},
                            GENERAL, "m");
    EXPECT_TRUE(store->sync_in(8, 0)) << "nothing of this type";
    EXPECT_TRUE(store->sync_in_check(8));
    EXPECT_FALSE(store->sync_in_check(7)) << "waits from the start";
    EXPECT_FALSE(store->sync_in("none", 0));
    EXPECT_TRUE(store->sync_in(std::vector<int>{7, 8}, 0));
    EXPECT_TRUE(store->sync_in("free", 1));
    EXPECT_THAT(take_told(),
                ElementsAre(R"(send 1/0 {"name":"rd","seq":1,"appid":"XXX","items":["a","b"]})",
                            R"(send 1/1 {"name":"rd","seq":2,"appid":"XXX","items":["free"]})"));

    store->message_cb(R"({"name":"rp","seq":1,"items_dat":[{"a":2},{"b":3}]})", 0);
    EXPECT_TRUE(store->sync_in_check(std::vector<int>{7, 8}));
    EXPECT_TRUE(store->sync_in_check("a"));
    // A request that cannot be sent must not mark its objects as waiting, since no answer would
    // clear them.
    ready_ = false;
    EXPECT_FALSE(store->sync_in("a", 0));
    EXPECT_FALSE(store->sync_in(7, 0));
    EXPECT_TRUE(store->sync_in_check("a")) << "not marked";
}

TEST_F(DataSyncTest, ServesManyThreads) {
    database_.clear();
    const auto store = open({entry("a", "0"), entry("b", "0", "\"m\":true")});
    constexpr int ROUNDS = 200;
    const auto local = [&] {
        for (int i = 0; i < ROUNDS; i++) write(*store, "a", "1", {0});
    };
    const auto peer = [&] {
        for (int i = 0; i < ROUNDS; i++) {
            store->message_cb(R"({"name":"wr","seq":9,"items_dat":[{"a":2}]})", 0);
            store->message_cb(R"({"name":"rd","seq":9,"items":["a","b"]})", 0);
        }
    };
    const auto reader = [&] {
        for (int i = 0; i < ROUNDS; i++) {
            EXPECT_LE(store->read_int("a"), 2);
            store->sync_in_check(7);
            store->dump();
        }
    };
    std::thread threads[] = {std::thread(local), std::thread(local), std::thread(peer),
                             std::thread(reader)};
    for (auto& thread : threads) thread.join();
    take_told();
    EXPECT_TRUE(write(*store, "a", "3", {0}));
    // Both local threads send 200 messages each, so the next number is 2 * 200 + 1 = 401. A lost
    // or doubled count would show here. Answers reuse the 9 of the request and take no number.
    EXPECT_THAT(take_told().back(), HasSubstr("\"seq\":" + std::to_string(2 * ROUNDS + 1)));
}

TEST_F(DataSyncTest, ProcessHasOneStoreOfEachKind) {
    put_file(schema_, "{\"list\":[" + entry("a", "1", "\"db\":true", 1) + "]}");
    using ravlo::DataSyncCreator;
    // Death tests run in a child process, so the stores of this process stay unset.
    EXPECT_DEATH(DataSyncCreator::getOtaInst(), "");
    const auto setup = [&] {
        DataSyncCreator::setup(
            schema_, [](auto&&...) { return true; }, nullptr, nullptr, nullptr, "", "", OTA);
    };
    setup();
    DataSyncInterface& store = DataSyncCreator::getOtaInst();
    EXPECT_TRUE(store.write("a", json("2").get(), {0}, MESSAGE_UNKNOWN, 0)) << "nobody to send to";
    EXPECT_EQ(store.read_int("a"), 2);
    EXPECT_FALSE(store.read_db("a"));
    // Nothing can be asked without a send callback, while message_cb() returns its answer and
    // needs none.
    EXPECT_FALSE(store.sync_in("a", 0));
    EXPECT_NE(store.message_cb(R"({"name":"rd","seq":1,"items":["a"]})", 0), "");
    EXPECT_DEATH(setup(), "");
    EXPECT_DEATH(DataSyncCreator::getInst(), "");
}
