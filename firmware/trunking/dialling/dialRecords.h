// Dialled numbers of a trunked system as records and back, and the lists of its stored numbers and
// of the systems (trkCodes_).
#pragma once
#include "pers/interface/trunkMessages.h"
#include "pers/lists/listProv.h"

TrkDialOutcome trkCall_ParseDial(const char* text, TrkDialRecord* record);
// As the user would dial it; empty for a record that isn't valid.
void trkCall_FormatDialRecord(const TrkDialRecord& record, std::span<char> text);

ListProvider trkCodes_CreateItemsList(bool onLastChoice);
void trkCodes_ItemName(const ListProviderState& state, std::span<char> text);  // what it dials
uint16_t trkCodes_ItemNumber(const ListProviderState& state);                  // its short code

ListProvider trkCodes_CreateCodesList();
void trkCodes_CodeText(const ListProviderState& state, std::span<char> text);  // "*701"
