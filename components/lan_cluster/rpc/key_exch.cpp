#include "lan_cluster/rpc/key_exch.h"

#include <algorithm>
#include <utility>

#include "lan/lan_frame.h"
#include "lan/rare_log.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_random.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

using SESSION = LAN_KEY_EXCH_SESSION_S;

constexpr uint16_t HEAD = 0x55AA;
constexpr uint16_t TAIL = 0xAA55;
constexpr size_t HEAD_SIZE = 12;
constexpr size_t RAND_SIZE = 16;
constexpr size_t HMAC_SIZE = 32;
constexpr size_t TRAILER_SIZE = HMAC_SIZE + 2;
constexpr uint8_t TYPE_RAND_A = 3;
constexpr uint8_t TYPE_RAND_B = 4;
constexpr uint8_t TYPE_PROOF = 5;

// Anybody can connect to a gateway and send at any rate what doesn't fit.
bool is_one_to_log() {
    static RareLog unfit;
    return unfit.count().has_value();
}

// Without the padding.
std::string encrypt(const SESSION& s, std::string_view data) {
    std::string sealed;
    (void)lan_ecb_encrypt(s.key, data, sealed);  // there are a key and data
    return sealed.substr(0, data.size());
}

std::string frame(const SESSION& s, uint8_t type, std::string_view data) {
    const std::string sealed = encrypt(s, data);
    ByteWriter out;
    out.be16(HEAD).u8(0).u8(type).be32(uint32_t(sealed.size() + TRAILER_SIZE)).be32(0);
    out.text(sealed).text(cloud_hmac(s.key, sealed)).be16(TAIL);
    return std::string(text_of(out.view()));
}

bool proves_own_rand(const SESSION& s, std::string_view hmac) {
    return cloud_equal(hmac, cloud_hmac(s.key, s.own_rand));
}

int on_rand_a(SESSION& s, std::string_view data, std::string& reply) {
    s.peer_rand = data;
    reply = frame(s, TYPE_RAND_B, s.own_rand + cloud_hmac(s.key, s.peer_rand));
    return OPRT_OK;
}

int on_rand_b(SESSION& s, std::string_view data, std::string& reply) {
    if (!proves_own_rand(s, data.substr(RAND_SIZE))) return OPRT_COM_ERROR;
    s.peer_rand = data.substr(0, RAND_SIZE);
    reply = frame(s, TYPE_PROOF, cloud_hmac(s.key, s.peer_rand));
    return OPRT_OK;
}

int on_proof(SESSION& s, std::string_view data, std::string& reply) {
    if (proves_own_rand(s, data)) return OPRT_OK;
    reply = frame(s, TYPE_RAND_B, " ");  // so that node A doesn't take the close for success
    return OPRT_COM_ERROR;
}

constexpr struct MOVE_S {
    uint8_t type;
    size_t data_size;
    KEY_EXCH_ST_E from;
    int (*run)(SESSION& s, std::string_view data, std::string& reply);
    KEY_EXCH_ST_E to;
} MOVES[] = {
    {TYPE_RAND_A, RAND_SIZE, KEY_EXCH_B_NEW, on_rand_a, KEY_EXCH_B_SENT_RAND},
    {TYPE_RAND_B, RAND_SIZE + HMAC_SIZE, KEY_EXCH_A_SENT_RAND, on_rand_b, KEY_EXCH_A_SENT_HMAC},
    {TYPE_PROOF, HMAC_SIZE, KEY_EXCH_B_SENT_RAND, on_proof, KEY_EXCH_B_DONE},
};

