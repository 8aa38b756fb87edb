#include "sim/testing/simSignalling.h"

#include <gtest/gtest.h>

#include <utility>

#include "pers/interface/dialMessages.h"
#include "sim/sim.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dial.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

constexpr uint32_t SETTLE_MS = 20;

struct {
    SimSignalling behaviour;
    std::string asked;
    std::string settings;
    std::string told;
    TrunkOutcome outcome;
} self;

std::string number(unsigned value) { return std::to_string(value) + " "; }

std::string words(TrunkAddress address) {
    if (address.scheme == TRUNK_SCHEME_LONG) return number(address.value);
    const TrunkAddressParts parts = trunkAddr_Split(address);
    return std::to_string(parts.prefix) + "/" + number(parts.ident);
}

std::string words(const TrunkAddressBlock& party, uint16_t flags) {
    std::string text;
    if (party.form == TRUNK_FORM_ADDRESS) text = words(party.address);
    if (party.form == TRUNK_FORM_EXTENSION) text = "extension " + number(party.extension);
    if (party.form == TRUNK_FORM_PSTN || party.form == TRUNK_FORM_PABX) {
        for (size_t i = 0; i < party.digitCount; i++) text += std::to_string(party.digit(i));
        text += " ";
    }
    char hex[16];
    snprintf(hex, sizeof hex, "flags %X ", flags);
    return flags != 0 ? text + hex : text;
}

void begin(const std::string& request) {
    self.asked += request;
    if (self.behaviour.begins) hunt_SendCallMgrEvent(TRUNK_EVENT_SETUP);
}

void clear(const char* order) {
    self.asked += order;
    if (!self.behaviour.clears) return;
    const bool isConnected = callPhase_IsConnected(tcfg_GetCallPhase());
    hunt_SendCallMgrEvent(isConnected ? TRUNK_EVENT_CLEARED : TRUNK_EVENT_CANCELLED);
}

constexpr SignallingOps ops = {
    .call = [](auto& call) { begin("call " + words(call.calledAddress, call.callFlags)); },
    .callWithOption =
        [](auto& call) { begin("data call " + words(call.calledAddress, call.callFlags)); },
    .incomingBusy =
        [](bool isFree) {
            if (isFree) return clear("decline ");
            self.asked += "answer ";
        },
    .clear = [] { clear("clear "); },
    .shortData =
        [](auto& text) {
            begin("data " + words(text.calledAddress, text.callFlags) + "of " +
                  number(text.dataBlock.dataLength));
        },
    .status =
        [](auto& status) {
            begin("status " + number(status.statusNumber) + "to " +
                  words(status.calledAddress, status.callFlags));
        },
    .storedAddress = [](auto& request) { begin("call back " + words(request.address)); },
    .dataWithValue = [](auto&) { begin("groups "); },
    .serviceRequest =
        [](auto& request) {
            begin(request.noAddress ? "undivert "
                                    : "divert " + words(request.calledAddress, request.callFlags));
        },
    .serviceOptions = [](uint8_t) { begin("undivert others "); },
    .setting = [](auto& setting) { self.asked += "channel " + number(setting.settingValue); },
    .serviceFlag =
        [](bool on, uint8_t bits) { self.settings += (on ? "flags +" : "flags -") + number(bits); },
    .serviceMode = [](uint8_t mode) { self.settings += "mode " + number(mode); },
    .indicationFlags = [](uint8_t bits) { self.settings += "full " + number(bits); },
    .modeFlag = [](uint32_t flag) { self.settings += "flag " + number(flag); },
    .key = [](TrunkKey key) { self.asked += key == TRUNK_KEY_DOWN ? "down " : "up "; },
    .clearOther = [] { clear("time over "); },
    .dtmfKeyDown = [](uint8_t key) { self.asked += std::string("tone ") + char(key) + " "; },
    .dtmfKeyUp = [] { self.asked += "tone over "; },
};

constexpr SignallingGasOps gasOps = {
    .encode = [](const GasRequest&, TrunkDataBlock*) { return true; },
    .capacity = []() -> uint8_t { return TRUNK_GROUP_SET_SIZE; },
};

void tellService(ChannelServiceLevel level, bool reachesNetwork) {
    hunt_SendChannelStatus({.channel = 5,
                            .levelDbm = -80,
                            .serviceLevel = level,
                            .systemNumber = 0x1234,
                            .channelAllowed = reachesNetwork,
                            .refresh = true});
}

