#include "cp/speaker/accessoryAudio.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "cp/audio/audioOut.h"
#include "cp/speaker/audioArb.h"
#include "cp/transmit/txEngine.h"
#include "hal/dsp/audioRoute.h"
#include "pers/interface/audioMessages.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/stateTable.h"

namespace {

constexpr uint32_t VALUE_WITHOUT_CLIENT = 12;
constexpr uint32_t TX_SOURCE_ACCESSORY = 3;

enum AccState : uint8_t {
    ACC_IDLE,
    ACC_REQUESTING,
    ACC_GRANTED,
    ACC_ACTIVE,
    ACC_STOPPED,
    ACC_CLOSING,
    ACC_STATES,
};
enum AccEvent : uint8_t {
    REGISTER,
    START,
    ACTIVE,
    STOP,
    UNREGISTER,
    CLOSED,
    ACC_EVENTS,
};

enum Place : uint8_t { PLACE_A, PLACE_B };  // for one client each
struct PlaceRow {
    Place place;
    AudioSource source;
    void (*route)(bool on);
    int noCallbackCode;
    int takenCode;
    int noClientCode;
};
struct PlaceState {
    Machine machine;
    AccessoryClient client;
};
struct SpeakerWish {
    TalkAudio outputMode;
    bool altRoute;
    AccessoryClient client;
};

constinit struct {
    PlaceState places[2];
    Place stepping;  // whose machine works

    uint32_t value = VALUE_WITHOUT_CLIENT;
    bool routeEnabled;
    bool routeOn;

    TalkAudio outputMode = AUDIO_OF_RADIO;
    bool altRoute;
    bool playsB;
    bool told;                            // PERS, that the speaker is taken
    BoundedList<SpeakerWish, 2> refused;  // they get place B when its client leaves

    bool accessoryEngaged;
    bool external;
    bool blocked;
} self{};

// --- Routes of the two clients

void accClientA_SetRoute(bool on) {
    if (std::exchange(self.routeOn, on) == on) return;
    if (on) {
        audioRoute_SetTxSourceType(TX_SOURCE_ACCESSORY);
    } else {
        audioRoute_RefreshTransmit();
        audioRoute_AltInputDisable();
        audioRoute_ClearTxSourceType();
    }
    audioRoute_Apply();
}
void routeA(bool on) {
    if (self.routeEnabled) accClientA_SetRoute(on);
}

void tellSpeakerTaken(bool taken) {
    if (std::exchange(self.told, taken) == taken) return;
    SpeakerTakenNotice notice{};
    notice.taken = taken;
    pers_Post(notice);
}
void routeB(bool on) {
    if (std::exchange(self.playsB, on) == on) return;
    tellSpeakerTaken(on && self.outputMode == AUDIO_OF_RADIO);
    if (!on) {
        radioSvc_SetClientMode({});
        return audioRoute_SetDefaultRouting();
    }
    radioSvc_SetClientMode(self.outputMode);
    if (self.altRoute) {
        audioRoute_AltInputReapply();
    } else {
        audioRoute_AltInputMode(1);
    }
}

constexpr PlaceRow rows[] = {
    {PLACE_A, AUDIO_MICROPHONE, routeA, 450, 457, 488},
    {PLACE_B, AUDIO_APPLICATION, routeB, 318, 325, 353},
};
static_assert(table_IsIndexedBy(&PlaceRow::place, rows));

// --- The machine of both

void step(Place place, AccEvent event) {
    self.stepping = place;
    machine_Step(self.places[place].machine, event);
}

const PlaceRow& row() { return rows[self.stepping]; }
void tell(AccessoryNotice notice) { self.places[self.stepping].client(notice); }

template <Place Which>
constexpr AudioClientOps arbiterClient = {
    .start = [](uint32_t) { osMsg_Call<step>(TASK_ID_CP, Which, START); },
    .active = [](uint32_t) { osMsg_Call<step>(TASK_ID_CP, Which, ACTIVE); },
    .stop = [](uint32_t) { osMsg_Call<step>(TASK_ID_CP, Which, STOP); },
};

void enterIdle() {
    if (!std::exchange(self.places[self.stepping].client, nullptr)) return;
    if (self.stepping == PLACE_A) self.value = VALUE_WITHOUT_CLIENT;
    audioArb_SetRequest(row().source, false);
    audioArb_UnregisterClient(row().source);
}
void enterRequesting() {
    const bool isA = self.stepping == PLACE_A;
    audioArb_RegisterClient(row().source, isA ? arbiterClient<PLACE_A> : arbiterClient<PLACE_B>);
    audioArb_SetRequest(row().source, true);
}
void enterGranted() {
    row().route(true);
    tell(ACCESSORY_GRANTED);
}
void enterActive() {
    row().route(true);
    tell(ACCESSORY_ACTIVE);
}
void enterStopped() {
    row().route(false);
    audioArb_PostReleased(row().source);
    tell(ACCESSORY_STOPPED);
}
void enterClosing() {
    row().route(false);
    tell(ACCESSORY_CLOSED);
    step(self.stepping, CLOSED);
}

constexpr MachineAction entered[] = {
    enterIdle, enterRequesting, enterGranted, enterActive, enterStopped, enterClosing,
};

constexpr uint8_t no = MACHINE_IGNORE;
constexpr uint8_t bad = MACHINE_ERROR;
// clang-format off
constexpr uint8_t next[ACC_STATES][ACC_EVENTS] = {
    // register       start        active      stop         unregister   closed
    {ACC_REQUESTING, bad,         bad,        bad,         no,          no},        // idle
    {no,             ACC_GRANTED, bad,        bad,         ACC_IDLE,    no},        // requesting
    {no,             bad,         ACC_ACTIVE, ACC_STOPPED, ACC_CLOSING, no},        // granted
    {no,             bad,         bad,        ACC_STOPPED, ACC_CLOSING, no},        // active
    {no,             ACC_GRANTED, bad,        ACC_STOPPED, ACC_IDLE,    no},        // stopped
    {ACC_REQUESTING, no,          no,         no,          no,          ACC_IDLE},  // closing
};
// clang-format on
constexpr MachineTable tables[] = {machine_Table(next, entered, 178),
                                   machine_Table(next, entered, 151)};

// False: nothing to do for this client any more.
bool take(Place place, AccessoryClient client) {
    PlaceState& state = self.places[place];
    if (!client) {
        sysErr_Record(rows[place].noCallbackCode);
        return false;
    }
    if (!state.client || state.client == client) return true;
    sysErr_Record(rows[place].takenCode);
    client(ACCESSORY_REFUSED);
    return false;
}

void begin(Place place, AccessoryClient client) {
    PlaceState& state = self.places[place];
    self.stepping = place;
    if (!state.machine.table) machine_Start(state.machine, tables[place], ACC_IDLE);
    if (std::exchange(state.client, client) == nullptr) step(place, REGISTER);
}

void leave(Place place, AccessoryClient client) {
    const AccessoryClient present = self.places[place].client;
    if (!client || !present) {
        sysErr_Record(rows[place].noClientCode);
    } else if (client == present) {
        step(place, UNREGISTER);
    } else {
        client(ACCESSORY_NOT_YOURS);
    }
}

// --- Paths without a client

// The way of client A is there again once another one is no longer used.
void leaveTxSource() {
    audioRoute_ClearTxSourceType();
    if (self.routeOn) audioRoute_SetTxSourceType(TX_SOURCE_ACCESSORY);
}

void disengage(bool speechGoesOn) {
    if (!std::exchange(self.accessoryEngaged, false)) return;
    if (!speechGoesOn) audioRoute_SelectReceive();
    audioArb_SetRequest(AUDIO_MICROPHONE, false);
    audioRoute_SetDefaultRouting();
    leaveTxSource();
    audioRoute_Apply();
}

void setRouteConfig(bool enable) { self.routeEnabled = enable; }

void engageIfSpeaking() {
    if (audioOut_IsAccessoryRoute() && !self.external && cp_Path4OrAuxActive()) accPath_Engage();
}

void accRoute_On(TalkAudio outputMode) {
    audioArb_SetRequest(AUDIO_MICROPHONE, true);
    radioSvc_SetClientMode(outputMode);
    audioRoute_AltInputEnable();
    audioRoute_Apply();
}
void accRoute_Off() {
    radioSvc_SetClientMode({});
    audioRoute_AltInputDisable();
    audioRoute_Apply();
    audioArb_SetRequest(AUDIO_MICROPHONE, false);
}

void audioPathClient(AccessoryNotice notice) {
    if (notice == ACCESSORY_GRANTED) audioOut_SetForceInternal(true);
    if (notice == ACCESSORY_STOPPED || notice == ACCESSORY_CLOSED) audioOut_SetForceInternal(false);
}

void setBlocked(bool blocked) { self.blocked = blocked; }

void forgetWish(AccessoryClient client) {
    auto& refused = self.refused;
    refused.count -= std::ranges::remove(refused, client, &SpeakerWish::client).size();
}
void serveNext() {
    if (self.places[PLACE_B].client || self.refused.empty()) return;
    const SpeakerWish wish = self.refused[0];
    accClientB_Register(wish.outputMode, wish.altRoute, wish.client);
}

}  // namespace

