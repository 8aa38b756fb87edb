#include "trunking/system/huntRecord.h"

#include "cp/speaker/audioCorrection.h"
#include "gps/receiver/gpsFix.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "settings/dialling.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramEdit.h"
#include "storage/config/paramLinks.h"
#include "trunking/hunting/huntAdjacent.h"
#include "trunking/system/bandPlan.h"

namespace {

struct TrunkSystemRecord {
    TrunkAddress ownAddress;
    TrunkAddress homeAddress;  // as the personality has it
    HuntSerialNumber serialNumber;
    uint32_t db3Value;
    AudioProfileConfig channelProfile;
    uint32_t optionMask;
    uint8_t listedChannels;

    int16_t lowest, good, best;
    uint16_t ordinaryMargin, samePriorityMargin, preferredMargin, higherPriorityMargin;
    uint8_t supervisionSeconds, longestSearchSeconds;
    bool listOnly, registersAtStart, deregisters, learnsNeighbours, takesPriorities;
    uint32_t controlTimeslot;

    bool movesInService, votesByPriority, background;
    uint16_t voteMargin, backgroundSeconds, backgroundSlots;
    uint8_t voteSamples, backgroundPasses;

    uint8_t inactivitySeconds, ringingSeconds, blockedSeconds, leftGroupSeconds;
    bool ringsFirst, interruptsForEmergency, speechBarred;
    uint32_t dataReceived;
    uint8_t sendSeconds, receiveSeconds;
    bool reportsOn, dataWhileHunting, specialStatus, transferOption;

    uint32_t sendsGroups, groupsForm;
    bool countsDerived;

    bool dtmfOn, dtmfWhileDialling;
    uint16_t toneMs, otherToneMs, gapMs, leadMs, hangMs;
};
using Record = TrunkSystemRecord;

enum GroupsOverride : uint8_t { GROUPS_AS_SET, GROUPS_OFF, GROUPS_ON };

constexpr uint32_t OPTION_OWN_ADDRESS_MOVES = 0x0080;
constexpr uint32_t AIR_OPTIONS = 16;

constinit struct {
    uint8_t index = SYSTEM_NONE;
    Record* record;
    bool paramOverride;
    GroupsOverride groupsOverride;
    uint32_t listOptions;
} self{};

// A field of the selected system's first record in the table that has this key.
struct SystemRow {
    uint16_t record;

