// The radio's lines, with the functions that the configuration gives them.
#pragma once
#include "platform/osMsg.h"

void ioFn_Init();
void ioFn_OnPersMessage(const TaskMessageBody& body);

// Lines 18 to 39: how often each has changed. The hook runs with every change, in any task.
void ioFn_NoteChange(uint32_t systemLine);
uint32_t ioFn_ChangeCount(uint32_t systemLine);
void ioFn_PostSetChangeHook(void (*hook)());
