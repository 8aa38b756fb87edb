// Copies from the installed database into the new copy: values into its chosen range, or all tables
// that it lacks.
#pragma once
#include "service/progport/progPort.h"

ProgCode progPort_CopyRange(ProgSession& session, ProgParameters parameters);
ProgCode progPort_CopyTables(ProgSession& session, ProgParameters parameters);
