#include "wifi_provisioning/ez/tlink_bc.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr size_t TOTAL_MAX = 2 + WIFI_PASSWD_MAX + WIFI_TOKEN_MAX + WIFI_SSID_MAX;
constexpr uint16_t BASE_END = 128;
constexpr size_t PREAMBLE_SIZE = 4;
constexpr size_t SENDERS_MAX = 64;
constexpr size_t GROUP_BYTES = 4;
constexpr size_t GROUPS_MAX = 32;
constexpr int RSSI_SPREAD = 15;

// Whether the window is full with it.
template <class T>
bool slide(std::deque<T>& window, const T& value, size_t size) {
    if (window.size() == size) window.pop_front();
    window.push_back(value);
    return window.size() == size;
}

// The lengths may begin anywhere in the preamble.
std::optional<uint16_t> base_of(const std::deque<uint16_t>& lengths) {
    for (size_t start = 0; start < PREAMBLE_SIZE; start++) {
        const auto at = [&](size_t i) { return int{lengths[(start + i) % PREAMBLE_SIZE]}; };
        if (at(1) == at(0) + 2 && at(2) == at(0) + 5 && at(3) == at(0) + 9)
            return uint16_t(at(0) - 1);
    }
    return {};
}

// The values of a field count up from 1 in their high nibbles.
bool is_field(const std::deque<uint16_t>& window) {
    for (size_t i = 0; i < window.size(); i++)
        if (size_t(window[i] >> 4) != i + 1) return false;
    return true;
}

uint8_t byte_of(const std::deque<uint16_t>& field, size_t index) {
    return uint8_t(field[2 * index] << 4 | (field[2 * index + 1] & 0x0F));
}

bool length_fits_its_crc(const std::deque<uint16_t>& field) {
    return rori_crc8(std::array{byte_of(field, 0)}) == byte_of(field, 1);
}

bool is_group(const std::deque<uint16_t>& window) {
    for (size_t i = 0; i < window.size(); i++)
        if ((window[i] >= 0x100) != (i >= 2)) return false;
    return true;
}

}  // namespace

uint8_t rori_crc8(std::span<const uint8_t> bytes) {
    uint8_t crc = 0;
    for (const uint8_t byte : bytes) {
        crc ^= byte;
        for (int bit = 0; bit < 8; bit++) crc = uint8_t(crc >> 1 ^ (crc & 1 ? 0x8C : 0));
    }
    return crc;
}

int TlinkBc::tlk_bc_parse(const EZ_SENDER_S& sender, uint16_t length, uint8_t channel,
                          bool from_ds) {
    if (!wifi_is_channel(channel)) return OPRT_INVALID_PARM;
    DIRECTION_S& way = ways_[from_ds];
    if (way.state == COMPLETE) return finish("__tlk_bc_parse");
    if (way.state == RECEIVING) return receive(way, length);
    WINDOW& lengths = lengths_of(way, sender.source);
    if (!slide(lengths, length, PREAMBLE_SIZE)) return OPRT_COM_ERROR;
    return tlk_bc_capture_head(way, lengths, sender, channel);
}

int TlinkBc::mimo_tlk_bc_parse(const MIMO_SUMMARY_S& frame) {
    if (!wifi_is_channel(frame.channel)) return OPRT_INVALID_PARM;
    if (frame.type >= summaries_.size()) return OPRT_COM_ERROR;
    DIRECTION_S& way = ways_[0];
    if (way.state == COMPLETE) return finish("__mimo_tlk_bc_parse");
    if (way.state == CAPTURING) return mimo_tlk_bc_capture_head(frame);
    if (frame.type != locked_.type || std::abs(frame.rssi - locked_.rssi) > RSSI_SPREAD)
        return OPRT_COM_ERROR;
    return receive(way, frame.length);
}

// By sender: in crowded air the phone never has four broadcasts in a row.
TlinkBc::WINDOW& TlinkBc::lengths_of(DIRECTION_S& way, const WIFI_MAC& source) {
    auto& heard = way.heard;
    const auto known = std::ranges::find(heard, source, &HEARD_S::source);
    if (known == heard.end())
        (void)slide(heard, {source, {}}, SENDERS_MAX);
    else
        std::rotate(known, known + 1, heard.end());
    return heard.back().lengths;
}

