#include "rori_z3/decoders/locks.h"

#include <string>

#include "rori_z3/needs/locks.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"

using namespace z3_decode;

namespace {

constexpr uint16_t DOOR_LOCK = Z3_CLUSTER_DOOR_LOCK;
constexpr uint8_t LOCKED = 1, UNLOCKED = 2;

constexpr WHEN is_yale = subtype<2>;

// The local time, and `tail` with its numbers behind it.
std::string now_with(const char* tail, auto... numbers) {
    UNI_TM_S now;
    (void)uni_sum_time_get(0, now);  // counts from 1970 while the time is unknown
    return uni_format("%04d-%02d-%02d %02d:%02d:%02d ", now.tm_year + 1900, now.tm_mon + 1,
                      now.tm_mday, now.tm_hour, now.tm_min, now.tm_sec) +
           uni_format(tail, numbers...);
}

// A bolt that is stuck half way is neither.
void lock_state(DECODING_S& d, BYTES value) {
    const uint8_t state = value[0];
    if (state != LOCKED && state != UNLOCKED) return;
    if (state == UNLOCKED && rex_lock_is_encrypt_dev(d.uddd))
        PR_DEBUG("rex lock unlock report 106 use event");
    else
        d.add(is_yale(d) ? 101 : 106, PROP_BOOL, state == UNLOCKED);
}

constexpr ROW_S ATTRIBUTES[] = {own(DOOR_LOCK, 0x0000, lock_state, "ucLockState = 0x%x.\n")};

// --- events

// How both kinds of events begin.
struct EVENT_S {
    uint8_t source, code;
    uint16_t user;
    uint8_t pin_length;
};

EVENT_S read_event(ByteReader& in) {
    const EVENT_S event = {in.u8(), in.u8(), in.le16(), in.u8()};
    in.skip(event.pin_length);
    return event;
}

constexpr size_t UP_TO_CODE = 2, UP_TO_USER = 4;  // bytes of an event

enum OPERATION_E : uint8_t {
    LOCK = 1,
    UNLOCK = 2,
    WRONG_CREDENTIAL = 5,
    ONE_TOUCH_LOCK = 7,
    KEY_UNLOCK = 9,
    AUTO_LOCK = 10,
    MANUAL_LOCK = 13,
    MANUAL_UNLOCK = 14,
    MAKERS_ALARM = 16,
};

void yale_operation(DECODING_S& d, const EVENT_S& event, BYTES payload) {
    constexpr uint8_t USER_DPS[] = {2, 41, 7, 5, 1};  // by source: keypad, radio, hand, card, 4
    const uint8_t code = event.code;
    if (code == LOCK || code == ONE_TOUCH_LOCK || code == AUTO_LOCK || code == MANUAL_LOCK) {
        PR_DEBUG("Yale door lock");
        return d.add(101, PROP_BOOL, false);
    }
    if ((code != UNLOCK && code != MANUAL_UNLOCK) || is_too_short(payload, UP_TO_USER)) return;
    PR_DEBUG("Yale door unlock");
    d.add(101, PROP_BOOL, true);
    if (event.source < std::size(USER_DPS))
        d.add(USER_DPS[event.source], PROP_VALUE, event.user);
    else
        PR_DEBUG("not support event source = %d", event.source);
}

void plain_operation(DECODING_S& d, const EVENT_S& event, BYTES payload) {
    if (event.code == WRONG_CREDENTIAL) return rori_z3_lock_alert(d, 4);
    if (event.code == MAKERS_ALARM) return rori_z3_lock_alert(d, 7);
    if (event.code != LOCK && event.code != UNLOCK && event.code != KEY_UNLOCK) {
        PR_WARN("Don't support event code: 0x%x.\n", event.code);
        return;
    }
    if (is_too_short(payload, UP_TO_USER)) return;
    d.add_text(104, now_with("%02d %05d", event.source, event.user));
    if (event.code != LOCK && rex_lock_is_encrypt_dev(d.uddd)) d.add(106, PROP_BOOL, true);
}

void operation_event(DECODING_S& d, BYTES payload) {
    if (is_too_short(payload, UP_TO_CODE)) return;
    ByteReader in(payload);
    const EVENT_S event = read_event(in);
    const auto time = int(in.le32());
    PR_DEBUG("...ucOpeEventSrc:%d ucOpeEventCode:%d usUserId:%d ucPin:%d uiZigbeeTime:%d ",
             event.source, event.code, event.user, event.pin_length, time);
    (is_yale(d) ? yale_operation : plain_operation)(d, event, payload);
}

void programming_event(DECODING_S& d, BYTES payload) {
    constexpr uint8_t MASTER_CODE_CHANGED = 1;
    if (is_too_short(payload, UP_TO_CODE)) return;
    ByteReader in(payload);
    const EVENT_S event = read_event(in);
    const uint8_t user_type = in.u8();
    const uint8_t user_status = in.u8();
    in.skip(4);  // its time
    const uint8_t text_length = in.u8();
    PR_DEBUG("...ucOpeEventSrc:%d ucOpeEventCode:%d usUserId:%d ucPin:%d", event.source, event.code,
             event.user, event.pin_length);
    PR_DEBUG("...ucUserType:%d ucUserSataus:%d", user_type, user_status);
    PR_DEBUG("...ucOpeValueStrLen:%d", text_length);
    if (event.code == MASTER_CODE_CHANGED)
        d.add(9, PROP_ENUM, 6);
    else
        PR_ERR("Don't support event: 0x%x.\n", event.code);
}

void alarm_event(DECODING_S& d, BYTES payload) {
    if (is_too_short(payload, 3)) return;
    ByteReader in(payload);
    const uint8_t code = in.u8();
    const uint16_t cluster = in.le16();
    PR_DEBUG("...ucAlarmCode:%d usAlarmClusterId:0x%04x ", code, cluster);
    if (!is_yale(d)) return;
    if (cluster == DOOR_LOCK)
        d.add(9, PROP_ENUM, code);
    else
        PR_ERR("not support this AlarmClusterId = 0x%04x", cluster);
}

constexpr ROW_S EVENTS[] = {
    own(DOOR_LOCK, 0x20, operation_event),
    own(DOOR_LOCK, 0x21, programming_event),
    own(Z3_CLUSTER_ALARMS, 0x00, alarm_event),
};

// --- encrypted frames

void add_decrypted(DECODING_S& d, const REX_LOCK_ANSWER_S& answer) {
    const uint8_t dpid = answer.result_dpid;
    const auto type = dpid == 122 ? PROP_BOOL : DP_PROP_TP_E(answer.result_dp_type);
    const BYTES value = answer.result;
    if (dpid == 0 || is_too_short(value, 1)) return;  // a key exchange has no DP
    if (type == PROP_BOOL) return d.add(dpid, type, value[0]);
    if (type == PROP_STR) return d.add_text(dpid, text_of(value));
    if (value.size() > 4) {
        PR_ERR("bufLen:%d error", int(value.size()));
        return;
    }
    const auto number = uint32_t(ByteReader(value).be(value.size()));
    d.add(dpid, type, type == PROP_VALUE ? int64_t{int32_t(number)} : int64_t{number});
}

}  // namespace

