/*
 * Builds a device description from the "MTDes" object of a JSON file, with one reader for each
 * level: endpoints, clusters, then attributes and commands. Failures reported for clusters and
 * endpoints travel up and leave mt_des_parse without a result, whereas read_list drops those of
 * attributes and commands, so a cluster survives them. Members gathers the required keys of an
 * object and names one that is missing. __get_pid_key_from_basic works on a finished description,
 * whose Basic text is itself JSON.
 */
#include "dp_engine/file/description.h"

#include "dp_engine/failure.h"
#include "dp_engine/file/format.h"
#include "dp_engine/file/members.h"

namespace {

int read_default(const cJSON* given, MT_DES_ATTR_T& attr) {
    constexpr int8_t TEXT = 12, BYTES = 16, LAST_INTEGER = 6;
    if (cJSON_IsString(given)) {
        // A text given for another type is ignored, and the attribute is still good.
        if (attr.AType == TEXT || attr.AType == BYTES) attr.default_text = given->valuestring;
        return 0;
    }
    if (cJSON_IsBool(given)) {
        attr.default_number = cJSON_IsTrue(given);
        return 0;
    }
    const std::optional<int64_t> number = trans_number(given);
    const MT_TYPE_S* type = attr.AType <= LAST_INTEGER ? mt_type_find(attr.AType) : nullptr;
    // A size of 0 has to be refused here, because the shifts below would then be by 64 bits, which
    // is undefined.
    if (!number || !type || type->size == 0)
        return DP_ENG_FAIL(
            "dp_engine mt_des prepare cluster attribute fail, attr_type not support %d",
            attr.AType);
    // Shifting up and back cuts the number to the width of its type and extends the sign if there
    // is one. With one byte the shift is 56: 255 becomes -1 when signed, and -1 becomes 255 when
    // unsigned.
    const int unused_bits = 64 - 8 * type->size;
    const uint64_t bits = uint64_t(*number) << unused_bits;
    attr.default_number =
        type->is_signed ? int64_t(bits) >> unused_bits : int64_t(bits >> unused_bits);
    return 0;
}

int read_attribute(const cJSON* item, MT_DES_ATTR_T& attr) {
    if (!cJSON_IsObject(item))
        return DP_ENG_FAIL("dp_engine mt_des prepare cluster attribute fail. get member fail");
    // The type is tried with a Members of its own, so that its absence doesn't count as a missing
    // key below. With a type the default is required too; without one the id is enough.
    const bool has_type = !Members(item).number("AType", attr.AType).missing();
    const cJSON* given = nullptr;
    Members members(item);
    members.number("AID", attr.AID);
    if (has_type) members.any("Adft", given);
    if (const char* key = members.missing())
        return DP_ENG_FAIL("dp_engine mt_des prepare cluster attribute fail, %s", key);
    return has_type ? read_default(given, attr) : 0;
}

int read_command(const cJSON* item, MT_DES_CMD_T& cmd) {
    if (!cJSON_IsObject(item))
        return DP_ENG_FAIL("dp_engine mt_des prepare cluster command fail. get member fail");
    std::string text;
    // MFmt is a text inside the JSON that holds a format of its own, so it needs a second parse.
    if (const char* key = Members(item).number("CmdID", cmd.CmdID).text("MFmt", text).missing())
        return DP_ENG_FAIL("dp_engine mt_des prepare cluster fail, %s", key);
    const MT_FORMAT_S format = mt_format_parse(text);
    if (!format.is_list)
        return DP_ENG_FAIL("dp_engine mt_des prepare cluster command fmt json parse fail");
    if (format.fields.empty())
        return DP_ENG_FAIL(
            "dp_engine mt_des prepare cluster command fmt format error. array_size = %d", 0);
    // Every field of a command has to name both type and length; one without either makes the
    // whole command fail.
    for (const MT_FIELD_S& field : format.fields) {
        if (!field.T)
            return DP_ENG_FAIL("dp_engine mt_des prepare cluster command fmt format error, T");
        if (!field.L)
            return DP_ENG_FAIL("dp_engine mt_des prepare cluster command fmt format error, L");
        cmd.fields.push_back({uint8_t(*field.T), uint8_t(*field.L)});
    }
    return 0;
}

// The cluster is good without it.
template <class T>
void read_list(const cJSON* cluster, const char* key, std::vector<T>& out,
               int (*read)(const cJSON*, T&)) {
    const cJSON* list = nullptr;
    // A missing list is normal and gives only a debug line, with `out` left as it was. An empty
    // one is logged as an error but doesn't fail the cluster either.
    if (Members(cluster).array(key, list).missing()) {
        PR_DEBUG("dp_engine mt_des prepare cluster fail, %s", key);
        return;
    }
    PR_DEBUG(" dp_engine mt_des prepare cluster %s num:%d", key, cJSON_GetArraySize(list));
    if (!list->child) PR_ERR("dp_engine mt_des prepare cluster fail, %s num:%d", key, 0);
    (void)trans_read_all(list, out, read);  // logged
}

int read_cluster(const cJSON* item, MT_DES_CLUSTER_T& cluster) {
    if (!cJSON_IsObject(item))
        return DP_ENG_FAIL("dp_engine mt_des prepare cluster get cluster_element fail");
    Members members(item);
    members.number("CID", cluster.CID).number("CType", cluster.CType).number("FMap", cluster.FMap);
    // The three numbers are required, and they are checked before the lists, which can't make the
    // cluster fail.
    if (const char* key = members.missing())
        return DP_ENG_FAIL("dp_engine mt_des prepare cluster fail, %s", key);
    read_list(item, "AIDs", cluster.attrs, read_attribute);
    read_list(item, "ICmds", cluster.accepted, read_command);
    read_list(item, "OCmds", cluster.generated, read_command);
    return 0;
}

int read_endpoint(const cJSON* item, MT_DES_EP_T& ep) {
    if (!cJSON_IsObject(item))
        return DP_ENG_FAIL(
            "dp_engine prepare mt description fail. array_element is not a json obj.");
    const cJSON* clusters = nullptr;
    Members members(item);
    members.number("EPID", ep.EPID).number("MTDevID", ep.MTDevID).array("CIDs", clusters);
    if (const char* key = members.missing())
        return DP_ENG_FAIL("dp_engine prepare mt description fail. %s", key);
    // An endpoint needs at least one cluster, unlike a cluster, which may have no attributes or
    // commands.
    if (!clusters->child)
        return DP_ENG_FAIL("dp_engine mt_des prepare cluster fail, cluster_num == %d", 0);
    PR_DEBUG(" dp_engine mt_des prepare cluster cluster_num == %d", cJSON_GetArraySize(clusters));
    if (trans_read_all(clusters, ep.clusters, read_cluster) != 0)
        return DP_ENG_FAIL("dp_engine prepare mt description fail. prepare cluster fail");
    return 0;
}

int read_endpoints(const cJSON* list, MT_DES_T& des) {
    // Anything without children stops here, whether an empty array or a plain value, since the
    // caller tests only that "EPs" exists.
    if (!list->child) return DP_ENG_FAIL("dp_engine eps is empty.");
    PR_DEBUG("dp_engine mtDes eps num:%d.", cJSON_GetArraySize(list));
    if (trans_read_all(list, des.EPs, read_endpoint) != 0)
        return DP_ENG_FAIL("dp_engine mtDes prepare fail.");
    return 0;
}

}  // namespace

