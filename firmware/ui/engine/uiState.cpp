#include "ui/engine/uiState.h"

#include <algorithm>
#include <cstring>

#include "hal/board/rtc.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/directoryMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/privacyMessages.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/dialling.h"
#include "settings/directory.h"
#include "settings/ports.h"
#include "settings/radio.h"
#include "settings/systems.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramText.h"
#include "storage/config/persStore.h"
#include "ui/engine/uiRequests.h"
#include "ui/screens/screen.h"

namespace {

constexpr uint16_t NO_CHANNEL = 0xFFFF;
constexpr uint32_t FULL_PROGRESS = 1000;

struct Bearer {
    char name[41];
    uint32_t networkKind;
    bool available;
};

constinit struct {
    struct {
        bool trunked;
        bool disabled;
        uint32_t faultCategory;
        uint8_t faultNumber;
        uint32_t functionsOn;  // a bit for each
        bool talksHandsFree;
        UiAlerts alerts;
        uint32_t dialServices;  // the same
        bool hasPrivacy;
        bool transmits;
        bool talkTimeUp;
        bool speakerOpen;
        UiEmergency emergency;
        bool maySwitchAlarmWatch;
        bool alarmWatchIsOn;
        uint8_t batteryBars = UI_BATTERY_UNKNOWN;
        bool hasClock;
        bool clockSet;
        uint8_t timeZones;
        int16_t zoneMinutes;
        uint32_t progressKind;
        uint32_t progressValue;
        uint32_t peerAddress;  // 0: no link
        ItemPermissions update;
        char alias[33];
        uint8_t aliasLimit;
        uint16_t storedNumber = PARAM_NO_RECORD;
    } radio;

    struct {
        bool known;
        ChannelName name;
        NameRecord zone;
        ChannelEntry record = ENTRY_NONE;
        ChannelEntry party = ENTRY_NONE;
        ChannelSignalling signalling;
        uint32_t sites;
        uint32_t features;
        TextSettings settings;
        NetworkTexts system;
        PrivacyIndication privacy;
        PartySlots slots{.current = DIAL_NO_METHOD};
        ScanView scan;
        ScanListInfo editedList;
        SignalView signal;
        bool heardOf;  // the trunked system
        TrunkedService service;
        bool roams;
        uint16_t site;
    } channel;

    Bearer bearers[UI_BEARERS];
    uint32_t bearerInUse;
    bool bearerByUser;
    uint32_t chosenBearer = UI_BEARERS;  // by the user; UI_BEARERS: none

    CallLogSnapshot log;
    bool unread;
    bool unreadShown;
    uint64_t unreadSinceMs;

    struct {
        char name[99];
        char text[41];
        uint32_t number;
    } status;

    UnitPositionNotice lastPosition;
    struct {
        bool shown;
        uint32_t unitId;
        char name[41];
        UnitPosition position;
    } share;

    uint16_t flags;
    BrowsedItem browsed;
} self{};

template <size_t Size>
void end(char (&text)[Size]) {
    text[Size - 1] = '\0';
}

// --- The radio

void onMode(const ModeNotice& notice) {
    self.radio.trunked = notice.mode == MODE_STATUS_TRUNKED;
    self.radio.disabled = notice.stunKill != 0;
    if (self.radio.trunked && !self.channel.heardOf) self.channel.service = CHANNEL_NO_SERVICE;
}
void onModeEntered(const ModeEntered& entered) {
    constexpr uint32_t BLANK = 0, WITHOUT_CALIBRATION = 2, WITHOUT_SETTINGS = 3, PROGRAMMING = 11;
    constexpr uint32_t TO_PROGRAM = 0;  // has come up for that, and may have settings
    // One that has never been programmed has no fault.
    const bool lacks = entered.status == WITHOUT_CALIBRATION || entered.status == WITHOUT_SETTINGS;
    const bool isBlank = lacks && !paramDb_IsLoaded(1) && !paramDb_IsLoaded(2);
    self.radio.faultCategory = entered.status == TO_PROGRAM ? PROGRAMMING : entered.status;
    if (isBlank) self.radio.faultCategory = BLANK;
    self.radio.faultNumber = entered.detail;
}
void onUnitNotice(const UnitNotice& notice) {
    if (notice.subject != UNIT_KILLED && notice.subject != UNIT_STUNNED) return;
    self.radio.disabled = notice.secondValue == UNIT_BEGINS;
}

template <class Message>
void onFunction(const Message& message) {
    if (message.function >= 32 || message.state > FUNCTION_IS_OFF) return;
    const uint32_t bit = 1u << message.function;
    uint32_t& on = self.radio.functionsOn;
    on = message.state == FUNCTION_IS_ON ? on | bit : on & ~bit;
}

void onTransmit(const TransmitNotice& notice) {
    if (notice.on == TRANSMIT_TIME_NEARLY_OVER) {
        self.radio.talkTimeUp = true;
        return;
    }
    self.radio.transmits = notice.on == TRANSMIT_ON;
    if (self.radio.transmits) self.radio.talkTimeUp = false;
}

void onEmergency(const EmergencyNotice& notice) {
    const EmergencyStep step = uiState_EmergencyStep(notice.code);
    if (step == EMERGENCY_STEP_GOES_ON) return;
    self.radio.emergency = UI_EMERGENCY_NONE;
    if (step == EMERGENCY_STEP_BEGINS) self.radio.emergency = UI_EMERGENCY_SHOWN;
    if (step == EMERGENCY_STEP_BEGINS_SILENTLY) self.radio.emergency = UI_EMERGENCY_SILENT;
}

void onAlarmSetup(const AlarmSetup& setup) {
    self.radio.maySwitchAlarmWatch = setup.feature == MAN_DOWN_FEATURE_SWITCHABLE;
    self.radio.alarmWatchIsOn = setup.isEnabled;
}
void onAlarmAnswer(const AlarmAnswer& answer) {
    if (answer.result <= ALARM_IS_ON) self.radio.alarmWatchIsOn = answer.result == ALARM_IS_ON;
}

void onBattery(const BatteryNotice& battery) {
    self.radio.batteryBars =
        battery.present ? std::min<uint8_t>(battery.bars, 5) : UI_BATTERY_UNKNOWN;
}

void onDialServices(const DialServices& offered) {
    self.radio.dialServices = 0;
    for (const auto& row : std::span(offered.services, offered.count))
        self.radio.dialServices |= 1u << row.service;
}

void onClock(const ClockNotice& clock) {
    self.radio.hasClock = true;
    self.radio.clockSet = clock.valid;
}
void onClockState(const ClockState& clock) {
    self.radio.hasClock = clock.enabled;
    if (clock.enabled) pers_Post(ClockQuery{});  // it may have gone on while the radio was off
}
void onClockSet(const ClockSetAnswer& answer) { self.radio.clockSet |= answer.done != 0; }
void onTimeZone(const TimeZoneNotice& zone) {
    const auto* offset = reinterpret_cast<const char*>(zone.offset);  // "+0130"
    uint32_t digits = 0;
    if (!zone.valid || !baseLib_ParseDecimal(&digits, 4, offset + 1)) digits = 0;
    const auto minutes = static_cast<int16_t>(digits / 100 * 60 + digits % 100);
    self.radio.zoneMinutes = offset[0] == '-' ? -minutes : minutes;
    self.radio.timeZones = zone.zones;
}

bool isShownTimer(uint32_t timer) { return timer >= 3 && timer <= 5; }
void onTimerNotice(const PausableTimerNotice& notice) {
    if (!notice.runs && notice.timer == self.radio.progressKind) self.radio.progressKind = 0;
}
void onTimers(const PausableTimerStatus& status) {
    self.radio.progressKind = 0;
    for (size_t i = 0; i < std::min<size_t>(status.count, std::size(status.timers)); i++) {
        const auto& timer = status.timers[i];
        if (!isShownTimer(timer.timer) || timer.durationMs == 0) continue;
        const uint64_t left = std::min(timer.remainingMs, timer.durationMs);
        self.radio.progressKind = timer.timer;
        self.radio.progressValue = static_cast<uint32_t>(left * FULL_PROGRESS / timer.durationMs);
    }
}

void onDataLink(const DataLinkNotice& link) {
    self.radio.peerAddress = link.up ? link.peerAddress : 0;
}
void onUpdate(const OtapOffer& offer) {
    self.radio.update = {.mayActivate = offer.mayActivate != 0,
                         .mayRollBack = offer.mayRollBack != 0,
                         .asksToActivate = offer.mayActivate != 0 && offer.isAsked != 0};
}
void onAlias(const AliasNotice& notice) {
    uiText_Copy(self.radio.alias, notice.alias.text);
    self.radio.aliasLimit = std::min<uint8_t>(notice.options[1], sizeof self.radio.alias - 2);
}

// --- The channel

void onChannelName(const ChannelName& name) {
    self.channel.known = true;
    self.channel.name = name;
    end(self.channel.name.name.text);
}
void onZoneName(const ZoneName& name) { uiState_Keep(self.channel.zone, name.zone); }

void onSelection(const SelectionNotice& notice) {
    self.channel.record = notice.channel;
    self.channel.party = NO_CHANNEL;
    self.channel.signalling = notice.signalling;
    self.channel.sites = notice.sites;
    self.channel.features = notice.features;
}
void onStatusAnswer(const ChannelStatusAnswer& answer) { self.channel.party = answer.channel; }

void onSettings(const TextSettings& settings) {
    self.channel.settings = settings;
    uiState_Keep(self.channel.settings.own, settings.own);
    if (settings.alias.length != 0) uiText_Copy(self.radio.alias, settings.alias.text);
}
void onSystemTexts(const NetworkTexts& texts) {
    self.channel.system = texts;
    end(self.channel.system.name.text);
}

void onScanBegins(const ScanDetails& details) {
    ScanView& scan = self.channel.scan;
    scan = {.on = true, .voting = details.voting != 0, .list = details.list};
    uiState_Keep(scan.listName, details.listName);
    if (details.zone.name.length != 0) uiState_Keep(self.channel.zone, details.zone);
}
void onScanResult(const ScanResult& result) {
    ScanView& scan = self.channel.scan;
    const bool ended = !result.started && result.outcome == SCAN_OUTCOME_DONE;
    if (ended && result.list == scan.list) scan = {};
}
void onScanState(const ScanState& state) {
    ScanView& scan = self.channel.scan;
    // Where PTT would go may be told as the scan has already gone on.
    const bool isElsewhere = state.stateKind == SCAN_STATE_TALKS_ON;
    if (state.stateKind == SCAN_STATE_DELETE_REFUSED || isElsewhere) return;
    scan.stands = state.stateKind != SCAN_STATE_GOES_ON && state.stateKind != SCAN_STATE_DELETED;
    if (scan.stands) uiState_Keep(scan.channel, state.channel);
}
void onScanListInfo(const ScanListInfo& info) { self.channel.editedList = info; }

void onSignal(const RadioStatus& status) {
    constexpr uint8_t BUSY = 1;
    if (status.bearer != self.bearerInUse) return;
    SignalView& signal = self.channel.signal;
    signal = {.valid = status.rssiValid != 0,
              .dbm = status.rssi,
              .busy = (status.flags & BUSY) != 0,
              .quality = status.quality,
              .qualityValid = status.qualityValid != 0};
    uiText_Copy(signal.label, status.label.text);
}

void onNetworkState(const NetworkState& network) {
    const NetworkCondition state = network.state;
    const bool limited = state == NETWORK_UNREGISTERED || state == NETWORK_UNREGISTERED_CUT_OFF;
    const bool isOfService = state >= NETWORK_IN_SERVICE && state <= NETWORK_CUT_OFF;
    if (!network.bearerActive || (!limited && !isOfService)) return;
    self.channel.heardOf = true;
    self.channel.service = state == NETWORK_NO_SERVICE ? CHANNEL_NO_SERVICE : CHANNEL_IN_SERVICE;
    if (limited) self.channel.service = CHANNEL_LIMITED_SERVICE;
    self.channel.roams = state == NETWORK_CUT_OFF || state == NETWORK_UNREGISTERED_CUT_OFF;
}
void onNetworkDetails(const NetworkDetails& details) {
    if (details.bearerActive) self.channel.site = details.number;
}

void onBearer(const BearerNotice& notice) {
    if (notice.event == BEARER_CHOICE_AUTOMATIC) self.bearerByUser = false;
    if (notice.event == BEARER_CHOICE_BY_USER) self.bearerByUser = true;
    if (notice.event == BEARER_IN_USE || notice.event >= BEARER_CHOICE_AUTOMATIC)
        self.chosenBearer = notice.status == BEARER_BY_USER ? notice.bearer : UI_BEARERS;
    if (notice.bearer >= UI_BEARERS || notice.event > BEARER_IN_USE) return;
    Bearer& bearer = self.bearers[notice.bearer];
    if (notice.name[0] != '\0') uiText_Copy(bearer.name, notice.name);
    bearer.networkKind = notice.networkKind;
    bearer.available = notice.event != BEARER_GONE;
    if (notice.event == BEARER_IN_USE) self.bearerInUse = notice.bearer;
}

// --- What has come

void onCallLog(const CallLogSnapshot& log) {
    self.log = log;
    uiState_Keep(self.log.sender, log.sender);
    end(self.log.label.text);
    self.log.text[std::min<size_t>(log.textLength, sizeof log.text - 1)] = '\0';
    if (log.count == 0 || log.isNew) uiState_SetUnread(log.count != 0);
    if (log.state == CALL_LOG_REMOVED && !log.hasNews) uiState_SetUnread(false);
}

void onVoiceDetector(const DetectorNotice& notice) {
    if (notice.operation == DETECTOR_SWITCH || notice.operation == DETECTOR_ASK_ENABLED)
        self.radio.talksHandsFree = notice.flag;
}

void onAlertCommand(const AlertCommand& alerts) {
    UiAlerts& now = self.radio.alerts;
    const AlertSwitch command = alerts.command;
    if (command == KEYS_ON || command == KEYS_OFF) now.keysSound = command == KEYS_ON;
    if (command == KEYS_LOW || command == KEYS_HIGH) now.keysAreLoud = command == KEYS_HIGH;
    if (command == ALERTS_LOW || command == ALERTS_HIGH) now.alertsAreLoud = command == ALERTS_HIGH;
}

void onUnitPosition(const UnitPositionNotice& notice) {
    self.lastPosition = notice;
    end(self.lastPosition.name);
}

constexpr MsgRow notices[] = {
    on<UnitNotice::ID, onUnitNotice>,
    on<ChannelStatusAnswer::ID, onStatusAnswer>,
    on<TextSettings::ID, onSettings>,
    on<DialServices::ID, onDialServices>,
    on<NetworkTexts::ID, onSystemTexts>,
    on<FunctionAnswer::ID, onFunction<FunctionAnswer>>,
    on<FunctionIndication::ID, onFunction<FunctionIndication>>,
    on<AlarmAnswer::ID, onAlarmAnswer>,
    on<AlarmSetup::ID, onAlarmSetup>,
    on<ModeNotice::ID, onMode>,
    on<ModeEntered::ID, onModeEntered>,
    on<BatteryNotice::ID, onBattery>,
    on<TransmitNotice::ID, onTransmit>,
    on<ChannelName::ID, onChannelName>,
    on<ZoneName::ID, onZoneName>,
    on<NetworkDetails::ID, onNetworkDetails>,
    on<RadioStatus::ID, onSignal>,
    on<SelectionNotice::ID, onSelection>,
    on<NetworkState::ID, onNetworkState>,
    on<EmergencyNotice::ID, onEmergency>,
    on<CallLogSnapshot::ID, onCallLog>,
    on<AlertCommand::ID, onAlertCommand>,
    on<ScanResult::ID, onScanResult>,
    on<ScanDetails::ID, onScanBegins>,
    on<ScanState::ID, onScanState>,
    on<ScanListInfo::ID, onScanListInfo>,
    on<PrivacyOfChannel::ID,
       [](const PrivacyOfChannel& now) { self.radio.hasPrivacy = now.available; }>,
    on<PrivacyIndication::ID, [](const PrivacyIndication& now) { self.channel.privacy = now; }>,
    on<DetectorNotice::ID, onVoiceDetector>,
    on<TrunkStatus::ID, [] { self.channel.heardOf = true; }>,
    on<DataLinkNotice::ID, onDataLink>,
    on<UnitPositionNotice::ID, onUnitPosition>,
    on<ClockNotice::ID, onClock>,
    on<ClockSetAnswer::ID, onClockSet>,
    on<ClockState::ID, onClockState>,
    on<OtapOffer::ID, onUpdate>,
    on<TimeZoneNotice::ID, onTimeZone>,
    on<AliasNotice::ID, onAlias>,
    on<BearerNotice::ID, onBearer>,
    on<PausableTimerNotice::ID, onTimerNotice>,
    on<PausableTimerStatus::ID, onTimers>,
};

const Bearer& bearerAt(uint32_t index) {
    static constexpr Bearer none{};
    return index < UI_BEARERS ? self.bearers[index] : none;
}

size_t readStoredNumber(bool byName, char* buffer, size_t size) {
    const uint16_t record = self.radio.storedNumber;
    const auto name = static_cast<uint16_t>(paramDb_ReadOr(storedNumber_name, record));
    if (byName && name != 0 && baseLib_StrlcpyUtf8(buffer, ParamText(listItem_name, name), size))
        return strlen(buffer);
    return baseLib_StrlcpyUtf8(buffer, ParamText(storedNumber_number, record), size);
}

struct StoredMessage {
    char text[UI_MESSAGE_BYTES];
    Be32 length;
};
static_assert(sizeof(StoredMessage) == 164);

StoredMessage readMessage() {
    StoredMessage message;
    persStore_ReadItem(PERS_ITEM_STORED_MESSAGE, &message, sizeof message);
    return message;
}

bool isPrivacyOn() {
    const PrivacyIndication& privacy = self.channel.privacy;
    ChannelEntry said, present;
    const bool ofChannel = uiState_SelectionMode() && dbGet_IsChannel(privacy.channel, &said) &&
                           dbGet_IsChannel(self.channel.record, &present) &&
                           dbGet_ChannelOfEntry(said) == dbGet_ChannelOfEntry(present);
    return privacy.on && (self.radio.trunked || ofChannel);
}

}  // namespace

