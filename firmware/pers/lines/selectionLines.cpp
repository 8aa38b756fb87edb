#include "pers/lines/selectionLines.h"

#include "cp/channel/presentChannel.h"
#include "pers/channel/userChannel.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "pers/interface/modeMessages.h"
#include "pers/lines/inputFunctions.h"
#include "pers/lines/lineService.h"
#include "pers/talk/talkKeys.h"
#include "platform/osTimer.h"
#include "settings/controls.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t STEADY_MS = 200;
constexpr uint16_t CODE_LINES = 5;
constexpr uint8_t CODE = (1 << CODE_LINES) - 1, RECALL = 1 << CODE_LINES;  // in what is kept
// Others may hold the channel. A step is then refused, like a choice of the serial port's host; a
// selector stays where it is, so its choice waits.
constexpr Requester SELECTOR = {REQUESTER_LINES.unit, 0};
constexpr int ERROR_NO_CHANNEL = 176, ERROR_CODE_KIND = 281;

constinit struct {
    uint8_t code;
    bool isPending;
    bool isHeld;
    bool isSuspended;
    bool isSettling;  // until the channel has been asked for
    bool isAwaited;   // by a talk key
    SoftTimer* steady;
} self{};

bool canBeChosen(ChannelEntry entry) {
    return pers_IsChannelIndexValid(entry) && !dbGet_IsEntryHidden(entry);
}

// False: there is no such channel, and the radio needs another one.
bool select(ChannelEntry entry, Requester requester = REQUESTER_LINES) {
    if (sysman_IsNormalOperation() && !canBeChosen(entry)) {
        sysErr_Record(ERROR_NO_CHANNEL, entry);
        return false;
    }
    pers_PostFor(requester, ChannelRequest{.entry = entry});
    return true;
}

// --- The code

uint8_t readCode() {
    uint8_t code = 0;
    for (uint16_t bit = 0; bit < CODE_LINES && bit < paramDb_RecordCount(table_selectorLine);
         bit++) {
        if (ioFn_IsInputActive(paramDb_ReadField(selectorLine_line, bit))) code |= 1 << bit;
    }
    return code;
}

uint32_t kindOfCode() {
    if (self.code >= paramDb_RecordCount(table_selectorCode)) return SELECTOR_CODE_KIND_NONE;
    return paramDb_ReadField(selectorCode_kind, self.code);
}

uint8_t valueOfCode() {
    return static_cast<uint8_t>(paramDb_ReadField(selectorCode_value, self.code));
}

void tellWhetherChosen(bool isChosen) {
    if (!paramDb_ReadField(selectorInput_on)) return;
    pers_PostFor(REQUESTER_LINES, UnitNotice{.subject = UNIT_CHOOSES_BY_LINE,
                                             .secondValue = isChosen ? UNIT_BEGINS : UNIT_ENDS});
}

uint8_t readLines() {
    const bool recalls = ioFn_FindLineByFunction(INPUT_FN_CHANNEL_RECALL).isActive;
    return static_cast<uint8_t>(readCode() | (recalls ? RECALL : 0));
}

// Since the radio last came to a channel.
bool haveLinesChanged(uint8_t which) {
    uint8_t before;
    const bool isKnown = persStore_ReadItem(PERS_ITEM_SELECTION_LINES, &before, sizeof before);
    return !isKnown || ((before ^ readLines()) & which) != 0;
}

// An engine start leaves the radio where it was, unless somebody has turned a switch meanwhile.
bool countsAtStart(uint8_t which) { return !sysman_GoesOn() || haveLinesChanged(which); }

bool apply() {
    self.isPending = false;
    switch (kindOfCode()) {
        case SELECTOR_CODE_KIND_NONE:
            tellWhetherChosen(false);
            return false;
        case SELECTOR_CODE_KIND_CHANNEL_ENTRY:
            self.isPending =
                self.isHeld || self.isSuspended || sysman_IsInEmergency() || inFn_HelpGoesOn();
            if (self.isPending) return false;
            tellWhetherChosen(true);
            return select(ChannelEntry{valueOfCode()}, SELECTOR);
        case SELECTOR_CODE_KIND_REPORT:
            tellWhetherChosen(false);
            osMsg_Send(TASK_ID_PERS, CallLevelChange{.channel = radioSvc_QueryProviderValue16(),
                                                     .level = valueOfCode()});
            return false;
    }
    sysErr_Record(ERROR_CODE_KIND, self.code, kindOfCode());
    return false;
}

