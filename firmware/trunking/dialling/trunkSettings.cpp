#include "trunking/dialling/trunkSettings.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/textCodec.h"
#include "platform/sysErr.h"
#include "settings/dialling.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "settings/zones.h"
#include "storage/config/paramLinks.h"
#include "storage/config/persStore.h"
#include "trunking/calls/serviceReport.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/trunkDirectory.h"
#include "trunking/groups/selList.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/system/huntFlags.h"

namespace {

constexpr uint16_t FIRST_STATUS_CODE = 101;
constexpr uint16_t LAST_STATUS_CODE = 110;
constexpr uint16_t LAST_LONG_FLEET = 89;

struct SentName {  // as it is stored
    uint8_t isValid;
    char text[32];
};
static_assert(sizeof(SentName) == 33);

// Plan and address are read once: they hold until the restart that follows a change of system.
constinit struct {
    std::optional<DialPlanKind> plan;
    std::optional<TrunkAddressParts> ownAddress;
    CallPhase callPhase;
    uint8_t serviceFlags;
    uint16_t statusCodeMask;
    char keyText[32];
} self{};

// The records of the system in use, in a table that is sorted by system.
struct Run : ParamRun {
    template <class Test>
    uint16_t find(Test fits) const {
        for (uint16_t record = first; record < end; record++) {
            if (fits(record)) return record;
        }
        return PARAM_NO_RECORD;
    }
    uint16_t with(ParamField field, uint32_t value) const {
        return find([&](uint16_t record) { return paramDb_ReadField(field, record) == value; });
    }
    uint16_t between(ParamField low, ParamField high, uint32_t value) const {
        return find([&](uint16_t record) {
            return value >= paramDb_ReadField(low, record) &&
                   value <= paramDb_ReadField(high, record);
        });
    }
    uint16_t at(uint16_t position) const {
        return position < end - first ? first + position : PARAM_NO_RECORD;
    }
};

Run runOf(ParamField systemField) {
    if (!paramDb_IsLoaded(1)) sysErr_FatalStop(systemField);
    return {paramDb_FindRun({{systemField, dbGet_CurrentSelection()}})};
}

Run storedNumbers() { return runOf(storedNumber_system); }
Run statuses() { return runOf(trunkStatus_system); }
Run statusCodes() { return runOf(statusCode_system); }
Run listRecords() { return runOf(selection_system); }
Run fleets() { return runOf(fleet_system); }

uint16_t readText(ParamField field, uint16_t record, std::span<char> text) {
    std::ranges::fill(text, '\0');
    if (text.empty() || record == PARAM_NO_RECORD) return 0;
    return paramDb_ReadRecordField(nullptr, field, record, text.size() - 1, text.data());
}

DialPlanKind readPlan() {
    const auto plan = static_cast<ParamNumberingPlan>(tcfg_Read(numbering_plan));
    switch (plan) {
        case NUMBERING_PLAN_FLEETS:
            return DIAL_PLAN_MPT1343;
        case NUMBERING_PLAN_BLOCKS:
            return DIAL_PLAN_BLOCK;
        case NUMBERING_PLAN_PLAIN:
            return DIAL_PLAN_DIRECT24;
        case NUMBERING_PLAN_IDENT_BANDS:
            return DIAL_PLAN_PREFIX_IDENT;
        case NUMBERING_PLAN_DMR_FLEETS:
            return DIAL_PLAN_FLEET24;
    }
    sysErr_Record(96, plan);
    return DIAL_PLAN_DIRECT24;
}

TrunkAddressParts addressOf(ParamField prefix, ParamField ident) {
    return {tcfg_GetNumberingScheme(), static_cast<uint16_t>(tcfg_Read(prefix)),
            static_cast<uint16_t>(tcfg_Read(ident))};
}

// MPT1327 addresses don't say what they are: the own fleet's range does.
ConfiguredAddress reportAddress(ParamField prefix, ParamField ident, ParamField isGroup) {
    const TrunkAddressParts parts = addressOf(prefix, ident);
    if (parts.scheme == TRUNK_SCHEME_LONG) return {parts, tcfg_Read(isGroup) == 1};
    return {parts, tcfg_IsFleetGroup(parts.prefix, parts.ident)};
}

IdentRange bandRange(uint16_t prefix, ParamField low, ParamField high) {
    uint16_t record;
    if (!tcfg_FindBand(prefix, &record)) return {};
    return {static_cast<uint16_t>(paramDb_ReadField(low, record)),
            static_cast<uint16_t>(paramDb_ReadField(high, record))};
}

IdentRange ownRange(IdentRange (*ofBand)(uint16_t prefix), ParamField low, ParamField high) {
    if (tcfg_GetSystemKind() == DIAL_PLAN_PREFIX_IDENT)
        return ofBand(tcfg_GetOwnAddressParts().prefix);
    return {static_cast<uint16_t>(tcfg_Read(low)), static_cast<uint16_t>(tcfg_Read(high))};
}
IdentRange ownUnits() {
    return ownRange(tcfg_GetBandUnits, numbering_firstUnit, numbering_lastUnit);
}
IdentRange ownGroups() {
    return ownRange(tcfg_GetBandGroups, numbering_firstGroup, numbering_lastGroup);
}

bool isOwn(IdentRange range, uint16_t prefix, uint16_t ident) {
    return prefix == tcfg_GetOwnAddressParts().prefix && range.holds(ident);
}

ListedFleet fleetOf(uint16_t record) {
    const bool isGroup = paramDb_ReadField(fleet_isGroup, record);
    const uint16_t lowest =
        (isGroup ? 90 : 20) * (paramDb_ReadField(fleet_longNumbers, record) ? 10 : 1);
    return {.isGroup = isGroup,
            .prefix = static_cast<uint16_t>(paramDb_ReadField(fleet_prefix, record)),
            .baseIdent = static_cast<uint16_t>(
                (paramDb_ReadField(fleet_fleet, record) - DIAL_FLEET_OFFSET) * 2),
            .lowestMember = lowest,
            .highestMember = static_cast<uint16_t>(lowest + paramDb_ReadField(fleet_span, record))};
}

bool sentNameItem(PersItem* item) {
    const uint8_t system = dbGet_CurrentSelection();
    *item = static_cast<PersItem>(PERS_ITEM_SENT_NAME_0 + system);
    return system < SYSTEM_NONE;
}

bool storeSentName(bool clear, const char* text) {
    SentName name{.isValid = !clear};
    if (!clear) {
        if (strlen(text) >= sizeof name.text) {
            sysErr_Record(2842, strlen(text));
            return false;
        }
        strcpy(name.text, text);
    }
    PersItem item;
    if (!sentNameItem(&item)) {
        sysErr_Record(2826, dbGet_CurrentSelection());
        return false;
    }
    if (!persStore_BeginWrite()) return false;
    persStore_WriteItem(item, &name, sizeof name);
    persStore_EndWrite();
    return true;
}

uint8_t sentNameLimit() {
    constexpr uint8_t limits[] = {31, 27, 13, 7, 27};  // by the format: what its characters take
    if (!tcfg_Read(ownUnit_nameLimited)) return 0;
    const uint8_t format = tcfg_GetTextLimitCode();
    return format < std::size(limits) ? limits[format] : 7;
}

bool isInDirectory(uint16_t group) {
    return group != 0 && group >= trkDir_FirstB() && group <= trkDir_LastB();
}

}  // namespace

