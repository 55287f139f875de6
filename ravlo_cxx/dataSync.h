// Data objects: named JSON values that several processes and gateways share.
//
// A schema file lists the objects with their defaults. Local code changes them
// with `write`, peers with messages ("wr", "rp") that the application hands to
// `message_cb`; the store itself knows no network. Persisted objects live in
// an SQLite database. There are at most two stores in a process.
//
// Call from any thread. `change_cb`, `read_cb` and, for a `write`, `send_cb` run
// with the store locked: they may use the same store, post and publish, but must
// neither wait for another thread nor enter the gateway core. So a callback of
// the MQTT library must not use a store: it queues what it got.
//
// Object names ignore letter case in the database: a schema can't hold both
// `Abc` and `abc` there, nor a persisted `uuid`.
#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "runtime/json_ptr.h"

struct sqlite3_cli_t;

// Where a message goes or comes from.
enum MessageSrc_E {
    MESSAGE_LOGGER = 0,
    MESSAGE_SYNC_IN = 1,  // requests of `sync_in`
    MESSAGE_MASTER2SLAVE = 2,
    MESSAGE_MASTER2KEMBR = 3,
    MESSAGE_QZO2UI = 4,
    MESSAGE_UNKNOWN = 100,
};

class DataSyncInterface {
public:
    enum syncType { SYNC_GENERAL = 0, SYNC_OTA = 1 };

    virtual JSON_PTR read(const std::string& name) = 0;  // null: no such object
    // Only inside a callback of this store, and until the object changes.
    virtual const cJSON* read_ref(const std::string& name) = 0;
    virtual JSON_PTR read_db(const std::string& name) = 0;  // what the database holds
    // These two throw DataSync::ERROR_INVALID_VAL unless the type fits.
    virtual int read_int(const std::string& name) = 0;
    virtual std::string read_string(const std::string& name) = 0;
    virtual bool read_bool(const std::string& name) = 0;  // false unless it is true

    // Sets an object to a copy of `value`, stores it and sends it once for each
    // driver. False: unknown, or refused by `change_cb` (which `no_callback`
    // leaves out).
    virtual bool write(const std::string& name, const cJSON* value, const std::vector<int>& drivers,
                       MessageSrc_E destination, int source, bool no_callback = false) = 0;

    // Asks the peers for one object, or for all `must` objects of these types,
    // and marks them waiting. True without a message when there are none.
    virtual bool sync_in(const std::string& name, int driver) = 0;
    virtual bool sync_in(int type, int driver) = 0;
    virtual bool sync_in(const std::vector<int>& types, int driver) = 0;
    // Whether they have arrived. `must` objects wait from the start.
    virtual bool sync_in_check(const std::string& name) = 0;
    virtual bool sync_in_check(int type) = 0;
    virtual bool sync_in_check(const std::vector<int>& types) = 0;

    // Sends an object's present value.
    virtual bool sync_out(MessageSrc_E destination, const std::string& name, int driver) = 0;

    // Applies a peer's message and returns the reply to send, or nothing.
    virtual std::string message_cb(const std::string& message, int source) = 0;

    virtual std::string dump() = 0;  // all objects as a table to print

protected:
    ~DataSyncInterface() = default;
};

// Accepts a change (true) or takes it back.
using DATASYNC_CHANGE_CB = std::function<bool(const std::string& name, const cJSON* old_value,
                                              const cJSON* new_value, int source)>;
using DATASYNC_READ_CB = std::function<bool(const std::string& name, int source)>;
using DATASYNC_READY_CB = std::function<bool(int driver)>;
using DATASYNC_SEND_CB =
    std::function<bool(MessageSrc_E destination, const std::string& message, int driver)>;

namespace ravlo {

class DataSync final : public DataSyncInterface {
public:
    struct ERROR_INVALID_VAL : std::exception {
        const char* what() const noexcept override { return "invaild value"; }
    };

    // Use DataSyncCreator::setup, which explains the arguments.
    DataSync(const std::string& schema_path, DATASYNC_CHANGE_CB change_cb, DATASYNC_READ_CB read_cb,
             DATASYNC_READY_CB ready_cb, DATASYNC_SEND_CB send_cb, const std::string& must_key,
             const std::string& database_path, syncType kind);

    JSON_PTR read(const std::string& name) override;
    const cJSON* read_ref(const std::string& name) override;
    JSON_PTR read_db(const std::string& name) override;
    int read_int(const std::string& name) override;
    std::string read_string(const std::string& name) override;
    bool read_bool(const std::string& name) override;
    bool write(const std::string& name, const cJSON* value, const std::vector<int>& drivers,
               MessageSrc_E destination, int source, bool no_callback) override;
    bool sync_in(const std::string& name, int driver) override;
    bool sync_in(int type, int driver) override;
    bool sync_in(const std::vector<int>& types, int driver) override;
    bool sync_in_check(const std::string& name) override;
    bool sync_in_check(int type) override;
    bool sync_in_check(const std::vector<int>& types) override;
    bool sync_out(MessageSrc_E destination, const std::string& name, int driver) override;
    std::string message_cb(const std::string& message, int source) override;
    std::string dump() override;

private:
    struct Element {
        // Shared, because a callback may replace the value it is being told of.
        std::shared_ptr<const cJSON> value;
        bool must;       // not to be trusted before a peer has sent it
        int type;        // group, chosen by the schema's author
        bool flag;       // waiting for a peer's value
        int mask;        // cJSON types that peers may send
        bool persisted;  // stored in the database
    };

    void load(const cJSON* entry, const std::string& must_key, syncType kind, bool has_table);
    JSON_PTR load_stored(const std::string& name, const cJSON* value_dft, int mask);
    void create_table();
    void add(const std::string& name, bool must, int mask, int type, bool db, const cJSON* value);
    Element* find(const std::string& name);
    static std::shared_ptr<const cJSON> copy(const cJSON* value);
    bool change(const std::string& name, Element& element, const cJSON* value, int source,
                bool no_callback);
    void store(const std::string& name, const Element& element);
    bool request(const std::vector<std::string>& names, int driver);
    std::string answer_read(const cJSON* items, double answered, int source);
    std::string answer_update(const cJSON* items_dat, double answered, int source);
    bool update(const cJSON* value, int source);

    std::unique_ptr<sqlite3_cli_t> dbCli;  // none: nothing is persisted
    std::recursive_mutex mtx_;             // guards `elements` and the database
    std::atomic<int32_t> seq{0};           // of the last message of our own
    const DATASYNC_CHANGE_CB change_cb;
    const DATASYNC_READ_CB read_cb;
    const DATASYNC_READY_CB ready_cb;
    const DATASYNC_SEND_CB send_cb;
    const std::string dbTable;
    std::map<std::string, Element> elements;  // none comes or goes after the start
};

// Makes and keeps the stores of the process.
//
// `must_key` names the schema member that says which objects this process takes
// part in, and whether they are `must`; empty: all objects, none `must`.
// An empty database path keeps everything in memory. Missing callbacks accept
// every change and send nothing. What can't be loaded ends the process.
class DataSyncCreator {
public:
    static void setup(const std::string& schema_path, DATASYNC_CHANGE_CB change_cb,
                      DATASYNC_READ_CB read_cb, DATASYNC_READY_CB ready_cb,
                      DATASYNC_SEND_CB send_cb, const std::string& must_key,
                      const std::string& database_path, DataSyncInterface::syncType kind);
    static DataSyncInterface& getInst();     // the general store, once set up
    static DataSyncInterface& getOtaInst();  // the OTA store, once set up
};

}  // namespace ravlo
