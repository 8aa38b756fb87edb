// The channels of PERS, with a CP task that refuses, waits and answers late.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "pers/channel/channelJobs.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/userChannel.h"
#include "pers/core/normalMode.h"
#include "pers/core/persNotices.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/transmitting.h"
#include "personality/pages.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/channels.h"
#include "settings/powerUp.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"
#include "sim/testing/simBoot.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

// --- The CP task

struct {
    std::vector<uint16_t> unusable;
    std::string selected;  // all that PERS has selected
    uint32_t delayMs = 4;
    bool transmits;

    uint16_t channel;
    uint16_t next;
    bool changes;
    bool scans;
    bool scanWaits;  // for a more important channel
    SoftTimer* timer;
} cp;

void onEntered() {
    cp.changes = false;
    cp.channel = cp.next;
    osMsg_SendEvent(TASK_ID_PERS, CP_CHANNEL_ENTERED);
}

void startScan(uint16_t list) {
    if (cp.changes || cp.transmits) {
        return osMsg_Send(TASK_ID_PERS, ScanRefused{.list = list, .reason = SCAN_REFUSED_BUSY});
    }
    cp.scans = true;
    osMsg_Send(TASK_ID_PERS, ScanStarted{.list = list, .channel = 1, .startValue = 1});
}

void refuse(ChannelRefusal reason) { osMsg_Send(TASK_ID_PERS, ChannelRefused{.reason = reason}); }

void change(uint16_t channel) {
    cp.selected += std::to_string(channel) + " ";
    if (cp.changes) return refuse(CHANNEL_BUSY_CHANGING);
    if (cp.transmits) return refuse(CHANNEL_TRANSMITS);
    if (std::ranges::count(cp.unusable, channel)) return refuse(CHANNEL_UNUSABLE);
    cp.changes = true;
    cp.next = channel;
    if (!cp.timer) {
        cp.timer = osTimer_CreateFunction([] { osMsg_Call<onEntered>(TASK_ID_CP); });
    }
    osTimer_Start(cp.timer, cp.delayMs);
}

void endScan() {
    if (std::exchange(cp.scans, false)) osMsg_Send(TASK_ID_PERS, ScanEnded{});
    cp.scanWaits = false;
}

bool handleCp(const TaskMessageBody& body) {
    switch (body.id) {
        case ChannelSelect::ID:
            change(static_cast<const ChannelSelect&>(body).channel);
            break;
        case CP_MSG_CHANNEL_DESELECT:
            change(ACT_NO_TARGET);
            break;
        case ScanStart::ID:
        case ScanStartHold::ID:
            startScan(static_cast<const ScanStart&>(body).list);
            break;
        case CP_MSG_SCAN_SUSPEND:
            if (std::exchange(cp.scanWaits, cp.scans) != cp.scans) {
                osMsg_Send(TASK_ID_PERS, ScanSuspended{});
            }
            break;
        case CP_MSG_SCAN_RESUME:
            cp.scanWaits = false;
            osMsg_Send(TASK_ID_PERS, ScanResumed{});
            break;
        case CP_MSG_SCAN_END:
            endScan();
            break;
    }
    return true;
}

// --- PERS

std::string told;

bool handlePers(const TaskMessageBody& body) {
    if (body.id == ModeHandlerReady::ID) told += "ready ";
    if (body.id >> 10 != ModeHandlerReady::ID >> 10) sysman_OnNormalModeMessage(body);
    return true;
}

void startModules() {
    pers_InitChannelFunctions();
    persAct_Reset();
    chanSel_Reset();
    chanLevel_Init();
    normalMode_InitLinkModules();
}

void remember(uint16_t entry) {
    ASSERT_TRUE(persStore_BeginWrite());
    const Be16 stored = entry;
    persStore_WriteItem(PERS_ITEM_USER_CHANNEL, &stored, sizeof stored);
    persStore_EndWrite();
}

void startChannels(const Personality& radio, uint16_t lastChannel) {
    const RunningBoard board(radio);
    paramDb_MarkChecked();
    persStore_Load(false);
    remember(lastChannel);
    sim_StartTask(TASK_ID_CP, handleCp);
    sim_StartTask(TASK_ID_PERS, handlePers);
    osMsg_Call<startModules>(TASK_ID_PERS);
}

// --- Switch-on

constexpr uint16_t NONE = ACT_NO_TARGET;

struct SwitchOn {
    const char* name;
    uint16_t last;
    std::vector<uint16_t> unusable;
    std::string selected;
    uint16_t storedThen;
    void (*change)(Personality& radio);
};
void switchOn(const SwitchOn& row) {
    Personality radio = pages_Default();
    if (row.change) row.change(radio);
    startChannels(radio, row.last);
    cp.unusable = row.unusable;
    osMsg_SendEvent(TASK_ID_PERS, PERS_STARTUP_CHANNEL);
    sim_RunFor(5000);
    EXPECT_EQ(cp.selected, row.selected);
    EXPECT_EQ(pers_GetUserChannel(), row.storedThen);
    EXPECT_EQ(told, "ready ");
}

// --- Chance

