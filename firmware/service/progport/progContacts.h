// What other settings mean for what the user has made himself: contacts, scan lists, tones.
#pragma once
#include "otap/update/otapBackup.h"

struct LbmVersion;
struct ParamDbEditSession;

// In the copy that is to replace the settings of before, if there are any, they lead to the channel
// and the trunked system that they led to, or nowhere. False: a write was refused.
[[nodiscard]] bool progPort_KeepContacts(const LbmVersion* before, ParamDbEditSession* edit);

// Former settings take along what the user has changed since an update: each contact that he has
// saved, changed or deleted, and his scan lists and tones, unless the update had changed those.
extern const OtapContactsOps progPort_contactsOps;