// The first preamble locks the channel, and a second one with the same base confirms it.
int TlinkBc::tlk_bc_capture_head(DIRECTION_S& way, WINDOW& lengths,
                                 const std::optional<EZ_SENDER_S>& sender, uint8_t channel) {
    const auto base = base_of(lengths);
    if (!base || *base >= BASE_END) return OPRT_COM_ERROR;
    PR_DEBUG("from:%d Captrue hd %d %d %d %d BasicVal[%d]:%d", way.number, lengths[0], lengths[1],
             lengths[2], lengths[3], way.base.has_value(), *base);
    lengths.clear();
    if (!way.base) {
        way.base = base;
        PR_DEBUG("Capture Success. Curr best channel:%d, Lock it.", channel);
        cbs_.lock(EZ_BROADCAST, sender, channel);
        return OPRT_EZ_IN_PROGRESS;
    }
    if (way.base != base) {
        PR_DEBUG("from:%d Capture Not Equal i:%d %d-%d", way.number, 1, *way.base, *base);
        way.base.reset();
        return OPRT_EZ_IN_PROGRESS;
    }
    way.state = RECEIVING;
    return OPRT_OK;
}

int TlinkBc::mimo_tlk_bc_capture_head(const MIMO_SUMMARY_S& frame) {
    auto& samples = summaries_[frame.type];
    if (!slide(samples, frame, PREAMBLE_SIZE)) return OPRT_COM_ERROR;
    WINDOW lengths;
    int rssi_sum = 0;
    for (const MIMO_SUMMARY_S& sample : samples) {
        if (sample.channel != frame.channel) return OPRT_COM_ERROR;
        lengths.push_back(sample.length);
        rssi_sum += sample.rssi;
    }
    const int ret = tlk_bc_capture_head(ways_[0], lengths, {}, frame.channel);
    if (lengths.empty()) samples.clear();
    if (ret != OPRT_OK) return ret;
    locked_ = {.rssi = int8_t(rssi_sum / int{PREAMBLE_SIZE}), .type = frame.type};
    PR_DEBUG("[mimo lock] type:%d rssi:%d chan:%d", locked_.type, locked_.rssi, frame.channel);
    return OPRT_OK;
}

int TlinkBc::receive(DIRECTION_S& way, uint16_t length) {
    const auto value = uint16_t(length - *way.base);
    tlk_bc_parse_crc(way.crc, value);
    if (tlk_bc_parse_magic(way.magic, value)) return OPRT_EZ_IN_PROGRESS;
    int ret = sort_rev_data(way, value);
    if (ret == OPRT_OK) ret = tlk_bc_check_data_crc();
    if (ret == OPRT_OK) way.state = COMPLETE;
    return ret;
}

bool TlinkBc::tlk_bc_parse_magic(WINDOW& window, uint16_t value) {
    if (total_ != 0 || value < 0x10 || value > 0x4F || !slide(window, value, 4)) return false;
    PR_DEBUG("mgk data:%04x %04x %04x %04x", window[0], window[1], window[2], window[3]);
    if (!is_field(window)) return false;
    const size_t total = length_fits_its_crc(window) ? byte_of(window, 0) : 0;
    window.clear();
    if (total == 0 || total > TOTAL_MAX) return false;
    total_ = total;
    PR_DEBUG("t_len check ok.Need Seq:%d Flag:%x", int((total + GROUP_BYTES - 1) / GROUP_BYTES),
             unsigned(needed_groups()));
    return true;
}

// The magic field stands right before it and begins alike, so the window must slide.
void TlinkBc::tlk_bc_parse_crc(WINDOW& window, uint16_t value) {
    if (crc_ || value < 0x10 || value > 0x6F || !slide(window, value, 6)) return;
    if (!is_field(window) || !length_fits_its_crc(window)) return;
    PR_DEBUG("crc_da:%02x %02x %02x %02x %02x %02x", window[0], window[1], window[2], window[3],
             window[4], window[5]);
    const uint8_t crc = byte_of(window, 2);
    window.clear();
    has_crc_field_ = true;
    auto& seen = crc_candidates_;
    if (std::ranges::count(seen, crc) != 0) crc_ = crc;
    seen.push_back(crc);
    if (crc_) PR_DEBUG("tlk_bc->crc:%02x", crc);
    if (crc_ || seen.size() < 3) return;
    PR_DEBUG("tlk_bc->crc err: %02x %02x %02x", seen[0], seen[1], seen[2]);
    seen.clear();
}

