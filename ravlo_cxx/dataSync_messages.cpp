// The messages by which data objects stay in step:
//   rd      {"name":"rd","seq":N,"appid":"XXX","items":[name, ...]}
//   rp      {"name":"rp","seq":N,"appid":"XXX","items_dat":[{name: value}, ...]}
//   wr      {"name":"wr","seq":N,"appid":"XXX","items_dat":[{name: value}]}
//   wr.ack  {"name":"wr.ack","seq":N,"appid":"XXX"}
// "rp" answers "rd"; "wr.ack" answers "wr" and "rp". An answer has the number of
// the message it answers.
#include <algorithm>
#include <cmath>
#include <set>
#include <string>

#include "ravlo_cxx/console.h"
#include "ravlo_cxx/dataSync.h"
#include "runtime/json_ptr.h"

namespace {

JSON_PTR new_message(const char* name, double seq) {
    JSON_PTR message(cJSON_CreateObject());
    cJSON_AddStringToObject(message.get(), "name", name);
    cJSON_AddNumberToObject(message.get(), "seq", seq);
    cJSON_AddStringToObject(message.get(), "appid", "XXX");
    return message;
}

// release() hands the value to the item, and the array then takes the item, so the message is left
// as the one owner. Freeing the value here as well would free it twice.
void add_item(cJSON* items_dat, const std::string& name, JSON_PTR value) {
    cJSON* item = cJSON_CreateObject();
    cJSON_AddItemToObject(item, name.c_str(), value.release());
    cJSON_AddItemToArray(items_dat, item);
}

}  // namespace