    explicit SystemRow(ParamField key) : record(hunt_FindSystemTableRecord(key, 0)) {}
    uint32_t operator()(ParamField field) const { return paramDb_ReadField(field, record); }
    uint16_t tenths(ParamField field) const { return (*this)(field)*10; }
    int16_t level(ParamField field) const { return static_cast<int8_t>((*this)(field)) * 10; }
};

uint32_t readOptionMask() {
    uint32_t mask = 0;
    for (uint32_t bit = 0; bit < AIR_OPTIONS; bit++) {
        const auto option = static_cast<ParamField>(airOptions_externalModem + 1 + bit);
        if (paramDb_ReadField(option)) mask |= 1u << bit;
    }
    return mask;
}

void readIdentity(Record& record) {
    const SystemRow numbering(numbering_system);
    const uint32_t plan = numbering(numbering_plan);
    const bool isLong = plan == NUMBERING_PLAN_PLAIN || plan == NUMBERING_PLAN_DMR_FLEETS;
    record.homeAddress =
        trunkAddr_Join({.scheme = isLong ? TRUNK_SCHEME_LONG : TRUNK_SCHEME_MPT,
                        .prefix = static_cast<uint16_t>(numbering(numbering_ownPrefix)),
                        .ident = static_cast<uint16_t>(SystemRow(ownUnit_system)(ownUnit_unit))});
    record.ownAddress = record.homeAddress;

    const uint32_t number = paramDb_ReadField(serialNumber_number);
    record.serialNumber = {.numberHigh = static_cast<uint8_t>(number >> 16 & 3),
                           .numberMiddle = static_cast<uint8_t>(number >> 8),
                           .numberLow = static_cast<uint8_t>(number),
                           .a = static_cast<uint8_t>(paramDb_ReadField(serialNumber_a)),
                           .b = static_cast<uint8_t>(paramDb_ReadField(serialNumber_b)),
                           .c = static_cast<uint8_t>(paramDb_ReadField(serialNumber_c))};
    record.db3Value = paramDb_Db3Value();
}

void readHunting(Record& record) {
    const SystemRow hunting(hunting_system);
    record.lowest = hunting.level(hunting_lowest);
    record.good = hunting.level(hunting_good);
    record.best = hunting.level(hunting_best);
    record.ordinaryMargin = hunting.tenths(hunting_ordinaryMargin);
    record.samePriorityMargin = hunting.tenths(hunting_samePriorityMargin);
    record.preferredMargin = hunting.tenths(hunting_preferredMargin);
    record.higherPriorityMargin = hunting.tenths(hunting_higherPriorityMargin);
    record.supervisionSeconds = hunting(hunting_supervision);
    record.longestSearchSeconds = hunting(hunting_longestSearch);
    record.backgroundSeconds = hunting(hunting_backgroundEvery);
    record.backgroundSlots = hunting(hunting_backgroundSlots);
    record.backgroundPasses = hunting(hunting_backgroundPasses);
    record.inactivitySeconds = hunting(hunting_inactivity);
    record.ringingSeconds = hunting(hunting_ringing);
    record.blockedSeconds = hunting(hunting_blocked);

    const SystemRow options(huntingOptions_system);
    record.listOnly = !options(huntingOptions_comprehensive);
    record.registersAtStart = options(huntingOptions_registersAtStart);
    record.deregisters = options(huntingOptions_deregisters);
    record.learnsNeighbours = options(huntingOptions_learnsNeighbours);
    record.takesPriorities = options(huntingOptions_takesPriorities);
    record.controlTimeslot = options(huntingOptions_controlTimeslot);
    record.background = options(huntingOptions_background);
    const uint32_t betterSite = options(huntingOptions_betterSite);
    record.movesInService = betterSite != HUNTING_OPTIONS_BETTER_SITE_OFF;
    record.votesByPriority = betterSite == HUNTING_OPTIONS_BETTER_SITE_BY_PRIORITY;
    record.voteMargin = options.tenths(huntingOptions_voteMargin);
    record.voteSamples = options(huntingOptions_voteSamples);

    record.listedChannels =
        std::min<uint16_t>(hunt_CountSystemTableRecords(huntChannel_system), 255);
}

void readCalls(Record& record) {
    const SystemRow numbering(numbering_system);
    record.ringsFirst = numbering(numbering_ringsFirst);
    record.dataReceived = numbering(numbering_groupLists);
    record.interruptsForEmergency = numbering(numbering_interruptsForEmergency);
    record.sendsGroups = numbering(numbering_sendsGroups);
    record.groupsForm = numbering(numbering_groupsForm);
    record.countsDerived = numbering(numbering_countsDerived);

    const SystemRow permissions(permissions_system);
    record.speechBarred = !permissions(permissions_dataCalls);
    record.leftGroupSeconds = permissions(permissions_leftGroupSeconds);

    const SystemRow data(dataOptions_system);
    record.sendSeconds = data(dataOptions_sendSeconds);
    record.receiveSeconds = data(dataOptions_receiveSeconds);
    record.reportsOn = data(dataOptions_reportsOn);
    record.dataWhileHunting = data(dataOptions_positionInDataCalls);
    record.specialStatus = data(dataOptions_statusAsksPosition);
    record.transferOption = data(dataOptions_transferOption);

    const SystemRow dtmf(callDtmf_system);
    record.dtmfOn = dtmf(callDtmf_on);
    record.dtmfWhileDialling = dtmf(callDtmf_onWhileDialling);
    record.toneMs = dtmf(callDtmf_toneMs);
    record.otherToneMs = dtmf(callDtmf_otherToneMs);
    record.gapMs = dtmf(callDtmf_gapMs);
    record.leadMs = dtmf(callDtmf_leadMs);
    record.hangMs = dtmf(callDtmf_hangMs);
}

template <class Value>
Value get(Value Record::*member, int error, Value neutral = {}) {
    if (self.record) return self.record->*member;
    sysErr_Record(error);
    return neutral;
}

Record& loaded() {
    if (!self.record) sysErr_FatalStop();
    return *self.record;
}

bool addressMayMove() { return self.record && self.record->optionMask & OPTION_OWN_ADDRESS_MOVES; }

ParamRun runOf(ParamField key) { return paramDb_FindRun({{key, self.index}}); }

HuntErrorWindows readWindows(ParamField frames, ParamField badLimit, ParamField windows) {
    const SystemRow hunting(hunting_system);
    return {.frames = static_cast<uint8_t>(hunting(frames)),
            .badLimit = static_cast<uint8_t>(hunting(badLimit)),
            .windows = static_cast<uint8_t>(hunting(windows))};
}

}  // namespace

