// The numbered items that the radio remembers: the user's state.
#pragma once
#include <cstdint>

struct PersCompletion;

uint32_t persStore_StartBlockManager();  // in the DATABASE task's start; 0: it runs
void persStore_Load(bool keepOnly);
bool persStore_BeginWrite();
void persStore_EndWrite(PersCompletion* completion);
// False: the item holds nothing, the destination its default. The size is the item's own.
bool persStore_ReadItem(uint32_t item, void* destination, uint32_t size);
void persStore_WriteItem(uint32_t item, const void* source, uint32_t size);  // between the two
