#include "dmr/conventional/dmrPrivacy.h"

#include <cstring>
#include <optional>
#include <utility>

#include "cp/task/dspEvents.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/txEngine.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrKeys.h"
#include "dmr/conventional/dmrMessages.h"
#include "hal/dsp/dspCommands.h"
#include "pers/interface/privacyMessages.h"
#include "pers/lines/functionSwitch.h"
#include "platform/BaseLibrary/stateTable.h"
#include "settings/dmrChannels.h"
#include "settings/dmrSystems.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntRecord.h"

namespace {

struct Settings {
    bool enabled;
    bool noticeClearRx;
    bool noticeClearTx;
    bool hearsClear;
};

struct Indication {
    bool on;
    bool keyMissing;
    bool understood;
    bool operator==(const Indication&) const = default;
};

struct KeyInUse {
    DmrKeyName name;
    uint32_t initialisationValue;
};

enum State : uint8_t {
    IDLE,
    TX_DRAWS_VALUE,
    TX_LOADS_KEY,
    TX_LOADS_VALUE,
    TX_ACTIVE,
    RX_LOADS_KEY,
    RX_LOADS_VALUE,
    RX_ACTIVE,
    STATES,
};
enum Event : uint8_t {
    START_TX,
    START_RX,
    VALUE_DRAWN,
    KEY_TAKEN,
    VALUE_TAKEN,
    NEW_VALUE,
    TX_ENDED,
    RX_ENDED,
    ABORT,
    EVENTS,
};

constinit struct {
    Settings settings;
    bool isDigital;  // the channel
    RadioChannel channel;
    Indication shown;
    bool noticeArmed;
    void (*slotHandler)(bool encrypted, bool hasKey);

    Machine machine;
    KeyInUse tx;
    KeyInUse rx;
    bool txPending, rxPending;  // wait for the machine
    bool txBusy, rxBusy;        // are still wanted
    void (*txDone)(bool loaded, uint32_t initialisationValue);
} self{};

// --- The user's switch, and what he sees

bool isSwitchedOn() {
    uint8_t on = 0;
    persStore_ReadItem(PERS_ITEM_DMR_PRIVACY_ON, &on, sizeof on);
    return on;
}

void tellSwitch(bool on, bool byUser) {
    pers_PostIndicationEvent(FUNCTION_PRIVACY, on ? FUNCTION_IS_ON : FUNCTION_IS_OFF, byUser, 0);
}

void dmrConv_PrivacyIndicate(bool understood, bool force = false) {
    const Indication now{dmrConv_PrivacyActive(), dmrConv_PrivacyKeyMissing(), understood};
    if (std::exchange(self.shown, now) == now && !force) return;
    pers_PostFor(REQUESTER_UI, PrivacyIndication{.keyMissing = now.keyMissing,
                                                 .cannotDecrypt = !understood,
                                                 .on = now.on,
                                                 .channel = dbGet_EntryOfChannel(self.channel)});
}

void tellEvent(PrivacyEventCode code) { pers_PostFor(REQUESTER_UI, PrivacyEvent{.code = code}); }

void dmrConv_SetPrivacyOn(bool on) {
    if (hunt_IsCallActive()) return;
    tellSwitch(on, true);
    if (on == isSwitchedOn() || !persStore_BeginWrite()) return;
    const uint8_t stored = on;
    persStore_WriteItem(PERS_ITEM_DMR_PRIVACY_ON, &stored, sizeof stored);
    persStore_EndWrite();
    dmrConv_PrivacyIndicate(self.shown.understood);
}
void toggle() { dmrConv_SetPrivacyOn(!isSwitchedOn()); }
void answerQuery(void (*answer)(bool on)) { answer(isSwitchedOn()); }

// --- Keys into the DSP

void step(Event event) { machine_Step(self.machine, event); }

void loadKey(DmrPrivacySide side, DmrKeyName name) {
    struct {
        Be16 side;
        Be16 algorithm;
        Be16 keyId;
        uint8_t key[DMR_LONGEST_KEY];
    } command{side, static_cast<uint16_t>(name.algorithm), name.keyId};
    dmrConv_CopyKey(name, command.key);
    dsp_Cmd110(command);
    explicit_bzero(&command, sizeof command);
}

void loadValue(DmrPrivacySide side, uint32_t value) {
    const struct {
        Be16 side;
        Be32 value;
    } command{side, value};
    dsp_Cmd111(command);
}

// Whatever goes wrong, no speech may leave under a header that calls it encrypted. Whoever has
// given up may have asked anew since, and is answered then.
bool txGoesOn(bool accepted) {
    const bool isWanted = self.txBusy && !self.txPending;
    if (accepted && isWanted && dmrConv_KeyMatches(self.tx.name)) return true;
    const auto done = self.txPending ? nullptr : std::exchange(self.txDone, nullptr);
    dsp_Cmd112(DMR_PRIVACY_TRANSMIT);
    step(ABORT);
    if (done) done(false, 0);
    return false;
}

void onValueDrawn(const uint8_t (&data)[64]) {
    Be32 value;
    memcpy(&value, data, sizeof value);
    self.tx.initialisationValue = value;
    if (txGoesOn(true)) step(VALUE_DRAWN);
}

void enterIdle() {
    self.txBusy = self.rxBusy = false;
    if (self.txPending) {
        step(START_TX);
    } else if (self.rxPending) {
        step(START_RX);
    }
}
void drawValue() {
    constexpr DspRequest ONE_RANDOM_VALUE{.what = 4, .count = 1};
    self.txPending = false;
    self.txBusy = true;
    cp_RequestDspData(ONE_RANDOM_VALUE, onValueDrawn);
}
void loadTxKey() { loadKey(DMR_PRIVACY_TRANSMIT, self.tx.name); }
void loadTxValue() { loadValue(DMR_PRIVACY_TRANSMIT, self.tx.initialisationValue); }
void enterTxActive() { std::exchange(self.txDone, nullptr)(true, self.tx.initialisationValue); }
void loadRxKey() {
    self.rxPending = false;
    self.rxBusy = true;
    loadKey(DMR_PRIVACY_RECEIVE, self.rx.name);
}
void loadRxValue() { loadValue(DMR_PRIVACY_RECEIVE, self.rx.initialisationValue); }
void enterRxActive() {
    if (self.rxPending) step(START_RX);  // another header has come meanwhile
}

constexpr MachineAction entered[] = {enterIdle,     drawValue, loadTxKey,   loadTxValue,
                                     enterTxActive, loadRxKey, loadRxValue, enterRxActive};
constexpr uint8_t no = MACHINE_IGNORE;
constexpr uint8_t X = MACHINE_FATAL;
// clang-format off
constexpr uint8_t next[STATES][EVENTS] = {
    // start tx      start rx      drawn         key taken       value taken  new value       tx end  rx end  abort
    {TX_DRAWS_VALUE, RX_LOADS_KEY, X,            X,              X,           X,              no,     no,     no},    // IDLE
    {no,             no,           TX_LOADS_KEY, X,              X,           X,              no,     no,     IDLE},  // TX_DRAWS_VALUE
    {no,             no,           X,            TX_LOADS_VALUE, X,           X,              no,     no,     IDLE},  // TX_LOADS_KEY
    {no,             no,           X,            X,              TX_ACTIVE,   X,              no,     no,     IDLE},  // TX_LOADS_VALUE
    {X,              no,           X,            X,              X,           X,              IDLE,   no,     X},     // TX_ACTIVE
    {no,             no,           X,            RX_LOADS_VALUE, X,           no,             no,     no,     IDLE},  // RX_LOADS_KEY
    {no,             no,           X,            X,              RX_ACTIVE,   no,             no,     no,     IDLE},  // RX_LOADS_VALUE
    {no,             RX_LOADS_KEY, X,            X,              X,           RX_LOADS_VALUE, no,     IDLE,   X},     // RX_ACTIVE
};
// clang-format on
constexpr MachineTable table = machine_Table(next, entered, 0);

struct DspReply {
    Be16 result;
    Be16 error;
};
void onReply(const DspReply& reply, Event taken) {
    if (reply.error != 0) sysErr_FatalStop(reply.result, reply.error);
    if (self.machine.state < RX_LOADS_KEY && self.machine.state != IDLE) {
        if (txGoesOn(reply.result == 1)) step(taken);
    } else if (self.rxBusy) {
        step(taken);
    } else {
        dsp_Cmd112(DMR_PRIVACY_RECEIVE);
        step(ABORT);
    }
}
void dmrConv_OnDspKeyReply(const DspReply& reply) { onReply(reply, KEY_TAKEN); }
void dmrConv_OnDspValueReply(const DspReply& reply) { onReply(reply, VALUE_TAKEN); }

void endSide(DmrPrivacySide side) {
    if (side == DMR_PRIVACY_RECEIVE) self.rxPending = false;
    if (!std::exchange(side == DMR_PRIVACY_RECEIVE ? self.rxBusy : self.txBusy, false)) return;
    dsp_Cmd112(side);
    step(side == DMR_PRIVACY_RECEIVE ? RX_ENDED : TX_ENDED);
}

// --- What the DSP finds in received speech

void tellSlotHandler(bool encrypted, bool hasKey) {
    if (self.slotHandler) self.slotHandler(encrypted, hasKey);
}

struct DspKeyInfo {
    Be16 algorithm;
    Be16 keyId;
    Be32 initialisationValue;
};
void dmrConv_OnRxKeyInfo(const DspKeyInfo& info) {
    const DmrKeyName name{info.keyId, info.algorithm};
    if (self.machine.state != RX_ACTIVE || name != self.rx.name || !dmrConv_KeyMatches(name)) {
        return dmrConv_OnPrivacyHeader(name.keyId, name.algorithm, info.initialisationValue);
    }
    self.rx.initialisationValue = info.initialisationValue;
    tellSlotHandler(true, true);
    step(NEW_VALUE);
}

void dmrConv_OnRxEnd(const Be16&) {
    tellSlotHandler(false, true);
    endSide(DMR_PRIVACY_RECEIVE);
    dmrConv_PrivacyIndicate(true);
}

// Speech of a trunked call waits in a queue, where it may still have to join the call. Its key must
// not overtake it.
template <auto Handler, class Fields>
void behindSpeech(const Fields& fields) {
    if (cp_GetTaskState() != CP_TASK_TRUNKED) return Handler(fields);
    dmrProc_Submit<Handler>(DMR_PROC_VOICE_RECEIVED, 0, fields);
}

constexpr DspEventRow dspEvents[] = {
    dsp_EventFor<87, TASK_ID_CP, dmrConv_OnDspKeyReply>,
    dsp_EventFor<88, TASK_ID_CP, dmrConv_OnDspValueReply>,
    dsp_EventFor<89, TASK_ID_CP, behindSpeech<dmrConv_OnRxKeyInfo, DspKeyInfo>>,
    dsp_EventFor<90, TASK_ID_CP, behindSpeech<dmrConv_OnRxEnd, Be16>>,
};

// --- Settings

struct SettingsFields {
    ParamField table, on, clearRx, clearTx, hearsClear, keyPlace;
};
constexpr SettingsFields ofProfile{
    table_privacy,         privacy_on,         privacy_tellClearReceived,
    privacy_tellClearSent, privacy_hearsClear, privacy_keyPlace};
constexpr SettingsFields ofSystem{
    table_trunkPrivacy,         trunkPrivacy_on,         trunkPrivacy_tellClearReceived,
    trunkPrivacy_tellClearSent, trunkPrivacy_hearsClear, trunkPrivacy_keyPlace};

void readSettings(const SettingsFields& fields, uint16_t record) {
    const auto read = [record](ParamField field) { return paramDb_ReadField(field, record); };
    if (record >= paramDb_RecordCount(fields.table) || !read(fields.on)) return;
    self.settings = {true, read(fields.clearRx) != 0, read(fields.clearTx) != 0,
                     read(fields.hearsClear) != 0};
    dmrConv_SelectKey(static_cast<uint8_t>(read(fields.keyPlace)));
}

// From one analog channel to the next, as a scan goes, there is nothing to tell.
void dmrConv_PrivacyStart(bool withoutPrivacy, RadioChannel channel) {
    if (!std::exchange(self.isDigital, !withoutPrivacy) && withoutPrivacy) return;
    if (!self.machine.table) {
        dsp_Cmd109();
        machine_Start(self.machine, table);
    }
    self.settings = {};
    if (!withoutPrivacy && cp_GetTaskState() == CP_TASK_TRUNKED) {
        readSettings(ofSystem, hunt_FindSystemTableRecord(trunkPrivacy_system, 0));
    } else if (!withoutPrivacy) {
        readSettings(ofProfile, dbGet_Signalling(dbGet_Profile(channel)));
    }
    self.channel = channel;
    self.noticeArmed = true;
    tellSwitch(isSwitchedOn(), false);
    pers_PostFor(REQUESTER_UI, PrivacyOfChannel{.available = self.settings.enabled,
                                                .on = dmrConv_PrivacyActive()});
    dmrConv_PrivacyIndicate(true, true);
}

void startForChannel(RadioChannel channel) {
    dmrConv_PrivacyStart(!dbGet_IsDmrProfile(dbGet_Profile(channel)), channel);
}

void erase(DmrKeyErasure erasure) {
    if (erasure == DMR_ERASE_CURRENT && !self.settings.enabled) return;
    if (!dmrConv_KeyTableCommand(erasure)) return;
    tellEvent(erasure == DMR_ERASE_ALL ? PRIVACY_ALL_KEYS_ERASED : PRIVACY_KEY_ERASED);
    dmrConv_PrivacyIndicate(true);
}

void dmrConv_OnStunKill(StunKillState state) {
    if (state != RADIO_KILLED) return;
    cp_StopAllIfKeyed();
    endSide(DMR_PRIVACY_RECEIVE);
    if (dmrConv_KeyTableCommand(DMR_ERASE_ON_KILL) && dmrConv_PrivacyKeyMissing()) {
        dmrConv_PrivacyIndicate(true, true);
    }
}
void postStunKill(StunKillState state) { osMsg_Call<dmrConv_OnStunKill>(TASK_ID_CP, state); }

}  // namespace