// --- One setting each

uint8_t tcfg_GetSystemKey(uint16_t record) { return paramDb_ReadField(system_number, record); }
uint32_t tcfg_GetHoldTimeMs() { return tcfg_Read(dmrCalls_holdSeconds) * 1000; }
bool tcfg_IsHomeNumber(uint16_t prefix, uint16_t ident) {
    return prefix == tcfg_GetOwnAddressParts().prefix && ident == tcfg_Read(numbering_homeUnit) &&
           !tcfg_Read(permissions_homeNumber);
}
uint8_t tcfg_GetTextLimitCode() { return tcfg_Read(ownUnit_nameFormat); }
uint8_t tcfg_GetHomePolicy() { return tcfg_Read(ownUnit_homePolicy); }
uint8_t tcfg_GetHomeMode() { return tcfg_Read(ownUnit_homeMode); }
uint16_t tcfg_GetHomeNumber() { return tcfg_Read(ownUnit_homeNumber); }

uint32_t tcfg_Read(ParamField field) { return paramDb_ReadField(field, tcfg_GetSystemRecord()); }

// --- The system

uint16_t tcfg_GetSystemRecord() {
    const uint16_t record = dbGet_CurrentSelectionIndex();
    if (record == PARAM_NO_RECORD) sysErr_FatalStop(dbGet_CurrentSelection());
    return record;
}

