/*
 * Turns standard DPs into the JSON object that a device takes. The DPs are first widened by those
 * that their strategies name, then each is converted for the product entries that bear its code,
 * and the results are written as text. DPs that already carry the device's own numbers are only
 * checked against the schema. Both ways gather their results through put() and end in write(), so
 * a number occurs once and the last check of types stands in one place. The caller's string is set
 * only on success.
 */
#include "svc_ctrl_center/traffic/compose.h"

#include <algorithm>

#include "runtime/json_shown.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/dp_strategy.h"

namespace {

using ENTRY = RORI_CTRL_STD_DP_CFG_S;
using STD_DPS = std::span<const TY_CTRL_STD_DP_S>;

bool has_code(STD_DPS dps, std::string_view std_code) {
    return std::ranges::find(dps, std_code, &TY_CTRL_STD_DP_S::std_code) != dps.end();
}

// --- related DPs

bool needs_others(const RORI_CTRL_PROD_STD_S& prod, STD_DPS dps) {
    // One missing partner is enough. If the entry of DP 1 relates to DP 2 and only the code of 1
    // is given, this is true; with both codes given it is false, and the caller's own values go
    // out without any expansion.
    for (const ENTRY& entry : prod.entries) {
        if (!has_code(dps, entry.std_code)) continue;
        for (const ENTRY& other : prod.entries)
            if (std::ranges::count(entry.relate_dp, other.dp_id) && !has_code(dps, other.std_code))
                return true;
    }
    return false;
}

// The DP codes that go together, with their values; null for an entry that stands alone.
JSON_PTR relations_of(const std::string& pid, const ENTRY& entry, size_t index) {
    if (entry.relate_dp.empty()) return nullptr;
    JSON_PTR strategy = entry.fun_strategy ? ctrl_parse(*entry.fun_strategy) : nullptr;
    // An object without members is refused as well, so a result that isn't null has at least one
    // item. The caller must keep the result while it walks the items, since it owns them.
    if (cJSON_IsObject(strategy.get()) && strategy->child) return strategy;
    PR_DEBUG("pid:%s std_code:%s idx:%zu %s", pid.c_str(), uni_printable(entry.std_code).c_str(),
             index,
             !entry.fun_strategy ? "fun_strategy is null"
             : !strategy         ? "json parse fun_strategy err"
                                 : "strategy_json arr is 0");
    return nullptr;
}

// Goes through the given DPs in order and builds a new list. A DP that an earlier strategy has
// already brought in, with the same code, type and value, is marked as used and isn't expanded
// again.
class Expansion final {
public:
    Expansion(const RORI_CTRL_PROD_STD_S& prod, STD_DPS dps)
        : prod_(prod), dps_(dps), used_(dps.size()) {}

    std::vector<TY_CTRL_STD_DP_S> run() {
        for (size_t i = 0; i < dps_.size(); ++i)
            if (!used_[i]) expand(i);
        // The list is moved out, so run() serves once for each object.
        return std::move(out_);
    }

private:
    void copy(size_t i) {
        // A DP with several entries may come here once for each of them, and is still added only
        // once.
        if (!used_[i]) out_.push_back(dps_[i]);
        used_[i] = true;
    }

    void expand(size_t i) {
        const auto indexes = rori_ctrl_get_std_idxs_by_std_code(dps_[i].std_code, prod_);
        // A code that the product lacks is kept, so that the list doesn't get shorter; the
        // composition skips it later with a warning.
        if (indexes.empty()) copy(i);
        for (const size_t index : indexes) {
            const JSON_PTR relations = relations_of(prod_.pid, prod_.entries[index], index);
            // With relations the DP isn't copied here. It enters the list when the strategy names
            // it, at the place that the strategy gives it among the others.
            if (!relations) copy(i);
            for (const cJSON* item = relations ? relations->child : nullptr; item;
                 item = item->next)
                add_related(i, item);
        }
    }

