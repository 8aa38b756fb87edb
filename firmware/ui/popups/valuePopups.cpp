#include "ui/popups/valuePopups.h"
#include "ui/pages/page.h"

#include <algorithm>
#include <bit>

#include "gps/receiver/gpsFix.h"
#include "pers/interface/serviceMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/osVersion.h"
#include "trunking/system/huntFlags.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/pages/posPage.h"
#include "ui/popups/dialogs.h"
#include "ui/popups/popupContents.h"
#include "ui/screens/screenBuilders.h"

namespace {

constexpr uint32_t PERIOD_MS = 1000;
constexpr size_t MOST_DETAILS = 8;

using Line = char[POPUP_LINE_SIZE];

constinit struct {
    SiteStatus site;
    NeighbourList neighbours;
    Line details[MOST_DETAILS];
    int detailCount;
} self{};

void write(char* line, const char* format, std::initializer_list<TextArgument> values) {
    uiText_Format(line, POPUP_LINE_SIZE, format, values);
}

void setHeading(PwWindow* popup, const char* text) {
    PopupRecord& record = popup_GetRecord(popup);
    if (*text == 0) text = *record.title != 0 ? record.title : " ";
    baseLib_StrlcpyUtf8(record.heading, text, sizeof record.heading);
}

// Shows as many lines of a list as fit, and marks where the list goes on. count: all that it has.
ScreenAnswer scroll(PwWindow* popup, PopupEvent event, int count,
                    void (*writeLine)(char* line, int index)) {
    PopupRecord& record = popup_GetRecord(popup);
    const int visible = static_cast<int>(popup_VisibleLines(popup)),
              last = std::max(0, count - visible);
    const int step = event == POPUP_UP_KEY ? -1 : event == POPUP_DOWN_KEY;
    const int wanted = static_cast<int>(record.scrollPosition) + step;
    const int first = std::clamp(wanted, 0, last);
    record.scrollPosition = static_cast<uint32_t>(first);
    record.upMark = first != 0;
    record.downMark = first != last;
    popup_ClearLines(popup);
    for (int i = 0; i < visible && first + i < count; i++) writeLine(record.lines[i], first + i);
    return wanted == first ? ANSWER_USED : ANSWER_REFUSED;
}

bool scrolls(PopupEvent event) { return event == POPUP_UP_KEY || event == POPUP_DOWN_KEY; }

// --- Measurements, asked for every second

void writeChannelLine(PwWindow* popup, bool withLevel) {
    constexpr int WEAKEST_DBM = -140;
    PopupRecord& record = popup_GetRecord(popup);
    const SignalView& signal = uiState_Signal();
    const Wording usual(TEXT_SIGNAL_LEVEL);
    Line level = "----";
    if (withLevel && signal.valid && signal.dbm >= WEAKEST_DBM && signal.dbm <= 0)
        write(level, "%d", {signal.dbm});
    write(record.lines[0], "%s: %s%s",
          {*signal.label != 0 ? signal.label : usual.text, level, Wording(TEXT_DBM).text});
    if (record.screenId != SCREEN_SIGNAL || uiState_UnitKind() != UNIT_TIER_3) return;
    Line quality = "----";
    if (signal.qualityValid && uiState_UnitChannelMode() != CHANNEL_NO_SERVICE)
        write(quality, "%u", {signal.quality});
    write(record.lines[1], uiState_UnitFeatureFlag() ? "%s: %s" : "",
          {Wording(TEXT_SIGNAL_QUALITY).text, quality});
}

void writeRate(char* line, UiText format, uint32_t hundredths, uint16_t none, const char* dashes) {
    Line rate;
    write(rate, "%u.%02u",
          {static_cast<uint16_t>(hundredths) / 100, static_cast<uint16_t>(hundredths) % 100});
    write(line, Wording(format), {static_cast<uint16_t>(hundredths) == none ? dashes : rate});
}

void showFrequencies(PwWindow* popup, const uint32_t* hz) {
    for (const int i : {0, 1}) {
        Line mhz;
        write(mhz, "%u.%06u", {hz[1 - i] / 1'000'000, hz[1 - i] % 1'000'000});
        write(popup_GetRecord(popup).lines[i],
              Wording(i == 0 ? TEXT_TRANSMIT_MHZ : TEXT_RECEIVE_MHZ), {mhz});
    }
}

void showQuality(PwWindow* popup, const uint32_t* values) {
    writeChannelLine(popup, true);
    writeRate(popup_GetRecord(popup).lines[1],
              uiState_UnitFeatureFlag() ? TEXT_MESSAGE_QUALITY : TEXT_LINK_QUALITY, values[0],
              QUALITY_NONE, "-----");
}

void showBitErrors(PwWindow* popup, const uint32_t* values) {
    writeChannelLine(popup, true);
    writeRate(popup_GetRecord(popup).lines[1], TEXT_BIT_ERRORS, values[0], BIT_ERRORS_NONE, "----");
}

void showSupply(PwWindow* popup, const uint32_t* millivolts) {
    const unsigned tenths = (static_cast<uint16_t>(millivolts[0]) + 50u) / 100;
    write(popup_GetRecord(popup).lines[0], "%d.%d V", {tenths / 10, tenths % 10});
}

void showAntenna(PwWindow* popup, const uint32_t* values) {
    write(popup_GetRecord(popup).lines[0], "%s %u",
          {Wording(TEXT_MEASURED).text, static_cast<uint16_t>(values[0])});
}

struct Meter {
    ScreenId screen;
    Measurement measurement;
    void (*show)(PwWindow* popup, const uint32_t* values);
    PopupStyle style = POPUP_TITLED;
    uint32_t atFirst = 0;  // a value to show until one has come
};
constexpr Meter meters[] = {
    {SCREEN_BIT_ERRORS_OF_SITE, MEASURE_BIT_ERRORS, showBitErrors, POPUP_TITLED, BIT_ERRORS_NONE},
    {SCREEN_BIT_ERRORS, MEASURE_BIT_ERRORS, showBitErrors, POPUP_TITLED, BIT_ERRORS_NONE},
    {SCREEN_FREQUENCIES, MEASURE_FREQUENCIES, showFrequencies},
    {SCREEN_QUALITY, MEASURE_QUALITY, showQuality, POPUP_TITLED, QUALITY_NONE},
    {SCREEN_ANTENNA, MEASURE_ANTENNA, showAntenna},
    {SCREEN_BATTERY, MEASURE_SUPPLY, showSupply, POPUP_BANNER},
};
const Meter& meterOf(ScreenId screen) { return *std::ranges::find(meters, screen, &Meter::screen); }

bool takeMeasurement(const PwEvent& event) {
    const auto* answer = page_MessageOf<StatusValues>(event);
    const Meter& meter = meterOf(screen_GetWindowScreenId(event.window));
    if (answer == nullptr || answer->measurement != meter.measurement) return false;
    meter.show(event.window, answer->values);
    screen_Redraw(event.window);
    return true;
}

ScreenAnswer onMeterEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    const Meter& meter = meterOf(screen_GetWindowScreenId(popup));
    if (meter.measurement == MEASURE_BIT_ERRORS &&
        (event == POPUP_BUILT || event == POPUP_DESTROYED)) {
        uiReq_MeasureControl(meter.measurement, event == POPUP_DESTROYED);
    }
    if (event == POPUP_FOCUS && meter.screen == SCREEN_FREQUENCIES && !uiState_UnitFeatureFlag()) {
        return popup_Answer(ANSWER_QUIET, levels, CLOSE_TO_DEFAULT);
    }
    if (event == POPUP_TIMER || event == POPUP_FOCUS || event == POPUP_TALK_KEY)
        uiReq_Measure(meter.measurement);
    if (event == POPUP_PAINT && meter.screen == SCREEN_QUALITY)
        setHeading(popup, uiState_UnitChannelText());
    return event == POPUP_TIMER ? ANSWER_RESTART : valuePopup_OnEvent(popup, event, levels);
}

