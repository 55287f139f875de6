/*
 * Plays the co-processor at the far end of the serial line. Bytes from the host go through take to
 * the bootloader while it runs, otherwise to the link, which turns them into frames. A data frame
 * becomes a command, chip_run carries it out, and the response waits in a queue until the link has
 * room. Callbacks from the air wait in a second queue, and give hands over what is ready for the
 * host. A reset empties both queues, and the host must then agree on the version before other
 * commands work.
 */
#include "tools/radio/coprocessor.h"

#include <algorithm>
#include <utility>

#include "runtime/plat_clock.h"

namespace {

constexpr uint8_t VERSION = 0x00, CALLBACK = 0x06, NO_CALLBACK = 0x07, INVALID_COMMAND = 0x58;
constexpr uint8_t RESPONSE = 0x80, OVERFLOWED = 0x01, ASKED_CALLBACK = 0x88,
                  UNASKED_CALLBACK = 0x90;
constexpr uint8_t VERSION_NOT_SET = 0x30;
constexpr uint8_t LAST_SHORT_PROTOCOL = 4, FIRST_WIDE_PROTOCOL = 8;
constexpr uint16_t STACK_VERSION = 0x6550;
// The 5 bytes are the longest header: sequence, control and three more, which are FF 00 and a
// one-byte id for protocols 5 to 7, or 01 and a two-byte id from 8 on.
constexpr size_t CALLBACKS_MAX = 4096, COMMANDS_KEPT = 1024, PARAMETERS_MAX = ASH_DATA_MAX - 5;

// What lies between the control byte and the frame id.
RADIO_BYTES header_middle(uint8_t protocol) {
    if (protocol <= LAST_SHORT_PROTOCOL) return {};
    return protocol < FIRST_WIDE_PROTOCOL ? RADIO_BYTES{0xFF, 0x00} : RADIO_BYTES{0x01};
}

size_t id_size(uint8_t protocol) {
    return protocol < FIRST_WIDE_PROTOCOL ? 1 : 2;
}

}  // namespace

RadioCoprocessor::RadioCoprocessor(RADIO_CHIP_S& chip) : chip_(chip) {
    // The air keeps a lambda bound to this object, so the object must stay at its address for as
    // long as the air may call it.
    chip_.air.callback = [this](uint8_t id, RADIO_BYTES parameters) {
        if (callbacks_.size() < CALLBACKS_MAX && parameters.size() <= PARAMETERS_MAX)
            callbacks_.push_back({id, std::move(parameters)});
        else
            overflowed_ = true;
    };
}

void RadioCoprocessor::power_on() {
    forget_session();
    link_.fall_silent();
    // A firmware version of 0 means there is no firmware to run, so the bootloader starts instead.
    chip_.firmware.version ? bootloader_.stop() : bootloader_.start();
}

void RadioCoprocessor::crash() {
    power_on();
    resets_++;
    // The notice comes from the firmware's link, so a chip that ends up in the bootloader does not
    // send it.
    if (!bootloader_.is_running()) link_.tell_restart();
}

void RadioCoprocessor::take(std::span<const uint8_t> bytes) {
    for (const uint8_t byte : bytes) {
        take_byte(byte);
        // Set after the byte is handled, so take_byte still sees the one before it, even across
        // two calls of take.
        last_byte_ = byte;
    }
}

RADIO_BYTES RadioCoprocessor::give(const RADIO_INSTANT_S& looked) {
    // Filling the window first lets waiting frames leave with this very call.
    fill_window();
    link_.finish(looked);
    bootloader_.finish(looked);
    return std::exchange(line_, {});
}

void RadioCoprocessor::describe(RADIO_STATE_S& state) const {
    const RADIO_AIR_S& air = chip_.air;
    state.eui = air.eui;
    state.network = air.network;
    state.up = air.up;
    state.open = air_is_open(air);
    state.configuration = chip_.session.configuration;
    state.policies = chip_.session.policies;
    state.endpoints = chip_.session.endpoints;
    // Expired keys are left out. The others are appended, so the caller should pass a state whose
    // list is empty.
    for (const RADIO_TRANSIENT_KEY_S& transient : air.keys)
        if (plat_now_ms() < transient.until_ms) state.transient_keys.push_back(transient.key);
    state.commands.assign(commands_.begin(), commands_.end());
    state.firmware = chip_.firmware.version;
    state.in_bootloader = bootloader_.is_running();
    state.blocks = bootloader_.blocks();
    state.resets = resets_;
}

void RadioCoprocessor::forget_session() {
    // Taking the air down comes before the queues are cleared, so a callback it might raise does
    // not outlive the reset. The refusals and the count of resets are kept.
    air_down(chip_.air);
    chip_.air.eui = chip_.next_eui;
    chip_.session = {};
    responses_.clear();
    callbacks_.clear();
    commands_.clear();
    agreed_ = overflowed_ = false;
}

