// Two people with a radio each, who use nothing but its keys and its display.
#include "sim/testing/radioUser.h"
#include "sim/testing/trunkedRadios.h"

namespace {

struct Step {  // both begin it at the same moment
    std::function<void()> first;
    std::function<void()> second;
};

void play(const char* name, const char* keys, const std::vector<Step>& steps) {
    constexpr uint32_t STEP_MS = 15'000;
    const auto user = [&](std::function<void()> Step::*part, const char* who) {
        return FleetRadio{.run = [&, part, who] {
            sim_StartRadio();
            sim_RunUntil(2500);
            simPanel_Press(keys);
            sim_NewErrors();
            uint32_t now = 0;
            for (const Step& step : steps) {
                SCOPED_TRACE(std::string(who) + " in step " + std::to_string(now / STEP_MS));
                sim_RunUntil(now += STEP_MS);
                if (step.*part) (step.*part)();
            }
            sim_RunUntil(now + STEP_MS);
            EXPECT_EQ(sim_NewErrors(), "");
            simPanel_Save(std::string(name) + who);
        }};
    };
    sim_Fleet({user(&Step::first, "First"), user(&Step::second, "Second")});
}

void sees(const std::string& words, uint32_t readingMs = 1000) {
    EXPECT_TRUE(simPanel_WaitFor(words, 10'000)) << words << " | " << simPanel_Text();
    const std::string later = user_Waits(readingMs);
    EXPECT_NE(later.find(words), std::string::npos) << words << " | " << later;
}

void talks(const char* words) {
    panel_Do("key talk down");
    sees(words);
    panel_Do("key talk up");
}

void clears() {
    if (simPanel_Text().find("Clear") != std::string::npos) simPanel_Press("left");
}

}  // namespace

TEST(Menus, CallAlertAndAnswerOnADmrChannel) {
    play("dmr", "left down right",
         {{[] { talks("Group call / Group 101"); }, [] { sees("2001 / Group 101 / End"); }},
          {[] {
               user_Chooses("Calls/Call alert/Unit 2002");
               sees("Delivered");
           },
           [] {
               sees("Call alert / Unit 2001 / End  Answer");
               simPanel_Press("left");
           }},
          {[] {
               user_Chooses("Calls/Call alert/Unit 2002");
               sees("Delivered");
               talks("Group call / Group 101");
           },
           [] { sees("2001 / Group 101 / End"); }},
          {[] {
               user_Chooses("Calls/Radio check/Unit 2002");
               sees("Acknowledged");
           },
           {}},
          {[] {
               user_Chooses("Statuses/Busy");
               sees("Status sent");
           },
           [] { sees("2001 / Busy / Clear  Call log"); }},
          {[] { sees("Call from / Base"); },
           [] {
               simPanel_Press("right right");
               user_Chooses("Call back");
               talks("In call / Unit 2001");
           }},
          {[] {
               simPanel_Press("left");
               user_Chooses("Calls/Call a unit/Unit 2002");
               talks("In call / Base");
           },
           [] { sees("Call from / Unit 2001"); }}});
}

TEST(Menus, TheTalkKeyReachesWhoIsUnderTheCursor) {
    play("talkKey", "left down right",
         {{[] {
               user_Chooses("Calls/Call a unit");
               talks("In call / Base");
           },
           [] { sees("Call from"); }},
          {[] {
               user_Chooses("Calls/Call a group");
               simPanel_Press("down");
               talks("Group call / Group 102");
               sees("DMR direct / Group 102");  // whom he goes on talking to
           },
           {}}});
}

TEST(Menus, AGroupCallIsShownOverATextWhichStaysAlsoWhenItIsAnswered) {
    play("overText", "left down right",
         {{{},
           [] {
               user_Chooses("Texts/New text");
               simPanel_Press("4");
           }},
          {[] { talks("Group call"); },
           [] {
               sees("2001 / Group 101");
               sees("1/160 / G");
           }},
          {[] { talks("Group call"); },
           [] {
               sees("2001 / Group 101", 100);
               talks("1/160 / G");
           }}});
}

// It may stay there all day, in a vehicle.
TEST(Menus, WhoeverTalksIsNamedOverThePositionWhichStays) {
    play("overPosition", "left down right",
         {{{}, [] { user_Chooses("Position"); }},
          {[] { talks("Group call"); },
           [] {
               sees("2001 / Group 101");
               sees("Position");
           }}});
}

TEST(Menus, AContactIsWrittenToAndAnswers) {
    play("contact", "left down right",
         {{[] {
               user_Chooses("Contacts");
               user_Presses("right");
               user_Chooses("Write text");
               simPanel_Press("4 right right");
               sees("Delivered");
           },
           [] { sees("2001 / G / Clear"); }},
          {[] { sees("Base / M / Clear"); },
           [] {
               simPanel_Press("left");
               user_Chooses("Texts/New text");
               simPanel_Press("6 right");
               user_Chooses("Send/Unit 2001");
           }}});
}

TEST(Menus, ATextThatFailsSaysSoAlsoWhenAnotherChannelOrSpeechHasTakenItsPlace) {
    for (const char* leaves : {"selector 2", "key talk down"}) {
        SCOPED_TRACE(leaves);
        play("unsent", "left down right",
             {{{}, [] { simPanel_Press("down"); }},
              {[leaves] {
                   user_Chooses("Contacts");
                   user_Presses("right");
                   user_Chooses("Write text");
                   user_Presses("2 right right");
                   sees("Sending / Base", 0);
                   panel_Do(leaves);
                   user_Waits(500);
                   panel_Do("key talk up");
                   sees("Could not send / Base");
               },
               {}}});
    }
}

TEST(Menus, AtASiteAContactIsWrittenToAndTheTalkKeyCallsFromAMenu) {
    for (const auto& [name, system] : {std::pair{"mpt", SIM_MPT}, {"dmr", SIM_DMR}}) {
        SCOPED_TRACE(name);
        const SimSite site(name);
        const auto sends = [](const char* row, const char* keys, uint32_t atMs) {
            sim_RunUntil(atMs);
            clears();
            user_Chooses("Contacts");
            user_Presses("right");
            user_Chooses(row);
            simPanel_Press(keys);
            sees("sent", 0);
        };
        sim_TrunkedFleet(system, {[&](TrunkedRadio&) {
                                      sends("Write text", "4 right right", 15'000);
                                      sends("Send status", "down right", 30'000);
                                      sim_RunUntil(45'000);
                                      for (const char* row : {"Battery", "Display test"}) {
                                          clears();
                                          user_Chooses(std::string("Radio info/") + row);
                                          talks("Workshop / End");
                                          simPanel_Press("left");
                                          sees("Clear");
                                      }
                                  },
                                  [](TrunkedRadio&) {
                                      sim_RunUntil(28'000);
                                      sees(" / G / ");
                                      sim_RunUntil(40'000);
                                      sees(" / Busy / ");
                                      simPanel_Press("right");
                                      sees(" 2/2 / Busy", 0);  // the text is still there
                                  }});
    }
}

TEST(Menus, AKeyScansAndTheScreenNamesTheBusyChannel) {
    play("scan", "down",
         {{[] {
               simPanel_Press("f2");
               sees("Scanning on");
               sees("Scan / Scanning");
           },
           [] { simPanel_Press("up"); }},
          {[] { sees("Simplex / Scan"); }, [] { simPanel_Hold("talk", 4000); }},
          {[] {
               simPanel_Press("f2");
               sees("Scanning off");
           },
           {}}});
}
