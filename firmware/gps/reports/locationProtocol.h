// The radio's end of the location information protocol (LIP; locProto_): answers requests of other
// units and sends the triggered reports. And the log of positions (locLog_). In the task PERS.
#pragma once
#include <cstdint>
#include <span>

struct LocationPdu {
    uint8_t* bytes;  // from osHeap_: the transport frees them
    uint16_t size;
    uint32_t unit;  // 0: a report that nobody has asked for
    bool toGroup;
    bool isAnswer;
    bool yieldsToCalls;
    bool isForHelp;   // goes out in any pause of others
    bool isSentOnce;  // a newer one follows
};
using LocationTransport = void (*)(const LocationPdu& pdu);
// With the record of table reportTriggers that has this key; 0 stops.
void locProto_Start(uint8_t key, LocationTransport transport, bool keepsEmergency);
void locProto_OnPdu(std::span<const uint8_t> bytes, uint32_t unit);
// Gets the short reports of other units.
void locProto_SetReportHandler(void (*handler)(std::span<const uint8_t> report, uint32_t unit));

void locProto_SendParametersRequest(uint32_t unit, bool group, uint16_t seconds);
void locProto_SendEnableRequest(uint32_t unit, bool group, bool enable);
void locProto_SendImmediateRequest(uint32_t unit);

// An event record whenever the fix or the receiver comes or goes.
void locLog_Start();
void locLog_Stop();
