#include "cloud_storage/picture_cipher.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "cloud_storage/cloud_httpc.h"
#include "cloud_storage/cloud_storage.h"
#include "runtime/aes128.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"

namespace {

constexpr uint32_t FORMAT_VERSION = 1;
constexpr size_t HEADER_SIZE = 64;
constexpr int BUFFER_SIZE = 307200;  // of those who open a picture

using BLOCK = std::array<uint8_t, AES128_BLOCK>;

struct STATE_S {
    std::mutex mtx;                                        // guards the keys
    std::map<std::string, std::string, std::less<>> keys;  // by node id
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool known_key(std::string_view node_id, std::string& key) {
    const std::lock_guard lock(state().mtx);
    const auto found = state().keys.find(node_id);
    if (found == state().keys.end()) return false;
    key = found->second;
    return true;
}

BLOCK block_of(std::string_view text) {
    BLOCK block{};
    std::ranges::copy(text.substr(0, block.size()), block.begin());
    return block;
}

int choose_key(std::string_view given, BLOCK& block) {
    std::string key(given);
    if (!key.empty()) {
        PR_DEBUG("use local key");
    } else if (const int ret = picture_key_fetch({}, key)) {
        PR_ERR("get cloud sec key is error");
        return ret;
    }
    block = block_of(key);
    return key.size() <= PICTURE_KEY_LEN ? OPRT_OK : OPRT_INVALID_PARM;
}

enum class LENGTH_E { plain, cipher };

int encrypt(std::string_view plain, std::string_view key_text, LENGTH_E length, std::string& out) {
    BLOCK key;
    if (const int ret = choose_key(key_text, key)) return ret;
    const std::string iv = uni_random_string(AES128_BLOCK);
    std::vector<uint8_t> cipher;
    if (const int ret = aes128_cbc_encode(bytes_of(plain), key, block_of(iv), cipher)) return ret;
    PR_DEBUG("en with iv[%s], size %d to %d", iv.c_str(), int(plain.size()), int(cipher.size()));

    ByteWriter file;
    file.le32(FORMAT_VERSION).text(iv);
    file.le32(uint32_t(length == LENGTH_E::plain ? plain.size() : cipher.size()));
    out = text_of(file.fill(HEADER_SIZE - file.size()).bytes(cipher).view());
    PR_DEBUG("en with size %d to %d", int(plain.size()), int(out.size()));
    return OPRT_OK;
}

}  // namespace

int picture_key_fetch(std::string_view node_id, std::string& key) {
    if (known_key(node_id, key)) return OPRT_OK;
    JSON_PTR answer;
    const int ret = node_id.empty() ? cloud_httpc_get_storage_secret(answer)
                                    : cloud_httpc_get_sub_storage_secret(node_id, answer);
    if (ret != OPRT_OK) return ret;

    const std::string issued = json_string(answer.get(), "encryptKey");
    if (issued.empty() || issued.size() > PICTURE_KEY_LEN) {
        PR_ERR("%s", issued.empty() ? "fail to get value for encryptKey"
                                    : "invalid key value for encryptKey");
        return OPRT_STORAGE_BAD_ANSWER;
    }
    PR_DEBUG("en with key md5 %s", uni_hex_to_ascs(uni_md5_digest(bytes_of(issued))).c_str());
    const std::lock_guard lock(state().mtx);
    key = state().keys.emplace(node_id, issued).first->second;
    return OPRT_OK;
}

int picture_key_get(std::string_view node_id, std::string& key) {
    if (known_key(node_id, key)) return OPRT_OK;
    PR_ERR("aes key is not update");
    return OPRT_COM_ERROR;
}

int picture_encrypt(std::string_view picture, std::string_view key, std::string& out) {
    if (picture.size() <= PICTURE_SIZE_MAX) return encrypt(picture, key, LENGTH_E::plain, out);
    PR_ERR("invalid size >= %d-16-head size", BUFFER_SIZE);
    return OPRT_INVALID_PARM;
}

int map_encrypt(std::string_view map, std::string_view key, std::string& out) {
    return key.empty() ? OPRT_INVALID_PARM : encrypt(map, key, LENGTH_E::cipher, out);
}

int picture_decrypt(std::string_view data, std::string_view key_text, std::string& picture) {
    ByteReader in(data);
    in.skip(sizeof FORMAT_VERSION);
    const BLOCK iv = in.array<AES128_BLOCK>();
    in.skip(HEADER_SIZE - sizeof FORMAT_VERSION - iv.size());
    const auto cipher = in.rest();
    if (cipher.empty() || cipher.size() % AES128_BLOCK != 0) return OPRT_INVALID_PARM;

    BLOCK key;
    std::vector<uint8_t> plain;
    if (const int ret = choose_key(key_text, key)) return ret;
    if (const int ret = aes128_cbc_decode(cipher, key, iv, plain)) return ret;
    const uint8_t padding = plain.back();
    if (padding == 0 || padding > AES128_BLOCK ||
        std::count(plain.end() - padding, plain.end(), padding) != padding)
        return OPRT_INVALID_PARM;

    picture = text_of(std::span(plain).first(plain.size() - padding));
    PR_DEBUG("de with iv[%s], size %d to %d", uni_printable(text_of(iv)).c_str(), int(data.size()),
             int(picture.size()));
    return OPRT_OK;
}

size_t encrypted_size(size_t plain_size) {
    return HEADER_SIZE + (plain_size / AES128_BLOCK + 1) * AES128_BLOCK;
}
