#include "tal_zigbee_host_slabs/files/table_text.h"

#include <algorithm>
#include <charconv>

#include "runtime/number_text.h"

namespace {

constexpr std::string_view BLANKS = " \t\r\n";

void put(std::string& text, unsigned number, int base = 16) {
    char word[16];
    text.append(word, std::to_chars(word, word + sizeof word, number, base).ptr);
    text += ' ';
}

// A word that is missing or out of its field's range makes it bad for good.
class WordReader final {
public:
    explicit WordReader(std::string_view text) : rest_(text) {}
    bool ok() const { return ok_; }

    bool only(std::string_view last) const {
        WordReader ahead = *this;
        return ahead.word() == last && ahead.word().empty();
    }

    void take(std::unsigned_integral auto& field, int base = 16) {
        if (!number_take(word(), field, base)) ok_ = false;
    }

private:
    std::string_view word() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(BLANKS), rest_.size()));
        const std::string_view next = rest_.substr(0, rest_.find_first_of(BLANKS));
        rest_.remove_prefix(next.size());
        return next;
    }

    std::string_view rest_;
    bool ok_ = true;
};

}  // namespace

std::string device_table_text(std::span<const TAL_ZG_DEVICE_TABLE_S> entries) {
    std::string text;
    for (const TAL_ZG_DEVICE_TABLE_S& entry : entries) {
        if (!entry.in_use()) continue;
        put(text, entry.node_id);
        put(text, entry.endpoint);
        put(text, entry.device_id);
        for (const uint8_t byte : entry.eui64) put(text, byte);
        for (const uint16_t cluster : entry.clusters) put(text, cluster);
        put(text, entry.client_start, 10);
    }
    return text + "\r\nffffffff\r\n";
}

std::string zone_table_text(std::span<const TAL_ZG_IAS_TABLE_S> entries) {
    std::string text;
    for (const TAL_ZG_IAS_TABLE_S& entry : entries) {
        if (!entry.in_use()) continue;
        put(text, entry.zone_id);
        put(text, entry.zone_status);
        put(text, entry.zone_state);
        put(text, entry.endpoint);
        put(text, entry.zone_type);
        for (const uint8_t byte : entry.eui64) put(text, byte);
    }
    return text + "ff";
}

std::optional<std::vector<TAL_ZG_DEVICE_TABLE_S>> device_table_parse(std::string_view text,
                                                                     size_t clusters) {
    std::vector<TAL_ZG_DEVICE_TABLE_S> entries;
    for (WordReader in(text); !in.only("ffffffff") && entries.size() < ZB_DEVICE_TABLE_SIZE;) {
        TAL_ZG_DEVICE_TABLE_S entry;
        in.take(entry.node_id);
        in.take(entry.endpoint);
        in.take(entry.device_id);
        if (entry.in_use()) {
            for (uint8_t& byte : entry.eui64) in.take(byte);
            for (uint16_t& cluster : std::span(entry.clusters).first(clusters)) in.take(cluster);
            in.take(entry.client_start, 10);
            entries.push_back(entry);
        }
        if (!in.ok()) return std::nullopt;
    }
    return entries;
}

std::vector<TAL_ZG_IAS_TABLE_S> zone_table_parse(std::string_view text) {
    std::vector<TAL_ZG_IAS_TABLE_S> entries;
    for (WordReader in(text); entries.size() < ZB_IAS_TABLE_SIZE;) {
        TAL_ZG_IAS_TABLE_S entry{.node_id = 0};
        in.take(entry.zone_id);
        in.take(entry.zone_status);
        in.take(entry.zone_state);
        in.take(entry.endpoint);
        in.take(entry.zone_type);
        for (uint8_t& byte : entry.eui64) in.take(byte);
        if (!in.ok() || !entry.in_use()) break;
        entries.push_back(entry);
    }
    return entries;
}
