#include "gps/receiver/gpsFix.h"
#include "gps/reports/geoZone.h"
#include "gps/reports/locationProtocol.h"
#include "gps/reports/posReport.h"
#include "gps/reports/remoteUnits.h"
#include "gps/reports/reportTriggers.h"

bool geoZone_OnPersMessage(const TaskMessageBody&) { return false; }
void geoZone_Start(bool, uint8_t) {}
void locRep_Init() {}
bool locRep_ReadProfile(LocationProfile*, uint8_t, bool, bool) { return false; }
bool locRep_ApplyProfile(const LocationProfile*) { return true; }
bool locRep_AttachSink(const LocationSink&) { return false; }
void locRep_DetachSink() {}
void locRep_PostDeliveryResult(LocationDelivery) {}
void locRep_SetEmergencyCallback(void (*reported)()) { reported(); }
void locLog_Start() {}
void gps_InitRemoteUnits() {}
uint8_t unitRec_ConfiguredCount() { return 0; }
uint8_t unitRec_SortViewB() { return 0; }
uint8_t unitRec_SortViewC() { return 0; }
RemoteUnitItem unitRec_ItemA(uint16_t, std::span<char>) { return {}; }
RemoteUnitItem unitRec_ItemB(uint16_t, std::span<char>) { return {}; }
RemoteUnitItem unitRec_ItemC(uint16_t, std::span<char>) { return {}; }
bool gps_IsOptionSettingOn() { return false; }
bool gps_IsOption1093F() { return false; }
bool gps_IsRequestFree() { return false; }
void posReport_PeriodicStart() {}
bool posReport_NoPendingType() { return true; }
bool posReport_OnRemoteRequest(std::string_view, uint8_t, uint8_t) { return false; }
void posReport_Request(void (*)(bool), PositionReportType, bool) {}
void posReport_SetContinuous(bool) {}
bool locRep_CanSendReport() { return false; }
void locRep_PostExternalTrigger(uint32_t) {}
void locProto_Start(uint8_t, LocationTransport, bool) {}
void locProto_OnPdu(std::span<const uint8_t>, uint32_t) {}
void locProto_SendParametersRequest(uint32_t, bool, uint16_t) {}
void locProto_SendEnableRequest(uint32_t, bool, bool) {}
void locProto_SendImmediateRequest(uint32_t) {}