void uiState_Take(const TaskMessageBody& body) {
    osMsg_Dispatch<notices>(body);
    uiCall_Take(body);
}

void uiState_Keep(NameRecord& kept, const NameRecord& record) {
    kept = record;
    end(kept.name.text);
    end(kept.shortName.text);
}

const char* uiState_NameOf(const NameRecord& record) {
    return record.name.text[0] != '\0' ? record.name.text : record.shortName.text;
}

// --- The radio

uint8_t uiState_GetCurrentUnit() { return baseLib_OwnUnitAddress(); }
bool uiState_LookupUnit(uint8_t address) { return address == baseLib_OwnUnitAddress(); }
bool uiState_IsBoundUnit(uint32_t address) { return address == baseLib_OwnUnitAddress(); }
bool uiState_MatchesNotice(const PersMessage& notice) {
    return notice.senderHost == baseLib_HostUnitAddress();
}

UnitKind uiState_UnitKind() {
    if (!self.radio.trunked) return UNIT_CONVENTIONAL;
    return self.channel.sites == SITES_OF_DMR ? UNIT_TIER_3 : UNIT_MPT1327;
}
bool uiState_MeetsDmrSites() {
    return self.radio.trunked && (self.channel.sites & SITES_OF_DMR) != 0;
}
bool uiState_IsTrunked() { return self.radio.trunked; }
bool uiState_UiVariantNot1() { return !self.radio.trunked; }
bool uiState_ServiceFlag() {
    return paramDb_RecordCount(self.radio.trunked ? table_channelEntry : table_system) != 0;
}

