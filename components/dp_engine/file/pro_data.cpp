/*
 * Parses the radio side's text into four tables and answers lookups on the endpoint table. The
 * tables are read independently, each with its own error code, so that one can fail while the
 * others serve. Endpoints are read leniently, and their gaps show up only in a lookup that needs
 * the member. The lookups go through all_have first, which is what allows them to dereference the
 * optional members afterwards.
 */
#include "dp_engine/file/pro_data.h"

#include <algorithm>

#include "dp_engine/failure.h"
#include "dp_engine/file/members.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"

namespace {

int lacks(const char* key) {
    if (!key) return 0;
    PR_ERR("ty_cJSON_GetObjectItem error,str:%s.", key);
    return DP_NO_KEY;
}

// --- reading

int read_endpoint(const cJSON* item, ZG_EP_ITEM_T& ep) {
    // A missing number leaves the member empty and does not break the table. A present one is cut
    // to 8 bits, so 257 is stored as 1.
    ep.EPID = trans_number(item, "EPID");
    ep.GIndx = trans_number(item, "GIndx");
    const cJSON* dps = nullptr;
    if (Members(item).array("DPIDs", dps).missing()) return 0;
    (void)trans_read_all(dps, ep.DPIDs, [](const cJSON* dp, uint8_t& id) {  // or it stays empty
        return lacks(Members(dp).number("ID", id).missing());
    });
    return 0;
}

int _DP_ENGINE_parse_read_table_data(const cJSON* item, ZG_READ_ITEM_T& read) {
    int count = 0;
    const cJSON* ids = nullptr;
    Members members(item);
    members.number("CID", read.c_id).number("EPID", read.d_ep).number("Num", count);
    if (const char* key = members.array("AIDs", ids).missing()) return lacks(key);
    // Num must agree with the real length of AIDs: Num 3 with two ids breaks the whole read table,
    // while Num 0 with an empty array is accepted.
    if (cJSON_GetArraySize(ids) != count) {
        PR_ERR("read table json is error!!! real_attrs_num[%d] != attrs_num[%d].",
               cJSON_GetArraySize(ids), count);
        return DP_NO_KEY;
    }
    // The ids are bare numbers here, unlike DPIDs, whose elements are objects with an "ID". The
    // first element that is no number breaks the table.
    return trans_read_all(ids, read.read_attr, [](const cJSON* given, uint16_t& id) {
        const std::optional<int64_t> number = trans_number(given);
        id = uint16_t(number.value_or(0));
        return number ? 0 : lacks("AIDs");
    });
}

// Val is only required to be a string; its digits are not checked here.
int _parse_write_table_json(const cJSON* item, ZG_WRITE_ITEM_T& write) {
    Members members(item);
    members.number("CID", write.c_id).number("EPID", write.d_ep).number("AID", write.a_id);
    return lacks(members.number("AType", write.type).text("Val", write.val).missing());
}

int _parse_cfg_rep_table_json(const cJSON* item, ZG_REP_ITEM_T& report) {
    Members members(item);
    members.number("EPID", report.d_ep).number("CID", report.c_id).number("AID", report.a_id);
    members.number("Min", report.min).number("Max", report.max).number("Type", report.type);
    return lacks(members.text("Val", report.val).missing());
}

// Only `key` is looked up in the JSON; the other two are printed.
struct TABLE_NAMES_S {
    const char* key;
    const char* counted;  // for the log, as the next
    const char* broken;
};
// The endpoints need no text for a broken table, since read_endpoint never refuses an element.
constexpr TABLE_NAMES_S ENDPOINTS = {"EPs", "eps table num:", ""},
                        READS = {"RTable",
                                 "read table num:", "_DP_ENGINE_parse_read_table_data error."},
                        WRITES = {"WTable", "Write table num:", " _parse_write_table_json error."},
                        REPORTS = {"CTable",
                                   "report table num:", "_parse_cfg_rep_table_json error."};

template <class ITEM>
ZG_TABLE_T<ITEM> read_table(const cJSON* root, const TABLE_NAMES_S& names,
                            int (*read)(const cJSON*, ITEM&)) {
    const cJSON* list = nullptr;
    if (Members(root).array(names.key, list).missing()) {
        PR_DEBUG("ty_cJSON_GetObjectItem error,str:%s", names.key);
        return {DP_NO_KEY};
    }
    PR_DEBUG("%s%d.", names.counted, cJSON_GetArraySize(list));
    ZG_TABLE_T<ITEM> table;
    // trans_read_all hands over its records only when every element was accepted, so a table with
    // an error has no items, not half of them.
    table.error = trans_read_all(list, table.items, read);
    if (table.error != 0) PR_ERR("%s", names.broken);
    return table;
}

// --- lookups

using EP_MEMBER = std::optional<uint8_t> ZG_EP_ITEM_T::*;

int all_have(const ZG_PRO_DATA_T& data, EP_MEMBER member) {
    // Three failures are told apart: no text at all, an endpoint without the member, and the
    // table's own error. A text that was no JSON ends in the third, because its tables keep their
    // initial OPRT_COM_ERROR and have no items to loop over.
    if (!data.text) return DP_ENG_FAIL("dp_engine get zigbee pro data error.");
    for (const ZG_EP_ITEM_T& ep : data.EPs.items)
        if (!(ep.*member)) return lacks(member == &ZG_EP_ITEM_T::EPID ? "EPID" : "GIndx");
    return data.EPs.error;
}

int last_with_dp(const ZG_PRO_DATA_T& data, uint8_t dpid, EP_MEMBER member, uint8_t& out) {
    if (const int ret = all_have(data, member); ret != 0) return ret;
    std::optional<uint8_t> found;
    for (const ZG_EP_ITEM_T& ep : data.EPs.items) {
        // One endpoint without DPs fails the lookup for every DP, even when an earlier endpoint
        // has already matched.
        if (ep.DPIDs.empty()) {
            PR_ERR("dpids_num is no correct");
            return DP_NO_KEY;
        }
        // The search goes on after a match, so the last one wins: if endpoints 1 and 2 both list
        // DP 5, the answer for EPID is 2. `out` is written only on success.
        if (std::ranges::count(ep.DPIDs, dpid)) found = ep.*member;
    }
    if (!found) return OPRT_COM_ERROR;
    out = *found;
    return 0;
}

}  // namespace

