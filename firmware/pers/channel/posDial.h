// A channel or a scan list by its zone and number (posDial_), and what each zone has had last
// (posMemory_). In the task PERS.
#pragma once
#include "pers/interface/channelMessages.h"
#include "storage/config/channelNumbers.h"

bool posDial_Dial(uint32_t zone, uint32_t number, Requester requester);  // false: there is none

// What the user has typed, or chosen with the channel selector; a refusal is answered.
void posDial_OnTrunkRequest(const SelectionRequest& request, uint16_t zone);
void posDial_OnAddressRequest(const SelectionRequest& request, uint16_t zone);
// The position of a channel selector, in another zone; false: no selector has chosen one.
bool posDial_Redial(Requester requester, uint16_t zone);

void pers_PostMessage2800(ChannelEntry entry, Requester requester);  // selects a channel
void pers_PostMessage1ca9(uint16_t list, Requester requester);       // starts a scan list

// What the user has had last in each zone, counted from 0; false: nothing is remembered.
void posMemory_Start(bool trunked, bool always);
void posMemory_NoteTable07(ChannelEntry entry);
void posMemory_NoteTable10(uint16_t list);
bool posMemory_Get(uint16_t zoneIndex, uint16_t* record, bool* isScanList);
