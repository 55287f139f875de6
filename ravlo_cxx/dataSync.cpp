// Loading, persistence and local access; the messages are in
// dataSync_messages.cpp.
#include "ravlo_cxx/dataSync.h"

#include <fstream>
#include <iterator>

#include "ravlo_cxx/console.h"
#include "ravlo_cxx/sqlite3_cli.h"
#include "runtime/json_ptr.h"

namespace {

constexpr int BOOLEAN_MASK = cJSON_False | cJSON_True;

// The stores, from `setup` to the end of the process.
ravlo::DataSync* qzo_DsInst = nullptr;
ravlo::DataSync* ota_DsInst = nullptr;

int type_of(const cJSON* value) {
    return value->type & 0xFF;  // without cJSON's own flags
}

int mask_of(const cJSON* value_dft) {
    const int type = type_of(value_dft);
    return type & BOOLEAN_MASK ? BOOLEAN_MASK : type;
}

JSON_PTR read_schema(const std::string& path) {
    std::ifstream f(path);
    KIT_ASSERT(f.is_open());
    const std::string text(std::istreambuf_iterator<char>(f), {});
    KIT_ASSERT(!text.empty());
    return JSON_PTR(cJSON_Parse(text.c_str()));
}

template <typename CALLBACK>
CALLBACK or_default(CALLBACK given, CALLBACK otherwise) {
    return given ? std::move(given) : std::move(otherwise);
}

}  // namespace

