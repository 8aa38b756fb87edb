#include "pers/talk/keySteps.h"

#include "gps/receiver/gpsFix.h"
#include "gps/reports/posReport.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/channelMessages.h"
#include "pers/messages/alertSend.h"
#include "pers/messages/serialLink.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/keyToAir.h"
#include "pers/talk/shortTx.h"
#include "pers/talk/talkKeys.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/osClock.h"
#include "settings/position.h"
#include "storage/config/paramDb.h"

namespace {

enum StepState : uint8_t {
    STEPS_IDLE,
    STEPS_RESTART,
    STEPS_RUN,
    STEPS_END_SOON,      // with the present step
    STEPS_RESTART_SOON,  // as well
    STEP_STATES,
};
enum StepEvent : uint8_t {
    STEPS_START,
    STEPS_FINISH,
    STEPS_SUSPEND,
    STEPS_NEXT,
    STEPS_ABORT,
    STEPS_AT_END,
    STEP_EVENTS,
};

constexpr uint8_t AWAITS_POSITION = 0xFE, AWAITS_DATA = 0xFD;

using Step = bool (*)();  // true: the next one waits until this one has gone out

constinit struct {
    Machine machine;
    const Step* next;  // of the script; a null ends it
    uint8_t steps;
    uint8_t awaited = CHANNEL_USER_NONE;
    StepResult result;
    const LinkRequest* request;
    void (*done)(StepResult result);

    uint8_t channelKind;  // element of the settings
    bool positionSent;
    uint32_t positionMs;
} self{};

void step(StepEvent event) { machine_Step(self.machine, event); }
bool isDmr() { return self.channelKind != 0; }

// --- Steps

// Who is refused gets no user, and nobody is awaited.

// Where a call for help is followed by the place of its user, he may talk at once. The modem sends
// one thing at a time.
bool awaitData() {
    const bool waits = !isDmr() && sdl_UsesModem();
    if (waits) self.awaited = AWAITS_DATA;
    return waits;
}

bool sendBurst(uint32_t key) {
    return cpSvcLink_IsKeyRecord(key) &&
           cpSvcLink_Transmit(false, SIBT_BEFORE_SPEECH, &self.awaited);
}

bool sendShortTransmission() {
    if (self.request->skipsSteps) return false;
    const auto done = [](const AuxOwner*, uint8_t user, CallOutcome, CallFailure) {
        stepRunner_OnStepDone(user);
    };
    return auxTx_Request(self.request->key, nullptr, nullptr, done, &self.awaited);
}

bool sendAlert(bool behindSpeech) {
    ChannelEntry channel = pers_CurrentServiceTarget();  // an emergency may have one of its own
    if (!pers_AreBothFlagsSet()) channel = linkSlot_TalkChannel();
    return alertReq_Send(self.request->key, behindSpeech, &self.awaited, channel);
}
bool sendAlertBefore() { return !self.request->skipsSteps && sendAlert(false); }
bool sendAlertBehind() { return sendAlert(true); }

bool sendEndSignal() { return kind10Req_Send(self.request->key, &self.awaited); }

// --- The position, which goes with each transmission, but not too often

enum PositionPlace : uint32_t { POSITION_BEFORE, POSITION_BEHIND };

uint32_t ms() { return static_cast<uint32_t>(osClock_Milliseconds()); }

bool pers_IsTrunkedMonitorBit() { return pers_SelectedFeatures() & CHANNEL_HAS_POSITIONS; }

// On DMR it follows the speech wherever it is to stand: before an over that sets up a call there is
// no time for it.
uint32_t wantedPlace() {
    constexpr ParamField places[] = {gps_placeWithMicrophone, gps_placeWithAccessory,
                                     gps_placeWithHeadset};
    const uint32_t place = paramDb_ReadField(places[self.request->key], 0, self.channelKind);
    return isDmr() && place == POSITION_BEFORE ? POSITION_BEHIND : place;
}

bool isPositionWanted(PositionPlace place) {
    return gps_IsEnabled() && gps_IsOptionSettingOn() && gps_IsRequestFree() &&
           pers_IsTrunkedMonitorBit() && wantedPlace() == place;
}

bool isPositionRecent() {
    const uint32_t seconds = paramDb_ReadField(gps_attachSeconds, 0, self.channelKind);
    return self.positionSent && ms() - self.positionMs < seconds * 1000;
}

void onPositionSent(bool) {
    self.positionSent = true;
    self.positionMs = ms();
    stepRunner_OnStepDone(AWAITS_POSITION);
}

// Where others wait for the end of this transmission, the position would wait with them, and the
// speech for the position. The next over has it.
bool sendPosition(PositionPlace place) {
    if (!isPositionWanted(place) || isPositionRecent()) return false;
    if (!isDmr() && pers_WaitsForOthers(SERVICE_POSITION_WITH_SPEECH)) return false;
    if (!isDmr()) self.awaited = AWAITS_POSITION;
    posReport_Request(onPositionSent, REPORT_WITH_SPEECH, gps_UsesLongFrames());
    return !isDmr();
}
bool sendPositionBefore() { return !self.request->skipsSteps && sendPosition(POSITION_BEFORE); }
bool sendPositionBehind() { return sendPosition(POSITION_BEHIND); }

constexpr Step scriptA[] = {sendPositionBefore, nullptr};
constexpr Step scriptB[] = {sendAlertBehind, sendPositionBehind, sendEndSignal, nullptr};
constexpr Step scriptC[] = {
    awaitData,       [] { return sendBurst(1); }, sendShortTransmission,
    sendAlertBefore, [] { return sendBurst(2); }, sendPositionBefore,
    nullptr,
};

// --- States

void tellResult() {
    if (self.request) self.done(self.result);
}

void restart() {
    self.steps = 0;
    step(STEPS_AT_END);
}

void runNext() {
    const Step next = *self.next;
    if (!next) return step(STEPS_AT_END);
    self.next++;
    self.steps++;
    if (!next()) step(STEPS_NEXT);
}

void stay() {}

// clang-format off
constexpr uint8_t ignore = MACHINE_IGNORE, fatal = MACHINE_FATAL;
constexpr uint8_t next[STEP_STATES][STEP_EVENTS] = {
    // start, finish, suspend, next, abort, at end
    {STEPS_RESTART, STEPS_IDLE, STEPS_IDLE, ignore, STEPS_IDLE, fatal},                  // idle
    {fatal, fatal, fatal, fatal, STEPS_IDLE, STEPS_RUN},                                   // restart
    {ignore, ignore, STEPS_END_SOON, STEPS_RUN, STEPS_IDLE, STEPS_IDLE},                   // run
    {STEPS_RESTART_SOON, ignore, ignore, STEPS_IDLE, STEPS_IDLE, fatal},                   // end soon
    {ignore, ignore, STEPS_END_SOON, STEPS_RESTART, STEPS_IDLE, fatal},                    // restart soon
};
// clang-format on
constexpr MachineAction entered[] = {tellResult, restart, runNext, stay, stay};
constexpr MachineTable table = machine_Table(next, entered, 192);

void start(const Step* script, const LinkRequest* request) {
    self.request = request;
    self.result = STEPS_DONE;
    // A key that is let go for a moment goes on with its steps, so its identity goes out once.
    if (self.machine.state != STEPS_RUN) self.next = script;
    step(STEPS_START);
}

void end(StepResult result, StepEvent event) {
    self.result = result;
    step(event);
}

}  // namespace

