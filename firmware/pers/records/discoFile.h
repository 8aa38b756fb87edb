// The discovery file, by which a server for over-the-air programming learns what this radio is:
// its identity, and the databases 0 and 3 value by value.
#pragma once
#include <cstdint>

// Any task; the path stays the caller's until done is called, in the FILESYSTEM task. When the file
// couldn't be written whole, there is none.
void discoFile_Write(const char* path, void (*done)(uintptr_t argument), uintptr_t argument);
