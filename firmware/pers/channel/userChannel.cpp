#include "pers/channel/userChannel.h"

#include <iterator>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "pers/calls/callSessions.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelSettings.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/scanControl.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/lines/inputFunctions.h"
#include "pers/lines/selectionLines.h"
#include "pers/messages/dmrLinks.h"
#include "pers/messages/sendJob.h"
#include "pers/messages/sendOptions.h"
#include "pers/records/clockRequests.h"
#include "pers/records/inbox.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osBoot.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t RETRY_MS = 1000;
constexpr uint8_t HOST_SERIAL_PORT = 1;

constinit struct {
    ChannelEntry stored = ENTRY_NONE;  // as item USER_CHANNEL has it

    bool hasHadChannel;
    uint16_t tried;       // of those that might do instead
    ChannelEntry wanted;  // once the radio may leave its channel
    SoftTimer* retry;
} self{};

// --- The service that takes the radio to a channel

struct Job {
    UserChannelRequest request;
    uint8_t slot = ACT_NO_SLOT;
};

void tell(const Job& job, SubmitResult result) {
    const UserChannelRequest& request = job.request;
    if (request.done) request.done(result, job.slot, request.requester, request.extra);
}

// Unless it is refused or has to wait, the service goes on until the channel is there.
void userChan_Start(void* data) {
    Job& job = *static_cast<Job*>(data);
    const SubmitResult result = pers_SubmitUserChannel(job.request, &job.slot);
    tell(job, result);
    if (result != SUBMIT_AT_HEAD) pers_RaiseIndication(INDICATION_ON_CHANNEL);
}

void onRefused(Requester, void* data) { tell(*static_cast<Job*>(data), SUBMIT_REFUSED); }

IndicationAnswer filterIndication(Indication indication, void*) {
    const bool ofChannel =
        indication >= INDICATION_ON_CHANNEL && indication <= INDICATION_CHANNEL_TAKEN;
    return ofChannel ? INDICATION_ACCEPTED : INDICATION_IGNORED;
}

ArbitrateAnswer userChan_Arbitrate(bool, ServiceKind newcomer, void* data) {
    if (!pers_IsReceivedCall(newcomer)) {
        return pers_QueryType6RequestLock() ? ARBITRATE_WAIT : ARBITRATE_YIELD;
    }
    const ChannelEntry entry = static_cast<Job*>(data)->request.entry;
    ChannelEntry valid;
    const bool isOfChannel = dbGet_IsChannel(pers_NextServiceTarget(), &valid) && valid == entry;
    return isOfChannel ? ARBITRATE_WAIT : ARBITRATE_REJECT;
}

constexpr ServiceHandlers handlers = {
    .start = userChan_Start,
    .end = [](Requester requester, void* data, uint32_t) { onRefused(requester, data); },
    .filter = filterIndication,
    .arbitrate = userChan_Arbitrate,
    .rejected = onRefused,
    .onIndication =
        [](void* data) { persLoc_NoteChange(false, static_cast<Job*>(data)->request.entry); },
    .query =
        [](void* data, ChannelEntry* entry) {
            *entry = static_cast<Job*>(data)->request.entry;
            return true;
        },
};

// --- The radio is on the channel

bool takeUpChannel(const CurrentActivityInfo& info) {
    if (info.channelState != CHANNEL_STATE_KNOWN) {
        chanSel_Invalidate();
        return false;
    }
    chanSel_Select(info.channel, 0);
    if (!info.isScan) pers_StoreUserChannel(info.channel);
    selLine_OnChannel();
    return true;
}

void userChan_OnActive(uint8_t slot, Requester requester) {
    self.tried = 0;
    self.hasHadChannel = true;
    CurrentActivityInfo info{.channelState = CHANNEL_STATE_NONE, .channel = ACT_NO_TARGET};
    if (pers_FillCurrentEntry(&info) && info.channelState == CHANNEL_STATE_KNOWN) {
        pers_NoteClockShownByChannel(info.channel);
    }
    if (actList_At(slot).announced) pers_SendChannelQuery(requester, info.channel, false);
    const bool isAnother = info.channel != pers_GetUserChannel();
    uint16_t profile;
    if (takeUpChannel(info) && pers_GetSelectedItem(&profile)) pers_OnProfileInUse(profile);
    if (isAnother && !sysman_IsInEmergency()) chanLevel_CloseForHelp();
    chanLevel_OnChannelEntered();
    callSess_ResetAlerts();
    sendJob_Refresh();
}

