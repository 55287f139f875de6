// The devices of the catalogue: what they answer, and what they say by themselves.
#include <gmock/gmock.h>

#include "runtime/bytes.h"
#include "runtime/types.h"
#include "small_host.h"

using testing::IsEmpty;

namespace {

// One request and everything it brings back, in order. A request holds frame control, sequence,
// command and payload; an expected frame puts cluster and endpoint before these. The cluster reads
// as written while numbers in the payload are little-endian, so attribute 0x050B of cluster 0x0B04
// appears as 0B04 ... 0B05. Endpoint 0 is for requests to the device itself, and 0xFF reaches all
// its endpoints.
struct STEP_S {
    uint16_t cluster;
    std::string request;
    HEXES frames;  // that come back
    uint8_t endpoint = 1;
};

class RadioDevices : public Radio {
protected:
    void SetUp() override {
        Radio::SetUp();
        begin();
    }
    void talk(const std::string& device, const std::vector<STEP_S>& steps) {
        // A step is copied because its frames are brought into the plain form that ask() returns,
        // without the spaces that keep the tables readable.
        for (STEP_S step : steps) {
            for (HEX& frame : step.frames) frame = hex(frame);
            EXPECT_EQ(ask(device, step.cluster, step.request, step.endpoint), step.frames)
                << step.request;
        }
    }
    // Binds endpoint 1 of the device to the host, whose address is read with command 0x26. Devices
    // without their maker's habits report nothing before this.
    void bind(const std::string& device, uint16_t cluster) {
        const HEX request = "01" + eui(device) + "01" + le16(cluster) + "03" + command(0x26) + "01";
        talk(device, {{0x0021, request, {"8021 00 01 00"}, 0}});
    }
};

// Text as it travels in a frame, with its length in the first byte: "RGBW1" becomes 05 52 47 42 57
// 31.
HEX counted(std::string_view text) {
    return hex(ByteWriter().u8(uint8_t(text.size())).text(text).view());
}

}  // namespace