uint32_t uiState_GetFaultCategory() { return self.radio.faultCategory; }
uint32_t uiState_GetFaultIdKind() { return 0; }  // the radio's body: it has no other part
uint8_t uiState_GetFaultNumber() { return self.radio.faultNumber; }

bool uiState_UnitName(char* buffer, size_t size) {
    const char* alias = self.radio.alias;
    return baseLib_StrlcpyUtf8(buffer, alias[0] ? alias : ParamText(radio_radioName), size) != 0;
}
void uiState_CopyUnitName(char* buffer, size_t size) {
    baseLib_StrlcpyUtf8(buffer, self.lastPosition.name, size);
}
void uiState_UnitText2(char* buffer, size_t size) {
    const bool hasSystemNumber = self.radio.trunked && self.channel.system.name.text[0] != '\0';
    const char* own = uiState_NameOf(self.channel.settings.own);
    baseLib_StrlcpyUtf8(buffer, own[0] || !hasSystemNumber ? own : self.channel.system.name.text,
                        size);
}
bool uiState_IsOwnNumber(uint32_t number) {
    char digits[UI_TEXT_SIZE];
    uint32_t own;
    uiState_UnitText2(digits, sizeof digits);
    return baseLib_ParseDecimal(&own, strlen(digits), digits) && number == own;
}
void uiState_UnitText3(char* buffer, size_t size) { readStoredNumber(true, buffer, size); }
size_t uiState_UnitDialString2(char* buffer, size_t size) {
    return readStoredNumber(false, buffer, size);
}
void uiSvc_ApplySideKey(uint16_t storedNumber) { self.radio.storedNumber = storedNumber; }
const char* uiState_UnitAlias() { return self.radio.alias; }
uint8_t uiState_AliasLimit() { return self.radio.aliasLimit; }
bool uiState_UnitHasEntry() { return self.radio.aliasLimit != 0; }