void accClientA_Register(uint32_t value, AccessoryClient client) {
    if (!take(PLACE_A, client)) return;
    self.value = value;
    begin(PLACE_A, client);
}
void accClientA_Unregister(AccessoryClient client) { leave(PLACE_A, client); }
uint32_t accClientA_Value() { return self.value; }
void accClientA_PostRouteConfig(bool enable) { osMsg_Call<setRouteConfig>(TASK_ID_CP, enable); }
void accClientA_PostSetRoute(bool on) { osMsg_Call<accClientA_SetRoute>(TASK_ID_CP, on); }

void accClientB_Register(TalkAudio outputMode, bool altRoute, AccessoryClient client) {
    forgetWish(client);
    if (!take(PLACE_B, client)) {
        if (client) self.refused.add({outputMode, altRoute, client});
        return;
    }
    if (self.playsB && outputMode != self.outputMode) radioSvc_SetClientMode(outputMode);
    self.outputMode = outputMode;
    self.altRoute = altRoute;
    begin(PLACE_B, client);
}
// Whoever is told to give it back does so, whether he has it or not.
void accClientB_Unregister(AccessoryClient client) {
    forgetWish(client);
    if (self.places[PLACE_B].client) leave(PLACE_B, client);
    if (!self.refused.empty()) osMsg_Call<serveNext>(TASK_ID_CP);  // behind the arbiter
}