PwWindow* openMeter(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    const Meter& meter = meterOf(screen);
    PwWindow* popup = valuePopup_Create(parent, screen, unit, meter.style, takeMeasurement);
    setHeading(popup, screen == SCREEN_BATTERY ? Wording(TEXT_BATTERY).text : "");
    if (meter.atFirst != 0) meter.show(popup, &meter.atFirst);
    popup_SetCallback(popup, onMeterEvent);
    return nullptr;
}

ScreenAnswer onSignalEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_PAINT) writeChannelLine(popup, true);
    return scrolls(event) ? ANSWER_QUIET : valuePopup_OnEvent(popup, event, levels);
}

PwWindow* openSignal(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    PwWindow* popup = valuePopup_Create(parent, screen, unit, POPUP_TITLED, nullptr);
    setHeading(popup, "");
    popup_SetCallback(popup, onSignalEvent);
    return nullptr;
}

// --- The site of a trunked system, and those around

bool hasSite() {
    const SiteStatus& site = self.site;
    return site.network != 0 || site.system != 0 || site.channel != 0 || site.area != 0 ||
           site.subArea != 0 || site.code != 0 || site.zone != 0;
}

void writeSiteChannel(char* line, size_t) {
    const SignalView& signal = uiState_Signal();
    write(line, signal.valid ? "%s %u  %d%s" : "%s %u",
          {Wording(TEXT_CHANNEL_SHORT).text, hunt_ChannelOf(self.site.channel), signal.dbm,
           Wording(TEXT_DBM).text});
}