uint32_t uiState_UnitAddressA() { return self.radio.peerAddress; }
uint32_t uiState_UnitAddressB() {
    uint8_t bytes[4];
    if (!paramDb_IsLoaded(1) || !paramDb_FillArray(dataPort_ownAddress, 0, bytes)) return 0;
    Be32 address;
    memcpy(&address, bytes, sizeof address);
    return address;
}
uint32_t uiState_UnitAddressKind() { return self.radio.peerAddress != 0; }
uint32_t uiState_UnitAddressValue() {
    return uiState_UnitKind() == UNIT_TIER_3 ? TRUNK_SCHEME_LONG : TRUNK_SCHEME_MPT;
}

const UiAlerts& uiState_Alerts() { return self.radio.alerts; }
bool uiState_TalksHandsFree() { return self.radio.talksHandsFree; }
bool uiState_FunctionIsOn(uint32_t function) {
    return function < 32 && (self.radio.functionsOn >> function & 1);
}
bool uiState_IsTransmitting() { return self.radio.transmits; }
bool uiState_TalkTimeWasUp() { return self.radio.talkTimeUp; }
bool uiState_UnitInCall() { return self.radio.transmits && key_IsTalkKeyDown(); }
UiEmergency uiState_Emergency() { return self.radio.emergency; }

