#include "gateway_replacement/archive/ty_tar.h"

#define ZLIB_CONST
#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <numeric>
#include <set>

#include "runtime/bytes.h"
#include "runtime/number_text.h"
#include "runtime/tal_file.h"
#include "runtime/uni_text.h"
#include "storage/live_file.h"
#include "storage/store_file.h"

namespace {

// --- headers

constexpr size_t RECORD = 512;

struct FIELD_S {
    size_t at, size;
};
constexpr FIELD_S NAME = {0, 100}, MODE = {100, 8}, OWNER = {108, 8}, SIZE = {124, 12};
constexpr FIELD_S TIME = {136, 12}, CHECKSUM = {148, 8}, TYPE = {156, 1};
constexpr FIELD_S MAGIC = {257, 6}, FOLDER = {345, 155};  // only other writers have these

size_t padding_of(size_t size) {
    return (RECORD - size % RECORD) % RECORD;
}

std::string_view text_in(std::string_view header, FIELD_S field) {
    return ByteReader(header.substr(field.at)).padded_text(field.size);
}

std::optional<uint32_t> number_in(std::string_view header, FIELD_S field) {
    std::string_view digits = text_in(header, field);
    digits.remove_prefix(std::min(digits.find_first_not_of(' '), digits.size()));
    digits = digits.substr(0, digits.find(' '));
    return number_of_text<uint32_t>(digits, 8);
}

uint32_t checksum_of(std::string header) {
    header.replace(CHECKSUM.at, CHECKSUM.size, CHECKSUM.size, ' ');
    const auto bytes = bytes_of(header);
    return std::accumulate(bytes.begin(), bytes.end(), uint32_t{0});
}

std::string octal(size_t number, int digits) {
    return uni_format("%0*zo", digits, number);
}

std::string header_of(const ARCHIVE_FILE_S& file) {
    std::string header(RECORD, '\0');
    const auto put = [&](FIELD_S field, std::string_view text) {
        text.copy(header.data() + field.at, field.size);
    };
    put(NAME, file.name);
    put(MODE, "664");
    put(OWNER, "0");
    put(SIZE, octal(file.bytes.size(), 1));
    put(TIME, "0");
    put(TYPE, "0");
    put(CHECKSUM, octal(checksum_of(header), 6) + '\0' + ' ');
    return header;
}

bool is_plain_name(std::string_view name) {
    return !name.empty() && name.size() < NAME.size && name.find('/') == name.npos;
}

// Empty for an entry that doesn't count.
std::string_view name_in(std::string_view header) {
    const std::string_view type = text_in(header, TYPE);
    if (!type.empty() && type != "0") return {};
    if (text_in(header, MAGIC) == "ustar" && !text_in(header, FOLDER).empty()) return {};
    std::string_view name = text_in(header, NAME);
    if (name.starts_with("./")) name.remove_prefix(2);
    return is_plain_name(name) ? name : std::string_view();
}

// --- streams

constexpr int WINDOW_BITS = 15;
constexpr int EITHER_CONTAINER = 32;
constexpr int MEMORY_LEVEL = 9;

// Z_STREAM_END when all went well.
int pump(z_stream& stream, int (*step)(z_stream*, int), int flush, std::string_view in,
         std::string& out) {
    stream.next_in = bytes_of(in).data();
    stream.avail_in = uInt(in.size());
    std::array<uint8_t, 10240> block;
    out.clear();
    int status = Z_OK;
    while (status == Z_OK) {
        stream.next_out = block.data();
        stream.avail_out = block.size();
        status = step(&stream, flush);
        out += text_of(std::span(block).first(block.size() - stream.avail_out));
        if (out.size() > TAR_PLAIN_MAX) return Z_MEM_ERROR;
    }
    PR_DEBUG("Total input bytes: %u", unsigned(stream.total_in));
    PR_DEBUG("Total output bytes: %u", unsigned(stream.total_out));
    return status;
}

// --- paths

std::string last_part(const std::string& path) {
    return path.substr(path.rfind('/') + 1);
}

// Empty, which has no last part, when they make no path.
std::string path_of(std::string_view name, std::string_view dir) {
    if (dir.empty() || !is_plain_name(name)) return {};
    return std::string(dir) + (dir.ends_with('/') ? "" : "/") + std::string(name);
}

int invalid() {
    PR_ERR("PARAM invalid.");
    return OPRT_INVALID_PARM;
}

}  // namespace