void audioPathClient_Request(bool on) {
    if (on) {
        accClientB_Register(AUDIO_OF_RADIO, false, audioPathClient);
    } else {
        accClientB_Unregister(audioPathClient);
    }
}

void accPath_Engage() {
    if (std::exchange(self.accessoryEngaged, true)) return;
    audioRoute_SelectTransmit();
    audioArb_SetRequest(AUDIO_MICROPHONE, true);
    audioRoute_SetTxSourceType(TX_SOURCE_ACCESSORY);
    audioRoute_Apply();
}
void accPath_Disengage() { disengage(false); }
void accPath_PostDisengage() { osMsg_PostCall(TASK_ID_CP, accPath_Disengage); }
void accPath_PostEngageCheck() { osMsg_PostCall(TASK_ID_CP, engageIfSpeaking); }

void accPath_SelectExternal(ExternalAudio source) {
    constexpr uint32_t txSources[] = {0, 1, 2, 4};
    if (self.blocked) return;
    disengage(cp_Path4OrAuxActive());
    self.external = true;
    audioArb_SetRequest(AUDIO_SIDETONE, true);
    if (source < std::size(txSources)) audioRoute_SetTxSourceType(txSources[source]);
    audioRoute_Apply();
}
void accPath_ReleaseExternal() {
    if (!std::exchange(self.external, false)) return;
    audioArb_SetRequest(AUDIO_SIDETONE, false);
    leaveTxSource();
    audioRoute_Apply();
}
void accPath_SetExternalFlag() { self.external = true; }
bool accPath_ExternalFlag() { return self.external; }
void accPath_PostBlock() { osMsg_Call<setBlocked>(TASK_ID_CP, true); }
void accPath_PostUnblock() { osMsg_Call<setBlocked>(TASK_ID_CP, false); }

void accRoute_PostOn(TalkAudio outputMode) { osMsg_Call<accRoute_On>(TASK_ID_CP, outputMode); }
void accRoute_PostOff() { osMsg_Call<accRoute_Off>(TASK_ID_CP); }
