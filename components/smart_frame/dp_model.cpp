/*
 * Turns a schema's JSON into an immutable description, builds device records on it and finds
 * records and DPs by id. Parsing goes from the array to its entries to their properties, and the
 * first error ends it, with the caller's output untouched. A record takes its DPs from the schema
 * in the same order, so one table of places serves both. Lookups go through get_dev_cntl, which
 * answers for the gateway itself and asks the registered callback for other ids; a device's mutex
 * is taken only after that.
 */
#include "smart_frame/dp_model.h"

#include <algorithm>
#include <charconv>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_ptr.h"
#include "runtime/listeners.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_value.h"

namespace {

// Indices thus run from 0 to 253 at most, fit a uint8_t and can't be mistaken for NO_PLACE.
constexpr int DP_MAX = 254;
constexpr uint8_t NO_PLACE = 255;

// Never destroyed: threads may still use it while the process exits.
Listener<SUBDEV_ADAPTER_CB>& find_subdev() {
    static auto* find = new Listener<SUBDEV_ADAPTER_CB>;
    return *find;
}

// --- schema

int missing(const char* key) {
    // Logs and returns the error in one go, so that a parser can end with `return missing(...)`.
    PR_ERR("get %s null", key);
    return DP_NO_KEY;
}

// Null also for a JSON null, which says as much as no member at all.
const cJSON* member(const cJSON* object, const char* key) {
    const cJSON* item = cJSON_GetObjectItem(object, key);
    return cJSON_IsNull(item) ? nullptr : item;
}

struct WORD_S {
    std::string_view text;  // empty: no such member
    uint8_t code;
};

// The code of a member's text, `other` for one that is not in the list.
template <size_t N>
uint8_t code_of(const cJSON* entry, const char* key, const WORD_S (&words)[N], uint8_t other) {
    const cJSON* item = member(entry, key);
    // A missing member becomes "", which a list may give a code of its own. A member that isn't a
    // string becomes "?", which is in none of the lists, so "stat":5 gives `other`, here 1, while
    // no "stat" gives 0.
    const std::string_view text = !item ? "" : cJSON_IsString(item) ? item->valuestring : "?";
    const auto* word = std::ranges::find(words, text, &WORD_S::text);
    return word == std::end(words) ? other : word->code;
}

// Has no entry for "", since parse_entry refuses an entry without a mode before it looks here.
// Other texts than these two give DP_MODE_WR.
constexpr WORD_S MODES[] = {{"rw", DP_MODE_RW}, {"ro", DP_MODE_RO}};
constexpr WORD_S DP_TYPES[] = {{"", T_OBJ}, {"obj", T_OBJ}, {"raw", T_RAW}};
constexpr WORD_S TRIGGERS[] = {{"", DP_TRIG_PULSE}, {"pulse", DP_TRIG_PULSE}};
constexpr WORD_S STATS[] = {{"", 0}, {"total", 2}};

int parse_bool(const cJSON*, DP_SCHEMA_S&) {
    return 0;
}

int parse_value(const cJSON* property, DP_SCHEMA_S& dp) {
    const cJSON* max = member(property, "max");
    const cJSON* min = member(property, "min");
    if (!max || !min) return missing("property");
    dp.max = max->valueint;
    dp.min = min->valueint;
    // Optional, unlike the limits: without it the scale stays 0.
    if (const cJSON* scale = member(property, "scale")) dp.scale = int16_t(scale->valueint);
    return 0;
}

int parse_maxlen(const cJSON* property, DP_SCHEMA_S& dp) {
    const cJSON* max_len = member(property, "maxlen");
    if (!max_len) return missing("maxlen");
    dp.max_len = max_len->valueint;
    return 0;
}

int parse_enum(const cJSON* property, DP_SCHEMA_S& dp) {
    const cJSON* range = member(property, "range");
    if (!range) return missing("range");
    const cJSON* name = nullptr;
    // The order of the names must be kept, as an enum's value is an index into them. A "range"
    // that is no array, or an empty one, has no children and fails below for want of names.
    cJSON_ArrayForEach(name, range) {
        if (!cJSON_IsString(name)) return missing("array");
        dp.names.emplace_back(name->valuestring);
    }
    return dp.names.empty() ? missing("array size") : 0;
}

int parse_struct(const cJSON* property, DP_SCHEMA_S& dp) {
    return rori_dp_struct_prop_parse(property, dp.spec);
}

int parse_array(const cJSON* property, DP_SCHEMA_S& dp) {
    return rori_dp_array_prop_parse(property, dp.spec);
}

// A new property type needs a row here; parse_property tries them in order and calls the parser of
// the one that matches.
constexpr struct {
    std::string_view name;
    DP_PROP_TP_E type;
    int (*parse)(const cJSON* property, DP_SCHEMA_S& dp);
} PROPERTIES[] = {
    {"bool", PROP_BOOL, parse_bool},       {"value", PROP_VALUE, parse_value},
    {"string", PROP_STR, parse_maxlen},    {"enum", PROP_ENUM, parse_enum},
    {"bitmap", PROP_BITMAP, parse_maxlen}, {"struct", PROP_STRUCT, parse_struct},
    {"array", PROP_ARRAY, parse_array},
};

int parse_property(const cJSON* property, DP_SCHEMA_S& dp) {
    if (!property) return missing("property");
    const cJSON* type = member(property, "type");
    if (!type) return missing("type");
    for (const auto& known : PROPERTIES) {
        // A "type" that isn't a string matches no row, so it ends as DP_BAD_PROPERTY like an
        // unknown name.
        if (!cJSON_IsString(type) || known.name != type->valuestring) continue;
        dp.desc.prop_tp = known.type;
        return known.parse(property, dp);
    }
    return DP_BAD_PROPERTY;
}

int parse_id(const cJSON* entry, uint8_t& id) {
    const cJSON* item = member(entry, "id");
    if (!cJSON_IsNumber(item) && !cJSON_IsString(item)) return missing("id");
    int number = item->valueint;
    if (cJSON_IsString(item)) {
        const std::string_view text = item->valuestring;
        number = 0;  // a text without digits counts as 0
        // Reads the leading digits: "12" and "12a" both give 12. On failure `number` is left
        // alone, hence the 0 set before.
        std::from_chars(text.data(), text.data() + text.size(), number);
    }
    id = uint8_t(number);
    return 0;
}

int parse_entry(const cJSON* entry, DP_SCHEMA_S& dp) {
    DP_DESC_S& desc = dp.desc;
    const int ret = parse_id(entry, desc.id);
    if (ret != 0) return ret;
    if (!member(entry, "mode")) return missing("mode");
    desc.mode = DP_MODE_E(code_of(entry, "mode", MODES, DP_MODE_WR));
    desc.type = DP_TYPE_E(code_of(entry, "type", DP_TYPES, T_FILE));
    desc.trigger = DP_TRIGGER_E(code_of(entry, "trigger", TRIGGERS, DP_TRIG_DIRECT));
    desc.stat = code_of(entry, "stat", STATS, 1);
    const cJSON* route = member(entry, "route");
    if (cJSON_IsNumber(route) && (route->valueint == 1 || route->valueint == 2))
        desc.route = uint8_t(route->valueint);
    // Raw and file DPs need no property; theirs isn't looked at, and `prop_tp` keeps its default.
    return desc.type == T_OBJ ? parse_property(member(entry, "property"), dp) : 0;
}

int parse_entries(const cJSON* root, DEV_SCHEMA_S& schema) {
    // Must come before the loop, which takes NO_PLACE as the sign that an id is still free.
    schema.places.fill(NO_PLACE);
    schema.dps.resize(cJSON_GetArraySize(root));
    const cJSON* entry = root ? root->child : nullptr;
    for (size_t i = 0; i < schema.dps.size(); ++i, entry = entry->next) {
        if (!cJSON_IsObject(entry)) return OPRT_BAD_JSON;
        const int ret = parse_entry(entry, schema.dps[i]);
        if (ret != 0) return ret;
        if (member(entry, "passive")) schema.passive = true;
        uint8_t& place = schema.places[schema.dps[i].desc.id];
        if (place == NO_PLACE) place = uint8_t(i);  // the first of two with one id counts
    }
    return 0;
}

std::shared_ptr<DP_CNTL_S> find_dp(const std::shared_ptr<DEV_CNTL_S>& dev, uint8_t dpid) {
    DP_CNTL_S* dp = dev ? dev->find(dpid) : nullptr;
    if (!dp) return nullptr;
    // Shares the ownership of the device's record but points at the DP inside it, so that holding
    // the DP keeps the whole record alive.
    return {dev, dp};
}

}  // namespace

