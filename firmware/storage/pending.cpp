#include "storage/files/smlog.h"
#include "storage/files/smlogRecords.h"

void smlog_Start() {}
void smlog_Stop() {}
SmlogOutput smlog_GetOutputMode() { return SMLOG_OFF; }
uint32_t smlogPort_GetPortSelector() { return 12; }
void smlog_SetReadyListener(void (*)(bool)) {}
void smlog_WriteDiagnostics(uint8_t) {}