namespace ravlo {

DataSync::DataSync(const std::string& schema_path, DATASYNC_CHANGE_CB change, DATASYNC_READ_CB read,
                   DATASYNC_READY_CB ready, DATASYNC_SEND_CB send, const std::string& must_key,
                   const std::string& database_path, syncType kind)
    : change_cb(or_default<DATASYNC_CHANGE_CB>(std::move(change), [](auto&&...) { return true; })),
      read_cb(or_default<DATASYNC_READ_CB>(std::move(read), [](auto&&...) { return false; })),
      ready_cb(or_default<DATASYNC_READY_CB>(std::move(ready), [](auto&&...) { return false; })),
      send_cb(or_default<DATASYNC_SEND_CB>(std::move(send), [](auto&&...) { return false; })),
      dbTable(kind == SYNC_GENERAL ? "sys" : "cfg") {
    const JSON_PTR schema = read_schema(schema_path);
    if (!database_path.empty()) {
        KIT_WARN("数据库路径: %s", database_path.c_str());
        dbCli = sqlite3_cli_init(database_path);
    }
    KIT_ASSERT(cJSON_IsObject(schema.get()));
    const cJSON* js_list = cJSON_GetObjectItem(schema.get(), "list");
    KIT_ASSERT(cJSON_IsArray(js_list));

    // The table, not the file, tells a first start: a power cut may have left
    // a file without it.
    const bool has_table = dbCli && sqlite3_cli_has_table(*dbCli, dbTable);
    const cJSON* entry = nullptr;
    cJSON_ArrayForEach(entry, js_list) load(entry, must_key, kind, has_table);
    if (dbCli && !has_table) create_table();
}

void DataSync::load(const cJSON* entry, const std::string& must_key, syncType kind,
                    bool has_table) {
    const cJSON* must = must_key.empty() ? nullptr : cJSON_GetObjectItem(entry, must_key.c_str());
    const cJSON* tran_name = cJSON_GetObjectItem(entry, "tran_name");
    const cJSON* value_dft = cJSON_GetObjectItem(entry, "value_dft");
    const cJSON* type = cJSON_GetObjectItem(entry, "type");
    const cJSON* dctype = cJSON_GetObjectItem(entry, "dctype");
    if (!must_key.empty() && !must) return;
    if (!cJSON_IsString(tran_name) || !value_dft || !cJSON_IsNumber(type)) return;
    if (!cJSON_IsNumber(dctype) || dctype->valueint != kind) return;

    const bool db = cJSON_IsTrue(cJSON_GetObjectItem(entry, "db"));
    const std::string name = tran_name->valuestring;
    const int mask = mask_of(value_dft);
    const JSON_PTR stored = db && has_table ? load_stored(name, value_dft, mask) : nullptr;
    add(name, cJSON_IsTrue(must), mask, type->valueint, db, stored ? stored.get() : value_dft);
}

// The stored value, made fit for today's schema: in the database too.
JSON_PTR DataSync::load_stored(const std::string& name, const cJSON* value_dft, int mask) {
    const bool has_column = sqlite3_cli_has_column(*dbCli, dbTable, name);
    JSON_PTR stored = has_column ? sqlite3_cli_read(*dbCli, dbTable, name) : nullptr;
    if (stored && (type_of(stored.get()) & mask)) return stored;

    // Booleans of the OTA store were once kept as numbers.
    const bool was_number = stored && cJSON_IsNumber(stored.get()) && mask == BOOLEAN_MASK;
    if (was_number && dbTable == "cfg")
        stored.reset(cJSON_CreateBool(stored->valueint == 1));
    else
        stored.reset(cJSON_Duplicate(value_dft, true));
    KIT_ASSERT(sqlite3_cli_write(*dbCli, dbTable, name, stored.get(), !has_column));
    return stored;
}

void DataSync::create_table() {
    std::vector<sqlite3_cli_item_t> items;
    for (const auto& [name, element] : elements)
        if (element.persisted) items.push_back({name, element.value.get()});
    if (items.empty()) return;
    KIT_ASSERT(sqlite3_cli_create_table(*dbCli, dbTable, items));
}

void DataSync::add(const std::string& name, bool must, int mask, int type, bool db,
                   const cJSON* value) {
    const std::lock_guard lock(mtx_);
    KIT_ASSERT(elements.end() == elements.find(name));
    elements[name] = {copy(value), must, type, must, mask, db};
}

std::shared_ptr<const cJSON> DataSync::copy(const cJSON* value) {
    return {cJSON_Duplicate(value, true), cJSON_Delete};
}

DataSync::Element* DataSync::find(const std::string& name) {
    const auto it = elements.find(name);
    return it == elements.end() ? nullptr : &it->second;
}

JSON_PTR DataSync::read(const std::string& name) {
    const std::lock_guard lock(mtx_);
    return JSON_PTR(cJSON_Duplicate(read_ref(name), true));
}

const cJSON* DataSync::read_ref(const std::string& name) {
    const std::lock_guard lock(mtx_);
    const Element* element = find(name);
    return element ? element->value.get() : nullptr;
}

JSON_PTR DataSync::read_db(const std::string& name) {
    const std::lock_guard lock(mtx_);
    return dbCli ? sqlite3_cli_read(*dbCli, dbTable, name) : nullptr;
}

int DataSync::read_int(const std::string& name) {
    const JSON_PTR value = read(name);
    if (!cJSON_IsNumber(value.get())) throw ERROR_INVALID_VAL();
    return value->valueint;
}

std::string DataSync::read_string(const std::string& name) {
    const JSON_PTR value = read(name);
    if (!cJSON_IsString(value.get())) throw ERROR_INVALID_VAL();
    return value->valuestring;
}

bool DataSync::read_bool(const std::string& name) {
    return cJSON_IsTrue(read(name).get());
}

bool DataSync::write(const std::string& name, const cJSON* value, const std::vector<int>& drivers,
                     MessageSrc_E destination, int source, bool no_callback) {
    const std::lock_guard lock(mtx_);
    Element* element = find(name);
    if (!element || !value || !change(name, *element, value, source, no_callback)) return false;
    // Stored first: after a crash the peers must not know more than we do.
    store(name, *element);
    for (const int driver : drivers) sync_out(destination, name, driver);
    return true;
}

// Sets the value and asks `change_cb`, which may set the same object itself:
// then a refusal must not bring the old value back.
bool DataSync::change(const std::string& name, Element& element, const cJSON* value, int source,
                      bool no_callback) {
    const auto old_value = element.value;
    const auto new_value = copy(value);
    element.value = new_value;
    if (no_callback || change_cb(name, old_value.get(), new_value.get(), source)) return true;
    if (element.value == new_value) element.value = old_value;
    return false;
}

// A failure is printed; the value stays, and the next write tries again.
void DataSync::store(const std::string& name, const Element& element) {
    if (dbCli && element.persisted)
        (void)sqlite3_cli_write(*dbCli, dbTable, name, element.value.get(), false);
}

std::string DataSync::dump() {
    const std::lock_guard lock(mtx_);
    std::string text = "\n元素个数: " + std::to_string(elements.size()) + "\n";
    for (const auto& [name, element] : elements) {
        std::string line;
        const auto field = [&](const std::string& value, size_t next_column) {
            line += value;
            if (line.size() < next_column) line.resize(next_column, ' ');
        };
        field(name, 20);
        field(element.must ? "must" : " ", 30);
        field(element.persisted ? "db" : " ", 40);
        field("waitting: " + std::to_string(element.flag), 55);
        text += line + json_text(element.value.get()) + "\n";
    }
    return text;
}

void DataSyncCreator::setup(const std::string& schema_path, DATASYNC_CHANGE_CB change_cb,
                            DATASYNC_READ_CB read_cb, DATASYNC_READY_CB ready_cb,
                            DATASYNC_SEND_CB send_cb, const std::string& must_key,
                            const std::string& database_path, DataSyncInterface::syncType kind) {
    auto store = std::make_unique<DataSync>(schema_path, std::move(change_cb), std::move(read_cb),
                                            std::move(ready_cb), std::move(send_cb), must_key,
                                            database_path, kind);
    if (kind == DataSyncInterface::SYNC_GENERAL) {
        KIT_ASSERT(!qzo_DsInst);
        qzo_DsInst = store.release();
    } else if (kind == DataSyncInterface::SYNC_OTA) {
        KIT_ASSERT(!ota_DsInst);
        ota_DsInst = store.release();
    }
}

DataSyncInterface& DataSyncCreator::getInst() {
    KIT_ASSERT(qzo_DsInst);
    return *qzo_DsInst;
}

DataSyncInterface& DataSyncCreator::getOtaInst() {
    KIT_ASSERT(ota_DsInst);
    return *ota_DsInst;
}

}  // namespace ravlo
