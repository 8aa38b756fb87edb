#include "trunking/calls/serviceReport.h"

#include <iterator>

#include "pers/core/persNotices.h"
#include "pers/interface/textMessages.h"
#include "pers/records/inbox.h"
#include "settings/controls.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/currentRequest.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/storedNumbers.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr int ERROR_INBOX_MODE = 295;

constinit struct { ActivityClient* reportClient; } self{};

InboxMode inboxMode() {
    constexpr InboxMode modes[] = {INBOX_NEWEST_ONLY, INBOX_STORES, INBOX_TELLS_ROOM,
                                   INBOX_TELLS_ROOM_AND_MODE, INBOX_OFF};
    const uint8_t setting = tcfg_Read(permissions_serviceMode);
    if (setting < std::size(modes)) return modes[setting];
    sysErr_Record(ERROR_INBOX_MODE, setting);
    return INBOX_NEWEST_ONLY;
}

uint16_t unitNumberOf(uint32_t ident) {
    return dialPlan_IndividualMemberNumber(static_cast<uint16_t>(ident), tcfg_GetFirstUnit(),
                                           !tcfg_Read(numbering_longUnits));
}

bool findGroupNumber(uint32_t ident, uint16_t* number) {
    TrunkAddressParts group = tcfg_GetOwnAddressParts();
    group.ident = static_cast<uint16_t>(ident);
    char digits[34];
    if (ident == 0 || !dialPlan_AddressDigits(group, false, digits).found) return false;
    *number = dialPlan_ParseShortNumber(digits);
    return true;
}

void fillNumbers(TrunkServiceReport& report) {
    if (const TrunkAddressParts dispatcher = tcfg_GetOwnFleet(); dispatcher.ident != 0) {
        dialPlan_AddressDigits(dispatcher, true, report.fleetNumber.text);
        report.fleetNumber.count();
    }
    dialPlan_DescribeOwnAddress(report.ownPrefix.text, report.ownNumber.text, report.ownFleet.text);
    report.ownPrefix.count();
    report.ownNumber.count();
    report.ownFleet.count();
    report.unitMembers[0] = unitNumberOf(tcfg_Read(ownUnit_lowestUnit));
    report.unitMembers[1] = unitNumberOf(tcfg_Read(ownUnit_highestUnit));
    if (findGroupNumber(tcfg_Read(ownUnit_lowestGroup), &report.groupMembers[0])) {
        report.groupMembers[1] = report.groupMembers[0];
        findGroupNumber(tcfg_Read(ownUnit_highestGroup), &report.groupMembers[1]);
    }
}

// Without data: the signalling fills in the alias that it has just been given.
bool callMgr_ReportStart() {
    return callMgr_RecordFromData({.calledAddress = trunkAddr_Block({tcfg_GetNumberingScheme(), 0}),
                                   .dataBlock = {.dataType = TRUNK_DATA_ALIAS}});
}

}  // namespace

void callMgr_SendStartReport(bool isNewSystem) {
    callMgr_ClearDisplayState();
    recQueue_PostPermissionMask(callMgr_ListOptionMask());
    pers_PostFor({REQUESTER_UI.unit, 0},
                 CallModeNotice{.changed = isNewSystem,
                                .mode = inboxMode(),
                                .option = tcfg_Read(permissions_reportOption) != 0,
                                .value = tcfg_ReportKind(),
                                .lastFlag = dbGet_IsVariantOne()});
    if (!callMgr_IsClientValid(self.reportClient)) {
        self.reportClient = callMgr_RegisterClient([](TrunkActivityResult) {}, ACTIVITY_OF_RADIO);
    }
}

void callMgr_SendServiceReport(bool restart) {
    const CallMgrStartRecord& signalling = callMgr_GetStartRecord();
    const TrunkDataLimits limits = callMgr_DataLimits();
    TrunkServiceReport report{
        .anyOption = callMgr_AnyOption(),
        .dialServiceB1 = signalling.dialServiceB1,
        .dialServiceB2 = signalling.dialServiceB2,
        .dialsHomeNumber = tcfg_Read(permissions_homeNumber) != 0,
        .system = dbGet_CurrentSelection(),
        .operatingKind = static_cast<uint8_t>(tcfg_GetOperatingKindCode()),
        .lacksServices = !tcfg_Read(permissions_services),
        .statusCodeMask = tcfg_GetStatusCodeMask(),
        .dataLimit = static_cast<uint8_t>(limits.limit),
        .dataClass = limits.limitClass,
        .codingClass = limits.codingClass,
        .restart = restart,
        .numberFormOne = tcfg_Read(numbering_blockMode) == NUMBERING_BLOCK_MODE_OWN_PREFIX,
        .numberFormTwo = tcfg_Read(numbering_blockMode) == NUMBERING_BLOCK_MODE_LEADING_DIGIT,
        .hasEmergencyNumber =
            tcfg_HasIndicatorText(INDICATOR_TEXT_EMERGENCY) && emerg_HasRequest()};
    fillNumbers(report);
    for (uint16_t key = 0; key < TALK_KEYS; key++) {
        report.keyOptions |= uint32_t{paramDb_ReadField(transmitKey_callsFirst, key)} << key;
    }
    report.systemName.length = static_cast<uint8_t>(tcfg_GetSystemName(report.systemName.text));
    report.emergencyText.length = tcfg_GetServiceReportText(report.emergencyText.text);
    tcfg_GetTrunkText(report.trunkText);
    pers_Post(report);
    callMgr_SendLabelReport(true, false);
}

void callMgr_SendServiceFlagsNotice() {
    pers_Post(ServiceFlagsNotice{.flags = tcfg_GetServiceFlags()});
}

void callMgr_SendLabelReport(bool value, bool request) {
    constexpr uint32_t NOT_SENT = 255;
    AliasNotice notice{.flag = value, .aliasKind = NOT_SENT};
    const TrunkTextInfo info = tcfg_GetTrunkText(notice.alias.text);
    notice.alias.count();
    if (callMgr_HasOpReportValue()) {
        notice.options[0] = info.isConfigured;
        notice.options[1] = info.limit;
        notice.aliasKind = tcfg_GetTextLimitCode();
    }
    pers_Post(notice);
    callMgr_OpReportValue(notice.alias.text);
    if (!request || !tcfg_Read(ownUnit_labelOption) || !callMgr_HasOpShortData()) return;
    // One that still waits will take the new alias along.
    (void)callMgr_RequestActivity(TRUNK_PRIORITY_LABEL, self.reportClient, callMgr_ReportStart, 0,
                                  0, true);
}