// --- The selected system

uint8_t hunt_GetSystemIndex() {
    if (!dbGet_IsSystem(self.index)) sysErr_FatalStop(self.index);
    return self.index;
}

void hunt_SelectSystemIndex(uint8_t index) {
    if (!dbGet_IsSystem(index)) sysErr_FatalStop(index);
    self.index = index;
}

uint8_t hunt_LoadSystemRecord(uint8_t index) {
    hunt_SelectSystemIndex(index);
    band_Build(index);
    // Without any band it hunts for a control channel in vain.
    if (hunt_CountSystemTableRecords(trunkBand_system) == 0) sysErr_Record(207, index);

    Record record{.channelProfile = keyedRec_ForSystem(), .optionMask = readOptionMask()};
    readIdentity(record);
    readHunting(record);
    readCalls(record);
    if (!self.record) self.record = osHeap_New<Record>();
    *self.record = record;

    hunt_LoadLearnedChannels();
    return index;
}

uint16_t hunt_FindSystemTableRecord(ParamField key, uint16_t n) {
    const ParamRun run = runOf(key);
    return n < run.end - run.first ? run.first + n : PARAM_NO_RECORD;
}

uint16_t hunt_CountSystemTableRecords(ParamField key) {
    const ParamRun run = runOf(key);
    return run.end - run.first;
}

// --- The radio in that system

TrunkAddress hunt_GetOwnTrunkAddress() {
    return get(&Record::ownAddress, 615, TrunkAddress{TRUNK_SCHEME_NONE, ~0u});
}
TrunkScheme hunt_GetNumberingScheme() { return get(&Record::ownAddress, 656).scheme; }

uint32_t hunt_SetOwnAddressValue(uint32_t value) {
    constexpr uint32_t UNIT_OF_BLOCK = 3, ADDRESS = 0xFFFFFF;
    if (!addressMayMove()) return value;
    const uint32_t home = self.record->homeAddress.value;
    if (value >= home && ((value ^ home) & UNIT_OF_BLOCK) == 0) {
        self.record->ownAddress.value = value & ADDRESS;
    }
    return value;
}

void hunt_RestoreOwnAddress() {
    if (addressMayMove()) self.record->ownAddress = self.record->homeAddress;
}

HuntSerialNumber hunt_SerialNumber() { return loaded().serialNumber; }
uint32_t hunt_GetDb3Value() { return loaded().db3Value; }
AudioProfileConfig hunt_GetChannelProfile() { return get(&Record::channelProfile, 1575); }
bool hunt_IsGpsEnabled() { return gps_IsEnabled(); }

// --- Finding and keeping a control channel

uint8_t hunt_ListedChannelCount() { return get(&Record::listedChannels, 919); }

HuntChannelSetting hunt_ListedChannel(uint16_t n) {
    const uint16_t record = hunt_FindSystemTableRecord(huntChannel_system, n);
    return {.channel = static_cast<uint16_t>(paramDb_ReadField(huntChannel_channel, record)),
            .attribute = static_cast<uint8_t>(paramDb_ReadField(huntChannel_attribute, record))};
}

