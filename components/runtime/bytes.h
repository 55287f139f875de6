// Bytes as they come from a wire or a file, and as they go there.
//
// Every format is read and written field by field, each in its stated byte
// order: `le` is least significant byte first, `be` most significant first.
//
//     ByteReader in(frame);
//     const uint16_t cluster = in.le16();
//     const auto payload = in.bytes(in.u8());
//     if (!in.ok()) return BAD_FRAME;
//
// Give each read a statement of its own, or a place in a braced list: the
// arguments of a call are evaluated in any order.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

// Text as bytes and bytes as text: the same memory, seen the other way.
inline std::span<const uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

inline std::string_view text_of(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Reads from bytes that it borrows. A read past the end gives 0 or nothing and
// makes the reader bad for good, so a parser asks `ok` once, at its end.
class ByteReader final {
public:
    explicit ByteReader(std::span<const uint8_t> data) : rest_(data) {}
    explicit ByteReader(std::string_view data) : rest_(bytes_of(data)) {}

    bool ok() const { return ok_; }
    size_t left() const { return rest_.size(); }  // 0 when bad, so loops end

    // For a parser that finds a field out of range.
    void fail() {
        ok_ = false;
        rest_ = {};
    }

    std::span<const uint8_t> bytes(size_t size) {
        if (size > rest_.size()) {
            fail();
            return {};
        }
        const auto taken = rest_.first(size);
        rest_ = rest_.subspan(size);
        return taken;
    }
    std::span<const uint8_t> rest() { return bytes(left()); }
    std::string_view text(size_t size) { return text_of(bytes(size)); }
    void skip(size_t size) { bytes(size); }

    // A field of `size` bytes whose text ends at the first NUL, if there is one.
    std::string_view padded_text(size_t size) {
        const std::string_view field = text(size);
        return field.substr(0, field.find('\0'));
    }

    template <size_t SIZE>
    std::array<uint8_t, SIZE> array() {
        std::array<uint8_t, SIZE> copy{};
        std::ranges::copy(bytes(SIZE), copy.begin());
        return copy;
    }

    // Numbers of `size` bytes; more than 8 make the reader bad.
    uint64_t le(size_t size) {
        const auto field = number(size);
        uint64_t value = 0;
        for (size_t i = field.size(); i > 0; --i) value = value << 8 | field[i - 1];
        return value;
    }
    uint64_t be(size_t size) {
        uint64_t value = 0;
        for (const uint8_t byte : number(size)) value = value << 8 | byte;
        return value;
    }
    int64_t le_signed(size_t size) { return with_sign(le(size), size); }
    int64_t be_signed(size_t size) { return with_sign(be(size), size); }

    uint8_t u8() { return uint8_t(le(1)); }
    int8_t i8() { return int8_t(le(1)); }
    uint16_t le16() { return uint16_t(le(2)); }
    uint32_t le32() { return uint32_t(le(4)); }
    uint16_t be16() { return uint16_t(be(2)); }
    uint32_t be32() { return uint32_t(be(4)); }

private:
    std::span<const uint8_t> number(size_t size) {
        return bytes(size <= sizeof(uint64_t) ? size : SIZE_MAX);
    }

    static int64_t with_sign(uint64_t value, size_t size) {
        if (value == 0) return 0;
        const size_t unused = 64 - 8 * size;
        return int64_t(value << unused) >> unused;
    }

    std::span<const uint8_t> rest_;
    bool ok_ = true;
};

// Collects bytes: `ByteWriter().u8(command).le16(cluster).take()`. A number is
// cut to its field, so a negative one is written in two's complement.
class ByteWriter final {
public:
    // Numbers of `size` bytes, 8 at most.
    ByteWriter& le(uint64_t value, size_t size) {
        for (size_t i = 0; i < size; ++i, value >>= 8) u8(uint8_t(value));
        return *this;
    }
    ByteWriter& be(uint64_t value, size_t size) {
        le(value, size);
        std::reverse(data_.end() - ptrdiff_t(size), data_.end());
        return *this;
    }

    ByteWriter& u8(uint8_t value) {
        data_.push_back(value);
        return *this;
    }
    ByteWriter& le16(uint16_t value) { return le(value, 2); }
    ByteWriter& le32(uint32_t value) { return le(value, 4); }
    ByteWriter& be16(uint16_t value) { return be(value, 2); }
    ByteWriter& be32(uint32_t value) { return be(value, 4); }

    ByteWriter& bytes(std::span<const uint8_t> run);
    ByteWriter& text(std::string_view run) { return bytes(bytes_of(run)); }
    ByteWriter& fill(size_t size, uint8_t value = 0);
    // A field of `size` bytes: the text, cut or filled up with NULs.
    ByteWriter& padded_text(std::string_view run, size_t size);

    size_t size() const { return data_.size(); }
    std::span<const uint8_t> view() const { return data_; }  // until the next write
    std::vector<uint8_t> take() { return std::exchange(data_, {}); }

private:
    std::vector<uint8_t> data_;
};