TEST_F(RadioDevices, AnswerTheInterview) {
    const struct {
        const char *kind, *maker, *model, *power, *endpoints, *descriptor;
    } cases[] = {
        {"light", "_TZ18_homelight0000001", "TS0001", "01", "01 01",
         "14 01 0401 0001 01 05 0000 0300 0400 0500 0600 01 1900"},
        {"switch", "_TZ18_homeswitch000001", "TS0002", "01", "02 01 02",
         "14 01 0401 0001 01 05 0000 0300 0400 0500 0600 01 1900"},
        {"plug", "_TZ18_homeplug00000001", "TS0121", "01", "01 01",
         "18 01 0401 5100 01 07 0000 0300 0400 0500 0600 0207 040B 01 1900"},
        {"door", "_TZ18_homedoor00000001", "TS0203", "03", "01 01",
         "12 01 0401 0204 01 04 0000 0300 0100 0005 01 1900"},
        {"thermometer", "_TZ18_hometemp00000001", "TS0201", "03", "01 01",
         "14 01 0401 0203 01 05 0000 0300 0100 0204 0504 01 1900"},
        {"colour", "Home Lights", "RGBW1", "01", "01 01",
         "18 01 0401 0D01 01 07 0000 0300 0400 0500 0600 0800 0003 01 1900"},
        {"module", "_TZ40_homedps000000001", "TS0001", "01", "01 01",
         "14 01 0401 0001 01 05 0000 0300 0400 0500 00EF 01 1900"},
        {"proxy", "Home Lights", "RGBW3", "01", "02 F2 01",
         "18 01 0401 0D01 01 07 0000 0300 0400 0500 0600 0800 0003 01 1900"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        const std::string id = join(c.kind);
        // The answer keeps the order of the attributes asked for. The last one, FFFE, exists only
        // for makers whose name begins with an underscore; the others mark it 86, not supported,
        // and the rest of the answer stays whole.
        const HEX basic = "0000 01 18 09 01 0400 00 42" + counted(c.maker) +
                          "0000 00 20 03  0100 00 20 45  0500 00 42" + counted(c.model) +
                          "0700 00 30" + c.power +
                          (c.maker[0] == '_' ? "FEFF 00 30 00" : "FEFF 86");
        // Sent to 0xFF, yet one frame is expected even from the devices with two endpoints, as
        // only their first one holds cluster 0.
        talk(id, {{0x0000, "10 09 00 0400 0000 0100 0500 0700 FEFF", {basic}, 0xFF},
                  {0x0000, "10 0A 00 C0FF", {"0000 01 18 0A 01 C0FF 86"}, 0xFF},
                  {0x0005, "0B" + node(id), {"8005 00 0B 00" + node(id) + c.endpoints}, 0},
                  {0x0004, "0C" + node(id) + "01", {"8004 00 0C 00" + node(id) + c.descriptor}, 0},
                  {0x0001, "0D" + node(id) + "0000", {"8001 00 0D 00" + eui(id) + node(id)}, 0}});
    }
    const HEX at = node("switch1");
    // switch1 is the one joined in the loop above. Its second endpoint has a shorter list of
    // clusters, a third does not exist and gives 83, and a request it does not know gives 84.
    // Asked for the address of light1, it keeps silent, because that question is for another
    // device.
    talk("switch1",
         {{0x0004,
           "01" + at + "02",
           {"8004 00 01 00" + at + "0E 02 0401 0001 01 03 040005000600 00"},
           0},
          {0x0004, "02" + at + "03", {"8004 00 02 83" + at + "00"}, 0},
          {0x0002, "03" + at, {"8002 00 03 00" + at + "01 40 8E 0210 52 5200 002C 5200 00"}, 0},
          {0x0000, "04" + eui("switch1") + "0000", {"8000 00 04 00" + eui("switch1") + at}, 0},
          {0x0000, "05" + eui("light1") + "0000", {}, 0},
          {0x0033, "06 00", {"8033 00 06 84"}, 0}});
}

TEST_F(RadioDevices, ServeGlobalCommands) {
    // Bit 10 of the frame control waives the confirmation of success, but errors are still told,
    // as the unknown command 77 shows. A write of several attributes lists only the failures:
    // wrong type 8D, read-only 88, unknown 86. The read after it still finds 0D, so the failed
    // write left the value alone. A confirmation is itself never answered, or two devices could go
    // on for ever, and an endpoint that does not exist says nothing.
    talk(join("switch"),
         {{0x0006,
           "10 01 00 0000 FEFE",
           {"0006 01 18 01 01 0000 00 10 00 FEFE 86", "0006 02 18 01 01 0000 00 10 00 FEFE 86"},
           0xFF},
          {0x0000, "10 02 02 DEFF 20 0D", {"0000 01 18 02 04 00"}},
          {0x0000,
           "10 03 02 DEFF 21 0D00  0100 20 01  9999 42 01 41",
           {"0000 01 18 03 04 8D DEFF 88 0100 86 9999"}},
          {0x0000, "10 04 00 DEFF", {"0000 01 18 04 01 DEFF 00 20 0D"}},
          {0x0000, "10 05 02 DEFF 20", {"0000 01 18 05 0B 02 80"}},
          {0x0006, "10 06 06 00 0000 20 0000 0A00 01", {"0006 01 18 06 07 8D 00 0000"}},
          {0x0006, "10 07 0C 0000 05", {"0006 01 18 07 0B 0C 82"}},
          {0x0006, "01 08 01", {"0006 02 18 08 0B 01 00", "0006 02 18 01 0A 0000 10 01"}, 2},
          {0x0006, "11 09 77", {"0006 01 18 09 0B 77 81"}},
          {0x0006, "15 CDAB 0A 01", {"0006 01 1C CDAB 0A 0B 01 83"}},
          {0x0300, "11 0B 0A 0001 0000", {"0300 01 18 0B 0B 0A C3"}, 0xFF},
          {0x0006, "00 0C 0B 0A 00", {}},
          {0x0006, "11 0D 01", {}, 3}});
}

TEST_F(RadioDevices, ReportToTheirBindingsWithinTheIntervals) {
    const std::string lamp = join("colour");
    // The level does change, but there is no binding yet to report it to.
    talk(lamp, {{0x0008, "11 01 00 80 0100", {}}});
    for (const uint16_t cluster : {0x0006, 0x0008, 0x0300}) bind(lamp, cluster);
    // Values are brought into range before they are reported: level FF becomes FE, and colour
    // temperature 150 becomes 153. The reporting rule then asks for at least 5 s between reports,
    // at most 60 s, and a change of 10 or more. FE to F5 is only 9 and stays untold, 10 is told,
    // and 20 has to wait because it follows too soon.
    talk(lamp, {{0x0008,
                 "11 02 04 FF 0100",
                 {"0006 01 18 02 0A 0000 10 01", "0008 01 18 03 0A 0000 20 FE"}},
                {0x0006, "11 03 01", {}},
                {0x0300, "11 04 06 40 FF 0100", {"0300 01 18 04 0A 0000 20 40 0100 20 FE"}},
                {0x0300, "11 05 00 41 01 0300", {"0300 01 18 05 0A 0000 20 41 0100 20 FE"}},
                {0x0300, "11 06 0A 9600 0100", {"0300 01 18 06 0A 0700 21 9900"}},
                {0x0300, "11 07 03 10", {"0300 01 18 07 0B 03 80"}},
                {0x0008, "10 08 06 00 0000 20 0500 3C00 0A", {"0008 01 18 08 07 00"}},
                {0x0008, "11 09 00 F5 0000", {}},
                {0x0008, "11 0A 00 10 0000", {"0008 01 18 07 0A 0000 20 10"}},
                {0x0008, "11 0B 00 20 0000", {}}});
    // The held-back value goes out when the 5 s are over.
    clock_pass(5000);
    EXPECT_EQ(heard(), hexes({"0008 01 18 08 0A 0000 20 20"}));
    // Nothing changes any more, so the next report is due only after the full 60 s, to the
    // millisecond.
    clock_pass(59999);
    EXPECT_THAT(heard(), IsEmpty());
    clock_pass(1);
    EXPECT_EQ(heard(), hexes({"0008 01 18 09 0A 0000 20 20"}));

    // The first removal works and the second finds nothing, 88. The switching after it is no
    // longer reported.
    const HEX unbind = "01" + eui(lamp) + "01 0600 03" + command(0x26) + "01";
    talk(lamp, {{0x0022, unbind, {"8022 00 01 00"}, 0},
                {0x0022, unbind, {"8022 00 01 88"}, 0},
                {0x0006, "11 0C 02", {}}});
}

TEST_F(RadioDevices, HaveTheirMakersHabits) {
    const std::string plug = join("plug");
    // A value has to fit its attribute: this one takes two bytes, so one is refused. An attribute
    // that the plug does not have is a different error.
    EXPECT_EQ(radio_.set(plug, {0x0B04, 0x050B}, bin("3C")), OPRT_INVALID_PARM);
    EXPECT_EQ(radio_.set(plug, {0x0402, 0x0000}, bin("3C00")), OPRT_NOT_FOUND);
    EXPECT_EQ(radio_.set(plug, {0x0B04, 0x050B}, bin("3C00")), 0);
    EXPECT_EQ(heard(), hexes({"0B04 01 18 01 0A 0B05 29 3C00"}));
    bind(plug, 0x0006);
    // The time 1400 is 20, and this plug counts it in seconds where the standard has tenths. It is
    // therefore still on after 19 s and goes off at 20.
    talk(plug, {{0x0006, "11 01 00", {"0006 01 18 02 0A 0000 10 00"}},
                {0x0006, "11 02 42 00 1400 1400", {"0006 01 18 03 0A 0000 10 01 0140 21 1400"}}});
    clock_pass(19'000);
    EXPECT_EQ(heard(), HEXES{});
    clock_pass(1000);
    EXPECT_EQ(heard(), hexes({"0006 01 18 04 0A 0000 10 00 0140 21 0000"}));

    // Without power the press must do nothing. When the power returns the plug announces itself, a
    // little later reports its version, and is still off at the end.
    radio_.power(plug, false);
    radio_.press(plug);
    radio_.power(plug, true);
    EXPECT_EQ(heard(), hexes({"0013 00 02" + node(plug) + eui(plug) + "8E"}));
    clock_pass(1500);
    EXPECT_EQ(heard(), hexes({"0000 01 18 06 0A 0100 20 45 E4FF 20 01"}));
    talk(plug, {{0x0000, "11 03 F0", {"0000 01 18 07 0A FEFF 30 00"}}});
    EXPECT_EQ(radio_.get(plug, {0x0006, 0x0000}), bin("00"));
}

TEST_F(RadioDevices, HaveTheHabitsOfRealOnes) {
    const std::string lamp = join("colour");
    for (const uint16_t cluster : {0x0006, 0x0008}) bind(lamp, cluster);
    // 4660 is 0x1234, which shows up as 3412 in the frames that carry the maker's own code.
    ASSERT_EQ(radio_.fault(R"({"device":"colour1","step_ms":100,"own_code":4660})"), 0);
    // The level moves in four steps. From 254 to 10 is 244, a quarter of that is 61, so the first
    // stop is 193, or C1. The twin with the maker's code is one off, so that it can be told apart
    // from the plain report.
    talk(lamp, {{0x0008,
                 "11 01 00 0A 0000",
                 {"0008 01 18 01 0A 0000 20 C1", "0008 01 1C 3412 02 0A 0000 20 C0"}}});
    clock_pass(150);
    // The second command comes in mid-move and starts where the lamp is: 193 less 61 is 132, or
    // 84. From there to 254 is 122, a quarter rounds down to 30, and the next stop is 162, or A2.
    // Three more steps remain.
    talk(lamp, {{0x0008,
                 "11 02 00 FE 0000",
                 {"0008 01 18 03 0A 0000 20 84", "0008 01 1C 3412 04 0A 0000 20 85",
                  "0008 01 18 05 0A 0000 20 A2", "0008 01 1C 3412 06 0A 0000 20 A3"}}});
    for (int step = 0; step < 3; step++) {
        clock_pass(100);
        EXPECT_EQ(heard().size(), 2u);
    }
    EXPECT_EQ(radio_.get(lamp, {0x0008, 0}), bin("FE"));

    ASSERT_EQ(radio_.fault(R"({"device":"colour1","own_code":0,"counts_anew":true})"), 0);
    // The sequence number is 01 both times, so a host that drops repeats by number alone would
    // lose the second press.
    for (const char* told : {"0006 01 18 01 0A 0000 10 01", "0006 01 18 01 0A 0000 10 00"}) {
        radio_.press(lamp);
        EXPECT_EQ(heard(), hexes({told}));
    }
    ASSERT_EQ(radio_.fault(R"({"device":"colour1","unbound":true})"), 0);
    talk(lamp,
         {{0x0021, "01" + eui(lamp) + "01 0600 03" + command(0x26) + "01", {"8021 00 01 8C"}, 0}});
    radio_.press(lamp);
    EXPECT_EQ(heard(), HEXES{});

    const std::string light = join("light");
    // Three faults at once: each report comes twice under different numbers, a read gets one
    // attribute however many were asked for, and there is no room for another group, 89.
    ASSERT_EQ(radio_.fault(R"({"device":"light1","again":1,"answers_at_most":1,"full":true})"), 0);
    radio_.press(light);
    EXPECT_EQ(heard(), hexes({"0006 01 18 01 0A 0000 10 01", "0006 01 18 02 0A 0000 10 01"}));
    talk(light, {{0x0000, "10 01 00 0000 0100", {"0000 01 18 01 01 0000 00 20 03"}},
                 {0x0004, "11 02 00 204E 00", {"0004 01 19 02 00 89 204E"}}});
    // Now the attribute that does not fit is named with 89, where before it was just left out.
    ASSERT_EQ(radio_.fault(R"({"device":"light1","refuses_rest":true})"), 0);
    talk(light, {{0x0000, "10 01 00 0000 0100", {"0000 01 18 01 01 0000 00 20 03 0100 89"}}});
    ASSERT_EQ(radio_.fault(
                  R"({"device":"light1","answers_at_most":0,"answers_apart":true,"moves":true})"),
              0);
    // The same read split over two frames. Both carry the number of the request, so a host must
    // not stop listening after the first.
    talk(light, {{0x0000,
                  "10 01 00 0000 0100",
                  {"0000 01 18 01 01 0000 00 20 03", "0000 01 18 01 01 0100 00 20 45"}}});

    const std::string button = join("button");
    ASSERT_EQ(radio_.fault(R"({"device":"button1","again":1})"), 0);
    radio_.press(button, 2);
    EXPECT_EQ(heard(), hexes({"0006 02 11 01 FD 00", "0006 02 11 02 FD 00"}));
    radio_.press(join("keypad"));
    EXPECT_EQ(heard(), hexes({"0501 01 11 01 02"}));

    ASSERT_EQ(radio_.fault(R"({"device":"light1","again":0,"insists":true})"), 0);
    radio_.press(light);
    // Control 08 lacks the bit that waives a confirmation, so the light wants one. It repeats the
    // very same frame, number included, until the host confirms command 0A with sequence 03.
    const HEX report = hex("0006 01 08 03 0A 0000 10 00");
    EXPECT_EQ(heard(), HEXES{report});
    clock_pass(1500);
    EXPECT_EQ(heard(), HEXES{report});
    ask(light, 0x0006, "10 03 0B 0A 00");
    clock_pass(1500);
    EXPECT_EQ(heard(), HEXES{});
}

TEST_F(RadioDevices, ABulbHasItsMakersNumbers) {
    const std::string bulb = join("bulb");
    // Command F0 switches the bulb on for a number of seconds, here 5, and the time left is
    // reported beside the state. Command E0 sets 2C01, which is 300 and turns up again at the end
    // of the last answer.
    talk(bulb, {{0x0006, "11 01 F0 05000000", {"0006 01 18 01 0A 0000 10 01 0140 21 0500"}},
                {0x0300, "11 02 E0 2C01", {"0300 01 18 02 0A 00E0 21 2C01"}},
                {0x0300, "10 03 06 00 0700 21 0000 AA00 0100", {"0300 01 18 03 07 86 00 0700"}},
                {0x0300,
                 "10 04 00 02F1",
                 {"0300 01 18 04 01 02F1 00 41 0C 01 00 000000000000 E803 2C01"}}});
    // The 5 s given above are over, so the bulb goes off by itself and the time left is 0.
    clock_pass(5000);
    EXPECT_EQ(heard(), hexes({"0006 01 18 03 0A 0000 10 00 0140 21 0000"}));
}

TEST_F(RadioDevices, NotifyOnlyWhenEnrolled) {
    const std::string door = join("door");
    radio_.press(door);
    // Writing the host's address makes the door ask to be enrolled. That alone is not enough: the
    // press after it is still unheard.
    talk(door, {{0x0500,
                 "10 01 02 1000 F0" + command(0x26),
                 {"0500 01 18 01 04 00", "0500 01 19 01 01 1500 0210"}}});
    radio_.press(door);
    // The host's consent gives the door its number, 07, which the notice below carries.
    talk(door, {{0x0500, "11 01 00 00 07", {}}});
    radio_.press(door);
    EXPECT_EQ(heard(), hexes({"0500 01 19 02 00 0100 00 07 0000"}));
}

TEST_F(RadioDevices, KeepGroupsAndScenes) {
    const std::string lamp = join("colour"), other = join("switch");
    // A scene needs its group first, 85, and adding a group twice gives 8A. Command 05 adds a
    // group only while the lamp identifies itself, so 214E is passed over and 224E is taken. Scene
    // 1 is stored with hue 40 and saturation 50; both are changed afterwards, so that recalling it
    // has something to restore. Scene 2 is not stored from the lamp but written by the host, with
    // level 33.
    talk(lamp, {{0x0005, "11 01 04 204E 01", {"0005 01 19 01 04 85 204E 01"}},
                {0x0004, "11 02 00 204E 01 00", {"0004 01 19 02 00 00 204E"}},
                {0x0004, "11 03 00 204E 01 00", {"0004 01 19 03 00 8A 204E"}},
                {0x0004, "11 04 05 214E 00", {}},
                {0x0003, "11 05 00 0A00", {}},
                {0x0004, "11 06 05 224E 00", {}},
                {0x0004, "11 07 02 00", {"0004 01 19 07 02 1E 02 204E 224E"}},
                {0x0004, "11 08 01 214E", {"0004 01 19 08 01 8B 214E 00"}},
                {0x0300, "11 09 06 40 50 0000", {}},
                {0x0005, "11 0A 04 204E 01", {"0005 01 19 0A 04 00 204E 01"}},
                {0x0300, "11 0B 06 01 02 0000", {}},
                {0x0005, "11 0C 00 204E 02 0000 00 0800 01 33", {"0005 01 19 0C 00 00 204E 02"}},
                {0x0005, "11 0D 06 204E", {"0005 01 19 0D 06 00 1E 204E 02 01 02"}},
                {0x0005, "11 0E 01 204E 02", {"0005 01 19 0E 01 00 204E 02 0000 00 0800 01 33"}}});
    // Only the second endpoint joins, so a command to the group must leave the first one as it is.
    talk(other, {{0x0004, "11 01 00 204E 00", {"0004 02 19 01 00 00 204E"}, 2}});
    const auto value = [&](const std::string& device, RADIO_ATTR_S at) {
        // Takes away the frames that the last command caused, so they do not turn up in a later
        // check.
        heard();
        return hex(*radio_.get(device, at));
    };

    // On, sent to group 204E: the lamp and the switch's second endpoint follow, the first endpoint
    // does not.
    command(0x38, "0401 0600 01 FF 0000 204E 00 1E 07 01 03 110101");
    EXPECT_EQ(
        value(lamp, {0x0006, 0}) + value(other, {0x0006, 0, 1}) + value(other, {0x0006, 0, 2}),
        "010001");
    // The recall goes to all devices and the group is named in the payload. The lamp returns to
    // what scene 1 had stored: off, hue 40, saturation 50.
    command(0x36, "FFFF 0401 0500 01 FF 0000 0000 00 1E 01 06 110205204E01");
    EXPECT_EQ(value(lamp, {0x0006, 0}) + value(lamp, {0x0300, 0}) + value(lamp, {0x0300, 1}),
              "004050");

    // A device's own command to the group reaches the members and the host.
    radio_.send(other, {0x0005, bin("01 09 05 204E 02"), 1, RADIO_TO_E::group, 20000});
    EXPECT_EQ(callbacks(0x54), hexes({"11 00 0F 0C 204E 0500 0401 01 04 01 09 05 204E 02"}));
    // 33 is the level of scene 2, which shows that the lamp obeyed a device and not the host.
    EXPECT_EQ(value(lamp, {0x0008, 0}), "33");

    talk(lamp, {{0x0005, "11 0F 02 204E 02", {"0005 01 19 0F 02 00 204E 02"}},
                {0x0005, "11 10 05 204E 02", {"0005 01 18 10 0B 05 8B"}},
                {0x0004, "11 11 03 204E", {"0004 01 19 11 03 00 204E"}},
                {0x0004, "11 12 04", {}}});
    // Scene 1 was never removed by name; it went with its group.
    EXPECT_THAT(radio_.state(lamp)->scenes, IsEmpty());
    EXPECT_THAT(radio_.state(lamp)->groups, IsEmpty());

    // Group 0 stands for no group, so a scene can be kept there without joining one.
    const std::string dimmer = join({.endpoints = {{1, 0x0101, {0x0008}}}});
    ask(dimmer, 0x0005, "11 01 00 0000 01 0000 00 0800 01 44");
    ask(dimmer, 0x0005, "11 02 05 0000 01");
    EXPECT_EQ(value(dimmer, {0x0008, 0}), "44");
}

TEST_F(RadioDevices, SpeakDps) {
    const std::string module = join("module");
    // A data point is written as number, type, two bytes of length with the high byte first, and
    // value: 02 02 0004 0000012C sets number 2 to 300. The third request is cut short in its
    // second entry and is refused as a whole, so number 1 still reads 00 in the full list. That
    // list is spread over two frames. A scene can hold a data point as well, and recalling it
    // reports the new value.
    talk(module,
         {{0xEF00, "11 70 00 02 02 0004 0000012C", {"EF00 01 19 01 01 02 02 0004 0000012C"}},
          {0xEF00, "11 71 00 06 00 0002 AABB", {"EF00 01 19 02 01 06 00 0002 AABB"}},
          {0xEF00, "11 72 00 01 01 0001 01 02 02 0004 00", {"EF00 01 18 72 0B 00 80"}},
          {0xEF00,
           "11 73 03",
           {"EF00 01 19 03 0A 01010001 00 02020004 0000012C 03030003 6E6577 04040001 00 05050004 "
            "00000000",
            "EF00 01 19 04 0A 06000002 AABB"}},
          {0x0005, "11 74 00 0000 01 0000 00 04040001 02", {"0005 01 19 74 00 00 0000 01"}},
          {0x0005, "11 75 05 0000 01", {"EF00 01 19 05 02 04040001 02"}}});
    radio_.press(module);
    EXPECT_EQ(heard(), hexes({"EF00 01 19 06 02 01010001 01"}));

    // This maker puts a two-byte counter before the data points. An answer repeats the one from
    // the request, 1234, while a message of its own accord uses the device's own count, here 0001.
    RADIO_DEVICE_S counting = *radio_kind("module");
    counting.maker = "_TZ42_homedps000000001";
    talk(join(counting),
         {{0xEF00, "11 01 00 1234 01010001 01", {"EF00 01 19 01 01 1234 01010001 01"}}});
    radio_.press("module2");
    EXPECT_EQ(heard(), hexes({"EF00 01 19 02 02 0001 01010001 00"}));
}

TEST_F(RadioDevices, ALockShowsThatItLives) {
    (void)join("lock");
    // A sign of life is due every 120 s, so one second earlier there must be nothing.
    clock_pass(119'000);
    EXPECT_EQ(heard(), HEXES{});
    clock_pass(1000);
    EXPECT_THAT(heard(), testing::SizeIs(1));
}

TEST_F(RadioDevices, ALockTakesItsKeyAndOpensForEachCommand) {
    // SetUp has already started a radio without the salt, so it is stopped and started anew before
    // the lock joins.
    radio_.stop();
    start({.lock_salt = "homesalt"});
    begin();
    const std::string lock = join("lock");
    EXPECT_THAT(ask(lock, 0xEF00,
                    "11 01 21 A5331EE2CB925F562D7AE2D2DE32D6DB394556E34C84B310A8AEFFA371B6AC68"),
                testing::SizeIs(1));
    talk(lock, {{0xEF00,
                 "11 02 22 F7159C06A5B4D2539D1659FE18F0AE9DB981C8483D1A7D80D66D475BD1DABD06",
                 {"EF00 01 19 02 22 2995649BBD078166205A3A3CAA13FF68"}}});
    // One command is lost on its way to the lock and one answer on its way back, so the host gets
    // a reply only at the third try.
    ASSERT_EQ(radio_.fault(R"({"device":"lock1","drop":1,"drop_answers":1})"), 0);
    for (const size_t answers : {0, 0, 1})
        EXPECT_THAT(ask(lock, 0xEF00, "11 03 00 477EF58E0DBA0C26BE6EFA6D904A3AB0"),
                    testing::SizeIs(answers));

    radio_.stop();
    start();
    // Two openings from three tries: the lost command never arrived, but the one whose answer was
    // lost did open. Sending again is therefore not free of effect. The count and the key outlive
    // the restart, and the key ends with the eight bytes of the salt.
    EXPECT_EQ(radio_.state(lock)->lock.openings, 2);
    EXPECT_EQ(hex(radio_.state(lock)->lock.key), hex("A1A2A3A4 B1B2B3B4 686F6D6573616C74"));
}

TEST_F(RadioDevices, FetchAndCompareAnImage) {
    const std::string light = join("light");
    const HEX image = "0210 0216 46000001";
    const auto serve = [&](const std::string& file) {
        EXPECT_THAT(ask(light, 0x0019, "19 01 00 02 01 0210 0216").at(0),
                    testing::EndsWith(hex("01 00 0210 0216 45000000")));
        // A2000000 is 162, the size of the whole file: the 100 asked of device_image() and 62
        // around them.
        HEX request = ask(light, 0x0019, "19 02 02 00" + image + "A2000000").at(0);
        // The light asks for up to 64 bytes and gets 48, so it must go on from what it received
        // and not from what it asked for. The offsets are 0, 48, 96 and 144, the last with 18
        // bytes.
        for (size_t at = 0; at < file.size(); at += 48) {
            const HEX offset = le16(uint16_t(at)) + "0000";
            EXPECT_EQ(request.substr(10), hex("03 00" + image + offset + "40"));
            request =
                ask(light, 0x0019, "19 03 05 00" + image + offset + counted(file.substr(at, 48)))
                    .at(0);
        }
        // Drops the first 10 digits, which are cluster, endpoint, control and sequence. What is
        // left is the light's verdict on the image.
        return request.substr(10);
    };
    std::string file = StandInRadio::device_image(0x01000046, 100);
    EXPECT_EQ(hex(bytes_of(file.substr(0, 20))), hex("1EF1EE0B 0001 3800 0000" + image + "0200"));
    // One wrong bit makes the light refuse the finished file with 96. It is flipped back below,
    // and the same transfer then ends with 00.
    file[100] ^= 1;
    EXPECT_EQ(serve(file), hex("06 96" + image));
    file[100] ^= 1;
    EXPECT_EQ(serve(file), hex("06 00" + image));
    // The light changes over only when told to. It then restarts and reports 46 where it had 45.
    ask(light, 0x0019, "19 04 07" + image + HEX(16, '0'));
    clock_pass(1500);
    EXPECT_THAT(heard().at(0), testing::EndsWith(hex("0A 0100 20 46 E4FF 20 01")));
    EXPECT_EQ(radio_.state(light)->version, 0x01000046u);
}

TEST_F(RadioDevices, LetATestSeeAndAnswerFrames) {
    // A device that is in no catalogue, with its one endpoint at 11 and an attribute that exists
    // only under the maker's code 0xABCD. Under that code the ordinary attribute 0000 is unknown,
    // 86.
    const std::string odd = join({.maker = "Home Works",
                                  .endpoints = {{11, 0x0101, {0x0006, 0x0008}}},
                                  .attributes = {{{0x0008, 0x4000, 11, 0xABCD}, 0x30, {0x10}}}});
    // Returning true means that the test has dealt with the frame and the device stays silent.
    // With false the device answers as usual, as it does for the read that follows.
    radio_.on_frame(odd, [&](const RADIO_FRAME_S& frame) {
        if (!frame.specific() || frame.command() != 0x01) return false;
        radio_.send(odd, {0xFC01, {0x19, frame.sequence(), 0x55}, 11});
        return true;
    });
    talk(
        odd,
        {{0x0006, "11 21 01", {"FC01 0B 19 21 55"}, 11},
         {0x0006, "10 22 00 0000", {"0006 0B 18 22 01 0000 00 10 00"}, 11},
         {0x0008, "14 CDAB 23 00 0040 0000", {"0008 0B 1C CDAB 23 01 0040 00 30 10 0000 86"}, 11}});
    // Each call takes the oldest frame of that cluster not yet taken, so asking for 0x0008 first
    // skips none of 0x0006. The frame that the test answered itself is among them, and "device1"
    // is the same device under the name it was given.
    EXPECT_EQ(radio_.wait_frame(odd, 0x0008)->payload(), bin("0040 0000"));
    EXPECT_EQ(radio_.wait_frame(odd, 0x0006)->sequence(), 0x21);
    EXPECT_EQ(radio_.wait_frame("device1", 0x0006)->sequence(), 0x22);
    EXPECT_FALSE(radio_.wait_frame(odd, 0x0006, 0));
}