std::optional<MT_DES_T> mt_des_parse(const cJSON* file) {
    const cJSON* tree = cJSON_GetObjectItem(file, "MTDes");
    // Also covers a missing "MTDes", for which cJSON returns null. That is an expected case and
    // therefore no error in the log.
    if (!cJSON_IsObject(tree)) {
        PR_DEBUG("dp_engine Get %s from trans_file_json fail. Maybe is not a zigbee device.",
                 "MTDes");
        return std::nullopt;
    }
    MT_DES_T des;
    // Without Basic the description is still good; the text stays empty, and only the later search
    // for a pid key fails on it.
    if (const char* key = Members(tree).text("Basic", des.Basic).missing())
        PR_DEBUG("dp_engine prepare mt description fail. %s", key);
    const cJSON* endpoints = cJSON_GetObjectItem(tree, "EPs");
    // A description may lack "EPs" altogether, but endpoints that are present and can't be read
    // discard all of it.
    if (endpoints && read_endpoints(endpoints, des) != 0) return std::nullopt;
    return des;
}

int __get_pid_key_from_basic(const MT_DES_T& des, std::string& pid_key) {
    // Frees the tree on every return, which is why the key is copied into a string of its own.
    const JSON_PTR basic(cJSON_Parse(des.Basic.c_str()));
    if (!cJSON_IsArray(basic.get())) return DP_ENG_FAIL("dp_engine pid_key json parse fail");
    std::string found;
    for (const cJSON* element = basic->child; element; element = element->next) {
        if (!cJSON_IsObject(element)) return DP_ENG_FAIL("get pid_key fail 111");
        const cJSON* keys = nullptr;
        // Elements without a "pidKey" array are passed over, but one that is no object ends the
        // search with an error.
        if (Members(element).array("pidKey", keys).missing()) continue;
        for (const cJSON* item = keys->child; item; item = item->next) {
            if (!cJSON_IsObject(item)) return DP_ENG_FAIL("get pid_key fail 333");
            // Each text read replaces the one before, across all elements, so the last one counts.
            // A missing "str" is not an error by itself.
            Members(item).text("str", found);
        }
    }
    if (found.empty()) return DP_ENG_FAIL("get pid_key fail 444");
    // Set only on success; after a failure the caller's string is unchanged.
    pid_key = found;
    return 0;
}