void dmrConv_PrivacyInit() {
    dsp_AddEvents(dspEvents);
    radioSvc_AddStunKillListener(postStunKill);
}

void dmrData_PostPair(bool withoutPrivacy, RadioChannel channel) {
    osMsg_Call<dmrConv_PrivacyStart>(TASK_ID_CP, withoutPrivacy, channel);
}

bool dmrConv_PrivacyActive() { return self.settings.enabled && isSwitchedOn(); }
bool dmrConv_PrivacyHearsClear(bool inNeed) {
    return !dmrConv_PrivacyActive() || self.settings.hearsClear || inNeed;
}
bool dmrConv_PrivacyKeyMissing() { return dmrConv_PrivacyActive() && !dmrConv_CurrentKeyPresent(); }
bool dmrConv_IsSpeechPrivate(bool inNeed) {
    return dmrConv_PrivacyActive() && (!inNeed || dmrConv_CurrentKeyPresent());
}

bool dmrConv_RequestTxKey(uint8_t* keyId, uint8_t* algorithm,
                          void (*done)(bool loaded, uint32_t initialisationValue)) {
    if (!dmrConv_CurrentKeyPresent()) {
        dmrConv_PrivacyIndicate(true, true);
        return false;
    }
    self.tx.name = dmrConv_CurrentKey();
    *keyId = static_cast<uint8_t>(self.tx.name.keyId);
    *algorithm = static_cast<uint8_t>(self.tx.name.algorithm);
    endSide(DMR_PRIVACY_RECEIVE);
    self.txDone = done;
    self.txPending = true;
    step(START_TX);
    return true;
}