// Behind the request for the channel, so that no talk key comes before that.
void endSettling() {
    if (osTimer_IsRunning(self.steady)) return;
    self.isSettling = self.isAwaited = false;
    linkSlot_Replay();
}

void applyIfSteady() {
    if (osTimer_IsRunning(self.steady)) return;
    apply();
    osMsg_Call<endSettling>(TASK_ID_PERS);
}

// --- Steps along the ring of the zone

bool isUsable(uint16_t item) {
    if (paramDb_ReadField(listItem_kind, item) != LIST_ITEM_KIND_CHANNEL) return false;
    return canBeChosen(ChannelEntry(paramDb_ReadField(listItem_value, item)));
}

void step(ParamField link) {
    const ChannelEntry entry = pers_GetUserChannel();
    if (entry >= paramDb_RecordCount(table_channelEntry)) return;
    const uint16_t items = paramDb_RecordCount(table_listItem);
    const auto first =
        static_cast<uint16_t>(paramDb_ReadField(listItem_value, dbGet_ZoneOfEntry(entry)));
    auto item = static_cast<uint16_t>(paramDb_ReadField(channelEntry_name, entry));
    for (uint16_t steps = 0; steps < items && item < items;
         steps++) {  // also if the ring is broken
        item = static_cast<uint16_t>(paramDb_ReadField(link, item));
        if (item == 0) item = first;
        if (item >= items || !isUsable(item)) continue;
        select(ChannelEntry(paramDb_ReadField(listItem_value, item)));
        return;
    }
}

}  // namespace

void selLine_Init() {
    self.steady = osTimer_CreateFunction([] { osMsg_Call<applyIfSteady>(TASK_ID_PERS); });
}

void selLine_OnInput(const InputFunctionEvent&) {
    const uint8_t code = readCode();
    if (code == self.code) return;
    self.code = code;
    // With a loose contact the code never stands still, and nobody could talk.
    if (self.isAwaited) return;
    osTimer_Start(self.steady, STEADY_MS);
    self.isSettling = true;
}

bool selLine_KeyWaits() {
    self.isAwaited = self.isSettling;
    return self.isAwaited;
}

bool selLine_Restart() {
    self.code = readCode();
    const bool choosesChannel = kindOfCode() == SELECTOR_CODE_KIND_CHANNEL_ENTRY;
    return countsAtStart(CODE) && choosesChannel && apply();
}

void selLine_OnChannel() {
    if (self.isPending || self.isSettling) return;
    if (!haveLinesChanged(CODE | RECALL)) return;
    const uint8_t lines = readLines();
    persStore_SaveItem(PERS_ITEM_SELECTION_LINES, &lines, sizeof lines);
}

bool selLine_CurrentValue(ChannelEntry* entry) {
    if (kindOfCode() != SELECTOR_CODE_KIND_CHANNEL_ENTRY) return false;
    *entry = ChannelEntry{valueOfCode()};
    return true;
}

void selLine_SetHold(bool isHeld) {
    self.isHeld = isHeld;
    if (self.isPending) applyIfSteady();
}

void selLine_OnEmergencyOver() { selLine_SetHold(self.isHeld); }

void selLine_Suspend() { self.isSuspended = true; }
void selLine_Resume() {
    self.isSuspended = false;
    selLine_SetHold(self.isHeld);
}
bool selLine_IsSuspended() { return self.isSuspended; }

void chStep_OnDown(const InputFunctionEvent& event) {
    if (event.active) step(listItem_previous);
}
void chStep_OnUp(const InputFunctionEvent& event) {
    if (event.active) step(listItem_next);
}
void chStep_OnRecall(const InputFunctionEvent& event) {
    if (event.active) select(ChannelEntry{event.parameters[0]});
}

bool chStep_RecallIfActive() {
    const InputLine line = ioFn_FindLineByFunction(INPUT_FN_CHANNEL_RECALL);
    return line.isActive && countsAtStart(RECALL) && select(ChannelEntry{line.parameter});
}