void userChan_OnActiveAgain(uint8_t slot, Requester requester) {
    CurrentActivityInfo info{.channelState = CHANNEL_STATE_NONE, .channel = ACT_NO_TARGET};
    pers_FillCurrentEntry(&info);
    if (actList_At(slot).announced) pers_SendChannelQuery(requester, info.channel, true);
    pers_NoticeProgress3(requester, slot);
    takeUpChannel(info);
}

// --- Which channel

uint16_t readItem(PersItem item) {
    Be16 value;
    return persStore_ReadItem(item, &value, sizeof value) ? uint16_t{value} : ACT_NO_TARGET;
}

ChannelEntry readChannel(PersItem item) { return ChannelEntry{readItem(item)}; }

// An engine start leaves its user on a hidden channel, too: a contact may have led him there.
bool isSelectable(ChannelEntry entry) {
    const bool stays = sysman_GoesOn() && entry == pers_GetUserChannel();
    return pers_IsChannelIndexValid(entry) && (stays || !dbGet_IsEntryHidden(entry));
}

// A scan begins from a channel of its zone.
ChannelEntry firstChannelOf(uint16_t list) {
    ChannelEntry entry;
    return dbGet_FirstEntryBehind(dbGet_ZoneOfScanList(list), &entry) ? entry : ENTRY_NONE;
}

struct Choice {
    ChannelEntry channel = ACT_NO_TARGET;
    uint16_t list = ACT_NO_TARGET;  // scanned from there on
};

Choice withList(uint16_t list) {
    const ChannelEntry last = pers_GetUserChannel();
    if (list >= paramDb_RecordCount(table_scanList)) return {.channel = last};
    return {isSelectable(last) ? last : firstChannelOf(list), list};
}

Choice lastChoice() {
    uint16_t list;
    if (pers_GetStoredScan(&list)) return withList(list);
    return {.channel = readChannel(PERS_ITEM_USER_CHANNEL)};
}

Choice configuredChoice() {
    switch (static_cast<ParamPowerUpMode>(paramDb_ReadField(powerUp_mode))) {
        case POWER_UP_MODE_NOTHING:
            break;
        case POWER_UP_MODE_CHANNEL:
            return {.channel = ChannelEntry(paramDb_ReadField(powerUp_channel))};
        case POWER_UP_MODE_SCAN_LIST:
            return withList(paramDb_ReadField(powerUp_scanList));
        case POWER_UP_MODE_LAST:
            return lastChoice();
    }
    return {};
}

// The first item of the first zone.
Choice firstOfZones() {
    constexpr uint16_t ZONES = 1;
    if (paramDb_RecordCount(table_listRoot) <= ZONES) return {};
    const uint16_t zone = paramDb_ReadField(listRoot_first, ZONES);
    const uint16_t item = paramDb_ReadField(listItem_value, zone);
    const uint16_t value = paramDb_ReadField(listItem_value, item);
    const bool isChannel = paramDb_ReadField(listItem_kind, item) == LIST_ITEM_KIND_CHANNEL;
    return isChannel ? Choice{.channel = ChannelEntry{value}} : withList(value);
}

bool isEmpty(const Choice& choice) {
    return choice.channel == ACT_NO_TARGET && choice.list == ACT_NO_TARGET;
}

Choice choiceOfSystem() {
    switch (sysman_ComputeSystemType()) {
        case SYSTEM_CONVENTIONAL_CHANNEL:
            return {.channel = readChannel(PERS_ITEM_START_CHANNEL)};
        case SYSTEM_CONVENTIONAL_HELD:
            return withList(readItem(PERS_ITEM_START_CHANNEL));
        case SYSTEM_CONVENTIONAL: {
            const bool stays = dbGet_StartsWhereItWas() || sysman_GoesOn();
            const Choice last = stays ? lastChoice() : Choice{};
            return isEmpty(last) ? configuredChoice() : last;
        }
        case SYSTEM_TRUNKED:
        case SYSTEM_TRUNKED_CHOSEN:
        case SYSTEM_TRUNKED_OTHER:
            break;
    }
    return {};
}

