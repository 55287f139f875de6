#include "zigbee_svc/master_only/rori_zigbee_weather.h"

#include <cstdlib>

#include "rori_z3/clusters.h"
#include "rori_z3/host_link.h"
#include "rori_z3/needs/weather.h"
#include "rori_z3/own_cluster/send.h"
#include "runtime/bytes.h"
#include "runtime/uni_text.h"
#include "subdev/services/gw_weather.h"
#include "zigbee_svc/reliable/command_queue.h"

namespace {

constexpr uint8_t VERSION = 0x11;
constexpr uint8_t ITEM_FORECAST = 0x12, ITEM_TODAY = 0x13, ITEM_PLACE = 'c';
constexpr uint8_t DAYS_MAX = 7;
constexpr std::string_view PLACES[] = {"c.area", "c.city"};
constexpr size_t PLACE_KEY_CHARS = 6, PLACE_MAX_CHARS = 24;
constexpr int OPRT_NO_SUCH_API = -3;

// --- values that come as texts

using NUMBER = std::optional<int64_t>;

NUMBER decimal(const std::string& text) {
    return std::strtol(text.c_str(), nullptr, 10);
}

NUMBER tenths(const std::string& text) {
    const double number = std::strtod(text.c_str(), nullptr) * 10;
    return number >= 0 && number <= UINT16_MAX ? NUMBER(int64_t(number)) : std::nullopt;
}

NUMBER direction(const std::string& text) {
    constexpr std::string_view weather_wind_dir[] = {"N",  "NNE", "NE", "ENE", "E",  "ESE",
                                                     "SE", "SSE", "S",  "SSW", "SW", "WSW",
                                                     "W",  "WNW", "NW", "NNW"};
    const auto found = std::ranges::find(weather_wind_dir, text);
    return found == std::end(weather_wind_dir) ? std::nullopt : NUMBER(found - weather_wind_dir);
}

struct KEY_S {
    const char* name;
    uint8_t size;
    NUMBER (*of_text)(const std::string&) = nullptr;  // none: it comes as a number
};

// By id, from 1.
constexpr KEY_S weather_choose[] = {
    {"w.temp", 2},
    {"w.humidity", 2},
    {"w.conditionNum", 1, decimal},
    {"w.realFeel", 2},
    {"w.uvi", 1},
    {"w.windSpeed", 2, tenths},
    {"w.windDir", 1, direction},
    {"w.windLevel", 1},
    {"w.aqi", 2},
    {"w.pm10", 2},
    {"w.pm25", 2},
    {"w.o3", 2},
    {"w.no2", 2},
    {"w.co", 2},
    {"w.so2", 2},
    {"w.thigh", 2},
    {"w.tlow", 2},
};

// --- the request

bool read_forecast(ByteReader& in, ZIGBEE_WEATHER_REQ_S& request) {
    const uint8_t days = in.u8();
    if (days == 0 || days > DAYS_MAX) {
        PR_ERR("req the weather forecast err, data out of the limit: %d.", days);
        return false;
    }
    PR_DEBUG("Request forecast %d day.", days);
    request.forecast_days = days;
    request.keys.push_back("w.date." + std::to_string(days));
    return true;
}

bool read_today(ByteReader& in, ZIGBEE_WEATHER_REQ_S& request) {
    if (in.u8() == 0) return in.ok();
    PR_DEBUG("Request currdate weather.");
    request.current = true;
    request.keys.emplace_back("w.currdate");
    return true;
}

bool is_place(std::string_view key) {
    return std::ranges::count(PLACES, key) != 0;
}

bool read_place(ByteReader& in, ZIGBEE_WEATHER_REQ_S& request) {
    const std::string key = char(ITEM_PLACE) + std::string(in.text(PLACE_KEY_CHARS - 1));
    if (!is_place(key))
        PR_ERR("req the city data err, type invalid.(req_data: %s)", uni_printable(key).c_str());
    request.keys.push_back(key);
    return is_place(key);
}

bool read_item(ByteReader& in, size_t position, ZIGBEE_WEATHER_REQ_S& request) {
    const uint8_t code = in.u8();
    if (code == ITEM_FORECAST) return read_forecast(in, request);
    if (code == ITEM_TODAY) return read_today(in, request);
    if (code == ITEM_PLACE) return read_place(in, request);
    if (code == 0 || code > std::size(weather_choose)) {
        PR_ERR("Data Invalid: the %d byte content is err.", int(position));
        return false;
    }
    request.keys.emplace_back(weather_choose[code - 1].name);
    return true;
}

// --- the reply

const WEATHER_RESULT_ITEM_S* item_of(const ZIGBEE_WEATHER_RESULT_S& weather, std::string_view key) {
    const auto item = std::ranges::find(weather.items, key, &WEATHER_RESULT_ITEM_S::key);
    return item == weather.items.end() ? nullptr : &*item;
}

void send(const ZIGBEE_WEATHER_RESULT_S& weather, const ByteWriter& frame) {
    PR_DEBUG("Send %s data clusterId:0x%x command:0x%02x, msglen:%d",
             weather.city_only ? "city" : "weather", Z3_CLUSTER_PRIVATE, RELIABLE_WEATHER,
             int(frame.size()));
    if (const int ret = rori_z3_DevDataDown_Send(weather.dev_id, frame.view(), Z3_CLUSTER_PRIVATE,
                                                 RELIABLE_WEATHER, Z3_CMD_CLUSTER))
        PR_ERR("Z3 send weather_result_notify error: %d", ret);
}

void send_places(const ZIGBEE_WEATHER_RESULT_S& weather) {
    ByteWriter frame;
    frame.u8(VERSION).u8(weather.api_id);
    for (const std::string_view key : PLACES) {
        const WEATHER_RESULT_ITEM_S* item = item_of(weather, key);
        if (!item) continue;
        const std::string& name = item->value.text;
        if (!item->value.is_text)
            PR_ERR("result %s type err", item->key.c_str());
        else if (name.empty() || name.size() > PLACE_MAX_CHARS)
            PR_ERR(" %s data error, len too long (len: %d)", item->key.c_str(), int(name.size()));
        else
            frame.text(key).text(name);
    }
    send(weather, frame);
}

// What is missing or makes no sense has all bits set.
void zigbee_weather_value_encode(const KEY_S& key, const WEATHER_VALUE_S* value,
                                 ByteWriter& frame) {
    NUMBER number;
    if (value && value->is_text != (key.of_text != nullptr))
        PR_ERR(" %s data type is err", key.name);
    else if (value)
        number = key.of_text ? key.of_text(value->text) : value->number;
    frame.be(uint64_t(number.value_or(-1)), key.size);
}

void send_weather(const ZIGBEE_WEATHER_RESULT_S& weather) {
    bool has_today = false;
    uint8_t days = 0;
    for (const KEY_S& key : weather_choose) {
        const WEATHER_RESULT_ITEM_S* item = item_of(weather, key.name);
        has_today |= item && item->current;
        if (item && item->forecast_days <= DAYS_MAX) days = std::max(days, item->forecast_days);
    }
    PR_DEBUG("Return currdate weather: %d.", has_today);
    PR_DEBUG("Return forecast %d day.", days);
    ByteWriter head;
    head.u8(VERSION).u8(weather.api_id).u8(ITEM_FORECAST).u8(days).u8(ITEM_TODAY).u8(has_today);

    ByteWriter frame = head;
    for (uint8_t id = 1; id <= std::size(weather_choose); ++id) {
        const KEY_S& key = weather_choose[id - 1];
        const WEATHER_RESULT_ITEM_S* item = item_of(weather, key.name);
        if (!item) continue;
        if (frame.size() + 3 + 2 * days > Z3_ONE_FRAME_BYTES) {
            PR_DEBUG("This package is full.");
            send(weather, std::exchange(frame, head));
        }
        zigbee_weather_value_encode(key, item->current ? &item->value : nullptr, frame.u8(id));
        for (size_t day = 0; day < days; ++day)
            zigbee_weather_value_encode(
                key, day < item->forecast_days ? &item->forecast[day] : nullptr, frame);
    }
    if (frame.size() > head.size()) return send(weather, frame);
    PR_DEBUG("Send weather data is null, msglen:%d", int(frame.size()));
}

}  // namespace