uint16_t tcfg_GetSystemName(std::span<char> text) {
    return readText(listItem_name, tcfg_Read(system_name), text);
}

ParamSystemType tcfg_GetOperatingKindCode() {
    const uint8_t type = dbGet_SystemType();
    if (type > SYSTEM_TYPE_BOTH) sysErr_FatalStop(type);
    return static_cast<ParamSystemType>(type);
}

TrunkSignalling tcfg_GetSignalling() {
    Be32 stored;
    persStore_ReadItem(PERS_ITEM_TRUNKING_KIND, &stored, sizeof stored);
    if (stored <= TRUNK_SIGNALLING_MPT) return static_cast<TrunkSignalling>(uint32_t{stored});
    const bool isDmr = tcfg_GetOperatingKindCode() == SYSTEM_TYPE_DMR_TIER3;
    const TrunkSignalling first = isDmr ? TRUNK_SIGNALLING_DMR : TRUNK_SIGNALLING_MPT;
    tcfg_SetSignalling(first);
    return first;
}

void tcfg_SetSignalling(TrunkSignalling signalling) {
    if (signalling > TRUNK_SIGNALLING_MPT) {
        sysErr_Record(2257, signalling);
        return;
    }
    const Be32 stored = signalling;
    persStore_SaveItem(PERS_ITEM_TRUNKING_KIND, &stored, sizeof stored);
}

bool tcfg_IsTrunkModeSet() { return hunt_GetTrunkMode() != TRUNK_MODE_NONE; }

bool tcfg_AnySpecialMode() {
    return tcfg_IsTrunkModeSet() || tcfg_Read(numbering_groupsAfterRebuild) ||
           tcfg_Read(numbering_groupsAfterChange) || tcfg_Read(numbering_groupsAfterAll);
}

bool tcfg_HasChannelNumbered(uint16_t channel) {
    const Run bands = runOf(trunkBand_system);
    return bands.between(trunkBand_firstChannel, trunkBand_lastChannel, channel) != PARAM_NO_RECORD;
}

// --- The call

void tcfg_ResetCallState() {
    self.callPhase = CALL_PHASE_IDLE;
    self.serviceFlags = 0;
}

CallPhase tcfg_GetCallPhase() { return self.callPhase; }

void tcfg_SetCallPhase(CallPhase phase) {
    self.callPhase = phase;
    if (phase == CALL_PHASE_IDLE) {
        callMgr_TermCallIdle();
    } else {
        callMgr_TermCallActive();
    }
}

bool tcfg_IsOutgoingPhase() {
    return self.callPhase == CALL_PHASE_OUTGOING || self.callPhase == CALL_PHASE_CONNECTED_OUT;
}

uint8_t tcfg_GetServiceFlags() { return self.serviceFlags; }
bool tcfg_TestServiceFlags(uint8_t flags) { return self.serviceFlags & flags; }
uint8_t tcfg_SetServiceFlags(uint8_t flags) { return self.serviceFlags |= flags; }
uint8_t tcfg_ClearServiceFlags(uint8_t flags) { return self.serviceFlags &= ~flags; }

uint8_t tcfg_ReportKind() {
    const uint8_t kind = tcfg_Read(permissions_reportKind);
    return kind <= 2 ? kind : 0;
}

// --- Numbering

DialPlanKind tcfg_GetSystemKind() {
    if (!self.plan) self.plan = readPlan();
    return *self.plan;
}