void goOnAfterStart(ChannelEntry channel, bool goesOn, bool scans) {
    persRxOverride_AfterStart(goesOn);
    profSet_AfterStart(channel, goesOn, scans);
    chanLevel_AfterStart(goesOn, scans);
}

bool take(const Choice& choice) {
    const bool hasChannel = isSelectable(choice.channel);
    const bool hasScan = choice.list != ACT_NO_TARGET;
    if (!self.hasHadChannel) {  // whoever starts his engine goes on as he was
        goOnAfterStart(choice.channel,
                       osTask_HasRestarted() && choice.channel == pers_GetUserChannel(), hasScan);
    }
    if (inFn_HelpWasDirect()) persRxOverride_Resume();
    if (inFn_HelpGoesOn()) emergencyChannel_Resume();
    if (hasChannel) pers_SelectUserChannel(choice.channel);
    if (hasScan) {
        persScan_RequestStart(REQUESTER_UI, choice.list, nullptr, false, nullptr,
                              persScan_TalkChannelBefore());
    }
    return hasChannel || hasScan;
}

// --- Another channel: the last one, the one for switch-on, then all in turn

ChannelEntry otherChannel(uint16_t index) {
    switch (index) {
        case 0:
            return readChannel(PERS_ITEM_USER_CHANNEL);
        case 1:
            return ChannelEntry(paramDb_ReadField(powerUp_channel));
    }
    const ChannelEntry entry{static_cast<uint16_t>(index - 1)};
    const bool isNew = entry != otherChannel(0) && entry != otherChannel(1);
    return isNew ? entry : ENTRY_NONE;
}

// Nobody has chosen a channel meanwhile.
bool needsChannel() {
    const ActivityState state = actList_Head().state;
    return state == ACT_FREE || state == ACT_FAILED;
}

void selectWanted() {
    if (needsChannel()) pers_SelectUserChannel(self.wanted);
}
void postSelectWanted() { osMsg_Call<selectWanted>(TASK_ID_PERS); }

void onSelected(SubmitResult result, uint8_t, Requester, uint32_t entry) {
    if (result != SUBMIT_REFUSED) return;
    self.wanted = ChannelEntry(entry);
    if (!self.retry) self.retry = osTimer_CreateFunction(postSelectWanted);
    osTimer_Start(self.retry, RETRY_MS);
}

// --- What user interface and API hear of the channel

constexpr uint32_t ALL_ITEMS = 0x1FFF;  // may be kept, when they are received

ChannelSignalling signallingOf(uint16_t profile) {
    switch (dbGet_Kind(profile)) {
        case PROFILE_KIND_SELECTIVE_CALL:
            return CHANNEL_SIGNALS_SELCALL;
        case PROFILE_KIND_DMR_PROFILE:
            return CHANNEL_SIGNALS_DMR;
    }
    return CHANNEL_SIGNALS_NOT;
}

void tellTextSettings(ChannelEntry channel, uint16_t profile) {
    const uint16_t dmr = dbGet_Signalling(profile);
    const TextMode mode = dbGet_TextMode(channel);
    TextSettings settings{
        .words = {mode.method, mode.coding, ALL_ITEMS},
        .maxTextLength = mode.longest,
        .statusEncoding = profSet_StatusMode(channel),
        .textEncoding = pers_RequestKindCode(paramDb_ReadField(profile_textMode, profile)),
        .options = {static_cast<uint8_t>(paramDb_ReadField(dmrProfile_showNames, dmr)),
                    static_cast<uint8_t>(paramDb_ReadField(profile_reportOption, profile))},
        .features = paramDb_ReadField(profile_userEntries, profile),
        .value = dbGet_ContactListOfProfile(profile),
        .flag = paramDb_ReadField(profile_remoteList, profile) != 0,
    };
    const bool hasEmergency = paramDb_ReadField(profile_emergencyAllowed, profile) != 0;
    if (hasEmergency) settings.features |= FEATURE_EMERGENCY;
    settings.own.number = paramDb_ReadField(dmrProfile_ownUnit, dmr);
    auto& text = settings.own.shortName;
    text.length = baseLib_U32ToDecimalString(settings.own.number, text.text, sizeof text.text);
    pers_PostRequest1c18(settings);
}