void start(const SignallingStartParams& params) {
    self.behaviour.params = params;
    if (!self.behaviour.starts) return;
    callMgr_PostStartRecord(self.behaviour.record);
    tellService(CHANNEL_SERVICE_FULL, true);
}

void stop(SignallingStop) {
    self.asked += "stop ";
    callMgr_PostStopConfirm();
}

void dial(const char* text) {
    self.outcome = callMgr_DialFromUser(text, false, {.requester = REQUESTER_UI});
}

void overhear(const TaskMessageBody& body) {
    constexpr const char* outgoing[] = {"started",
                                        "queued",
                                        "ringing",
                                        "cancelling",
                                        "diverted",
                                        "aborted",
                                        "cleared",
                                        "cancelled",
                                        "in his queue",
                                        "busy",
                                        "failed",
                                        "unavailable",
                                        "unobtainable",
                                        "not supported",
                                        "data sent",
                                        "status sent",
                                        "will call back",
                                        "diversion set",
                                        "diversion cancelled",
                                        "diversions cancelled",
                                        "no service"};
    constexpr const char* incoming[] = {"rings",     "announced", "no channel", "lost",
                                        "withdrawn", "answered",  "queued"};
    constexpr const char* connected[] = {"connected", "connected", "ended", "moved", "timed out"};
    const auto note = [](const char* words) { self.told += std::string(words) + " "; };
    if (const auto* call = sim_As<TrunkOutgoingNotice>(body)) note(outgoing[call->status - 1]);
    if (const auto* call = sim_As<TrunkIncomingNotice>(body)) note(incoming[call->status - 1]);
    if (const auto* call = sim_As<TrunkConnectedNotice>(body)) note(connected[call->status - 1]);
    if (const auto* answer = sim_As<DialAnswer>(body))
        self.told += "answer " + number(answer->result);
}

}  // namespace

SimSignalling& simSignalling() { return self.behaviour; }

void simSignalling_Install(SimSystem system) {
    const bool isMpt = system == SIM_MPT;
    const uint32_t dataBits = isMpt ? 704 : 368;
    self.behaviour = {
        .record = {.optionCalls = true,
                   .rawDataLimit = dataBits,
                   .dataLimit = dataBits,
                   .maxStatus = static_cast<uint8_t>(isMpt ? 31 : 127),
                   .reservedStatusB = 31,
                   .diversionOptions = DIVERT_DIAL_CODES | DIVERT_SPEECH | DIVERT_DATA,
                   .opsA = &self.behaviour.ops,
                   .opsC = &gasOps,
                   .notifier = stop},
        .ops = ops};
    callMgr_SetSignallingStart(start);
}

void simSignalling_Run(SimSystem system, const std::function<void()>& test,
                       const std::function<void(Personality& pages)>& change) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, system);
    if (change) change(pages);
    simSignalling_Install(system);
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        sim_NewErrors();
        sim_OverhearPers(overhear);
        test();
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}

std::string simSignalling_Asked() { return std::exchange(self.asked, ""); }
std::string simSignalling_Settings() { return std::exchange(self.settings, ""); }
std::string simSignalling_Told() { return std::exchange(self.told, ""); }

void simSignalling_Say(std::initializer_list<TrunkEvent> events) {
    for (const TrunkEvent event : events) hunt_SendCallMgrEvent(event);
    sim_RunFor(SETTLE_MS);
}

void simSignalling_Service(ChannelServiceLevel level, bool reachesNetwork) {
    tellService(level, reachesNetwork);
    sim_RunFor(SETTLE_MS);
}

void simSignalling_Ring(TrunkAddress caller, uint16_t callFlags) {
    hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
    hunt_SendCallMgrRecord({.holdsRadio = true,
                            .caller = trunkAddr_Block(caller),
                            .flags = callFlags,
                            .progress = INCOMING_RINGS});
    sim_RunFor(SETTLE_MS);
}

void simSignalling_JoinGroup(TrunkAddress caller, TrunkAddress group, uint16_t callFlags) {
    hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
    hunt_SendCallMgrRecord({.holdsRadio = true,
                            .caller = trunkAddr_Block(caller),
                            .secondParty = group,
                            .flags = static_cast<uint16_t>(callFlags | TRUNK_FLAG_GROUP),
                            .progress = INCOMING_CONNECTED});
    simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_MAY_TALK});
}

TrunkOutcome simSignalling_Dial(const char* text) {
    osMsg_Call<dial>(TASK_ID_PERS, text);
    sim_RunFor(SETTLE_MS);
    return self.outcome;
}
