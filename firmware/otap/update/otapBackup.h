// The way back from an update: copies of the four databases as files, and the images that ran
// before. In FS_CLIENT.
#pragma once
#include <array>

#include "otap/update/otapStore.h"

struct LbmVersion;
struct ParamDbEditSession;

// Checksums of the user's contacts as an update has left them. What he changes then has others.
struct OtapUserMarks {
    std::array<Be32, 100> contacts;
    Be32 lists;
};
struct OtapContactsOps {
    void (*mark)(const LbmVersion* settings, OtapUserMarks* marks);
    // Settings that come back take along what the user has changed since the marks, if there are
    // any, and end those of his choices that they don't know. Within a bracket of the store.
    // False: a write was refused.
    bool (*takeBack)(const OtapUserMarks* marks, const LbmVersion* present,
                     ParamDbEditSession* former);
};
void otap_SetContactsOps(const OtapContactsOps* ops);  // any task
void otap_MarkContacts();                              // an update is done. Waits for flash

// False: it hasn't begun, and done isn't called.
[[nodiscard]] bool otap_StartDbBackup(OtapJobDone done);
[[nodiscard]] bool otap_StartDbRollback(OtapJobDone done);
bool otap_AllBackupsExist();    // any task
bool otap_HasRoomForBackups();  // while there are none

void otap_MarkStoreInitialised();  // within a write of the persistent store

enum OtapOverlay : uint32_t { OTAP_OVERLAY_STAYS, OTAP_OVERLAY_SWITCHED, OTAP_OVERLAY_FAILED };
// Switches to the manifest's images for the next start, and confirms them in that one.
OtapOverlay otap_PrepareOverlay(uint32_t manifest);
OtapOverlay otap_RevertOverlay();
