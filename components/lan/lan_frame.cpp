/*
 * Builds, opens and finds LAN frames from two tables: one with the fixed sizes of each head
 * family, one with the sizes of return code and check in each form. lan_frame_wrap and
 * lan_frame_open take the form's row and derive the lengths from its overhead. lan_frame_peek
 * reads just the clear header, from which LanFrameCutter learns where a frame in a stream should
 * end; the frames it cuts out are then ready for lan_frame_open.
 */
#include "lan/lan_frame.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "lan/rare_log.h"
#include "runtime/aes128.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

using namespace std::string_view_literals;

constexpr size_t WORD_SIZE = 4;  // of head, tail, CRC and return code
constexpr size_t HMAC_SIZE = 32;

struct FAMILY_S {
    LAN_HEAD_E head;
    std::string_view head_bytes;
    std::string_view tail_bytes;
    size_t reserved;   // bytes between head and sequence
    size_t uncounted;  // bytes of a frame that its length field leaves out
    size_t min_total;

    constexpr size_t header_size() const { return 4 * WORD_SIZE + reserved; }
};
// 16 uncounted bytes are the header; the least frame adds CRC 4 and tail 4, which makes 24. The sv
// suffix matters: without it the text would end at the first zero byte.
constexpr FAMILY_S F_55AA = {LAN_HEAD_55AA, "\0\0\x55\xaa"sv, "\0\0\xaa\x55"sv, 0, 16, 24};
// 22 uncounted bytes are header 18 and tail 4; the least frame adds IV 12 and tag 16, which makes
// 50.
constexpr FAMILY_S F_LPV35 = {LAN_HEAD_LPV35, "\0\0\x66\x99"sv, "\0\0\x99\x66"sv, 2, 22, 50};

const FAMILY_S& family_of(LAN_HEAD_E head) {
    return head == LAN_HEAD_LPV35 ? F_LPV35 : F_55AA;
}

struct FORM_S {
    const FAMILY_S& family;
    size_t code_size;
    size_t check_size;  // of CRC, HMAC, or IV and tag

    bool needs_key() const { return check_size != WORD_SIZE; }
    // All of a frame but its payload. For LAN_FORM_CODE_HMAC that is 16 + 4 + 32 + 4 = 56.
    size_t overhead() const { return family.header_size() + code_size + check_size + WORD_SIZE; }
};
// In the order of LAN_FORM_E.
constexpr FORM_S FORMS[] = {
    {F_LPV35, 0, CLOUD_IV_SIZE + CLOUD_TAG_SIZE},
    {F_55AA, 0, WORD_SIZE},
    {F_55AA, WORD_SIZE, WORD_SIZE},
    {F_55AA, 0, HMAC_SIZE},
    {F_55AA, WORD_SIZE, HMAC_SIZE},
};
// Catches a form without a row, but not rows in the wrong order.
static_assert(std::size(FORMS) == LAN_FORM_CODE_HMAC + 1);

// Each byte from 0 to 254.
std::string draw_iv() {
    std::array<uint8_t, CLOUD_IV_SIZE> iv;
    uni_random_bytes(iv);
    for (uint8_t& byte : iv) byte %= 255;
    return std::string(text_of(iv));
}

// The tag also covers the header, from behind the head.
int put_sealed(ByteWriter& out, std::string_view text, std::string_view key, std::string_view iv) {
    std::string sealed, tag;
    // `out` must hold the header and nothing else yet, as all of it behind the head is
    // authenticated. The view points into `out`, so the encryption has to come before anything is
    // appended.
    const CIPHER_PARAMS_S params{key, iv, text_of(out.view().subspan(WORD_SIZE)), text};
    const int ret = mbedtls_cipher_auth_encrypt_wrapper(params, sealed, tag);
    out.text(iv).text(sealed).text(tag);
    return ret;
}

