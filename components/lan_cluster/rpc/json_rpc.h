// JSON-RPC 2.0 objects, with the version member spelt "json_rpc" as all gateways
// have it. A member of the wrong kind counts as missing. Pure; any thread.
#pragma once

#include <string>
#include <string_view>

#include "runtime/json_ptr.h"

constexpr int JRPC_PARSE_ERROR = -32700;
constexpr int JRPC_INVALID_REQUEST = -32600;
constexpr int JRPC_METHOD_NOT_FOUND = -32601;
constexpr int JRPC_NO_ID = -1;
constexpr int JRPC_WRITE_FAILED = -7;

enum JRPC_TYPE_E {
    JRPC_REQUEST = 0,
    JRPC_RESPONSE = 1,
    JRPC_NOTIFY = 2,
    JRPC_ERROR = 3,
    JRPC_UNKNOWN = 4,
};

enum JRPC_PLACE_E {
    JRPC_PARAMS = 0,  // of a request
    JRPC_RESULT = 1,  // of a response
};

struct JSON_RPC_S {
    JSON_PTR tree;  // null: no object
    JRPC_TYPE_E type = JRPC_UNKNOWN;
};

JSON_RPC_S jrpc_create_request(std::string_view method, int id);
JSON_RPC_S jrpc_create_response(int id);
JSON_RPC_S jrpc_create_error(int id, int code, std::string_view message);
// With the id 1: a reply finds its call by the frame around it.
JSON_RPC_S jrpc_error_parse();
JSON_RPC_S jrpc_error_invalid_request();
JSON_RPC_S jrpc_error_method_not_found();

// JRPC_WRITE_FAILED: an object of this type has no such place.
int jrpc_write_int(JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key, int value);
int jrpc_write_string(JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key,
                      const std::string& value);
std::string jrpc_print(const JSON_RPC_S& rpc);

// JRPC_PARSE_ERROR or JRPC_INVALID_REQUEST. What follows the object is ignored.
int jrpc_parse(JSON_RPC_S& out, const std::string& text);

// -2 for another type of object.
int jrpc_read_method(const JSON_RPC_S& rpc, std::string& method);
int jrpc_read_error(const JSON_RPC_S& rpc, int& code, std::string& message);
// LAN_CLS_BAD_FORMAT: it isn't there.
int jrpc_read_int(const JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key, int& value);
int jrpc_read_string(const JSON_RPC_S& rpc, JRPC_PLACE_E place, const char* key,
                     std::string& value);