// The bootloader starts when the host has the answer to its launch: it says so,
// or shows it by asking for the menu.
void RadioCoprocessor::take_byte(uint8_t byte) {
    // The second newline both starts the bootloader and is passed on to it below.
    if (chip_.session.launching && byte == '\n' && last_byte_ == '\n') enter_bootloader();
    if (bootloader_.is_running()) {
        bootloader_.take(byte);
        if (!bootloader_.is_running()) chip_.air.tell("the firmware runs again");
        return;
    }
    const RadioLink::GOT_E got = link_.take(byte);
    if (got == RadioLink::GOT_E::reset) {
        forget_session();
        resets_++;
        chip_.air.tell("the host resets the radio");
    } else if (got == RadioLink::GOT_E::data) {
        take_command(link_.data());
        fill_window();
    } else if (chip_.session.launching && responses_.empty() && link_.all_acknowledged()) {
        enter_bootloader();
    }
}

void RadioCoprocessor::enter_bootloader() {
    // Clears the session, and with it the launching flag, so this does not run twice for one
    // launch. It starts the bootloader itself only when there is no firmware, hence the next line.
    power_on();
    bootloader_.start();
    chip_.air.tell("the bootloader runs");
}

void RadioCoprocessor::take_command(const RADIO_BYTES& frame) {
    ByteReader in(frame);
    sequence_ = in.u8();
    in.skip(1);
    // Whatever its protocol, it knows the version command with the short header.
    if (frame.size() == 4 && frame[2] == VERSION) {
        // Built by hand, since with_header would use the header of the firmware's own protocol.
        // This exchange is not kept in commands_.
        responses_.push_back(
            ByteWriter().u8(sequence_).u8(RESPONSE).u8(VERSION).bytes(version(frame[3])).take());
        return;
    }
    const RADIO_BYTES middle = header_middle(chip_.firmware.protocol);
    // A wrong header marks the reader as failed, so it gets the same error response as a frame
    // that is too short.
    if (!std::ranges::equal(in.bytes(middle.size()), middle)) in.fail();
    const auto id = uint16_t(in.le(id_size(chip_.firmware.protocol)));
    const auto parameters = in.rest();
    if (!in.ok())
        return responses_.push_back(with_header(RESPONSE, INVALID_COMMAND, {VERSION_NOT_SET}));

    if (commands_.size() == COMMANDS_KEPT) commands_.pop_front();
    commands_.push_back({id, {parameters.begin(), parameters.end()}});
    responses_.push_back(answer(commands_.back()));
}

RADIO_BYTES RadioCoprocessor::version(uint8_t wanted) {
    const RADIO_FIRMWARE_S& firmware = chip_.firmware;
    // Only an exact match counts, and a later mismatch withdraws the agreement. The response names
    // the chip's protocol, so the host can ask again with that.
    agreed_ = wanted == firmware.protocol;
    return ByteWriter().u8(firmware.protocol).u8(firmware.stack_type).le16(STACK_VERSION).take();
}

RADIO_BYTES RadioCoprocessor::answer(const RADIO_COMMAND_S& command) {
    // Has to come before the check of agreed_, or a host using the long header could never agree.
    if (command.id == VERSION)
        return with_header(RESPONSE, VERSION, version(ByteReader(command.parameters).u8()));
    if (!agreed_) return with_header(RESPONSE, INVALID_COMMAND, {VERSION_NOT_SET});
    if (command.id == CALLBACK)
        return callbacks_.empty() ? with_header(RESPONSE, NO_CALLBACK, {})
                                  : next_callback(ASKED_CALLBACK);

    const auto refusal = refusals_.find(command.id);
    const bool refused = refusal != refusals_.end() && refusal->second.count > 0;
    // With a count of 2, the next two such commands are refused without reaching the chip, and the
    // third runs.
    if (refused) refusal->second.count--;
    const RADIO_RESPONSE_S response =
        refused ? chip_refusal(command.id, refusal->second.status) : chip_run(chip_, command);
    if (response.invalid) return with_header(RESPONSE, INVALID_COMMAND, {response.invalid});
    return with_header(RESPONSE, command.id, response.parameters);
}

// The queue must not be empty; both callers check that.
RADIO_BYTES RadioCoprocessor::next_callback(uint8_t control) {
    const CALLBACK_S callback = std::move(callbacks_.front());
    callbacks_.pop_front();
    return with_header(control, callback.id, callback.parameters);
}

RADIO_BYTES RadioCoprocessor::with_header(uint8_t control, uint16_t id,
                                          const RADIO_BYTES& parameters) {
    const uint8_t protocol = chip_.firmware.protocol;
    ByteWriter out;
    // The overflow is told once: a response goes out with 0x81 instead of 0x80, and the flag is
    // cleared. An unasked callback carries the sequence number of the last command.
    out.u8(sequence_).u8(control | (std::exchange(overflowed_, false) ? OVERFLOWED : 0));
    return out.bytes(header_middle(protocol)).le(id, id_size(protocol)).bytes(parameters).take();
}

// A response does not wait behind callbacks.
void RadioCoprocessor::fill_window() {
    for (; link_.has_room() && !responses_.empty(); responses_.pop_front())
        link_.send(std::move(responses_.front()));
    // Callbacks are held back during a launch, as more frames to acknowledge would put off the
    // start of the bootloader.
    while (link_.has_room() && !callbacks_.empty() && !chip_.session.launching)
        link_.send(next_callback(UNASKED_CALLBACK));
}