EmergencyStep uiState_EmergencyStep(uint32_t noticeCode) {
    if (noticeCode == EMERGENCY_NOTICE_BEGUN) return EMERGENCY_STEP_BEGINS;
    if (noticeCode == EMERGENCY_NOTICE_BEGUN_SILENT) return EMERGENCY_STEP_BEGINS_SILENTLY;
    if (noticeCode == EMERGENCY_NOTICE_OVER) return EMERGENCY_STEP_ENDS;
    if (noticeCode == EMERGENCY_NOTICE_REFUSED || noticeCode == EMERGENCY_NOTICE_NOT_ALLOWED)
        return EMERGENCY_STEP_FAILS;
    if (!self.radio.trunked) return EMERGENCY_STEP_GOES_ON;
    const bool begins =
        noticeCode == EMERGENCY_NOTICE_STATUS_SENT || noticeCode == EMERGENCY_NOTICE_COUNTDOWN;
    return begins ? EMERGENCY_STEP_BEGINS : EMERGENCY_STEP_GOES_ON;
}

bool uiState_NoticeA() { return self.radio.disabled; }
bool uiState_NoticeB() { return self.radio.emergency == UI_EMERGENCY_SHOWN; }
bool uiState_StartupFlag() { return self.radio.emergency != UI_EMERGENCY_NONE; }
uint8_t uiState_BatteryBars() { return self.radio.batteryBars; }
bool uiState_IsSpeakerOpen() { return self.radio.speakerOpen; }
void uiState_SetSpeakerOpen(bool open) { self.radio.speakerOpen = open; }

