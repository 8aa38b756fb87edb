// What outlasts a process: the cells of both flash chips, and the RAM that a warm restart keeps.
// Files of the state directory, mapped shared; without a directory, memory that only the processes
// forked from here share.
#pragma once
#include <cstdint>
#include <string>

enum StateFile : uint32_t {
    STATE_NOR,
    STATE_NOR_OTP,  // its identifier space from byte 0x100 on
    STATE_SPI,
    STATE_RAM,
    STATE_CLOCK,  // what the clock chip's battery keeps
    STATE_VOICE,  // the DSP's voice slots
};
constexpr uint32_t STATE_FILES = STATE_VOICE + 1;

// Before the first use; makes what is missing, for its owner alone. False, with a line that says
// why: another radio uses the directory, something of it isn't the user's own, it can't be written,
// or the disk has no room for the files.
[[nodiscard]] bool stateFiles_Open(const char* directory);

// Makes a file anew, for its owner alone, whatever stood in its place. False: a line says why.
[[nodiscard]] bool stateFiles_Write(const std::string& path, const std::string& text);

// Somebody has removed the directory.
bool stateFiles_AreGone();

bool stateFiles_HaveRun();  // a radio has been started from them
// Says that a file is damaged, and keeps a copy of it beside it. False: that failed.
[[nodiscard]] bool stateFiles_KeepDamaged(StateFile file, const char* damage);

uint8_t* stateFiles_Map(StateFile file);
uint32_t stateFiles_Size(StateFile file);
void stateFiles_Clear(StateFile file);  // as new: flash 0xFF, the rest 0

// Takes it out, with what it holds; the next one is new. A file in memory, which the caller closes.
int stateFiles_TakeOut(StateFile file);
// This process alone has it from now on, with these bytes.
void stateFiles_Insert(StateFile file, uint8_t* bytes);

// From now on this process changes a copy, which ends with it.
void stateFiles_Detach();
// From now on it shares that copy with the processes that it forks.
void stateFiles_ShareCopy();