std::mt19937 generator;
uint32_t chance(uint32_t n) { return generator() % n; }
ChannelEntry anyChannel() { return ChannelEntry{1 + chance(10)}; }

bool isOn(uint16_t channel) { return cp.channel == channel && !cp.changes; }

// A service, and what its owner has heard of it.
struct Job {
    ServiceKind serviceKind;
    uint16_t channel;
    int starts;
    int ends;
    int frees;
};
std::vector<std::unique_ptr<Job>> jobs;

Job& jobOf(void* data) { return **static_cast<Job**>(data); }

void onJobStarted(void* data) {
    Job& job = jobOf(data);
    job.starts++;
    // Some take the channel as it is, some may take it over from the service below.
    constexpr uint8_t anywhere[] = {1, 7, 8, 28, 31, 33, 34, 36, 37, 38, 39, 40, 41, 42, 43};
    const bool needsChannel = std::ranges::find(anywhere, job.serviceKind) == std::end(anywhere);
    EXPECT_TRUE(!needsChannel || isOn(job.channel))
        << int{job.serviceKind} << " for " << job.channel << " on " << cp.channel;
}

void startJob();
void onJobEnded(Requester, void* data) {
    jobOf(data).ends++;
    if (chance(8) == 0) startJob();  // another attempt
}
ArbitrateAnswer onJobAsked(bool forNewcomer, ServiceKind newcomer, void*) {
    const bool forUser = !forNewcomer || newcomer == SERVICE_USER_CHANNEL;
    if (forUser || chance(8) == 0) svc_EndCurrent(1);
    return static_cast<ArbitrateAnswer>(chance(4));
}

constexpr ServiceHandlers jobHandlers = {
    .start = onJobStarted,
    .end = [](Requester requester, void* data, uint32_t) { onJobEnded(requester, data); },
    .filter = [](Indication, void*) { return static_cast<IndicationAnswer>(chance(3)); },
    .arbitrate = onJobAsked,
    .rejected = onJobEnded,
    .releaseData = [](void* data) { return ++jobOf(data).frees, true; },
};

void startJob() {
    const auto serviceKind = static_cast<ServiceKind>(1 + chance(SERVICE_USER_CHANNEL - 1));
    const ChannelEntry channel = anyChannel();
    jobs.push_back(std::make_unique<Job>(Job{serviceKind, channel}));
    auto** data = static_cast<Job**>(osHeap_Alloc(sizeof(Job*)));
    *data = jobs.back().get();
    pers_StartService(channel, serviceKind, {3, 2}, data, jobHandlers);
}

// Somebody who takes the channel without a service.
struct Hold {
    uint8_t slot = ACT_NO_SLOT;
    uint32_t priority;
    int starts;
    int ends;
    bool endAsked;
};
std::vector<std::unique_ptr<Hold>> holds;

Hold& holdOf(uint8_t slot) {
    for (auto& hold : holds) {
        if (hold->slot == slot && hold->ends == 0) return *hold;
    }
    ADD_FAILURE() << "nobody holds " << int{slot};
    return *holds[0];
}
constexpr ActivityOps holdOps = {
    .active = [](uint8_t slot, Requester) { holdOf(slot).starts++; },
    .aborted = [](uint8_t slot, uint32_t, Requester) { holdOf(slot).ends++; },
    .finished = [](uint8_t slot, Requester, Requester) { holdOf(slot).ends++; },
};

void startHold() {
    holds.push_back(std::make_unique<Hold>());
    Hold& hold = *holds.back();
    const BackgroundActivity activity{.priority = 4 + chance(5),
                                      .requester = {3, 2},
                                      .mandatory = chance(2) == 0,
                                      .ops = &holdOps};
    const SubmitResult result =
        chance(4) == 0 ? pers_SubmitFollowActivity(activity, &hold.slot)
                       : pers_SubmitChannelActivity(activity, chance(4) ? anyChannel() : ENTRY_NONE,
                                                    &hold.slot);
    if (result == SUBMIT_REFUSED) holds.pop_back();
}
void endHold(Hold& hold) {
    if (hold.ends != 0 || std::exchange(hold.endAsked, true)) return;
    const auto released = [](uint8_t, Requester, uintptr_t argument) {
        reinterpret_cast<Hold*>(argument)->ends++;
    };
    EXPECT_TRUE(
        pers_EndChannelActivity(hold.slot, {3, 2}, {released, reinterpret_cast<uintptr_t>(&hold)}));
}

void setTransmitting(bool on) {
    if (std::exchange(cp.transmits, on) == on) return;
    if (on) {
        osMsg_Send(TASK_ID_PERS, TxOn{});
    } else {
        osMsg_SendEvent(TASK_ID_PERS, CP_TX_OFF);
    }
}

