#include "svc_ctrl_center/cloud/fetch_products.h"

#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/schemas.h"
#include "svc_ctrl_center/mirror/store.h"

namespace {

std::string body_of(const char* member, std::span<const std::string> pids) {
    return '{' + json_quoted(member) + ':' + json_text(json_array_of(pids)) + '}';
}

// Takes each element of an answer, and stores those that were taken, at most `limit`.
// Gives the product ids that it names, whether they were taken or not.
std::set<std::string> take_each(const cJSON* answer, const char* set, uint32_t limit,
                                const std::function<int(const std::string&, const cJSON*)>& take) {
    std::set<std::string> named;
    uint32_t written = 0;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, answer) {
        const std::string pid = item->string ? item->string : json_string(item, "productId");
        named.insert(pid);
        if (const int ret = take(pid, item))
            PR_ERR("parse prod std error: %d, pid: %s", ret, uni_printable(pid).c_str());
        else if (ctrl_store_allows(limit, written++))
            (void)ctrl_store_write_json(set, pid, item);  // logs
    }
    return named;
}

int take_configurations(const cJSON* answer, bool is_all,
                        std::vector<TY_CTRL_PID_CHANGE_S>* changes) {
    if (!cJSON_IsArray(answer)) return OPRT_CTRL_BAD_FORM;
    PR_DEBUG("get standard pid cnt: %d", cJSON_GetArraySize(answer));
    const auto named = take_each(answer, TY_PROD_STD_FILE_NAME, ctrl_store_limit().prod,
                                 [&](const std::string&, const cJSON* item) {
                                     return rori_ctrl_prod_std_add(item, changes);
                                 });
    if (!is_all || named.empty()) return OPRT_OK;
    for (const std::string& pid : rori_ctrl_get_pids()) {
        if (named.contains(pid)) continue;
        PR_NOTICE("delete product standard cache pid: %s", pid.c_str());
        ctrl_prod_erase(pid);
    }
    return OPRT_OK;
}

int take_switch_lists(const cJSON* answer) {
    if (!cJSON_IsObject(answer)) return OPRT_CTRL_BAD_FORM;
    PR_DEBUG("get product cnt: %d", cJSON_GetArraySize(answer));
    take_each(answer, TY_CTRL_PRODUCT_FILE_NAME, ctrl_store_limit().prod,
              rori_ctrl_prod_switch_dp_parse);
    return OPRT_OK;
}

int take_schemas(const cJSON* answer, bool is_all) {
    if (!cJSON_IsObject(answer)) return OPRT_CTRL_BAD_FORM;
    const auto named = take_each(answer, TY_CTRL_SCHMEA_NAME, 0, __parse_single_schema);
    if (named.empty()) PR_ERR("__parse_schema_http_post_result_unlock cnt is 0");
    if (!is_all) return OPRT_OK;
    for (const std::string& pid : rori_ctrl_get_schema_pids()) {
        if (named.contains(pid)) continue;
        const int ret = rori_schema_delete(pid);
        PR_DEBUG("traversal schema delete cache, delete key[%s] from schema map, rt = %d",
                 pid.c_str(), ret);
    }
    return OPRT_OK;
}

std::vector<std::string> known_pids() {
    std::vector<std::string> pids = rori_ctrl_get_pids();
    if (pids.empty()) PR_DEBUG("no product standard info, not need get product");
    return pids;
}

}  // namespace

int rori_ctrl_http_get_prod_std(std::span<const std::string> pids,
                                std::vector<TY_CTRL_PID_CHANGE_S>* changes) {
    const CTRL_REQUEST_S request =
        pids.empty() ? CTRL_REQUEST_S{"rori.device.screen.standard.config.all", "1.0"}
                     : CTRL_REQUEST_S{"rori.device.screen.prod.standard.config.list", "1.0",
                                      body_of("productIds", pids)};
    return ctrl_fetch(request, [&](const cJSON* answer) {
        return take_configurations(answer, pids.empty(), changes);
    });
}

int rori_ctrl_http_get_prod_list(std::span<const std::string> pids) {
    const std::vector<std::string> known = pids.empty() ? known_pids() : std::vector<std::string>();
    if (pids.empty()) pids = known;
    if (pids.empty()) return OPRT_OK;
    return ctrl_fetch({"rori.device.linux.product.get", "2.0", body_of("pids", pids)},
                      take_switch_lists);
}

int rori_ctrl_http_get_schema_by_pid(std::span<const std::string> pids) {
    const std::vector<std::string> known = known_pids();
    if (known.empty()) return OPRT_NOT_FOUND;
    const std::string body = body_of("productIds", pids.empty() ? known : pids);
    return ctrl_fetch({"rori.device.screen.product.schema.config", "1.0", body},
                      [&](const cJSON* answer) { return take_schemas(answer, pids.empty()); });
}

int __rori_ctrl_get_unkown_pid(const std::set<std::string>& pids) {
    std::vector<std::string> unknown;
    for (const std::string& pid : pids) {
        if (!ctrl_is_id(pid, TY_CTRL_PID_LEN)) continue;
        if (rori_ctrl_get_prod_unlock(pid) && rori_ctrl_get_schema_unlock(pid)) continue;
        PR_DEBUG("need http get pid: %s", pid.c_str());
        unknown.push_back(pid);
    }
    if (unknown.empty()) return OPRT_OK;
    const STEP_S steps[] = {
        {"call rori_ctrl_http_get_prod_std(unknown_pids, unknown_pid_cnt, NULL) return ",
         [&] { return rori_ctrl_http_get_prod_std(unknown); }},
        {"call rori_ctrl_http_get_prod_list(unknown_pids, unknown_pid_cnt) return ",
         [&] { return rori_ctrl_http_get_prod_list(unknown); }},
        {"call rori_ctrl_http_get_schema_by_pid(unknown_pids, unknown_pid_cnt) return ",
         [&] { return rori_ctrl_http_get_schema_by_pid(unknown); }},
    };
    return run_steps(steps);
}