namespace ravlo {

// Asks the peer for one value; an empty name sends an empty items list. The result is only what
// send_cb returned: the value itself comes later through message_cb, and sync_in_check tells when.
bool DataSync::sync_in(const std::string& name, int driver) {
    if (!ready_cb(driver)) return false;
    if (name.empty()) return request({}, driver);
    {
        const std::lock_guard lock(mtx_);
        Element* element = find(name);
        if (!element) {
            KIT_FAIL("不存在此项!");
            return false;
        }
        // Set before the request goes out. update() clears it when the value comes, and an answer
        // that overtook this line would leave the flag set with nothing more to come.
        element->flag = true;
    }
    return request({name}, driver);
}

bool DataSync::sync_in(int type, int driver) {
    return sync_in(std::vector<int>{type}, driver);
}

bool DataSync::sync_in(const std::vector<int>& types, int driver) {
    if (!ready_cb(driver)) return false;
    std::vector<std::string> names;
    {
        const std::lock_guard lock(mtx_);
        for (auto& [name, element] : elements) {
            if (!element.must || !std::ranges::count(types, element.type)) continue;
            element.flag = true;
            names.push_back(name);
        }
    }
    // Without a match nothing is sent and the call succeeds. An empty list would go out as the
    // same message that an empty name sends.
    return names.empty() || request(names, driver);
}

bool DataSync::request(const std::vector<std::string>& names, int driver) {
    const JSON_PTR message = new_message("rd", ++seq);
    cJSON* items = cJSON_AddArrayToObject(message.get(), "items");
    for (const auto& name : names) cJSON_AddItemToArray(items, cJSON_CreateString(name.c_str()));
    return send_cb(MESSAGE_SYNC_IN, json_text(message.get()), driver);
}

bool DataSync::sync_in_check(const std::string& name) {
    std::unique_lock lock(mtx_);
    const Element* element = find(name);
    if (!element) return false;
    if (element->must) return !element->flag;
    lock.unlock();
    KIT_FAIL("不应该检查!Must数据!");
    return true;
}

bool DataSync::sync_in_check(int type) {
    return sync_in_check(std::vector<int>{type});
}

// False as soon as one must element of these types still has its flag. No matching element gives
// true, which fits sync_in: it sent nothing then, so there is nothing to wait for.
bool DataSync::sync_in_check(const std::vector<int>& types) {
    const std::lock_guard lock(mtx_);
    for (const auto& [name, element] : elements) {
        if (!element.must || !element.flag || !std::ranges::count(types, element.type)) continue;
        KIT_LINE("waitting : %s", name.c_str());
        return false;
    }
    return true;
}

bool DataSync::sync_out(MessageSrc_E destination, const std::string& name, int driver) {
    KIT_WARN("↑↑↑ syncout: %s", name.c_str());
    if (name.empty()) {
        KIT_FAIL("暂不支持全部OUT!!");
        return false;
    }
    JSON_PTR value = read(name);
    if (!value) return false;
    const JSON_PTR message = new_message("wr", ++seq);
    add_item(cJSON_AddArrayToObject(message.get(), "items_dat"), name, std::move(value));
    return send_cb(destination, json_text(message.get()), driver);
}

std::string DataSync::message_cb(const std::string& message, int source) {
    KIT_LINE("RX[%d]:%s", source, message.c_str());
    const JSON_PTR root(cJSON_Parse(message.c_str()));
    // Text that isn't JSON gives a null root. cJSON's getters and type tests accept null, so such
    // text ends in the same "" as a message without a name or number.
    const cJSON* name = cJSON_GetObjectItem(root.get(), "name");
    const cJSON* number = cJSON_GetObjectItem(root.get(), "seq");
    if (!cJSON_IsString(name) || !cJSON_IsNumber(number)) return "";

    const std::string kind = name->valuestring;
    // valueint would not do: it stops at the largest int, which a time such as 1700000000000
    // exceeds. A fraction is dropped, so 7.9 is answered as 7.
    const double answered = std::trunc(number->valuedouble);  // may be a time in milliseconds
    const cJSON* items = cJSON_GetObjectItem(root.get(), "items");
    const cJSON* items_dat = cJSON_GetObjectItem(root.get(), "items_dat");
    if (kind == "rd" && cJSON_IsArray(items)) return answer_read(items, answered, source);
    // An "rp" is applied just like a "wr", and both are acknowledged. A "wr.ack" matches no branch
    // and gives "", else two peers would acknowledge each other without end.
    if ((kind == "wr" || kind == "rp") && cJSON_IsArray(items_dat))
        return answer_update(items_dat, answered, source);
    return "";
}

std::string DataSync::answer_read(const cJSON* items, double answered, int source) {
    const JSON_PTR reply = new_message("rp", answered);
    cJSON* items_dat = cJSON_AddArrayToObject(reply.get(), "items_dat");
    // Each value once: a peer that repeats a name could ask for more than fits
    // into memory.
    std::set<std::string> names;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, items) {
        if (!cJSON_IsString(item) || !names.insert(item->valuestring).second) continue;
        // Held over both calls, so no other thread that takes the lock can change the value
        // between read_cb and read(). It is taken anew for each name.
        const std::lock_guard lock(mtx_);
        read_cb(item->valuestring, source);
        if (JSON_PTR value = read(item->valuestring))
            add_item(items_dat, item->valuestring, std::move(value));
    }
    return json_text(reply.get());
}

std::string DataSync::answer_update(const cJSON* items_dat, double answered, int source) {
    // |= has no short cut, so items after the first success are still applied. One handled item is
    // enough for the acknowledgment.
    bool any = false;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, items_dat) {
        // Of each item only the first member counts.
        if (cJSON_IsObject(item) && item->child) any |= update(item->child, source);
    }
    return any ? json_text(new_message("wr.ack", answered).get()) : "";
}

// Applies one value of a peer. False: not for us. A value that `change_cb`
// refuses counts as handled.
bool DataSync::update(const cJSON* value, int source) {
    const std::string name = value->string;
    const std::lock_guard lock(mtx_);
    Element* element = find(name);
    // cJSON's types are single bits in the low byte, with flags above it, so a mask can allow
    // several: 24 takes numbers (8) and strings (16), while 16 refuses a number.
    if (!element || !(value->type & 0xFF & element->mask)) return false;

    KIT_LINE("数据对象 %s 更新: %s", name.c_str(), json_text(value).c_str());
    if (change(name, *element, value, source, false)) {
        // Cleared only once change() has accepted the value; after a refusal sync_in_check goes on
        // reporting a must element as waiting.
        element->flag = false;
        store(name, *element);
    }
    return true;
}

}  // namespace ravlo
