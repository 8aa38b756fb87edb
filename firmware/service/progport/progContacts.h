// What other settings mean for the user's own contacts.
#pragma once
#include "otap/update/otapBackup.h"

struct LbmVersion;
struct ParamDbEditSession;

// In the copy that is to replace the settings of before, if there are any, they lead to the channel
// and the trunked system that they led to, or nowhere. False: a write was refused.
[[nodiscard]] bool progPort_KeepContacts(const LbmVersion* before, ParamDbEditSession* edit);

// Former settings take along each contact that the user has saved, changed or deleted since an
// update, as it is in the present ones.
extern const OtapContactsOps progPort_contactsOps;
