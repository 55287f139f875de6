// Door locks. One gets its session key from the gateway (0x21, 0x22), the other proves
// itself to the cloud for it (0x40, 0x42); from then on they are alike, and all but
// those frames and the plain query is encrypted.
//
// DP 21 opens the door, each time it comes. Button 1 is somebody's key, which is reported
// until the gateway has acknowledged it; button 2 asks for a password from afar. A
// fingerprint is fetched twice, as bytes and as digits.
#include <numeric>

#include "runtime/aes128.h"
#include "runtime/plat_clock.h"
#include "runtime/types.h"
#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/radio/air.h"
#include "tools/radio/clusters.h"
#include "tools/radio/dp_cluster.h"
#include "tools/radio/role.h"

namespace {

using enum RADIO_ZCL_E;

constexpr uint8_t SET = 0x00, DONE = 0x01, QUERY = 0x03, DYNAMIC_KEY = 0x20, BASE_KEY = 0x21,
                  RANDOM = 0x22, REPORT = 0x23, TIME = 0x24, CLOUD = 0x25, ANSWER = 0x26,
                  AUTH = 0x40, CHALLENGE = 0x41, PROOF = 0x42, WANT_DYNAMIC_KEY = 0x43,
                  REMOTE = 0x44, FINGER = 0x50, WANT_BLOCK = 0x51, BLOCK = 0x52, FETCHED = 0x53;
constexpr uint8_t DP_KEY_USED = 1, DP_OPEN = 21, DP_RANDOM = 0x55, BOOL = 1, VALUE = 2;
constexpr size_t SUFFIX_BYTES = 6, DIGEST_BYTES = 32;
constexpr uint8_t BLOCK_BYTES = 48;
constexpr uint8_t OWN_RANDOM[] = {0xB1, 0xB2, 0xB3, 0xB4};  // the gateway's is random enough

// --- encryption

RADIO_KEY key_of(std::span<const uint8_t> bytes) {
    // Longer input is cut: only its first 16 bytes make the key.
    return ByteReader(bytes).array<16>();
}

// The same choice holds for both directions. The first key travels under the device's id, the
// random numbers under that first key, and all the rest under the session key.
RADIO_KEY key_for(const RADIO_NODE_S& node, uint8_t command) {
    if (command == BASE_KEY) return key_of(bytes_of(node.id));
    return key_of(command == RANDOM ? node.talk.base_key : node.lock.key);
}

void send_sealed(RADIO_NODE_S& node, uint8_t command, const ByteWriter& plain) {
    RADIO_BYTES sealed;
    (void)aes128_ecb_encode(plain.view(), sealed, key_for(node, command));  // it isn't empty
    role_send(node, command, sealed);
}

// Numbers the frames that the lock starts by itself. Answers carry the number of the request
// instead.
ByteWriter own_frame(RADIO_NODE_S& node) {
    return ByteWriter().be16(++node.dp_sequence);
}

// What doesn't open is noise.
template <void (*RUN)(RADIO_NODE_S& node, uint16_t number, ByteReader& in)>
RADIO_ZCL_E sealed(RADIO_CALL_S& call) {
    RADIO_BYTES plain;
    if (aes128_ecb_decode(call.in.rest(), plain, key_for(call.node, call.frame.command())) != 0)
        return ok;
    // The plain text is number, body, 6 bytes of suffix and padding, whose last byte gives its
    // length. Of 16 bytes with a padding of 7, 16 - 6 - 7 = 3 are left: the number and one byte of
    // body.
    const size_t padding = plain.back();
    // The least size keeps the subtraction below from cutting into the number.
    if (padding == 0 || padding > AES128_BLOCK || plain.size() < 2 + SUFFIX_BYTES + padding)
        return ok;
    ByteReader in(ByteReader(plain).bytes(plain.size() - SUFFIX_BYTES - padding));
    const uint16_t number = in.be16();
    RUN(call.node, number, in);
    return ok;
}

// Expects a DP record: id, type, a length of two bytes, value. 55 00 00 04 B1 B2 B3 B4 gives the
// last four bytes.
RADIO_BYTES raw_value(ByteReader& in) {
    in.skip(2);
    const auto value = in.bytes(in.be16());
    return {value.begin(), value.end()};
}

// --- what it lacks, one thing after the other

// Stands in for the one that its maker has given to it and to the cloud.
std::string auth_key(const RADIO_NODE_S& node) {
    // Made from the id alone, so it is the same each time and needn't be stored.
    return cloud_sha256("auth key of " + node.id).substr(0, AES128_BLOCK);
}

void ask_for_challenge(RADIO_NODE_S& node) {
    const std::string key = auth_key(node), nonce = cloud_sha256(node.name).substr(0, AES128_BLOCK);
    // Sent in plain, as there is no session key yet: the nonce, then the start of its HMAC under
    // the auth key, 16 characters each.
    ByteWriter out = own_frame(node);
    out.be16(2 * AES128_BLOCK).text(nonce).text(cloud_hmac(key, nonce).substr(0, AES128_BLOCK));
    role_send(node, AUTH, out.view());
}

// Asks for one thing at a time, in the order in which they build on each other: session key,
// dynamic key, time, then the oldest report. The handlers of the answers fill in what was missing
// and start the next round. False means that there is nothing to ask.
bool ask_what_lacks(RADIO_NODE_S& node) {
    const RADIO_LOCK_S& lock = node.lock;
    // This lock can't ask for a session key; the gateway has to begin.
    if (lock.key.empty() && role_of(node) != &RADIO_AUTH_LOCK) return false;
    if (lock.key.empty())
        ask_for_challenge(node);
    else if (lock.dynamic_key.empty())
        role_send(node, WANT_DYNAMIC_KEY, own_frame(node).view());
    else if (lock.time == 0)
        send_sealed(node, TIME, own_frame(node));
    else if (!lock.reports.empty())
        send_sealed(node, REPORT, ByteWriter().bytes(lock.reports.front()));
    else
        return false;
    return true;
}

void catch_up(RADIO_NODE_S& node) {
    role_repeat(node, node.talk.timer, [&node] { return ask_what_lacks(node); });
}

// The gateway's turn comes first.
void catch_up_later(RADIO_NODE_S& node) {
    // Uses the same timer as catch_up(). The callback holds a reference to the node, which must
    // live until it has run or is cancelled.
    constexpr int64_t PATIENCE_MS = 10'000;
    node.air->time.restart(node.talk.timer, plat_peer_ms(PATIENCE_MS), [&node] { catch_up(node); });
}

// A gateway takes a lock that keeps quiet for five minutes for dead.
void show_life(RADIO_NODE_S& node) {
    // Two reports fall within the five minutes, so one may get lost.
    constexpr uint16_t EVERY_S = 120;
    RADIO_SLOT_S* version = device_slot(node, radio_basic(node, RADIO_BASIC_VERSION));
    if (!version) return;
    device_configure(*version, {.min_s = 0, .max_s = EVERY_S});
    device_report(node);
}

void wake(RADIO_NODE_S& node) {
    // A time of 0 counts as unknown, so it is asked for again. Keys and open reports are kept.
    node.lock.time = 0;
    show_life(node);
    catch_up(node);
}

// --- keys

void on_base_key(RADIO_NODE_S& node, uint16_t number, ByteReader& in) {
    // The answer is sealed under the id, not under the key that has just come.
    node.talk.base_key = raw_value(in);
    send_sealed(node, BASE_KEY, ByteWriter().be16(number).u8(0));
}

void on_random(RADIO_NODE_S& node, uint16_t number, ByteReader& in) {
    // The gateway's random bytes, our four and the salt, in this order; the other side must join
    // them alike to get the same key.
    node.lock.key =
        ByteWriter().bytes(raw_value(in)).bytes(OWN_RANDOM).text(node.air->lock_salt).take();
    // It belongs to the old session. Emptied, it is asked for again by ask_what_lacks().
    node.lock.dynamic_key.clear();
    // Goes out under the base key: the gateway can't work out the session key before it has read
    // our random bytes.
    send_sealed(node, RANDOM,
                ByteWriter().be16(number).u8(DP_RANDOM).u8(0).be16(4).bytes(OWN_RANDOM));
    catch_up_later(node);
}

void on_dynamic_key(RADIO_NODE_S& node, uint16_t number, ByteReader& in) {
    node.lock.dynamic_key = raw_value(in);
    send_sealed(node, DYNAMIC_KEY, ByteWriter().be16(number).u8(0));
    catch_up_later(node);
}

// The cloud has sealed a secret under the auth key; proof and session key come from that.
RADIO_ZCL_E on_challenge(RADIO_CALL_S& call) {
    RADIO_NODE_S& node = call.node;
    const std::string key = auth_key(node);
    // Number, length and a digest that isn't used. With the 32 bytes of the secret that makes the
    // 68 in the table.
    call.in.skip(4 + DIGEST_BYTES);
    // The raw decoding knows no padding: the secret is exactly two blocks.
    RADIO_BYTES secret(DIGEST_BYTES);
    if (aes128_ecb_decode_raw(call.in.rest(), secret, key_of(bytes_of(key))) != 0) return malformed;
    // Kept here until the verdict, when its first half becomes the session key.
    node.talk.base_key = secret;
    role_send(node, PROOF,
              own_frame(node).be16(DIGEST_BYTES).text(cloud_hmac(key, text_of(secret))).view());
    return ok;
}

RADIO_ZCL_E on_verdict(RADIO_CALL_S& call) {
    RADIO_NODE_S& node = call.node;
    call.in.skip(4);
    // The size test also stops a verdict that comes without a challenge before it.
    if (call.in.u8() != 0 || node.talk.base_key.size() < AES128_BLOCK) return ok;
    node.lock.key.assign(node.talk.base_key.begin(), node.talk.base_key.begin() + AES128_BLOCK);
    catch_up(node);
    return ok;
}

// --- its life

void on_set(RADIO_NODE_S& node, uint16_t number, ByteReader& in) {
    const auto records = in.rest();
    const auto stored = dp_cluster_store(node, 1, records);
    // Counts each command and not each change, so a second 1 opens the door again.
    for (const RADIO_SLOT_S* slot : stored) {
        const RADIO_VALUE_S& dp = slot->value;
        if (dp.at.id != DP_OPEN || dp.type != BOOL || dp.bytes != RADIO_BYTES{1}) continue;
        ++node.lock.openings;
        // The two lists grow together: the same index is the same opening.
        node.lock.opened_by.push_back(number);
        node.lock.opened_ms.push_back(plat_now_ms());
        node.air->tell(node.name + " opens");
    }
    // The answer repeats the records under the number of the request. If none was stored there is
    // no answer.
    if (!stored.empty()) send_sealed(node, DONE, ByteWriter().be16(number).bytes(records));
}

RADIO_ZCL_E on_query(RADIO_CALL_S&) {
    return ok;  // it has nothing but events to tell
}

void on_time(RADIO_NODE_S& node, uint16_t, ByteReader& in) {
    node.lock.time = in.be32();
    // Kept with the time so that time_of() can let it run on.
    node.lock.time_ms = plat_now_ms();
    catch_up(node);
}

void on_cloud(RADIO_NODE_S& node, uint16_t number, ByteReader& in) {
    node.lock.has_cloud = in.u8() != 0;
    send_sealed(node, ANSWER, ByteWriter().be16(number).u8(0));
}

void on_reported(RADIO_NODE_S& node, uint16_t number, ByteReader&) {
    auto& reports = node.lock.reports;
    // The front report begins with its own number. An acknowledgement that comes twice or late
    // matches nothing, and can't remove the next report.
    if (reports.empty() || ByteReader(reports.front()).be16() != number) return;
    reports.erase(reports.begin());
    catch_up(node);
}

void on_remote(RADIO_NODE_S& node, uint16_t, ByteReader& in) {
    // Only a result of 0 counts.
    node.lock.remote_passwords += in.be16() == 0;
}

uint32_t time_of(const RADIO_LOCK_S& lock) {
    // A time of 1000 that came 2500 ms ago gives 1002.
    return lock.time == 0 ? 0 : lock.time + uint32_t((plat_now_ms() - lock.time_ms) / 1000);
}

int press(RADIO_NODE_S& node, uint8_t button) {
    RADIO_LOCK_S& lock = node.lock;
    if (button > 2) return OPRT_NOT_FOUND;
    if (button == 2) {
        send_sealed(node, REMOTE, own_frame(node));
        return 0;
    }
    // The number is fixed here and goes out again with every repeat, or on_reported() couldn't
    // match it. A report without a known time says so in its first byte and has 0 as time.
    ByteWriter report = own_frame(node);
    report.u8(lock.time != 0).be32(time_of(lock)).u8(DP_KEY_USED).u8(VALUE).be16(4);
    lock.reports.push_back(report.be32(uint32_t(++lock.key_uses)).take());
    catch_up(node);
    return 0;
}

// --- fingerprints

bool is_fetching_digits(const RADIO_FETCH_S& file) {
    return file.bytes.size() >= file.size;
}

void ask_for_block(RADIO_NODE_S& node) {
    role_repeat(node, node.talk.fetch.timer, [&node] {
        const RADIO_FETCH_S& file = node.talk.fetch;
        const bool digits = is_fetching_digits(file);
        // Worked out anew for each request. With a size of 100, 148 bytes fetched mean digits from
        // offset 48.
        const auto offset = uint16_t(file.bytes.size() - (digits ? file.size : 0));
        send_sealed(node, WANT_BLOCK,
                    own_frame(node).u8(digits).bytes(file.name).be16(offset).u8(BLOCK_BYTES));
        return true;
    });
}

void on_finger(RADIO_NODE_S& node, uint16_t, ByteReader& in) {
    RADIO_FETCH_S& file = node.talk.fetch;
    in.skip(1);
    const auto name = in.bytes(6);  // token and finger
    in.skip(8);                     // when it is valid
    file.name.assign(name.begin(), name.end());
    file.size = in.be16();
    // Braces evaluate from left to right: the first sum is for the bytes, the second for the
    // digits.
    file.sums = {in.be32(), in.be32()};
    // A fetch that is still under way is dropped, and the new one starts at offset 0.
    file.bytes.clear();
    ask_for_block(node);
}

// The digits are kept behind the bytes.
void on_block(RADIO_NODE_S& node, uint16_t, ByteReader& in) {
    RADIO_FETCH_S& file = node.talk.fetch;
    const size_t start = in.u8() ? file.size : 0;
    // The gateway refuses, so asking ends.
    if (in.u8() != 0) return node.air->time.cancel(file.timer);
    const uint16_t finger = in.be16();
    // Takes a block only where the last one ended, so one that comes twice is dropped. Digits at
    // offset 48 of a file of 100 belong at 148.
    if (start + in.be16() != file.bytes.size()) return;
    std::ranges::copy(in.bytes(in.u8()), std::back_inserter(file.bytes));
    // Each byte has two digits, so the whole is three times the size.
    if (file.bytes.size() < 3 * file.size) return ask_for_block(node);

    // Without this the last request would go on being repeated.
    node.air->time.cancel(file.timer);
    const auto digits = file.bytes.begin() + ptrdiff_t(file.size);
    // Both parts must match their sums before the finger is kept; the gateway is told 0 for
    // success and 1 for failure.
    const bool is_sound = std::accumulate(file.bytes.begin(), digits, 0U) == file.sums[0] &&
                          std::accumulate(digits, file.bytes.end(), 0U) == file.sums[1];
    if (is_sound) node.lock.fingers.push_back(finger);
    if (is_sound) node.file.assign(file.bytes.begin(), digits);
    send_sealed(node, FETCHED, own_frame(node).be16(!is_sound));
}

constexpr uint16_t DPS = RADIO_DP_CLUSTER;
// Sealed commands have 0 here, as sealed() tests the length itself after decoding.
constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {DPS, SET, 0, sealed<on_set>},
    {DPS, QUERY, 0, on_query},
    {DPS, BASE_KEY, 0, sealed<on_base_key>},
    {DPS, RANDOM, 0, sealed<on_random>},
    {DPS, DYNAMIC_KEY, 0, sealed<on_dynamic_key>},
    {DPS, CHALLENGE, 68, on_challenge},
    {DPS, PROOF, 5, on_verdict},
    {DPS, REPORT, 0, sealed<on_reported>},
    {DPS, TIME, 0, sealed<on_time>},
    {DPS, CLOUD, 0, sealed<on_cloud>},
    {DPS, REMOTE, 0, sealed<on_remote>},
    {DPS, FINGER, 0, sealed<on_finger>},
    {DPS, BLOCK, 0, sealed<on_block>},
};

}  // namespace

constinit const RADIO_ROLE_S RADIO_LOCK = {"lock", COMMANDS, wake, press};
// Differs from the other only in name, but ask_what_lacks() tells the two apart by the address of
// this object.
constinit const RADIO_ROLE_S RADIO_AUTH_LOCK = {"authlock", COMMANDS, wake, press};