void DevDataReport_HaDoorLock(const Z3_INPUT_S& in) {
    decode({ATTRIBUTES, {"Don't support clusterid: 0x%x in door lock.\n"}}, in);
}

void DevDataReport_HaDoorLockCmd(const Z3_INPUT_S& in) {
    decode({EVENTS, UNKNOWN_CLUSTER, {"Don't support cmd: 0x%x.\n"}}, in);
}

void DevDataReport_RexLock(const Z3_INPUT_S& in) {
    if (!rex_lock_is_encrypt_dev(in.uddd)) return;
    if (in.frame.data.empty()) {
        PR_ERR("bufLen:%d error", 0);
        return;
    }
    const BYTES behind_counter = BYTES(in.frame.data).subspan(1);
    REX_LOCK_ANSWER_S answer;
    const int ret =
        rex_encrypt_process_rept(rex_encrypt_get_ctx(), in.dev_id, behind_counter, answer);
    if (ret != 0 || answer.ack_type != 0) {
        PR_DEBUG("rex_encrypt_process_rept ret:%d", ret);
        return;
    }
    DECODING_S d = {in};
    add_decrypted(d, answer);
    d.report();
}

void rori_z3_lock_alert(DECODING_S& d, int code) {
    d.add_text(105, now_with("%03d", code));
}