TrunkScheme tcfg_GetNumberingScheme() {
    const bool isLong = tcfg_GetSystemKind() & (DIAL_PLAN_FLEET24 | DIAL_PLAN_DIRECT24);
    return isLong ? TRUNK_SCHEME_LONG : TRUNK_SCHEME_MPT;
}

TrunkAddressParts tcfg_GetOwnAddressParts() {
    if (!self.ownAddress) self.ownAddress = addressOf(numbering_ownPrefix, ownUnit_unit);
    return *self.ownAddress;
}

TrunkAddressParts tcfg_GetOwnFleet() { return addressOf(numbering_ownPrefix, numbering_homeUnit); }

uint16_t tcfg_GetFirstUnit() { return ownUnits().low; }
uint16_t tcfg_GetLastUnit() { return ownUnits().high; }
uint16_t tcfg_GetFirstGroup() { return ownGroups().low; }
uint16_t tcfg_GetLastGroup() { return ownGroups().high; }

bool tcfg_IsFleetUnit(uint16_t prefix, uint16_t ident) {
    if (tcfg_GetNumberingScheme() == TRUNK_SCHEME_LONG) sysErr_Record(2897, prefix, ident);
    return isOwn(ownUnits(), prefix, ident);
}

bool tcfg_IsFleetGroup(uint16_t prefix, uint16_t ident) {
    if (tcfg_GetNumberingScheme() == TRUNK_SCHEME_LONG) sysErr_Record(2912, prefix, ident);
    return isOwn(ownGroups(), prefix, ident);
}

bool tcfg_IsFleetGroupAddress(TrunkAddress address) {
    if (address.scheme == TRUNK_SCHEME_LONG) sysErr_Record(2615, address.value);
    const TrunkAddressParts parts = trunkAddr_Split(address);
    return tcfg_IsFleetGroup(parts.prefix, parts.ident);
}

uint16_t tcfg_GetDialBaseA() {
    const int first = tcfg_Read(numbering_firstUnit);
    if (tcfg_GetSystemKind() == DIAL_PLAN_MPT1343) return first / 2 + DIAL_FLEET_OFFSET;
    if (tcfg_GetSystemKind() != DIAL_PLAN_FLEET24) return 0;
    const int fleet = first <= 15400 ? (first - 1) / 700 + 20 : (first - 15401) / 350 + 42;
    return fleet <= LAST_LONG_FLEET ? fleet : 0;
}

uint16_t tcfg_GetDialBaseB() {
    const int first = tcfg_Read(numbering_firstGroup);
    if (tcfg_GetSystemKind() == DIAL_PLAN_MPT1343) return first / 2 + DIAL_FLEET_OFFSET;
    if (tcfg_GetSystemKind() != DIAL_PLAN_FLEET24 || first == 0) return 0;
    const int fleet = (first - 1) / 100 + 20;
    return fleet <= LAST_LONG_FLEET ? fleet : 0;
}

bool tcfg_FindBand(uint16_t prefix, uint16_t* record) {
    *record = runOf(identBand_system).between(identBand_firstPrefix, identBand_lastPrefix, prefix);
    return *record != PARAM_NO_RECORD;
}

IdentRange tcfg_GetBandUnits(uint16_t prefix) {
    return bandRange(prefix, identBand_firstUnit, identBand_lastUnit);
}
IdentRange tcfg_GetBandGroups(uint16_t prefix) {
    return bandRange(prefix, identBand_firstSecondGroup, identBand_lastSecondGroup);
}
IdentRange tcfg_GetBandListenGroups(uint16_t prefix) {
    return bandRange(prefix, identBand_firstGroup, identBand_lastGroup);
}

bool tcfg_MapNumber(uint16_t prefix, NumberBlocks* blocks) {
    const uint16_t record =
        runOf(numberBlock_system).between(numberBlock_firstPrefix, numberBlock_lastPrefix, prefix);
    if (record == PARAM_NO_RECORD) return false;
    blocks->blocks = paramDb_ReadField(numberBlock_blocks, record);
    blocks->groupBlocks = paramDb_ReadField(numberBlock_groupBlocks, record);
    return true;
}

