// The keys of DMR privacy and authentication. The radio keeps them apart from its settings.
#pragma once

struct ParamDbEditSession;

// Takes new keys out of a database that is about to be installed. False: it must not be.
[[nodiscard]] bool dmrConv_ImportKeys(ParamDbEditSession* edit);
// The settings say which keys the radio holds.
void dmrConv_ReconcileKeyStatus();
