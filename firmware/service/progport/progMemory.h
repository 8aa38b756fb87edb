// What new settings mean for what the radio remembers.
#pragma once

struct LbmVersion;
struct ParamDbEditSession;

// Ends choices that name a record by its number, and what held against a setting that is now
// another: of the settings of before, if there are any, and the copy that is to replace them.
// Within a bracket of the store.
void progPort_EndChoices(const LbmVersion* before, ParamDbEditSession* edit);
