#include "hal/controls/boardInputs.h"

#include "hal/board/boardPorts.h"
#include "hal/board/ioLine.h"
#include "hal/controls/accessory.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/kernel.h"
#include "platform/mutexLock.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t UNWIRED = 0xFFFFFFFF;

// The input word is gathered from three sources, each with bits of its own.
enum WordBits : uint32_t {
    BITS_PORT = 0x003F7FFF,
    BIT_KEY_A = 0x20000000,
    BIT_KEY_B = 0x40000000,
    BITS_ACCESSORY = BIT_KEY_A | BIT_KEY_B,
    BIT_LINE_ACTIVE = 0x08000000,
    BIT_LINE_INACTIVE = 0x10000000,
    BITS_LINE = BIT_LINE_ACTIVE | BIT_LINE_INACTIVE,
};

struct InputRow {
    uint8_t input;
    uint32_t mask;
    uint8_t code;  // in test reports
};
constexpr InputRow inputs[] = {
    {0, UNWIRED, 255},          {1, 0x00000020, 40},  {2, 0x00000040, 30},
    {3, 0x00000080, 31},        {4, 0x00000100, 32},  {5, 0x00000200, 33},
    {6, 0x00000400, 34},        {7, 0x00000800, 35},  {8, 0x00001000, 36},
    {9, 0x00002000, 37},        {10, 0x00004000, 38}, {11, 0x00100000, 39},
    {12, 0x00200000, 41},       {13, 0x00010000, 12}, {14, 0x00020000, 13},
    {15, 0x00040000, 14},       {16, 0x00080000, 15}, {17, 0x00000002, 16},
    {18, 0x00000004, 17},       {19, 0x00000008, 18}, {20, 0x00000010, 19},
    {21, BIT_KEY_A, 20},        {22, BIT_KEY_B, 21},  {23, 0x00000001, 25},
    {24, UNWIRED, 61},          {25, UNWIRED, 50},    {26, BIT_LINE_ACTIVE, 2},
    {27, BIT_LINE_INACTIVE, 1}, {28, UNWIRED, 70},    {29, UNWIRED, 71},
};
static_assert(table_IsIndexedBy(&InputRow::input, inputs));
static_assert(sizeof inputs / sizeof inputs[0] == INPUT_COUNT);

struct SelectorRow {
    SelectorChannel channel;
    uint8_t positions;
    bool endless;
};
constexpr SelectorRow selectorRows[] = {
    {SELECTOR_ROTARY, 16, true},
    {SELECTOR_SWITCH, 3, false},
    {SELECTOR_SPARE, 0, false},
};
static_assert(table_IsIndexedBy(&SelectorRow::channel, selectorRows));
constexpr uint32_t SELECTOR_QUIET_MS = 250;

struct Selector {
    uint8_t position;  // from 1
    uint8_t reported;  // 0: report whatever it is
    int8_t turns;      // past the end, not yet reported
    SoftTimer* quiet;
};

constexpr uint32_t TEST_REPORT_ID = 256;

constinit struct {
    bool initialised;
    KernelMutex mutex;
    uint32_t word;
    uint32_t port;
    uint32_t accessory;
    uint32_t line;
    uint32_t changesOnTheWay;  // to PERS, which applies them in their order
    InputListener listener;

    KernelMutex selectorMutex;
    Selector selectors[SELECTOR_COUNT];
    SelectorListener selectorListener;

    bool reportsToConsole;  // the listeners wait meanwhile
    InputListener keptListener;
    SelectorListener keptSelectorListener;
} self{};

// --- Inputs

uint32_t combine() {
    if (self.port & ~BITS_PORT) sysErr_Record(182, self.port);
    if (self.accessory & ~BITS_ACCESSORY) sysErr_Record(183, self.accessory);
    if (self.line & ~BITS_LINE) sysErr_Record(184, self.line);
    return self.port | self.accessory | self.line;
}

// With the mutex held.
void apply(uint32_t word) {
    uint32_t changed = self.word ^ word;
    self.word = word;
    if (self.listener == nullptr) return;
    for (const InputRow& row : inputs) {
        if (changed == 0) return;
        if ((changed & row.mask) != row.mask) continue;
        const bool active = (word & row.mask) == 0;
        self.listener(row.input, active);
        changed &= ~row.mask;
    }
}

void merge(uint32_t mask, uint32_t value) {  // in PERS
    if (self.initialised) {
        if (mask == 0) sysErr_Record(232);
        const MutexLock lock(self.mutex);
        apply((self.word & ~mask) | (value & mask));
    } else {
        sysErr_Record(231);
    }
    const SchedulerLock lock;
    self.changesOnTheWay--;
}

void postMerge(uint32_t mask, uint32_t value) {
    const SchedulerLock lock;
    self.changesOnTheWay++;
    osMsg_Call<merge>(TASK_ID_PERS, mask, value);
}