const std::string* archive_find(const ARCHIVE& archive, std::string_view name) {
    const auto file = std::ranges::find(archive, name, &ARCHIVE_FILE_S::name);
    return file == archive.end() ? nullptr : &file->bytes;
}

std::string ty_tar_finalize(const ARCHIVE& archive) {
    std::string tar;
    for (const ARCHIVE_FILE_S& file : archive)
        tar.append(header_of(file)).append(file.bytes).append(padding_of(file.bytes.size()), '\0');
    return tar.append(2 * RECORD, '\0');
}

std::optional<ARCHIVE> ty_tar_read(std::string_view tar) {
    ARCHIVE archive;
    std::set<std::string_view> seen;
    for (ByteReader in(tar); in.left() >= RECORD;) {
        const std::string_view header = in.text(RECORD);
        if (header.find_first_not_of('\0') == header.npos) return archive;
        const auto size = number_in(header, SIZE);
        if (!size || number_in(header, CHECKSUM) != checksum_of(std::string(header))) break;

        const std::string_view bytes = in.text(*size);
        in.skip(padding_of(*size));
        if (const std::string_view name = name_in(header);
            !name.empty() && seen.insert(name).second)
            archive.push_back({std::string(name), std::string(bytes)});
    }
    PR_ERR("the archive is cut or damaged");
    return std::nullopt;
}

int ty_tar_compress_file(std::string_view plain, std::string& packed) {
    z_stream stream = {};
    int status = deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, WINDOW_BITS, MEMORY_LEVEL,
                              Z_DEFAULT_STRATEGY);
    if (status == Z_OK) status = pump(stream, deflate, Z_FINISH, plain, packed);
    deflateEnd(&stream);
    if (status == Z_STREAM_END) return 0;
    PR_ERR("deflate() failed with status %i!", status);
    return OPRT_TAR_FAILED;
}

int ty_tar_uncompress_file(std::string_view packed, std::string& plain) {
    z_stream stream = {};
    int status = inflateInit2(&stream, WINDOW_BITS + EITHER_CONTAINER);
    if (status == Z_OK) status = pump(stream, inflate, Z_NO_FLUSH, packed, plain);
    inflateEnd(&stream);
    if (status == Z_STREAM_END) return 0;
    PR_ERR("inflate() failed with status %i!", status);
    return OPRT_TAR_FAILED;
}

int ty_tar_file_add(const std::string& path, ARCHIVE& archive) {
    ARCHIVE_FILE_S file = {last_part(path), {}};
    if (!is_plain_name(file.name)) return invalid();
    if (!uni_fs_is_exist(path)) {
        PR_DEBUG("file %s not exist", path.c_str());
        return OPRT_TAR_NO_FILE;
    }
    if (rori_iot_read_file(path, file.bytes) != 0) {
        PR_ERR("fopen %s failed", path.c_str());
        return OPRT_TAR_OPEN_FAILED;
    }
    archive.push_back(std::move(file));
    return 0;
}

int ty_tar_file_extract(const std::string& path, const ARCHIVE& archive) {
    if (!is_plain_name(last_part(path))) return invalid();
    const std::string* bytes = archive_find(archive, last_part(path));
    if (!bytes) return OPRT_NOT_FOUND;
    if (replace_file(path, bytes_of(*bytes)) == 0) return 0;
    PR_ERR("write file:%s,size:%d faild.", path.c_str(), int(bytes->size()));
    return OPRT_TAR_FAILED;
}

int rori_fr_tar_file_add(std::string_view name, std::string_view dir, ARCHIVE& archive) {
    return ty_tar_file_add(path_of(name, dir), archive);
}

int rori_fr_tar_file_extract(std::string_view name, std::string_view dir, const ARCHIVE& archive) {
    return ty_tar_file_extract(path_of(name, dir), archive);
}
