#include "zigbee_svc/locks/auth_key.h"

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/z3_work.h"
#include "runtime/hex_text.h"
#include "runtime/log_call.h"
#include "runtime/uni_codec.h"
#include "subdev/subdev_sto.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "zigbee_svc/locks/lock_session.h"
#include "zigbee_svc/locks/rori_encrypt.h"

namespace {

constexpr ENCRYPT_CTX_E CTX = ENCRYPT_CTX_RORI;
constexpr size_t REQUEST_MAX_BYTES = 128;
constexpr uint8_t DIGEST_BYTES = 32;

// --- one request at a time

// Waits for the cloud, and gives the answer for the lock and what its record is to
// keep. Both are dropped when the lock was deleted or bound anew meanwhile.
using ASK = std::function<std::optional<LOCK_CMD_S>(std::optional<LOCK_AUTH_S>& auth)>;

int ask_once(const std::string& dev_id, bool ENCRYPT_DEV_S::*in_flight, const ASK& ask) {
    ENCRYPT_CNTL_S& st = lock_session(CTX);
    std::unique_lock lock(st.mtx);
    ENCRYPT_DEV_S* dev = st.find(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    if (std::exchange(dev->*in_flight, true)) return 0;
    const auto finish = [&st, dev_id, in_flight,
                         serial = dev->serial](const std::optional<LOCK_AUTH_S>& auth) {
        const std::lock_guard again(st.mtx);
        ENCRYPT_DEV_S* same = st.find(dev_id, serial);
        if (same) same->*in_flight = false;
        if (same && auth) same->authkey_obj = auth;
        return same != nullptr;
    };
    lock.unlock();

    const int ret = z3_cloud_post([ask, finish] {
        std::optional<LOCK_AUTH_S> auth;
        const std::optional<LOCK_CMD_S> answer = ask(auth);
        if (finish(auth) && answer) LOG_CALL(gw_process_cmd(*answer));
    });
    if (ret != 0) finish(std::nullopt);
    return ret;
}

// --- the auth key

// Empty unless the member is so many bytes in hexadecimal digits.
std::vector<uint8_t> hex_member(const JSON_PTR& object, const char* name, size_t size) {
    const std::string text = json_string(object.get(), name);
    return uni_ascs_to_hex(text.size() == 2 * size && is_hex_text(text) ? text : "");
}

int rori_encrypt_authkey_req(const std::string& dev_id, std::span<const uint8_t> request,
                             JSON_PTR& answer) {
    const size_t half = request.size() / 2;
    const std::string body = R"({"uuid":)" + json_quoted(dev_id) + R"(,"encryptedAuthKey":")" +
                             uni_hex_to_ascs(request.first(half)) + R"(","hmac":")" +
                             uni_hex_to_ascs(request.last(half)) + R"("})";
    return lock_cloud_request("rori.device.fa.config.get", body, &answer);
}

std::optional<LOCK_CMD_S> fetch_challenge(const std::string& dev_id, uint16_t seq,
                                          std::span<const uint8_t> request,
                                          std::optional<LOCK_AUTH_S>& auth) {
    JSON_PTR answer;
    if (const int ret = rori_encrypt_authkey_req(dev_id, request, answer)) {
        PR_ERR("rori_encrypt_authkey_req ret:%d", ret);
        return std::nullopt;
    }
    const auto hmac_a = hex_member(answer, "hmacRandomA", DIGEST_BYTES);
    const auto hmac_b = hex_member(answer, "hmacRandomB", DIGEST_BYTES);
    const auto aes_b = hex_member(answer, "aesRandomB", DIGEST_BYTES);
    const auto key = hex_member(answer, "sessionKey", sizeof(LOCK_KEY));
    if (hmac_a.empty() || hmac_b.empty() || aes_b.empty() || key.empty()) {
        PR_ERR("authkey json check error");
        return std::nullopt;
    }
    auth = {hmac_b, lock_key_of(key)};
    return LOCK_CMD_S{
        .dev_id = dev_id,
        .cmd = RELIABLE_AUTH_ANSWER,
        .data = ByteWriter().be16(seq).be16(2 * DIGEST_BYTES).bytes(hmac_a).bytes(aes_b).take(),
        .keep_seq = true};
}

