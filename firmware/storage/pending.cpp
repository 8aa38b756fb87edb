#include "storage/config/dbGet.h"
#include "storage/files/smlog.h"
#include "storage/files/smlogRecords.h"

void smlog_Start() {}
void smlog_Stop() {}
SmlogOutput smlog_GetOutputMode() { return SMLOG_OFF; }
uint32_t smlogPort_GetPortSelector() { return 12; }
void smlog_SetReadyListener(void (*)(bool)) {}
void smlog_WriteDiagnostics(uint8_t) {}
bool dbGet_Find6a04(uint8_t) { return false; }
uint8_t dbGet_CurrentSelection() { return 0; }
void dbGet_SetCurrentSelection(uint8_t) {}
bool dbGet_FlagA() { return false; }
void dbGet_SetFlagA(bool) {}
bool dbGet_FlagB() { return false; }
void dbGet_SetFlagB(bool) {}
size_t dbGet_Field0700Text(uint16_t, char* text, size_t, uint32_t* number) {
    return *text = 0, *number = 0;
}
size_t dbGet_Field1021Text(uint16_t, char* text, size_t, uint32_t* number) {
    return *text = 0, *number = 0;
}
bool dbGet_Field1201(uint16_t, uint16_t, uint16_t*) { return false; }
bool dbGet_Map05To15(uint16_t, uint16_t* profile) { return *profile = 0xFFFF, false; }
uint8_t dbGet_Field6a05() { return 3; }
