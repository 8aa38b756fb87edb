// Voice slots over the programming port: a tool erases, writes, verifies and reads the recorded
// announcements. A slot's number has two bytes, the high one first.
#pragma once
#include "service/progport/progPort.h"

ProgCode progPort_VaCount(ProgSession& session, ProgParameters parameters);
ProgCode progPort_VaErase(ProgSession& session, ProgParameters parameters);  // no slot: all
ProgCode progPort_VaWrite(ProgSession& session, ProgParameters parameters);
ProgCode progPort_VaEndWrite(ProgSession& session, ProgParameters parameters);
ProgCode progPort_VaVerify(ProgSession& session, ProgParameters parameters);
ProgCode progPort_VaRead(ProgSession& session, ProgParameters parameters);
ProgCode progPort_VaReadHeader(ProgSession& session, ProgParameters parameters);

ProgCode progPort_VaAbandon();  // what has been sent of a recording

// Slots can be erased and written between these two.
ProgCode progPort_VaBeginProgramming();
ProgCode progPort_VaEndProgramming(ProgSession& session, ProgParameters parameters);

// The port is taken away: a transfer under way ends by itself.
void progPort_VaLeave();
