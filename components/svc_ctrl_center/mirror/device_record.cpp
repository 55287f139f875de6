#include "svc_ctrl_center/mirror/device_record.h"

#include <algorithm>
#include <tuple>
#include <vector>

#include "runtime/tal_log.h"
#include "smart_frame/dp_value.h"
#include "storage/rori_ws_db.h"
#include "svc_ctrl_center/members.h"

namespace {

constexpr size_t MB_ID_LEN = 7;
constexpr size_t DP_NAMES_LEN = 770;
constexpr size_t DP_NAME_ROOM = 77;  // of a member with the longest name, its quotes escaped

// The record with the two members that stand for its DP entries.
struct STORED_S {
    RORI_DEV_DATA_S dev;
    uint8_t dp_num = 0;
    std::string dp_names;
};

std::vector<TY_DB_RW_S> fields_of(STORED_S& stored) {
    RORI_DEV_DATA_S& dev = stored.dev;
    return {
        {"id", &dev.dev_if.id, DEV_ID_LEN + 1},
        {"name", &dev.name, TY_CTRL_NAME_LEN + 1},
        {"mac", &dev.mac, TY_CTRL_MAC_LEN + 1},
        {"node_id", &dev.dev_if.node_id, TY_CTRL_NODE_ID_LEN + 1},
        {"pid", &dev.pid, TY_CTRL_PID_LEN + 1},
        {"icon_path", &dev.icon_path, TY_CTRL_ICON_PATH_LEN + 1},
        {"communicate", &dev.communicate, DEV_ID_LEN + 1},
        {"p2p_type", &dev.p2p_type},
        {"local_key", &dev.local_key, TY_CTRL_KEY_LEN + 1},
        {"pv", &dev.pv, TY_CTRL_VERSION_LEN + 1},
        {"is_sub", &dev.is_sub},
        {"sc_cnt", &dev.sc_cnt},
        {"dp_num", &stored.dp_num},
        {"dp_names_v1", &stored.dp_names, DP_NAMES_LEN + 1},
        {"show_stat", &dev.show_stat},
        {"is_ir", &dev.ir_ctrl.is_ir},
        {"ir_got_code", &dev.ir_ctrl.ir_got_code},
        {"has_shortcut", &dev.ir_ctrl.has_shortcut},
        {"ir_category", &dev.ir_ctrl.category, TY_CTRL_CATEGORY_LEN + 1},
        {"seq", &dev.info.seq},
        {"type", &dev.type},
        {"mb_id", &dev.mb_id, MB_ID_LEN + 1},
        {"group_type", &dev.group_type},
        {"is_sigmesh_normal_group", &dev.is_sigmesh_normal_group},
    };
}

// The members of fields_of, for each report: so without a copy.
auto members_of(const RORI_DEV_DATA_S& dev) {
    return std::tie(dev.dev_if.id, dev.name, dev.mac, dev.dev_if.node_id, dev.pid, dev.icon_path,
                    dev.communicate, dev.p2p_type, dev.local_key, dev.pv, dev.is_sub, dev.sc_cnt,
                    dev.show_stat, dev.ir_ctrl.is_ir, dev.ir_ctrl.ir_got_code,
                    dev.ir_ctrl.has_shortcut, dev.ir_ctrl.category, dev.info.seq, dev.type,
                    dev.mb_id, dev.group_type, dev.is_sigmesh_normal_group);
}

std::string dp_names_of(const RORI_DEV_DATA_S& dev) {
    std::string names;
    for (const TY_CTRL_DEV_DP_S& dp : dev.dp) {
        if (dp.name.empty()) continue;
        const std::string member = '"' + std::to_string(dp.dp_id) + "\":" + json_quoted(dp.name);
        const size_t used = names.size() + std::ranges::count(names, '"') + 1;
        if (used + std::max(DP_NAME_ROOM, member.size() + 1) > DP_NAMES_LEN) break;
        names += (names.empty() ? '{' : ',') + member;
    }
    return names.empty() ? names : names + '}';
}

// Older records have true or false there.
std::string with_numeric_show_stat(const std::string& text) {
    const JSON_PTR root = ctrl_parse(text);
    const cJSON* shown = cJSON_GetObjectItem(root.get(), "show_stat");
    if (!cJSON_IsBool(shown)) return text;
    cJSON_ReplaceItemInObject(root.get(), "show_stat", cJSON_CreateNumber(cJSON_IsTrue(shown)));
    return json_text(root);
}

}  // namespace

int __dev_data_2_json(const RORI_DEV_DATA_S& dev, std::string& text) {
    STORED_S stored = {dev, uint8_t(dev.dp.size()), dp_names_of(dev)};
    if (stored.dp_names.empty())
        PR_TRACE("dev:%s, dp name is null", dev.dev_if.id.c_str());
    else
        PR_TRACE("dev_id : %s, serialize dp_names = %s", dev.dev_if.id.c_str(),
                 stored.dp_names.c_str());
    return wd_utils_serialize(fields_of(stored), text);
}

int ctrl_dev_from_json(const std::string& text, RORI_DEV_DATA_S& dev) {
    STORED_S stored;
    if (const int ret = wd_utils_deserialize(with_numeric_show_stat(text), fields_of(stored)))
        return ret;
    const JSON_PTR names = ctrl_parse(stored.dp_names);
    const cJSON* name = nullptr;
    cJSON_ArrayForEach(name, names) {
        if (name->string && cJSON_IsString(name))
            stored.dev.dp.push_back(
                {.dp_id = dp_id_parse(name->string), .name = ctrl_name(name->valuestring)});
    }
    dev = std::move(stored.dev);
    return OPRT_OK;
}

bool ctrl_dev_same_stored(const RORI_DEV_DATA_S& a, const RORI_DEV_DATA_S& b) {
    const auto named = [](const TY_CTRL_DEV_DP_S& dp) { return std::tie(dp.dp_id, dp.name); };
    return members_of(a) == members_of(b) && std::ranges::equal(a.dp, b.dp, {}, named, named);
}