bool tcfg_GetChannelBlock(uint16_t position, ListedFleet* fleet) {
    const uint16_t record = fleets().at(position);
    if (record == PARAM_NO_RECORD || paramDb_ReadField(fleet_fleet, record) == 0) return false;
    *fleet = fleetOf(record);
    return true;
}

uint32_t tcfg_ChannelNumberOf(uint16_t prefix, uint16_t ident) {
    const Run run = fleets();
    for (uint16_t record = run.first; record < run.end; record++) {
        const ListedFleet fleet = fleetOf(record);
        const int span = fleet.highestMember - fleet.lowestMember;
        const bool isUnused = span == 199 && !paramDb_ReadField(fleet_longNumbers, record);
        const int member = ident - fleet.baseIdent;
        if (isUnused || fleet.prefix != prefix || member < 0 || member > span) continue;
        return (fleet.isGroup ? 80000 : 20000) + (record - run.first) * 1000 + fleet.lowestMember +
               member;
    }
    return 0;
}

bool tcfg_HasSpeechPrivacy() {
    const uint16_t record = dbGet_FindCurrentIn(trunkPrivacy_system, 0);
    return record != PARAM_NO_RECORD && paramDb_ReadField(trunkPrivacy_on, record);
}

// --- Stored numbers, statuses and codes

uint16_t tcfg_GetEntryText(uint16_t record, std::span<char> text) {
    return readText(storedNumber_number, record, text);
}

uint16_t tcfg_GetEntryTextLength(uint16_t record) {
    return paramDb_ElementCount(nullptr, storedNumber_number, record);
}

bool tcfg_GetEntryTextAt(uint16_t position, std::span<char> text) {
    const uint16_t record = storedNumbers().at(position);
    tcfg_GetEntryText(record, text);
    return record != PARAM_NO_RECORD;
}

uint16_t tcfg_FindEntryByCode(uint8_t code, uint16_t* position) {
    const Run run = storedNumbers();
    const uint16_t record = run.with(storedNumber_code, code);
    if (record == PARAM_NO_RECORD) return 0;
    *position = record - run.first;
    return tcfg_GetEntryTextLength(record);
}

uint16_t tcfg_GetNamedEntryText(uint16_t item, std::span<char> text) {
    if (item >= paramDb_RecordCount(table_storedNumber))
        return tcfg_GetEntryText(PARAM_NO_RECORD, text);
    return tcfg_GetEntryText(
        paramDb_ReadField(listItem_value, tcfg_Read(system_firstStored) + item), text);
}

bool tcfg_FindDirectoryRecord(uint16_t status, uint16_t* record) {
    *record = statuses().with(trunkStatus_value, status);
    return *record != PARAM_NO_RECORD;
}

uint16_t tcfg_GetDirectoryText(uint16_t status, std::span<char> text) {
    uint16_t record;
    const uint16_t item =
        tcfg_FindDirectoryRecord(status, &record) ? paramDb_ReadField(trunkStatus_text, record) : 0;
    return readText(listItem_name, item != 0 ? item : PARAM_NO_RECORD, text);
}

bool tcfg_IsDirectoryEntryOpen(uint16_t status) {
    uint16_t record;
    return !tcfg_FindDirectoryRecord(status, &record) ||
           paramDb_ReadField(trunkStatus_allowed, record);
}

uint8_t tcfg_GetStatusMode() {
    uint8_t status;
    persStore_ReadItem(PERS_ITEM_SERVICE_MODE, &status, sizeof status);
    return status;
}

void tcfg_SetStatusMode(uint8_t status) {
    persStore_SaveItem(PERS_ITEM_SERVICE_MODE, &status, sizeof status);
}

bool tcfg_FindStatusCode(uint16_t code, uint8_t* value, bool* flag) {
    *value = 0;
    *flag = true;
    if (code < FIRST_STATUS_CODE || code > LAST_STATUS_CODE) return false;
    const uint16_t record = statusCodes().with(statusCode_code, code);
    if (record == PARAM_NO_RECORD) return false;
    *value = paramDb_ReadField(statusCode_value, record);
    *flag = paramDb_ReadField(statusCode_flag, record) == 1;
    return true;
}