bool uiSvc_IsClockSet() { return self.radio.clockSet; }
bool uiState_MaySwitchAlarmWatch() { return self.radio.maySwitchAlarmWatch; }
bool uiState_AlarmWatchIsOn() { return self.radio.alarmWatchIsOn; }
bool uiState_HasClock() { return self.radio.hasClock; }
bool uiState_HasTimeZones() { return self.radio.timeZones > 1; }
int uiState_ZoneMinutes() { return self.radio.zoneMinutes; }
tm uiSvc_ApplyTimeZoneOffset(const tm& utc) {
    return rtc_CalendarOf(rtc_SecondsOf(utc) + self.radio.zoneMinutes * 60);
}
tm uiState_LocalTime(const ClockDate& date, const ClockTime& time) {
    constexpr int YEAR_2000 = 100;  // as the library counts
    tm utc{};
    utc.tm_hour = time.hours;
    utc.tm_min = time.minutes;
    utc.tm_sec = time.seconds;
    utc.tm_mday = date.day;
    utc.tm_mon = date.month - 1;
    utc.tm_year = date.year + YEAR_2000;
    return uiSvc_ApplyTimeZoneOffset(utc);
}

uint32_t uiState_ProgressKind() { return self.radio.progressKind; }
uint32_t uiState_ProgressValue() { return self.radio.progressValue; }

// --- The channel

const ChannelName& uiState_Channel() { return self.channel.name; }
const NameRecord& uiState_Zone() { return self.channel.zone; }
bool uiState_HasChannel() { return self.channel.known; }
ChannelEntry uiState_UnitListParam() { return self.channel.record; }
ChannelEntry uiState_CurrentParty() {
    return self.channel.party != NO_CHANNEL ? self.channel.party : self.channel.record;
}

ChannelSignalling uiState_UnitWord656() {
    return self.radio.trunked ? CHANNEL_SIGNALS_TRUNKED : self.channel.signalling;
}
bool uiState_SelectionMode() { return uiState_UnitWord656() == CHANNEL_SIGNALS_DMR; }

