// What one run of the radio hands to the next: the boot loader's arguments, the marks in the RAM
// that a restart keeps, and the restart itself.
#pragma once
#include <cstdint>

// The boot loader's argument block. True: written in the current format.
bool osTask_ParseBootArgs();
void osTask_BootArgsInit();
void osTask_BootArgsAdd(const char* text);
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
constexpr uint32_t BOOT_PERSISTENT_AREA_SIZE = 484;
uint8_t* osTask_PersistentArea();
void osTask_KeepOrClearPersistentArea(bool currentFormat);
bool osTask_PersistentAreaKept();
uint8_t osTask_WarmMarker();
void osTask_SetWarmMarker();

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

[[noreturn]] void osTask_RestartToBootLoader();
[[noreturn]] void osTask_PowerDown(bool flag);
[[noreturn]] void osTask_JumpTo(uint32_t entry);