    void add_related(size_t i, const cJSON* item) {
        const std::optional<size_t> index = rori_ctrl_get_std_idx_by_dp_code(item->string, prod_);
        if (!index) {
            PR_DEBUG("pid:%s dp_data[%zu]:%s relate std_cod:%s not find, continue.",
                     prod_.pid.c_str(), i, dps_[i].std_code.c_str(),
                     uni_printable(item->string).c_str());
            return;
        }
        const ENTRY& target = prod_.entries[*index];
        // For the DP being expanded the caller's value counts, not the one that the strategy holds
        // for it.
        if (target.std_code == dps_[i].std_code) return copy(i);

        TY_CTRL_STD_DP_S related = {target.std_code, target.prop_tp};
        // A code that is already in the list keeps its value. The type is checked before the value
        // is read, because rori_ctrl_dp_value_set reports success for types above bitmap without
        // taking anything.
        if (has_code(out_, target.std_code) || target.prop_tp > PROP_BITMAP ||
            rori_ctrl_dp_value_set(related.std_type, related.value, item))
            return;
        // A later DP that is equal in code, type and value is already represented. One with
        // another value stays unmarked: if the strategy adds "white" and the caller gives "colour"
        // further on, "colour" is copied after it and wins in put().
        for (size_t later = i + 1; later < dps_.size(); ++later)
            if (dps_[later] == related) used_[later] = true;
        out_.push_back(std::move(related));
    }

    // The product is held by reference and the DPs as a view, so both must outlive the object.
    const RORI_CTRL_PROD_STD_S& prod_;
    const STD_DPS dps_;
    std::vector<bool> used_;  // it is in `out_`
    std::vector<TY_CTRL_STD_DP_S> out_;
};

// --- the text

int convert(const RORI_CTRL_PROD_STD_S& prod, const ENTRY& entry, const TY_CTRL_DP_VALUE& value,
            bool alternative, const RORI_DEV_DATA_S* dev, TY_CTRL_DP_VALUE& own) {
    TY_STRATEGY_PARAM_S param = {{}, entry.prop_tp, entry.dp_tp, TY_STRATEGY_TO_DEV, &prod, dev};
    // If neither strategy applies, the value of the strategy stays empty and the conversion has
    // only its code to go by.
    if (entry.fun_strategy)
        param.strategy_value = *entry.fun_strategy;
    else if (alternative && entry.stat_strategy)
        param.strategy_value = *entry.stat_strategy;
    const int ret = rori_strategy_code_convert(entry.strategy_code, param, value, own);
    // Where no conversion is found, the value passes unchanged, but only if the standard type and
    // the device's type are the same. Otherwise the caller gets the error and leaves the entry
    // out.
    if (ret != OPRT_NOT_FOUND || entry.prop_tp != entry.dp_tp) return ret;
    own = value;
    return OPRT_OK;
}

void put(std::vector<TY_CTRL_CUSTOM_DP_S>& dps, TY_CTRL_CUSTOM_DP_S dp) {
    // The later value takes the place of the earlier one. From 1:true, 2:5, 1:false comes 1:false,
    // 2:5.
    const auto it = std::ranges::find(dps, dp.dp_id, &TY_CTRL_CUSTOM_DP_S::dp_id);
    if (it == dps.end())
        dps.push_back(std::move(dp));
    else
        *it = std::move(dp);
}

bool is_of_type(const TY_CTRL_DP_VALUE& value, TY_CTRL_PROP_TP type) {
    // Compares which alternative of the variant is held, not the value. A number thus fits both
    // value and bitmap, and a text both string and enum.
    return value.index() == rori_ctrl_dp_value_zero(type).index();
}

// Such a text is sent all the same: the device may know more than its description.
bool is_unknown_enum(TY_CTRL_PROP_TP type, const TY_CTRL_DP_VALUE& value,
                     const TY_CTRL_PROP_S& prop) {
    // A value that isn't a text gives null here, so the answer is false and nothing is thrown.
    const auto* text = std::get_if<std::string>(&value);
    return type == PROP_ENUM && text && rori_ctrl_enum_index(prop.pp_enum, *text) < 0;
}

std::string text_of(const TY_CTRL_DP_VALUE& value) {
    if (const auto* on = std::get_if<bool>(&value)) return *on ? "true" : "false";
    if (const auto* number = std::get_if<int32_t>(&value)) return std::to_string(*number);
    // What is neither bool, number nor text would throw here, so write() checks the type of each
    // value before it calls this.
    return json_quoted(std::get<std::string>(value));
}

int write(std::span<const TY_CTRL_CUSTOM_DP_S> dps, std::string& json) {
    std::string text;
    for (const TY_CTRL_CUSTOM_DP_S& dp : dps) {
        // One bad DP ends the whole text, and `json` keeps what it had. The check also covers
        // values that a conversion has just produced.
        if (dp.type > PROP_BITMAP || !is_of_type(dp.value, dp.type)) {
            PR_ERR("dparr[%d] type invalid %d", int(&dp - dps.data()), dp.type);
            return dp.type > PROP_BITMAP ? OPRT_COM_ERROR : OPRT_INVALID_PARM;
        }
        // The text is empty only before the first DP, which opens the brace; the others begin with
        // a comma. 1:true and 2:"white" give {"1":true and then ,"2":"white", and the closing
        // brace follows after the loop.
        text +=
            (text.empty() ? "{\"" : ",\"") + std::to_string(dp.dp_id) + "\":" + text_of(dp.value);
    }
    if (text.empty()) {
        PR_ERR("no vaild dp need report.");
        return OPRT_CTRL_NO_VALID_DP;
    }
    json = text + '}';
    PR_TRACE("dp compo:%s", json_shown(R"({"dps":)" + json + '}').c_str());
    return OPRT_OK;
}

}  // namespace