bool uiState_UnitPermits(uint32_t features) { return (self.channel.features & features) != 0; }
bool uiState_UnitStatusBit(uint32_t features) { return uiState_UnitPermits(features); }
bool uiState_UnitEntryAllowed() { return uiState_UnitPermits(CHANNEL_SENDS_TRACKED_UNITS); }
bool uiState_UnitAlertFlag() { return uiState_SelectionMode(); }
bool uiState_List16Allowed() {
    return self.radio.trunked || uiState_UnitPermits(CHANNEL_HAS_TEXTS);
}
bool uiState_List30Allowed() { return uiState_SelectionMode(); }
bool uiState_OffersDialService(uint32_t service) { return self.radio.dialServices >> service & 1; }
bool uiState_HasPrivacy() { return self.radio.hasPrivacy; }
bool uiState_IsEncrypted() { return isPrivacyOn() && !self.channel.privacy.keyMissing; }
bool uiState_LacksPrivacyKey() { return isPrivacyOn() && self.channel.privacy.keyMissing; }
bool uiState_List32Allowed() {
    return uiState_SelectionMode() && uiState_UnitPermits(CHANNEL_HAS_STATUS);
}
uint32_t uiState_SelectionAllowed() {
    if (uiState_SelectionMode()) return self.channel.settings.textEncoding;
    const bool isChannel = self.channel.record < paramDb_RecordCount(table_channelEntry);
    return isChannel && uiState_List16Allowed() ? uint32_t{TEXT_TARGET_ALL} : 0;
}
uint32_t uiState_CurrentRowType() { return self.channel.settings.statusEncoding; }
bool uiState_EntryFlagC() { return self.channel.settings.prefix.length != 0; }
bool uiState_CheckInfoDetail() {
    const uint32_t target = uiState_SelectionAllowed();
    return uiState_SelectionMode() && (target == TEXT_TARGET_UNIT || target == TEXT_TARGET_NUMBER ||
                                       target == TEXT_TARGET_NUMBER_OR_ALL);
}
bool uiState_UnitInfoCapA() { return paramDb_RecordCount(table_entry) != 0; }
bool uiState_UnitInfoCapB() {
    constexpr uint32_t HAS_USER_ENTRIES = 1;
    const bool allowed =
        self.radio.trunked ||
        (uiState_SelectionMode() && (self.channel.settings.features & HAS_USER_ENTRIES));
    return allowed && paramDb_RecordCount(table_userEntry) != 0;
}
MessageLimit uiState_MessageLimit() {
    const TextSettings& settings = self.channel.settings;
    TextMode mode{settings.maxTextLength, settings.words[0], settings.words[1]};
    if (!self.radio.trunked && self.channel.record < paramDb_RecordCount(table_channelEntry)) {
        mode = dbGet_TextMode(self.channel.record);
    }
    return {std::min<uint16_t>(mode.longest, UI_MESSAGE_BYTES), mode.method, mode.coding};
}

PartySlots& uiState_PartySlots() { return self.channel.slots; }
const DialLimits& uiState_DialParams() { return self.channel.slots.limits; }
uint32_t uiState_CurrentPartySlot() { return self.channel.slots.current; }
uint32_t uiState_CurrentEntryClass() { return self.channel.slots.currentValue; }
bool uiState_DirectDial() {
    return std::ranges::any_of(self.channel.slots.slots, [](const auto& slot) {
        return slot.index != DIAL_NO_METHOD && slot.value == DIAL_TONES;
    });
}
bool uiState_CallDigitsEnabled() { return uiState_DirectDial(); }

const ScanView& uiState_Scan() { return self.channel.scan; }
uint16_t uiState_TalkgroupArg() { return self.channel.scan.list; }
const ScanListInfo& uiState_ScanListInfo() { return self.channel.editedList; }

TrunkedService uiState_UnitChannelMode() { return self.channel.service; }
bool uiState_EngineWordIs2() { return self.radio.trunked && !self.channel.heardOf; }
bool uiState_UnitHoldFlag() {
    return self.channel.service != CHANNEL_IN_SERVICE || self.channel.roams;
}
bool uiState_HasBearer() { return self.bearerInUse == 0 || bearerAt(self.bearerInUse).available; }

const SignalView& uiState_Signal() { return self.channel.signal; }
uint8_t uiState_UnitLevel() {
    constexpr int WEAKEST_DBM = -120, STRONGEST_DBM = -70;
    if (!self.channel.signal.valid) return 0;
    const int dbm = std::clamp<int>(self.channel.signal.dbm, WEAKEST_DBM, STRONGEST_DBM);
    return static_cast<uint8_t>((dbm - WEAKEST_DBM) * 100 / (STRONGEST_DBM - WEAKEST_DBM));
}
bool uiState_UnitFeatureFlag() { return self.bearerInUse == 0; }
const char* uiState_UnitChannelText() { return self.channel.signal.label; }
uint16_t uiState_UnitSelection() { return self.channel.site; }
void uiState_SetSelection(uint16_t site) { self.channel.site = site; }

const char* uiState_BearerName(uint32_t bearer) { return bearerAt(bearer).name; }
uint32_t uiState_SlotClass(uint32_t bearer) { return bearerAt(bearer).networkKind; }
bool uiState_BearerAvailable(uint32_t bearer) { return bearerAt(bearer).available; }
bool uiState_BearerIsAutomatic() { return !self.bearerByUser; }
bool uiState_UserHasChosenBearer() { return self.chosenBearer == self.bearerInUse; }
uint32_t uiState_UnitStatusIndex() { return self.bearerInUse; }

// --- What has come

