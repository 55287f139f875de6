#include "dp_engine/translate/transition_engine.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <ranges>

#include "dp_engine/convert/functions.h"
#include "dp_engine/convert/transition_engine_expand.h"
#include "dp_engine/failure.h"
#include "dp_engine/translate/transition_engine_com_protocol.h"
#include "runtime/bytes.h"
#include "runtime/json_ptr.h"

namespace {

using RULE = TRANSITION_NODE_T;

constexpr uint32_t FIRST_USER_FUNC = 1001;
constexpr uint32_t DP_TYPE_RAW = 5, DP_TYPE_RAW_COMMAND = 255;

// An entry is written before it is counted, so readers need no lock.
std::array<TRANS_USER_FUNC_S, 30> expand_fun;
std::atomic<uint32_t> expand_fun_count = 0;

auto rules_of(const auto& list, const auto& index) {
    const auto [first, last] = list.equal_range(index);
    return std::ranges::subrange(first, last);
}

// --- one conversion

const char* func_name(uint32_t func_num) {
    const char* name = transition_func_name_get(func_num);
    return name ? name : "USER_REG";
}

// `run` gets the function, which it may find unfit for its direction.
int by_user_func(uint32_t func_num, const DP_DATA_T& dp, auto run) {
    const uint32_t index = func_num - FIRST_USER_FUNC;
    if (index >= expand_fun_count)
        return DP_ENG_FAIL("dp_engine trans used user_func but method not register. %u", func_num);
    if (!dp.is_raw && run(expand_fun[index])) return 0;
    return DP_ENG_FAIL("dp_engine trans used user_func fail.");
}

int by_table(uint32_t func_num, auto run) {
    const TRANS_FUNC_S* func = transition_func_get_by_num(func_num);
    if (!func) return DP_ENG_FAIL("dp_engine not support this func_num[%u].", func_num);
    return run(*func) == 0 ? 0 : DP_ENG_FAIL("dp_engine Function execution failure[%u]", func_num);
}

int by_expand(int ret) {
    return ret == 0 ? 0 : DP_ENG_FAIL("dp_engine trans used expand fail.");
}

int convert_down(const RULE& rule, std::string_view dev_id, const DP_DATA_T& dp, MT_DATA_T& mt) {
    const uint32_t num = rule.cluster_MName;
    PR_DEBUG("dp_engine dp_to_frame dp_id[%u] func_name[%u %s]", rule.DPID, num, func_name(num));
    if (rule.Exp.EType != EXPAND_NONE) return by_expand(expand_to_frame(rule, dp, mt));
    if (num < FIRST_USER_FUNC)
        return by_table(num, [&](const auto& func) { return func.to_frame(dp, rule.MFmt, mt); });
    return by_user_func(num, dp, [&](const TRANS_USER_FUNC_S& func) {
        return func.to_frame && func.to_frame(dev_id, dp.mt_obj_dp, mt) == 0;
    });
}

int convert_up(const RULE& rule, std::string_view dev_id, const MT_DATA_T& mt, DP_DATA_T& dp) {
    const uint32_t num = rule.dp_MName;
    PR_DEBUG("dp_engine frame_to_dp key[%s] func_name[%u %s]", rule.key.text().c_str(), num,
             func_name(num));
    if (rule.Exp.EType != EXPAND_NONE) return by_expand(expand_to_dp(rule, mt, dp));
    if (num < FIRST_USER_FUNC)
        return by_table(num, [&](const auto& func) { return func.to_dp(mt, rule.MFmt, dp); });
    return by_user_func(num, dp, [&](const TRANS_USER_FUNC_S& func) {
        return func.to_dp && func.to_dp(dev_id, mt, dp.mt_obj_dp) == 0;
    });
}

// --- down

void fill_command(const RULE& rule, MT_DATA_T mt, MATTER_FRAME_T& frame) {
    if (rule.key.SID == MT_ANY_COMMAND && mt.payload.size() == 1) {
        frame.cmd = mt.payload[0];
        frame.fmt = {};
    } else {
        frame.cmd = rule.key.SID;
        frame.msg = std::move(mt.payload);
    }
}

int fill_event(const RULE& rule, MT_DATA_T mt, MATTER_FRAME_T& frame) {
    // Two events of a switch carry the number of presses in their second byte.
    constexpr uint32_t SWITCH_CLUSTER = 0x003B, PRESSES_ONGOING = 5, PRESSES_COMPLETE = 6;
    frame.evt = mt.event.value_or(rule.key.SID);
    frame.msg = std::move(mt.payload);
    if (!mt.event) return 0;

    const std::optional<size_t> size = mt_format_size(rule.MFmt);
    const bool counts = frame.cid == SWITCH_CLUSTER &&
                        (frame.evt == PRESSES_ONGOING || frame.evt == PRESSES_COMPLETE);
    if (!size || (counts && *size < 2))
        return DP_ENG_FAIL("dp_engine one mtData to commandFrame fail.%d", OPRT_COM_ERROR);
    frame.msg.resize(*size);
    if (counts) frame.msg[1] = frame.evt == PRESSES_ONGOING ? 2 : uint8_t(rule.key.SID);
    return 0;
}

int join_attribute(const RULE& rule, MATTER_ATTR_T attr, MATTER_FRAME_T& frame) {
    if (!frame.fmt.is_list) PR_DEBUG("cJson parse old_fmt fail.");
    if (!rule.MFmt.is_list) PR_DEBUG("cJson parse new_fmt fail.");
    if (rule.MFmt.is_list && rule.MFmt.fields.empty()) PR_ERR("json msg_fmt error");
    if (!frame.fmt.is_list || rule.MFmt.fields.empty())
        return DP_ENG_FAIL("dp_engine one mtData to attributeFrame insert fail.");
    frame.attrs.push_back(std::move(attr));
    return 0;
}

// `frames` are those of one DP.
int put(const RULE& rule, std::string_view dev_id, MT_DATA_T mt, MATTER_FRAMES& frames) {
    MATTER_FRAME_T frame = {.nodeId = std::string(dev_id),
                            .cid = rule.key.CID,
                            .ep = rule.key.EPID,
                            .subTp = rule.key.SType,
                            .action = rule.Act,
                            .fmt = rule.MFmt,
                            .dpid = uint8_t(rule.DPID)};
    if (frame.subTp == MT_ATTRIBUTE) {
        MATTER_ATTR_T attr = {rule.key.SID, mt_format_type(rule.MFmt), std::move(mt)};
        const auto like = std::ranges::find_if(frames, [&](const MATTER_FRAME_T& other) {
            return other.subTp == MT_ATTRIBUTE && other.cid == frame.cid && other.ep == frame.ep &&
                   other.action == frame.action;
        });
        if (like != frames.end()) return join_attribute(rule, std::move(attr), *like);
        frame.attrs.push_back(std::move(attr));
    } else if (frame.subTp == MT_COMMAND) {
        fill_command(rule, std::move(mt), frame);
    } else if (fill_event(rule, std::move(mt), frame) != 0) {
        return OPRT_COM_ERROR;
    }
    frames.push_back(std::move(frame));
    return 0;
}

// False: it gave no frame.
bool one_dp_to_frames(const MATTER_DP_T& file, const std::string& dev_id, const DP_DATA_T& dp,
                      MATTER_FRAMES& frames) {
    const uint8_t dpid = dp.mt_obj_dp.dpid;
    const auto rules = rules_of(file.down_list, dpid);
    if (rules.empty()) {
        PR_ERR("dp_engine find trans_node fail use common_protocol dpID[%d] ", dpid);
        return transition_com_dp_to_frame(dev_id, dp, frames) == 0;
    }
    MATTER_FRAMES own;
    for (const auto& [index, rule] : rules) {
        PR_DEBUG(
            dp.is_raw ? "dp_engine start trans raw dpId:%d." : "dp_engine start trans dpId:%d.",
            dpid);
        MT_DATA_T mt;
        if (convert_down(rule, dev_id, dp, mt) != 0)
            PR_ERR("dp_engine transition DP_TO_FRAME fail. file_key[%s] dev_id[%s] dpId[%d]",
                   file.file_key.c_str(), dev_id.c_str(), dpid);
        else if (put(rule, dev_id, std::move(mt), own) != 0)
            PR_ERR("dp_engine put mtData to output fail. file_key[%s] dev_id[%s] dpId[%d]",
                   file.file_key.c_str(), dev_id.c_str(), dpid);
    }
    std::ranges::move(own, std::back_inserter(frames));
    return !own.empty();
}

// --- up; `dps` are those of one frame

DP_DATA_T empty_dp(const RULE& rule, bool is_raw) {
    return {dp_make(uint8_t(rule.DPID), DP_PROP_TP_E(rule.DPType), 0), is_raw};
}

void prepare_dp_data(DP_DATA_T dp, TRANS_DPS_S& dps) {
    if (dp.is_raw)
        dps.raws.push_back({dp.mt_obj_dp.dpid, std::move(dp.raw)});
    else
        dps.objects.push_back(std::move(dp.mt_obj_dp));
}

void command_to_dps(const MATTER_DP_T& file, const MATTER_FRAME_T& frame, TRANS_DPS_S& dps) {
    const TRANS_KEY_S key = {frame.ep, frame.cid, MT_COMMAND, frame.cmd};
    auto rules = rules_of(file.up_list, key);
    if (rules.empty()) {
        PR_DEBUG("dp_engine not support Key:%s find by default", key.text().c_str());
        rules =
            rules_of(file.up_list, TRANS_KEY_S{frame.ep, frame.cid, MT_COMMAND, MT_ANY_COMMAND});
    }
    if (rules.empty()) PR_ERR("dp_engien frame_to_dp not support Key:%s", key.text().c_str());

    // A text in a command comes with its length.
    const MT_DATA_T mt = {frame.msg.empty() ? std::vector{uint8_t(frame.cmd)} : frame.msg, true};
    for (const auto& [index, rule] : rules) {
        DP_DATA_T dp =
            empty_dp(rule, rule.DPType == DP_TYPE_RAW || rule.DPType == DP_TYPE_RAW_COMMAND);
        if (convert_up(rule, frame.nodeId, mt, dp) == 0)
            prepare_dp_data(std::move(dp), dps);
        else
            PR_ERR("dp_engine transition FRAME_TO_DP fail. dev_id[%s] zclKey[%s]",
                   frame.nodeId.c_str(), key.text().c_str());
    }
    if (dps.empty()) PR_ERR("dp_engine command frame to dp fail.");
}

OBJ_DP_S* earlier_of(const DP_DATA_T& dp, TRANS_DPS_S& dps) {
    const auto it = std::ranges::find(dps.objects, dp.mt_obj_dp.dpid, &OBJ_DP_S::dpid);
    return dp.is_raw || it == dps.objects.end() ? nullptr : &*it;
}

void __one_attribute_matter2dp(const MATTER_DP_T& file, const MATTER_FRAME_T& frame,
                               const MATTER_ATTR_T& attr, TRANS_DPS_S& dps) {
    const TRANS_KEY_S key = {frame.ep, frame.cid, MT_ATTRIBUTE, attr.aid};
    const auto rules = rules_of(file.up_list, key);
    if (rules.empty()) {
        PR_ERR("dp_engine attribute to dp not support Key:%s ", key.text().c_str());
        const auto records = std::span(attr.value.payload).subspan(attr.value.has_marker);
        if (key == COM_PROTOCOL_ATTRIBUTE && transition_com_frame_to_dp(records, dps) != 0)
            PR_ERR("__one_attribute_matter2dp fail.");
    }
    for (const auto& [index, rule] : rules) {
        DP_DATA_T dp = empty_dp(rule, rule.DPType == DP_TYPE_RAW);
        if (const OBJ_DP_S* earlier = earlier_of(dp, dps)) dp.mt_obj_dp = *earlier;
        if (convert_up(rule, frame.nodeId, attr.value, dp) != 0)
            PR_ERR("dp_engine attribute transition FRAME_TO_DP fail. dev_id[%s] Key[%s]",
                   frame.nodeId.c_str(), key.text().c_str());
        else if (OBJ_DP_S* earlier = earlier_of(dp, dps))  // its id may be another by now
            *earlier = std::move(dp.mt_obj_dp);
        else
            prepare_dp_data(std::move(dp), dps);
    }
}

void attributes_to_dps(const MATTER_DP_T& file, const MATTER_FRAME_T& frame, TRANS_DPS_S& dps) {
    for (const MATTER_ATTR_T& attr : frame.attrs) __one_attribute_matter2dp(file, frame, attr, dps);
    if (dps.empty()) PR_ERR("dp_engine attritute frame to dp fail.");
}

// Without sign, whatever the type says.
int32_t named_value(const MT_READ_ITEM_T& entry, const MATTER_ATTR_T& attr) {
    constexpr uint8_t LAST_INTEGER = 7;
    if (entry.AType > LAST_INTEGER) {
        PR_ERR("dp_engine not support string;");
        return 0;
    }
    const size_t size = mt_type_find(entry.AType)->size;
    if (size == 0) PR_ERR("dp_engine not support now;");
    return int32_t(ByteReader(attr.value.payload).le(std::min(size, attr.value.payload.size())));
}

}  // namespace