void tcfg_ScanStatusCodes() {
    const Run run = statusCodes();
    self.statusCodeMask = 0;
    for (uint16_t code = FIRST_STATUS_CODE; code <= LAST_STATUS_CODE; code++) {
        if (run.with(statusCode_code, code) != PARAM_NO_RECORD)
            self.statusCodeMask |= 1 << (code - FIRST_STATUS_CODE);
    }
}

uint16_t tcfg_GetStatusCodeMask() { return self.statusCodeMask; }

uint16_t tcfg_GetKeyNumber(std::span<char> text) {
    return readText(numbering_storedNumber, dbGet_CurrentSelectionIndex(), text);
}

uint16_t tcfg_GetKeyNumberChecked(std::span<char> text) {
    if (text.empty()) sysErr_Record(1136);
    return tcfg_GetKeyNumber(text);
}

uint16_t tcfg_GetOtherEmergencyNumber(std::span<char> text) {
    return readText(numbering_specialNumber, dbGet_CurrentSelectionIndex(), text);
}

uint16_t tcfg_GetStartStatusNumber(std::span<char> text) {
    return readText(numbering_startStatus, dbGet_CurrentSelectionIndex(), text);
}

uint16_t tcfg_GetServiceReportText(std::span<char> text) {
    return readText(trunkEmergency_serviceText, dbGet_CurrentSelectionIndex(), text);
}

void tcfg_LoadIndicatorTexts() {
    readText(trunkEmergency_keyNumber, tcfg_GetSystemRecord(), self.keyText);
}

bool tcfg_HasIndicatorText(IndicatorText which) { return tcfg_GetIndicatorText(which)[0] != '\0'; }

const char* tcfg_GetIndicatorText(IndicatorText which) {
    switch (which) {
        case INDICATOR_TEXT_KEY:
            return self.keyText;
        case INDICATOR_TEXT_EMERGENCY:
            return "*9#";
    }
    return "";
}

// --- The name that the radio sends

TrunkTextInfo tcfg_GetTrunkText(std::span<char> text) {
    SentName name{};
    PersItem item;
    if (sentNameItem(&item)) persStore_ReadItem(item, &name, sizeof name);
    if (!name.isValid)
        return {readText(ownUnit_sentName, tcfg_GetSystemRecord(), text), true, sentNameLimit()};
    name.text[sizeof name.text - 1] = '\0';
    baseLib_StrlcpyUtf8(text.data(), name.text, text.size());
    return {static_cast<uint16_t>(strlen(text.data())), false, sentNameLimit()};
}

void tcfg_SetTrunkText(bool clear, const char* text) {
    callMgr_SendLabelReport(storeSentName(clear, text), true);
}

// --- Emergency and reports

ConfiguredAddress tcfg_GetEmergencyTarget() {
    return {addressOf(numbering_emergencyPrefix, numbering_emergencyUnit),
            tcfg_Read(numbering_emergencyIsGroup) == 1};
}

TrunkAddressParts tcfg_GetDialledEmergencyTarget() {
    return addressOf(numbering_dialledEmergencyPrefix, numbering_dialledEmergencyUnit);
}

ConfiguredAddress tcfg_GetReportTarget() {
    return reportAddress(dataOptions_reportPrefix, dataOptions_reportUnit,
                         dataOptions_reportToGroup);
}

ConfiguredAddress tcfg_GetAlarmTarget() {
    return reportAddress(dataOptions_alarmPrefix, dataOptions_alarmUnit, dataOptions_alarmToGroup);
}

// --- Horn and lights

