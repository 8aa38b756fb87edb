// A long job keeps how far it has come in a file, at most every 10 s, and goes on from there after
// a restart: each of its steps must be safe to repeat. One job runs at a time. In FS_CLIENT.
#pragma once
#include "otap/update/otapStore.h"

// Reads the record that an interrupted job has left, or else keeps this one. False: there is no
// file.
[[nodiscard]] bool otap_StateFileOpen(const char* path, void* record, uint32_t size);
// Then the job goes on, in a step of its own.
void otap_StateFileStore(const void* record, uint32_t size, OtapJobDone stored);
void otap_StateFileClose();  // before the job's end is told: the next one must not find it