int transition_dp_to_frame(const MATTER_DP_T& file, const DP_OBJ_CMD_T& cmd,
                           MATTER_FRAMES& frames) {
    for (size_t i = 0; i < cmd.dps.size(); ++i)
        if (!one_dp_to_frames(file, cmd.cid, {cmd.dps[i]}, frames))
            PR_ERR("dp_engine dp to frame down err, dpCnt[%zu] i[%zu]", cmd.dps.size(), i);
    return frames.empty() ? OPRT_COM_ERROR : 0;
}

int transition_raw_dp_to_frame(const MATTER_DP_T& file, const DP_RAW_CMD_T& cmd,
                               MATTER_FRAMES& frames) {
    if (!one_dp_to_frames(file, cmd.cid, {{.dpid = cmd.dpid}, true, cmd.data}, frames))
        PR_ERR("dp_engine raw_dp to frame %s err.", "DOWN");
    return frames.empty() ? OPRT_COM_ERROR : 0;
}

int transition_frame_to_dp(const MATTER_DP_T& file, std::span<const MATTER_FRAME_T> frames,
                           TRANS_DPS_S& dps) {
    for (size_t i = 0; i < frames.size(); ++i) {
        if (frames[i].subTp == MT_EVENT) {
            PR_DEBUG("dp engine not support event transtion to dp.");
            continue;
        }
        TRANS_DPS_S own;
        (frames[i].subTp == MT_COMMAND ? command_to_dps : attributes_to_dps)(file, frames[i], own);
        if (own.empty())
            PR_ERR("dp_engine frame_to_dp %s err, frameCnt[%zu] i[%zu]", "UP", frames.size(), i);
        dp_ptr_list_append(dps, own);
    }
    return dps.empty() ? OPRT_COM_ERROR : 0;
}

