/*
 * Builds a text piece by piece in a static buffer and sends it out by write(), without heap or
 * stdio. Calls append behind size_; a new object starts at 0 and so overwrites its predecessor's
 * text.
 */
#include "panel_svc/diagnostics/crash_text.h"

#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <climits>

namespace {

char buffer[PATH_MAX + 256];

}  // namespace

CrashText& CrashText::text(std::string_view more) {
    // copy() takes no more than the room left, so size_ can't pass the buffer's end.
    size_ += more.copy(buffer + size_, sizeof buffer - size_);
    return *this;
}

CrashText& CrashText::digits(uint64_t number, int base, size_t least) {
    // The largest uint64_t has 20 decimal digits.
    char written[20];
    const char* end = std::to_chars(std::begin(written), std::end(written), number, base).ptr;
    // Zeros in front: with `least` 8, 0x1a2b becomes "00001a2b".
    for (size_t count = end - written; count < least; ++count) text("0");
    return text({written, end});
}

std::string_view CrashText::view() const {
    return {buffer, size_};
}

void CrashText::write_to(int fd) const {
    for (std::string_view rest = view(); !rest.empty();) {
        const ssize_t wrote = TEMP_FAILURE_RETRY(write(fd, rest.data(), rest.size()));
        if (wrote <= 0) return;
        rest.remove_prefix(wrote);
    }
}
