#include "platform/osBoot.h"

#include <algorithm>
#include <cstring>

#include "platform/crashDump.h"
#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/osHiRes.h"
#include "platform/osTask.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"
#include "storage/flash/flash.h"

namespace {

constinit struct {
    char mode = 'H';
    uint8_t flagM;
    bool flagN = true;
    char letter3;
    char argByte;
    char secondaryLetter = 'A';
    BootOptionFlags options;
    bool areaKept;
    bool hasRestarted;
    bool restartFlagB;

    uint32_t nextArgument;
    bool nextModeM;
    char nextState = 'E';
    char nextLetter = 'A';
    const BootPowerOps* power;
} self{};

BootArgumentBlock& block() {
    return *static_cast<BootArgumentBlock*>(cpu_KeptRam(BOOT_ARGUMENTS, sizeof(BootArgumentBlock)));
}

char normalisedMode(char letter) { return letter && strchr("HSmnq", letter) ? letter : 'H'; }

void parseOptions(const char* options) {
    for (unsigned i = 0; options[i]; i++) {
        if (options[i] == 'F') self.options.f = true;
        if (options[i] == 'S') self.options.s = true;
        if (i >= 257) sysErr_Record(188);
    }
}

}  // namespace

// Without strings the RAM holds whatever it had at power-on, or the last arguments are used up.
unsigned osTask_BootArgsCount() {
    const uint32_t count = block().count;
    return count <= BOOT_MOST_ARGUMENTS ? count : 0;
}

const char* osTask_BootArgsText(unsigned index) {
    if (index >= osTask_BootArgsCount()) return "";
    const uint32_t offset = block().addresses[index] - BOOT_ARGUMENTS;
    const uint32_t first = offsetof(BootArgumentBlock, text);
    if (offset < first || offset >= first + sizeof block().text) return "";
    const char* text = block().text + (offset - first);
    return memchr(text, 0, block().text + sizeof block().text - text) ? text : "";
}

bool osTask_ParseBootArgs() {
    const unsigned count = osTask_BootArgsCount();
    if (count == 0) return false;
    const char* mode = osTask_BootArgsText(1);
    const char* writer = osTask_BootArgsText(0);
    if (strnlen(writer, 5) < 5 || writer[4] != 'B') {  // an older boot loader
        if (count < 2) return false;
        char letters[5]{};
        memcpy(letters, mode, strnlen(mode, sizeof letters));
        self.mode = normalisedMode(letters[0]);
        self.flagM = self.mode == 'm';
        self.flagN = letters[1] != 'N';
        self.letter3 = letters[2];
        self.secondaryLetter = letters[3];
        self.argByte = letters[4];
        return false;
    }
    if (count <= 4) return true;
    self.mode = normalisedMode(mode[0]);
    self.flagM = self.mode == 'm' || osTask_BootArgsText(3)[0] == 'P';
    if (mode[0] && mode[1] == 'N') self.flagN = false;
    if (strnlen(mode, 3) == 3 && mode[2] != '-') self.letter3 = mode[2];
    self.secondaryLetter = osTask_BootArgsText(4)[0] ? osTask_BootArgsText(4)[1] : 0;
    self.argByte = osTask_BootArgsText(2)[0];
    parseOptions(osTask_BootArgsText(7));
    return true;
}

void osTask_ForgetBootArgs() { block().count = 0; }

void osTask_BootArgsInit(const char* writer) {
    BootArgumentBlock& args = block();
    memset(&args, 0, 0x200);
    args.strings = BOOT_ARGUMENTS + offsetof(BootArgumentBlock, addresses);
    args.noMoreLists = BOOT_ARGUMENTS + offsetof(BootArgumentBlock, zero);
    osTask_BootArgsAdd(writer);
}

void osTask_BootArgsAdd(const char* text) {
    BootArgumentBlock& args = block();
    const unsigned count = osTask_BootArgsCount();
    if (count == BOOT_MOST_ARGUMENTS) return;
    char* place = args.text;
    for (unsigned i = 0; i < count; i++) place += strlen(place) + 1;
    const size_t size = strlen(text) + 1;
    if (size > static_cast<size_t>(args.text + sizeof args.text - place)) return;
    memcpy(place, text, size);
    args.addresses[count] = static_cast<uint32_t>(
        BOOT_ARGUMENTS + offsetof(BootArgumentBlock, text) + (place - args.text));
    args.count = count + 1;
}

