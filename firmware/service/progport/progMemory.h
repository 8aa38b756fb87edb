// What new settings mean for what the radio remembers. Both compare the settings of before, if
// there are any, with the copy that is to replace them.
#pragma once

struct LbmVersion;
struct ParamDbEditSession;

// The user's own contacts lead to the channels that they led to. False: a write was refused.
[[nodiscard]] bool progPort_KeepContacts(const LbmVersion* before, ParamDbEditSession* edit);

// Ends choices that name a record by its number, and what held against a setting that is now
// another. Within a bracket of the store.
void progPort_EndChoices(const LbmVersion* before, ParamDbEditSession* edit);
