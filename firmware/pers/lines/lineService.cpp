#include "pers/lines/lineService.h"

#include <algorithm>

#include "cp/speaker/rxUnmute.h"
#include "hal/board/ioLine.h"
#include "hal/power/standby.h"
#include "hal/serial/uart.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/interface/keyMessages.h"
#include "pers/lines/alertPattern.h"
#include "pers/lines/inputFunctions.h"
#include "pers/lines/outputFunctions.h"
#include "pers/lines/selectionLines.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "settings/controls.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t FIRST_ID = 18, LAST_ID = 39;
constexpr int ERROR_REMOTE_LINE = 376, ERROR_LINE_LEFT_OUT = 465;

struct Line {
    bool isListed;
    InputFunction function;  // none: it is no input that is followed
    uint16_t parameters[2];
    uint32_t linkedOutput;
    bool isActive;
    bool isToldActive;  // not while it is still down from before the start, say
    uint32_t changes;
};

enum PairState : uint8_t { PAIR_OFF, PAIR_STANDS_BY, PAIR_PLAYS };

constinit struct {
    Line lines[LAST_ID - FIRST_ID + 1];
    RemoteLineSetting remoteInput;  // line 0: there is none
    void (*changeHook)();
    bool isPairWanted;
} self{};

bool isId(uint32_t id) { return id >= FIRST_ID && id <= LAST_ID; }

Line& lineOf(uint32_t id) {
    if (!isId(id)) sysErr_FatalStop(id, LAST_ID);
    return self.lines[id - FIRST_ID];
}

bool isBoardInput(uint32_t id) {
    return lineOf(id).function != INPUT_FN_NONE && ioLine_IsSystemLineId(id);
}

// --- The table

bool loadInput(uint32_t id, uint16_t record) {
    const auto function = static_cast<InputFunction>(paramDb_ReadField(ioLine_function, record));
    const uint32_t level = paramDb_ReadField(ioLine_activeLevel, record);
    const auto debounceMs = static_cast<uint8_t>(paramDb_ReadField(ioLine_debounceMs, record));
    if (function == INPUT_FN_NONE) return true;
    if (function >= INPUT_FN_COUNT) return false;
    if (ioLine_IsSystemLineId(id)) {
        const uint32_t line = ioLine_FromSystemLineId(id);
        if (line == IO_LINE_IGNITION || line == IO_LINE_ACCESSORY ||
            ioLine_OpenInput(line, level, debounceMs, IO_LINE_REPORT_LATE) != IO_LINE_OK) {
            return false;
        }
    } else {
        if (self.remoteInput.line != 0) return false;
        self.remoteInput = {.line = id, .activeLevel = level, .debounceMs = debounceMs};
    }
    Line& input = lineOf(id);
    input.function = function;
    input.parameters[0] = static_cast<uint16_t>(paramDb_ReadField(ioLine_parameter1, record));
    input.parameters[1] = static_cast<uint16_t>(paramDb_ReadField(ioLine_parameter2, record));
    input.linkedOutput = paramDb_ReadField(ioLine_mirror, record);
    return true;
}

bool load(uint32_t id, uint16_t record) {
    if (!isId(id) || lineOf(id).isListed) return false;
    lineOf(id).isListed = true;
    switch (paramDb_ReadField(ioLine_direction, record)) {
        case IO_LINE_DIRECTION_INPUT:
            return loadInput(id, record);
        case IO_LINE_DIRECTION_OUTPUT:
            return outFn_LoadLine(id, record);
    }
    return true;
}

void loadTable() {
    for (uint16_t record = 0; record < paramDb_RecordCount(table_ioLine); record++) {
        const uint32_t id = paramDb_ReadField(ioLine_line, record);
        if (id != 0 && !load(id, record)) sysErr_Record(ERROR_LINE_LEFT_OUT, id, record);
    }
}

// --- Inputs

void report(uint32_t id, bool active) {
    Line& line = lineOf(id);
    line.isToldActive = active;
    if (line.function != INPUT_FN_NONE) {
        osMsg_Send(TASK_ID_PERS,
                   InputFunctionEvent{.function = line.function,
                                      .active = active,
                                      .parameters = {line.parameters[0], line.parameters[1]}});
    }
    ioFn_NoteChange(id);
}

void follow(uint32_t id, bool active) {
    lineOf(id).isActive = active;
    outFn_DriveLine(lineOf(id).linkedOutput, active);
}

// A contact that has bounced back to where it was hasn't changed.
void onChange(uint32_t id, bool active) {
    if (active == lineOf(id).isActive) return;
    follow(id, active);
    report(id, active);
}

void postChange(uint32_t line, bool active) {
    osMsg_Call<onChange>(TASK_ID_PERS, ioLine_ToSystemLineId(line), active);
}

void startInput(uint32_t id) {
    const uint32_t line = ioLine_FromSystemLineId(id);
    if (ioLine_SetCallback(line, postChange) != IO_LINE_OK) sysErr_FatalStop(id);
    follow(id, ioLine_IsActive(line));
    if (inFn_CountsAtStart(lineOf(id).function)) report(id, lineOf(id).isActive);
}

void onRemoteInput(const RemoteInputChange& change) {
    if (isId(change.line)) return onChange(change.line, change.state == 1);
    sysErr_Record(ERROR_REMOTE_LINE, change.line);
}

// Kept while the radio is off.
uint8_t& answeredButtons() { return osTask_PersistRecord().answeredButtons; }

