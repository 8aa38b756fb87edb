// Dialled numbers of a trunked system as records and back, and the lists of its stored numbers and
// of the systems (trkCodes_).
#pragma once
#include "pers/interface/trunkMessages.h"
#include "pers/lists/listProv.h"

TrkDialOutcome trkCall_ParseDial(const char* text, TrkDialRecord* record);
// Empty for a record that isn't valid.
enum TrkDialStyle : uint8_t { TRK_STYLE_DIALLED, TRK_STYLE_SHOWN };  // with its codes; with dashes
void trkCall_FormatDialRecord(const TrkDialRecord& record, std::span<char> text,
                              TrkDialStyle style = TRK_STYLE_DIALLED);

ListProvider trkCodes_CreateItemsList(bool onLastChoice);
void trkCodes_ItemName(const ListProviderState& state, std::span<char> text);  // what it dials
uint16_t trkCodes_ItemNumber(const ListProviderState& state);                  // its short code

ListProvider trkCodes_CreateCodesList();
void trkCodes_CodeText(const ListProviderState& state, std::span<char> text);  // "*701"