int16_t hunt_LowestLevel() { return get(&Record::lowest, 1035); }
int16_t hunt_GoodLevel() { return get(&Record::good, 1019); }
int16_t hunt_BestLevel() { return get(&Record::best, 1027); }
uint16_t hunt_OrdinaryMargin() { return get(&Record::ordinaryMargin, 678); }
uint16_t hunt_SamePriorityMargin() { return get(&Record::samePriorityMargin, 687); }
uint16_t hunt_PreferredMargin() { return get(&Record::preferredMargin, 696); }
uint16_t hunt_HigherPriorityMargin() { return get(&Record::higherPriorityMargin, 705); }
uint8_t hunt_SupervisionSeconds() { return get(&Record::supervisionSeconds, 746); }
uint8_t hunt_LongestSearchSeconds() { return get(&Record::longestSearchSeconds, 722); }
bool hunt_TriesListOnly() { return get(&Record::listOnly, 903); }
bool hunt_RegistersAtStart() { return get(&Record::registersAtStart, 1003); }
bool hunt_Deregisters() { return get(&Record::deregisters, 1011); }
uint32_t hunt_ControlTimeslot() { return get(&Record::controlTimeslot, 1625); }
bool hunt_LearnsNeighbours() { return get(&Record::learnsNeighbours, 1631); }
bool hunt_TakesPriorities() { return get(&Record::takesPriorities, 1637); }
uint8_t hunt_AfterLastTry() {
    return SystemRow(huntingOptions_system)(huntingOptions_afterLastTry);
}

uint8_t hunt_IdentitiesNeeded(bool searching) {
    return SystemRow(hunting_system)(searching ? hunting_identitiesSearching : hunting_identities);
}

HuntErrorWindows hunt_ProbeWindows(bool searching) {
    return readWindows(searching ? hunting_probeFramesSearching : hunting_probeFrames,
                       searching ? hunting_probeBadLimitSearching : hunting_probeBadLimit,
                       hunting_probeWindows);
}

HuntErrorWindows hunt_ServiceWindows(bool searching) {
    return readWindows(searching ? hunting_serviceFramesSearching : hunting_serviceFrames,
                       searching ? hunting_serviceBadLimitSearching : hunting_serviceBadLimit,
                       hunting_serviceWindows);
}

// --- Looking for a better site while in service

bool hunt_MovesInService() { return get(&Record::movesInService, 784); }
bool hunt_VotesByPriority() { return get(&Record::votesByPriority, 828); }
uint16_t hunt_VoteMargin() { return get(&Record::voteMargin, 792); }
uint8_t hunt_VoteSamples() { return get(&Record::voteSamples, 836); }

bool hunt_SearchesInBackground() { return self.paramOverride || get(&Record::background, 762); }
uint16_t hunt_BackgroundSeconds() {
    return self.paramOverride ? 15 : get(&Record::backgroundSeconds, 1156);
}
uint16_t hunt_BackgroundSlots() {
    return self.paramOverride ? 40 : get(&Record::backgroundSlots, 773);
}
uint8_t hunt_BackgroundPasses() {
    return self.paramOverride ? 1 : get(&Record::backgroundPasses, 666);
}

void hunt_SetVoteMargin(uint16_t margin) { loaded().voteMargin = margin; }
void hunt_SetGoodLevel(int16_t level) { loaded().good = level; }
void hunt_ReloadVoteMargin() {
    hunt_SetVoteMargin(SystemRow(huntingOptions_system).tenths(huntingOptions_voteMargin));
}
void hunt_ReloadGoodLevel() { hunt_SetGoodLevel(SystemRow(hunting_system).level(hunting_good)); }

void hunt_SetParamOverride() { self.paramOverride = true; }
void hunt_ClearParamOverride() { self.paramOverride = false; }

// --- Calls

uint8_t hunt_InactivitySeconds() { return get(&Record::inactivitySeconds, 879); }
uint8_t hunt_RingingSeconds() { return get(&Record::ringingSeconds, 730); }
uint8_t hunt_BlockedSeconds() { return get(&Record::blockedSeconds, 738); }
uint8_t hunt_LeftGroupSeconds() { return get(&Record::leftGroupSeconds, 1346); }
bool hunt_RingsFirst() { return get(&Record::ringsFirst, 754); }
uint32_t hunt_TakesGroupLists() { return get(&Record::dataReceived, 911); }
bool hunt_EmergencyInterrupts() { return get(&Record::interruptsForEmergency, 1538, true); }
bool hunt_BarsDataCalls() { return get(&Record::speechBarred, 979); }
uint8_t hunt_DataSendSeconds() { return get(&Record::sendSeconds, 895); }
uint8_t hunt_DataReceiveSeconds() { return get(&Record::receiveSeconds, 887); }
bool hunt_WantsPositions() { return get(&Record::reportsOn, 1124); }
bool hunt_PositionInDataCalls() { return get(&Record::dataWhileHunting, 1132); }
bool hunt_StatusAsksPosition() { return get(&Record::specialStatus, 1116); }
bool hunt_TransferOption() { return get(&Record::transferOption, 1529); }

