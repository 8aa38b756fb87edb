#include "trunking/dialling/dialRecords.h"

#include "hal/board/boardId.h"
#include "pers/lists/dbList.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/dialling.h"
#include "settings/systems.h"
#include "storage/config/paramLinks.h"
#include "trunking/calls/callRecord.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/storedNumbers.h"

namespace {

uint16_t flagsOf(const TrkDialRecord& record) {
    constexpr uint16_t HIGHEST_PRIORITY = 3 * TRUNK_CALL_PRIORITY;
    uint16_t flags = 0;
    if (record.callKind == TRUNK_KIND_PRIORITY) flags = HIGHEST_PRIORITY;
    if (record.callKind == TRUNK_KIND_EMERGENCY) flags = TRUNK_CALL_EMERGENCY;
    if (record.isGroup) flags |= TRUNK_CALL_GROUP | (record.isBroadcast ? TRUNK_CALL_BROADCAST : 0);
    return flags;
}

// A radio without a display shows the short code.
bool trkCodes_ItemDetail(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    if (!dbList_GetItem(state, text, info)) return false;
    if (!hal_HasDisplay())
        baseLib_Snprintf(text.data(), text.size(), "%u", trkCodes_ItemNumber(state));
    return true;
}
constexpr ListProviderOps numberOps = dbList_Ops({.getItem = trkCodes_ItemDetail});
constexpr ListProviderOps systemOps = dbList_Ops({});

ListProvider ringFrom(uint16_t first, uint16_t start, const ListProviderOps& ops) {
    DbListBase* list = dbList_Alloc();
    dbList_Init(*list, first, start);
    return {list, &ops};
}

uint16_t ofThisSystem(ParamField field) {
    return paramDb_ReadOr(field, paramDb_FindFirst({{system_number, dbGet_CurrentSelection()}}));
}

}  // namespace

TrkDialOutcome trkCall_ParseDial(const char* text, TrkDialRecord* record) {
    *record = {};
    DialledAddress dialled;
    const DialledKind kind = callMgr_ParseDialledAddress(text, &dialled);
    if (kind == DIALLED_NOTHING) return TRK_DIAL_INVALID;
    if (kind != DIALLED_ADDRESS) return TRK_DIAL_TEXT;
    *record = {.prefix = dialled.prefix,
               .ident = dialled.ident,
               .extra = dialled.identBase,
               .extraByte = dialled.identBaseFlag,
               .valid = true};
    trkCall_DecodeExtras(record, dialled.flags);
    return TRK_DIAL_NUMBER;
}

void trkCall_FormatDialRecord(const TrkDialRecord& record, std::span<char> text,
                              TrkDialStyle style) {
    if (text.empty()) {
        sysErr_Record(59);
        return;
    }
    text[0] = '\0';
    if (!record.valid) return;
    const DialledFleet fleet = {record.extra, record.extraByte != 0};
    if (style == TRK_STYLE_SHOWN) {
        return dialPlan_FormatAddress(record.prefix, record.ident, record.origin, fleet,
                                      !record.isGroup, text);
    }
    dialPlan_DialStringForAddress(record.prefix, record.ident, record.origin, flagsOf(record),
                                  fleet, text);
}

// --- Stored numbers

ListProvider trkCodes_CreateItemsList(bool onLastChoice) {
    const uint16_t first = ofThisSystem(system_firstStored);
    uint16_t start = 0;
    if (onLastChoice) callMgr_ShortCodeName(callMgr_LoadItem119(), {}, &start);
    return ringFrom(first, start != 0 ? start : first, numberOps);
}

void trkCodes_ItemName(const ListProviderState& state, std::span<char> text) {
    paramDb_ReadTextOrNone(storedNumber_number, list_GetItemDbValue(state), text);
}

uint16_t trkCodes_ItemNumber(const ListProviderState& state) {
    return paramDb_ReadOr(storedNumber_code, list_GetItemDbValue(state));
}

// --- Systems

ListProvider trkCodes_CreateCodesList() {
    return ringFrom(paramDb_ReadOr(system_name, 0), ofThisSystem(system_name), systemOps);
}

void trkCodes_CodeText(const ListProviderState& state, std::span<char> text) {
    text[0] = '\0';
    if (text.size() < sizeof "*701") return;
    const unsigned system = paramDb_ReadOr(system_number, list_GetItemDbValue(state));
    baseLib_Snprintf(text.data(), text.size(), "*70%c", '1' + system);
}
