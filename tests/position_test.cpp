// Positions between whole radios: reports in the radio's own frames, sentences, the location
// protocol of DMR, and presets.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <random>
#include <sstream>

#include "cp/channel/channelParams.h"
#include "cp/scan/convScan.h"
#include "gps/reports/locationProtocol.h"
#include "gps/reports/posReport.h"
#include "gps/reports/reportTriggers.h"
#include "pers/calls/callFlag.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/messages/dataRequest.h"
#include "pers/talk/monitorLevel.h"
#include "personality/pages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/links.h"
#include "settings/ports.h"
#include "settings/position.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/trunkOptions.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/board/gnssChip.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/portScript.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simClient.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/wholeRadio.h"

namespace {

uint32_t recordOf(const Personality& pages, const char* table, const std::string& name) {
    const auto& records = pages.of(*pages.schema->find(table));
    return static_cast<uint32_t>(std::ranges::find(records, name, &PersonalityRecord::name) -
                                 records.begin());
}

void startOnDmr(Personality& pages) { pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT); }
void bePolite(Personality& pages) {
    pages.set(channel_busyLockout, recordOf(pages, "channel", "Tracking"), 0,
              CHANNEL_BUSY_LOCKOUT_BUSY);
}
void reportEmergencies(Personality& pages) {
    simDmr_AllowPositions(pages);
    pages.set(profile_reportTriggers, SIM_DMR_PROFILE, 0, 0);
    pages.set(reportTriggers_emergency, 0, 0, 1);
}
// On DMR, and on the analog channel that others may bar.
void reportAmidSpeech(Personality& pages) {
    reportEmergencies(pages);
    bePolite(pages);
}

// A dispatcher's, who sees each location as "w07".
struct LocationPort : SimController {
    LocationPort() {
        ask("f061");
        ask("w07011");
    }
};

FleetRadio tracking(std::function<void(ScriptedRadio& port)> run,
                    std::function<void(Personality&)> change = {}) {
    return {[run] {
                ScriptedRadio port;
                run(port);
            },
            [change](Personality& pages) {
                pages.set(powerUp_channel, 0, 0, recordOf(pages, "channel", "Tracking"));
                if (change) change(pages);
            }};
}

// The short frames among what a port has written, read as a dispatcher's program would.
std::string reportsIn(const std::string& written) {
    std::string reports;
    for (size_t at = 0; (at = written.find("s11", at)) != std::string::npos; at += 20) {
        char hex[35];
        for (size_t i = 0; i < 17; i++)
            snprintf(hex + 2 * i, 3, "%02X", static_cast<uint8_t>(written[at + 3 + i]));
        const auto digit = [&](size_t place) { return baseLib_HexValue(hex[place]); };
        const auto minutes = [&](size_t from) {
            return (digit(from) & 7) * 10 + std::stod(std::string(hex + from + 1, 4)) / 1000;
        };
        const double latitude = digit(13) * 10 + digit(14) + minutes(15) / 60;
        const double longitude =
            (digit(20) & 1) * 100 + digit(21) * 10 + digit(22) + minutes(23) / 60;
        char text[64];
        snprintf(text, sizeof text, "%.2s %.4s %.4f %.4f; ", hex, hex + 2,
                 digit(12) & 1 ? -latitude : latitude, digit(12) & 2 ? -longitude : longitude);
        reports += text;
    }
    return reports;
}

std::string writtenUntil(ScriptedRadio& port, uint32_t ms) {
    sim_RunUntil(ms);
    return std::exchange(port.written, {});
}

