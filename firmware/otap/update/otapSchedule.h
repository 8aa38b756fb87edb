// Prepares an update while the radio works: erases the update copies, installs each image that has
// arrived, copies what stays as it is, and verifies all of it. Each task is noted on flash before
// it starts, so a restart repeats it. In FS_CLIENT.
#pragma once
#include <cstdint>

void otap_StartScheduler(void (*finished)());  // called whenever it rests with a finished manifest
void otap_StopScheduler();
void otap_ClearSchedulerFile();  // while it is stopped

void otap_SchedulerFileReceived(bool isManifest, uint32_t sufi);
bool otap_SchedulerHasFile(uint32_t sufi);  // its manifest lists it

enum OtapScheduleStatus : uint32_t {
    OTAP_NOT_SCHEDULED,
    OTAP_BEING_PREPARED,
    OTAP_PREPARED,
    OTAP_NOT_PREPARED,  // a task has failed
};
OtapScheduleStatus otap_SchedulerStatus(uint32_t manifest);