void stepRunner_Init(void (*done)(StepResult result)) {
    self.done = done;
    self.request = nullptr;
    self.awaited = CHANNEL_USER_NONE;
    machine_Start(self.machine, table);
}

void stepRunner_LoadSettings(bool isDmr) {
    self.channelKind = isDmr;
    self.positionSent = false;
}

void stepRunner_StartA(const LinkRequest* request) { start(scriptA, request); }
void stepRunner_StartB(const LinkRequest* request) { start(scriptB, request); }
void stepRunner_StartC(const LinkRequest* request) { start(scriptC, request); }

void stepRunner_Finish3() { end(STEPS_FINISHED, STEPS_FINISH); }
void stepRunner_Suspend() { end(STEPS_SUSPENDED, STEPS_SUSPEND); }
void stepRunner_Abort() {
    self.awaited = CHANNEL_USER_NONE;
    end(STEPS_ABORTED, STEPS_ABORT);
}

bool stepRunner_OnStepDone(uint8_t user) {
    if (user != self.awaited || user == CHANNEL_USER_NONE) return false;
    self.awaited = CHANNEL_USER_NONE;
    step(STEPS_NEXT);
    return true;
}

void stepRunner_OnDataSent() { stepRunner_OnStepDone(AWAITS_DATA); }

uint16_t stepRunner_Status() { return self.machine.state | self.steps << 4; }