void writeSystemCode(char* line, size_t) {
    char code[8];
    uiSvc_FormatCode(code, sizeof code, self.site.system);
    write(line, "%s %s", {Wording(TEXT_SYSTEM_CODE).text, code});
}

constexpr PopupItem trunkedItems[] = {nullptr, writeSiteChannel, writeSystemCode};
constexpr PopupItem conventionalItems[] = {
    [](char* line, size_t) { write(line, Wording(TEXT_SITE_NETWORK), {self.site.network}); },
    [](char* line, size_t) { write(line, Wording(TEXT_SITE_SYSTEM), {self.site.system}); },
    [](char* line, size_t) {
        write(line, Wording(self.site.isWide ? TEXT_SITE_WIDE_AREA : TEXT_SITE_LOCAL),
              {self.site.subArea});
    },
    [](char* line, size_t) {
        write(line, Wording(TEXT_SITE_AREA), {self.site.area, self.site.areaPart});
    },
    [](char* line, size_t size) { uiSvc_FormatCode(line, size, self.site.code); },
    [](char* line, size_t) {
        write(line, Wording(TEXT_SITE_ZONE), {self.site.zone, self.site.zonePart});
    },
};

PopupItems siteItems() {
    return uiState_UiVariantNot1() ? PopupItems(conventionalItems) : trunkedItems;
}

bool showSite(PwWindow* popup, int step) {
    PopupRecord& record = popup_GetRecord(popup);
    const bool moved = hasSite() && popup_SetItems(popup, step, false, siteItems(), false);
    record.upMark = hasSite() && popup_IsScrolled(popup);
    record.downMark = hasSite() && popup_HasMoreBelow(popup, siteItems());
    if (!hasSite())
        popup_SetTextAppend(popup, *record.title != 0 ? record.title : " ", Wording(TEXT_NO_SITE),
                            POPUP_TITLED);
    return moved;
}