DEV_CNTL_S::DEV_CNTL_S(std::shared_ptr<const DEV_SCHEMA_S> with_schema)
    : schema(std::move(with_schema)), dps(schema->dps.size()) {
    for (size_t i = 0; i < dps.size(); ++i) {
        dps[i].schema = &schema->dps[i];
        dps[i].dp_desc = schema->dps[i].desc;
    }
}

DP_CNTL_S* DEV_CNTL_S::find(uint8_t dpid) {
    // The table has 256 places, one for each value of a uint8_t, so no range check is needed.
    const uint8_t place = schema->places[dpid];
    return place == NO_PLACE ? nullptr : &dps[place];
}

int gw_device_schema_parse(std::string_view schema, std::shared_ptr<const DEV_SCHEMA_S>& out) {
    const JSON_PTR root(cJSON_ParseWithLength(schema.data(), schema.size()));
    // An empty text gives a null root, which counts as an array of size 0 below and so ends as a
    // schema without DPs. Null from a text that isn't empty is a parse error.
    if (!schema.empty() && !cJSON_IsArray(root.get())) {
        PR_ERR("cjson NULL:%.*s", int(schema.size()), schema.data());
        return OPRT_BAD_JSON;
    }
    const int num = cJSON_GetArraySize(root.get());
    if (num > DP_MAX) {
        PR_ERR("dp num parse err:%d", num);
        return DP_TOO_MANY;
    }

    // Filled apart from `out`, so that a failure halfway leaves the caller's old schema in place.
    auto parsed = std::make_shared<DEV_SCHEMA_S>();
    const int ret = parse_entries(root.get(), *parsed);
    if (ret != 0) {
        PR_ERR("gw_device_schema_parse fail:%d", ret);
        return ret;
    }
    out = std::move(parsed);
    return 0;
}

