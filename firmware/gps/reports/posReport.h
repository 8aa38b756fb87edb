// Position reports over the air, for whoever asks. In the task PERS.
#pragma once
#include <cstdint>

enum PositionReportType : uint32_t { REPORT_WITH_SPEECH = 1 };
void posReport_Request(void (*done)(bool delivered), PositionReportType reportType, bool isLong);

bool gps_IsOptionSettingOn();
bool gps_IsOption1093F();  // long reports
bool gps_IsRequestFree();