void takePort(uint32_t value) {  // in IO_HI
    self.port = value & BITS_PORT;
    postMerge(BITS_PORT, self.port);
}

void onPort(uint32_t value) { osMsg_Call<takePort>(TASK_ID_IO_HI, value); }

void setKey(WordBits bit, bool pressed) {
    self.accessory = pressed ? self.accessory | bit : self.accessory & ~bit;
}

void onKeyA(uint32_t pressed) {
    setKey(BIT_KEY_A, pressed != 0);
    postMerge(BIT_KEY_A, self.accessory);
}

void onKeyB(uint32_t pressed) {
    setKey(BIT_KEY_B, pressed != 0);
    postMerge(BIT_KEY_B, self.accessory);
}

void setLine(bool active) { self.line = active ? BIT_LINE_ACTIVE : BIT_LINE_INACTIVE; }

void onLine(uint32_t line, bool active) {
    if (line != IO_LINE_IGNITION) return;
    setLine(active);
    postMerge(BITS_LINE, self.line);
}

uint32_t openSources() {
    self.port = boardInput_SetCallback(BOARD_INPUT_BUTTONS, onPort) & BITS_PORT;
    setKey(BIT_KEY_A, acc_SetSlotCallback(ACCESSORY_KEY_A, onKeyA) != 0);
    setKey(BIT_KEY_B, acc_SetSlotCallback(ACCESSORY_KEY_B, onKeyB) != 0);
    const bool opened =
        ioLine_OpenInput(IO_LINE_IGNITION, 1, 25, IO_LINE_REPORT_LATE) == IO_LINE_OK &&
        ioLine_SetCallback(IO_LINE_IGNITION, onLine) == IO_LINE_OK;
    if (opened) setLine(ioLine_IsActive(IO_LINE_IGNITION));
    return combine();
}

InputState stateOf(uint32_t input) {
    if (input >= INPUT_COUNT) sysErr_FatalStop(input, INPUT_COUNT);
    const uint32_t mask = inputs[input].mask;
    if (mask == UNWIRED) return INPUT_UNWIRED;
    return (self.word & mask) == 0 ? INPUT_ACTIVE : INPUT_INACTIVE;
}

// --- Selectors

void report(uint32_t channel) {  // once it rests, in IO_HI
    if (channel >= SELECTOR_COUNT) {
        sysErr_Record(342, channel);
        return;
    }
    const SelectorRow& row = selectorRows[channel];
    int turns;
    int from;
    int to;
    {
        const MutexLock lock(self.selectorMutex);
        Selector& selector = self.selectors[channel];
        turns = selector.turns;
        from = selector.reported;
        to = selector.position;
        if (turns == 0 && from == to) return;
        selector.reported = selector.position;
        selector.turns = 0;
    }
    if (self.selectorListener == nullptr) return;
    const int moved = turns * row.positions + to - from;  // upwards
    const bool up = turns != 0 ? turns > 0 : moved > 0;
    const SelectorDirection direction = up ? SELECTOR_UP : SELECTOR_DOWN;
    if (row.endless) {
        self.selectorListener(channel, static_cast<uint8_t>(to), direction,
                              static_cast<uint8_t>(up ? moved : -moved));
    } else {
        self.selectorListener(channel, static_cast<uint8_t>(to), SELECTOR_SET, 0);
    }
}

void onQuiet(const uintptr_t* channel) {
    osMsg_Call<report>(TASK_ID_IO_HI, static_cast<uint32_t>(*channel));
}

// With the selectors' mutex held: each change begins the quiet time anew.
void awaitQuiet(uint32_t channel) {
    Selector& selector = self.selectors[channel];
    if (selector.quiet == nullptr) {
        selector.quiet = osTimer_CreateCallbackArg(onQuiet, channel);
    }
    osTimer_Start(selector.quiet, SELECTOR_QUIET_MS);
}

void onChange(uint32_t channel, uint8_t position, bool up, bool down) {  // in IO_HI
    const MutexLock lock(self.selectorMutex);
    Selector& selector = self.selectors[channel];
    selector.position = position;
    selector.turns = static_cast<int8_t>(selector.turns + up - down);
    awaitQuiet(channel);
}

uint8_t rotaryPosition(uint32_t field) { return static_cast<uint8_t>((field >> 24 & 0xF) + 1); }

void onRotary(uint32_t field) {
    const bool up = field >> 31 & 1;
    const bool down = field >> 15 & 1;
    osMsg_Call<onChange>(TASK_ID_IO_HI, uint32_t{SELECTOR_ROTARY}, rotaryPosition(field), up, down);
}

void onSwitch(uint32_t field) {
    osMsg_Call<onChange>(TASK_ID_IO_HI, uint32_t{SELECTOR_SWITCH}, static_cast<uint8_t>(field + 1),
                         false, false);
}