int rori_ctrl_dp_relation_expand(const RORI_CTRL_PROD_STD_S& prod, STD_DPS dps,
                                 std::vector<TY_CTRL_STD_DP_S>& expanded) {
    std::vector<TY_CTRL_STD_DP_S> out(dps.begin(), dps.end());
    if (needs_others(prod, dps)) out = Expansion(prod, dps).run();
    // Relations may lengthen the list but must not shorten it. It gets shorter when, for instance,
    // the only DP given is not named by its own strategy and nothing else could be added for it.
    if (out.size() < dps.size()) {
        PR_ERR("related_cnt:%zu is too small than cnt:%zu", out.size(), dps.size());
        return OPRT_INVALID_PARM;
    }
    expanded = std::move(out);
    return OPRT_OK;
}

int rori_ctrl_dp_composition(const RORI_CTRL_PROD_STD_S& prod, STD_DPS dps, bool alternative,
                             std::string& json, const RORI_DEV_DATA_S* dev) {
    const auto is_meant = [&](const ENTRY& entry) { return has_code(dps, entry.std_code); };
    const auto is_sound = [](const TY_CTRL_STD_DP_S& dp) {
        return is_of_type(dp.value, dp.std_type);
    };
    // One code that the product knows is enough, as the others are skipped below, but one value of
    // the wrong kind refuses the whole command. An empty list fails too, since then no entry is
    // meant.
    if (std::ranges::none_of(prod.entries, is_meant) || !std::ranges::all_of(dps, is_sound)) {
        PR_ERR("input is invalid");
        return OPRT_INVALID_PARM;
    }
    std::vector<TY_CTRL_STD_DP_S> expanded;
    // A failed expansion doesn't stop the command: the DPs go out as they were given, without
    // their partners.
    if (const int ret = rori_ctrl_dp_relation_expand(prod, dps, expanded)) {
        PR_ERR("rori_ctrl_dp_relation_fill_data err:%d", ret);
        expanded.assign(dps.begin(), dps.end());
    }

    std::vector<TY_CTRL_CUSTOM_DP_S> own_dps;
    for (const TY_CTRL_STD_DP_S& dp : expanded) {
        const std::string code = uni_printable(dp.std_code);
        const auto indexes = rori_ctrl_get_std_idxs_by_std_code(dp.std_code, prod);
        if (indexes.empty())
            PR_WARN("pid:%s dparr[%d]:%s not find, continue.", prod.pid.c_str(),
                    int(&dp - expanded.data()), code.c_str());
        // One standard code may belong to several entries, and each then yields a DP with its own
        // number.
        for (const size_t index : indexes) {
            const ENTRY& entry = prod.entries[index];
            TY_CTRL_CUSTOM_DP_S own = {entry.dp_id, entry.dp_tp};
            // The strategy converts from the entry's standard type, so a DP of another type must
            // not reach it. A failure drops only this entry; if no entry is left, write() returns
            // -944.
            const int ret = entry.prop_tp == dp.std_type
                                ? convert(prod, entry, dp.value, alternative, dev, own.value)
                                : OPRT_CTRL_DP_TYPE_DIFFERS;
            if (ret != OPRT_OK) {
                PR_WARN("pid:%s std_code:%s dp_id:%d convert error: %d", prod.pid.c_str(),
                        code.c_str(), entry.dp_id, ret);
                continue;
            }
            if (is_unknown_enum(dp.std_type, dp.value, entry.prop))
                PR_WARN("code: %s enum: %s not find", code.c_str(), text_of(dp.value).c_str());
            put(own_dps, std::move(own));
        }
    }
    return write(own_dps, json);
}

