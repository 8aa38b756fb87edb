#include "pers/channel/channelSettings.h"

#include <cstring>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/calls/persDmr.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelNotices.h"
#include "pers/core/persTask.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/lists/chainLists.h"
#include "pers/lists/listTxt.h"
#include "pers/messages/statusSend.h"
#include "pers/records/statusEntry.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr uint16_t ACTION_SPECIAL = 25;
constexpr uint16_t NO_SPECIAL_STATUS = 255;
constexpr uint32_t IN_NO_LIST = 1u << 31;  // of a kept group: new settings can't have removed it

constinit struct {
    ChannelEntry channel = PARAM_NO_RECORD;  // the DMR channel in use

    ChannelEntry groupChannel = PARAM_NO_RECORD;  // for which the user has chosen this group:
    uint16_t group;
    uint32_t groupForScan;  // its number, until a scan goes on behind an engine start
} self{};

// The records of a sorted table whose list has the number; the table may hold a second key.
struct Range {
    uint16_t low;
    uint16_t high;
};
Range listRange(ParamField table, ParamField field, uint32_t list) {
    Range range{0, paramDb_RecordCount(table)};
    if (!paramDb_FindValue(nullptr, field, list, &range.low, &range.high)) range.high = range.low;
    return range;
}

bool hasFeature(uint16_t profile, ParamField field) { return paramDb_ReadField(field, profile); }

uint16_t specialStatus(ChannelEntry channel, ParamField field) {
    if (!profSet_AStatusAsksWhoSent(channel)) return NO_SPECIAL_STATUS;
    const uint16_t root = dbGet_ProfileOf(channel, profile_statusRoot);
    return root == PARAM_NO_RECORD ? NO_SPECIAL_STATUS : paramDb_ReadField(field, root);
}

template <size_t Size>
bool readGroupName(uint16_t list, uint32_t number, CountedText<Size>* name) {
    const bool isKnown = listTxt_TableCAText(number, list, name->text);
    name->length = static_cast<uint8_t>(strlen(name->text));
    return isKnown;
}

// Another crew's group may have the same number, and names it where the user's own has none.
uint16_t recordOfGroup(ChannelEntry channel, uint32_t number) {
    const uint16_t own = profSet_DefaultGroup(channel);
    if (own < paramDb_RecordCount(table_group) && paramDb_ReadField(group_group, own) == number)
        return own;
    const uint32_t list = dbGet_ProfileOf(channel, profile_groupList);
    const uint16_t record = paramDb_FindFirst({{group_list, list}, {group_group, number}});
    return record != PARAM_NO_RECORD ? record : paramDb_FindUnsorted({{group_group, number}});
}

bool isListed(uint32_t group) {
    return paramDb_FindUnsorted({{group_group, group}}) != PARAM_NO_RECORD;
}

uint32_t keptGroup() { return osTask_PersistRecord().chosenGroup & ~IN_NO_LIST; }

void setDestination(ChannelEntry channel, uint32_t group) {
    osTask_PersistRecord().chosenGroup = isListed(group) ? group : group | IN_NO_LIST;
    sysman_SetDmrDestination(channel, group);
}

void profSet_EnableProfile() {
    listProv_SetHooksA(profSet_ChosenGroup, profSet_GroupRoot);
    entrySel_Init();
}

constexpr RequestCallbacks dmrCallbacks = {
    .second = [](uint32_t) { dmrCall_PostDmrResume(); },
};

}  // namespace

// --- One setting each

uint16_t profSet_DefaultGroup(ChannelEntry channel) {
    return paramDb_ReadField(channel_defaultGroup, dbGet_ChannelOfEntry(channel));
}
uint32_t profSet_StatusMode(ChannelEntry channel) {
    return pers_RequestKindCode(dbGet_ProfileOf(channel, profile_statusMode));
}
uint16_t profSet_GroupRoot(ChannelEntry channel) {
    return dbGet_ProfileOf(channel, profile_groupRoot);
}
uint32_t profSet_MonitorUnitMs(uint16_t profile) {
    return paramDb_ReadField(profile_monitorUnitSeconds, profile) * 1000;
}
uint16_t profSet_StatusAction(uint16_t status) { return paramDb_ReadField(status_action, status); }
StatusHandling profSet_HandlingOf(uint16_t status) {
    return static_cast<StatusHandling>(paramDb_ReadField(status_received, status));
}

uint16_t profSet_FindStatus(uint16_t value, uint16_t list) {
    Range range = listRange(table_status, status_list, list);
    const bool found = paramDb_FindValue(nullptr, status_value, value, &range.low, &range.high);
    return found ? range.low : PARAM_NO_RECORD;
}

bool profSet_AStatusAsksWhoSent(ChannelEntry channel) {
    const uint16_t list = dbGet_ProfileOf(channel, profile_statusList);
    if (list == 0 || !dbGet_ProfileOf(channel, profile_statusAllowed)) return false;
    const Range range = listRange(table_status, status_list, list);
    for (uint16_t status = range.low; status < range.high; status++) {
        if (profSet_HandlingOf(status) > STATUS_IS_SHOWN &&
            profSet_StatusAction(status) == ACTION_SPECIAL)
            return true;
    }
    return false;
}
uint16_t profSet_SpecialStatusB(ChannelEntry channel) {
    return specialStatus(channel, statusRoot_specialStatusB);
}
uint16_t profSet_SpecialStatusA(ChannelEntry channel) {
    return specialStatus(channel, statusRoot_specialStatusA);
}

