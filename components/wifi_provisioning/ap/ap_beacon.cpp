#include "wifi_provisioning/ap/ap_beacon.h"

#include <array>
#include <atomic>

#include "runtime/uni_codec.h"
#include "runtime/uni_time.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_state.h"
#include "wifi_provisioning/modes/air_frame.h"

namespace {

constexpr uint16_t INTERVAL = 100;         // in units of 1.024 ms
constexpr uint16_t CAPABILITIES = 0x0021;  // an access point, short preambles
constexpr char RATES[] = "82848B960C121824";

// Behind the channel; zeros fill each up to its size.
constexpr struct {
    uint8_t id;
    size_t size;
    const char* hex;
} ELEMENTS[] = {
    {5, 4, "0001"},                                                        // traffic indication map
    {42, 1, ""},                                                           // ERP
    {50, 4, "3048606C"},                                                   // more rates
    {45, 26, "200001FF"},                                                  // HT capabilities
    {61, 22, "05"},                                                        // HT operation
    {AIR_VENDOR, 24, "0050F2020101000003A4000027A4000042435E0062322F00"},  // WMM
    {AIR_VENDOR, 14, "0050F204104A0001201044000102"},                      // WPS
    {AIR_VENDOR, 6, "00E04C020110"},
};

std::atomic<uint16_t> beacons_sent = 0;

}  // namespace

int tal_wifi_mgnt_send_beacon(std::string_view ssid, uint8_t channel, const WIFI_MAC& bssid,
                              std::span<const uint8_t> extra) {
    if (ssid.size() > WIFI_SSID_MAX || extra.size() > UINT8_MAX) return OPRT_COM_ERROR;
    ByteWriter out = air_write_head({AIR_BEACON, 0, AIR_EVERYBODY, bssid, bssid, beacons_sent++});
    out.le(uint64_t(uni_time_get_posix_ms()) * 1000, 8).le16(INTERVAL).le16(CAPABILITIES);
    air_write_element(out, AIR_SSID, bytes_of(ssid));
    air_write_element(out, AIR_RATES, uni_ascs_to_hex(RATES));
    air_write_element(out, AIR_CHANNEL, std::array{channel});
    for (const auto& element : ELEMENTS) {
        std::vector<uint8_t> body = uni_ascs_to_hex(element.hex);
        body.resize(element.size);
        air_write_element(out, element.id, body);
    }
    if (!extra.empty()) air_write_element(out, AIR_VENDOR, extra);
    return tal_wifi_send_mgnt(out.view()) == OPRT_OK ? OPRT_OK : OPRT_COM_ERROR;
}