bool takeSite(const PwEvent& event) {
    const auto* site = page_MessageOf<SiteStatus>(event);
    if (site == nullptr) return false;
    self.site = site->valid ? *site : SiteStatus{};
    showSite(event.window, 0);
    screen_Redraw(event.window);
    return true;
}

ScreenAnswer onSiteEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (scrolls(event))
        return showSite(popup, event == POPUP_UP_KEY ? -1 : 1) ? ANSWER_USED : ANSWER_REFUSED;
    if (event == POPUP_TIMER || event == POPUP_BUILT) {
        showSite(popup, 0);
        uiReq_Measure(MEASURE_TRUNK_CHANNEL);
    }
    return valuePopup_OnEvent(popup, event, levels);
}

PwWindow* openSite(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    self.site = {};
    popup_SetCallback(valuePopup_Create(parent, screen, unit, POPUP_PLAIN, takeSite), onSiteEvent);
    return nullptr;
}

void writeNeighbour(char* line, int index) {
    constexpr uint16_t NOT_MEASURED = 2000;
    const auto& entry = self.neighbours.entries[index];
    if (entry.level == NOT_MEASURED) return write(line, " ", {});
    write(line, uiState_UiVariantNot1() ? "%02X %02X %4d%s%s" : "%4u %04X %4d%s%s",
          {hunt_ChannelOf(entry.channel), entry.system, -(entry.level / 10), Wording(TEXT_DBM).text,
           index == self.neighbours.current ? "*" : ""});
}

ScreenAnswer showNeighbours(PwWindow* popup, PopupEvent event) {
    const int count = std::min<int>(self.neighbours.count, std::size(self.neighbours.entries));
    const bool changes = popup_SelectionPending();
    const ScreenAnswer answer =
        scroll(popup, event, changes ? std::min(count, 1) : count, writeNeighbour);
    UiText why = changes ? TEXT_SITE_CHANGING : TEXT_NONE;
    if (count == 0 && uiState_UnitEntryCheck() == 1) why = TEXT_LOCKED;
    if (count == 0 && why == TEXT_NONE && uiState_UnitChannelMode() == CHANNEL_NO_SERVICE)
        why = TEXT_OUT_OF_SERVICE;
    if (count == 0)
        popup_SetLine(popup, 0, Wording(why != TEXT_NONE ? TEXT_NO_DATA : TEXT_ONE_MOMENT));
    if (why != TEXT_NONE) popup_SetLine(popup, 1, Wording(why));
    return answer;
}

bool takeNeighbours(const PwEvent& event) {
    if (const auto* list = page_MessageOf<NeighbourList>(event)) {
        self.neighbours = *list;
        mmi_RestartIdleTimer();
        screen_Redraw(event.window);
        return true;
    }
    const auto* answer = page_MessageOf<DialAnswer>(event);
    if (answer == nullptr || answer->result != TRUNK_SETTING_CLEARED) return false;
    popup_RequestWithBuilder(TEXT_LOOKING_FOR_SITE, dlg_BuildTimedStyle4);
    return true;
}

ScreenAnswer onNeighboursEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_RIGHT_KEY) {
        self.neighbours.count = 0;
        screen_Redraw(popup);
        popup_RequestNeighbours(NEIGHBOUR_NEXT);
        return popup_Answer(ANSWER_USED, levels, 0);
    }
    if (event == POPUP_FOCUS && !uiState_UnitFeatureFlag())
        return popup_Answer(ANSWER_QUIET, levels, CLOSE_TO_DEFAULT);
    if (scrolls(event)) return showNeighbours(popup, event);
    if (event == POPUP_PAINT) showNeighbours(popup, event);
    return valuePopup_OnEvent(popup, event, levels);
}

PwWindow* openNeighbours(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    PwWindow* popup = valuePopup_Create(parent, screen, unit, POPUP_TITLED, takeNeighbours);
    setHeading(popup, "");
    screen_SetLabelB(popup, LABEL_REFRESH);
    popup_SetReturnOnSignal(popup);
    popup_SetCallback(popup, onNeighboursEvent);
    return nullptr;
}