int get_zigbee_weather_pub_param(std::string_view dev_id, std::span<const uint8_t> payload,
                                 ZIGBEE_WEATHER_REQ_S& out) {
    ByteReader in(payload);
    const uint8_t version = in.u8();
    ZIGBEE_WEATHER_REQ_S request = {.dev_id = std::string(dev_id), .keys = {}, .api_id = in.u8()};
    if (version != VERSION || !in.ok()) {
        PR_ERR("version is error. subdev ver: 0x%02x ", version);
        return OPRT_COM_ERROR;
    }
    if (request.api_id > 1) {
        PR_ERR("api is error. invalid api id: %d ", request.api_id);
        return OPRT_NO_SUCH_API;
    }
    while (in.left() > 0)
        if (!read_item(in, payload.size() - in.left(), request)) return OPRT_COM_ERROR;
    request.city_only = !request.keys.empty() && std::ranges::all_of(request.keys, is_place);
    if (request.city_only) PR_DEBUG("Request city service data.");
    out = std::move(request);
    return 0;
}

void rori_zigbee_weather_request(std::string_view dev_id, uint8_t type,
                                 std::span<const uint8_t> payload) {
    ZIGBEE_WEATHER_REQ_S request;
    if (payload.empty())
        PR_ERR("data invalid");
    else if (type != WEATHER_TYPE_ZIGBEE)
        PR_ERR("type invalid");
    else if (const int ret = get_zigbee_weather_pub_param(dev_id, payload, request))
        PR_ERR("get_zigbee_weather_pub_param op_ret:%d", ret);
    else if (const int asked = rori_svc_realtime_weather_request(request))
        PR_ERR("[zigbee] rori_svc_realtime_weather_request op_ret:%d", asked);
}

void zigbee_weather_result_notify_cb(int result, const ZIGBEE_WEATHER_RESULT_S& weather) {
    if (result != 0) {
        PR_ERR("weather result fail, ret: %d.", result);
    } else if (weather.type != WEATHER_TYPE_ZIGBEE) {
        PR_ERR("err data: invalid dev type");
    } else {
        PR_DEBUG("zigbee dev %s weather data result notify cb.", weather.dev_id.c_str());
        (weather.city_only ? send_places : send_weather)(weather);
    }
}