void dmrConv_PrivacyTxClear() {
    dmrConv_ClearVoiceNotice(false);
    endSide(DMR_PRIVACY_TRANSMIT);
}

void dmrConv_OnPrivacyHeader(uint16_t keyId, uint32_t algorithm, uint32_t initialisationValue) {
    const DmrKeyName name{keyId, algorithm};
    const bool hasKey = self.settings.enabled && dmrConv_KeyMatches(name);
    const bool isOthers = dmrConv_IsRunning() && !dmrConv_IsInCall();
    dmrConv_PrivacyIndicate(hasKey || !self.settings.enabled || isOthers);
    tellSlotHandler(true, hasKey);
    if (!hasKey) return;
    self.rx = {name, initialisationValue};
    self.rxPending = true;
    step(START_RX);
}

void dmrConv_PrivacyGoesOn() {
    if (self.rxBusy || self.rxPending || !dmrConv_KeyMatches(self.rx.name)) return;
    self.rxPending = true;
    step(START_RX);
}

void dmrConv_SetPrivacySlotHandler(void (*handler)(bool encrypted, bool hasKey)) {
    self.slotHandler = handler;
    // Its key may have come before whoever joins the call late listens.
    if (self.rxBusy || self.rxPending) tellSlotHandler(true, true);
}

