// The stand-in radio: a Zigbee co-processor on a pseudo-terminal, and the
// devices of a home around it, to run gateways against at home and in tests.
//
// It speaks the bytes of the serial line and knows nothing of the gateway.
// Network, firmware and devices lie in "radio.json" in its directory, so a radio
// started again there goes on where it stopped.
//
// Call from any thread. A device is named by its name ("light1") or by the start
// of its id. Its times go by plat_now_ms, but a frame takes no time on the air,
// so a clock that stands still stops nothing but timers. The waits below count
// real time. Results are 0, OPRT_NOT_FOUND for no such device or attribute, or
// OPRT_INVALID_PARM.
//
//     StandInRadio radio;
//     ASSERT_EQ(radio.start(dir, {.port = "/dev/ttyS1"}), 0);
//     const std::string light = radio.pair("light");
//     ... the gateway forms a network and opens it ...
//     ASSERT_TRUE(radio.wait_joined(light));
//     radio.press(light);
//     EXPECT_EQ(radio.get(light, {0x0006, 0x0000}), RADIO_BYTES{1});
#pragma once

#include <functional>
#include <memory>

#include "tools/radio/catalogue.h"
#include "tools/radio/radio_state.h"

struct RADIO_OPTIONS_S {
    std::string port{};  // the symbolic link to make; empty: "port" in the directory
    // What a new radio is; one that is started again has what was last flashed.
    uint16_t firmware = 0x100A;
    uint8_t protocol = 7;
    uint8_t stack_type = 2;
    uint32_t seed = 1;    // of addresses, random numbers and line faults
    int join_gap_ms = 0;  // between two joins; a real room takes some 200
    std::function<void(std::string_view line)> tell{};  // each join, leave, reset and flashing
    std::string lock_salt{};  // of its locks: "lock_salt" of the gateway's configuration
    size_t first_number = 1;  // of its devices' ids, so that those of two radios differ
    // The id of the device that the people of the home call so; empty: none.
    std::function<std::string(std::string_view name)> called{};
};

constexpr int RADIO_WAIT_MS = 20000;

struct RADIO_WORLD_S;

class StandInRadio final {
public:
    StandInRadio();
    ~StandInRadio();  // stops
    StandInRadio(const StandInRadio&) = delete;
    StandInRadio& operator=(const StandInRadio&) = delete;

    // Makes `dir` at the first start. The port is there when it returns.
    int start(const std::string& dir, const RADIO_OPTIONS_S& options = {});
    void stop();       // the port goes, as if the radio were pulled out
    void power_cut();  // that of its gateway too: the network is down until that starts it
    std::string port() const;

    // A new device, which looks for an open network until it finds one. Gives its
    // id; empty for no such kind, or when there are 999 devices.
    std::string pair(std::string_view kind);
    std::string pair(const RADIO_DEVICE_S& own);
    bool wait_joined(std::string_view device, int timeout_ms = RADIO_WAIT_MS);

    // What happens at the device. It tells the gateway, if it can.
    int press(std::string_view device, uint8_t endpoint = 1);  // toggles, opens, closes
    int set(std::string_view device, RADIO_ATTR_S at, std::span<const uint8_t> value);
    std::optional<RADIO_BYTES> get(std::string_view device, RADIO_ATTR_S at) const;
    int send(std::string_view device, const RADIO_FRAME_S& frame);  // any bytes, also to a group
    int power(std::string_view device, bool on);
    int leave(std::string_view device);
    // Also when the network is closed. A device that has left looks for an open one.
    int rejoin(std::string_view device, bool new_node_id = false);

    // Somebody carries it into the range of another radio, with its keys, bindings and groups.
    // It forgets the last frame counter that it saw: two radios have sent under one address.
    int carry(std::string_view device, StandInRadio& to);

    // The oldest frame of this cluster, ZCL or ZDO, that the device has received
    // and no wait has returned yet. The device has acted on it by then.
    std::optional<RADIO_FRAME_S> wait_frame(std::string_view device, uint16_t cluster,
                                            int timeout_ms = RADIO_WAIT_MS);
    // For mute and odd devices: sees every frame first, and returns true if that
    // was all. It runs in the radio's thread without a lock, so it may call all
    // but stop() and the waits. Can be set before the device joins.
    void on_frame(std::string_view device, std::function<bool(const RADIO_FRAME_S&)> handler);

    RADIO_STATE_S state() const;
    std::optional<RADIO_DEVICE_STATE_S> state(std::string_view device) const;

    // Lets something go wrong; an unknown member refuses the whole.
    //   {"lose":N} {"spoil":N}  one byte in N on the line, both ways; 0 ends it
    //   {"reset":true}          the co-processor restarts and says so
    //   {"freeze":true}         it neither reads nor writes, until false
    //   {"forget":true}         it restarts without a network
    //   {"new_chip":true}       ... and with another EUI-64
    //   {"keep_times":N}        frames wait N times as long for sleepers: the host's time-outs for
    //                           these have a floor in real time, so they grow on a fast clock
    //   {"count":N}             it has sent N frames more
    //   {"refuse":{"id":52,"status":161,"count":3}}   the next commands of this id
    //   {"nak":N}               the bootloader refuses the next N blocks
    //   {"stall":BLOCK}         it leaves this block of the next transfer unanswered
    //   {"device":D,"silent":true}     D takes frames and sends none
    //   {"device":D,"away":true}       it is out of reach, and works on
    //   {"device":D,"tell":true}       no fault: it says once more how it stands
    //   {"device":D,"twice":true}      each of its frames arrives twice
    //   {"device":D,"key_status":51}   how its key exchange ends
    //   {"device":D,"drop":N}          it misses the next N frames of the maker's cluster
    //   {"device":D,"drop_answers":N}  ... or the next N that it sends there are lost
    //   {"device":D,"fetch_ms":N}      how often it fetches its frames; 0: when it is touched
    //   {"device":D,"lose_child":N}    a bridge deletes the child with this address
    //   {"device":D,"step_ms":N}       brightness and position move in four steps, N ms apart
    //   {"device":D,"counts_anew":true}  its frames' numbers begin anew with each event
    //   {"device":D,"unbound":true}    it loses its bindings and takes none, so it reports nothing
    //   {"device":D,"own_code":CODE}   each report is followed by one under this maker's code,
    //                                  with the same attribute numbers and other values
    //   {"device":D,"again":N}         it tells each event N times more, with new numbers
    //   {"device":D,"answers_at_most":N}  it answers only the first N attributes of a read
    //   {"device":D,"refuses_rest":true}  ... and says that the others don't fit into the answer
    //   {"device":D,"answers_apart":true}  it answers each attribute in a frame of its own
    //   {"device":D,"moves":true}      it gets another node id, and tells nobody
    //   {"device":D,"full":true}       it has no room for another group or scene
    //   {"device":D,"insists":true}    it repeats what has got no default response
    int fault(std::string_view json);

    // Whole OTA files whose one element has `size` bytes; a firmware has 11 at least.
    static std::string firmware(uint16_t version, size_t size);
    static std::string device_image(uint32_t version, size_t size);

private:
    std::unique_ptr<RADIO_WORLD_S> st_;
};