bool hunt_ReservedAreOrdinary() {
    return SystemRow(permissions_system)(permissions_reservedAreOrdinary);
}
uint8_t hunt_LowestRangeStatus() { return SystemRow(permissions_system)(permissions_rangeA); }
uint8_t hunt_HighestRangeStatus() { return SystemRow(permissions_system)(permissions_rangeB); }
bool hunt_EmergenciesAreQuiet() { return SystemRow(trunkEmergency_system)(trunkEmergency_quiet); }
bool hunt_EmergenciesRepeat() { return SystemRow(trunkEmergency_system)(trunkEmergency_repeats); }
bool hunt_SessionOption() { return SystemRow(ownUnit_system)(ownUnit_sessionOption); }

bool hunt_AStatusAsksWhoSent() {
    constexpr uint32_t ASKS_ALARM_STATUS = 25, ONLY_PASSED_ON = 1;
    const ParamRun run = runOf(trunkStatus_system);
    for (uint16_t record = run.first; record < run.end; record++) {
        if (paramDb_ReadField(trunkStatus_action, record) == ASKS_ALARM_STATUS &&
            paramDb_ReadField(trunkStatus_actionFlags, record) > ONLY_PASSED_ON) {
            return true;
        }
    }
    return false;
}

// --- Groups that are told to the system

uint32_t hunt_SendsGroups() {
    if (hunt_IsSendsGroupsOverridden()) {
        return hunt_IsSendsGroupsForcedOn() ? GROUPS_TOLD_ONCE : GROUPS_TOLD_AT_EACH_REGISTRATION;
    }
    return get(&Record::sendsGroups, 1657, uint32_t{GROUPS_TOLD_ONCE});
}
void hunt_OverrideSendsGroups(bool once) { self.groupsOverride = once ? GROUPS_ON : GROUPS_OFF; }
void hunt_EndSendsGroupsOverride() { self.groupsOverride = GROUPS_AS_SET; }
bool hunt_IsSendsGroupsOverridden() { return self.groupsOverride != GROUPS_AS_SET; }
bool hunt_IsSendsGroupsForcedOn() { return self.groupsOverride == GROUPS_ON; }
uint32_t hunt_GroupsForm() { return get(&Record::groupsForm, 1650); }
bool hunt_IsGroupsFormOne() { return get(&Record::groupsForm, 1644) == 1; }
bool hunt_CountsDerivedGroups() { return get(&Record::countsDerived, 1676, true); }

// --- DTMF during calls

bool hunt_DtmfOn() { return get(&Record::dtmfOn, 1583); }
bool hunt_DtmfWhileDialling() { return get(&Record::dtmfWhileDialling, 1589); }
uint16_t hunt_DtmfToneMs() { return get(&Record::toneMs, 1595); }
uint16_t hunt_DtmfOtherToneMs() { return get(&Record::otherToneMs, 1601); }
uint16_t hunt_DtmfGapMs() { return get(&Record::gapMs, 1607); }
uint16_t hunt_DtmfLeadMs() { return get(&Record::leadMs, 1613); }
uint16_t hunt_DtmfHangMs() { return get(&Record::hangMs, 1619); }

// --- Options

uint32_t hunt_GetSystemOptionMask() {
    return self.record ? self.record->optionMask : readOptionMask();
}

uint32_t hunt_QuietCalls() {
    constexpr struct {
        ParamField field;
        uint32_t bit;
    } options[] = {{listOptions_silentOwnCall, QUIET_UNIT_CALL},
                   {listOptions_silentOwnEmergency, QUIET_UNIT_EMERGENCY},
                   {listOptions_option8, 0x0100},
                   {listOptions_silentGroupCall, QUIET_GROUP_CALL},
                   {listOptions_silentGroupEmergency, QUIET_GROUP_EMERGENCY}};
    for (const auto& option : options) {
        if (paramDb_ReadField(option.field)) self.listOptions |= option.bit;
    }
    return self.listOptions;
}
