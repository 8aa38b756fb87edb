// Which kind of number has been dialled (dialPlan_): one table of digit patterns for all five
// numbering plans, each with its action. Only for the modules of the dialling plan.
#pragma once
#include "trunking/dialling/dialAct.h"
#include "trunking/dialling/trunkSettings.h"

// What is left of a dialled string. Its end counts as a '#', which also ends it.
struct DialCursor {
    std::string_view rest;

    char at(size_t place) const { return place < rest.size() ? rest[place] : '#'; }
    bool isAtEnd() const { return at(0) == '#'; }
    bool takeStar();
    DialNumber takeDigits(size_t most = std::string_view::npos);
};

// The number at the cursor, which moves behind it unless the result has no code.
DialResult dialPlan_MatchNumber(DialCursor& cursor);
DialResult dialPlan_MatchFinalNumber(DialCursor cursor);  // nothing may follow it