int TlinkBc::sort_rev_data(DIRECTION_S& way, uint16_t value) {
    if (value < 0x80 || value > 0x1FF) return OPRT_COM_ERROR;
    if (result_) return OPRT_OK;
    WINDOW& window = way.group;
    if (!slide(window, value, 2 + GROUP_BYTES) || !is_group(window)) return OPRT_COM_ERROR;
    const auto index = uint8_t(window[1] & 0x7F);
    if (index < GROUPS_MAX && !(groups_ >> index & 1)) {
        const std::array covered = {index, uint8_t(window[2]), uint8_t(window[3]),
                                    uint8_t(window[4]), uint8_t(window[5])};
        const bool is_whole = (rori_crc8(covered) & 0x7F) == (window[0] & 0x7F);
        window.clear();
        if (!is_whole) return OPRT_COM_ERROR;
        std::copy_n(covered.begin() + 1, GROUP_BYTES, data_.begin() + GROUP_BYTES * index);
        groups_ |= uint32_t{1} << index;
        PR_DEBUG("sort_rev_data: %s", WIFI_HIDDEN);
        PR_DEBUG("from:%d index:%d crc ok. finish_flag:0x%x recv_da_flag:0x%x", way.number, index,
                 unsigned(needed_groups()), unsigned(groups_));
    }
    if (total_ == 0) return OPRT_EZ_IN_PROGRESS;
    if (groups_ & ~needed_groups()) forget_groups();  // one of another, longer text
    return groups_ == needed_groups() ? split_data() : OPRT_EZ_IN_PROGRESS;
}

int TlinkBc::split_data() {
    PR_DEBUG("ALL Rev Finish");
    ByteReader in(text_of(data_).substr(0, total_));
    WIFI_CREDENTIALS_S found;
    found.network.passwd = in.text(in.u8());
    found.token = in.text(in.u8());
    found.network.ssid = in.text(in.left());
    PR_DEBUG("Parse Passwd Len:%d", int(found.network.passwd.size()));
    PR_DEBUG("Parse Token Len:%d", int(found.token.size()));
    PR_DEBUG("Parse SSID Len:%d", int(found.network.ssid.size()));
    if (!in.ok() || !found.fits()) {
        forget_groups();
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("Parse Passwd:%s", WIFI_HIDDEN);
    PR_DEBUG("Parse Token:%s", WIFI_HIDDEN);
    result_ = std::move(found);
    return OPRT_OK;
}

int TlinkBc::tlk_bc_check_data_crc() {
    const uint8_t crc = rori_crc8(std::span(data_).first(total_));
    if (crc_ && crc != *crc_) {
        PR_DEBUG("data crc is failed %02X %02X", crc, *crc_);
        forget_groups();
        crc_candidates_.clear();
        crc_.reset();  // `has_crc_field_` stays: the next attempt is checked too
        return OPRT_COM_ERROR;
    }
    if (has_crc_field_) {
        PR_DEBUG("total_len: %02X ", unsigned(total_));
        if (!crc_ && (crc_candidates_.empty() || crc_candidates_[0] != crc))
            return OPRT_EZ_IN_PROGRESS;
        crc_ = crc;
        PR_DEBUG("data crc is success, crc_cnt:%d", int(crc_candidates_.size()));
    }
    // Only now: of a wrong split, it could be a part of the password.
    PR_DEBUG("Parse SSID:%s", uni_printable(result_->network.ssid).c_str());
    return OPRT_OK;
}

void TlinkBc::forget_groups() {
    groups_ = 0;
    result_.reset();
    for (DIRECTION_S& way : ways_)
        if (way.state == COMPLETE) way.state = RECEIVING;
}

uint32_t TlinkBc::needed_groups() const {
    return (uint32_t{1} << (total_ + GROUP_BYTES - 1) / GROUP_BYTES) - 1;
}

int TlinkBc::finish(const char* entry) {
    if (std::exchange(is_finished_, true)) return OPRT_OK;
    PR_DEBUG("<%s> start mode:%d", entry, int(cbs_.mode));
    cbs_.finish(*result_);
    return OPRT_OK;
}