uint32_t profSet_StatusFlags(uint16_t profile) {
    constexpr struct {
        ParamField field;
        ChannelFeature feature;
    } features[] = {
        {profile_textAllowed, CHANNEL_HAS_TEXTS},
        {profile_statusAllowed, CHANNEL_HAS_STATUS},
        {profile_inhibitAllowed, CHANNEL_HAS_INHIBIT},
        {profile_checkAllowed, CHANNEL_HAS_CHECK},
        {profile_alertAllowed, CHANNEL_HAS_ALERT},
        {profile_monitorAllowed, CHANNEL_HAS_MONITOR},
    };
    uint32_t flags = CHANNEL_COUNTS_BIT_ERRORS;
    for (const auto& row : features) {
        if (hasFeature(profile, row.field)) flags |= row.feature;
    }
    return flags;
}

bool profSet_GroupName(uint16_t profile, uint32_t group, CountedText<99>* name) {
    const uint16_t list = paramDb_ReadField(profile_groupList, profile);
    return list != 0 && readGroupName(list, group, name);
}

uint32_t profSet_FixedCall(ChannelEntry channel) {
    uint16_t profile;
    // None is selected amid a scan that stands nowhere.
    if (channel == ENTRY_NONE && !pers_GetSelectedItem(&profile))
        channel = radioSvc_QueryProviderValue16();
    if (channel != ENTRY_NONE && !dbGet_FindProfile(channel, &profile)) return 0;
    if (dbGet_StoredKind(profile) != PROFILE_KIND_DMR_PROFILE) return 0;
    const uint16_t dmr = dbGet_Signalling(profile);
    if (!paramDb_ReadField(dmrProfile_fixedCallOn, dmr)) return 0;
    const uint32_t unit = paramDb_ReadField(dmrProfile_fixedCall, dmr);
    const bool isOwn = unit == paramDb_ReadField(dmrProfile_ownUnit, dmr);
    return isOwn ? 0 : unit;  // a desk shares its fleet's settings
}

void profSet_ApplyChannel(ChannelEntry channel) {
    if (std::exchange(self.channel, channel) == channel) return;
    pers_RegisterRequestCallbacks(&dmrCallbacks);
    sigCall_SetCurrentType(0);
    profSet_EnableProfile();
    emergencyCycle_SetStartCallback(dmrCall_PostDmrResume);
}
void profSet_ClearChannel() { self.channel = PARAM_NO_RECORD; }

uint16_t profSet_ChosenGroup(ChannelEntry channel) {
    ChannelEntry valid;
    if (!dbGet_IsChannel(channel, &valid)) return 0;
    return profSet_HasChosenGroup(channel) ? self.group : profSet_DefaultGroup(channel);
}
bool profSet_HasChosenGroup(ChannelEntry channel) { return channel == self.groupChannel; }

bool profSet_ReadOtherGroup(ChannelEntry channel, CountedText<99>* name) {
    const uint16_t group = profSet_ChosenGroup(channel);
    if (group == 0 || group == profSet_DefaultGroup(channel) || !dbGet_IsDmrChannel(channel))
        return false;
    *name = {};
    const uint32_t number = keptGroup();
    const bool hasName = group < paramDb_RecordCount(table_group) &&
                         readGroupName(paramDb_ReadField(group_list, group), number, name);
    const bool isNumber = !hasName && number != DMR_ALL_CALL;
    if (isNumber) name->length = baseLib_U32ToDecimalString(number, name->text, sizeof name->text);
    return true;
}

void profSet_OnValueMessage(const ChannelValue& choice) {
    if (!dbGet_IsDmrChannel(choice.channel)) return;
    if (choice.value >= paramDb_RecordCount(table_group)) return;
    self.groupChannel = choice.channel;
    self.group = choice.value;
    setDestination(choice.channel, paramDb_ReadField(group_group, choice.value));
}

void profSet_ChooseNumber(ChannelEntry channel, uint32_t group) {
    self.groupChannel = channel;
    self.group = recordOfGroup(channel, group);
    setDestination(channel, group);
    // The choice of a channel may still be refused. Its name is shown when the radio is there.
    CurrentActivityInfo now;
    if (pers_FillCurrentEntry(&now) && !now.isScan && now.channel != channel) return;
    ChannelChosen shown{.entry = channel};
    shown.senderUnit = REQUESTER_UI.unit;
    shown.senderHost = REQUESTER_UI.host;
    pers_PublishEntryTexts(shown);
}

void profSet_OnUserChannel(ChannelEntry channel) {
    if (self.groupChannel == PARAM_NO_RECORD || channel == self.groupChannel) return;
    setDestination(std::exchange(self.groupChannel, ENTRY_NONE), 0);
}

void profSet_OnVote(ChannelEntry channel) {
    const bool moves = self.groupChannel != PARAM_NO_RECORD && channel != self.groupChannel;
    if (moves && dbGet_IsDmrChannel(channel)) profSet_ChooseNumber(channel, keptGroup());
}

void profSet_AfterStart(ChannelEntry channel, bool goesOn, bool scans) {
    const uint32_t group = keptGroup();
    const bool wasListed = !(osTask_PersistRecord().chosenGroup & IN_NO_LIST);
    osTask_PersistRecord().chosenGroup = 0;
    if (group == 0 || !goesOn || (wasListed && !isListed(group))) return;
    if (scans) {
        self.groupForScan = group;
    } else {
        profSet_ChooseNumber(channel, group);
    }
}
void profSet_OnScanBegins(ChannelEntry talksOn) {
    const uint32_t group = std::exchange(self.groupForScan, 0);
    if (group != 0 && dbGet_IsDmrChannel(talksOn)) profSet_ChooseNumber(talksOn, group);
}
