/*
 * Holds the ByteWriter calls that append whole runs; each returns the writer, so calls chain.
 */
#include "runtime/bytes.h"

ByteWriter& ByteWriter::bytes(std::span<const uint8_t> run) {
    data_.insert(data_.end(), run.begin(), run.end());
    return *this;
}

ByteWriter& ByteWriter::fill(size_t size, uint8_t value) {
    data_.resize(data_.size() + size, value);
    return *this;
}

ByteWriter& ByteWriter::padded_text(std::string_view run, size_t size) {
    // Cut first, so that the fill size below cannot wrap.
    run = run.substr(0, size);
    return text(run).fill(size - run.size());
}