// --- The position receiver

void describeReceiver(const OwnPosition& position) {
    constexpr uint32_t MOST_ERRORS = 250;
    const auto fix = std::bit_cast<PositionBlock>(position.fix);
    const bool speaks = !position.receiverSilent;
    self.detailCount = 0;
    const auto add = [](UiText label, const char* format,
                        std::initializer_list<TextArgument> values) {
        Line value = {POPUP_RIGHT_PART};
        uiText_Format(value + 1, sizeof value - 1, format, values);
        write(self.details[self.detailCount++], Wording(label), {value});
    };
    add(TEXT_DETAIL_RECEIVER, "%s",
        {Wording(speaks && !position.isEstimate ? TEXT_LINK_UP : TEXT_LINK_SILENT).text});
    add(TEXT_DETAIL_FIX, speaks ? "%s" : "-",
        {Wording(fix.status == FIX_VALID ? TEXT_HAS_FIX : TEXT_HAS_NO_FIX).text});
    add(TEXT_DETAIL_SATELLITES, speaks ? "%d" : "-", {fix.satellitesLatest});
    add(TEXT_DETAIL_DILUTION, speaks && fix.status == FIX_VALID ? "%d.%d" : "-",
        {fix.hdop, fix.hdopTenths});
    add(TEXT_DETAIL_TIME, fix.status != FIX_NONE ? "%02u:%02u:%02u" : "-",
        {fix.hour, fix.minute, fix.second});
    if (fix.status != FIX_NONE) {
        char separator[4];
        uiSvc_GetDateSeparator(separator, sizeof separator);
        const bool monthFirst = uiSvc_GetTimeZoneOffset();
        write(self.details[self.detailCount++], "(%s)\x12%02u%s%02u%s%02u",
              {Wording(TEXT_UTC).text, monthFirst ? fix.month : fix.day, separator,
               monthFirst ? fix.day : fix.month, separator, fix.year});
    }
    add(TEXT_DETAIL_ERRORS, position.checksumErrors <= MOST_ERRORS ? "%u" : "> 250",
        {position.checksumErrors});
}

bool takePosition(const PwEvent& event) {
    const auto* position = page_MessageOf<OwnPosition>(event);
    if (position == nullptr) return false;
    position_Update(*position);
    describeReceiver(*position);
    screen_Redraw(event.window);
    return true;
}

ScreenAnswer onSatellitesEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    const auto copyDetail = [](char* line, int index) { strcpy(line, self.details[index]); };
    if (event == POPUP_DESTROYED) posPage_SetUpdates(false);
    if (event == POPUP_FOCUS) uiReq_Measure(MEASURE_SATELLITES);
    if (scrolls(event)) return scroll(popup, event, self.detailCount, copyDetail);
    if (event == POPUP_PAINT) scroll(popup, event, self.detailCount, copyDetail);
    if (event == POPUP_PAINT && self.detailCount == 0)
        popup_SetLine(popup, 0, Wording(TEXT_PLEASE_WAIT));
    return valuePopup_OnEvent(popup, event, levels);
}

PwWindow* openSatellites(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    PwWindow* popup = valuePopup_Create(parent, screen, unit, POPUP_TITLED, takePosition);
    self.detailCount = 0;
    popup_GetRecord(popup).mode = POPUP_STAYS_WHILE_TALK;
    screen_SetTitleShort(popup, TITLE_SATELLITES);
    setHeading(popup, "");
    popup_SetCallback(popup, onSatellitesEvent);
    return nullptr;
}

// --- The firmware's version

PwWindow* openVersion(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    PwWindow* popup = valuePopup_Create(parent, screen, unit, POPUP_TITLED, nullptr);
    setHeading(popup, "");
    popup_SetLine(popup, 0, baseLib_VersionPrefix());
    popup_SetLine(popup, 1, baseLib_VersionNumberText());
    popup_SetCallback(popup, valuePopup_OnEvent);
    return nullptr;
}