int rori_ctrl_dp_schema_composition(const TY_CTRL_SCHEMA_S& schema,
                                    std::span<const TY_CTRL_CUSTOM_DP_S> dps, std::string& json) {
    // An empty list is -2, while a list in which the schema knows no number gets as far as write()
    // and gives -944.
    if (dps.empty()) {
        PR_ERR("input is invalid");
        return OPRT_INVALID_PARM;
    }
    std::vector<TY_CTRL_CUSTOM_DP_S> known;
    for (const TY_CTRL_CUSTOM_DP_S& dp : dps) {
        const TY_CTRL_SCHEMA_DP_S* described = schema.find_dp(dp.dp_id);
        if (!described) {
            PR_WARN("dparr[%d]:%u not find, continue.", int(&dp - dps.data()), dp.dp_id);
            continue;
        }
        // A wrong type ends the call, unlike an unknown number. Types above bitmap pass here so
        // that write() can refuse them with its own code.
        if (dp.type <= PROP_BITMAP && dp.type != described->prop_tp)
            return OPRT_CTRL_DP_TYPE_DIFFERS;
        if (is_unknown_enum(dp.type, dp.value, described->prop))
            PR_WARN("dp_id: %u enum: %s not find", dp.dp_id, text_of(dp.value).c_str());
        put(known, dp);
    }
    return write(known, json);
}

int rori_ctrl_dp_strategy_value_get(const std::string& dp_code, TY_CTRL_PROP_TP type,
                                    std::string_view fun_strategy, TY_CTRL_DP_VALUE& dp_value) {
    if (dp_code.empty() || fun_strategy.empty()) {
        PR_ERR("%s null", dp_code.empty() ? "dp_code" : "fun_strategy");
        return OPRT_INVALID_PARM;
    }
    const JSON_PTR strategy = ctrl_parse(fun_strategy);
    if (!strategy) {
        PR_ERR("json parse fun_strategy err");
        return OPRT_BAD_JSON;
    }
    // cJSON compares the names without regard to case.
    const cJSON* item = cJSON_GetObjectItem(strategy.get(), dp_code.c_str());
    if (item && rori_ctrl_dp_value_set(type, dp_value, item) == OPRT_OK) return OPRT_OK;
    PR_ERR("get enum %s error", uni_printable(dp_code).c_str());
    return OPRT_BAD_JSON;
}