void doAnything() {
    switch (chance(9)) {
        case 0:
        case 1:
            return startJob();
        case 2:
            return svc_EndCurrent(chance(3));
        case 3:
            pers_RaiseIndication(static_cast<Indication>(chance(INDICATIONS)));
            return;
        case 4:
            return pers_PostFor({3, 2}, ChannelRequest{.entry = anyChannel()});
        case 5:
            return startHold();
        case 6:
            if (!holds.empty()) endHold(*holds[chance(holds.size())]);
            return;
        case 7:
            return setTransmitting(!cp.changes && chance(2) == 0);
        case 8: {
            if (chance(4) == 0) return osMsg_Call<endScan>(TASK_ID_CP);  // by itself
            uint8_t slot;
            pers_SubmitScanActivity({.requester = {3, 2}, .list = 0, .channel = 1}, &slot);
            return;
        }
    }
}

// The CP task's answers to one wait behind the next.
void doSomeThings() {
    const SchedulerLock lock;
    for (uint32_t i = 0; i <= chance(4); i++) osMsg_Call<doAnything>(TASK_ID_PERS);
}

// Left alone, the radio is where the most important one wants it.
void expectSettled() {
    osMsg_Call<setTransmitting>(TASK_ID_PERS, false);
    sim_RunFor(5000);
    const ChannelActivity& head = actList_Head();
    EXPECT_EQ(head.state, ACT_ACTIVE);
    if (head.activityKind == ACT_KIND_SCAN) {
        EXPECT_TRUE(cp.scans && !cp.scanWaits);
    } else {
        EXPECT_EQ(cp.channel, head.target);
        EXPECT_EQ(cp.scans, cp.scanWaits);
    }
    for (const auto& hold : holds) {
        EXPECT_TRUE(hold->ends != 0 || hold->priority <= head.priority);
    }
}

void finishEverything() {
    setTransmitting(false);
    for (auto& hold : holds) endHold(*hold);
    if (pers_CurrentServiceKind() != SERVICE_NONE) svc_EndCurrent(1);
}

}  // namespace

TEST(ChannelJobs, LeaveTheChannelToTheUserWhateverHappens) {
    startChannels(pages_Default(), NONE);
    osMsg_SendEvent(TASK_ID_PERS, PERS_STARTUP_CHANNEL);
    sim_RunFor(100);
    cp.unusable = {3, 7};
    for (unsigned round = 0; round < 500; round++) {
        SCOPED_TRACE(round);
        generator.seed(round);
        for (int step = 0; step < 200; step++) {
            doSomeThings();
            sim_RunFor(chance(10));
        }
        expectSettled();
        for (int i = 0; i < 100; i++) {
            osMsg_Call<finishEverything>(TASK_ID_PERS);
            sim_RunFor(100);
        }
        EXPECT_EQ(pers_CurrentServiceKind(), SERVICE_NONE);
        for (const auto& job : jobs) {
            EXPECT_TRUE(job->frees == 1 && job->starts <= 1 && job->ends <= 1)
                << int{job->serviceKind} << ": " << job->starts << job->ends << job->frees;
        }
        for (const auto& hold : holds) {
            EXPECT_TRUE(hold->ends == 1 && hold->starts <= 1) << hold->starts << hold->ends;
        }
        EXPECT_TRUE(actList_IsAlone());
        expectSettled();
        ASSERT_FALSE(HasFailure());
        jobs.clear();
        holds.clear();
    }
}

TEST(UserChannel, TheRadioStartsOnOneThatWorks) {
    const SwitchOn cases[] = {
        {"new", NONE, {}, "1 ", 1},
        {"the last one", 4, {}, "4 ", 4},
        {"the last one is hidden",
         4,
         {},
         "1 ",
         1,
         [](Personality& radio) { radio.set(channel_hidden, 4, 0, 1); }},
        {"the last one is gone", 999, {}, "1 ", 1},
        {"the last ones can't be used", 4, {4, 1, 2}, "4 1 2 3 ", 3},
        {"not the last one is wanted",
         4,
         {},
         "2 ",
         2,
         [](Personality& radio) {
             radio.set(powerUp_last, 0, 0, 0);
             radio.set(powerUp_channel, 0, 0, 2);
         }},
        {"nothing is wanted",
         NONE,
         {},
         "1 ",
         1,
         [](Personality& radio) { radio.set(powerUp_mode, 0, 0, POWER_UP_MODE_NOTHING); }},
        {"none can be used",
         4,
         {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
         "4 1 2 3 5 6 7 8 9 10 11 12 ",
         4},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        EXPECT_EQ(sim_Boot(~0u, [&] { switchOn(row); }), SIM_FINISHED);
    }
}

TEST(UserChannel, SixteenPresetsAreKeptInTheirOldOrder) {
    sim_StartDatabases(pages_Default());
    persStore_Load(false);
    EXPECT_EQ(pers_ReadPreset(6).channel, NONE);
    pers_WritePreset(6, {.channel = 0x0102, .flag = true});
    pers_WritePreset(PRESETS, {.channel = 7});
    EXPECT_EQ(pers_ReadPreset(6).channel, 0x0102);
    EXPECT_EQ(pers_ReadPreset(PRESETS).channel, NONE);

    uint8_t stored[64];
    ASSERT_TRUE(persStore_ReadItem(PERS_ITEM_PRESETS, stored, sizeof stored));
    EXPECT_EQ(std::string(stored, stored + 2), "\xFF\xFF");
    EXPECT_EQ(std::string(stored + 60, stored + 63), "\x01\x02\x01");
}