uint32_t featuresOf(uint16_t profile, bool isDmr) {
    uint32_t features = isDmr ? profSet_StatusFlags(profile) : 0;
    if (!isDmr && paramDb_ReadField(profile_textAllowed, profile)) features = CHANNEL_HAS_TEXTS;
    if (dbGet_HasEmergencyKey()) features |= CHANNEL_HAS_EMERGENCY_KEY;
    if (paramDb_ReadField(profile_locationChannel, profile)) features |= CHANNEL_HAS_POSITIONS;
    return features;
}

// --- Presets of the device API

struct StoredPreset {
    Be16 channel;
    uint8_t flag;
    uint8_t unused;
};
struct StoredPresets {
    StoredPreset rows[PRESETS];
};
static_assert(sizeof(StoredPresets) == 64);

constexpr uint8_t presetPlaces[PRESETS] = {0, 1, 2, 3, 4, 5, 15, 6, 7, 8, 9, 10, 11, 12, 13, 14};

StoredPresets readPresets() {
    StoredPresets presets;
    if (!persStore_ReadItem(PERS_ITEM_PRESETS, &presets, sizeof presets)) {
        for (StoredPreset& preset : presets.rows) preset = {.channel = ACT_NO_TARGET};
    }
    return presets;
}

}  // namespace

constexpr ActivityOps userChan_ops = {
    .active = userChan_OnActive,
    .aborted = userChan_OnAborted,
    .activeAgain = userChan_OnActiveAgain,
};

void pers_StartUserChannelService(const UserChannelRequest& request) {
    const bool isAwaited = pers_CurrentServiceKind() != SERVICE_NONE;
    if (isAwaited && !emergencyChannel_Refuses(SERVICE_USER_CHANNEL)) pers_EndForOtherChannel();
    auto* job = osHeap_New<Job>();
    *job = {request};
    pers_StartService(ACT_NO_TARGET, SERVICE_USER_CHANNEL, request.requester, job, handlers);
}

void pers_SelectUserChannel(ChannelEntry entry) {
    if (entry == ACT_NO_TARGET) return;
    pers_StartUserChannelService(
        {{.requester = REQUESTER_UI, .entry = entry, .announced = true}, onSelected, entry});
}

void pers_SelectOtherChannel() {
    if (!needsChannel()) return;
    if (actList_HeadSlot() == ACT_NO_SLOT) self.tried = 0;  // none has failed
    const ChannelActivity& head = actList_Head();
    const uint16_t failed = head.activityKind == ACT_KIND_SCAN ? ACT_NO_TARGET : head.target;
    while (self.tried <= paramDb_RecordCount(table_channelEntry)) {
        const ChannelEntry entry = otherChannel(self.tried++);
        if (entry != failed && isSelectable(entry)) return pers_SelectUserChannel(entry);
    }
    // The user can choose one only when the radio has started.
    if (!std::exchange(self.hasHadChannel, true)) sysman_SendModeIndexNotice();
}

void pers_OnUserChannelMessage(const ChannelRequest& message) {
    UserChannelRequest request{};
    request.requester = pers_RequesterOf(message);
    request.entry = message.entry;
    request.announced = true;
    request.viaScan = message.viaScan != 0;
    request.done = userChan_OnServiceResult;
    request.mandatory = message.senderHost == HOST_SERIAL_PORT;
    // The user's answer to a call refuses it, and must not lose that call over it.
    const bool answers = pers_IsReceivedCall(pers_CurrentServiceKind()) && pers_IsUserTalking();
    if (answers && pers_IsChannelHeld()) {
        return userChan_OnServiceResult(SUBMIT_REFUSED, ACT_NO_SLOT, request.requester, 0);
    }
    pers_StartUserChannelService(request);
}

bool pers_RestoreUserChannel() { return take(lastChoice()); }

void pers_ChooseStartupChannel(bool restoreFirst) {
    if (restoreFirst && pers_RestoreUserChannel()) return;
    Choice choice = choiceOfSystem();
    if (isEmpty(choice)) choice = firstOfZones();
    if (!isSelectable(choice.channel)) pers_SelectOtherChannel();
    take(choice);
    if (choice.list == ACT_NO_TARGET) persScan_StoreActiveFlag(false);
}

