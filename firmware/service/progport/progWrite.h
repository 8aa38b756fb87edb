// A download: a new copy of a database is begun, filled with values from outside (or from the
// installed one, see progCopy), checked and installed.
#pragma once
#include "service/progport/progPort.h"

ProgCode progPort_Begin(ProgSession& session, ProgParameters parameters);
ProgCode progPort_InitCopy(ProgSession& session, ProgParameters parameters);
ProgCode progPort_Write(ProgSession& session, ProgParameters parameters);
ProgCode progPort_WriteStream(ProgSession& session, ProgParameters parameters);
ProgCode progPort_End(ProgSession& session, ProgParameters parameters);

// Length, check byte and sequence number of a message that is one part of a stream.
ProgCode progPort_CheckPart(ProgSession& session, ProgParameters message, size_t sequenceAt);

// Drops the copy, and the handle of the installed database.
void progPort_Abandon(ProgSession& session);
// The same for a port that is taken away, perhaps in the middle of the work.
void progPort_Leave(ProgSession& session);
bool progPort_IsAtWork();

// Each write to the copy is a step of its own: whoever has asked for one returns this, and is
// called again when it is done. The code is the answer if the copy refuses it.
using ProgStep = ProgCode (*)(ProgSession& session);
ProgCode progPort_AwaitStep(ProgStep next, ProgCode refusal);