void uiState_NoteMessage(const StatusReceived& status) { self.status.number = status.status; }
void uiState_StoreNoticeName(const char* name) {
    baseLib_StrlcpyUtf8(self.status.name, name, sizeof self.status.name);
}
void uiState_StoreNoticeText(const char* text) {
    baseLib_StrlcpyUtf8(self.status.text, text, sizeof self.status.text);
}
void uiState_CopyPeerName(char* buffer, size_t size) {
    baseLib_StrlcpyUtf8(buffer, self.status.name, size);
}
void uiState_CopyUnitStatusText(char* buffer, size_t size) {
    baseLib_StrlcpyUtf8(buffer, self.status.text, size);
}
uint32_t uiState_UnitCounter() { return self.status.number; }

const CallLogSnapshot& uiState_CallLog() { return self.log; }
bool uiState_HasUnread() { return self.unread; }
void uiState_SetUnread(bool unread) {
    self.unread = self.unreadShown = unread;
    self.unreadSinceMs = osClock_Milliseconds();
}
void uiState_HideUnread() { self.unreadShown = false; }
void uiState_ShowUnread() { self.unreadShown = self.unread; }
bool uiState_UnreadIsNew() {
    constexpr uint64_t GLANCE_MS = 1000;
    return self.unreadShown && osClock_Milliseconds() - self.unreadSinceMs < GLANCE_MS;
}
bool uiState_ScrollOverride() { return self.unreadShown; }
CallLogMode uiState_ScrollOverrideKind() { return self.log.mode; }

bool uiState_ShareActive() { return self.share.shown; }
uint32_t uiState_ShareId() { return self.share.unitId; }
bool uiState_GetShare(UnitPosition* position) {
    *position = self.share.position;
    return self.share.shown;
}
bool uiState_ShareName(char* buffer, size_t size) {
    return baseLib_StrlcpyUtf8(buffer, self.share.name, size) != 0;
}
void uiState_StoreShare(const UnitPosition& position) { self.share.position = position; }
void uiState_ShowShare(bool shown, uint32_t unitId, const char* name) {
    if (self.share.shown && !shown) uiReq_Code8();
    self.share.shown = shown;
    self.share.unitId = unitId;
    baseLib_StrlcpyUtf8(self.share.name, name, sizeof self.share.name);
    ui_Signal(SIGNAL_REFRESH_HOME);
}

const UnitPositionNotice& uiState_LastUnitPosition() { return self.lastPosition; }
void uiState_CopyPositionRecord(UnitPosition* position) { *position = self.lastPosition.position; }
bool uiState_CheckA() { return self.lastPosition.position.fix.status != SHOWN_FIX_NONE; }
bool uiState_UnitModeBit() { return self.lastPosition.canBeTracked; }
void uiState_PositionTitleText(uint32_t index, char* buffer, size_t size) {
    if (index == 0) return uiState_CopyUnitName(buffer, size);
    baseLib_Snprintf(buffer, size, "%u", static_cast<unsigned>(self.lastPosition.unitId));
}

const ItemPermissions& uiState_ItemPermissions() { return self.radio.update; }

// --- What screens keep

void uiState_SetFlag(uint16_t flags) { self.flags |= flags; }
void uiState_ClearFlag(uint16_t flags) { self.flags &= ~flags; }
bool uiState_HasFlag(UiFlag flag) { return (self.flags & flag) != 0; }
void uiState_SetKeyTest(bool runs) {
    if (runs) return uiState_SetFlag(UI_FLAG_KEY_TEST);
    uiState_ClearFlag(UI_FLAG_KEY_TEST);
}
uint32_t uiState_DefaultInfoArg() { return dirList_Options(); }

const BrowsedItem& uiState_BrowsedItem() { return self.browsed; }
void uiState_SetBrowsedItem(const char* text, uint32_t value, ListType list) {
    self.browsed = {.list = list, .value = value};
    baseLib_StrlcpyUtf8(self.browsed.text, text, sizeof self.browsed.text);
}
void uiState_ClearBrowsedListType() { self.browsed = {}; }
bool uiState_BrowseAllowed() { return self.browsed.list != LIST_NONE; }

bool uiMsg_StoredExists() { return readMessage().length != 0; }

size_t uiMsg_ReadStored(char* buffer, size_t size) {
    const StoredMessage message = readMessage();
    char text[UI_MESSAGE_BYTES + 1]{};
    memcpy(text, message.text, std::min<size_t>(message.length, UI_MESSAGE_BYTES));
    return baseLib_StrlcpyUtf8(buffer, text, size);
}

void uiMsg_WriteStored(const char* text, size_t length) {
    if (!persStore_BeginWrite()) return;
    StoredMessage message{};
    message.length =
        static_cast<uint32_t>(baseLib_CopyPadUtf8(message.text, text, length, sizeof message.text));
    persStore_WriteItem(PERS_ITEM_STORED_MESSAGE, &message, sizeof message);
    persStore_EndWrite();
}

void uiMsg_ClearStored() {
    if (uiMsg_StoredExists()) uiMsg_WriteStored("", 0);
}
