// The numbered items that the radio remembers: the user's state.
#pragma once
#include <cstdint>

struct PersCompletion;

uint32_t persStore_StartBlockManager();  // in the DATABASE task's start; 0: it runs
void persStore_Load(bool keepOnly);
bool persStore_BeginWrite();
void persStore_EndWrite(PersCompletion* completion);