// The key counts only when it is stored.
bool check_proof(const std::string& dev_id, std::span<const uint8_t> proof) {
    ENCRYPT_CNTL_S& st = lock_session(CTX);
    const std::lock_guard disk(st.disk_mtx);  // so the record stays
    std::unique_lock lock(st.mtx);
    ENCRYPT_DEV_S* dev = st.find(dev_id);
    const auto auth = dev ? std::exchange(dev->authkey_obj, std::nullopt) : std::nullopt;
    lock.unlock();

    if (!auth) {
        PR_ERR("not found dev authkey obj");
        return false;
    }
    if (!cloud_equal(text_of(proof), text_of(auth->proof))) {
        PR_ERR("authkey hamcrb check failed");
        return false;
    }
    if (const int ret = subdev_sto_encrypt_write(dev_id, auth->session_key)) {
        PR_ERR("authkey check failed, the key is not stored: %d", ret);
        return false;
    }
    lock.lock();
    dev->session_key = auth->session_key;
    return true;
}

bool has_record(std::string_view dev_id) {
    ENCRYPT_CNTL_S& st = lock_session(CTX);
    const std::lock_guard lock(st.mtx);
    return st.find(dev_id) != nullptr;
}

}  // namespace

int rori_encrypt_authkey_get(const DEV_IF_S& dev, std::span<const uint8_t> payload) {
    ByteReader in(payload);
    const uint16_t seq = in.be16();
    in.skip(1);
    const auto bytes = in.bytes(in.u8());
    if (!in.ok() || in.left() != 0 || bytes.size() > REQUEST_MAX_BYTES) {
        PR_ERR("authkey req data lenth err");
        return OPRT_INVALID_PARM;
    }
    if (!has_record(dev.id)) {
        PR_DEBUG("address:%s not found, add new node", dev.id.c_str());
        (void)gw_encrypt_dev_add_bare(CTX, dev.id);  // can't fail
    }
    const std::vector<uint8_t> request(bytes.begin(), bytes.end());
    return ask_once(dev.id, &ENCRYPT_DEV_S::auth_in_flight,
                    std::bind_front(fetch_challenge, dev.id, seq, request));
}

int rori_encrypt_authkey_check(const DEV_IF_S& dev, std::span<const uint8_t> payload) {
    ByteReader in(payload);
    const uint16_t seq = in.be16();
    in.skip(1);
    const uint8_t size = in.u8();
    const auto proof = in.array<DIGEST_BYTES>();
    if (!in.ok() || in.left() != 0 || size != DIGEST_BYTES) {
        PR_ERR("req lenth err");
        return OPRT_INVALID_PARM;
    }
    return z3_work_post([id = dev.id, seq, proof] {
        const uint8_t status = check_proof(id, proof) ? 0 : 1;
        LOG_CALL(gw_process_cmd({.dev_id = id,
                                 .cmd = RELIABLE_AUTH_CHECK,
                                 .data = ByteWriter().be16(seq).be16(1).u8(status).take()}));
    });
}

int rori_reliable_remote_pwd_create(const DEV_IF_S& dev, std::span<const uint8_t> payload) {
    ByteReader in(payload);
    const uint16_t seq = in.be16();
    if (!in.ok()) return OPRT_INVALID_PARM;
    return ask_once(dev.id, &ENCRYPT_DEV_S::pwd_in_flight, [id = dev.id, seq](auto&) {
        const std::string body =
            R"({"mac":)" + json_quoted(id) + R"(,"meshId":)" + json_quoted(get_gw_dev_id()) + '}';
        const int ret = lock_cloud_request("rori.device.lock.remotepwd.create", body, nullptr);
        if (ret != 0) PR_ERR("rori_reliable_remote_pwd_create ret:%d", ret);
        return LOCK_CMD_S{.dev_id = id,
                          .cmd = RELIABLE_REMOTE_PWD,
                          .data = ByteWriter().be16(seq).u8(0).u8(ret != 0).take(),
                          .encrypt = LOCK_ENCRYPTED,
                          .priority = true,
                          .keep_seq = true};
    });
}
