// Trunked DMR through an external modem on the second serial port. The test plays modem and site.
#include <gtest/gtest.h>

#include <random>

#include "platform/osClock.h"
#include "settings/dmrSystems.h"
#include "settings/trunkOptions.h"
#include "sim/board/buttons.h"
#include "sim/testing/simNetwork.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr unsigned MODEM_PORT = 1;

struct Modem : SimTerminal {
    explicit Modem(TrunkedRadio& terminal) : SimTerminal(MODEM_PORT), radio(terminal) {}

    void event(const std::string& code) { type("0307" + channel + code + "0046\r"); }
    void csbk(const std::string& octets) { type("0913" + channel + "100046" + octets + "0000\r"); }

    // A frame: the site has channels 5 and 37, and an Aloha where it has nothing else to say.
    void step() {
        radio.listen(50);
        for (size_t end; (end = written.find('\r')) != std::string::npos;
             written.erase(0, end + 1)) {
            std::string line = written.substr(0, end);
            const std::string type = line.substr(0, 2), word = line.substr(10, 4);
            records += line.erase(4, 6) + " ";  // without its time
            if (type != "01" && type != "02") continue;
            channel = word;
            const bool isOfSite = word == "4005" || word == "8025";
            event(type == "02" ? "00" : isOfSite ? "01" : "02");
            if (type == "01" && isOfSite) event("04");
            if (type == "02") channel.clear();
        }
        if (channel == "4005") csbk("99000d00b11237000000");
    }
    // Until the radio has written this; what came before is forgotten.
    bool awaits(const std::string& text) {
        for (int frames = 0; frames < 200 && records.find(text) == std::string::npos; frames++)
            step();
        const size_t at = records.find(text);
        if (at == std::string::npos)
            ADD_FAILURE() << "no " << text << " in " << records << radio.trace;
        records.erase(0, at == std::string::npos ? at : at + text.size());
        return at != std::string::npos;
    }
    void steps(int frames) {
        while (frames-- > 0) step();
    }
    bool registersRadio() {
        if (!awaits("081940051209000000ff9f00020e0012370007d10000")) return false;
        csbk("a00000c40007d1fffec6");
        if (!awaits("9f00220e0012370007d1")) return false;  // its IP address
        csbk("a00000c40007d1fffec3");
        steps(20);
        return true;
    }

    TrunkedRadio& radio;
    std::string channel;
    std::string records;
};

void withModem(const std::function<void(TrunkedRadio& radio, Modem& modem)>& part,
               uint32_t registerHours = 0) {
    const auto run = [&](TrunkedRadio& radio) {
        Modem modem(radio);
        part(radio, modem);
    };
    const std::string air = sim_TrunkedFleet(SIM_DMR, {run}, [=](Personality& pages) {
        pages.set(dmrAccess_registerHours, SIM_DMR, 0, registerHours);
        pages.set(airOptions_externalModem, 0, 0, 1);
        pages.set(airOptions_modemPort, 0, 0, MODEM_PORT);
    });
    EXPECT_EQ(air, "");
}

TEST(DmrModem, CarriesARegistrationAGroupCallAndAPacket) {
    withModem([](TrunkedRadio& radio, Modem& modem) {
        ASSERT_TRUE(modem.awaits("0108400571 "));
        ASSERT_TRUE(modem.registersRadio());

        radio.dial("*1*101");
        ASSERT_TRUE(modem.awaits("9f0000010000650007d1"));
        modem.csbk("b10002580000650007d1");
        ASSERT_TRUE(modem.awaits("0108802571 "));
        modem.steps(10);
        buttons_Talk(true);
        EXPECT_TRUE(modem.awaits("0412802522ff0000000000650007d1 "));
        buttons_Talk(false);
        EXPECT_TRUE(modem.awaits("05078025 "));
        modem.csbk("ae000051000065fffeca");
        ASSERT_TRUE(modem.awaits("0108400571 "));
        modem.steps(30);

        SimInterface computer("10.0.0.2");
        computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 Hello");
        ASSERT_TRUE(modem.awaits("02fffec30007d1"));
        modem.csbk("b3000258fffec30007d1");
        EXPECT_TRUE(modem.awaits("082580256211fffec3ff45000021"));
        EXPECT_TRUE(modem.awaits("48656c6c6f" + std::string(30, '0') + " "));
    });
}

// With hardly more Alohas than keep a radio in service, for an hour costs much.
TEST(DmrModem, TheRadioRegistersAgainAfterItsHours) {
    const auto part = [](TrunkedRadio&, Modem& modem) {
        ASSERT_TRUE(modem.registersRadio());
        modem.records.clear();
        while (osClock_Milliseconds() < 3'595'000) {
            sim_RunFor(150);
            modem.step();
        }
        EXPECT_EQ(modem.records, "");
        modem.steps(150);
        EXPECT_TRUE(modem.awaits("9f00020e0012370007d1"));
    };
    withModem(part, 1);
}

TEST(DmrModem, OneThatIsSilentSlowOrConfusedStopsNothing) {
    withModem([](TrunkedRadio& radio, Modem& modem) {
        radio.listen(10'000);
        modem.setRoom(0);
        radio.listen(60'000);
        modem.setRoom(SIZE_MAX);

        std::mt19937 chance(15);
        const char* const beginnings[] = {"03074005", "03074015", "060f4005",
                                          "070f4005", "09134005", "091f4005",
                                          "09084005", "09",       ""};
        for (uint32_t i = 0; i < sim_Times(3000); i++) {
            std::string line = beginnings[chance() % std::size(beginnings)];
            if (line.starts_with("03")) line += "0";
            for (size_t size = chance() % 8 != 0 ? 62 : chance() % 80; line.size() < size;) {
                line += "0123456789abcdef"[chance() % 16];
            }
            modem.type(line + "\r");
            if (i % 4 == 0) modem.step();
        }
        modem.steps(10);
        sim_NewErrors();
    });
}

}  // namespace
