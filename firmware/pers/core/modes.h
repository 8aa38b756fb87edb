// How the radio starts, and the modes that PERS works in: each has its own handler of messages.
// Everything here belongs to PERS.
#pragma once
#include <cstdint>

#include "platform/osMsg.h"

enum PersMode : uint32_t {
    PERS_MODE_STARTUP,
    PERS_MODE_NORMAL,  // conventional channels
    PERS_MODE_TRUNKED,
    PERS_MODE_RESTRICTED,  // the test console has the radio
    PERS_MODE_MINIMAL,     // a radio without settings, or with a fault: it can be programmed
    PERS_MODE_SHUTDOWN,
};

// What the start has decided. The mode follows once the transmitter is calibrated.
enum OperatingKind : uint32_t {
    OPERATES_RESTRICTED,
    OPERATES_NORMAL,
    OPERATES_TRUNKED,
    OPERATES_MINIMAL,
};

enum SystemType : uint32_t {
    SYSTEM_CONVENTIONAL = 0,
    SYSTEM_CONVENTIONAL_CHANNEL = 1,
    SYSTEM_CONVENTIONAL_HELD = 2,
    SYSTEM_TRUNKED = 3,
    SYSTEM_TRUNKED_CHOSEN = 4,
    SYSTEM_TRUNKED_OTHER = 9,
};

enum StartStatus : uint32_t {  // why it is the minimal mode
    START_TO_PROGRAM = 0,
    START_WITHOUT_FLASH = 1,
    START_WITHOUT_CALIBRATION = 2,  // database 0, or the calibration failed
    START_WITHOUT_SETTINGS = 3,     // database 1 or 2
    START_TO_PROGRAM_MARKED = 5,
    START_FOR_UPDATE = 8,
    START_DSP_FAULT = 10,
    START_BY_MARK_11 = 11,
    START_BY_MARK_12 = 12,
    START_RF_FAULT = 15,         // its calibration names no band
    START_WITHOUT_OPTIONS = 16,  // database 3
    START_AFTER_STOPS = 17,
};

void sysman_DecideStartMode();

PersMode sysman_GetModeHandlerIndex();
void sysman_EnterShutdownMode();
bool sysman_IsNormalOperation();
SystemType sysman_ComputeSystemType();
bool sysman_GetStartFlag();            // a stored start mode has decided
uint16_t sysman_GetStoredStartMode();  // the one that this start has found
StartStatus sysman_GetStartStatus();
// It has restarted by itself or with the engine. Behind a user's change of mode or system, what was
// under way there may have been so days ago.
bool sysman_GoesOn();

void sysman_OnStartupMessage(const TaskMessageBody& body);
void sysman_OnMinimalModeMessage(const TaskMessageBody& body);

void sysman_TellAudioState();  // of conventional operation: whether somebody is heard
