// The pages that show a position (posPage_, position_).
#pragma once
#include "pers/interface/positionMessages.h"
#include "ui/screens/screen.h"

void position_Refresh();
void position_Update(const OwnPosition& position);
// For the home screen: how far and which way; false: only the first is known.
bool position_FormatA(const UnitPosition& position, char* buffer, size_t size);
bool position_FormatB(const UnitPosition& position, char* buffer, size_t size);
