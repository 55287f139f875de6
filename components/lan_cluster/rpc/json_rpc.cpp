#include "lan_cluster/rpc/json_rpc.h"

#include "lan_cluster/cluster_node.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

// By JRPC_PLACE_E.
constexpr struct {
    const char* name;
    JRPC_TYPE_E type;
} PLACES[] = {{"params", JRPC_REQUEST}, {"result", JRPC_RESPONSE}};

JSON_RPC_S create(JRPC_TYPE_E type, int id) {
    JSON_RPC_S rpc = {JSON_PTR(cJSON_CreateObject()), type};
    cJSON_AddStringToObject(rpc.tree.get(), "json_rpc", "2.0");
    if (id != JRPC_NO_ID) cJSON_AddNumberToObject(rpc.tree.get(), "id", id);
    return rpc;
}

cJSON* member(const cJSON* object, const char* name, cJSON_bool (*is_kind)(const cJSON*)) {
    cJSON* item = cJSON_GetObjectItem(object, name);
    return is_kind(item) ? item : nullptr;
}

int write(JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key, JSON_PTR value) {
    if (!rpc.tree || rpc.type != PLACES[place].type) return JRPC_WRITE_FAILED;
    cJSON* container = member(rpc.tree.get(), PLACES[place].name, cJSON_IsObject);
    if (!container) container = cJSON_AddObjectToObject(rpc.tree.get(), PLACES[place].name);
    cJSON_AddItemToObject(container, key, value.release());
    return OPRT_OK;
}

const cJSON* read(const JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key,
                  cJSON_bool (*is_kind)(const cJSON*)) {
    const cJSON* container = member(rpc.tree.get(), PLACES[place].name, cJSON_IsObject);
    if (container && rpc.type == PLACES[place].type) return member(container, key, is_kind);
    PR_ERR("jrpc read %s node failed", PLACES[place].name);
    return nullptr;
}

JRPC_TYPE_E refuse(const char* why) {
    PR_ERR("%s", why);
    return JRPC_UNKNOWN;
}

JRPC_TYPE_E type_of(const cJSON* root) {
    if (!member(root, "json_rpc", cJSON_IsString)) return refuse("jrpc cannot find");
    if (json_string(root, "json_rpc") != "2.0") return refuse("jrpc version is not 2.0");
    const bool has_id = member(root, "id", cJSON_IsNumber);
    const bool has_method = member(root, "method", cJSON_IsString);
    const bool has_result = member(root, "result", cJSON_IsObject);
    const bool is_reply = has_id && !has_method && !member(root, "params", cJSON_IsObject);

    if (const cJSON* error = member(root, "error", cJSON_IsObject)) {
        if (!is_reply || has_result) return refuse("jrpc error response parse failed");
        if (member(error, "code", cJSON_IsNumber) && member(error, "message", cJSON_IsString))
            return JRPC_ERROR;
        return refuse("jrpc error response miss err_code or err_msg");
    }
    if (has_result) return is_reply ? JRPC_RESPONSE : refuse("jrpc response parse failed");
    if (!has_method) return refuse("jrpc request parse failed");
    return has_id ? JRPC_REQUEST : JRPC_NOTIFY;
}

}  // namespace

JSON_RPC_S jrpc_create_request(std::string_view method, int id) {
    JSON_RPC_S rpc = create(JRPC_REQUEST, id);
    cJSON_AddStringToObject(rpc.tree.get(), "method", std::string(method).c_str());
    return rpc;
}

JSON_RPC_S jrpc_create_response(int id) {
    JSON_RPC_S rpc = create(JRPC_RESPONSE, id);
    cJSON_AddObjectToObject(rpc.tree.get(), "result");
    return rpc;
}

JSON_RPC_S jrpc_create_error(int id, int code, std::string_view message) {
    JSON_RPC_S rpc = create(JRPC_ERROR, id);
    cJSON* error = cJSON_AddObjectToObject(rpc.tree.get(), "error");
    cJSON_AddNumberToObject(error, "code", code);
    cJSON_AddStringToObject(error, "message", std::string(message).c_str());
    return rpc;
}

JSON_RPC_S jrpc_error_parse() {
    return jrpc_create_error(1, JRPC_PARSE_ERROR, "Parse error");
}

JSON_RPC_S jrpc_error_invalid_request() {
    return jrpc_create_error(1, JRPC_INVALID_REQUEST, "Invalid Request");
}

JSON_RPC_S jrpc_error_method_not_found() {
    return jrpc_create_error(1, JRPC_METHOD_NOT_FOUND, "Method not found");
}

int jrpc_write_int(JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key, int value) {
    return write(rpc, place, key, JSON_PTR(cJSON_CreateNumber(value)));
}

int jrpc_write_string(JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key,
                      const std::string& value) {
    return write(rpc, place, key, JSON_PTR(cJSON_CreateString(value.c_str())));
}

std::string jrpc_print(const JSON_RPC_S& rpc) {
    return json_text(rpc.tree);
}

int jrpc_parse(JSON_RPC_S& out, const std::string& text) {
    JSON_PTR tree(cJSON_Parse(text.c_str()));
    if (!tree) return JRPC_PARSE_ERROR;
    const JRPC_TYPE_E type = type_of(tree.get());
    if (type == JRPC_UNKNOWN) return JRPC_INVALID_REQUEST;
    out = {std::move(tree), type};
    return OPRT_OK;
}

int jrpc_read_method(const JSON_RPC_S& rpc, std::string& method) {
    if (rpc.type != JRPC_REQUEST && rpc.type != JRPC_NOTIFY) return OPRT_INVALID_PARM;
    method = json_string(rpc.tree.get(), "method");
    return OPRT_OK;
}

int jrpc_read_error(const JSON_RPC_S& rpc, int& code, std::string& message) {
    if (rpc.type != JRPC_ERROR) return OPRT_INVALID_PARM;
    const cJSON* error = cJSON_GetObjectItem(rpc.tree.get(), "error");
    code = json_int(error, "code");
    message = json_string(error, "message");
    return OPRT_OK;
}

int jrpc_read_int(const JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key, int& value) {
    const cJSON* item = read(rpc, place, key, cJSON_IsNumber);
    if (!item) return LAN_CLS_BAD_FORMAT;
    value = item->valueint;
    return OPRT_OK;
}

int jrpc_read_string(const JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key,
                     std::string& value) {
    const cJSON* item = read(rpc, place, key, cJSON_IsString);
    if (!item) return LAN_CLS_BAD_FORMAT;
    value = item->valuestring;
    return OPRT_OK;
}
