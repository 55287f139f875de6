/*
 * Keeps the last weather values that the cloud sent and renews them through one worker. A connect
 * or a caller plans a fetch; the worker's function carries it out and returns the delay until the
 * next, so the cycle keeps itself going. Readers copy the values under a mutex that isn't held
 * during the request.
 */
#include "panel_services/weather.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>

#include "gw_cntl/cloud_worker.h"
#include "network_link/events.h"
#include "runtime/tal_log.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

constexpr char TY_HTTP_GET_WEATHER[] = "thing.weather.get";
// One list serves three uses: it makes the request, picks the items from the answer and names the
// missing ones in the log. A new code needs an entry here alone.
constexpr const char* CODES[] = {
    "w.temp",  "w.humidity", "w.windLevel", "w.windSpeed",   "w.windDir",
    "w.aqi",   "w.pm25",     "w.so2",       "c.city",        "w.conditionNum",
    "w.thigh", "w.tlow",     "w.temp.unit", "c.countryCode",
};

constexpr int64_t MINUTE_MS = 60'000;
constexpr int64_t AFTER_CONNECT_MS = 5;
constexpr int64_t DEFAULT_SYNC_MS = 120 * MINUTE_MS;
constexpr int QUICK_RETRIES = 5;

using VALUES = std::vector<RORI_WEATHER_DATA_S>;

CLOUD_DELAY __weather_data_process();

struct STATE_S {
    CloudWorker sync{{}, __weather_data_process, cloud_place("svc_weather")};
    // Changed by the worker's function alone, hence outside the mutex.
    int retry_cnt = 0;  // the worker's

    std::mutex mtx;  // guards the values
    VALUES values;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Returns a copy, so that callers can search and log without holding the mutex.
VALUES current() {
    const std::lock_guard lock(state().mtx);
    return state().values;
}

// Takes numbers and non-empty strings. A missing code is left out quietly, anything else with an
// error in the log. cJSON's valueint drops the fraction, so 21.7 becomes 21.
VALUES parse(const cJSON* data) {
    VALUES values;
    for (const char* code : CODES) {
        const cJSON* item = cJSON_GetObjectItem(data, code);
        if (!item)
            PR_DEBUG("rori_weather_data_parse_unlock :%s is not exist", code);
        else if (cJSON_IsNumber(item))
            values.push_back({code, item->valueint});
        else if (cJSON_IsString(item) && *item->valuestring)
            values.push_back({code, item->valuestring});
        else
            PR_ERR("value type:%d set failed, rt:%d", item->type, OPRT_INVALID_PARM);
    }
    return values;
}

// For how long the new values hold; none for a failure.
CLOUD_DELAY fetch(STATE_S& st) {
    const std::vector<std::string> codes(std::begin(CODES), std::end(CODES));
    // The body reads {"codes":["w.temp","w.humidity",...]}.
    const std::string post_param = "{\"codes\":" + json_text(json_array_of(codes)) + "}";
    JSON_PTR result;
    if (int ret =
            iot_httpc_common_post_simple(TY_HTTP_GET_WEATHER, "1.0", post_param, {}, &result)) {
        PR_ERR("call iot_httpc_common_post_simple(TY_HTTP_GET_WEATHER) return %d", ret);
        return {};
    }
    const cJSON* data = cJSON_GetObjectItem(result.get(), "data");
    const cJSON* expiration = cJSON_GetObjectItem(result.get(), "expiration");
    // Checked before the stored values are touched, so that a malformed answer leaves the old ones
    // in place.
    if (!cJSON_IsObject(data) || !cJSON_IsNumber(expiration)) return {};

    // Parsed before the lock is taken; under it there is just a move. The list is replaced as a
    // whole, so a code that the new answer lacks disappears.
    VALUES values = parse(data);
    std::unique_lock lock(st.mtx);
    st.values = std::move(values);
    lock.unlock();

    // The cloud counts in minutes: 30 gives 1,800,000 ms. 0 is raised to one minute, which keeps
    // the worker from fetching without a pause. MINUTE_MS makes the product 64 bits wide.
    if (expiration->valueint >= 0) return std::max(expiration->valueint, 1) * MINUTE_MS;
    PR_ERR("weather expiration valueint is %d", expiration->valueint);
    return {};
}

CLOUD_DELAY __weather_data_process() {
    STATE_S& st = state();
    if (const auto sync_time_left = fetch(st)) {
        PR_DEBUG("weather_sync rt :%d, sync_time_left :%" PRId64, OPRT_OK, *sync_time_left);
        st.retry_cnt = 0;
        return sync_time_left;
    }
    // Failures 1 to 5 each wait one minute, the sixth and later ones 120 minutes. One success sets
    // the count back to 0, and with it the quick retries.
    const bool quick = ++st.retry_cnt <= QUICK_RETRIES;
    PR_ERR("__weather_data_handle_cb failed, retry_cnt is %d%s", st.retry_cnt,
           quick ? "" : ", stop retry, use default time");
    return quick ? MINUTE_MS : DEFAULT_SYNC_MS;
}

// Runs in the event's call, so it merely plans the fetch and leaves the request to the worker.
int __event_mqtt_conn_cb() {
    PR_DEBUG("weather mqtt connect");
    return rori_weather_all_data_sync(AFTER_CONNECT_MS);
}

}  // namespace

int rori_weather_init() {
    const int ret = EVENT_MQTT_CON.listen("weather_ctrl", __event_mqtt_conn_cb);
    PR_DEBUG("rori_weather_init return %d", ret);
    return ret;
}

// Some values are enough for success; the missing codes are just logged. `values` stays untouched
// when there are none.
int rori_weather_all_data_get(std::vector<RORI_WEATHER_DATA_S>& values) {
    VALUES known = current();
    for (const char* code : CODES)
        if (std::ranges::find(known, code, &RORI_WEATHER_DATA_S::code) == known.end())
            PR_DEBUG("weather code :%s is not get", code);
    if (known.empty()) {
        PR_ERR("rori_weather_all_data_get count is 0");
        return OPRT_COM_ERROR;
    }
    values = std::move(known);
    return OPRT_OK;
}

// Leaves `data` untouched when the code isn't known.
int rori_weather_single_data_get(std::string_view code, RORI_WEATHER_DATA_S& data) {
    const VALUES known = current();
    const auto found = std::ranges::find(known, code, &RORI_WEATHER_DATA_S::code);
    if (found == known.end()) {
        PR_ERR("rori_weather_single_data_get code %s is not exist", std::string(code).c_str());
        return OPRT_COM_ERROR;
    }
    data = *found;
    return OPRT_OK;
}

int rori_weather_all_data_sync(uint64_t delay_ms) {
    PR_DEBUG("rori_weather_all_data_sync delay %" PRIu64 " ms", delay_ms);
    return state().sync.start(int64_t(delay_ms));
}
