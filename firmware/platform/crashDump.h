// The record of a fatal stop: written in the RAM that a restart keeps, saved as the file "err/1"
// by the next start.
#pragma once
#include <cstddef>
#include <cstdint>

void sysErr_InstallTrapEntry();

void sysErr_DumpSaveAtStart();
bool sysErr_DumpExists();  // a record is pending, or was at this start
bool sysErr_DumpPendingSaved();
void sysErr_DumpMarkReported();
bool sysErr_DumpFileExists();
void sysErr_DumpDeleteAsync(void (*done)());
size_t sysErr_DumpReadText(char* buffer, uint32_t offset, size_t size);
uint8_t sysErr_FatalCounter();
