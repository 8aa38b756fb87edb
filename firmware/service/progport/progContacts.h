// What other settings mean for the user's own contacts.
#pragma once

struct LbmVersion;
struct ParamDbEditSession;

// In the copy that is to replace the settings of before, if there are any, they lead to the channel
// and the trunked system that they led to, or nowhere. False: a write was refused.
[[nodiscard]] bool progPort_KeepContacts(const LbmVersion* before, ParamDbEditSession* edit);

// The copy has former settings, which come back. Each contact that the user has saved, changed or
// deleted since goes with them, as it is in the present ones. False: a write was refused.
[[nodiscard]] bool progPort_TakeContactsBack(const LbmVersion* present, ParamDbEditSession* edit);
