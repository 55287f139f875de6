#include "wifi_provisioning/ez/ez_mc.h"

#include <algorithm>
#include <utility>

#include "runtime/aes128.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"

namespace {

constexpr char MARKER[] = "TYST01";
constexpr uint8_t HEADER_XX = 120;
constexpr uint8_t WHOLE_HEADER = 0b111;
constexpr size_t PARTS = 32;       // of a field
constexpr size_t TEXT_AT = 6;      // behind length and CRC
constexpr size_t SAME_SOURCE = 4;  // that many frames in a row are the phone's

}  // namespace

std::optional<std::string> EzMc::FIELD_S::text() const {
    const size_t length = bytes[1];
    if (TEXT_AT + length > bytes.size()) return {};
    const uint64_t needed = (uint64_t{1} << (TEXT_AT + length + 1) / 2) - 1;
    if ((parts & needed) != needed) return {};
    return std::string(text_of(bytes).substr(TEXT_AT, length));
}

bool EzMc::FIELD_S::crc_fits(const std::string& plain) const {
    return ByteReader(std::span(bytes).subspan(2)).le32() == uni_crc32(bytes_of(plain));
}

int EzMc::ez_mc_parse(const WIFI_MAC& destination, const EZ_SENDER_S& sender, uint8_t channel) {
    if (!wifi_is_channel(channel)) return OPRT_INVALID_PARM;
    const PART_S part = {destination[3], destination[4], destination[5]};
    if (header_parts_ != WHOLE_HEADER) return ez_mc_parse_header(part, sender, channel);
    if (!result_) return ez_mc_parse_data(part) == OPRT_OK ? OPRT_OK : OPRT_COM_ERROR;
    if (std::exchange(is_finished_, true)) return OPRT_OK;
    PR_DEBUG("start mode:%d", int(cbs_.mode));
    cbs_.finish(*result_);
    return OPRT_OK;
}

int EzMc::ez_mc_parse_header(PART_S part, const EZ_SENDER_S& sender, uint8_t channel) {
    const int index = part.xx - HEADER_XX;
    if (index < 0 || index > 2) {
        const bool is_field = part.xx / PARTS < fields_.size() && part.xx % PARTS != PARTS - 1;
        if (header_parts_ == 0 || is_locked_ || !is_field) return OPRT_EZ_IN_PROGRESS;
        PR_DEBUG("EZ Pattern. Match");
        ez_mc_check_source(sender, channel);
        return OPRT_EZ_IN_PROGRESS;
    }
    ez_mc_check_source(sender, channel);
    const bool is_new = !(header_parts_ >> index & 1);
    if (is_new && part.zz == MARKER[2 * index] && part.yy == MARKER[2 * index + 1]) {
        header_parts_ |= uint8_t(1 << index);
        PR_DEBUG("EZ Header Find. Seq:%02x flag:%02x", index, header_parts_);
    }
    if (header_parts_ != WHOLE_HEADER) return OPRT_EZ_IN_PROGRESS;
    PR_DEBUG("EZ Header Complete. Lock Chan:%d", channel);
    ez_mc_lock_channel(sender, channel);
    return OPRT_OK;
}

void EzMc::ez_mc_check_source(const EZ_SENDER_S& sender, uint8_t channel) {
    ++frames_by_channel_[channel];
    if (is_locked_ || header_parts_ == 0) return;
    if (sources_.size() == SAME_SOURCE) sources_.pop_front();
    sources_.push_back(sender.source);
    if (std::ranges::count(sources_, sender.source) == SAME_SOURCE)
        ez_mc_lock_channel(sender, channel);
}

// A frame is also heard on the channels beside its own, but less often.
void EzMc::ez_mc_lock_channel(const EZ_SENDER_S& sender, uint8_t channel) {
    if (std::exchange(is_locked_, true)) return;
    const auto best =
        uint8_t(std::ranges::max_element(frames_by_channel_) - frames_by_channel_.begin());
    PR_DEBUG("EZ Lock Chan %d %d", channel, best);
    cbs_.lock(EZ_MULTICAST, sender, best);
}

int EzMc::ez_mc_parse_data(PART_S part) {
    const size_t number = (part.xx & 0x60) / PARTS;
    const size_t k = part.xx % PARTS;
    if (number >= fields_.size()) return OPRT_EZ_IN_PROGRESS;
    FIELD_S& field = fields_[number];
    field.bytes[2 * k] = part.zz;
    field.bytes[2 * k + 1] = part.yy;
    field.parts |= uint32_t{1} << k;

    const auto& [passwd_field, token_field, ssid_field] = fields_;
    const auto sealed = passwd_field.text();
    const auto token = token_field.text();
    const auto ssid = ssid_field.text();
    if (!sealed || !token || !ssid || !ssid_field.crc_fits(*ssid) || !token_field.crc_fits(*token))
        return OPRT_EZ_IN_PROGRESS;
    const auto passwd = decrypt(*sealed);
    if (!passwd || !passwd_field.crc_fits(*passwd)) return OPRT_EZ_IN_PROGRESS;
    WIFI_CREDENTIALS_S found = {{*ssid, *passwd}, *token};
    if (!found.fits()) return OPRT_EZ_IN_PROGRESS;
    result_ = std::move(found);
    return OPRT_OK;
}

std::optional<std::string> EzMc::decrypt(const std::string& sealed) const {
    if (sealed.empty()) {
        PR_DEBUG("Password Len 0");
        return sealed;
    }
    constexpr std::array<uint8_t, AES128_BLOCK> ZERO_IV{};
    std::vector<uint8_t> plain;
    if (key_.size() != AES128_BLOCK ||
        aes128_cbc_decode(bytes_of(sealed), bytes_of(key_).first<AES128_BLOCK>(), ZERO_IV, plain)) {
        PR_ERR("EZ Passwd AES Fail");
        return {};
    }
    return std::string(ByteReader(plain).padded_text(plain.size()));
}