void dmrConv_PrivacyEnd(DmrPrivacySide side) {
    endSide(side);
    dmrConv_PrivacyIndicate(true);
    self.noticeArmed = true;
}

void dmrConv_ClearVoiceNotice(bool receiving) {
    dmrConv_PrivacyIndicate(true);
    const bool isWanted = receiving ? self.settings.noticeClearRx : self.settings.noticeClearTx;
    if (isWanted && std::exchange(self.noticeArmed, false)) tellEvent(PRIVACY_CLEAR_SPEECH);
}

void dmrConv_PostPrivacyChannel(RadioChannel channel) {
    osMsg_Call<startForChannel>(TASK_ID_CP, channel);
}
void dmrData_PostModeByte(bool on) { osMsg_Call<dmrConv_SetPrivacyOn>(TASK_ID_CP, on); }
void dmrData_PostModeToggle() { osMsg_Call<toggle>(TASK_ID_CP); }
void dmrConv_PostPrivacyQuery(void (*answer)(bool on)) {
    osMsg_Call<answerQuery>(TASK_ID_CP, answer);
}
void dmrConv_PostEraseCurrentKey() { osMsg_Call<erase>(TASK_ID_CP, DMR_ERASE_CURRENT); }
void dmrConv_PostEraseAllKeys() { osMsg_Call<erase>(TASK_ID_CP, DMR_ERASE_ALL); }