ZG_PRO_DATA_T pro_data_parse(std::string text) {
    PR_DEBUG("dp_engine get zigbee pro_data :%s", uni_printable(text).c_str());
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        PR_ERR("Json is null.");
        // The text is kept although it is no JSON, and the four tables stay at their initial
        // error. Lookups then fail with -1, not DP_NO_KEY.
        return {std::move(text)};
    }
    return {std::move(text), read_table(root.get(), ENDPOINTS, read_endpoint),
            read_table(root.get(), READS, _DP_ENGINE_parse_read_table_data),
            read_table(root.get(), WRITES, _parse_write_table_json),
            read_table(root.get(), REPORTS, _parse_cfg_rep_table_json)};
}

int pro_data_ep_of_dp(const ZG_PRO_DATA_T& data, uint8_t dpid, uint8_t& endpoint) {
    const int ret = last_with_dp(data, dpid, &ZG_EP_ITEM_T::EPID, endpoint);
    if (ret == 0)
        PR_DEBUG("dp_engine Get ep by dpid success, dpid:%d ep:%d", dpid, endpoint);
    else
        PR_ERR("dp_engine Get ep by dpid fail, dpid:%d", dpid);
    return ret;
}

int pro_data_grp_index_of_dp(const ZG_PRO_DATA_T& data, uint8_t dpid, uint8_t& index) {
    const int ret = last_with_dp(data, dpid, &ZG_EP_ITEM_T::GIndx, index);
    if (ret == 0)
        PR_DEBUG("dp_engine Get grp_index by dpid success, dpid:%d ep:%d", dpid, index);
    else
        PR_ERR("dp_engine Get grp_index by dpid fail, dpid:%d", dpid);
    return ret;
}

int pro_data_endpoints(const ZG_PRO_DATA_T& data, std::vector<uint8_t>& endpoints) {
    // Only EPID is needed, so endpoints with empty DPIDs or no GIndx still count here.
    if (const int ret = all_have(data, &ZG_EP_ITEM_T::EPID); ret != 0) {
        PR_ERR("dp_engine Get eps fail.");
        return ret;
    }
    // Cleared only after the check, so a failed call leaves the caller's list as it was. The order
    // is that of first appearance: 1, 2, 1 gives 1, 2.
    endpoints.clear();
    for (const ZG_EP_ITEM_T& ep : data.EPs.items)
        if (!std::ranges::count(endpoints, *ep.EPID)) endpoints.push_back(*ep.EPID);
    PR_DEBUG("dp_engine Get eps success, ep_cnt:%zu.", endpoints.size());
    return 0;
}

int pro_data_grp_indexes(const ZG_PRO_DATA_T& data, uint8_t endpoint, std::vector<int>& indexes) {
    // Both members must be present on every endpoint, not just on those that match, before either
    // is dereferenced below.
    for (const EP_MEMBER needed : {&ZG_EP_ITEM_T::EPID, &ZG_EP_ITEM_T::GIndx}) {
        if (const int ret = all_have(data, needed); ret != 0) {
            PR_ERR("dp_engine Get grpindex fail.");
            return ret;
        }
    }
    indexes.clear();
    // Unlike the endpoint list, repeated indexes are kept. When no endpoint matches, the result is
    // an empty list and 0.
    for (const ZG_EP_ITEM_T& ep : data.EPs.items)
        if (*ep.EPID == endpoint) indexes.push_back(*ep.GIndx);
    PR_DEBUG("dp_engine Get grpindex success, indexs_cnt:%zu.", indexes.size());
    return 0;
}