void pers_InitChannelFunctions() {
    actList_Init();
    persScan_Init();
    persRxOverride_Reset();
    self.stored = pers_GetUserChannel();
    pers_SetLastUserTarget(pers_IsChannelIndexValid(self.stored) ? self.stored : ENTRY_NONE);
}

void pers_LeaveChannels() { goOnAfterStart(ACT_NO_TARGET, false, false); }

ChannelEntry pers_GetUserChannel() { return readChannel(PERS_ITEM_USER_CHANNEL); }

bool pers_GetStoredScan(uint16_t* list) {
    *list = readItem(PERS_ITEM_SCAN_LIST);
    uint8_t scanning;
    return persStore_ReadItem(PERS_ITEM_SCANNING, &scanning, sizeof scanning) && scanning == 1;
}

void pers_StoreUserChannel(ChannelEntry entry) {
    if (entry == self.stored || !persStore_BeginWrite()) return;
    const Be16 stored = entry.record;
    persStore_WriteItem(PERS_ITEM_USER_CHANNEL, &stored, sizeof stored);
    persStore_EndWrite();
    self.stored = entry;
}

bool pers_IsChannelIndexValid(ChannelEntry entry) {
    ChannelEntry valid;
    return entry != 0 && dbGet_IsChannel(entry, &valid);
}

void pers_ApplyUserChannel(ChannelEntry entry, ChannelEntry defaultValue, bool apply) {
    if (!apply) return;
    radioSvc_SetDefaultValue16(defaultValue);
    if (!persScan_IsActive()) profSet_OnUserChannel(entry);  // a scan moves by itself
    pers_ApplyChannel(entry);
}

void pers_ApplySignalling(ChannelEntry channel) {
    constexpr uint8_t LOCATION_BEARER = 6;
    const uint16_t profile = dbGet_ProfileOfEntry(channel);
    uint8_t location = paramDb_ReadField(profile_locationChannel, profile);
    emergencyCycle_SetStartCallback(nullptr);
    if (dbGet_IsDmrProfile(profile)) {
        profSet_ApplyChannel(channel);
        if (location == LOCATION_BEARER) {
            locBearer_OnProfile(profile);
        } else {
            locBearer_Stop();
        }
    } else {
        profSet_ClearChannel();
        locBearer_Stop();
        location = location != 0;
    }
    persLoc_ApplyChannelProfile(profile, location);
}

void pers_ApplyChannel(ChannelEntry channel) {
    pers_ApplySignalling(channel);
    pers_PublishChannelStatus(channel, false);
    recQueue_PostPermissionMask(ALL_ITEMS);
}

void pers_PublishChannelStatus(ChannelEntry channel, bool forced) {
    uint16_t profile;
    if (!dbGet_FindProfile(channel, &profile)) return;
    const ChannelSignalling signalling = signallingOf(profile);
    const bool isDmr = signalling == CHANNEL_SIGNALS_DMR;
    if (isDmr) tellTextSettings(channel, profile);
    pers_PostRequest1c84(SelectionNotice{
        .channel = channel,
        .signalling = signalling,
        .features = featuresOf(profile, isDmr),
        .forced = forced,
        .inScanList = !persScan_IsActive() && dbGet_IsOnScanListOfZone(channel),
    });
    persMsgOpt_Publish(profile);
}

ChannelPreset pers_ReadPreset(uint8_t row) {
    if (row >= PRESETS) return {};
    const StoredPreset preset = readPresets().rows[presetPlaces[row]];
    return {ChannelEntry{uint16_t{preset.channel}}, preset.flag != 0};
}

void pers_WritePreset(uint8_t row, ChannelPreset preset) {
    if (row >= PRESETS || !persStore_BeginWrite()) return;
    StoredPresets presets = readPresets();
    presets.rows[presetPlaces[row]] = {.channel = preset.channel.record, .flag = preset.flag};
    persStore_WriteItem(PERS_ITEM_PRESETS, &presets, sizeof presets);
    persStore_EndWrite();
}
