// Transmissions for the bench, and a pulse on the board's two DACs. From any task.
#pragma once
#include <cstdint>

struct TxConfigObject;

void rf_PostTestTransmitA(bool transmits, TxConfigObject* object);
void rf_PostTestTransmitB(TxConfigObject* object);  // without any power

// After 60 ms the callback gets whether both levels are 0 again; it runs in IO_HI.
[[nodiscard]] bool rf_LevelPulse(uint32_t value, void (*callback)(bool off));
bool rf_LevelChannelsOff();
