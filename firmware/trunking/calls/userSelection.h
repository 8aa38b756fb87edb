// What the user, a dialled code or the radio's location selects on a trunked system (trkUi_), as
// requests to the selection list or as calls. In the task PERS.
#pragma once
#include "pers/interface/trunkMessages.h"
#include "trunking/dialling/trunkDirectory.h"

void trkUi_OnSelectRequest(const TrunkSelectRequest& request);
void trkUi_OnCallState(const SelectionReply& reply);
void trkUi_OnPairSelected(const OverrideDialled& dialled);
void trkUi_OnPairOffered(const HomeDialled& dialled);
void trkUi_OnPreferredList(const CandidateZonesNotice& notice);
void trkUi_OnDialList(const HomeAssignmentNotice& notice);

void trkUi_SelectAsHome(TrkPair pair);
void trkUi_DialCorrected(TrkPair pair);  // the same with the nearest pair that exists

// Gives a group that isn't there and a zone that is open their defaults. Of the zone "any", hidden
// ones count only without `usableOnly`.
TrkPair trkUi_CompletePair(TrkPair pair, bool usableOnly);

void trkUi_ResolvePreferred();  // where emergency calls and reports go, from the current pair
void trkUi_ChooseWhoHelps(const TrunkStatus& shown);  // the former, without a directory
bool trkUi_PreferredOption();                         // the location chooses among the zones