void osTask_WriteBootArgs(char mode, uint32_t argument) {
    osTask_BootArgsInit();
    const char modeText[] = {mode, self.nextState, argument == 2 ? '~' : '-', 0};
    const char letter[] = {self.nextLetter, 0};
    osTask_BootArgsAdd(modeText);
    if (argument != 0) {
        constexpr char commands[] = {0, '!', '#', '%', '$'};
        const char command[] = {'C', '-', argument < sizeof commands ? commands[argument] : '\0',
                                0};
        osTask_BootArgsAdd(letter);
        osTask_BootArgsAdd(command);
    } else if (mode == 'm') {
        osTask_BootArgsAdd("U");
        osTask_BootArgsAdd("F");
    } else {
        osTask_BootArgsAdd(letter);
        osTask_BootArgsAdd("L");
    }
}

bool osTask_BootModeNotH() { return self.mode != 'H'; }
uint8_t osTask_BootFlagM() { return self.flagM; }
void osTask_OrBootFlagM(uint8_t bits) { self.flagM |= bits; }
bool osTask_BootFlagN() { return self.flagN; }
char osTask_BootModeLetter3() { return self.letter3; }
char osTask_BootArgByte() { return self.argByte; }
char osTask_BootSecondaryLetter() { return self.secondaryLetter; }
BootOptionFlags* osTask_BootOptionFlags() { return &self.options; }

uint8_t* osTask_PersistentArea() {
    return static_cast<uint8_t*>(cpu_KeptRam(BOOT_PERSISTENT_AREA, BOOT_PERSISTENT_AREA_SIZE));
}
PersistRecord& osTask_PersistRecord() {
    return *reinterpret_cast<PersistRecord*>(osTask_PersistentArea());
}

void osTask_KeepOrClearPersistentArea(bool currentFormat) {
    self.areaKept = osTask_WarmMarker() != 0 && !(currentFormat && self.mode == 'H');
    self.hasRestarted = self.areaKept && osTask_PersistRecord().switchedOff == 0;
    osTask_PersistRecord().switchedOff = 0;
    if (self.areaKept) return;
    memset(osTask_PersistentArea(), 0, BOOT_PERSISTENT_AREA_SIZE);
    osTask_SetWarmMarker();
}
bool osTask_PersistentAreaKept() { return self.areaKept; }
void osTask_NoteSwitchedOff() { osTask_PersistRecord().switchedOff = 1; }
void osTask_SetWokenByLine(bool isWoken) { osTask_PersistRecord().wokenByLine = isWoken; }
bool osTask_IsWokenByLine() { return osTask_PersistRecord().wokenByLine != 0; }
void osTask_NoteRestart() { self.hasRestarted = true; }
bool osTask_HasRestarted() { return self.hasRestarted; }
uint8_t osTask_WarmMarker() { return block().warmMarker; }
void osTask_SetWarmMarker() { block().warmMarker = 1; }

bool osTask_RestartFlagA() { return osTask_PersistRecord().restartFlagA != 0; }
void osTask_TakeRestartFlagB() {
    self.restartFlagB = osTask_PersistRecord().restartFlagB != 0;
    osTask_PersistRecord().restartFlagB = 0;
}
bool osTask_RestartFlagB() { return self.restartFlagB; }
void osTask_SetRestartFlags() {
    osTask_PersistRecord().restartFlagA = osTask_PersistRecord().restartFlagB = 1;
}
void osTask_ClearRestartFlags() {
    osTask_PersistRecord().restartFlagA = osTask_PersistRecord().restartFlagB = 0;
}

void osTask_SetBootArgument(uint32_t word) { self.nextArgument = word; }
void osTask_RequestBootModeM() { self.nextModeM = true; }
void osTask_SetBootLoaderFlagN() { self.nextState = 'N'; }
void osTask_SetBootLoaderLetter(char letter) { self.nextLetter = letter; }
void osTask_SetPowerOps(const BootPowerOps* ops) { self.power = ops; }

void osTask_RestartToBootLoader() {
    if (self.power) {
        self.power->stopAll();
    } else {
        cyg_interrupt_disable();
        osTask_KillOthers();
        osHiRes_Shutdown();
        osTimer_Housekeeping();
    }
    const bool modeM = self.nextArgument == 0 && self.nextModeM;
    flashRam_RestartToBootLoader(modeM ? 'm' : 'n', self.nextArgument);
}

void osTask_PowerDown(bool flag) {
    if (self.power) self.power->standBy(flag);
    osTask_RestartToBootLoader();
}

void osTask_JumpTo(uint32_t entry) {
    cyg_interrupt_disable();
    if (entry != CPU_ENTRY_RESET) flashRam_WaitIdle();
    hw_ReloadWatchdog();
    cpu_Jump(entry);
}