int transition_frame_to_out_config(const MATTER_DP_T& file, std::span<const MATTER_FRAME_T> frames,
                                   std::string& text) {
    for (const MATTER_FRAME_T& frame : frames) {
        for (const MATTER_ATTR_T& attr : frame.attrs) {
            for (const MT_READ_ITEM_T& entry : file.read_table) {
                if (entry.EPID != frame.ep || entry.CID != frame.cid || entry.AID != attr.aid)
                    continue;
                text += (text.empty() ? "{" : ",{") + json_quoted(entry.AName) + ':' +
                        std::to_string(named_value(entry, attr)) + '}';
            }
        }
    }
    return file.read_table.empty() ? OPRT_COM_ERROR : 0;
}

int transition_send_read_frame(const MATTER_DP_T& file, uint8_t dpid, MATTER_FRAME_T& frame) {
    const auto found = file.attribute_of_dp.find(dpid);
    if (found == file.attribute_of_dp.end())
        return DP_ENG_FAIL("dp_engine find trans_node error,dpID[%d] errCode[%d]", dpid,
                           OPRT_COM_ERROR);
    const TRANS_KEY_S& key = found->second;
    frame = {.cid = key.CID,
             .ep = key.EPID,
             .subTp = MT_ATTRIBUTE,
             .action = MT_ACT_READ,
             .attrs = {{key.SID}},
             .dpid = dpid};
    return 0;
}

int transition_user_func_register(std::string_view name, const TRANS_USER_FUNC_S& func) {
    const uint32_t index = expand_fun_count;
    if (index == expand_fun.size()) return DP_ENG_FAIL("dp_engine expand_fun is full.");
    expand_fun[index] = func;
    expand_fun_count = index + 1;
    PR_DEBUG("dp_engine expandFunc register success. cnt:%u name:%.*s func_num:%u.", index + 1,
             int(name.size()), name.data(), FIRST_USER_FUNC + index);
    return 0;
}