InputLine findWakeLine(uint32_t function) {
    return ioFn_FindLineByFunction(static_cast<InputFunction>(function));
}
constexpr StandbyLineOps wakeLines = {
    .isAssigned = [](uint32_t function) { return findWakeLine(function).id != 0; },
    .isActive =
        [](uint32_t function) {
            if (function == INPUT_FN_EMERGENCY) return ioFn_FindCallForHelp().isActive;
            return findWakeLine(function).isActive;
        },
};

// --- The pair. On this board it has no pins.

void setPair(PairState state) {
    constexpr uint32_t LINE_PLAYS = 14, LINE_POWER = 20;
    (void)ioLine_Drive(LINE_POWER, state != PAIR_OFF);
    (void)ioLine_Drive(LINE_PLAYS, state == PAIR_PLAYS);
}

void onSpeaker(const TaskMessageBody& notice) {
    if (self.isPairWanted) setPair(notice.id == NOTICE_SPEAKER_ON ? PAIR_PLAYS : PAIR_STANDS_BY);
}

// --- The rest

void onHeard(bool heard) {
    if (sysman_IsNormalOperation()) outFn_Set(OUTPUT_FN_HEARD, heard, false, false);
}

void onTransmitter(const TransmitNotice& notice) {
    if (notice.on <= 1) selLine_SetHold(notice.on == 1);
}

void setChangeHook(void (*hook)()) { self.changeHook = hook; }

constexpr MsgRow messages[] = {
    on<TransmitNotice::ID, onTransmitter>,     on<RemoteInputChange::ID, onRemoteInput>,
    on<InputFunctionEvent::ID, inFn_Dispatch>, on<NOTICE_SPEAKER_ON, onSpeaker>,
    on<NOTICE_SPEAKER_OFF, onSpeaker>,
};

}  // namespace

void ioFn_Init() {
    loadTable();
    outFn_Init();
    selLine_Init();
    inFn_Init();
    alert_Init();
    standby_SetLineOps(&wakeLines);
    uart_SetFlowLines(ioLine_FromSystemLineId(ioFn_FindLineByFunction(INPUT_FN_CTS).id),
                      ioLine_FromSystemLineId(outFn_GetLine(OUTPUT_FN_RTS)));
    rxUnmute_AddListener([](bool heard) { osMsg_Call<onHeard>(TASK_ID_PERS, heard); });
}

void ioFn_StartInputs() {
    if (self.remoteInput.line != 0) pers_PostFor(REQUESTER_LINES, self.remoteInput);
    for (uint32_t id = FIRST_ID; id <= LAST_ID; id++) {
        // CTS is the serial port's own to follow.
        if (isBoardInput(id) && lineOf(id).function != INPUT_FN_CTS) startInput(id);
    }
}

void ioFn_StartEmergencyInputs() {
    for (uint32_t id = FIRST_ID; id <= LAST_ID; id++) {
        if (isBoardInput(id) && lineOf(id).function == INPUT_FN_EMERGENCY) startInput(id);
    }
}

void ioFn_OnPersMessage(const TaskMessageBody& body) {
    osMsg_Dispatch<messages>(body);
    outFn_OnEvent(body);
}

InputLine ioFn_FindLineByFunction(InputFunction function) {
    InputLine first{};
    for (uint32_t id = FIRST_ID; id <= LAST_ID; id++) {
        if (lineOf(id).function != function) continue;
        const InputLine line{id, lineOf(id).parameters[0], ioFn_IsInputActive(id)};
        if (line.isActive) return line;
        if (first.id == 0) first = line;
    }
    return first;
}

InputLine ioFn_FindCallForHelp() {
    uint8_t& answered = answeredButtons();
    uint8_t held = 0;
    InputLine last{};
    for (uint32_t id = FIRST_ID; id <= LAST_ID; id++) {
        const Line& line = lineOf(id);
        const bool calls =
            line.function == INPUT_FN_EMERGENCY && line.parameters[0] != LINE_CANCELS;
        if (!calls || !ioFn_IsInputActive(id)) continue;
        last = {id, line.parameters[0], true};
        held++;
    }
    answered = std::min(answered, held);
    return held > answered ? last : InputLine{};
}

void ioFn_SetCallsAnswered(bool areAnswered) {
    answeredButtons() = areAnswered ? UINT8_MAX : 0;
    (void)ioFn_FindCallForHelp();  // leaves as many as are down
}

uint32_t ioFn_CountActive(uint32_t function) {
    return static_cast<uint32_t>(std::ranges::count_if(self.lines, [function](const Line& line) {
        return line.function == function && line.isToldActive;
    }));
}

bool ioFn_IsInputActive(uint32_t id) {
    if (!isId(id)) return false;
    return isBoardInput(id) ? ioLine_IsActive(ioLine_FromSystemLineId(id)) : lineOf(id).isActive;
}

void ioFn_NoteChange(uint32_t id) {
    lineOf(id).changes++;
    if (self.changeHook != nullptr) self.changeHook();
}
uint32_t ioFn_ChangeCount(uint32_t id) { return lineOf(id).changes; }
void ioFn_PostSetChangeHook(void (*hook)()) { osMsg_Call<setChangeHook>(TASK_ID_PERS, hook); }

void outPair_Sync(bool isWanted, bool argument) {
    if (self.isPairWanted == isWanted) return;
    self.isPairWanted = isWanted;
    if (!isWanted) setPair(PAIR_OFF);
    pers_PostFor({baseLib_OwnUnitAddress(), 2},
                 OutputPairNotice{.subject = 1, .isOn = isWanted, .argument = !argument});
}
