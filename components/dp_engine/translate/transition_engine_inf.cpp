#include "dp_engine/translate/transition_engine_inf.h"

#include <algorithm>
#include <cstdio>

#include "dp_engine/failure.h"
#include "runtime/bytes.h"
#include "runtime/hex_text.h"
#include "runtime/uni_text.h"
#include "storage/store_file.h"

namespace {

// --- the log

// By DP_PROP_TP_E.
constexpr const char* DP_LABELS[] = {"dp_bool", "dp_value", "dp_str", "dp_enum", "dp_bitmap"};

void log_objects(const char* way, std::span<const OBJ_DP_S> dps) {
    PR_DEBUG("dp_engine %s obj dps_num:%zu", way, dps.size());
    for (const OBJ_DP_S& dp : dps) {
        if (dp.type >= std::size(DP_LABELS)) continue;
        PR_DEBUG("dpId[%d] dpType[%d] %s[%s]", dp.dpid, dp.type, DP_LABELS[dp.type],
                 dp.type == PROP_STR ? uni_printable(dp.value.dp_str).c_str()
                                     : std::to_string(dp_number(dp)).c_str());
    }
}

void log_raw(uint8_t dpid, std::span<const uint8_t> data) {
    constexpr size_t SHOWN_MAX = 255;
    PR_DEBUG("dpId[%d] dpLen[%zu] dpRaw[%s]", dpid, data.size(),
             transition_eng_hex_dump(data.first(std::min(data.size(), SHOWN_MAX))).c_str());
}

void log_frame(const MATTER_FRAME_T& frame) {
    std::string what = frame.subTp == MT_COMMAND ? "cmd[" + std::to_string(frame.cmd) + ']'
                       : frame.subTp == MT_EVENT
                           ? "evt[" + std::to_string(frame.evt) + ']'
                           : "aNum[" + std::to_string(frame.attrs.size()) + "] ";
    ByteWriter payload;
    payload.bytes(frame.msg);
    for (const MATTER_ATTR_T& attr : frame.attrs) {
        what += uni_format("aid[0x%08X]alen[0x%02zX]", attr.aid, attr.value.payload.size());
        payload.bytes(attr.value.payload);
    }
    PR_DEBUG(
        "nodeId[%s] cid[0x%08X] ep[%d] subTp[%d] %s action[%u] msg_len[%zu] fmt[%s] payload[%s]",
        frame.nodeId.c_str(), frame.cid, frame.ep, frame.subTp, what.c_str(), frame.action,
        payload.size(), frame.fmt.text.empty() ? "NULL" : uni_printable(frame.fmt.text).c_str(),
        transition_eng_hex_dump(payload.view()).c_str());
}

void log_frames(const char* way, std::span<const MATTER_FRAME_T> frames) {
    if (!tal_log_wanted(LOG_LEVEL_DEBUG)) return;
    PR_DEBUG("dp_engine %s frames_num:%zu", way, frames.size());
    std::ranges::for_each(frames, log_frame);
}

int nothing_given(const char* what) {
    PR_DEBUG("Invalid param: %s", what);
    return OPRT_INVALID_PARM;
}

// --- files

bool is_loaded(std::string_view file_key) {
    if (!transition_file_map_check_exist(file_key)) return false;
    PR_DEBUG("transition_eng_file_insert file_key exist,%s", std::string(file_key).c_str());
    return true;
}

int _read_json_from_file(const std::string& path, std::vector<uint8_t>& bytes) {
    PR_DEBUG("ufopen trans_file_name:%s.", path.c_str());
    StoreFile file;
    if (open_file(path, file) != 0) {
        PR_DEBUG("ufopen matter_dp_json file fail.%s", path.c_str());
        return OPRT_COM_ERROR;
    }
    if (read_file(file, bytes) != 0) return DP_ENG_FAIL("read error.%s", path.c_str());
    PR_DEBUG("matter_dp json file size:%zu", bytes.size());
    return 0;
}

}  // namespace

int transition_eng_file_read(const std::string& path, std::string_view file_key,
                             TRANS_FILE_PTR& out) {
    std::vector<uint8_t> bytes;
    if (_read_json_from_file(path, bytes) != 0)
        return DP_ENG_FAIL("_read_json_from_file fail, %s", path.c_str());
    return trans_file_parse(text_of(bytes), file_key, out);
}

int transition_eng_file_insert(const std::string& path, std::string_view file_key) {
    if (is_loaded(file_key)) return 0;
    TRANS_FILE_PTR file;
    const int ret = transition_eng_file_read(path, file_key, file);
    if (ret == 0) _insert_to_file_map(std::move(file));
    return ret;
}

int transition_eng_file_insert_buf(std::string_view text, std::string_view file_key) {
    return is_loaded(file_key) ? 0 : transition_file_map_create_node(text, file_key);
}

int transition_engine_get_pro_data(std::string_view file_key, std::string& text) {
    const TRANS_FILE_PTR file = transition_file_map_find_by_file_key(file_key);
    if (file && file->pro_data.text) {
        text = *file->pro_data.text;
        return 0;
    }
    if (file)
        PR_DEBUG("dp_engine no pro_data");
    else
        PR_DEBUG("transition_engine_get_pro_data file not exist, %s",
                 std::string(file_key).c_str());
    return OPRT_COM_ERROR;
}

int transition_eng_get_z3_des(std::string_view file_key, std::shared_ptr<const MT_DES_T>& des) {
    const TRANS_FILE_PTR file = transition_file_map_find_by_file_key(file_key);
    if (!file)
        PR_DEBUG("transition_eng_get_z3_des file not exist, %s", std::string(file_key).c_str());
    if (!file || !file->mt_des) return OPRT_COM_ERROR;
    des = {file, &*file->mt_des};  // keeps the file
    return 0;
}

int transition_eng_obj_dp_to_frame(const MATTER_DP_T& file, const DP_OBJ_CMD_T& cmd,
                                   MATTER_FRAMES& frames) {
    if (cmd.dps.empty()) return nothing_given("dp_engine input obj_dp num == 0");
    log_objects("IN", cmd.dps);
    const int ret = transition_dp_to_frame(file, cmd, frames);
    log_frames("OUT", frames);
    return ret;
}

int transition_eng_raw_dp_to_frame(const MATTER_DP_T& file, const DP_RAW_CMD_T& cmd,
                                   MATTER_FRAMES& frames) {
    if (cmd.data.empty()) return nothing_given("dp_engine input raw_dp len == 0");
    log_raw(cmd.dpid, cmd.data);
    const int ret = transition_raw_dp_to_frame(file, cmd, frames);
    log_frames("OUT", frames);
    return ret;
}

int transition_eng_frame_to_dp(const MATTER_DP_T& file, std::span<const MATTER_FRAME_T> frames,
                               TRANS_DPS_S& dps, std::string* out_config) {
    if (frames.empty()) return nothing_given("dp_engine input matter_frmae_num == 0");
    log_frames("IN", frames);
    const int ret = transition_frame_to_dp(file, frames, dps);
    log_objects("OUT", dps.objects);
    PR_DEBUG("dp_engine %s raw dp_len:%zu", "OUT", dps.raws.size());
    for (const TRANS_RAW_DP_T& raw : dps.raws) log_raw(raw.dpid, raw.data);
    if (out_config) (void)transition_frame_to_out_config(file, frames, *out_config);  // or none
    return ret;
}

std::string transition_eng_hex_dump(std::span<const uint8_t> bytes) {
    return lower_hex(bytes);
}
