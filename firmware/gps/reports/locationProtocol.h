// Answers to questions for the position, and a log of positions.
#pragma once
#include <cstdint>
#include <span>

void locLog_Start();

struct LocationPdu {
    uint8_t* bytes;  // from osHeap_: the transport frees them
    uint16_t size;
    uint32_t unit;  // 0: a report that nobody has asked for
    bool toGroup;
    bool isAnswer;
};
using LocationTransport = void (*)(const LocationPdu& pdu);
void locProto_Start(uint8_t key, LocationTransport transport, bool keepsEmergency);  // 0 stops
void locProto_OnPdu(std::span<const uint8_t> bytes, uint32_t unit);

void locProto_SendParametersRequest(uint32_t unit, bool group, uint16_t seconds);
void locProto_SendEnableRequest(uint32_t unit, bool group, bool enable);
void locProto_SendImmediateRequest(uint32_t unit);
