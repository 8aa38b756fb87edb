// IO_LO_HP polls the slow inputs every 50 ms, once ignition and supply have let the radio start.
#pragma once
#include <cstdint>

void ioLoHp_SetStartHook(bool (*startReceiverControl)());  // before ioLoHp_Init
void ioLoHp_Init();
void ioLoHp_Loop();

void ioLoHp_ReportAvailability(uint32_t available);
void ioLoHp_PostAvailabilityNotice(uint32_t available, uint32_t firstWord);

void ioLoHp_PostKey(bool pressed, uint32_t keyCode);  // into PERS, as every key
