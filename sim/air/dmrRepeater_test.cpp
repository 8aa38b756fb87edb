// The radios here are the test itself: bursts as they are written down, straight onto the air.
#include <gtest/gtest.h>

#include <sstream>

#include "platform/osClock.h"
#include "sim/air/air.h"
#include "sim/air/inStep.h"
#include "sim/air/siteBurst.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "sim/testing/simSite.h"

namespace {

SiteBurst burstOf(SiteBurstType type, const char* hex, uint8_t slot = 0, uint16_t colourCode = 1) {
    SiteBurst burst{.slot = slot, .type = type, .colourCode = colourCode};
    std::istringstream octets(hex);
    uint8_t* next = burst.content;
    for (unsigned octet; octets >> std::hex >> octet;) *next++ = static_cast<uint8_t>(octet);
    return burst;
}

constexpr char WAKE_UP[] = "B8 00 00 00 FF FF FF 00 07 D1 5E C6";
constexpr char HEADER[] = "00 00 00 00 00 65 00 07 D1 9A 82 40";
constexpr char SPEECH[] = "00 00 00 00 00 65 00 07 D1 07";
constexpr char TERMINATOR[] = "00 00 00 00 00 65 00 07 D1 95 8D 4F";
constexpr char REQUEST[] = "84 00 00 00 00 07 D2 00 07 D1 73 2F";

struct Step {
    uint32_t ms;
    SiteBurst burst;
};

void runUntil(uint32_t ms) {
    while (osClock_Milliseconds() < ms) sim_RunFor(0);
}

std::function<bool()> sender(const std::vector<Step>& steps) {
    return [steps] {
        for (const Step& step : steps) {
            runUntil(step.ms);
            AirMessage message = air_Message(AIR_CARRIER);
            message.hz = 435'100'000;
            message.carrier.modulation = AIR_DMR;
            air_Send(message);
            message = air_Message(AIR_BURST);
            message.burst = step.burst;
            air_Send(message);
        }
        return true;
    };
}

// What the repeater sends in a timeslot, as "1.0 idle, 2.0 header": each change, to 0.5 s.
struct {
    uint8_t slot;
    std::string last, text;
} output;

void note(const AirMessage& message) {
    constexpr const char* names[17] = {"", "header", "terminator", "control", "",      "",
                                       "", "",       "",           "idle",    "",      "",
                                       "", "",       "",           "",        "speech"};
    std::string what;
    if (message.hz != 445'100'000) return;
    if (message.type == AIR_CARRIER && message.carrier.modulation == AIR_SILENCE) what = "off";
    if (message.type == AIR_BURST && message.burst.slot == output.slot) {
        what = siteBurst_IsSound(message.burst) ? names[message.burst.type] : "spoilt";
    }
    if (what.empty() || what == output.last) return;
    output.last = what;
    const uint64_t halves = (osClock_Milliseconds() + 100) / 500;
    output.text += std::to_string(halves / 2) + (halves % 2 ? ".5 " : ".0 ") + what + ", ";
}

std::function<bool()> listener(uint8_t slot, const char* expected) {
    return [=] {
        output.slot = slot;
        air_Listen(note);
        runUntil(13'000);
        EXPECT_EQ(output.text, expected) << "timeslot " << slot + 1;
        return !testing::Test::HasFailure();
    };
}

}  // namespace

TEST(Repeater, ReadsBurstsThatAnotherHandHasComputed) {
    const struct {
        SiteBurstType type;
        const char* hex;
        const char* words;
    } rows[] = {
        {SITE_CSBK, WAKE_UP, "BS_Dwn_Act from 2001"},
        {SITE_CSBK, REQUEST, "UU_V_Req 2001 to 2002"},
        {SITE_CSBK, "A4 10 00 00 00 07 D1 00 07 D2 B2 63", "Ext_Fnct 2001 to 2002"},
        {SITE_VOICE_HEADER, HEADER, "Voice_LC_Header 2001 to group 101"},
        {SITE_SPEECH, SPEECH, "Voice 2001 to group 101"},
        {SITE_TERMINATOR, TERMINATOR, "Terminator_with_LC 2001 to group 101"},
        {SITE_PI_HEADER, "21 10 07 12 34 56 78 00 00 65 09 8F",
         "PI_Header to group 101, algorithm 1, key number 7"},
        {SITE_DATA_HEADER, "43 40 00 07 D2 00 07 D1 81 08 33 A7",
         "Data_Header 2001 to 2002, confirmed"},
        {SITE_TERMINATOR, "30 00 00 07 D2 00 07 D1 60 E4 BB 3A",
         "Terminator_with_LC TD_LC 2001 to 2002"},
    };
    for (const auto& row : rows) {
        SiteBurst burst = burstOf(row.type, row.hex);
        EXPECT_TRUE(siteBurst_IsSound(burst)) << row.words;
        EXPECT_EQ(siteBurst_Text(burst), std::string(row.words) + "  " + row.hex);
        burst.content[4] ^= 0x10;
        EXPECT_FALSE(siteBurst_IsSound(burst)) << row.words;
    }
}

TEST(Repeater, WakesRepeatsBothTimeslotsHangsAndSleeps) {
    const SimSite repeater("repeater");
    const auto talker = sender({{500, burstOf(SITE_VOICE_HEADER, HEADER)},  // it is asleep
                                {1000, burstOf(SITE_CSBK, WAKE_UP)},
                                {2000, burstOf(SITE_VOICE_HEADER, HEADER)},
                                {2420, burstOf(SITE_SPEECH, SPEECH)},
                                {2780, burstOf(SITE_SPEECH, SPEECH)},
                                {3000, burstOf(SITE_TERMINATOR, TERMINATOR)}});
    const auto other = sender({{2200, burstOf(SITE_CSBK, REQUEST, 0)},  // into the call
                               {2420, burstOf(SITE_CSBK, REQUEST, 1)},  // beside it
                               {4000, burstOf(SITE_CSBK, REQUEST, 1, 2)},
                               {4500, burstOf(SITE_CSBK, HEADER, 1)}});
    EXPECT_TRUE(inStep_Run({talker, other,
                            listener(0,
                                     "1.0 idle, 2.0 header, 2.5 speech, 3.0 terminator, "
                                     "6.0 idle, 11.0 off, "),
                            listener(1, "1.0 idle, 2.5 control, 2.5 idle, 11.0 off, ")})
                    .passed);
    for (const char* line : {"TS1   < ? collision", "TS2   > UU_V_Req 2001 to 2002  84 00",
                             "TS2   < ? colour code 2", "TS2   < ? burst of type 3"}) {
        EXPECT_TRUE(repeater.hasPrinted(line)) << line;
    }
}

TEST(Repeater, EndsTheCallOfALostTalkerAndObeysTypedLines) {
    const SimSite repeater("repeater");
    const auto talker =
        sender({{1000, burstOf(SITE_CSBK, WAKE_UP)}, {2000, burstOf(SITE_SPEECH, SPEECH)}});
    const auto typist = [&] {
        runUntil(3000);
        EXPECT_TRUE(repeater.hasPrinted("> Voice 2001 to group 101"));
        repeater.type("errors 100");
        repeater.type("level -110");
        runUntil(4000);
        repeater.type("errors 0");
        return !testing::Test::HasFailure();
    };
    const AirRun run = inStep_Run({talker, typist,
                                   listener(0,
                                            "1.0 idle, 2.0 speech, 2.5 terminator, 3.0 spoilt, "
                                            "4.0 terminator, 5.5 idle, 10.5 off, ")});
    EXPECT_TRUE(run.passed);
    EXPECT_NE(run.air.find("site 4  445.1000 MHz  DMR carrier, -110.0 dBm"), std::string::npos);

    repeater.type("level loud");
    EXPECT_FALSE(inStep_Run({talker}).passed);
    EXPECT_TRUE(repeater.hasPrinted("  level DBM"));
}