uint32_t tcfg_GetOptionMask() {
    constexpr struct {
        AlertOption option;
        ParamField field;
    } options[] = {
        {ALERT_OPTION_SPEECH, alertOptions_speechCalls},
        {ALERT_OPTION_DATA, alertOptions_dataCalls},
        {ALERT_OPTION_STATUS, alertOptions_statuses},
        {ALERT_OPTION_TEXT, alertOptions_texts},
        {ALERT_OPTION_UNIT, alertOptions_unitCalls},
        {ALERT_OPTION_GROUP, alertOptions_groupCalls},
        {ALERT_OPTION_UNIT_NORMAL, alertOptions_unitNormal},
        {ALERT_OPTION_UNIT_EMERGENCY, alertOptions_unitEmergency},
        {ALERT_OPTION_INCLUDE, alertOptions_includeCalls},
        {ALERT_OPTION_DATA_NORMAL, alertOptions_dataNormal},
        {ALERT_OPTION_DATA_EMERGENCY, alertOptions_dataEmergency},
        {ALERT_OPTION_GROUP_NORMAL, alertOptions_groupNormal},
        {ALERT_OPTION_GROUP_EMERGENCY, alertOptions_groupEmergency},
    };
    uint32_t mask = 0;
    for (const auto& row : options) {
        if (paramDb_ReadField(row.field)) mask |= row.option;
    }
    return mask;
}

bool tcfg_OptionsAllowed(uint32_t options) {
    return options != 0 && (options & ~tcfg_GetOptionMask()) == 0;
}

// --- The groups that the radio follows

uint8_t tcfg_CountListRecords() {
    const Run run = listRecords();
    const int count = run.end - run.first;
    if (count == 1 && paramDb_ReadField(selection_unit, run.first) == 0) return 0;
    return std::min(count, UINT8_MAX);
}

SelectionEntry tcfg_ReadListRecord(uint8_t position) {
    uint16_t record = listRecords().at(position);
    if (record == PARAM_NO_RECORD) {
        sysErr_Record(1747, position);
        record = 0;
    }
    const auto read = [record](ParamField field) {
        return static_cast<uint16_t>(paramDb_ReadField(field, record));
    };
    SelectionEntry entry{};
    entry.address = {tcfg_GetNumberingScheme(), read(selection_prefix), read(selection_unit)};
    entry.dirA = read(selection_zone);
    entry.dirB = read(selection_group);
    entry.optionA = read(selection_optionA);
    entry.optionB = read(selection_optionB);
    entry.countFlag = read(selection_counts);

    if (read(selection_noLabel)) entry.kind |= SEL_NO_LABEL;
    auto kind = static_cast<ParamSelectionKind>(read(selection_kind));
    const bool needsCategory =
        kind == SELECTION_KIND_CATEGORY_A || kind == SELECTION_KIND_CATEGORY_B;
    if (needsCategory && (read(selection_category) < 1 || read(selection_category) > 8)) {
        sysErr_Record(599, record, read(selection_category));
        kind = SELECTION_KIND_FIXED;
    }
    switch (kind) {
        case SELECTION_KIND_ADDRESS:
            entry.flags |= SEL_CHOSEN;
            break;
        case SELECTION_KIND_FIXED:
            entry.kind |= SEL_KIND_HOME;
            break;
        case SELECTION_KIND_CATEGORY_B:
            entry.kind |= SEL_KIND_OPTIONAL;
            [[fallthrough]];
        case SELECTION_KIND_CATEGORY_A:
            entry.kind |= read(selection_category);
            break;
    }
    if (read(selection_chosen) == 1) entry.flags |= SEL_CHOSEN;
    if (read(selection_chosen) == 2) entry.flags |= SEL_CHOSEN | SEL_CHOSEN_EXTRA;

    if (read(selection_linked)) {
        entry.sysLinkFlag = paramDb_ReadField(trunkPair_addressOption, read(selection_link));
        entry.sysLinkMode =
            paramDb_ReadField(trunkPair_kind, read(selection_link)) == TRUNK_PAIR_KIND_UNIT;
    }
    const bool isHomeOrOverride = position < 2 && paramDb_ReadField(directoryUse_directory);
    if (entry.address.ident == 0 && !isInDirectory(entry.dirB) && !isHomeOrOverride)
        entry.flags = 0;
    return entry;
}

bool tcfg_IsHiddenNumber(uint16_t group) {
    return !isInDirectory(group) || paramDb_ReadField(trunkGroup_hidden, group);
}
