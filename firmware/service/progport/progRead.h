// What the programming port tells: of the radio, of a database's tables and fields, and of the
// values in them, as one stream of bits.
#pragma once
#include "service/progport/progPort.h"

// Each takes what its message says.
ProgCode progPort_SelectDatabase(ProgSession& session, ProgParameters parameters);
ProgCode progPort_ReadTableList(ProgSession& session, ProgParameters parameters);
ProgCode progPort_Read(ProgSession& session, ProgParameters parameters);
ProgCode progPort_ReadAgain(ProgSession& session, ProgParameters parameters);
ProgCode progPort_SetRange(ProgSession& session, ProgParameters parameters);
ProgCode progPort_Checksum(ProgSession& session, ProgParameters parameters);