TEST(Position, GoesToAnotherRadioWhenSomebodyAsks) {
    sim_Fleet(
        {tracking(
             [](ScriptedRadio& port) {
                 gnssChip_SetPlace({-43.5125, -172.6});
                 SimClient client;
                 sim_RunUntil(10'000);
                 EXPECT_EQ(client.post("location/v0"), "2.01");
                 sim_RunUntil(34'000);
                 EXPECT_EQ(reportsIn(port.written), "");
                 port.written.clear();
                 port.send("q6");
                 EXPECT_EQ(reportsIn(writtenUntil(port, 36'000)), "80 2001 -43.5125 -172.6000; ");
             },
             bePolite),
         tracking(
             [](ScriptedRadio& port) {
                 EXPECT_EQ(reportsIn(writtenUntil(port, 10'000)), "");
                 EXPECT_EQ(reportsIn(writtenUntil(port, 14'000)), "80 2001 -43.5125 -172.6000; ");
                 port.send("a0510100002001\x02");
                 EXPECT_EQ(reportsIn(writtenUntil(port, 20'000)), "80 2001 -43.5125 -172.6000; ");
                 // The sentence is the answer: no acknowledgement is awaited, then or now.
                 for (const uint32_t answeredMs : {26'000, 34'000}) {
                     port.send("a0520600002001GPGGA");
                     const std::string answer = writtenUntil(port, answeredMs);
                     EXPECT_NE(answer.find(",4330.7500,S,17236.0000,W,1,08,"), std::string::npos)
                         << answer;
                     EXPECT_EQ(answer.find("p031D"), std::string::npos) << answer;
                 }
             },
             bePolite)});
}

TEST(Position, ASentenceIsAnsweredOnTheChannelForItAndTheRadioComesBack) {
    const auto withReportChannel = [](Personality& pages) {
        pages.set(channel_profile, recordOf(pages, "channel", "MDC1200"), 0,
                  recordOf(pages, "profile", "Tracked"));
        pages.set(gps_sentenceChannel, 0, 0, 1);
        pages.set(gps_answerChannel, 0, 0, recordOf(pages, "channelEntry", "MDC1200"));
    };
    const auto onReportChannel = [&](Personality& pages) {
        withReportChannel(pages);
        pages.set(powerUp_channel, 0, 0, recordOf(pages, "channel", "MDC1200"));
    };
    const auto asker = [](ScriptedRadio& port) {
        sim_RunUntil(10'000);
        port.send("a0520600002001GPGGA");
        EXPECT_EQ(writtenUntil(port, 24'000).find("4730.0000,N"), std::string::npos);
        port.send("a0510100002001\x02");
        EXPECT_EQ(reportsIn(writtenUntil(port, 30'000)), "80 2001 47.5000 8.2500; ");
    };
    const auto listener = [](ScriptedRadio& port) {
        const std::string written = writtenUntil(port, 30'000);
        EXPECT_EQ(simDmr_Count(written, "4730.0000,N"), 1u) << written;
    };
    sim_Fleet({tracking([](ScriptedRadio&) { sim_RunUntil(30'000); }, withReportChannel),
               tracking(asker, withReportChannel), tracking(listener, onReportChannel)});
}

TEST(Position, ARefusedReportEndsNoOtherService) {
    sim_Fleet({tracking([](ScriptedRadio&) {
        osMsg_PostCall(TASK_ID_PERS, [] {
            EXPECT_TRUE(
                pers_StartService(0, SERVICE_OTHER_TONES, pers_OwnRequester(), nullptr, {}));
        });
        sim_RunFor(1000);
        ASSERT_EQ(pers_CurrentServiceKind(), SERVICE_OTHER_TONES);
        osMsg_PostCall(TASK_ID_PERS, [] { posReport_Host().reportOver(false); });
        sim_RunFor(1000);
        EXPECT_EQ(pers_CurrentServiceKind(), SERVICE_OTHER_TONES);
        osMsg_PostCall(TASK_ID_PERS, [] { svc_EndCurrent(0); });
        sim_RunFor(1000);
    })});
}

std::string tellSentence(SimController& port, const char* text) {
    const std::string sentence = gnssChip_Sentence(text);
    return port.ask("w0800" + sentence.substr(0, sentence.find('\r')));
}

TEST(Position, ComesFromTheControllerWhereTheRadioHasNoReceiver) {
    Personality pages = pages_Default();
    pages.set(gps_on, 0, 0, 0);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController port;
        SimClient client;
        sim_RunUntil(5000);
        port.ask("f061");
        EXPECT_EQ(client.get("location/v0"), "5.03 No GPS fix");
        EXPECT_EQ(tellSentence(port, "GPRMC,120000,A,0130.0,S,00200.0,W,0,0,010125,,"), "");
        EXPECT_EQ(tellSentence(port, "GPGGA,120000,0130.0,S,00200.0,W,1,08,1.0,25.5,M,,M,,"), "");
        for (const uint32_t laterMs : {0, 5000}) {  // a receiver that isn't to be used stays asleep
            sim_RunFor(laterMs);
            const auto info = sim_Decoded<api_LocationInfo>(client.get("location/v0"));
            EXPECT_EQ(std::tuple(info.lat, info.lon, info.altitude), std::tuple(-1.5, -2.0, 25.5f));
        }
        EXPECT_EQ(port.ask("w0801"), "");
        EXPECT_EQ(client.get("location/v0"), "5.03 No GPS fix");
    }));
}

// Until then the radio had none to report on its channel or at its site.
TEST(Position, IsToldFromWhenTheControllerBringsIt) {
    constexpr uint32_t BRINGS_MS = 8000, ENDS_MS = 24'000;
    const auto isBrought = [] {
        ScriptedRadio port;
        sim_RunUntil(BRINGS_MS);
        port.ask("f061");
        while (osClock_Milliseconds() < ENDS_MS) {
            tellSentence(port, "GPRMC,120000,A,0130.0,S,00200.0,W,0,0,010125,,");
            sim_RunFor(1000);
        }
    };
    const auto hears = [] {
        ScriptedRadio start;
        LocationPort port;
        sim_RunUntil(ENDS_MS);
        EXPECT_NE(port.heard().find("w0700002001"), std::string::npos);
    };
    const auto reports = [](Personality& pages) {
        pages.set(gps_on, 0, 0, 0);
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
    };
    const auto reportsOnDmr = [&](Personality& pages) {
        reports(pages);
        startOnDmr(pages);
        simDmr_AllowPositions(pages);
    };
    sim_Fleet({{isBrought, reportsOnDmr}, {hears, reportsOnDmr}});

    const SimSite site("dmr");
    sim_Fleet({{isBrought, [&](Personality& pages) {
                    reports(pages);
                    sim_PutIntoSystem(pages, SIM_DMR);
                    pages.set(ports_map27On, 0, 0, 0);
                    pages.set(dataOptions_alarmOn, SIM_DMR, 0, 1);
                    pages.set(dataOptions_reportUnit, SIM_DMR, 0, 2000);
                }}});
    EXPECT_TRUE(site.hasPrinted("position 1.50000 S 2.00000 W")) << site.printed();
}

TEST(Position, IsReportedByTheClockAlsoAfterASlowReport) {
    const auto periodic = [](Personality& pages) {
        pages.set(gps_period, 0, 0, 1);
        pages.set(gps_reports, 0, 0, 3);
        pages.set(gps_leadIn, 0, 0, 1020);  // the lead-in alone is longer than the period
    };
    sim_Fleet({tracking([](ScriptedRadio&) { sim_RunUntil(40'000); }, periodic),
               tracking([](ScriptedRadio& port) {
                   // The first one leaves before there is a fix.
                   EXPECT_EQ(reportsIn(writtenUntil(port, 40'000)),
                             "88 2001 47.5000 8.2500; 88 2001 47.5000 8.2500; ");
               })});
}

TEST(Position, IsToldByEachOfTwoWhoseClocksAgree) {
    constexpr uint32_t ENDS_MS = 70'000;
    const auto periodic = [](Personality& pages) {
        pages.set(gps_period, 0, 0, 2);  // 10 s
        pages.set(gps_reports, 0, 0, 100);
    };
    const auto drives = [](ScriptedRadio&) { sim_RunUntil(ENDS_MS); };
    const auto listener = [](ScriptedRadio& port) {
        const std::string reports = reportsIn(writtenUntil(port, ENDS_MS));
        for (const char* unit : {" 2001 ", " 2002 "}) EXPECT_GT(simDmr_Count(reports, unit), 2u);
    };
    sim_Fleet({tracking(drives, periodic), tracking(drives, periodic), tracking(listener)}, 1);
}

// It goes to where its user talks, also if the scan stands nowhere.
TEST(Position, IsReportedByTheClockAlsoAmidAScan) {
    const auto periodic = [](Personality& pages) {
        pages.set(gps_period, 0, 0, 2);  // 10 s
        pages.set(gps_reports, 0, 0, 100);
        const uint16_t entry = recordOf(pages, "channelEntry", "Tracking");
        scene_SetMembers(pages, LIST_SCAN, {entry, REPEATER});
    };
    const auto scans = [](ScriptedRadio&) {
        scene_StartScan(LIST_SCAN);
        sim_RunUntil(40'000);
    };
    const auto listener = [](ScriptedRadio& port) {
        EXPECT_GT(simDmr_Count(reportsIn(writtenUntil(port, 40'000)), " 2001 "), 2u);
    };
    sim_Fleet({tracking(scans, periodic), tracking(listener)});
}

// Else they cover who answers.
TEST(Position, OfThoseWhoHaveMetSpeechNoneComesInItsNextPause) {
    constexpr uint32_t TALKS_MS = 2000, ENDS_MS = 8000, PAUSE_MS = 12'000;
    const auto drives = [](ScriptedRadio&) {
        sim_RunUntil(ENDS_MS);
        EXPECT_FALSE(sim_TransmitsWithin(PAUSE_MS));
    };
    const auto reports = [](Personality& pages) {
        pages.set(gps_period, 0, 0, 8);  // 40 s
        pages.set(gps_reports, 0, 0, 100);
    };
    const auto talks = [](ScriptedRadio&) {
        sim_RunUntil(TALKS_MS);
        panel_Do("talk on");
        sim_RunUntil(ENDS_MS);
        panel_Do("talk off");
        sim_RunFor(PAUSE_MS);
    };
    sim_Fleet({tracking(talks), tracking(drives, reports), tracking(drives, reports)}, 1);
}

TEST(Position, IsReportedByTheClockAlsoBehindACallForHelpThatARestartHasInterrupted) {
    constexpr uint32_t RESTARTS_MS = 6000;
    const auto victim = [] {
        if (fleetUser_NowMs() < RESTARTS_MS) {
            sim_RunUntil(3000);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            sim_RunUntil(RESTARTS_MS);
            panel_Do("cut");
        }
        sim_RunFor(10'000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        sim_RunFor(5000);
        EXPECT_TRUE(sim_TransmitsWithin(11'000));
    };
    FleetRadio radio = tracking({}, [](Personality& pages) {
        pages.set(gps_period, 0, 0, 2);  // 10 s
        pages.set(gps_reports, 0, 0, 100);
    });
    radio.run = [=] { eachStart_Run(victim); };
    sim_Fleet({radio});
}

TEST(Position, OnAnalogChannelsItGoesOutWithEachCycleOfAnEmergency) {
    const auto reports = [](Personality& pages) {
        pages.set(profile_emergencyAllowed, recordOf(pages, "profile", "Tracked"), 0, 1);
        pages.set(reportTriggers_emergency, 0, 0, 1);
        pages.set(emergency_cycleCount, 0, 0, 2);
        pages.set(emergency_openMicrophoneSeconds, 0, 0, 3);
    };
    const auto callsForHelp = [](ScriptedRadio&) {
        sim_RunUntil(10'000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(60'000);
    };
    const auto listener = [](ScriptedRadio& port) {
        EXPECT_EQ(reportsIn(writtenUntil(port, 60'000)),
                  "84 2001 47.5000 8.2500; 84 2001 47.5000 8.2500; ");
    };
    sim_Fleet({tracking(callsForHelp, reports), tracking(listener)});
}

std::function<void(Personality&)> reportsOnDmr(uint32_t everySeconds) {
    return [everySeconds](Personality& pages) {
        const uint32_t channel = recordOf(pages, "channel", "Tracking");
        pages.set(reportTriggers_everySeconds, 0, 0, everySeconds);
        pages.set(channel_reportTo, channel, 0, CHANNEL_REPORT_TO_REPORT_CHANNEL);
        pages.set(channel_reportChannel, channel, 0, SIM_DMR_DIRECT);
    };
}

TEST(Position, GoesFromAnAnalogChannelToAllOnADmrChannel) {
    constexpr uint32_t ENDS_MS = 15'000;
    const auto hears = [](ScriptedRadio& port) {
        EXPECT_EQ(reportsIn(writtenUntil(port, ENDS_MS)), "80 2001 47.5000 8.2500; ");
    };
    sim_Fleet({tracking([](ScriptedRadio&) { sim_RunUntil(ENDS_MS); }, reportsOnDmr(10)),
               tracking(hears, startOnDmr)});
}

TEST(Position, WaitsOnAnalogChannelsUntilAColleagueHasFinished) {
    const auto triggered = [](Personality& pages) {
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
    };
    const auto periodic = [](Personality& pages) {
        pages.set(gps_period, 0, 0, 2);  // 10 s
        pages.set(gps_reports, 0, 0, 1);
    };
    const auto talks = [](ScriptedRadio&) {
        sim_RunUntil(1500);
        buttons_Talk(true);
        sim_RunUntil(38'500);  // three reports are due meanwhile
        buttons_Talk(false);
        sim_RunUntil(50'000);
    };
    for (void (*reports)(Personality & pages) : {+triggered, +periodic}) {
        const std::string air = sim_Fleet(
            {tracking([](ScriptedRadio&) { sim_RunUntil(50'000); }, reports), tracking(talks)});
        double seconds = 0;
        const size_t at = air.find("s  radio 1");
        ASSERT_NE(at, std::string::npos) << air;
        sscanf(air.c_str() + air.rfind('\n', at) + 1, "%lf", &seconds);
        EXPECT_GT(seconds, 38.5) << air;
    }
}

// Each pause between two overs is free, but a report there covers the answer's first words.
TEST(Position, OnAnalogChannelsWaitsUntilNobodyAnswersAnyMore) {
    constexpr uint32_t DUE_MS = 10'000, ANSWERS_MS = 14'500, ENDS_MS = 20'000;
    const auto drives = [](ScriptedRadio&) {
        sim_RunUntil(DUE_MS);
        EXPECT_FALSE(sim_TransmitsWithin(ENDS_MS - DUE_MS));
        EXPECT_TRUE(sim_TransmitsWithin(6000));
    };
    const auto reportsAfter = [](uint32_t ms) {
        return
            [ms](Personality& pages) { pages.set(reportTriggers_everySeconds, 0, 0, ms / 1000); };
    };
    const auto asks = [](ScriptedRadio&) {
        simDmr_Talk(DUE_MS - 1000, ANSWERS_MS - 2500);
        sim_RunUntil(ANSWERS_MS - 2000);
        EXPECT_FALSE(sim_TransmitsWithin(ENDS_MS - ANSWERS_MS + 2000));
        sim_RunUntil(ENDS_MS + 6000);
    };
    const auto answers = [](ScriptedRadio&) {
        simDmr_Talk(ANSWERS_MS, ENDS_MS);
        sim_RunFor(6000);
    };
    sim_Fleet({tracking(drives, reportsAfter(DUE_MS)), tracking(asks, reportsAfter(DUE_MS + 3000)),
               tracking(answers)});
}

// No thread of a radio that is off runs to the end of its part.
void switchOffAt(uint32_t ms) {
    static SimEvent end{.run = [](SimEvent*) { _exit(testing::Test::HasFailure()); }};
    sim_RunUntil(ms);
    simClock_At(&end, simClock_Now() + osClock_MsToRaw(6000));
    panel_Do("ignition off");
    sim_RunFor(200);
    EXPECT_TRUE(audioPage_Text().starts_with("speaker closed")) << audioPage_Text();
    sim_RunFor(6000);
}
void reportSwitchingOff(Personality& pages) {
    simDmr_AllowPositions(pages);
    pages.set(reportTriggers_switchOff, 0, 0, 1);
}

TEST(Position, WhoIsSwitchedOffAmidSpeechTellsSoInTheNextPause) {
    const auto goesOff = [] { switchOffAt(12'000); };
    const auto talks = [] { simDmr_Talk(10'000, 13'000); };
    const auto hears = [](ScriptedRadio& port) {
        EXPECT_EQ(reportsIn(writtenUntil(port, 16'000)), "80 2001 47.5000 8.2500; ");
    };
    sim_Fleet({tracking([&](ScriptedRadio&) { goesOff(); }, reportSwitchingOff), tracking(hears),
               tracking([&](ScriptedRadio&) { talks(); })});
    const auto hearsOnDmr = [] {
        LocationPort port;
        sim_RunUntil(16'000);
        EXPECT_EQ(simDmr_Count(port.heard(), "w0700002001"), 1u);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, goesOff, reportSwitchingOff),
               simDmr_Radio(SIM_DMR_DIRECT, hearsOnDmr, reportSwitchingOff),
               simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

// What is due as a radio goes off doesn't keep it off.
TEST(Position, WhoseEngineStartsWhileOthersTalkHasHisRadioBackAtOnce) {
    constexpr uint32_t STARTS_MS = 12'000, IS_BACK_MS = 14'500;
    const auto driver = [=] {
        if (fleetUser_NowMs() < STARTS_MS) {
            sim_RunUntil(STARTS_MS);
            eachStart_GoOff("ignition off 500");
        }
        EXPECT_LT(fleetUser_NowMs(), IS_BACK_MS);
    };
    FleetRadio radio = simDmr_Radio(SIM_DMR_DIRECT, {}, reportSwitchingOff);
    radio.run = [=] { eachStart_Run(driver); };
    sim_Fleet({radio, simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(10'000, 18'000); })});
}

// Its answer isn't the report that the radio has stayed on for.
TEST(Position, WhoIsSwitchedOffAsADispatcherAsksForHisPlaceTellsIt) {
    const auto asks = [] {
        LocationPort port;
        sim_RunUntil(11'750);
        EXPECT_EQ(simDmr_Count(port.ask("w070300002001", 4000), "w0700002001"), 1u);
    };
    sim_Fleet({simDmr_Radio(
                   SIM_DMR_DIRECT, [] { switchOffAt(12'000); }, reportSwitchingOff),
               simDmr_Radio(SIM_DMR_DIRECT, asks, reportSwitchingOff)});
}

std::function<void(Personality&)> reportsOnSelective(uint32_t everySeconds) {
    return [everySeconds](Personality& pages) {
        const uint32_t channel = recordOf(pages, "channel", "Selective");
        const uint32_t profile = recordOf(pages, "profile", "Selective");
        pages.set(powerUp_channel, 0, 0, channel);
        pages.set(channel_reportTo, channel, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
        pages.set(profile_locationChannel, profile, 0, 1);
        pages.set(profile_locationParameter, profile, 0, 1);
        pages.set(reportTriggers_everySeconds, 0, 0, everySeconds);
    };
}

// Such a call lasts until nobody has talked for 30 s.
TEST(Position, IsReportedAmidASelectiveCall) {
    constexpr uint32_t AMID_IT_MS = 30'000;
    const auto does = [](uint32_t ms, const char* command, const char* reportOfOther) {
        return [=](ScriptedRadio& port) {
            sim_RunUntil(ms);
            port.send(command);
            const std::string heard = reportsIn(writtenUntil(port, AMID_IT_MS));
            EXPECT_NE(heard.find(reportOfOther), std::string::npos) << heard;
            EXPECT_TRUE(callFlag_IsActive());
        };
    };
    sim_Fleet({tracking(does(5000, "d012346-12345", " 2002 "), reportsOnSelective(14)),
               tracking(does(8000, "c", " 2001 "), reportsOnSelective(17))});
}

// It is part of the over, which keeps the call open for another 30 s.
TEST(Position, FollowsAnOverInASelectiveCall) {
    const auto placesBehind = [](Personality& pages) {
        reportsOnSelective(3000)(pages);
        pages.set(gps_placeWithAccessory, 0, 0, GPS_PLACE_WITH_ACCESSORY_BEHIND);
        pages.set(gps_attachSeconds, 0, 0, 1);
    };
    const auto talks = [](ScriptedRadio& port) {
        sim_RunUntil(5000);
        port.send("d012346-12345");
        simDmr_Talk(25'000, 30'000);
        sim_RunUntil(50'000);
        EXPECT_TRUE(callFlag_IsActive());
    };
    const auto listens = [](ScriptedRadio& port) {
        EXPECT_NE(reportsIn(writtenUntil(port, 50'000)).find(" 2001 "), std::string::npos);
    };
    sim_Fleet({tracking(talks, placesBehind), tracking(listens, placesBehind)});
}

// As that of a talk key does.
TEST(Position, AControllersSpeechBehindOneKeepsASelectiveCallOpen) {
    const auto talks = [](ScriptedRadio& port) {
        sim_RunUntil(5000);
        port.send("d012346-12345");
        sim_RunUntil(30'000);
        port.send("f91");
        sim_RunUntil(33'000);
        port.send("f90");
        sim_RunUntil(50'000);
        EXPECT_TRUE(callFlag_IsActive());
    };
    sim_Fleet({tracking(talks, reportsOnSelective(20)),
               tracking([](ScriptedRadio&) { sim_RunUntil(50'000); }, reportsOnSelective(3000))});
}

// The call goes on behind them, until nobody has talked for 30 s.
TEST(Position, IsReportedOnAnotherChannelAmidASelectiveCall) {
    constexpr uint32_t AMID_IT_MS = 30'000, ENDED_MS = 50'000;
    const auto reportsElsewhere = [](uint32_t seconds) {
        return [seconds](Personality& pages) {
            reportsOnSelective(seconds)(pages);
            const uint32_t channel = recordOf(pages, "channel", "Selective");
            pages.set(channel_reportTo, channel, 0, CHANNEL_REPORT_TO_REPORT_CHANNEL);
            pages.set(channel_reportChannel, channel, 0,
                      recordOf(pages, "channelEntry", "Tracking"));
        };
    };
    const auto isInCall = [](const char* command) {
        return [command](ScriptedRadio& port) {
            sim_RunUntil(5000);
            if (command) port.send(command);
            sim_RunUntil(AMID_IT_MS);
            EXPECT_TRUE(callFlag_IsActive());
            sim_RunUntil(ENDED_MS);
            EXPECT_FALSE(callFlag_IsActive());
        };
    };
    const auto listens = [](ScriptedRadio& port) {
        const std::string heard = reportsIn(writtenUntil(port, AMID_IT_MS));
        for (const char* unit : {" 2001 ", " 2002 "}) {
            EXPECT_NE(heard.find(unit), std::string::npos) << heard;
        }
    };
    sim_Fleet({tracking(isInCall("d01234A-12345"), reportsElsewhere(14)),
               tracking(isInCall(nullptr), reportsElsewhere(17)), tracking(listens)});
}

// Once nobody has answered that message, others may talk.
TEST(Position, AReportThatComesDueBehindAMessageCoversNobody) {
    constexpr uint32_t WRITES_MS = 8000, TALKS_MS = 17'000, ENDS_MS = 24'000;
    const auto writes = [](ScriptedRadio& port) {
        sim_RunUntil(WRITES_MS);
        port.send("s3C00002009Hello");
        sim_RunUntil(TALKS_MS);
        EXPECT_FALSE(sim_TransmitsWithin(ENDS_MS - TALKS_MS));
        sim_RunUntil(ENDS_MS + 7000);
    };
    const auto talks = [](ScriptedRadio& port) {
        sim_RunUntil(TALKS_MS);
        simDmr_Talk(TALKS_MS, ENDS_MS);
        EXPECT_NE(reportsIn(writtenUntil(port, ENDS_MS + 7000)), "");
    };
    sim_Fleet({tracking(writes, reportsOnSelective(12)), tracking(talks, reportsOnSelective(60))});
}

void reportToNobody(Personality& pages) {
    reportsOnSelective(10)(pages);
    pages.set(gps_acknowledged, 0, 0, 1);
    pages.set(gps_identity, 0, "00002009");
}

TEST(Position, AReportThatNobodyAcknowledgesHoldsUpNoCall) {
    const auto calls = [](ScriptedRadio& port) {
        sim_RunUntil(13'000);
        port.send("d012346-12345");
        sim_RunUntil(17'000);
    };
    const auto isCalled = [](ScriptedRadio& port) {
        EXPECT_NE(writtenUntil(port, 17'000).find("12345"), std::string::npos);
    };
    sim_Fleet({tracking(calls, reportToNobody), tracking(isCalled, reportsOnSelective(60))});
}

TEST(Position, AReportThatNobodyAcknowledgesHidesNoCallFromWhomeverItIsFor) {
    const auto calls = [](ScriptedRadio& port) {
        sim_RunUntil(13'000);
        port.send("d012346-12345");
        sim_RunUntil(16'000);
    };
    const auto isCalled = [](ScriptedRadio&) {
        sim_RunUntil(13'000);
        EXPECT_TRUE(dataReq_IsAwaitingAck());
        sim_RunUntil(16'000);
        EXPECT_EQ(simPanel_Text(), "Call from / 12345 / End  Answer");
    };
    sim_Fleet({tracking(calls, reportsOnSelective(60)), tracking(isCalled, reportToNobody)});
}

// Nor does it cover speech that a position begins.
TEST(Position, AReportIsAcknowledgedByTheRadioThatItGoesTo) {
    constexpr uint32_t REPORTED_MS = 15'000, TALKS_MS = 16'000, ENDS_MS = 18'000;
    const auto acknowledges = [](Personality& pages) {
        reportsOnSelective(10)(pages);
        pages.set(gps_identity, 0, "00002001");
        pages.set(gps_acknowledged, 0, 0, 1);
        pages.set(gps_acknowledges, 0, 0, 1);
        pages.set(gps_placeWithAccessory, 0, 0, 0);
    };
    const auto listens = [](ScriptedRadio&) {
        sim_RunUntil(TALKS_MS);
        EXPECT_FALSE(sim_TransmitsWithin(ENDS_MS - TALKS_MS));
    };
    const auto reports = [](ScriptedRadio& port) {
        EXPECT_NE(writtenUntil(port, REPORTED_MS).find("p031D1"), std::string::npos);
        simDmr_Talk(TALKS_MS, ENDS_MS);
    };
    sim_Fleet({tracking(listens,
                        [=](Personality& pages) {
                            acknowledges(pages);
                            pages.set(reportTriggers_everySeconds, 0, 0, 0);
                        }),
               tracking(reports, acknowledges)});
}

TEST(Position, AReportIsAlsoAcknowledgedWhereItsCarrierIsStillThereWhenTheAnswerIsDue) {
    const SimSite repeater("analog");
    for (const char* name : {"Repeater", "CTCSS", "DCS"}) {
        SCOPED_TRACE(name);
        const auto thatReports = [=](uint32_t everySeconds) {
            return [=](Personality& pages) {
                const uint32_t channel = recordOf(pages, "channel", name);
                pages.set(powerUp_channel, 0, 0, channel);
                pages.set(channel_profile, channel, 0, recordOf(pages, "profile", "Tracked"));
                pages.set(channel_reportTo, channel, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
                pages.set(ports_leadIn, 0, 0, 60);
                pages.set(gps_identity, 0, "00002001");
                pages.set(gps_acknowledged, 0, 0, 1);
                pages.set(gps_acknowledges, 0, 0, 1);
                pages.set(reportTriggers_everySeconds, 0, 0, everySeconds);
            };
        };
        const auto reports = [](ScriptedRadio& port) {
            EXPECT_NE(writtenUntil(port, 13'000).find("p031D1"), std::string::npos);
        };
        sim_Fleet({tracking([](ScriptedRadio&) { sim_RunUntil(13'000); }, thatReports(0)),
                   tracking(reports, thatReports(10))});
    }
}

TEST(Position, ACallAmidTheRadiosOwnReportGoesOutBehindIt) {
    constexpr uint32_t FIRST_CALL_MS = 4000, ENDS_MS = 17'000;
    for (const bool isInCall : {false, true}) {
        SCOPED_TRACE(isInCall);
        const auto calls = [=](ScriptedRadio& port) {
            sim_RunUntil(FIRST_CALL_MS);
            if (isInCall) port.send("d012346-12345");
            sim_RunFor(3000);
            while (!sim_TransmitsWithin(20)) {
            }
            sim_RunFor(300);
            port.send("d012346-12349");
            sim_RunUntil(ENDS_MS);
        };
        const auto isCalled = [](ScriptedRadio& port) {
            EXPECT_NE(writtenUntil(port, ENDS_MS).find("12349"), std::string::npos);
        };
        sim_Fleet(
            {tracking(calls, reportsOnSelective(10)), tracking(isCalled, reportsOnSelective(60))});
    }
}

TEST(Position, ACallAmidAReportFromACallOnAScanGoesOutBehindIt) {
    constexpr uint32_t IS_CALLED_MS = 4000, ENDS_MS = 17'000;
    const auto scansSelective = [](Personality& pages) {
        reportsOnSelective(10)(pages);
        scene_SetMembers(pages, LIST_WATCH, {SELECTIVE, SIMPLEX});
    };
    const auto calls = [](ScriptedRadio& port) {
        scene_StartScan(LIST_WATCH);
        sim_RunUntil(IS_CALLED_MS + 3000);
        port.send("c");
        while (!sim_TransmitsWithin(20)) {
        }
        EXPECT_TRUE(callFlag_IsActive());
        sim_RunFor(300);
        port.send("d012346-12349");
        sim_RunUntil(ENDS_MS);
    };
    const auto isCalled = [](ScriptedRadio& port) {
        sim_RunUntil(IS_CALLED_MS);
        port.send("d012345-12346");
        EXPECT_NE(writtenUntil(port, ENDS_MS).find("12349"), std::string::npos);
    };
    sim_Fleet({tracking(calls, scansSelective), tracking(isCalled, reportsOnSelective(60))});
}

TEST(Position, IsReportedAsFarAsTheRadioHasDriven) {
    const auto byDistance = [](Personality& pages) {
        pages.set(reportDistance_key, 0, 0, 1);
        pages.set(reportDistance_distance, 0, 0, 1000);
    };
    const auto drives = [](ScriptedRadio&) {
        for (uint32_t minute = 0; minute < 4; minute++) {  // 600 m each
            gnssChip_SetPlace({47.5 + minute * 600 / 111'195.0, 8.25, 400, 20});
            sim_RunUntil(15'000 + minute * 10'000);
        }
        sim_RunUntil(60'000);
    };
    const auto listener = [](ScriptedRadio& port) {
        EXPECT_EQ(reportsIn(writtenUntil(port, 60'000)), "80 2001 47.5108 8.2500; ");
    };
    sim_Fleet({tracking(drives, byDistance), tracking(listener)});
}

TEST(Position, IsReportedMoreOftenFromSwitchOnOnWhereManDownWatches) {
    const auto isWatched = [](Personality& pages) {
        pages.set(manDown_feature, 0, 0, MAN_DOWN_FEATURE_ON);
        pages.set(reportTriggers_otherSeconds, 0, 0, 20);
    };
    const auto listener = [](ScriptedRadio& port) {
        writtenUntil(port, 15'000);
        EXPECT_EQ(reportsIn(writtenUntil(port, 50'000)),
                  "80 2001 47.5000 8.2500; 80 2001 47.5000 8.2500; ");
    };
    sim_Fleet(
        {tracking([](ScriptedRadio&) { sim_RunUntil(50'000); }, isWatched), tracking(listener)});
}

// Else he would have to press again. The report's lead-in alone takes half a second, and with a
// tone its carrier goes on for longer behind it.
TEST(Position, WhoMayNotTalkOverOneIsHeardRightBehindIt) {
    constexpr uint32_t REPORTS_MS = 10'000, LONGEST_WAIT_MS = 1200;
    const auto behind = [](uint32_t behindMs, bool hasTone) {
        SCOPED_TRACE(testing::Message() << behindMs << ", tone " << hasTone);
        const auto isOnChannel = [=](Personality& pages) {
            const uint32_t channel = recordOf(pages, "channel", "Tracking");
            for (const uint32_t field : {channel_transmitToneKind, channel_transmitTone,
                                         channel_receiveToneKind, channel_receiveTone}) {
                pages.set(field, channel, 0, hasTone);
            }
        };
        const auto reports = [=](Personality& pages) {
            isOnChannel(pages);
            pages.set(reportTriggers_everySeconds, 0, 0, REPORTS_MS / 1000);
        };
        const auto isPolite = [=](Personality& pages) {
            isOnChannel(pages);
            bePolite(pages);
        };
        const uint32_t talksMs = REPORTS_MS + behindMs;
        const auto talks = [=](ScriptedRadio&) { simDmr_Talk(talksMs, talksMs + 2500); };
        const auto listens = [=](ScriptedRadio&) {
            sim_RunUntil(talksMs + LONGEST_WAIT_MS);
            EXPECT_NE(audioPage_Text().find("speaker open"), std::string::npos);
        };
        sim_Fleet({tracking([](ScriptedRadio&) { sim_RunUntil(15'000); }, reports),
                   tracking(talks, isPolite), tracking(listens, isOnChannel)});
    };
    for (uint32_t ms = 700; ms <= 1300; ms += 150) behind(ms, false);
    for (uint32_t ms = 1480; ms <= 1510; ms += 10) behind(ms, true);
}

TEST(Position, OfTwoWhoWaitForItsEndToTalkOneIsHeard) {
    constexpr uint32_t REPORTS_MS = 10'000;
    const auto reports = [](ScriptedRadio&) {
        sim_RunUntil(REPORTS_MS);
        locRep_PostExternalTrigger(LOCREP_TRIGGER_APPLICATION);
        sim_RunUntil(15'000);
    };
    const auto talks = [](uint32_t fromMs, bool isFirst) {
        return [=](ScriptedRadio&) {
            sim_RunUntil(fromMs);
            buttons_Talk(true);
            sim_RunFor(2000);
            EXPECT_EQ(sim_TransmitsWithin(100), isFirst);
        };
    };
    for (const uint32_t firstMs : {REPORTS_MS + 150, REPORTS_MS + 350}) {
        SCOPED_TRACE(firstMs);
        sim_Fleet({tracking(reports), tracking(talks(firstMs, true), bePolite),
                   tracking(talks(firstMs + 200, false), bePolite)});
    }
}

TEST(Position, GoesAlongWithSpeechButNotTooOften) {
    enum Place : uint32_t { BEFORE, BEHIND };
    const auto attached = [](Place place) {
        return [place](Personality& pages) {
            pages.set(gps_placeWithAccessory, 0, 0, place);
            pages.set(gps_attachSeconds, 0, 0, 10);
        };
    };
    const auto talks = [](uint32_t firstMs) {
        return [firstMs](ScriptedRadio&) {
            for (const uint32_t ms : {0u, 6000u, 14'000u})
                simDmr_Talk(firstMs + ms, firstMs + ms + 2000);
            sim_RunUntil(60'000);
        };
    };
    const auto listener = [](ScriptedRadio& port) {
        EXPECT_EQ(reportsIn(writtenUntil(port, 35'000)),
                  "80 2001 47.5000 8.2500; 80 2001 47.5000 8.2500; ");
        EXPECT_EQ(reportsIn(writtenUntil(port, 60'000)),
                  "80 2002 47.5000 8.2600; 80 2002 47.5000 8.2600; ");
    };
    sim_Fleet({tracking(talks(10'000), attached(BEFORE)), tracking(talks(36'000), attached(BEHIND)),
               tracking(listener)});
}

// On his own carrier nobody could acknowledge it, and on a DMR channel it can't go out before he
// has ended. The first over sets up the call there, and has a position as well.
TEST(Position, AlongWithSpeechKeepsNobodyOnTheAirWhoHasLetGoOfPtt) {
    constexpr uint32_t SECOND_MS = 10'000, ENDS_MS = 13'000, SENT_MS = 2000;
    enum Place : uint32_t { BEFORE, BEHIND };
    const auto talks = [](ScriptedRadio&) {
        simDmr_Talk(8000, 9000);
        simDmr_Talk(SECOND_MS, ENDS_MS);
        sim_RunUntil(ENDS_MS + SENT_MS);
        EXPECT_FALSE(sim_TransmitsWithin(5000));
    };
    const auto listens = [](ScriptedRadio& port) {
        EXPECT_EQ(reportsIn(writtenUntil(port, SECOND_MS)), "80 2001 47.5000 8.2500; ");
        EXPECT_EQ(reportsIn(writtenUntil(port, 20'000)), "");
    };
    for (const char* channel : {"Tracking", "DMR direct"}) {
        for (const Place place : {BEFORE, BEHIND}) {
            SCOPED_TRACE(channel + std::to_string(place));
            const auto attached = [=](Personality& pages) {
                const uint32_t record = recordOf(pages, "channel", channel);
                pages.set(powerUp_channel, 0, 0, record);
                pages.set(channel_reportTo, record, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
                pages.set(profile_locationChannel, SIM_DMR_PROFILE, 0, 1);
                pages.set(gps_identity, 0, "00002002");
                pages.set(gps_acknowledged, 0, 0, 1);
                for (const uint32_t kind : {0, 1})
                    pages.set(gps_placeWithAccessory, 0, kind, place);
            };
            sim_Fleet({tracking(talks, attached), tracking(listens, attached)});
        }
    }
}

// The report's channel is given back when the radio no longer transmits.
TEST(Position, WhoTalksAmidTheRadiosOwnReportLeavesTheAirWhenHeLetsGoOfPtt) {
    constexpr uint32_t REPORTS_MS = 13'300, ENDS_MS = 16'000, SENT_MS = 2500;
    enum Place : uint32_t { BEFORE, BEHIND };
    const auto talks = [](ScriptedRadio&) {
        sim_RunUntil(REPORTS_MS);
        EXPECT_TRUE(sim_TransmitsWithin(200));
        buttons_Talk(true);
        sim_RunUntil(ENDS_MS);
        buttons_Talk(false);
        sim_RunFor(SENT_MS);
        EXPECT_FALSE(sim_TransmitsWithin(2000));
    };
    for (const Place place : {BEFORE, BEHIND}) {
        SCOPED_TRACE(place);
        sim_Fleet({tracking(talks, [place](Personality& pages) {
            pages.set(gps_period, 0, 0, 2);  // 10 s
            pages.set(gps_reports, 0, 0, 2);
            pages.set(gps_placeWithAccessory, 0, 0, place);
        })});
    }
}

TEST(Position, AlongWithSpeechIsPartOfAnOverBehindWhichTheMonitorStaysOpen) {
    constexpr uint32_t LAST_MS = 52'000, OPEN_MS = 30'000;
    const auto attached = [](Personality& pages) {
        pages.set(gps_placeWithAccessory, 0, 0, 0);
        pages.set(gps_attachSeconds, 0, 0, 1);
    };
    const auto talks = [](ScriptedRadio&) {
        for (uint32_t ms = 5000; ms < LAST_MS; ms += 14'000) simDmr_Talk(ms, ms + 5000);
        sim_RunUntil(LAST_MS + OPEN_MS);
    };
    const auto listener = [](ScriptedRadio& port) {
        port.send("f81");
        EXPECT_NE(reportsIn(writtenUntil(port, LAST_MS + OPEN_MS - 5000)), "");
        EXPECT_TRUE(chanLevel_IsTimed());
    };
    sim_Fleet({tracking(talks, attached), tracking(listener)});
}

TEST(Position, IsAskedForOnDmrWhereThePagesAllowIt) {
    const auto allows = [](uint32_t key) {
        return [key](Personality& pages) { simDmr_AllowPositions(pages, key); };
    };
    // Each answer comes as "w07", the unit and the short report, with its longitude in 25 bits.
    const auto dispatcher = [] {
        LocationPort port;
        sim_RunUntil(3500);
        std::string reports;
        for (const char* unit : {"00002002", "00002003", "00002004"}) {
            std::istringstream frames(port.ask(std::string("w0703") + unit, 1500));
            for (std::string frame; frames >> frame;) {
                if (!frame.starts_with("w07")) continue;
                const uint32_t longitude =
                    (std::stoul(frame.substr(11, 8), nullptr, 16) & 0x0FFF'FFFF) >> 3;
                reports += frame.substr(3, 8) + " at " +
                           std::to_string(lround(longitude * 36000.0 / (1 << 25))) + "; ";
            }
        }
        EXPECT_EQ(reports, "00002002 at 826; ");
    };
    const auto listens = [] { sim_RunUntil(8500); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, dispatcher, allows(1)),
               simDmr_Radio(SIM_DMR_DIRECT, listens, allows(1)),
               simDmr_Radio(SIM_DMR_DIRECT, listens),
               simDmr_Radio(SIM_DMR_DIRECT, listens, allows(9))});
}

TEST(Position, AQuestionOnDmrThatSpeechCoversIsAnsweredBehindIt) {
    const auto withLocations = [](Personality& pages) { simDmr_AllowPositions(pages); };
    const auto dispatcher = [] {
        LocationPort port;
        sim_RunUntil(10'000);
        EXPECT_EQ(port.ask("w070300002002", 100).find("e005"), std::string::npos);
        EXPECT_NE(port.ask("w070300002003", 100).find("e005"), std::string::npos)
            << "the first question is under way";
        sim_RunFor(11'800);
        EXPECT_EQ(simDmr_Count(port.heard(), "w0700002002"), 1u);
        port.ask("f91", 500);
        EXPECT_EQ(port.ask("w070300002002", 1000).find("e005"), std::string::npos)
            << "it follows the dispatcher's own speech";
        EXPECT_NE(port.ask("w070300002003", 100).find("e005"), std::string::npos);
        EXPECT_EQ(simDmr_Count(port.ask("f90", 5000), "w0700002002"), 1u);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, dispatcher, withLocations),
               simDmr_Radio(
                   SIM_DMR_DIRECT, [] { sim_RunUntil(30'000); }, withLocations),
               simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(10'350, 13'000); })});
}

// The answer waits for nobody's turn: it is repeated until it arrives.
TEST(Position, AnAnswerOnDmrThatSpeechCoversComesRightBehindIt) {
    const auto withLocations = [](Personality& pages) { simDmr_AllowPositions(pages); };
    const auto dispatcher = [] {
        LocationPort port;
        sim_RunUntil(10'000);
        EXPECT_EQ(simDmr_Count(port.ask("w070300002002", 4000), "w0700002002"), 1u);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, dispatcher, withLocations),
               simDmr_Radio(
                   SIM_DMR_DIRECT, [] { sim_RunUntil(14'000); }, withLocations),
               simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(10'500, 12'500); })});
}

TEST(Position, AQuestionOnDmrBesideAMessageThatWaitsForOthersIsRefused) {
    const auto withLocations = [](Personality& pages) { simDmr_AllowPositions(pages); };
    const auto talks = [] {
        SimController().ask("d72004");
        simDmr_Talk(3000, 13'000);
    };
    const auto dispatcher = [] {
        LocationPort port;
        sim_RunUntil(10'000);
        port.ask("s0500002002Hello", 1000);
        EXPECT_NE(port.ask("w070300002002", 100).find("e005"), std::string::npos);
        sim_RunUntil(25'000);
        EXPECT_EQ(simDmr_Count(port.ask("w070300002002", 3000), "w0700002002"), 1u);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, dispatcher, withLocations),
               simDmr_Radio(
                   SIM_DMR_DIRECT, [] { sim_RunUntil(28'000); }, withLocations),
               simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

TEST(Position, ADispatcherOnDmrSaysHowOftenAUnitReports) {
    const auto withLocations = [](Personality& pages) { simDmr_AllowPositions(pages); };
    const auto withoutReceiver = [](Personality& pages) {
        simDmr_AllowPositions(pages);
        pages.set(gps_on, 0, 0, 0);
    };
    const auto dispatcher = [] {
        LocationPort port;
        sim_RunUntil(5000);
        const auto reportsAfter = [&](const char* command, uint32_t ms) {
            return simDmr_Count(port.ask(command, ms), "w0700002002");
        };
        EXPECT_EQ(reportsAfter("w07080000200200010", 35'000), 3u);
        EXPECT_EQ(reportsAfter("w07020000200200", 25'000), 0u);
        EXPECT_EQ(reportsAfter("w07020000200201", 25'000), 3u);  // the first one at once
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, dispatcher, withoutReceiver),
               simDmr_Radio(
                   SIM_DMR_DIRECT, [] { sim_RunUntil(92'000); }, withLocations)});
}

// They hear it in the same moment, and nobody repeats a report.
TEST(Position, AGroupThatADispatcherTellsHowOftenToReportIsHeard) {
    constexpr uint32_t ENDS_MS = 70'000;
    const auto withLocations = [](Personality& pages) { simDmr_AllowPositions(pages); };
    const auto dispatcher = [] {
        LocationPort port;
        sim_RunUntil(5000);
        const std::string heard = port.ask("w07080000010110010", ENDS_MS - 5000);
        for (const char* unit : {"w0700002002", "w0700002003", "w0700002004"}) {
            EXPECT_GE(simDmr_Count(heard, unit), 2u) << unit << " of 6 reports";
        }
    };
    std::vector<FleetRadio> fleet(
        4, simDmr_Radio(
               SIM_DMR_DIRECT, [] { sim_RunUntil(ENDS_MS); }, withLocations));
    fleet[0] = simDmr_Radio(SIM_DMR_DIRECT, dispatcher, withLocations);
    sim_Fleet(fleet);
}

TEST(Position, OnDmrAnEmergencySaysFirstWhereTheRadioIs) {
    const auto dispatcher = [] {
        constexpr size_t REASON_AT = 28;
        LocationPort port;
        std::istringstream frames(port.ask("q81", 9000));
        std::string reasons;
        for (std::string frame; frames >> frame;) {
            if (frame.starts_with("w0700002002")) reasons += frame.substr(REASON_AT, 2) + " ";
        }
        EXPECT_EQ(reasons, "02 ");
    };
    const auto callsForHelp = [] {
        sim_RunUntil(5000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(12'000);
    };
    for (const bool byKeyAlone : {false, true}) {
        SCOPED_TRACE(byKeyAlone);
        const auto withLocations = [byKeyAlone](Personality& pages) {
            simDmr_AllowPositions(pages);
            if (!byKeyAlone) pages.set(profile_reportTriggers, SIM_DMR_PROFILE, 0, 0);
            pages.set(reportTriggers_emergency, 0, 0, 1);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, dispatcher, withLocations),
                   simDmr_Radio(SIM_DMR_DIRECT, callsForHelp, withLocations)});
        const auto fromAnalogChannel = [&](Personality& pages) {
            withLocations(pages);
            pages.set(powerUp_channel, 0, 0, recordOf(pages, "channel", "Simplex"));
            pages.set(emergency_ownChannel, 0, 0, 1);
            pages.set(emergency_channel, 0, 0, SIM_DMR_DIRECT);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, dispatcher, withLocations),
                   simDmr_Radio(SIM_DMR_DIRECT, callsForHelp, fromAnalogChannel)});
    }
}

// In a lively conversation it doesn't wait for more than the next pause either.
TEST(Position, OnDmrAnEmergencyIsSeenWithItsPlaceInTheNextPauseOfOthers) {
    constexpr uint32_t SEEN_MS = 15'000;
    const auto talks = [](uint32_t fromMs) {
        return [fromMs] {
            for (uint32_t ms = fromMs; ms < SEEN_MS; ms += 8000) simDmr_Talk(ms, ms + 2900);
            sim_RunUntil(SEEN_MS);
        };
    };
    const auto dispatcher = [] {
        LocationPort port;
        sim_RunUntil(SEEN_MS);
        EXPECT_NE(port.heard().find("w0700002004"), std::string::npos);
        EXPECT_EQ(simPanel_Text(), "Emergency call / 2004 / End  Answer");
    };
    for (uint32_t helpMs = 8700; helpMs < 11'000; helpMs += 500) {
        SCOPED_TRACE(helpMs);
        const auto callsForHelp = [helpMs] {
            sim_RunUntil(helpMs);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            sim_RunUntil(SEEN_MS);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks(4500), reportEmergencies),
                   simDmr_Radio(SIM_DMR_DIRECT, talks(8500), reportEmergencies),
                   simDmr_Radio(SIM_DMR_DIRECT, dispatcher, reportEmergencies),
                   simDmr_Radio(SIM_DMR_DIRECT, callsForHelp, reportEmergencies)});
    }
}

// Others may answer each other at the moment when it goes out.
TEST(Position, OnDmrThePlaceOfAnEmergencyThatOthersHaveCoveredComesBehindTheCall) {
    constexpr uint32_t ENDS_MS = 90'000;
    const auto talks = [](uint32_t fromMs, uint32_t untilMs) {
        return [=] {
            simDmr_Talk(fromMs, untilMs);
            sim_RunUntil(ENDS_MS);
        };
    };
    const auto dispatcher = [] {
        LocationPort port;
        sim_RunUntil(12'000);
        EXPECT_EQ(simDmr_Count(port.heard(), "w0700002004"), 0u);
        sim_RunUntil(ENDS_MS);
        EXPECT_EQ(simDmr_Count(port.heard(), "w0700002004"), 1u);
    };
    const auto callsForHelp = [] {
        sim_RunUntil(7000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(ENDS_MS);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks(4000, 8000), reportEmergencies),
               simDmr_Radio(SIM_DMR_DIRECT, talks(8500, 11'000), reportEmergencies),
               simDmr_Radio(SIM_DMR_DIRECT, dispatcher, reportEmergencies),
               simDmr_Radio(SIM_DMR_DIRECT, callsForHelp, reportEmergencies)});
}

void ownFrames(Personality& pages) {
    pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    pages.set(channel_reportTo, SIM_DMR_DIRECT, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
    pages.set(profile_locationChannel, SIM_DMR_PROFILE, 0, 1);
    pages.set(profile_locationParameter, SIM_DMR_PROFILE, 0, 1);
    pages.set(profile_reportTriggers, SIM_DMR_PROFILE, 0, 0);
    pages.set(reportTriggers_emergency, 0, 0, 1);
}

// The report waits until the call for help is over, which is to be seen at once.
TEST(Position, AwaitingItsTurnOnDmrHidesNobodyInNeed) {
    constexpr uint32_t HELP_MS = 10'000, SEEN_MS = 5000;
    const auto callsForHelp = [](ScriptedRadio&) {
        sim_RunUntil(HELP_MS);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(HELP_MS + SEEN_MS);
    };
    for (uint32_t behindMs = 300; behindMs <= 2100; behindMs += 300) {
        SCOPED_TRACE(behindMs);
        const auto reports = [=](ScriptedRadio&) {
            sim_RunUntil(HELP_MS + behindMs);
            locRep_PostExternalTrigger(LOCREP_TRIGGER_APPLICATION);
            sim_RunUntil(HELP_MS + SEEN_MS);
            EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
        };
        sim_Fleet({tracking(callsForHelp, ownFrames), tracking(reports, ownFrames)});
    }
}

// That call stays on the display long after its last words.
TEST(Position, ThatHasAwaitedItsTurnOnDmrHoldsUpNoText) {
    constexpr uint32_t HELP_MS = 10'000, WRITES_MS = 17'000, ARRIVED_MS = 30'000;
    const auto callsForHelp = [](ScriptedRadio&) {
        sim_RunUntil(HELP_MS);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(ARRIVED_MS);
    };
    const auto reportsAndWrites = [](ScriptedRadio&) {
        sim_RunUntil(HELP_MS + 300);
        locRep_PostExternalTrigger(LOCREP_TRIGGER_APPLICATION);
        sim_RunUntil(WRITES_MS);
        simDmr_SendText(SIM_DMR_DIRECT, 2003, "Hello");
        sim_RunUntil(ARRIVED_MS);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / Clear  Call");
    };
    const auto reads = [](ScriptedRadio&) {
        sim_RunUntil(ARRIVED_MS);
        simPanel_Press("left");
        EXPECT_TRUE(simPanel_WaitFor("Base / Hello / Clear  Call log"));
    };
    sim_Fleet({tracking(callsForHelp, ownFrames), tracking(reportsAndWrites, ownFrames),
               tracking(reads, ownFrames)});
}

TEST(Position, InOwnFramesAllOnADmrChannelHearOfSomebodyInNeedAndOfASentence) {
    const auto callsForHelp = [](ScriptedRadio&) {
        sim_RunUntil(15'000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(20'000);
    };
    const auto dispatcher = [](ScriptedRadio& port) {
        sim_RunUntil(5000);
        port.send("a0520600002001GPGGA");
        EXPECT_NE(writtenUntil(port, 15'000).find("4730.0000,N"), std::string::npos);
        EXPECT_EQ(reportsIn(writtenUntil(port, 20'000)), "84 2001 47.5000 8.2500; ");
    };
    sim_Fleet({tracking(callsForHelp, ownFrames), tracking(dispatcher, ownFrames)});
}

TEST(Position, AnAcknowledgedSentenceOnDmrHoldsUpNoReport) {
    constexpr uint32_t ASKS_MS = 8000, REPORTS_MS = 10'000, ENDS_MS = 13'000;
    const auto acknowledged = [](Personality& pages) {
        ownFrames(pages);
        pages.set(gps_identity, 0, "00002001");
        pages.set(gps_acknowledged, 0, 0, 1);
    };
    const auto dispatcher = [](ScriptedRadio& port) {
        sim_RunUntil(ASKS_MS);
        port.send("a0520600002002GPGGA");
        EXPECT_NE(writtenUntil(port, REPORTS_MS).find("4730.0000,N"), std::string::npos);
        EXPECT_EQ(reportsIn(writtenUntil(port, ENDS_MS)), "80 2002 47.5000 8.2600; ");
    };
    sim_Fleet({tracking(dispatcher, acknowledged),
               tracking([](ScriptedRadio&) { sim_RunUntil(ENDS_MS); },
                        [=](Personality& pages) {
                            acknowledged(pages);
                            pages.set(reportTriggers_everySeconds, 0, 0, 10);
                        })});
}

TEST(Position, WhoeverPressesPttAsNobodyOnDmrAcknowledgesAReportIsHeard) {
    constexpr uint32_t DIALS_MS = 10'900, TALKS_MS = 12'200, HEARD_MS = 13'500, ENDS_MS = 15'000;
    const auto toNobody = [](Personality& pages) {
        ownFrames(pages);
        pages.set(gps_identity, 0, "00002009");
        pages.set(gps_acknowledged, 0, 0, 1);
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
    };
    const auto toNobodyByLip = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
        simDmr_AllowPositions(pages);
        pages.set(profile_reportTriggers, SIM_DMR_PROFILE, 0, 0);
        pages.set(dmrProfile_fixedCallOn, SIM_DMR_SETTINGS, 0, 1);
        pages.set(dmrProfile_fixedCall, SIM_DMR_SETTINGS, 0, 2009);
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
    };
    const auto listens = [=](bool hears) {
        const auto run = [=](ScriptedRadio&) { EXPECT_EQ(simDmr_HearsAt(HEARD_MS), hears); };
        return tracking(run, ownFrames);
    };
    const struct {
        const char* before;  // what a controller asks for right behind the report
        bool isForAll;
    } cases[] = {{"", true}, {"d72002", false}, {"d98200201", true}};
    for (const auto& reports : {std::function(toNobody), std::function(toNobodyByLip)}) {
        for (const auto& row : cases) {
            SCOPED_TRACE(row.before);
            const auto talks = [=](ScriptedRadio& port) {
                sim_RunUntil(DIALS_MS);
                if (*row.before) port.send(row.before);
                simDmr_Talk(TALKS_MS, ENDS_MS);
            };
            sim_Fleet({tracking(talks, reports), listens(true), listens(row.isForAll)});
        }
    }
}

// First the loss of the fix, on DMR until nobody may answer any more; then a call for help.
TEST(Position, ReportsWaitWhileOthersTalk) {
    const auto reports = [](Personality& pages) {
        reportAmidSpeech(pages);
        pages.set(reportTriggers_lostFix, 0, 0, 1);
    };
    const auto drives = [] {
        sim_RunUntil(7000);
        gnssChip_SetSky(GNSS_NO_FIX);
        sim_RunUntil(33'000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunUntil(40'000);
    };
    const auto talker = [] {
        simDmr_Talk(5000, 12'000);
        simDmr_Talk(30'000, 36'000);
        sim_RunUntil(40'000);
    };
    const auto dispatcher = [] {
        constexpr size_t REASON_AT = 28;
        LocationPort port;
        for (const auto& [from, until, reason] :
             {std::tuple(15'000, 27'500, "15"), std::tuple(36'000, 38'500, "02")}) {
            sim_RunUntil(from);
            EXPECT_EQ(port.heard().find("w0700002001"), std::string::npos) << from;
            sim_RunUntil(until);
            const std::string heard = port.heard();
            const size_t frame = heard.find("w0700002001");
            ASSERT_NE(frame, std::string::npos) << heard;
            EXPECT_EQ(heard.substr(frame + REASON_AT, 2), reason);
        }
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, drives, reports),
               simDmr_Radio(SIM_DMR_DIRECT, talker, reports),
               simDmr_Radio(SIM_DMR_DIRECT, dispatcher, reports)});

    const auto analogDispatcher = [](ScriptedRadio& port) {
        EXPECT_EQ(reportsIn(writtenUntil(port, 12'000)), "");
        EXPECT_EQ(reportsIn(writtenUntil(port, 16'000)), "81 2001 47.5000 8.2500; ");
    };
    sim_Fleet({tracking([&](ScriptedRadio&) { drives(); }, reports),
               tracking([&](ScriptedRadio&) { talker(); }, reports),
               tracking(analogDispatcher, reports)});
}

// Vehicles that have waited for the end of one call would else cover each other behind it, and
// whoever talks next.
TEST(Position, ThoseWhoWaitForACallReportOneAfterTheOther) {
    constexpr unsigned VEHICLES = 6;
    const auto reports = [](Personality& pages) {
        reportAmidSpeech(pages);
        pages.set(reportTriggers_everySeconds, 0, 0, 35);
        pages.set(reportTriggers_jitter, 0, 0, 1);
    };
    const auto receives = [](Personality& pages) { simDmr_AllowPositions(pages); };
    const auto listens = [] { sim_RunUntil(62'000); };
    const auto dispatcher = [] {
        LocationPort port;
        sim_RunUntil(53'000);
        size_t reported = simDmr_Count(port.heard(), "w070000");
        EXPECT_LE(reported, VEHICLES / 2);
        sim_RunUntil(62'000);
        reported += simDmr_Count(port.heard(), "w070000");
        EXPECT_GE(reported, VEHICLES - 1);
    };
    const SimSite repeater("repeater");
    std::vector<FleetRadio> radios(VEHICLES, simDmr_Radio(SIM_DMR_REPEATER, listens, reports));
    radios.push_back(simDmr_Radio(SIM_DMR_REPEATER, dispatcher, receives));
    radios.push_back(simDmr_Radio(SIM_DMR_REPEATER, [] { simDmr_Talk(30'000, 45'000); }));
    sim_Fleet(radios);
}

// The report waits a moment until it is known whether anybody talks there.
TEST(Position, ChannelsAreChosenOneAfterTheOtherWhereOneIsDueOnDmr) {
    const auto reports = [](Personality& pages) {
        simDmr_AllowPositions(pages);
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
    };
    const auto chooses = [] {
        SimController port;
        for (uint32_t turn = 1; turn < 15; turn++) {
            sim_RunUntil(turn * 10'000 + 680);
            port.send("g020002");
            sim_RunFor(turn * 10);
            port.send("g020001");
        }
        EXPECT_TRUE(simPanel_WaitFor("DMR direct"));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, chooses, reports)});
}

// It needn't be in their group.
TEST(Position, ADeskHearsOfVehiclesThatScanOrVoteOnDmr) {
    constexpr uint32_t DESK = 2002, ENDS_MS = 24'000;
    for (const SceneList list : {LIST_SCAN, LIST_VOTING}) {
        SCOPED_TRACE(list);
        const auto reports = [=](Personality& pages) {
            reportEmergencies(pages);
            pages.set(reportTriggers_everySeconds, 0, 0, 10);
            pages.set(dmrProfile_fixedCallOn, SIM_DMR_SETTINGS, 0, 1);
            pages.set(dmrProfile_fixedCall, SIM_DMR_SETTINGS, 0, DESK);
            scene_SetMembers(pages, list, {SIM_DMR_DIRECT, SIMPLEX});
        };
        const auto drives = [=] {
            scene_StartScan(list);
            sim_RunUntil(ENDS_MS);
        };
        const auto desk = [] {
            LocationPort port;
            sim_RunUntil(ENDS_MS);
            EXPECT_GE(simDmr_Count(port.heard(), "w0700002001"), 2u);
        };
        const auto isInNoGroup = [](Personality& pages) {
            simDmr_AllowPositions(pages);
            pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 0);
            pages.set(channel_receiveGroups, SIM_DMR_DIRECT, 0, 0);
        };
        const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, drives, reports),
                                           simDmr_Radio(SIM_DMR_DIRECT, desk, isInNoGroup)});
        // A scan would hear nobody elsewhere while it awaits an answer.
        EXPECT_EQ(simDmr_Count(air, "radio 2 ") == 0, list == LIST_SCAN) << air;
    }
}

TEST(Position, OfADeskThatSharesItsFleetsSettingsGoesToItsGroup) {
    constexpr uint32_t DESK = 2002, ENDS_MS = 24'000;
    const auto change = [](Personality& pages) {
        reportEmergencies(pages);
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
        pages.set(dmrProfile_fixedCallOn, SIM_DMR_SETTINGS, 0, 1);
        pages.set(dmrProfile_fixedCall, SIM_DMR_SETTINGS, 0, DESK);
    };
    const auto colleague = [] {
        LocationPort port;
        sim_RunUntil(ENDS_MS);
        EXPECT_EQ(simDmr_Count(port.heard(), "w0700002002"), 2u);
    };
    const auto desk = [] { sim_RunUntil(ENDS_MS); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, colleague, reportEmergencies),
               simDmr_Radio(SIM_DMR_DIRECT, desk, change)});
}

// One to a unit that speech covers comes again behind the call, and holds no channel until then.
// Nor does a scan stay where strangers talk.
TEST(Position, AReportThatWaitsKeepsNobodyFromOtherChannels) {
    constexpr uint32_t GROUP_103 = 3, REPORTS_S = 10;
    const auto reports = [](Personality& pages) {
        reportAmidSpeech(pages);
        pages.set(reportTriggers_everySeconds, 0, 0, REPORTS_S);
        pages.set(dmrProfile_fixedCallOn, SIM_DMR_SETTINGS, 0, 1);
        pages.set(dmrProfile_fixedCall, SIM_DMR_SETTINGS, 0, 2009);
        scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_DIRECT, SIMPLEX});
    };
    const auto leaves = [] {
        sim_RunUntil(15'000);
        panel_Do("selector 2");
        sim_RunUntil(16'000);
        EXPECT_EQ(simPanel_Text(), "DMR repeater / Digital / Zones  Menu");
    };
    const auto scans = [] {
        scene_StartScan(LIST_WATCH);
        sim_RunUntil(24'000);
        EXPECT_EQ(audioPage_Text(), "speaker open, level 207, no tone, 440.1000 MHz\n");
    };
    const auto talks = [] { simDmr_Talk(10'900, 26'000); };
    const auto toOthers = [](Personality& pages) {
        pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, GROUP_103);
    };
    const auto onSimplex = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, SIMPLEX); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, leaves, reports), simDmr_Radio(SIM_DMR_DIRECT, talks)});
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scans, reports),
               simDmr_Radio(SIM_DMR_DIRECT, talks, toOthers),
               simDmr_Radio(
                   SIM_DMR_DIRECT, [] { simDmr_Talk(14'000, 26'000); }, onSimplex)});
}

// Nobody is expected to answer a report, and the user talks to those whom he has heard.
TEST(Position, AScanGoesOnBehindAReport) {
    constexpr uint32_t REPORTS_S = 10;
    for (const bool hasReportChannel : {false, true}) {
        SCOPED_TRACE(hasReportChannel);
        const auto reports = [&](Personality& pages) {
            const uint32_t channel = recordOf(pages, "channel", "Tracking");
            pages.set(reportTriggers_everySeconds, 0, 0, REPORTS_S);
            pages.set(channel_reportTo, channel, 0,
                      hasReportChannel ? CHANNEL_REPORT_TO_REPORT_CHANNEL
                                       : CHANNEL_REPORT_TO_THIS_CHANNEL);
            pages.set(channel_reportChannel, channel, 0, SIMPLEX);
            const uint16_t entry = recordOf(pages, "channelEntry", "Tracking");
            scene_SetMembers(pages, LIST_WATCH, {entry, REPEATER, SIMPLEX});
        };
        const auto scans = [&](ScriptedRadio&) {
            scene_StartScan(LIST_WATCH);
            sim_RunFor(1000);
            while (!sim_TransmitsWithin(20)) {
            }
            EXPECT_EQ(scene_Transmits(), hasReportChannel ? "Simplex" : "Tracking");
            sim_RunFor(1500);
            if (hasReportChannel) {
                buttons_Talk(true);
                sim_RunFor(300);
                EXPECT_EQ(scene_Transmits(), "Tracking");
                return;
            }
            scene_Carrier(REPEATER);
            sim_RunFor(700);
            EXPECT_EQ(scene_Heard(), "Repeater");
            scene_Silence(REPEATER);
            sim_RunFor(500);
            EXPECT_TRUE(persScan_IsStopped());  // a word is no report, however short
        };
        sim_Fleet({tracking(scans, reports)});
    }
}

void scanAndReportOnRepeater(Personality& pages) {
    pages.set(powerUp_channel, 0, 0, REPEATER);
    pages.set(channel_profile, REPEATER, 0, recordOf(pages, "profile", "Tracked"));
    pages.set(channel_reportTo, REPEATER, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
    scene_SetMembers(pages, LIST_SCAN, {REPEATER, SIMPLEX});
}

TEST(Position, PttRightBehindAScanningRadiosReportReachesWhomItHasHeardLast) {
    const SimSite repeater("analog");  // still on air then
    const auto scans = [](ScriptedRadio&) {
        scene_HearInScan(LIST_SCAN, SIMPLEX);
        for (uint32_t ms = 1000; ms <= 2400; ms += 200) {
            sim_RunFor(6000);
            SimClient().post("location/v0");
            sim_RunFor(ms);
            buttons_Talk(true);
            sim_RunFor(500);
            EXPECT_EQ(scene_Transmits(), "Simplex") << ms;
            buttons_Talk(false);
        }
    };
    sim_Fleet({tracking(scans, scanAndReportOnRepeater)});
}

// Its time to await an answer may run out amid the report, or while the repeater is still on air.
TEST(Position, AScanningRadioKeepsItsPartnerWheneverItReportsOnARepeater) {
    const SimSite repeater("analog");
    const auto reportsEverywhere = [](Personality& pages) {
        scanAndReportOnRepeater(pages);
        pages.set(channel_profile, SIMPLEX, 0, recordOf(pages, "profile", "Tracked"));
        pages.set(channel_reportTo, SIMPLEX, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
    };
    const auto scans = [](ScriptedRadio&) {
        scene_StartScan(LIST_SCAN);
        sim_RunFor(6000);
        for (uint32_t ms = 3000; ms <= 4500; ms += 250) {
            scene_Carrier(SIMPLEX);
            sim_RunFor(5000);
            scene_Silence(SIMPLEX);
            sim_RunFor(ms);
            SimClient().post("location/v0");
            sim_RunFor(4000);
            buttons_Talk(true);
            sim_RunFor(500);
            EXPECT_EQ(scene_Transmits(), "Simplex") << ms;
            buttons_Talk(false);
        }
    };
    sim_Fleet({tracking(scans, reportsEverywhere)});
}

TEST(Position, AScanGoesOnBehindAReportAlsoWhereARepeaterIsStillOnAir) {
    const SimSite repeater("analog");
    for (const bool isOwn : {false, true}) {
        SCOPED_TRACE(isOwn);
        const auto reportsIf = [](bool reports) {
            sim_RunUntil(10'000);
            if (reports) SimClient().post("location/v0");
            sim_RunUntil(12'500);
        };
        const auto scans = [&](ScriptedRadio&) {
            scene_StartScan(LIST_SCAN);
            reportsIf(isOwn);
            EXPECT_FALSE(persScan_IsStopped());
            if (!isOwn) return;
            SimClient().post("location/v0");
            simDmr_Talk(13'200, 15'000);
            sim_RunUntil(19'000);
            EXPECT_TRUE(persScan_IsStopped());  // for the answer to what he has said
        };
        sim_Fleet({tracking([&](ScriptedRadio&) { reportsIf(!isOwn); }, scanAndReportOnRepeater),
                   tracking(scans, scanAndReportOnRepeater)});
    }
}

// Not even for a moment longer than it takes. Whoever needs help says more behind it.
TEST(Position, AScanLeavesAColleaguesReportOnDmrAtOnceButNotACallForHelp) {
    for (const bool needsHelp : {false, true}) {
        SCOPED_TRACE(needsHelp);
        const auto change = [=](Personality& pages) {
            reportEmergencies(pages);
            startOnDmr(pages);
            pages.set(reportTriggers_everySeconds, 0, 0, needsHelp ? 0 : 10);
            scene_SetMembers(pages, LIST_SCAN, {SIM_DMR_DIRECT, SIMPLEX});
        };
        const auto reports = [=](ScriptedRadio&) {
            sim_RunUntil(10'000);
            if (needsHelp) pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            sim_RunUntil(25'000);
        };
        const auto scans = [=](ScriptedRadio&) {
            scene_StartScan(LIST_SCAN);
            while (!persScan_IsStopped() && osClock_Milliseconds() < 25'000) sim_RunFor(10);
            EXPECT_LT(osClock_Milliseconds(), 25'000u);
            sim_RunFor(1000);
            EXPECT_EQ(persScan_IsStopped(), needsHelp);
        };
        const auto without = [=](Personality& pages) {
            change(pages);
            pages.set(reportTriggers_everySeconds, 0, 0, 0);
        };
        sim_Fleet({tracking(reports, change), tracking(scans, without)});
    }
}

TEST(Position, AScanningUserAnswersHisPartnerOnDmrAlsoRightBehindAColleaguesReport) {
    const auto onDmr = [](Personality& pages) {
        startOnDmr(pages);
        scene_SetMembers(pages, LIST_SCAN, {SIMPLEX, SIM_DMR_DIRECT});
    };
    const auto partner = [](ScriptedRadio&) {
        simDmr_Talk(11'900, 12'900);
        EXPECT_TRUE(simDmr_HearsAt(14'500));
    };
    const auto scans = [](ScriptedRadio&) {
        scene_StartScan(LIST_SCAN);
        sim_RunUntil(13'000);
        osMsg_Call<convScan_OnReport>(TASK_ID_CP);  // as if a third one had just sent it
        simDmr_Talk(13'300, 16'000);
    };
    sim_Fleet({tracking(partner, onDmr), tracking(scans, onDmr)});
}

// The scan hears the reports, and its list talks on the user's own channel.
void talkAtHome(Personality& pages) {
    pages.set(powerUp_channel, 0, 0, SIMPLEX);
    pages.set(scanList_talkOn, LIST_SCAN, 0, SCAN_LIST_TALK_ON_SELECTED);
    const uint16_t entry = recordOf(pages, "channelEntry", "Tracking");
    scene_SetMembers(pages, LIST_SCAN, {SIMPLEX, REPEATER, entry});
}

// Behind reports alone it goes on at once.
TEST(Position, AScanStaysToAnswerWhoAsksForIt) {
    const auto asks = [](ScriptedRadio& port) {
        sim_RunUntil(10'000);
        port.send("a0520600002002GPGGA");
        EXPECT_NE(writtenUntil(port, 15'000).find("4730.0000,N"), std::string::npos);
    };
    const auto scans = [](ScriptedRadio&) {
        scene_StartScan(LIST_SCAN);
        sim_RunUntil(15'000);
    };
    sim_Fleet({tracking(asks), tracking(scans, talkAtHome)});
}

TEST(Position, AScanStaysForTheAnswerToAWordThatGoesWithOne) {
    for (const auto& [place, wordMs] : {std::pair{GPS_PLACE_WITH_ACCESSORY_BEFORE, 1300},
                                        {GPS_PLACE_WITH_ACCESSORY_BEHIND, 600}}) {
        SCOPED_TRACE(place);
        const auto attached = [place = place](Personality& pages) {
            pages.set(gps_placeWithAccessory, 0, 0, place);
        };
        const auto calls = [wordMs = wordMs](ScriptedRadio&) {
            simDmr_Talk(10'000, 10'000 + wordMs);
            sim_RunUntil(14'000);
        };
        const auto scans = [](ScriptedRadio&) {
            scene_StartScan(LIST_SCAN);
            sim_RunUntil(13'000);
            buttons_Talk(true);
            sim_RunFor(300);
            EXPECT_EQ(scene_Transmits(), "Tracking");
        };
        sim_Fleet({tracking(calls, attached), tracking(scans, talkAtHome)});
    }
}

// Else the next report would take his turn, and he would be refused though nobody talks.
TEST(Position, OthersReportBehindWhoeverHasPressedPttAmidAReport) {
    for (uint32_t ms = 9400; ms < 9800; ms += 100) {
        SCOPED_TRACE(ms);
        const auto reportsByClock = [](Personality& pages) {
            bePolite(pages);
            pages.set(reportTriggers_everySeconds, 0, 0, 10);
        };
        const auto reports = [=](ScriptedRadio&) {
            sim_RunUntil(ms);
            SimClient().post("location/v0");
            sim_RunUntil(13'000);
        };
        const auto talks = [=](ScriptedRadio&) {
            sim_RunUntil(ms + 500);
            buttons_Talk(true);
            sim_RunFor(1500);
            EXPECT_EQ(scene_Transmits(), "Tracking");
        };
        const auto waits = [](ScriptedRadio&) { sim_RunUntil(13'000); };
        sim_Fleet({tracking(reports, bePolite), tracking(talks, bePolite),
                   tracking(waits, reportsByClock)});
    }
}

TEST(Position, IsSentBeforeTheAnswerWhenItIsAskedForRightBehindSpeech) {
    const auto talks = [](ScriptedRadio&) { simDmr_Talk(5000, 8000); };
    const auto reports = [](ScriptedRadio&) {
        sim_RunUntil(8200);
        SimClient().post("location/v0");
        sim_RunFor(300);
        EXPECT_EQ(scene_Transmits(), "Tracking");
    };
    sim_Fleet({tracking(talks), tracking(reports)});
}

// All who have waited for the end of a conversation report behind it.
TEST(Position, AScanWaitsForAnAnswerNoLongerBecauseSomebodyReports) {
    const auto hasScan = [](Personality& pages) {
        const uint16_t entry = recordOf(pages, "channelEntry", "Tracking");
        scene_SetMembers(pages, LIST_SCAN, {SIMPLEX, REPEATER, entry});
    };
    for (const bool isOwn : {false, true}) {
        SCOPED_TRACE(isOwn);
        const auto reportsIf = [=](bool reports) {
            sim_RunUntil(isOwn ? 17'000 : 16'500);  // the own one is over once the scan would go on
            if (reports) SimClient().post("location/v0");
            sim_RunUntil(19'000);
        };
        const auto calls = [&](ScriptedRadio&) {
            simDmr_Talk(8000, 10'000);
            reportsIf(!isOwn);
        };
        const auto scans = [&](ScriptedRadio&) {
            scene_StartScan(LIST_SCAN);
            simDmr_Talk(10'500, 12'500);
            sim_RunUntil(16'000);
            EXPECT_TRUE(persScan_IsStopped());
            reportsIf(isOwn);
            EXPECT_FALSE(persScan_IsStopped());
            buttons_Talk(true);
            sim_RunFor(300);
            EXPECT_EQ(scene_Transmits(), "Tracking");
        };
        sim_Fleet({tracking(calls), tracking(scans, hasScan)});
    }
}

// Its place in the scan doesn't matter: PTT goes to the channel where somebody was heard last.
TEST(Position, AReportOfTheUsersChannelGoesThereAlsoWhenAScanHasHeardSomebodyElsewhere) {
    for (const auto& [isOnDmr, isMember] :
         {std::pair{false, true}, {true, true}, {false, false}, {true, false}}) {
        SCOPED_TRACE(testing::Message() << "on DMR " << isOnDmr << ", scanned " << isMember);
        const auto reports = [isOnDmr, isMember](Personality& pages) {
            if (isOnDmr) reportEmergencies(pages);
            if (isOnDmr) startOnDmr(pages);
            pages.set(reportTriggers_everySeconds, 0, 0, 10);
            const uint16_t own =
                isOnDmr ? uint16_t{SIM_DMR_DIRECT} : recordOf(pages, "channelEntry", "Tracking");
            scene_SetMembers(pages, LIST_SCAN,
                             {isMember ? own : uint16_t{WITH_CTCSS}, REPEATER, SIMPLEX});
        };
        const auto scans = [isOnDmr](ScriptedRadio&) {
            scene_StartScan(LIST_SCAN);
            sim_RunFor(1000);
            scene_Carrier(REPEATER);
            sim_RunFor(1500);
            EXPECT_EQ(scene_Heard(), "Repeater");
            scene_Silence(REPEATER);
            while (!sim_TransmitsWithin(20) && osClock_Milliseconds() < 25'000) {
            }
            EXPECT_LT(osClock_Milliseconds(), 25'000u);
            if (!isOnDmr) {
                EXPECT_EQ(scene_Transmits(), "Tracking");
            }
            sim_RunFor(1500);
            buttons_Talk(true);
            sim_RunFor(300);
            EXPECT_EQ(scene_Transmits(), "Repeater");  // PTT answers whom he has heard
            buttons_Talk(false);
            sim_RunFor(8000);
            scene_Carrier(SIMPLEX);
            sim_RunFor(1500);
            EXPECT_EQ(scene_Heard(), "Simplex");  // the scan goes on
            scene_Silence(SIMPLEX);
            while (!sim_TransmitsWithin(20) && osClock_Milliseconds() < 50'000) {
            }
            EXPECT_LT(osClock_Milliseconds(), 50'000u);
            buttons_Talk(true);  // amid a report
            sim_RunFor(1500);
            EXPECT_EQ(scene_Transmits(), "Simplex");
            buttons_Talk(false);
        };
        sim_Fleet({tracking(scans, reports)});
    }
}

// Whoever is there answers at once. Meanwhile the radio hears nobody on its user's own channels.
TEST(Position, WhatNobodyAcknowledgesElsewhereKeepsNoUserFromHearing) {
    constexpr uint32_t CALLED_MS = 14'000;
    for (const bool scans : {false, true}) {
        SCOPED_TRACE(scans);
        const auto reportsToNobody = [=](Personality& pages) {
            const uint32_t tracking = recordOf(pages, "channel", "Tracking");
            if (!scans) pages.set(reportTriggers_everySeconds, 0, 0, 10);
            pages.set(channel_reportTo, tracking, 0, CHANNEL_REPORT_TO_REPORT_CHANNEL);
            pages.set(channel_reportChannel, tracking, 0, SIMPLEX);
            pages.set(gps_identity, 0, "00002009");
            pages.set(gps_acknowledged, 0, 0, 1);
            const uint16_t entry = recordOf(pages, "channelEntry", "Tracking");
            scene_SetMembers(pages, LIST_SCAN, {entry, REPEATER, SIMPLEX});
        };
        const auto listens = [=](ScriptedRadio& port) {
            if (scans) {
                scene_StartScan(LIST_SCAN);
                sim_RunUntil(5000);
                port.send("s0F00002009Hello");
            }
            sim_RunUntil(CALLED_MS);
            if (scans) scene_Carrier(REPEATER);
            sim_RunFor(1000);
            EXPECT_EQ(scene_Heard(), scans ? "Repeater" : "Tracking");
        };
        const auto calls = [=](ScriptedRadio&) {
            sim_RunUntil(CALLED_MS);
            if (!scans) buttons_Talk(true);
            sim_RunFor(1500);
        };
        sim_Fleet({tracking(listens, reportsToNobody), tracking(calls)});
    }
}

void reportOnSimplex(Personality& pages) {
    const uint32_t tracking = recordOf(pages, "channel", "Tracking");
    pages.set(reportTriggers_everySeconds, 0, 0, 30);
    pages.set(channel_reportTo, tracking, 0, CHANNEL_REPORT_TO_REPORT_CHANNEL);
    pages.set(channel_reportChannel, tracking, 0, SIMPLEX);
    const uint16_t entry = recordOf(pages, "channelEntry", "Tracking");
    scene_SetMembers(pages, LIST_SCAN, {entry, REPEATER});
}

// It may be interference beside the vehicle, which its dispatcher doesn't hear.
TEST(Position, AReportFromAnotherAnalogChannelWaitsForNoCarrierThatNeverEnds) {
    const auto drives = [](ScriptedRadio&) {
        scene_Carrier(SIMPLEX);
        sim_RunUntil(110'000);
    };
    const auto dispatcher = [](ScriptedRadio& port) {
        EXPECT_EQ(reportsIn(writtenUntil(port, 80'000)), "");
        EXPECT_NE(reportsIn(writtenUntil(port, 110'000)), "");
    };
    const auto isThere = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, SIMPLEX); };
    sim_Fleet({tracking(drives, reportOnSimplex), tracking(dispatcher, isThere)});
}

// Those who have waited for the end of the same speech hear each other on the channel for that,
// too.
TEST(Position, ReportsFromAnotherAnalogChannelCoverNoneThere) {
    constexpr unsigned VEHICLES = 5;
    const auto talks = [](ScriptedRadio&) { simDmr_Talk(20'000, 40'000); };
    const auto dispatcher = [](ScriptedRadio& port) {
        const std::string heard = reportsIn(writtenUntil(port, 62'000));
        unsigned vehicles = 0;
        for (unsigned unit = 1; unit <= VEHICLES; unit++)
            vehicles += simDmr_Count(heard, " 200" + std::to_string(unit) + " ") != 0;
        EXPECT_GE(vehicles, VEHICLES - 1) << heard;
    };
    const auto isThere = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, SIMPLEX); };
    for (const bool scans : {false, true}) {
        SCOPED_TRACE(scans);
        const auto drives = [=](ScriptedRadio&) {
            if (scans) scene_StartScan(LIST_SCAN);
            sim_RunUntil(62'000);
        };
        std::vector<FleetRadio> radios(VEHICLES, tracking(drives, reportOnSimplex));
        radios.push_back(tracking(talks));
        radios.push_back(tracking(dispatcher, isThere));
        sim_Fleet(radios, 1);
    }
}

// A report that meets others' data on the channel for that comes back later.
TEST(Position, AReportWaitsItsTurnWhereTheUserHearsHisColleagues) {
    constexpr uint32_t ENDS_MS = 120'000, STEP_MS = 50, LONGEST_MS = 1500;
    const auto reports = [=](ScriptedRadio&) {
        const uint32_t home = ctxParam_RxFrequency();
        uint32_t awayMs = 0, longestMs = 0;
        while (osClock_Milliseconds() < ENDS_MS) {
            sim_RunFor(STEP_MS);
            awayMs = ctxParam_RxFrequency() == home ? 0 : awayMs + STEP_MS;
            longestMs = std::max(longestMs, awayMs);
        }
        EXPECT_GT(longestMs, 0u);
        EXPECT_LE(longestMs, LONGEST_MS);
    };
    const auto writes = [=](ScriptedRadio& port) {
        while (osClock_Milliseconds() < ENDS_MS) port.ask("s0F00002009Hello", 800);
    };
    sim_Fleet({tracking(reports, reportsOnDmr(10)), tracking(writes, startOnDmr)});
}

// Whoever has chosen a voting list has left his former channel, and whoever looks for him there.
TEST(Position, AReportOfWhoVotesGoesToTheRepeaterThatHasWon) {
    const auto reports = [](Personality& pages) {
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
        const uint32_t region = recordOf(pages, "channel", "Region A");
        pages.set(channel_profile, region, 0, recordOf(pages, "profile", "Tracked"));
        pages.set(channel_reportTo, region, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
    };
    const auto votes = [](ScriptedRadio&) {
        scene_StartScan(LIST_VOTING);
        while (!sim_TransmitsWithin(20) && osClock_Milliseconds() < 25'000) {
        }
        EXPECT_EQ(scene_Transmits(), "Region A");
    };
    sim_Fleet({tracking(votes, reports)});
}

// The call stands on all repeaters then, also while nobody is heard there.
TEST(Position, WhoVotesReportsAndWritesAlsoAmidASelectiveCall) {
    constexpr uint32_t CALLS_MS = 4000, WRITES_MS = 23'000, IN_CALL_MS = 32'000;
    const auto onRepeaters = [](uint32_t everySeconds) {
        return [everySeconds](Personality& pages) {
            reportsOnSelective(everySeconds)(pages);
            const uint32_t region = recordOf(pages, "channel", "Region A");
            pages.set(channel_profile, region, 0, recordOf(pages, "profile", "Selective"));
            pages.set(channel_reportTo, region, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
        };
    };
    const auto votes = [](ScriptedRadio& port) {
        port.send("g030011");
        sim_RunUntil(CALLS_MS);
        port.send("d012346-12345");
        sim_RunUntil(WRITES_MS);
        port.send("s0F00002002Hello");
        sim_RunUntil(IN_CALL_MS);
        EXPECT_TRUE(callFlag_IsActive());
    };
    const auto listens = [](ScriptedRadio& port) {
        port.send("g030001");
        const std::string written = writtenUntil(port, IN_CALL_MS);
        EXPECT_EQ(simDmr_Count(reportsIn(written), " 2001 "), 3u) << written;
        EXPECT_NE(written.find("Hello"), std::string::npos) << written;
    };
    sim_Fleet({tracking(votes, onRepeaters(10)), tracking(listens, onRepeaters(3000))});
}

// It has met them before it could be acknowledged.
TEST(Position, AReportThatHasMetOthersDataComesLaterAlsoWhereItIsAcknowledged) {
    constexpr uint32_t EVERY_S = 20, REPORTS = 10, ENDS_MS = (EVERY_S * REPORTS + 15) * 1000;
    const auto isAcknowledged = [](Personality& pages) {
        reportsOnDmr(EVERY_S)(pages);
        pages.set(gps_identity, 0, "00002002");
        pages.set(gps_acknowledged, 0, 0, 1);
    };
    const auto reports = [](ScriptedRadio&) { sim_RunUntil(ENDS_MS); };
    const auto receives = [=](ScriptedRadio& port) {
        const std::string told = reportsIn(writtenUntil(port, ENDS_MS));
        EXPECT_GE(simDmr_Count(told, " 2001 "), REPORTS) << told;
    };
    const auto writes = [](ScriptedRadio& port) {
        while (osClock_Milliseconds() < ENDS_MS) port.ask("s0F00002009Hello", 1500);
    };
    sim_Fleet({tracking(reports, isAcknowledged), tracking(receives, startOnDmr),
               tracking(writes, startOnDmr)});
}

TEST(Position, AReportAmidACallOnAScanLeavesTheCallerOnTheDisplay) {
    const auto scans = [] {
        scene_StartScan(LIST_WATCH);
        sim_RunUntil(24'000);
        EXPECT_EQ(simPanel_Text(), "Base / Group 101 / End");
    };
    const auto reports = [](Personality& pages) {
        reportAmidSpeech(pages);
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT});
    };
    const auto talks = [] { simDmr_Talk(5000, 25'000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scans, reports), simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

// Whoever turns the selector just as his radio reports talks where he has turned to.
TEST(Position, AReportIsInNobodysWayToAnotherChannel) {
    constexpr uint32_t REPORTS_S = 10, STEP_MS = 250;
    const auto turnsAt = [](uint32_t behindMs) {
        return [behindMs] {
            while (!sim_TransmitsWithin(20)) {
            }
            sim_RunFor(REPORTS_S * 1000 - 750 + behindMs);
            const ChannelEntry former = pers_GetUserChannel();
            panel_Do("selector 16");
            sim_RunFor(300);
            buttons_Talk(true);
            sim_RunFor(2000);
            EXPECT_NE(pers_GetUserChannel(), former) << behindMs << ": " << simPanel_Text();
            EXPECT_TRUE(sim_TransmitsWithin(500)) << behindMs;
        };
    };
    const auto reports = [](Personality& pages) {
        reportAmidSpeech(pages);
        pages.set(reportTriggers_everySeconds, 0, 0, REPORTS_S);
    };
    const SimSite repeater("repeater");
    for (uint32_t ms = 0; ms < 1700; ms += STEP_MS) {
        sim_Fleet({tracking([run = turnsAt(ms)](ScriptedRadio&) { run(); }, reports)});
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, turnsAt(ms), reports)});
    }
    const auto reportsToNobody = [reports](Personality& pages) {
        reports(pages);
        pages.set(gps_acknowledged, 0, 0, 1);
        for (uint32_t i = 0; i < 8; i++) pages.set(gps_identity, 0, i, "00002009"[i]);
    };
    const auto turnsBehindIt = [run = turnsAt(2000)](ScriptedRadio&) { run(); };
    sim_Fleet({tracking(turnsBehindIt, reportsToNobody)});
}

// Whoever talks or calls for help as his radio has gone elsewhere to report means his own channel;
// on a scan that of the colleague whom he has just heard.
TEST(Position, AReportOnAnotherChannelGivesWayToSpeech) {
    constexpr struct {
        bool scans, hears;
        const char* port;  // what a controller writes; null: the user presses PTT
        const char* talksOn;
    } cases[] = {
        {false, false, nullptr, "Tracking"}, {true, false, nullptr, "Tracking"},
        {true, true, nullptr, "Repeater"},   {false, false, "f91", "Tracking"},
        {true, true, "f91", "Repeater"},     {false, false, "f20", "Tracking"},
        {true, false, "f20", "Tracking"},    {true, true, "f20", "Repeater"},
    };
    const auto reports = [](Personality& pages) {
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
        const uint32_t tracking = recordOf(pages, "channel", "Tracking");
        for (const uint32_t channel : {tracking, uint32_t{REPEATER}}) {
            pages.set(channel_profile, channel, 0, recordOf(pages, "profile", "Tracked"));
            pages.set(channel_reportTo, channel, 0, CHANNEL_REPORT_TO_REPORT_CHANNEL);
            pages.set(channel_reportChannel, channel, 0, SIMPLEX);
        }
        const uint16_t entry = recordOf(pages, "channelEntry", "Tracking");
        scene_SetMembers(pages, LIST_WATCH, {entry, REPEATER, SIMPLEX});
    };
    for (const auto& [scans, hears, command, talksOn] : cases) {
        for (const uint32_t behindMs : {0, 300, 600}) {
            SCOPED_TRACE(testing::Message()
                         << scans << hears << (command ? command : "") << ' ' << behindMs);
            const auto talks = [=](ScriptedRadio& port) {
                if (scans) {
                    scene_StartScan(LIST_WATCH);
                }
                sim_RunUntil(9000);
                if (hears) scene_Carrier(REPEATER);
                sim_RunFor(1200);
                scene_Silence(REPEATER);
                while (!sim_TransmitsWithin(20)) {
                }
                EXPECT_EQ(scene_Transmits(), "Simplex");
                sim_RunFor(behindMs);
                if (command) {
                    port.send(command);
                } else {
                    buttons_Talk(true);
                }
                sim_RunFor(1000);
                EXPECT_EQ(scene_Transmits(), talksOn);
            };
            sim_Fleet({tracking(talks, reports)});
        }
    }
}

// Else nobody hears his whole over: the tone burst can't go out amid the report.
TEST(Position, AReportGivesWayToSpeechThatBeginsWithAToneBurst) {
    constexpr uint32_t REPORTS_MS = 10'000, HEARD_MS = 15'000;
    const auto waitsForBurst = [](Personality& pages) {
        scene_OpenByToneBurst(pages, recordOf(pages, "channel", "Tracking"));
    };
    const auto reports = [=](Personality& pages) {
        waitsForBurst(pages);
        pages.set(reportTriggers_everySeconds, 0, 0, REPORTS_MS / 1000);
    };
    const auto talks = [](ScriptedRadio&) {
        while (!sim_TransmitsWithin(20)) {
        }
        sim_RunFor(300);
        buttons_Talk(true);
        sim_RunUntil(HEARD_MS);
    };
    const auto hears = [](ScriptedRadio&) {
        sim_RunUntil(HEARD_MS);
        EXPECT_NE(audioPage_Text(), "speaker closed\n");
    };
    sim_Fleet({tracking(talks, reports), tracking(hears, waitsForBurst)});
}

constexpr uint32_t DRIVES_MS = 60'000, STANDS_MS = 40'000, BEGINS_MS = 2000;
constexpr uint32_t STOPS = 2;
double longitudeOfStop(uint32_t stop) { return 8 + 0.1 * stop; }

void talks(std::mt19937& chance) {
    const auto now = static_cast<uint32_t>(osClock_Milliseconds());
    simDmr_Talk(now, now + chance() % 9000);
}
void loses(std::mt19937& chance, GnssSky sky) {
    gnssChip_SetSky(sky);
    sim_RunFor(chance() % 15'000);
    gnssChip_SetSky(GNSS_HAS_FIX);
}
void callsForHelp(std::mt19937& chance) {
    pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
    sim_RunFor(chance() % 12'000);
    pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
}

void drives(uint32_t seed) {
    std::mt19937 chance(seed);
    for (uint32_t stop = 0; stop < STOPS; stop++) {
        const uint32_t beginMs = BEGINS_MS + stop * (DRIVES_MS + STANDS_MS);
        gnssChip_SetPlace({47.5, longitudeOfStop(stop) - 0.05, 400, 30, 90});
        while (osClock_Milliseconds() < beginMs + DRIVES_MS - 15'000) {
            sim_RunFor(chance() % 6000);
            switch (chance() % 4) {
                case 0:
                    talks(chance);
                    break;
                case 1:
                    loses(chance, GNSS_NO_FIX);
                    break;
                case 2:
                    loses(chance, GNSS_SILENT);
                    break;
                case 3:
                    callsForHelp(chance);
                    break;
            }
        }
        sim_RunUntil(beginMs + DRIVES_MS);
        gnssChip_SetPlace({47.5, longitudeOfStop(stop)});
        sim_RunUntil(beginMs + DRIVES_MS + STANDS_MS);
    }
}

// At each stop he talks when the report is due, and begins no more: nobody repeats what he covers.
void chats(uint32_t seed) {
    std::mt19937 chance(~seed);
    for (uint32_t stop = 0; stop < STOPS; stop++) {
        const uint32_t stopsMs = BEGINS_MS + stop * (DRIVES_MS + STANDS_MS) + DRIVES_MS;
        while (osClock_Milliseconds() < stopsMs - 15'000) {
            sim_RunFor(chance() % 6000);
            talks(chance);
        }
        simDmr_Talk(stopsMs + 2000 + chance() % 2000, stopsMs + 8000 + chance() % 10'000);
        sim_RunUntil(stopsMs + STANDS_MS);
    }
}

void checkMap(const std::function<std::optional<double>()>& lastLongitude) {
    for (uint32_t stop = 0; stop < STOPS; stop++) {
        sim_RunUntil(BEGINS_MS + (stop + 1) * (DRIVES_MS + STANDS_MS) - 1000);
        EXPECT_NEAR(lastLongitude().value_or(0), longitudeOfStop(stop), 0.0001) << stop;
    }
}

TEST(Position, TheDispatchersMapIsRightWheneverTheDriverStandsForAWhile) {
    const auto reports = [](Personality& pages) {
        reportAmidSpeech(pages);
        pages.set(reportTriggers_standingSeconds, 0, 0, 5);
    };
    const auto dmrDispatcher = [] {
        LocationPort port;
        checkMap([&]() -> std::optional<double> {
            const std::string heard = port.heard();
            const size_t frame = heard.rfind("w0700002001");
            if (frame == std::string::npos) return {};
            const uint32_t bits = std::stoul(heard.substr(frame + 11, 8), nullptr, 16);
            return ((bits & 0x0FFF'FFFF) >> 3) * 360.0 / (1 << 25);
        });
    };
    const auto analogDispatcher = [](ScriptedRadio& port) {
        checkMap([&]() -> std::optional<double> {
            const std::string heard = reportsIn(std::exchange(port.written, {}));
            if (heard.empty()) return {};
            return std::stod(heard.substr(heard.rfind(' ', heard.size() - 2)));
        });
    };
    sim_PlaySeeds(1, [&](uint32_t seed) {
        sim_Fleet({simDmr_Radio(
                       SIM_DMR_DIRECT, [=] { drives(seed); }, reports),
                   simDmr_Radio(
                       SIM_DMR_DIRECT, [=] { chats(seed); }, reports),
                   simDmr_Radio(SIM_DMR_DIRECT, dmrDispatcher, reports)},
                  seed);
        sim_Fleet({tracking([=](ScriptedRadio&) { drives(seed); }, reports),
                   tracking([=](ScriptedRadio&) { chats(seed); }, reports),
                   tracking(analogDispatcher, reports)},
                  seed);
    });
}

TEST(Position, RequestsOfTheLocationProtocolAreAnsweredAndNoOtherDoesHarm) {
    static std::vector<std::vector<uint8_t>> sent;
    const auto start = [] {
        const auto transport = [](const LocationPdu& pdu) {
            sent.emplace_back(pdu.bytes, pdu.bytes + pdu.size);
            osHeap_Free(pdu.bytes);
        };
        locProto_Start(1, transport, false);
    };
    static std::vector<uint8_t> heard;
    const auto answerTo = [](const std::vector<uint8_t>& request) {
        heard = request;
        sent.clear();
        osMsg_PostCall(TASK_ID_PERS, [] { locProto_OnPdu(heard, 2002); });
        std::string text;
        for (const uint8_t byte : sent.empty() ? std::vector<uint8_t>{} : sent[0]) {
            text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
        }
        return text;
    };
    const struct {
        const char* what;
        std::vector<uint8_t> request;
        const char* answer;
    } rows[] = {
        {"triggers can't be added", {0x58, 0}, "5A358000"},
        {"an interval is set", {0x55, 0x60, 0x00}, "563300C3"},
        {"and is told", {0x64, 0}, "660100C3"},
        {"reports end", {0x69, 0x00}, "6A00"},
        {"then the interval is refused", {0x55, 0x60, 0x00}, "563200C3"},
        {"reports begin", {0x69, 0x80}, "6B00"},
        {"there is no backlog", {0x70, 0}, "7218"},
        {"a response gets none", {0x66, 0}, ""},
    };
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [&] {
        sim_RunFor(3000);
        osMsg_PostCall(TASK_ID_PERS, start);
        for (const auto& row : rows) EXPECT_EQ(answerTo(row.request), row.answer) << row.what;

        std::mt19937 chance(1);
        for (uint32_t i = 0; i < sim_Times(10'000); i++) {
            std::vector<uint8_t> bytes(chance() % 24);
            for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(chance() >> chance() % 32);
            answerTo(bytes);
            osMsg_PostCall(TASK_ID_PERS, [] {  // the same as one of the radio's own frames
                const std::string payload(heard.begin(), heard.end());
                posReport_OnRemoteRequest(payload, heard.size() % 3, heard.size() / 3);
            });
            if (i % 20 == 0) sim_RunFor(500);
        }
        PositionFix fix;
        gps_GetCurrentFix(&fix);
        EXPECT_TRUE(gps_IsGoodFix(fix));
    }));
}

TEST(Preset, TakesItsChannelAndSendsTheTextThere) {
    const auto withPreset = [](Personality& pages) {
        pages.set(preset_kind, 0, 0, 1);
        pages.set(preset_channel, 0, 0, recordOf(pages, "channel", "Tracking"));
        pages.set(preset_sends, 0, 0, 1);
        pages.set(powerUp_channel, 0, 0, 1);
    };
    const auto sender = [](ScriptedRadio&) {
        std::string outcomes;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (body.id == SendOutcome::ID) outcomes += "refused ";
            if (auto* text = sim_As<TextResult>(body))
                outcomes += std::to_string(text->outcome) + " ";
        });
        TextSendRequest request{
            .addressKind = TEXT_TO_PRESET, .subject = TEXT_BY_CHANNEL, .text = {5, "Hello"}};
        request.address.set("00002002");
        {
            const SchedulerLock lock;  // the second one comes too soon
            pers_Post(request);
            pers_Post(request);
        }
        sim_RunUntil(8000);
        pers_Post(request);  // the radio is there already
        sim_RunUntil(14'000);
        EXPECT_EQ(simDmr_Count(outcomes, "refused"), 1u) << outcomes;
        EXPECT_EQ(simDmr_Count(outcomes, "4"), 2u) << outcomes;
    };
    sim_Fleet({tracking(sender, withPreset), tracking([](ScriptedRadio& port) {
                   EXPECT_EQ(simDmr_Count(writtenUntil(port, 14'000), "Hello"), 2u);
               })});
}

}  // namespace