// Null for a head that is wrong. The ends take turns, so nothing may follow a frame.
const MOVE_S* read_head(std::string_view received) {
    ByteReader in(received);
    const uint16_t head = in.be16();
    in.skip(1);
    const uint8_t type = in.u8();
    const uint32_t length = in.be32();
    const MOVE_S* move = std::ranges::find(MOVES, type, &MOVE_S::type);
    if (head == HEAD && move != std::end(MOVES) && length == move->data_size + TRAILER_SIZE &&
        received.size() <= HEAD_SIZE + length)
        return move;
    if (!is_one_to_log()) return nullptr;
    if (head != HEAD)
        PR_ERR("data is invalid");
    else if (move == std::end(MOVES))
        PR_ERR("unknow type: %d", type);
    else
        PR_ERR("len is invalid head len:%d valid len:%d recv len:%d", int(length),
               int(move->data_size + TRAILER_SIZE), int(received.size()));
    return nullptr;
}

int open_data(const SESSION& s, std::string_view whole, size_t data_size, std::string& data) {
    ByteReader in(whole.substr(HEAD_SIZE));
    const std::string_view sealed = in.text(data_size);
    const std::string_view hmac = in.text(HMAC_SIZE);
    const uint16_t tail = in.be16();
    if (tail == TAIL && cloud_equal(hmac, cloud_hmac(s.key, sealed)))
        return lan_ecb_decrypt(s.key, sealed, data);
    if (!is_one_to_log()) return KEY_EXCH_BAD_FRAME;
    if (tail != TAIL)
        PR_ERR("tail is invald: %x", tail);
    else
        PR_ERR("hmac is not match");
    return KEY_EXCH_BAD_FRAME;
}

int on_bytes(SESSION& s, std::string_view bytes, std::string& reply) {
    s.received += bytes;
    if (s.received.size() < HEAD_SIZE) return OPRT_OK;
    const MOVE_S* move = read_head(s.received);
    if (!move) return KEY_EXCH_BAD_FRAME;
    if (s.received.size() < HEAD_SIZE + move->data_size + TRAILER_SIZE) return OPRT_OK;

    std::string data;
    const std::string whole = std::exchange(s.received, {});
    if (const int ret = open_data(s, whole, move->data_size, data); ret != OPRT_OK) return ret;
    if (s.state != move->from) {
        if (is_one_to_log()) PR_WARN("msg type:%d state:%d ", move->type, s.state);
        return OPRT_COM_ERROR;
    }
    s.state = move->to;
    return move->run(s, data, reply);
}

int on_close(SESSION& s) {
    if (!s.received.empty() && is_one_to_log()) PR_ERR("not enough data");
    if (s.state != KEY_EXCH_A_SENT_HMAC || !s.received.empty()) return KEY_EXCH_BAD_FRAME;
    s.state = KEY_EXCH_A_DONE;
    return OPRT_OK;
}

}  // namespace

SESSION lan_key_exch_session_alloc(KEY_EXCH_ST_E state, std::string key) {
    std::string rand(RAND_SIZE, '\0');
    for (char& byte : rand) byte = char(uni_random_range(UINT8_MAX));
    return {state, std::move(key), std::move(rand)};
}

std::string lan_key_exch_send_randA_msg(SESSION& session) {
    session.state = KEY_EXCH_A_SENT_RAND;
    return frame(session, TYPE_RAND_A, session.own_rand);
}

int lan_key_exch_on_data_recv(SESSION& session, std::string_view bytes, std::string& reply) {
    reply.clear();
    const bool is_b = session.state >= KEY_EXCH_B_NEW;
    const int ret = bytes.empty() ? on_close(session) : on_bytes(session, bytes, reply);
    if (ret != OPRT_OK) session.state = is_b ? KEY_EXCH_B_FAILED : KEY_EXCH_A_FAILED;
    return ret;
}

int lan_key_exch_session_key_get(const SESSION& session, std::string& key) {
    if (session.state != KEY_EXCH_A_DONE && session.state != KEY_EXCH_B_DONE) return OPRT_COM_ERROR;
    std::string mixed = session.own_rand;
    for (size_t i = 0; i < RAND_SIZE; i++) mixed[i] = char(mixed[i] ^ session.peer_rand[i]);
    key = encrypt(session, mixed);
    return OPRT_OK;
}
