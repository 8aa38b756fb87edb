// What one run of the radio hands to the next: the boot loader's arguments, the marks in the RAM
// that a restart keeps, and the restart itself.
#pragma once
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/cpu.h"

// The boot loader's arguments, at the start of the RAM that a restart keeps. Whoever starts the
// other one writes them; addresses are the processor's.
struct BootArgumentBlock {
    Be32 count;
    Be32 strings;      // address of the list below
    Be32 noMoreLists;  // address of the zero that ends it
    Be32 addresses[11];
    Be32 zero;
    char text[0x1FE - 0x3C];
    uint8_t unused[6];
    uint8_t warmMarker;  // 1: the radio has started since the RAM was last cleared
    uint8_t unusedToo[3];
};
static_assert(sizeof(BootArgumentBlock) == 0x208);
constexpr uint32_t BOOT_ARGUMENTS = CPU_KEPT_RAM;
constexpr unsigned BOOT_MOST_ARGUMENTS = 10;

// True: written in the current format.
bool osTask_ParseBootArgs();
void osTask_ForgetBootArgs();  // the next start takes none
void osTask_BootArgsInit(const char* writer = "QxxxF");
void osTask_BootArgsAdd(const char* text);
unsigned osTask_BootArgsCount();
const char* osTask_BootArgsText(unsigned index);          // "": it isn't there, or not whole
void osTask_WriteBootArgs(char mode, uint32_t argument);  // for the boot loader, before a restart

bool osTask_BootModeNotH();
uint8_t osTask_BootFlagM();
void osTask_OrBootFlagM(uint8_t bits);
bool osTask_BootFlagN();
char osTask_BootModeLetter3();
char osTask_BootArgByte();
char osTask_BootSecondaryLetter();
struct BootOptionFlags {
    bool f;
    bool s;
};
BootOptionFlags* osTask_BootOptionFlags();

// The area that a warm restart keeps: 484 bytes with the crash record, see crashDump.h.
constexpr uint32_t BOOT_PERSISTENT_AREA = BOOT_ARGUMENTS + sizeof(BootArgumentBlock);
constexpr uint32_t BOOT_PERSISTENT_AREA_SIZE = 484;
uint8_t* osTask_PersistentArea();
struct PersistRecord& osTask_PersistRecord();  // the same
void osTask_KeepOrClearPersistentArea(bool currentFormat);
bool osTask_PersistentAreaKept();
uint8_t osTask_WarmMarker();
void osTask_SetWarmMarker();

void osTask_NoteSwitchedOff();
void osTask_SetWokenByLine(bool isWoken);  // the radio is on, though its ignition may be off
bool osTask_IsWokenByLine();
// The run before this one has stopped or restarted by itself, or was without power for a moment:
// nobody has switched the radio off.
bool osTask_HasRestarted();
void osTask_NoteRestart();

bool osTask_RestartFlagA();
void osTask_TakeRestartFlagB();
bool osTask_RestartFlagB();
void osTask_SetRestartFlags();
void osTask_ClearRestartFlags();

// What the next restart says to the boot loader.
void osTask_SetBootArgument(uint32_t word);
void osTask_RequestBootModeM();
void osTask_SetBootLoaderFlagN();
void osTask_SetBootLoaderLetter(char letter);

// The hardware's part of a restart and of being off, filled by the power control when it starts.
struct BootPowerOps {
    void (*stopAll)();           // all but the caller, for good
    void (*standBy)(bool flag);  // never returns
};
void osTask_SetPowerOps(const BootPowerOps* ops);

[[noreturn]] void osTask_RestartToBootLoader();
[[noreturn]] void osTask_PowerDown(bool flag);
[[noreturn]] void osTask_JumpTo(uint32_t entry);