int open_lpv35(const FORM_S& form, std::string_view bytes, std::string_view key, LAN_FRAME_S& out) {
    if (!bytes.starts_with(F_LPV35.head_bytes) || !bytes.ends_with(F_LPV35.tail_bytes))
        return OPRT_LAN_HEAD_OR_TAIL;
    const auto head = lan_frame_peek(bytes);
    // The last test also keeps the text's length, size minus overhead, from wrapping below zero.
    if (!head || head->total_bytes != bytes.size() || bytes.size() < form.overhead())
        return OPRT_COM_ERROR;

    ByteReader in(bytes);
    const std::string_view covered = in.text(F_LPV35.header_size()).substr(WORD_SIZE);
    const std::string_view iv = in.text(CLOUD_IV_SIZE);
    const std::string_view sealed = in.text(bytes.size() - form.overhead());
    const std::string_view tag = in.text(CLOUD_TAG_SIZE);
    std::string text;
    const int ret = mbedtls_cipher_auth_decrypt_wrapper({key, iv, covered, sealed}, tag, text);
    // `out` changes only on success. Its ret_code is 0 because the response word is still inside
    // the text.
    if (ret == OPRT_OK) out = {head->sequence, head->type, 0, std::move(text)};
    return ret;
}

int open_55aa(const FORM_S& form, std::string_view bytes, std::string_view key, LAN_FRAME_S& out) {
    const auto head = lan_frame_peek(bytes);
    if (!head || head->head != LAN_HEAD_55AA) return OPRT_INVALID_PARM;
    if (head->total_bytes < form.overhead() || head->total_bytes > bytes.size())
        return OPRT_INVALID_PARM;
    // Bytes behind the frame are allowed and cut off here, so that the tail is looked for at the
    // claimed end.
    bytes = bytes.substr(0, size_t(head->total_bytes));
    if (!bytes.ends_with(F_55AA.tail_bytes)) return OPRT_INVALID_PARM;

    ByteReader in(bytes);
    in.skip(F_55AA.header_size());
    const auto ret_code = uint32_t(in.be(form.code_size));
    const std::string_view payload = in.text(bytes.size() - form.overhead());
    // The reader now stands behind the payload, with check and tail left. A LAN_FORM_CODE_HMAC
    // frame of 66 bytes has a payload of 10: 30 bytes are covered and 36 are left.
    const std::string_view covered = bytes.substr(0, bytes.size() - in.left());
    if (form.needs_key() && !cloud_equal(in.text(HMAC_SIZE), cloud_hmac(key, covered)))
        return OPRT_COM_ERROR;
    out = {head->sequence, head->type, ret_code, std::string(payload)};
    return OPRT_OK;
}

int run_ecb(decltype(aes128_ecb_encode)& cipher, std::string_view key, std::string_view text,
            std::string& out) {
    // Must come first: taking the first 16 bytes of a shorter key is undefined.
    if (key.size() != LAN_KEY_SIZE) return OPRT_INVALID_PARM;
    std::vector<uint8_t> bytes;
    const int ret = cipher(bytes_of(text), bytes, bytes_of(key).first<LAN_KEY_SIZE>());
    if (ret == OPRT_OK) out = text_of(bytes);
    return ret;
}

}  // namespace

LAN_HEAD_E lan_form_head(LAN_FORM_E form) {
    return FORMS[form].family.head;
}

int lan_frame_wrap(LAN_FORM_E which, const LAN_FRAME_S& frame, std::string_view key,
                   std::string& out, std::string_view iv) {
    const FORM_S& form = FORMS[which];
    const FAMILY_S& family = form.family;
    if (form.needs_key() && key.size() != LAN_KEY_SIZE) return OPRT_INVALID_PARM;

    ByteWriter bytes;
    bytes.text(family.head_bytes).fill(family.reserved).be32(frame.sequence).be32(frame.type);
    // A payload of 10 gives 10 + 50 - 22 = 38 for LPV35, which is IV 12, text 10 and tag 16. For
    // LAN_FORM_CODE_CRC it gives 10 + 28 - 16 = 22.
    bytes.be(frame.payload.size() + form.overhead() - family.uncounted, WORD_SIZE);
    if (which == LAN_FORM_LPV35) {
        const int ret = put_sealed(bytes, frame.payload, key, iv.empty() ? draw_iv() : iv);
        if (ret != OPRT_OK) return ret;
    } else {
        bytes.be(frame.ret_code, form.code_size).text(frame.payload);
        // Either check covers all that is written so far, head included, so it has to be made
        // before the tail is added.
        if (form.needs_key())
            bytes.text(cloud_hmac(key, text_of(bytes.view())));
        else
            bytes.be32(uni_crc32(bytes.view()));
    }
    out = text_of(bytes.text(family.tail_bytes).view());
    return OPRT_OK;
}

