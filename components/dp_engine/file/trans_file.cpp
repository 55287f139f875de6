/*
 * Builds the in-memory form of a translation file from its JSON text. trans_file_parse parses the
 * tree and read_file takes it apart: head members, rules, device description, subscriptions,
 * ProData and the read table. A fault in the head, the rules or the read table refuses the whole
 * file; the other parts may be absent or broken. Rules end up in two lists, downward ones found by
 * DP and upward ones by cluster key.
 */
#include "dp_engine/file/trans_file.h"

#include <cstdio>

#include "dp_engine/failure.h"
#include "dp_engine/file/members.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"

namespace {

constexpr size_t RULES_MAX = 100;  // in each direction
constexpr int GROUPS_MAX = 50;
// Longer texts are cut to these lengths, not refused.
constexpr size_t PRODUCT_ID_MAX = 16, VERSION_MAX = 15, ATTRIBUTE_NAME_MAX = 15;
constexpr int64_t DIRECT_DOWN = 1, DIRECT_UP = 2;

// --- rules

// By MT_SUB_TYPE_E.
constexpr struct { uint32_t first, last; } ACTIONS[] = {{}, {1, 2}, {3, 6}, {6, 7}};

// Null counts as success, so that a reader can end with the result of missing().
int lacks(const char* key) {
    return key ? DP_ENG_FAIL("dp_engine Json parsing failure %s", key) : 0;
}

// Both sides of a rule name their function this way. MType must be 1, and MName is then the
// function's number; any other kind refuses the rule.
int read_function(const cJSON* side, uint32_t& func_num) {
    constexpr uint32_t BY_NUMBER = 1;
    uint32_t kind = 0;
    if (const char* key = Members(side).number("MType", kind).missing()) return lacks(key);
    if (kind != BY_NUMBER) return DP_ENG_FAIL("dp_engine Json parsing failure %u", BY_NUMBER);
    return lacks(Members(side).number("MName", func_num).missing());
}

int read_cluster_side(const cJSON* side, TRANSITION_NODE_T& rule) {
    if (!cJSON_IsObject(side)) return DP_ENG_FAIL("dp_engine Json parsing failure");
    TRANS_KEY_S& key = rule.key;
    Members members(side);
    members.number("EPID", key.EPID).number("CID", key.CID).number("SType", key.SType);
    if (members.missing()) return lacks(members.missing());
    // This must come before ACTIONS is read, as SType is its index and comes unchecked from the
    // file.
    if (key.SType < MT_COMMAND || key.SType > MT_EVENT)
        return DP_ENG_FAIL("dp_engine transition node not support this type:%d.", key.SType);
    std::string format;
    members.number("SID", key.SID).number("Act", rule.Act).text("MFmt", format);
    if (members.missing()) return lacks(members.missing());
    // The permitted actions depend on SType: in the row {3, 6}, Act 3 and 6 pass while 2 and 7
    // refuse the rule.
    if (rule.Act < ACTIONS[key.SType].first || rule.Act > ACTIONS[key.SType].last)
        return DP_ENG_FAIL("dp_engine Json parsing failure %d", key.SType);
    // MFmt has to be present as a string, but its content is not judged here. A broken list stays
    // in the rule until someone reads or builds by it.
    rule.MFmt = mt_format_parse(std::move(format));
    return read_function(side, rule.cluster_MName);
}

int read_dp_side(const cJSON* side, TRANSITION_NODE_T& rule) {
    if (!cJSON_IsObject(side)) return lacks("DP");
    Members members(side);
    members.number("DPID", rule.DPID).number("DPType", rule.DPType);
    return members.missing() ? lacks(members.missing()) : read_function(side, rule.dp_MName);
}

// A rule without "Exp" is complete and keeps its default. When there is one, a wrong type refuses
// the rule, but bad data does not: expand_parse records that in the mapping's own error.
int read_expand(const cJSON* exp, TRANSITION_NODE_T& rule) {
    if (!exp) return 0;
    uint32_t type = 0;
    std::string data;
    if (const char* key = Members(exp).number("EType", type).text("Data", data).missing())
        return lacks(key);
    // expand_parse relies on this range, because it uses the type as a table index.
    if (type < EXPAND_MAP || type > EXPAND_HEX)
        return DP_ENG_FAIL("dp_engine not support this expand_type:%d.", int(type));
    rule.Exp = expand_parse(EXPAND_TYPE_E(type), std::move(data));
    return 0;
}

int add_rule(const cJSON* item, bool is_down, MATTER_DP_T& file) {
    TRANSITION_NODE_T rule;
    if (read_cluster_side(cJSON_GetObjectItem(item, "Cluster"), rule) != 0 ||
        read_dp_side(cJSON_GetObjectItem(item, "DP"), rule) != 0 ||
        read_expand(cJSON_GetObjectItem(item, "Exp"), rule) != 0)
        return OPRT_COM_ERROR;
    // The list is measured before the insertion, so 100 entries fit and a further rule fails the
    // file.
    if ((is_down ? file.down_list.size() : file.up_list.size()) == RULES_MAX)
        return DP_ENG_FAIL("dp_engine more than %zu rules in one direction", RULES_MAX);

    if (is_down) {
        file.down_list.emplace(rule.DPID, rule);
        return 0;
    }
    // try_emplace keeps the first key: when several upward attribute rules carry the same DP, the
    // earliest in the file stands for it. Downward rules, commands and events never enter this
    // map.
    if (rule.key.SType == MT_ATTRIBUTE) file.attribute_of_dp.try_emplace(rule.DPID, rule.key);
    file.up_list.emplace(rule.key, rule);
    return 0;
}

// An element without a numeric Direct is logged and skipped, and one with a number other than 1 or
// 2 is skipped silently. A rule that does have a direction must be readable, or the whole file
// fails. So does a file that leaves both lists empty.
int read_rules(const cJSON* list, MATTER_DP_T& file) {
    PR_DEBUG("dp_engine file trans node num:%d.", cJSON_GetArraySize(list));
    for (const cJSON* item = list->child; item; item = item->next) {
        const std::optional<int64_t> direct = trans_number(item, "Direct");
        if (!direct) PR_ERR("dp_engine transition json element error, next one.");
        if (direct == DIRECT_DOWN && add_rule(item, true, file) != 0)
            return DP_ENG_FAIL("dp_engine prepare down transition_node fail");
        if (direct == DIRECT_UP && add_rule(item, false, file) != 0)
            return DP_ENG_FAIL("dp_engine prepare up transition_node fail");
    }
    return file.down_list.empty() && file.up_list.empty() ? OPRT_COM_ERROR : 0;
}

// --- subscriptions

int subscription_fault(const cJSON* item, const char* missing) {
    // Tested first, because an element that is no object also lacks every key, and the log should
    // name the real cause.
    if (!cJSON_IsObject(item))
        return DP_ENG_FAIL(
            "dp_engine Prepare subscribe_list fail. array_element is not a json obj.");
    return missing ? DP_ENG_FAIL("dp_engine Prepare subscribe_list fail. %s", missing) : 0;
}

int read_member(const cJSON* item, MT_SUB_MEMBER_T& member) {
    Members members(item);
    members.number("EPID", member.EPID).number("CID", member.CID).number("SID", member.SID);
    return subscription_fault(item, members.missing());
}

int read_group(const cJSON* item, MT_SUB_GROUP_T& group) {
    int count = 0;
    const cJSON* list = nullptr;
    Members members(item);
    members.number("Cnt", count).number("Min", group.Min).number("Max", group.Max);
    members.number("SType", group.SType).array("Member", list);
    if (members.missing()) return subscription_fault(item, members.missing());
    // `list` may be dereferenced only after the missing() test above, since it is null when the
    // key is absent.
    if (!list->child) return DP_ENG_FAIL("dp_engine subscribe_list node_num is empty.");
    // Cnt must match the members present: Cnt 2 with three members refuses the group.
    if (cJSON_GetArraySize(list) != count) return subscription_fault(item, "Cnt");
    // Commands cannot be subscribed to.
    if (group.SType != MT_ATTRIBUTE && group.SType != MT_EVENT)
        return subscription_fault(item, "SID");
    return trans_read_all(list, group.members, read_member);
}

// No "SList" is a normal case and gives 0 with no groups.
int read_subscriptions(const cJSON* root, MT_SUB_LIST_T& groups) {
    const cJSON* list = nullptr;
    if (const char* key = Members(root).array("SList", list).missing()) {
        PR_DEBUG("dp_engine Get %s from trans_file fail.", key);
        return 0;
    }
    const int count = cJSON_GetArraySize(list);
    if (count == 0) return DP_ENG_FAIL("dp_engine subscribe_list list_num is empty.");
    if (count > GROUPS_MAX) return DP_ENG_FAIL("dp_engine subscribe_list has %d groups", count);
    PR_DEBUG("dp_engine subscribe_list member_num:%d.", count);
    // One broken group leaves the whole list empty, as the groups are handed over only when all of
    // them were read.
    return trans_read_all(list, groups, read_group);
}

// --- the read table

int read_named_attributes(const cJSON* item, MT_READ_TABLE_T& table) {
    if (!cJSON_IsObject(item))
        return DP_ENG_FAIL("dp_engine Prepare read_table fail. array_element is not a json obj.");
    // One record is reused for all attributes of this element. EPID and CID are set once, the loop
    // overwrites the rest, and each push_back stores a copy, so an element with three AIDs gives
    // three rows.
    MT_READ_ITEM_T entry;
    const cJSON* list = nullptr;
    Members members(item);
    members.number("EPID", entry.EPID).number("CID", entry.CID).array("AIDs", list);
    if (const char* key = members.missing())
        return DP_ENG_FAIL("dp_engine Prepare read_table fail. %s", key);
    if (!list->child)
        return DP_ENG_FAIL("dp_engine json_file read_table one_attr_list_num is empty.");
    PR_DEBUG("dp_engine json_file read_table one_attr_list_num:%d.", cJSON_GetArraySize(list));

    for (const cJSON* attr = list->child; attr; attr = attr->next) {
        if (!cJSON_IsObject(attr))
            return DP_ENG_FAIL("dp_engine Prepare read_table fail. attr_array is not a json obj.");
        Members own(attr);
        own.number("AID", entry.AID).number("AType", entry.AType);
        if (const char* key = own.text("AName", entry.AName, ATTRIBUTE_NAME_MAX).missing())
            return DP_ENG_FAIL("dp_engine Prepare read_table attrid fail. %s", key);
        table.push_back(entry);
    }
    return 0;
}

int read_read_table(const cJSON* root, MT_READ_TABLE_T& table) {
    int32_t room = 0;
    const cJSON* list = nullptr;
    if (const char* key = Members(root).number("MTRTNum", room).array("MTRT", list).missing()) {
        PR_DEBUG("dp_engine json_file without %s.", key);
        return 0;
    }
    // A count of 0 or less switches the table off, whatever MTRT holds; even an empty array is
    // then no fault.
    if (room <= 0) {
        PR_DEBUG("dp_engine json_file real_read_table %d.", room);
        return 0;
    }
    if (!list->child) return DP_ENG_FAIL("dp_engine json_file read_table is empty.");
    PR_DEBUG("dp_engine json_file read_table list_num:%d.", cJSON_GetArraySize(list));
    for (const cJSON* item = list->child; item; item = item->next)
        if (read_named_attributes(item, table) != 0) return OPRT_COM_ERROR;
    // MTRTNum limits the attributes, not the elements of MTRT: with 4, two elements of two
    // attributes fit, and two of three fail the file. Fewer than the limit is fine.
    if (table.size() > size_t(room))
        return DP_ENG_FAIL("dp_engine read_table has %zu attributes, not %d", table.size(), room);
    return 0;
}

// --- the whole

int read_file(const cJSON* root, MATTER_DP_T& file) {
    const cJSON* rules = nullptr;
    Members head(root);
    head.number("VID", file.VID).number("MPID", file.MPID).text("TPID", file.TPID, PRODUCT_ID_MAX);
    head.text("FVer", file.FVer, VERSION_MAX).text("EVer", file.EVer, VERSION_MAX);
    // The calls on `head` are chained to one check, so the first absent key in the order above is
    // the one logged, and each of these members is required.
    if (const char* key = head.array("ClusterDP", rules).missing()) {
        PR_ERR("ty_cJSON_GetObjectItem error,str: %s.", key);
        return DP_NO_KEY;
    }
    // A fresh reader whose result is dropped: PS is optional and keeps its default when absent.
    Members(root).number("PS", file.PS);
    if (const int ret = read_rules(rules, file); ret != 0) return ret;

    // A missing or broken description gives none and does not stop the file.
    file.mt_des = mt_des_parse(root);
    (void)read_subscriptions(root, file.subscribe_list);  // the file serves without them
    // ProData is JSON inside a JSON string, so it is parsed a second time. Its faults stay in its
    // own tables and do not reach the result here.
    if (std::string text; !Members(root).text("ProData", text).missing())
        file.pro_data = pro_data_parse(std::move(text));
    else
        PR_DEBUG("dp_engine Get %s from trans_file_json fail.", "ProData");
    return read_read_table(root, file.read_table);
}

}  // namespace

// Upper-case hexadecimal, padded with zeros: EPID 1, CID 6, SType 2 and SID 0 give
// "0001_00000006_02_00000000".
std::string TRANS_KEY_S::text() const {
    return uni_format("%04X_%08X_%02X_%08X", EPID, CID, SType, SID);
}

int trans_file_parse(std::string_view text, std::string_view file_key, TRANS_FILE_PTR& out) {
    // A string_view need not end in a zero, which cJSON_Parse depends on, hence the copy. The tree
    // does not refer to it afterwards.
    const JSON_PTR root(cJSON_Parse(std::string(text).c_str()));
    if (!root) {
        PR_ERR("parse cJSON fail.");
        return OPRT_BAD_JSON;
    }
    // The record is filled behind a local pointer and handed over only when complete. After a
    // failure, `out` still holds what the caller had, and the half-read record is freed.
    auto file = std::make_shared<MATTER_DP_T>();
    file->file_key = file_key;
    if (const int ret = read_file(root.get(), *file); ret != 0) {
        PR_ERR("dp_engine file to struct fail.%d", ret);
        return ret;
    }
    out = std::move(file);
    return 0;
}
