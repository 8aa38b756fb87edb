// Machine, controller and hunts, with a protocol that answers from a table of sites: so they meet
// what the simulated sites can't be, such as priorities or both protocols in one system.
#include "trunking/hunting/huntMachine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <numeric>
#include <random>
#include <set>

#include "platform/BaseLibrary/timeout.h"
#include "settings/hunting.h"
#include "sim/testing/huntScene.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/hunting/errcheck.h"
#include "trunking/hunting/huntBackground.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntList.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/syscheck.h"
#include "trunking/hunting/vnCheck.h"

namespace {

struct Site {
    int16_t level;
    uint8_t priority = 0;
    RegistrationResult answer = REGISTRATION_ACCEPTED;
};
constexpr uint16_t OTHER_SYSTEM = 1;

struct {
    std::map<uint16_t, Site> sites;  // by key, which is their identity too
    uint16_t sentIdentity;           // 0: the site's own
    bool closesFirst;                // as DMR does
    ChannelResultFn link;            // while one is open
    bool inCall;                     // its channel is open in place of that
    std::string registrations;
    bool stopped;
} self;

// One thing at a time, as on the air.
struct Delay : TimeoutHolder {
    std::function<void()> work;

    Delay()
        : TimeoutHolder{.callback = [](TimeoutHolder* it) {
              std::exchange(static_cast<Delay*>(it)->work, {})();
          }} {}
    void then(uint32_t ms, std::function<void()> next) {
        work = std::move(next);
        baseLib_TimeoutArm(this, ms);
    }
} tuner, registrar, slots;

const Site* siteAt(uint16_t key) { return self.sites.contains(key) ? &self.sites[key] : nullptr; }

void tuneTo(uint16_t key) {
    hunt_SetCurrentChannel(key, true, 0, 0);
    hunt_SetCurrentChannelKind(hunt_ModeOfKey(key));
}

void hearSlot() {
    slots.then(90, hearSlot);
    const Site* site = siteAt(hunt_GetCurrentChannel());
    if (!site) return;
    hunt_AddSignalSample(site->level);
    errcheck_OnFrame(false);
    syscheck_OnIdentity(self.sentIdentity ? self.sentIdentity : hunt_GetCurrentChannel());
}

void check(HuntTry channel) {
    EXPECT_FALSE(tuner.work) << "two tries at a time";
    tuneTo(channel.key);
    tuner.then(20, [key = channel.key] {
        const Site* site = siteAt(key);
        if (!site)
            return hunt_PostResult({.result = HUNT_VERDICT_REFUSED, .level = HUNT_NO_SIGNAL});
        hunt_PostResult({key, true, site->priority, HUNT_VERDICT_ACCEPTED, 0, site->level});
    });
}

ChannelInfo judge(uint16_t identity) {
    const Site* site = siteAt(identity);
    return {CHANNEL_INFO_VALID, site ? site->priority : uint8_t{0}, identity, true};
}

void tune(uint16_t key, uint32_t, uint32_t, ChannelResultFn result) {
    tuneTo(key);
    self.link = result;
    tuner.then(20, [result] { result({CHANNEL_RESULT_BUSY}); });
}

bool close() {
    EXPECT_FALSE(self.inCall) << "it closes the call's channel: " << huntScene_Trace();
    if (!self.closesFirst || !self.link) return false;
    tuner.then(20, [] { std::exchange(self.link, nullptr)({CHANNEL_RESULT_CLOSED}); });
    return true;
}

void registerThere(RegistrationKind kind, uint16_t, RegistrationFn result) {
    const uint16_t key = hunt_GetCurrentChannel();
    self.registrations +=
        (kind == REGISTRATION_LEAVE ? "-" : "") + std::to_string(hunt_ChannelOf(key)) + " ";
    registrar.then(200,
                   [=] { result(siteAt(key) ? siteAt(key)->answer : REGISTRATION_NO_ANSWER, 0); });
}

constexpr TrunkProtocolOps opsOf(TrunkMode mode) {
    return {.mode = mode,
            .tryChannel = check,
            .measureChannel = check,
            .probeChannel = check,
            .getChannelInfo = judge,
            .isValidIdentity = [](uint16_t) { return true; },
            .frameTime = [](FrameTimeKind, bool) -> uint32_t { return 216; },
            .compareIdentity =
                [](uint16_t a, uint16_t b) { return a == b ? IDENTITY_EQUAL : IDENTITY_DIFFERENT; },
            .onChannelChange = [] {},
            .onLeaveControl = hunt_SuspendBackgroundHunt,
            .abortRegistration = [] { baseLib_TimeoutCancel(&registrar); },
            .onResumeService = [] {},
            .onChannelConfirmed = [] {},
            .onLeaveChannel = [] {},
            .tuneChannel = tune,
            .isTuned = close,
            .requestRegistration = registerThere,
            .isChannelBusy = [](bool) { return false; },
            .onServiceStart = [] {}};
}

void startHunting() {
    self.stopped = false;
    hunt_ResetController(false);
    hunt_PostStart();
}

void start(SimSystem system, std::map<uint16_t, Site> sites,
           const std::function<void(Personality&)>& change = {}) {
    static constexpr TrunkProtocolOps mpt = opsOf(TRUNK_MODE_MPT), dmr = opsOf(TRUNK_MODE_DMR);
    huntScene_Start(system, change);
    trunk_OfferOps(&mpt);
    trunk_OfferOps(&dmr);
    self.sites = std::move(sites);
    self.closesFirst = system == SIM_DMR;
    huntScene_InCp(hearSlot);
    startHunting();
}

// 0: it has no service.
uint16_t channelAfter(uint32_t ms) {
    sim_RunFor(ms);
    return hunt_GetState() == HUNT_IN_SERVICE ? hunt_GetCurrentChannel() : 0;
}

void looksForBetterSites(Personality& pages) {
    for (const uint32_t system : {SIM_DMR, SIM_MPT}) {
        pages.set(huntingOptions_betterSite, system, 0, HUNTING_OPTIONS_BETTER_SITE_BY_MARGIN);
        pages.set(huntingOptions_background, system, 0, 1);
        pages.set(huntingOptions_takesPriorities, system, 0, 1);
    }
}

void beginCall() {
    huntScene_InCp([] {
        const HuntState state = hunt_GetState();
        if (tuner.work || (state != HUNT_IN_SERVICE && state != HUNT_REGISTERS)) return;
        hunt_OnCall();
        hunt_OnPayloadCall();
        self.link = nullptr;
        self.inCall = true;
    });
}
void endCall() {
    huntScene_InCp([] {
        if (std::exchange(self.inCall, false)) hunt_OnCallEnd(0);
    });
}

// Whatever happens in whatever order: a stop is confirmed soon, and a start leads to service.
void shake(SimSystem system, size_t listed) {
    const uint16_t slot = system == SIM_DMR ? HUNT_KEY_SLOT_1 : 0;
    const uint16_t first = 1 | slot, second = 2 | slot;
    start(system, {}, [=](Personality& pages) {
        std::vector<uint16_t> channels(listed);
        std::iota(channels.begin(), channels.end(), 1);
        huntScene_SetList(pages, system, channels);
        pages.set(trunkBand_lastChannel, system, 0, 200);
        looksForBetterSites(pages);
    });
    const std::function<void()> events[] = {
        [=] { self.sites[first] = {-1050}; },
        [=] {
            self.sites[second] = {-700, 0, REGISTRATION_REFUSED};
        },
        [=] {
            self.sites = {{first, {-1050}}, {second, {-950}}};
        },
        [] { self.sites.clear(); },
        [] { hunt_PostHuntRequest(HUNT_KIND_BACKGROUND); },
        [=] { hunt_PostHuntRequest(HUNT_KIND_VOTE, 2, second); },
        [] { hunt_PostHuntRequest(HUNT_KIND_MOVE, 2); },
        [] { hunt_PostHuntRequest(HUNT_KIND_PREFERRED); },
        [] { hunt_PostHuntRequest(HUNT_KIND_SITE, 1); },
        [] { hunt_PostHuntRequest(HUNT_KIND_RESTART); },
        [] { hunt_PostAdjacentChannel({.channel = 2}); },
        [] { hunt_PostForceReg(hunt_GetCurrentSystemNumber(), REGISTRATION_ON_DEMAND); },
        hunt_PostRebuildChannelList,
        beginCall,
        beginCall,
        endCall,
    };
    std::mt19937 chance(listed);
    std::set<HuntState> stoppedIn;
    for (int round = 0; round < 150; round++) {
        for (int step = chance() % 12; step > 0; step--) {
            sim_RunFor(chance() % 700);
            events[chance() % std::size(events)]();
        }
        endCall();
        sim_RunFor(chance() % 60);
        const HuntState state = hunt_GetState();
        stoppedIn.insert(state);
        hunt_Stop([] { self.stopped = true; }, false);
        sim_RunFor(400);
        ASSERT_TRUE(self.stopped) << state << ": " << huntScene_Trace();
        ASSERT_EQ(hunt_GetState(), HUNT_STOPPED);
        huntScene_Trace();
        startHunting();
    }
    EXPECT_GE(stoppedIn.size(), 5u);
    self.sites = {{first, {-700}}};
    hunt_PostHuntRequest(HUNT_KIND_RESTART);
    EXPECT_EQ(channelAfter(20'000), first);
}

}  // namespace

TEST(HuntMachine, StopsAtAnyMomentWithNoListedChannel) { shake(SIM_MPT, 0); }
TEST(HuntMachine, StopsAtAnyMomentWithOneListedChannel) { shake(SIM_DMR, 1); }
TEST(HuntMachine, StopsAtAnyMomentWithTwoListedChannels) { shake(SIM_DMR, 2); }
TEST(HuntMachine, StopsAtAnyMomentWithALongList) { shake(SIM_MPT, 128); }

TEST(HuntMachine, AnEmptyListWithoutComprehensiveHuntOnlyWaits) {
    start(SIM_MPT, {{5, {-700}}}, [](Personality& pages) {
        huntScene_SetList(pages, SIM_MPT, {});
        pages.set(huntingOptions_comprehensive, SIM_MPT, 0, 0);
    });
    EXPECT_EQ(channelAfter(61'000), 0);
    EXPECT_EQ(hunt_TimeLeft(), 0u);
    hunt_PostStoredChannel(5);
    EXPECT_EQ(channelAfter(1000), 5);
    EXPECT_EQ(hunt_TimeLeft(), 60'000u);
}

TEST(HuntMachine, SitesAreAskedInTheOrderOfPriorityAndLevel) {
    start(SIM_MPT,
          {{1, {-600, 0, REGISTRATION_NO_ANSWER}},
           {2, {-1000}},
           {3, {-1050, 2, REGISTRATION_REFUSED}},
           {4, {-1150}}},
          [](Personality& pages) {
              huntScene_SetList(pages, SIM_MPT, {1, 2, 3, 4});
          });
    EXPECT_EQ(channelAfter(3000), 2);
    EXPECT_EQ(self.registrations, "3 1 2 ");
}

TEST(HuntMachine, AnotherIdentityMustLastForTheSupervisionTime) {
    start(SIM_MPT, {{5, {-700}}});
    ASSERT_EQ(channelAfter(2000), 5);
    huntScene_Trace();
    for (const uint32_t ms : {4700, 5100}) {
        self.sentIdentity = OTHER_SYSTEM;
        sim_RunFor(ms);
        self.sentIdentity = 0;
        sim_RunFor(200);
        EXPECT_EQ(huntScene_Trace({"SysNG"}), ms < 5000 ? "" : "SysNG Svc_St; ");
    }
}

TEST(HuntMachine, AVoteWinsByTheMarginAndThresholdOfItsAdvice) {
    start(SIM_MPT, {}, looksForBetterSites);  // L2 -100, margin 6
    const struct {
        int16_t own, other;
        bool isFormA;
        uint8_t first, second;
        bool moves;
    } cases[] = {
        {-1000, -940, false, 0, 0, true},  {-1000, -950, false, 0, 0, false},
        {-990, -500, false, 0, 0, false},  {-1000, -970, false, 0, 3, true},
        {-1000, -980, false, 0, 3, false}, {-1000, -1020, false, 0, 1, true},
        {-1030, -900, false, 7, 0, true},  {-1020, -900, false, 7, 0, false},
        {-500, -1000, true, 3, 2, true},   {-1090, -500, true, 2, 3, false},
    };
    for (const auto& row : cases) {
        self.sites = {{5, {row.own}}};
        hunt_PostHuntRequest(HUNT_KIND_RESTART);
        ASSERT_EQ(channelAfter(4000), 5);
        self.sites[21] = {row.other};
        (row.isFormA ? hunt_RequestVnCheckA : hunt_RequestVnCheckB)(21, 21, row.first, row.second);
        EXPECT_EQ(channelAfter(1000), row.moves ? 21 : 5) << &row - cases;
    }
}

TEST(HuntMachine, ABackgroundPassOutlivesItsWindowsAndACall) {
    start(SIM_MPT, {{1, {-1050}}}, [](Personality& pages) {
        looksForBetterSites(pages);
        huntScene_SetList(pages, SIM_MPT, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    });
    ASSERT_EQ(channelAfter(3000), 1);
    self.sites[7] = {-700, 0, REGISTRATION_REFUSED};
    self.registrations.clear();
    huntScene_Trace();
    for (int window = 0; window < 4 && self.registrations.empty(); window++) {
        hunt_PostHuntRequest(HUNT_KIND_BACKGROUND);
        EXPECT_EQ(channelAfter(1500), 1);
        hunt_PostCall();
        hunt_PostCallEnd(0);
    }
    EXPECT_EQ(self.registrations, "7 1 ");  // refused there, it comes straight back
    const std::string samples = huntScene_Trace({"BH SAMPLING"});
    EXPECT_EQ(std::ranges::count(samples, ';'), 11) << samples;
}

TEST(HuntMachine, ASiteThatIsCutOffIsKeptOnlyWhileThereIsNoOther) {
    start(SIM_MPT, {{5, {-600}}});
    ASSERT_EQ(channelAfter(2000), 5);
    hunt_UpdateExcludedChannel(false, 5);
    EXPECT_EQ(channelAfter(2000), 5);
    self.sites[21] = {-1000};
    hunt_PostPayloadCall();
    hunt_PostCallEnd(0);
    EXPECT_EQ(channelAfter(2000), 21);
}

TEST(HuntMachine, TheUsersSiteIsHeldWithoutASignalUntilHeLetsGo) {
    start(SIM_DMR, {{5 | HUNT_KEY_SLOT_1, {-600}}});
    hunt_PostHuntRequest(HUNT_KIND_SITE, 40);  // while it hunts
    EXPECT_EQ(channelAfter(20'000), 0);
    self.sites[40 | HUNT_KEY_SLOT_1] = {-1000};
    EXPECT_EQ(channelAfter(1000), 40 | HUNT_KEY_SLOT_1);
    hunt_PostHuntRequest(HUNT_KIND_MOVE, 5);
    EXPECT_EQ(channelAfter(1000), 40 | HUNT_KEY_SLOT_1);
    hunt_PostHuntRequest(HUNT_KIND_RESTART);
    EXPECT_EQ(channelAfter(2000), 5 | HUNT_KEY_SLOT_1);
}

TEST(HuntMachine, TheUsersSiteIsTakenAfterALookForABetterOne) {
    start(SIM_MPT, {{1, {-1050}}, {40, {-1000}}}, [](Personality& pages) {
        looksForBetterSites(pages);
        huntScene_SetList(pages, SIM_MPT, {1, 2, 3, 4});
    });
    ASSERT_EQ(channelAfter(3000), 1);
    hunt_PostHuntRequest(HUNT_KIND_BACKGROUND);
    sim_RunFor(20);
    ASSERT_EQ(hunt_GetState(), HUNT_BACKGROUND);
    hunt_PostHuntRequest(HUNT_KIND_SITE, 40);
    EXPECT_EQ(channelAfter(3000), 40);
}

TEST(HuntMachine, TheUsersHuntWaitsForTheEndOfACall) {
    constexpr uint16_t SITE = 5 | HUNT_KEY_SLOT_1;
    start(SIM_DMR, {{SITE, {-600}}});
    ASSERT_EQ(channelAfter(2000), SITE);
    hunt_PostCall();
    hunt_PostPayloadCall();
    huntScene_Trace();
    hunt_PostHuntRequest(HUNT_KIND_RESTART);
    sim_RunFor(500);
    EXPECT_EQ(huntScene_Trace({"SA "}), "");
    hunt_PostCallEnd(0);
    EXPECT_EQ(channelAfter(2000), SITE);
    EXPECT_NE(huntScene_Trace({"PREF HUNT"}), "");
}

// A hunt would close the call's channel, and never learn that it is closed.
TEST(HuntMachine, ACallThatComesAmidARegistrationGoesOnWithoutIt) {
    constexpr uint16_t SITE = 5 | HUNT_KEY_SLOT_1;
    start(SIM_DMR, {{SITE, {-600}}});
    ASSERT_EQ(channelAfter(2000), SITE);
    self.sites[SITE].answer = REGISTRATION_NO_ANSWER;
    hunt_PostForceReg(SITE, REGISTRATION_ON_DEMAND);
    hunt_PostCall();
    hunt_PostPayloadCall();
    huntScene_Trace();
    sim_RunFor(20'000);
    EXPECT_EQ(huntScene_Trace({"SA Huntg"}), "");
    self.sites[SITE].answer = REGISTRATION_ACCEPTED;
    hunt_PostCallEnd(0);
    EXPECT_EQ(channelAfter(2000), SITE);
}

TEST(HuntMachine, OnDmrItFindsTheOtherTimeslotAndSaysGoodbye) {
    start(SIM_DMR, {{5 | HUNT_KEY_SLOT_1, {-600}}}, [](Personality& pages) {
        pages.set(huntingOptions_controlTimeslot, SIM_DMR, 0,
                  HUNTING_OPTIONS_CONTROL_TIMESLOT_EITHER);
    });
    ASSERT_NE(channelAfter(2000), 0);
    static std::string inCall;
    huntScene_InCp(
        [] { hunt_RequestInCallHunt([](bool inService) { inCall += inService ? "yes" : "no"; }); });
    sim_RunFor(1000);
    EXPECT_EQ(inCall, "yes");

    self.sites = {{30 | HUNT_KEY_SLOT_2, {-600}}, {40 | HUNT_KEY_SLOT_2, {-600}}};
    hunt_PostCallEnd(30 | HUNT_KEY_SLOTS);
    EXPECT_EQ(channelAfter(1000), 30 | HUNT_KEY_SLOT_2);
    hunt_PostHuntRequest(HUNT_KIND_MOVE, 40);
    EXPECT_EQ(channelAfter(1000), 40 | HUNT_KEY_SLOT_2);
    hunt_Stop([] { self.stopped = true; }, false);
    EXPECT_FALSE(self.stopped);
    sim_RunFor(300);
    EXPECT_TRUE(self.stopped);
    EXPECT_EQ(self.registrations, "5 5 30 40 -40 ");
    EXPECT_EQ(sim_NewErrors(), "");
}
