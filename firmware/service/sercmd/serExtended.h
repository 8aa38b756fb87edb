// The serial command w: two digits of a group, two of an operation, then its data. Measurements,
// traces, statistics and other things for those who test radios. In the task PERS.
#pragma once
#include "service/sercmd/serCmd.h"

SerResult serCmd_CmdExtended(SerCmdLink& link, std::string_view payload);

enum ScreenPart : uint8_t {
    SCREEN_PART_TEXTS = 0x02,
    SCREEN_PART_GLYPHS = 0x04,
    SCREEN_PART_FUNCTIONS = 0x08,
    SCREEN_PART_OTHER_TEXTS = 0x10,
};
bool serCmd_WantsScreenPart(ScreenPart part);

// Any task.
void serCmd_RegisterDataProvider(const SerialDataProvider& provider);
void serCmd_DataProviderReport(uint8_t* bytes, size_t count, uint32_t number);
void serCmd_PostModemLog(const ModemLogEntry& entry);

void serCmd_EndDataReports();
void serCmd_AbandonTransmitTest();