int gw_create_dev_cntl(std::string_view id, std::string_view schema,
                       std::shared_ptr<DEV_CNTL_S>& out) {
    std::shared_ptr<const DEV_SCHEMA_S> parsed;
    const int ret = gw_device_schema_parse(schema, parsed);
    if (ret != 0) return ret;
    auto dev = std::make_shared<DEV_CNTL_S>(std::move(parsed));
    dev->id = id.substr(0, DEV_ID_LEN);
    out = std::move(dev);
    PR_DEBUG("create dev_cntl Success ");
    return 0;
}

int gw_dup_dev_cntl(const std::shared_ptr<DEV_CNTL_S>& src, std::shared_ptr<DEV_CNTL_S>& out) {
    if (!src) {
        PR_ERR("Invalid Param");
        return OPRT_INVALID_PARM;
    }
    out = std::make_shared<DEV_CNTL_S>(src->schema);
    return 0;
}

int gw_cntl_set_subdev_adapter_cb(SUBDEV_ADAPTER_CB find) {
    find_subdev().set(std::move(find));
    return 0;
}

std::shared_ptr<DEV_CNTL_S> get_dev_cntl(std::string_view id) {
    const auto gw = get_gw_cntl();
    if (!gw->is_init) {
        PR_WARN("gw intf module is not init");
        return nullptr;
    }
    if (id.empty() || id == gw->gw_if.id) return gw->dev_cntl;

    // Works on a copy of the callback, so the call doesn't depend on the registered one staying in
    // place.
    const SUBDEV_ADAPTER_CB find = find_subdev().get();
    return find ? find(id) : nullptr;
}

// Returns a lock that owns nothing, and a null `dev`, when the device isn't found. Otherwise `dev`
// must outlive the lock, whose mutex lies in the record.
std::unique_lock<std::mutex> dev_cntl_hold(std::string_view id, std::shared_ptr<DEV_CNTL_S>& dev) {
    for (;;) {
        dev = get_dev_cntl(id);
        if (!dev) return {};
        std::unique_lock held(dev->send_mtx);
        // The record may have been replaced while this thread waited for the mutex, so it is
        // looked up again. If it differs, `held` unlocks at the end of this round, before `dev`
        // lets go of the old record, and the next round tries the new one.
        if (get_dev_cntl(id) == dev) return held;
    }
}

std::shared_ptr<DP_CNTL_S> get_dev_dp_cntl(std::string_view id, uint8_t dpid) {
    return find_dp(get_dev_cntl(id), dpid);
}

std::shared_ptr<DP_CNTL_S> sf_find_dp_cntl(std::string_view id, uint8_t dpid) {
    if (id.empty() || dpid == 0) {
        PR_ERR("para null");
        return nullptr;
    }
    const auto dev = get_dev_cntl(id);
    if (!dev) {
        PR_ERR("no find dev:%.*s", int(id.size()), id.data());
        return nullptr;
    }
    auto dp = find_dp(dev, dpid);
    if (!dp) PR_ERR("no find dp:%d.", dpid);
    return dp;
}

int get_dev_dp_value(std::string_view id, uint8_t dpid, OBJ_DP_S& out) {
    const auto dev = get_dev_cntl(id);
    // Needs no lock, since find() reads only the immutable schema and the vector's fixed layout.
    const DP_CNTL_S* dp = dev ? dev->find(dpid) : nullptr;
    if (!dp) return OPRT_NOT_FOUND;
    const std::lock_guard lock(dev->mtx);
    // Checked under the same lock as the copy, so that the state and the value belong together.
    if (dp->pv_stat == PV_NONE) return OPRT_NOT_FOUND;
    dp_value_load(*dp, dp->prop, out);
    return 0;
}