int lan_frame_open(LAN_FORM_E which, std::string_view bytes, std::string_view key,
                   LAN_FRAME_S& out) {
    const FORM_S& form = FORMS[which];
    if (bytes.empty() || (form.needs_key() && key.size() != LAN_KEY_SIZE)) return OPRT_INVALID_PARM;
    return (which == LAN_FORM_LPV35 ? open_lpv35 : open_55aa)(form, bytes, key, out);
}

std::optional<LAN_FRAME_HEAD_S> lan_frame_peek(std::string_view bytes) {
    ByteReader in(bytes);
    const uint32_t head = in.be32();
    if (head != LAN_HEAD_55AA && head != LAN_HEAD_LPV35) return std::nullopt;
    const FAMILY_S& family = family_of(LAN_HEAD_E(head));
    in.skip(family.reserved);
    // Braces evaluate from left to right, which is what reads sequence, type and length in their
    // order on the wire. Input that ends too early shows in ok() afterwards.
    const LAN_FRAME_HEAD_S found{family.head, in.be32(), in.be32(),
                                 in.be(WORD_SIZE) + family.uncounted};
    return in.ok() ? std::optional(found) : std::nullopt;
}

std::string lan_frame_with_word(uint32_t word, std::string_view payload) {
    return std::string(text_of(ByteWriter().le32(word).view())).append(payload);
}

int lan_frame_take_word(LAN_FRAME_S& frame) {
    if (frame.payload.size() < WORD_SIZE) return OPRT_COM_ERROR;
    // A word of 1, sent as 01 00 00 00, becomes 0x01000000 here.
    frame.ret_code = ByteReader(frame.payload).be32();
    frame.payload.erase(0, WORD_SIZE);
    return OPRT_OK;
}

int lan_ecb_encrypt(std::string_view key, std::string_view text, std::string& out) {
    return run_ecb(aes128_ecb_encode, key, text, out);
}

int lan_ecb_decrypt(std::string_view key, std::string_view text, std::string& out) {
    return run_ecb(aes128_ecb_decode, key, text, out);
}

void LanFrameCutter::add(std::string_view bytes) {
    // Drops what is done with and sets used_ back to 0 in one go, as it is an offset into the
    // bytes just moved.
    bytes_.erase(0, std::exchange(used_, 0));
    bytes_ += bytes;
    complained_ = false;
}

std::optional<std::string> LanFrameCutter::next() {
    const FAMILY_S& family = family_of(head_);
    for (;;) {
        const size_t start = bytes_.find(family.head_bytes, used_);
        if (start == std::string::npos) {  // the last three bytes may begin a head
            // With 10 bytes left, the last 3 stay; with 2 left, both do. The minimum keeps used_
            // from moving back over bytes already handed out.
            used_ = bytes_.size() - std::min(bytes_.size() - used_, WORD_SIZE - 1);
            return std::nullopt;
        }
        used_ = start;
        const std::string_view rest = std::string_view(bytes_).substr(start);
        const auto head = lan_frame_peek(rest);
        if (!head) return std::nullopt;

        const uint64_t total = head->total_bytes;
        // The upper limit also keeps a huge claimed length from making the cutter collect bytes
        // for a frame that may not come.
        if (total < family.min_total || total > max_total_bytes_) {
            skip_head("lan data len is out of limit", total);
            continue;
        }
        // used_ stays at the head, so the next call tries the same frame again with more bytes.
        if (total > rest.size()) return std::nullopt;
        const std::string_view frame = rest.substr(0, size_t(total));
        if (frame.ends_with(family.tail_bytes)) {
            used_ += frame.size();
            return std::string(frame);
        }
        skip_head("lan frame has a wrong tail", total);
    }
}

void LanFrameCutter::skip_head(const char* why, uint64_t total_bytes) {
    static RareLog failures;
    // Skips the head alone and not the claimed length, which may be wrong: a real frame may begin
    // within it.
    used_ += WORD_SIZE;
    // The exchange comes first, so that one `add` counts as one failure however many heads it
    // skips.
    if (!std::exchange(complained_, true) && failures.count())
        PR_ERR("%s, len:%llu", why, static_cast<unsigned long long>(total_bytes));
}
