// The members of scan lists, and what the user changes in them. In the CP task, unless said.
#pragma once
#include <cstdint>

struct ScanListEdit {
    uint16_t list;
    uint16_t channel;
    uint32_t operation;
    void (*done)(uint32_t result);  // in the CP task
};
void convScanList_PostEdit(const ScanListEdit& edit);  // any task