void startSelector(SelectorChannel channel, uint8_t position) {
    self.selectors[channel].position = position;
    self.selectors[channel].reported = position;
    self.selectors[channel].turns = 0;
}

// --- Reports to the test console

void printReport(uint8_t code, uint8_t value) {
    TestCommandReply* reply = sidata_ReplyNew(TEST_REPORT_ID);
    sidata_Init(reply->result.values, sidata_FLAVOUR_INT_32S);
    sidata_AppendSigned(reply->result.values, code);
    sidata_AppendSigned(reply->result.values, value);
    cmdText_SendReplyToConsole(reply);
}

void reportInput(uint32_t input, bool active) {
    osMsg_Call<printReport>(TASK_ID_PERS, inputs[input].code, uint8_t{!active});
}

void reportSelector(uint32_t channel, uint8_t position, SelectorDirection, uint8_t) {
    constexpr uint8_t codes[] = {4, 3};  // rotary, switch
    if (channel <= SELECTOR_SWITCH) printReport(codes[channel], position);
}

void reportToConsole(bool on) {
    if (on == self.reportsToConsole) return;
    self.reportsToConsole = on;
    if (on) {
        self.keptListener = inp_SetListener(reportInput);
        self.keptSelectorListener = sel_SetListener(reportSelector);
    } else {
        inp_SetListener(self.keptListener);
        sel_SetListener(self.keptSelectorListener);
    }
}

}  // namespace

void inp_Init() {
    if (self.initialised) {
        sysErr_Record(344);
        return;
    }
    cyg_mutex_init(&self.mutex);
    self.word = openSources();
    self.initialised = true;
}

void inp_Poll() {
    if (!self.initialised) {
        sysErr_Record(411);
        return;
    }
    const MutexLock lock(self.mutex);
    // What PERS still has to apply would otherwise count a second time.
    if (self.changesOnTheWay == 0) apply(combine());
}

InputState periph_InputTest(uint32_t input) {
    if (!self.initialised) sysErr_Record(262);
    return stateOf(input);
}

InputState inp_TestFresh(uint32_t input) {
    if (!self.initialised) sysErr_Record(287);
    setKey(BIT_KEY_A, acc_SlotValue(ACCESSORY_KEY_A) != 0);
    setKey(BIT_KEY_B, acc_SlotValue(ACCESSORY_KEY_B) != 0);
    setLine(ioLine_IsActive(IO_LINE_IGNITION));
    const MutexLock lock(self.mutex);
    self.word = (self.word & ~(BITS_ACCESSORY | BITS_LINE)) | self.accessory | self.line;
    return stateOf(input);
}

InputListener inp_SetListener(InputListener listener) {
    if (!self.initialised) sysErr_Record(314);
    const MutexLock lock(self.mutex);
    const InputListener former = self.listener;
    self.listener = listener;
    return former;
}

void sel_Init() {
    cyg_mutex_init(&self.selectorMutex);
    const uint32_t position = boardInput_SetCallback(BOARD_INPUT_SWITCH, onSwitch) + 1;
    startSelector(SELECTOR_SWITCH, static_cast<uint8_t>(position));
    startSelector(SELECTOR_ROTARY,
                  rotaryPosition(boardInput_SetCallback(BOARD_INPUT_SELECTOR, onRotary)));
}

SelectorListener sel_SetListener(SelectorListener listener) {
    SelectorListener former;
    {
        const MutexLock lock(self.selectorMutex);
        former = self.selectorListener;
        self.selectorListener = listener;
    }
    if (listener != nullptr) {
        listener(SELECTOR_SWITCH, self.selectors[SELECTOR_SWITCH].reported, SELECTOR_SET, 0);
        listener(SELECTOR_ROTARY, self.selectors[SELECTOR_ROTARY].reported, SELECTOR_SET, 0);
    }
    return former;
}

uint8_t sel_Position(uint32_t channel) {
    if (channel >= SELECTOR_COUNT) return 0;
    const Selector& selector = self.selectors[channel];
    return selector.reported != 0 ? selector.reported : selector.position;
}

void sel_Refresh(uint32_t channel) {
    if (channel >= SELECTOR_COUNT) {
        sysErr_Record(316, channel);
        return;
    }
    const MutexLock lock(self.selectorMutex);
    self.selectors[channel].reported = 0;
    awaitQuiet(channel);
}

bool sel_ReportNow(uint32_t channel) {
    {
        const MutexLock lock(self.selectorMutex);
        const Selector& selector = self.selectors[channel];
        if (selector.turns == 0 && selector.reported == selector.position) return false;
    }
    report(channel);
    return true;
}

void inp_TestCommand(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    const bool fits = sidata_HasFlavour(values, sidata_FLAVOUR_INT_32S) &&
                      sidata_SignedCount(values) == 1 && sidata_SignedInRange(values, 0, 0, 1);
    result.status = fits ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER;
    if (fits) reportToConsole(sidata_GetSigned(values, 0) == 1);
}
