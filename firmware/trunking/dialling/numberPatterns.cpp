#include "trunking/dialling/numberPatterns.h"

#include <algorithm>

#include "settings/systems.h"

namespace {

constexpr size_t LONGEST_PATTERN = 10;

constexpr uint8_t M = DIAL_PLAN_MPT1343;
constexpr uint8_t B = DIAL_PLAN_BLOCK;
constexpr uint8_t P = DIAL_PLAN_PREFIX_IDENT;
constexpr uint8_t F = DIAL_PLAN_FLEET24;
constexpr uint8_t X = DIAL_PLAN_DIRECT24;

DialResult nothing(DialNumber) { return DIAL_IS_INVALID; }
DialResult pabxBehindFirstDigit(DialNumber number) { return dialAct_Pabx(number.substr(1)); }

// By the mode of the block plan. No table of leading digits can be configured yet, so that mode has
// no such numbers.
template <DialAction Otherwise>
DialResult fourDigits(DialNumber number) {
    if (tcfg_Read(numbering_blockMode) == NUMBERING_BLOCK_MODE_LEADING_DIGIT)
        return DIAL_IS_INVALID;
    return tcfg_Read(numbering_blockMode) == NUMBERING_BLOCK_MODE_OWN_PREFIX
               ? dialAct_BlockNumber(number)
               : Otherwise(number);
}

// A pattern's fields are digits, a range of them, or +n: any n more. The first row that fits holds.
struct DialPatternRow {
    uint8_t plans;
    std::string_view pattern;
    DialAction action;
};
// clang-format off
constexpr DialPatternRow patterns[] = {
    {M | B | P | F, "0-9",                        dialAct_StoredNumber},
    {X,             "1-9",                        dialAct_Direct24},

    {M | B | P,     "03-06",                      dialAct_Extension},
    {M | B | P,     "10-19",                      dialAct_StoredNumber},
    {M | B,         "2-8 +1",                     dialAct_FleetIndividual},
    {M | B,         "9 +1",                       dialAct_FleetGroup},
    {M | B | P,     "*1-*9",                      dialAct_ShortCode},
    {F,             "00-99",                      dialAct_StoredNumber},
    {X,             "1-9 +1",                     dialAct_Direct24},

    {B,             "000",                        dialAct_Emergency},
    {M | B | P,     "000-099",                    dialAct_StoredNumber},
    {M | P,         "100",                        dialAct_ServiceIdent},
    {M | P,         "101-110",                    dialAct_ListEntry},
    {M | P,         "1 1-9 1",                    dialAct_ServiceIdent},
    {M | P,         "112",                        dialAct_Emergency},
    {M | B,         "2-8 +2",                     dialAct_FleetIndividual},
    {M | B,         "900-998",                    dialAct_FleetGroup},
    {F,             "2-8 +2",                     dialAct_Fleet24},
    {F,             "900-999",                    dialAct_Fleet24},
    {M | B | P,     "999",                        dialAct_Emergency},
    {B,             "101-110",                    dialAct_ListEntry},
    {B,             "1 1-9 1",                    dialAct_ServiceIdent},
    {B,             "100",                        dialAct_ServiceIdent},
    {B,             "112",                        dialAct_Emergency},
    {M | B | P,     "*01-*49",                    dialAct_ShortCode},
    {F,             "100-109",                    dialAct_SpecialIdent24},
    {X,             "1-9 +2",                     dialAct_Direct24},

    {M,             "100-899 +1",                 dialAct_Extension},
    {B,             "100-899 +1",                 fourDigits<dialAct_Extension>},
    {B,             "900-999 +1",                 fourDigits<nothing>},
    {B,             "000-099 +1",                 fourDigits<dialAct_Pstn>},
    {P,             "0001-8100",                  dialAct_PrefixIdent},
    {X,             "1-9 +3",                     dialAct_Direct24},

    {B,             "0 +4",                       dialAct_Pstn},
    {M,             "0 +4",                       dialAct_Pabx},
    {M,             "20-29 020-089",              dialAct_InterFleet},
    {M,             "20-29 090-099",              dialAct_InterFleet},
    {M,             "20-29 200-899",              dialAct_InterFleet},
    {M,             "20-29 900-998",              dialAct_InterFleet},
    {M,             "3-6 1-8 +3",                 dialAct_Extension},
    {B,             "7-9 +4",                     dialAct_BlockNumber},
    {M,             "7-8 +4",                     dialAct_Pabx},
    {B,             "13-16 +3",                   pabxBehindFirstDigit},
    {M,             "90-99 020-089",              dialAct_InterFleet},
    {M,             "90-99 090-099",              dialAct_InterFleet},
    {M,             "90-99 200-899",              dialAct_InterFleet},
    {M,             "90-99 900-998",              dialAct_InterFleet},
    {P,             "0-9 +4",                     dialAct_Pabx},
    {F,             "20-89 9 +2",                 dialAct_Fleet24},
    {F,             "20-89 2-8 +2",               dialAct_Fleet24},
    {X,             "1-9 +4",                     dialAct_Direct24},

    {B,             "0 +5",                       dialAct_Pstn},
    {M,             "0 +5",                       dialAct_Pabx},
    {M,             "2001-6050 2-8 +1",           dialAct_OtherFleet},
    {M,             "2001-6050 9 +1",             dialAct_OtherFleet},
    {B,             "7-9 +5",                     dialAct_BlockNumber},
    {B,             "13-16 +4",                   pabxBehindFirstDigit},
    {M,             "7-8 +5",                     dialAct_Pabx},
    {P,             "0-9 +5",                     dialAct_Pabx},
    {F,             "328-806 100-109",            dialAct_SpecialIdent24},
    {F | X,         "01 +4",                      dialAct_Pstn24},
    {F | X,         "02 +4",                      dialAct_Pabx24},
    {X,             "1-9 +5",                     dialAct_Direct24},

    {B,             "0 +6",                       dialAct_Pstn},
    {M,             "0 +6",                       dialAct_Pabx},
    {M,             "2001-6050 2-8 +2",           dialAct_OtherFleet},
    {M,             "2001-6050 900-998",          dialAct_OtherFleet},
    {B,             "7-9 +6",                     dialAct_BlockNumber},
    {B,             "13-16 +5",                   pabxBehindFirstDigit},
    {M,             "7-8 +6",                     dialAct_Pabx},
    {P,             "000-127 0001-8100",          dialAct_PrefixIdent},
    {P,             "2-9 +6",                     dialAct_Pabx},
    {F | X,         "01 +5",                      dialAct_Pstn24},
    {F | X,         "02 +5",                      dialAct_Pabx24},
    {X,             "1-9 +6",                     dialAct_Direct24},

    {M | B | P,     "0 +7",                       dialAct_Pstn},
    {M | B | P,     "1 000-127 0001-8100",        dialAct_FullPrefixIdent},
    {B,             "7-9 +7",                     dialAct_BlockNumber},
    {B,             "13-16 +6",                   pabxBehindFirstDigit},
    {M,             "7-8 +7",                     dialAct_Pabx},
    {P,             "2-9 +7",                     dialAct_Pabx},
    {F,             "328-806 20-89 2-8 +2",       dialAct_Fleet24},
    {F,             "328-806 20-89 9 +2",         dialAct_Fleet24},
    {F | X,         "01 +6",                      dialAct_Pstn24},
    {F | X,         "02 +6",                      dialAct_Pabx24},
    {X,             "1-9 +7",                     dialAct_Direct24},

    {M | B | P,     "0 +8",                       dialAct_Pstn},
    {M,             "200-327 2001-6050 2-8 +1",   dialAct_OtherFleet},
    {M,             "200-327 2001-6050 9 +1",     dialAct_OtherFleet},
    {B,             "13-16 +7",                   pabxBehindFirstDigit},
    {M,             "7-8 +8",                     dialAct_Pabx},
    {P,             "2-9 +8",                     dialAct_Pabx},
    {F | X,         "01 +7",                      dialAct_Pstn24},
    {F | X,         "02 +7",                      dialAct_Pabx24},
    {F | X,         "1 +8",                       dialAct_Full24},
    {F | X,         "9 +8",                       dialAct_Full24},

    {M | B | P,     "0 +9",                       dialAct_Pstn},
    {B,             "13-16 +8",                   pabxBehindFirstDigit},
    {M,             "200-327 2001-6050 2-8 +2",   dialAct_OtherFleet},
    {M,             "200-327 2001-6050 900-998",  dialAct_OtherFleet},
    {F | X,         "01 +8",                      dialAct_Pstn24},
    {F | X,         "02 +8",                      dialAct_Pabx24},
};
// clang-format on

bool fits(std::string_view pattern, DialNumber number) {
    while (!pattern.empty() && pattern[0] != '+') {
        const std::string_view field = pattern.substr(0, pattern.find(' '));
        const std::string_view low = field.substr(0, field.find('-'));
        const std::string_view high = field.substr(field.size() - low.size());
        const DialNumber digits = number.substr(0, low.size());
        if (digits.size() < low.size() || digits < low || digits > high) return false;
        number.remove_prefix(digits.size());
        pattern.remove_prefix(std::min(field.size() + 1, pattern.size()));
    }
    return number.size() == (pattern.empty() ? 0u : pattern[1] - '0');
}

DialResult dialPlan_MatchPattern(DialNumber number) {
    char special[4];
    tcfg_GetOtherEmergencyNumber(special);
    if (number[0] != '*' && number == special) return dialAct_Emergency(number);
    if (number.size() > LONGEST_PATTERN) {
        return tcfg_GetNumberingScheme() == TRUNK_SCHEME_LONG ? dialAct_PrefixedDigits24(number)
                                                              : dialAct_Pstn(number);
    }
    for (const DialPatternRow& row : patterns) {
        if (row.plans & tcfg_GetSystemKind() && fits(row.pattern, number))
            return row.action(number);
    }
    return DIAL_IS_INVALID;
}

// Digits, or a star and one or two of them.
size_t dialPlan_NumberLength(DialCursor cursor) {
    if (!cursor.takeStar()) return cursor.takeDigits().size();
    const size_t digits = cursor.takeDigits().size();
    return digits == 1 || digits == 2 ? 1 + digits : 0;
}

}  // namespace

bool DialCursor::takeStar() {
    if (at(0) != '*') return false;
    rest.remove_prefix(1);
    return true;
}

DialNumber DialCursor::takeDigits(size_t most) {
    const DialNumber digits = rest.substr(0, std::min(rest.find_first_not_of("0123456789"), most));
    rest.remove_prefix(digits.size());
    return digits;
}

DialResult dialPlan_MatchNumber(DialCursor& cursor) {
    const size_t length = dialPlan_NumberLength(cursor);
    if (length == 0) return DIAL_IS_INVALID;
    const DialResult result = dialPlan_MatchPattern(cursor.rest.substr(0, length));
    if (result.code != DIAL_CODE_NONE) cursor.rest.remove_prefix(length);
    return result;
}

DialResult dialPlan_MatchFinalNumber(DialCursor cursor) {
    const DialResult result = dialPlan_MatchNumber(cursor);
    return result.code == DIAL_CODE_NONE || cursor.isAtEnd() ? result : DIAL_IS_INVALID;
}