// --- The test call

ScreenAnswer onOverlayEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event != POPUP_DESTROYED) return valuePopup_OnEvent(popup, event, levels);
    uiState_ClearCallOverlay(false);
    uiReq_MeasureControl(MEASURE_TEST_CALL, true);
    return ANSWER_QUIET;
}

PwWindow* openOverlay(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    if (!valuePopup_OverlayAllowed()) {
        uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
        return nullptr;
    }
    PwWindow* popup = valuePopup_Create(parent, screen, unit, POPUP_CENTRED, nullptr);
    screen_SetLabelA(popup, LABEL_END);
    popup_SetMode(popup, POPUP_UNTIL_KEY);
    popup_SetTextById(popup, TEXT_TEST_CALL_RUNS, POPUP_CENTRED);
    uiEvt_Post(EVENT_START, EVENT_SWITCHED_ON);
    if (!uiState_Key23Blocked()) {
        uiState_ClearCallOverlay(true);
        uiReq_MeasureControl(MEASURE_TEST_CALL, false);
    }
    popup_SetCallback(popup, onOverlayEvent);
    return nullptr;
}

}  // namespace

ScreenAnswer valuePopup_OnEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY) return popup_Answer(ANSWER_USED, levels, 1);
    if (event == POPUP_RIGHT_KEY) return popup_Answer(ANSWER_REFUSED, levels, 0);
    if (event == POPUP_TIMER) return ANSWER_REDRAW_AND_RESTART;
    if (event == POPUP_PAINT && screen_HasFocus(popup)) popup_EnsureTimer(popup);
    const bool stays =
        event == POPUP_TALK_KEY || event == POPUP_SCREEN_TIMEOUT || event == POPUP_STACKED;
    return stays ? popup_Answer(ANSWER_QUIET, levels, 0) : ANSWER_NONE;
}

PwWindow* valuePopup_Create(PwWindow* parent, ScreenId screen, uint32_t unit, PopupStyle style,
                            PwHandler filter) {
    uiEvt_PostEvent5();
    PwWindow* popup = popup_CreateWindow(parent, screen, 0, unit);
    screen_SetLabelA(popup, LABEL_BACK);
    screen_SetTitleMenuLabel(popup, screen);
    popup_SetTimeout(popup, style, PERIOD_MS);
    popup_GetRecord(popup).mode = POPUP_PERIODIC;
    screen_SetDescriptorCallback(popup, filter);
    return popup;
}

void valuePopup_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {
        {SCREEN_FIRMWARE, openVersion},
        {SCREEN_SITE, openSite},
        {SCREEN_NEIGHBOURS, openNeighbours},
        {SCREEN_LOOPBACK, openOverlay},
        {SCREEN_SIGNAL, openSignal},
        {SCREEN_KEY_TEST, valuePopup_OpenKeyTest},
        {SCREEN_SATELLITES, openSatellites},
        {SCREEN_DISPLAY_TEST, valuePopup_OpenDisplayTest},
        {SCREEN_SYMBOL_TEST, valuePopup_OpenCounter},
    };
    menu_InstallHandlers(rows);
    for (const Meter& meter : meters) {
        const ScreenHandlerRow row[] = {{meter.screen, openMeter}};
        menu_InstallHandlers(row);
    }
}

bool valuePopup_OverlayAllowed() {
    if (uiState_UiModeNot0()) return uiState_Key23Blocked();
    return uiState_UnitKind() == UNIT_TIER_3 || uiState_UnitWord656() == CHANNEL_SIGNALS_DMR;
}

PopupItems screen_GetLineCallbacks(PwWindow* popup) {
    return screen_GetWindowScreenId(popup) == SCREEN_SITE ? siteItems() : PopupItems{};
}
