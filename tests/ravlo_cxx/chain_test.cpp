// Two processes, each with scheduler, data store and MQTT client wired as an
// application wires them, keep their objects in step. Each sets the object with
// its own name and asks for the other's.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <mutex>

#include "ravlo_cxx/broker.h"
#include "ravlo_cxx/dataSync.h"
#include "ravlo_cxx/mqtt2.h"
#include "ravlo_cxx/stTask.h"

namespace {

using ravlo::Mqtt2;

constexpr int GROUP = 7;
// The name of a process is also its must key. Process `a` finds `"a":true` at entry `b` alone, so
// a request by GROUP asks the peer for `b` and leaves its own object out.
constexpr char SCHEMA[] = R"({"list":[
    {"tran_name":"a","value_dft":1,"type":7,"dctype":0,"db":true,"a":false,"b":true},
    {"tran_name":"b","value_dft":1,"type":7,"dctype":0,"db":true,"a":true,"b":false}]})";

// What test and process tell each other.
struct SHARED_S {
    std::atomic<int> wish{0};  // value to set, then 0
    std::atomic<int> own{0};
    std::atomic<int> peers{0};
};

class Application final {
public:
    Application(const std::string& uri, const std::string& name, const std::string& peer)
        : uri_(uri), name_(name), peer_(peer) {}

    [[noreturn]] void run(const std::string& schema, const std::string& database,
                          SHARED_S& shared) {
        stTask_init();
        // The two nulls leave out the change and the read callback. `name_` goes in as the must
        // key.
        ravlo::DataSyncCreator::setup(
            schema, nullptr, nullptr, [this](int) { return client()->isReady(); },
            [this](MessageSrc_E, const std::string& message, int) {
                return client()->publish("to/" + peer_, message);
            },
            name_, database, DataSyncInterface::SYNC_GENERAL);
        renew_client();
        stTask_reg("events", 10, [this](JSON_PTR event) { return on_event(event.get()), 0; });
        // Repeats the request until the peer's value has come, because a request sent while the
        // peer is down gets no answer.
        stTask_reg("ask", 100, [](JSON_PTR) {
            DataSyncInterface& store = ravlo::DataSyncCreator::getInst();
            if (!store.sync_in_check(GROUP)) store.sync_in(GROUP, 0);
            return 0;
        });
        // exchange(0) takes a wish once. `own` is read back from the store, so it shows what the
        // store holds and not what was wished.
        stTask_reg("test", 10, [&](JSON_PTR) {
            DataSyncInterface& store = ravlo::DataSyncCreator::getInst();
            if (const int wish = shared.wish.exchange(0)) {
                const JSON_PTR value(cJSON_CreateNumber(wish));
                store.write(name_, value.get(), {0}, MESSAGE_MASTER2SLAVE, 0);
            }
            shared.own = store.read_int(name_);
            shared.peers = store.read_int(peer_);
            return 0;
        });
        tickLoop();
    }

private:
    // Hands out a share, so a client in use outlives a renewal that swaps it out meanwhile.
    std::shared_ptr<Mqtt2> client() {
        const std::lock_guard lock(mtx_);
        return client_;
    }

    void renew_client() {
        const auto on_status = [](bool connected) { post(cJSON_CreateBool(connected)); };
        const auto on_message = [](const std::string&, std::string_view payload) {
            // cJSON reads up to the first zero byte, which drops the one that publish() appends.
            post(cJSON_CreateString(std::string(payload).c_str()));
        };
        // A new number gives each client an id of its own, such as `a1` and then `a2`.
        const std::string id = name_ + std::to_string(++clients_);
        std::shared_ptr<Mqtt2> fresh(
            Mqtt2::create(uri_, {"to/" + name_}, 5, id, on_status, on_message), Mqtt2::delLater);
        // Declared after `fresh`, so the mutex is released before `fresh` removes the old client.
        const std::lock_guard lock(mtx_);
        client_.swap(fresh);
    }

    static void post(cJSON* event) { stTask_post("events", JSON_PTR(event).get()); }

    void on_event(const cJSON* event) {
        DataSyncInterface& store = ravlo::DataSyncCreator::getInst();
        if (cJSON_IsFalse(event)) renew_client();
        // Either side may have missed changes while it was away, so a new connection asks for the
        // peer's object and offers its own.
        if (cJSON_IsTrue(event)) {
            store.sync_in(GROUP, 0);
            store.sync_out(MESSAGE_MASTER2SLAVE, name_, 0);
        }
        if (!cJSON_IsString(event)) return;
        const std::string reply = store.message_cb(event->valuestring, 0);
        if (!reply.empty()) client()->publish("to/" + peer_, reply);
    }

    const std::string uri_;
    const std::string name_;
    const std::string peer_;
    int clients_ = 0;
    std::mutex mtx_;  // guards `client_`
    std::shared_ptr<Mqtt2> client_;
};

class Process final {
public:
    Process(const std::string& uri, const std::string& name, const std::string& peer)
        : uri_(uri), name_(name), peer_(peer) {
        // An anonymous shared mapping is inherited over fork(), so test and child use the same
        // atomics. It is made once and serves each restarted child.
        void* memory = mmap(nullptr, sizeof(SHARED_S), PROT_READ | PROT_WRITE,
                            MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        shared_ = new (memory) SHARED_S;
        put_file(dir_ / "schema", SCHEMA);
        start();
    }
    ~Process() { stop(); }

    void start() {
        pid_ = fork();
        if (pid_ != 0) return;
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        // run() never returns, which keeps the child from going on with the tests of its parent.
        Application(uri_, name_, peer_).run(dir_ / "schema", dir_ / "db", *shared_);
    }

    void stop() {
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
        // The child is reaped by now and cannot write again. Zeroing makes has() and gets() wait
        // for what the next child reports.
        shared_->own = 0;
        shared_->peers = 0;
    }

    void set(int value) {
        shared_->wish = value;
        EXPECT_TRUE(has(value));
    }
    bool has(int value) const {
        return eventually([&] { return shared_->own == value; });
    }
    bool gets(int value) const {
        return eventually([&] { return shared_->peers == value; });
    }

private:
    const std::string uri_;
    const std::string name_;
    const std::string peer_;
    TempDir dir_;
    SHARED_S* shared_;
    pid_t pid_ = 0;
};

}  // namespace

TEST(Chain, KeepsObjectsInStepOverRestartsOfAllSides) {
    Broker broker;
    Process a(broker.uri(), "a", "b");
    Process b(broker.uri(), "b", "a");
    a.set(5);
    b.set(6);
    EXPECT_TRUE(b.gets(5));
    EXPECT_TRUE(a.gets(6));

    broker.stop();
    // With no broker, 7 reaches only the store of `a`; `b` can learn it once both have connected
    // again.
    a.set(7);
    ASSERT_TRUE(broker.start());
    EXPECT_TRUE(b.gets(7));

    b.stop();
    a.set(8);
    b.start();
    EXPECT_TRUE(b.gets(8));
    EXPECT_TRUE(b.has(6)) << "from its database";

    a.stop();
    a.start();
    a.set(9);
    EXPECT_TRUE(b.gets(9));
    EXPECT_TRUE(a.gets(6));
}
