// Position reports over the air, for whoever asks. In the task PERS.
#pragma once
#include <cstdint>
#include <string_view>

enum PositionReportType : uint32_t {
    REPORT_WITH_SPEECH = 1,
    REPORT_ON_REQUEST,
    REPORT_IN_EMERGENCY,
    REPORT_OF_ALARM,
};
void posReport_Request(void (*done)(bool delivered), PositionReportType reportType, bool isLong);
void posReport_PeriodicStart();
void posReport_SetContinuous(bool on);
bool posReport_NoPendingType();  // the report that goes out answers a question
// The payload of a short message about positions, with the two parts of its code. False: it is
// left to the serial port.
bool posReport_OnRemoteRequest(std::string_view payload, uint8_t format, uint8_t type);

bool gps_IsOptionSettingOn();
bool gps_IsOption1093F();  // long reports
bool gps_IsRequestFree();
