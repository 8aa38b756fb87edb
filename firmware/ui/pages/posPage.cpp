#include "ui/pages/posPage.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "gps/receiver/geoConv.h"
#include "hal/board/sysTime.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/screens.h"
#include "storage/config/paramDb.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/popups/dialogs.h"
#include "ui/screens/menu.h"
#include "ui/screens/widgets.h"

namespace {

constexpr size_t MOST_PAGES = 14;
constexpr uint32_t SUB_PAGE_MS = 1000;
constexpr uint8_t OWN_TITLE_TICKS = 2;
constexpr int32_t OLD_AFTER_SECONDS = 60;
constexpr uint32_t TOO_NEAR_M = 20;  // for a distance or a bearing to mean anything
constexpr char DEGREE[] = "\u00B0";

enum PageKind : uint8_t {
    PAGE_ALTITUDE,
    PAGE_SPEED,
    PAGE_DEGREES,
    PAGE_SECONDS,
    PAGE_MINUTES,
    PAGE_MGRS_SHORT,
    PAGE_MGRS_LONG,
    PAGE_MGRS_SQUARE,
    PAGE_TIME = 9,
    PAGE_UTM,
    PAGE_AGE,
    PAGE_DISTANCE,
    PAGE_CLOCK,
};
constexpr PageKind kindsByCode[] = {PAGE_UTM,       PAGE_SECONDS,    PAGE_DEGREES,     PAGE_SPEED,
                                    PAGE_ALTITUDE,  PAGE_MGRS_SHORT, PAGE_MGRS_SQUARE, PAGE_TIME,
                                    PAGE_MGRS_LONG, PAGE_MINUTES,    PAGE_AGE,         PAGE_CLOCK,
                                    PAGE_DISTANCE};

struct GridConverted : TaskMessageBody {
    static constexpr uint16_t ID = SIGNAL_GRID_CONVERTED;
    UtmPosition utm;
};

constinit struct {
    bool ofOtherUnit;
    bool conversionPending;
    GeoConversion place{.position = {.status = FIX_NONE}, .utm = {.band = BAND_UNKNOWN}};
    bool isEstimate;
    bool hasMotion;
    bool hasAltitude;
    UnitPosition unit;

    PageKind pages[MOST_PAGES];
    size_t count;
    size_t shown;
    uint8_t subPage;
    uint8_t subPages;
    SoftTimer* subPageTimer;
    uint32_t offeredUnit;  // by its menu
} self{};

const PositionBlock& fix() { return self.place.position; }
PageKind shownKind() { return self.count != 0 ? self.pages[self.shown] : PAGE_SECONDS; }

// --- The snapshot and its pages

bool posPage_PositionEnabled() { return paramDb_IsLoaded(2) && paramDb_ReadField(mapGrid_on) != 0; }

bool isIncluded(PageKind kind) {
    if (kind == PAGE_UTM || (kind >= PAGE_MGRS_SHORT && kind <= PAGE_MGRS_SQUARE))
        return posPage_PositionEnabled();
    if (kind == PAGE_AGE || kind == PAGE_DISTANCE) return self.ofOtherUnit;
    return kind != PAGE_CLOCK || uiSvc_IsClockSet();
}

void restartSubPages() {
    self.subPage = 0;
    if (self.subPages == 0) return posPage_Stop();
    if (self.subPageTimer == nullptr) self.subPageTimer = osTimer_CreateFunction(posPage_PostTick);
    osTimer_StartPeriodic(self.subPageTimer, SUB_PAGE_MS);
}

void posPage_Rebuild() {
    self.count = self.shown = 0;
    const uint16_t records = paramDb_IsLoaded(2) ? paramDb_RecordCount(table_positionPage) : 0;
    for (uint16_t record = 0; record < records && self.count < MOST_PAGES; record++) {
        const uint32_t index = paramDb_ReadField(positionPage_code, record) - 1;
        if (index < std::size(kindsByCode) && isIncluded(kindsByCode[index]))
            self.pages[self.count++] = kindsByCode[index];
    }
    restartSubPages();
}

void beginWith(bool ofOtherUnit) {
    self.ofOtherUnit = ofOtherUnit;
    self.conversionPending = false;
    self.place.utm = {.band = BAND_UNKNOWN};
    self.subPages = 0;
    if (ofOtherUnit) posPage_SetSubPages(1);  // its name
    posPage_Rebuild();
}

void onConverted(GeoConversion* conversion) {  // in DATABASE
    osMsg_Send(TASK_ID_UIMMI_ENGINE, GridConverted{.utm = conversion->utm});
    osHeap_Free(conversion);
}

bool hasLatitude() {
    return fix().latitude.hemisphere == HEMISPHERE_NORTH ||
           fix().latitude.hemisphere == HEMISPHERE_SOUTH;
}

// The grid of the position before stands until this one's has come.
void posPage_Store(const PositionBlock& position) {
    self.place.position = position;
    if (!hasLatitude() || !posPage_PositionEnabled()) {
        self.place.utm = {.band = BAND_UNKNOWN};
    } else if (!std::exchange(self.conversionPending, true)) {
        auto* conversion = osHeap_New<GeoConversion>();
        *conversion = {.position = position, .done = onConverted};
        geoConv_PostConversion(conversion);
    }
}

void turn(PwWindow* popup, bool forward) {
    const bool moves = forward ? posPage_HasNext() : posPage_HasPrevious();
    uiEvt_AnswerKey(moves);
    if (!moves) return;
    self.shown = (self.shown + (forward ? 1 : self.count - 1)) % self.count;
    restartSubPages();
    screen_Redraw(popup);
}

// --- Values as text

struct Text {
    Text(const char* format, std::initializer_list<TextArgument> values) {
        uiText_Format(text, sizeof text, format, values);
    }
    char text[POPUP_LINE_SIZE];
};
const char* words(const Wording& wording) { return wording.text; }

Text angleOf(GeoPosPart angle, bool isLatitude, PageKind form) {
    constexpr UiText letters[] = {TEXT_NORTH, TEXT_SOUTH, TEXT_EAST, TEXT_WEST};
    const uint32_t first = isLatitude ? HEMISPHERE_NORTH : HEMISPHERE_EAST;
    const bool isKnown = angle.hemisphere == first || angle.hemisphere == first + 1;
    if (!isKnown) angle = {};
    const Wording letter(isKnown ? letters[angle.hemisphere - HEMISPHERE_NORTH] : TEXT_NONE);
    if (form == PAGE_DEGREES) {
        const auto millionths = static_cast<unsigned>(
            (angle.minutes * 166'666'667ull + angle.fraction * 16'667ull) / 10'000);
        return {"%s %3u.%06u%s", {words(letter), angle.degrees, millionths, DEGREE}};
    }
    const Text degrees("%s %s%02u%s",
                       {words(letter), angle.degrees < 100 ? " " : "", angle.degrees, DEGREE});
    if (form == PAGE_MINUTES)
        return {"%s %02u.%04u'", {degrees.text, angle.minutes, angle.fraction}};
    const unsigned tenths = angle.fraction * 60u / 1000;
    return {"%s%02u'%02u.%u\"", {degrees.text, angle.minutes, tenths / 10, tenths % 10}};
}

Text altitudeOf() {
    if (!self.hasAltitude) return {"%s", {words(Wording(TEXT_NO_DATA))}};
    const int tenths = abs(fix().altitudeMetres) * 10 + fix().altitudeTenths;
    const bool isMetric = disp_UnitSystem() == UNITS_METRIC;
    const int value = isMetric ? (tenths + 5) / 10 : (tenths * 3281 + 5000) / 10'000;
    return {"%d %s",
            {fix().altitudeMetres < 0 ? -value : value,
             words(Wording(isMetric ? TEXT_METRES : TEXT_FEET))}};
}

Text speedOf() {
    if (fix().speedTenths > 9) sysErr_Record(1310, fix().speedTenths);
    const int tenths = fix().speedKnots * 10 + fix().speedTenths;
    const bool isMetric = disp_UnitSystem() == UNITS_METRIC;
    return {"%03u %s",
            {(tenths * (isMetric ? 1852 : 1151) + 5000) / 10'000,
             words(Wording(isMetric ? TEXT_KM_AN_HOUR : TEXT_MILES_AN_HOUR))}};
}

Text timeOf(const tm& time) { return {"%02u:%02u:%02u", {time.tm_hour, time.tm_min, time.tm_sec}}; }

Text dateOf(const tm& time) {
    char separator[4];
    uiSvc_GetDateSeparator(separator, sizeof separator);
    int day = time.tm_mday, month = time.tm_mon + 1;
    if (uiSvc_GetTimeZoneOffset()) std::swap(day, month);
    return {"%02u%s%02u%s%02u", {day, separator, month, separator, time.tm_year % 100}};
}

struct Grid {
    Text zone;  // with its band
    char square[3];
    uint32_t reference;
    uint32_t easting;  // in the square
    uint32_t northing;
};
Grid gridOf() {
    const UtmPosition& utm = self.place.utm;
    const char band[] = {utm.band, 0};
    Grid grid{.zone = {"%u%s", {static_cast<int>(utm.zone), band}}, .square = "??"};
    if (utm.band == BAND_UNKNOWN) return grid;
    const MgrsPosition mgrs = geoConv_MgrsOfResult(self.place);
    grid.square[0] = mgrs.column;
    grid.square[1] = mgrs.row;
    grid.reference = geoConv_ShortMgrs(self.place).reference;
    grid.easting = mgrs.easting;
    grid.northing = mgrs.northing;
    return grid;
}

Wording utmHemisphere() {
    return Wording(fix().latitude.hemisphere == HEMISPHERE_SOUTH ? TEXT_UTM_SOUTH : TEXT_UTM_NORTH);
}

// --- The pages: a label at the left and a value at the right, or a value in the middle

struct Lines {
    struct {
        UiText label;
        char value[POPUP_LINE_SIZE];
    } lines[4];
    size_t count;

    void add(UiText label, const Text& value) {
        lines[count].label = label;
        strcpy(lines[count++].value, value.text);
    }
    void addNoData() { add(TEXT_NONE, {"%s", {words(Wording(TEXT_NO_DATA))}}); }
};

// The day is another one where it is past midnight here and not yet in London.
void addTime(Lines& page, const tm& utc, bool hasDate = true) {
    const tm local = uiSvc_ApplyTimeZoneOffset(utc);
    page.add(TEXT_TIME_OF_DAY, timeOf(local));
    if (hasDate) page.add(TEXT_DATE, dateOf(local));
}

void addTimeOfFix(Lines& page) {
    constexpr int YEAR_2000 = 100;  // as the library counts
    const bool hasDate = fix().day != 0 && fix().month != 0;
    tm utc{};
    utc.tm_hour = fix().hour;
    utc.tm_min = fix().minute;
    utc.tm_sec = fix().second;
    utc.tm_mday = hasDate ? fix().day : 2;
    utc.tm_mon = hasDate ? fix().month - 1 : 0;
    utc.tm_year = fix().year % 100 + YEAR_2000;
    addTime(page, utc, hasDate);
}

void addClock(Lines& page) {
    tm now;
    if (sysTime_Get(&now) < 0) return page.addNoData();
    char name[34];
    uiState_CopyUnitName(name, sizeof name);
    if (*name != 0) page.add(TEXT_NONE, {"%s:", {name}});
    addTime(page, now);
}

void addAge(Lines& page) {
    const int seconds = self.unit.ageSeconds;
    if (seconds < 0) return page.addNoData();
    page.add(TEXT_NONE,
             {"%s %s", {words(Wording(TEXT_POSITION_IS)), words(Wording(TEXT_POSITION_RECEIVED))}});
    page.add(TEXT_NONE,
             {"%u %s %02u %s %02u %s",
              {seconds / 3600, words(Wording(TEXT_HOURS)), seconds / 60 % 60,
               words(Wording(TEXT_MINUTES)), seconds % 60, words(Wording(TEXT_SECONDS))}});
    page.add(TEXT_NONE, {"%s", {words(Wording(TEXT_AGO))}});
}

void addDistance(Lines& page) {
    char value[POPUP_LINE_SIZE];
    if (!position_FormatA(self.unit, value, sizeof value)) return page.addNoData();
    page.add(TEXT_DISTANCE, {"%s", {value}});
    if (position_FormatB(self.unit, value, sizeof value)) page.add(TEXT_BEARING, {"%s", {value}});
}

Lines linesOf(PageKind kind) {
    Lines page{};
    switch (kind) {
        case PAGE_ALTITUDE:
            page.add(TEXT_ALTITUDE, altitudeOf());
            break;
        case PAGE_SPEED:
            if (!self.hasMotion) {
                page.addNoData();
                break;
            }
            page.add(TEXT_SPEED, self.isEstimate ? Text("", {}) : speedOf());
            page.add(TEXT_COURSE, self.isEstimate ? Text("", {})
                                                  : Text("%03u%s", {fix().courseDegrees, DEGREE}));
            break;
        case PAGE_DEGREES:
        case PAGE_SECONDS:
        case PAGE_MINUTES:
            page.add(TEXT_NONE, angleOf(fix().latitude, true, kind));
            page.add(TEXT_NONE, angleOf(fix().longitude, false, kind));
            break;
        case PAGE_MGRS_SHORT:
            page.add(TEXT_GRID_ZONE, gridOf().zone);
            page.add(TEXT_GRID_REFERENCE, {"%s %06u", {gridOf().square, gridOf().reference}});
            break;
        case PAGE_MGRS_LONG:
            page.add(TEXT_GRID_ZONE, {"%s %s", {gridOf().zone.text, gridOf().square}});
            page.add(TEXT_GRID_REFERENCE, {"%06u", {gridOf().reference}});
            break;
        case PAGE_MGRS_SQUARE:
            page.add(TEXT_NONE, {"%s %s", {gridOf().zone.text, gridOf().square}});
            page.add(TEXT_NONE, {"%05u %05u", {gridOf().easting, gridOf().northing}});
            break;
        case PAGE_TIME:
            if (fix().status == FIX_NONE) {
                page.addNoData();
                break;
            }
            addTimeOfFix(page);
            break;
        case PAGE_UTM:
            page.add(TEXT_EASTING, {"%05u", {self.place.utm.easting}});
            page.add(TEXT_NORTHING, {"%05u", {static_cast<int>(self.place.utm.northing)}});
            break;
        case PAGE_AGE:
            addAge(page);
            break;
        case PAGE_DISTANCE:
            addDistance(page);
            break;
        case PAGE_CLOCK:
            addClock(page);
            break;
    }
    return page;
}

Text titleOf(PageKind kind) {
    if (self.ofOtherUnit && self.subPage >= OWN_TITLE_TICKS && kind != PAGE_AGE) {
        Text title("", {});
        uiState_PositionTitleText(self.subPage - OWN_TITLE_TICKS, title.text, sizeof title.text);
        if (*title.text != 0) return title;
    }
    if (kind == PAGE_UTM) {
        return {"%s %u%s",
                {words(Wording(TEXT_UTM_ZONE)), static_cast<int>(self.place.utm.zone),
                 words(utmHemisphere())}};
    }
    UiText title = self.ofOtherUnit ? TEXT_UNIT_POSITION : TEXT_OWN_POSITION;
    if (kind == PAGE_MGRS_SHORT || kind == PAGE_MGRS_LONG) title = TEXT_MGRS;
    if (kind == PAGE_MGRS_SQUARE) title = TEXT_MGRS_SQUARE;
    if (kind == PAGE_DISTANCE) title = TEXT_FROM_HERE;
    return {"%s", {words(Wording(title))}};
}

UiText statusOf() {
    if (fix().status == FIX_VALID) return self.isEstimate ? TEXT_FIX_ESTIMATED : TEXT_FIX_PRESENT;
    return fix().status == FIX_STALE ? TEXT_FIX_OLD : TEXT_NO_FIX;
}

}  // namespace

void posPage_SetUpdates(bool on) {
    uiReq_PositionUpdates(on);
    if (on) beginWith(false);
}

void position_Update(const OwnPosition& position) {
    if (self.ofOtherUnit) beginWith(false);
    self.isEstimate = position.isEstimate != 0;
    self.hasMotion = position.hasRmc;
    self.hasAltitude = position.hasGga;
    posPage_Store(std::bit_cast<PositionBlock>(position.fix));
}

void position_Refresh() { uiEvt_RejectWithText(TEXT_NOT_AVAILABLE); }

void posPage_ResetSource3() { beginWith(true); }

void posPage_StoreRecord(const UnitPosition& position) {
    if (!self.ofOtherUnit) beginWith(true);
    self.unit = position;
    self.isEstimate = false;
    PositionBlock block = std::bit_cast<PositionBlock>(position.fix);
    if (block.status == FIX_VALID && position.ageSeconds > OLD_AFTER_SECONDS)
        block.status = FIX_STALE;
    self.hasMotion = self.hasAltitude = block.status == FIX_VALID || block.status == FIX_STALE;
    posPage_Store(block);
}

void posPage_StoreConverted(const TaskMessageBody& converted) {
    if (std::exchange(self.conversionPending, false) && converted.length >= sizeof(GridConverted)) {
        self.place.utm = static_cast<const GridConverted&>(converted).utm;
    }
}

void posPage_ClearPending() { self.conversionPending = false; }

void posPage_Paint(PwGc& gc) {
    const ScreenDescriptor& popup = screen_Descriptor(gc.window->parent);
    const DisplayProfile& profile = disp_Profile();
    widget_SetTitleBar(titleOf(shownKind()).text);
    widget_DrawStatus(Wording(statusOf()));
    screen_FillBackground(gc, popup.colourA);
    disp_SetElementColour(gc, FONT_TEXT, popup.colourB);

    const Lines page = linesOf(shownKind());
    const int height = disp_GetFontHeight(gc.font), width = gc.window->rect.width - profile.margin;
    int tops[std::size(page.lines)];
    if (!list_RowPositions(
            gc.window, static_cast<int>(page.count), page.count <= 2 ? height / 2 : 0,
            widget_TitleBarHeight() + (page.count <= 2 ? height / 2 : 0), height, tops)) {
        return;
    }
    for (size_t i = 0; i < page.count; i++) {
        const auto& [label, value] = page.lines[i];
        if (label == TEXT_NONE) {
            widget_DrawCentred(gc, tops[i], value);
            continue;
        }
        const int left = std::max(0, width - disp_MeasureText(gc, value));
        widget_DrawFitted(gc, profile.margin, tops[i], left - profile.margin, Wording(label));
        widget_DrawFitted(gc, left, tops[i], width - left, value);
    }
}

void posPage_Previous(PwWindow* popup) { turn(popup, false); }
void posPage_Next(PwWindow* popup) { turn(popup, true); }
bool posPage_HasPrevious() {
    return self.count > 1 && (widget_ListWrapSetting() || self.shown != 0);
}
bool posPage_HasNext() {
    return self.count > 1 && (widget_ListWrapSetting() || self.shown + 1 < self.count);
}

void posPage_SetSubPages(uint8_t titles) {
    if (std::exchange(self.subPages, titles + OWN_TITLE_TICKS) != titles + OWN_TITLE_TICKS)
        self.subPage = 1;
}

void posPage_OnTimer() {
    if (++self.subPage >= self.subPages) self.subPage = 0;
    mmi_OnPositionTick();
}

void posPage_Stop() {
    if (self.subPageTimer != nullptr) osTimer_Stop(self.subPageTimer);
}

void posPage_Text(char* buffer, size_t size) {
    const PageKind kind = shownKind();
    const Grid grid = gridOf();
    const UtmPosition& utm = self.place.utm;
    const Wording mgrs(kind == PAGE_MGRS_SQUARE ? TEXT_MGRS_SQUARE : TEXT_MGRS),
        zone(TEXT_GRID_ZONE), metres(TEXT_METRES);
    if (kind == PAGE_MGRS_SHORT) {
        uiText_Format(buffer, size, "%s %s %s\r%s%06u",
                      {mgrs.text, zone.text, grid.zone.text, grid.square, grid.reference});
    } else if (kind == PAGE_MGRS_LONG) {
        uiText_Format(buffer, size, "%s\r%s %s %s\r%s %06u",
                      {mgrs.text, zone.text, grid.zone.text, grid.square,
                       words(Wording(TEXT_GRID_REFERENCE)), grid.reference});
    } else if (kind == PAGE_MGRS_SQUARE) {
        uiText_Format(buffer, size, "%s %s %s\r%05u %05u",
                      {mgrs.text, grid.zone.text, grid.square, grid.easting, grid.northing});
    } else if (kind == PAGE_UTM) {
        uiText_Format(buffer, size, "%s %u%s\r %05u%s %s\r %05u%s %s",
                      {words(Wording(TEXT_UTM_ZONE)), static_cast<int>(utm.zone),
                       words(utmHemisphere()), utm.easting, metres.text, words(Wording(TEXT_EAST)),
                       static_cast<int>(utm.northing), metres.text, words(Wording(TEXT_NORTH))});
    } else {
        uiText_Format(
            buffer, size, "%s\r%s",
            {angleOf(fix().latitude, true, kind).text, angleOf(fix().longitude, false, kind).text});
    }
    // Whoever reads it doesn't see the title.
    if (statusOf() == TEXT_FIX_PRESENT) return;
    baseLib_StrlcatUtf8(buffer, "\r", size);
    baseLib_StrlcatUtf8(buffer, Wording(statusOf()), size);
}

bool position_FormatA(const UnitPosition& position, char* buffer, size_t size) {
    *buffer = 0;
    if (!position.hasDistance) return false;
    const bool isMetric = disp_UnitSystem() == UNITS_METRIC;
    const uint64_t metres = position.distanceM;
    const auto hundredths = static_cast<unsigned>(
        isMetric ? (metres + 5) / 10 : (metres * 621'371 + 5'000'000) / 10'000'000);
    const Wording unit(isMetric ? TEXT_KILOMETRES : TEXT_MILES);
    if (metres < TOO_NEAR_M) {
        uiText_Format(buffer, size, "%s %s", {isMetric ? "< 0.02" : "< 0.01", unit.text});
    } else {
        uiText_Format(buffer, size, "%u.%02u %s", {hundredths / 100, hundredths % 100, unit.text});
    }
    return true;
}

bool position_FormatB(const UnitPosition& position, char* buffer, size_t size) {
    *buffer = 0;
    if (!position.hasDistance || position.distanceM < TOO_NEAR_M) return false;
    uiText_Format(buffer, size, "%03u%s", {position.bearing, DEGREE});
    return true;
}

void uiMenu_Options383(uint32_t unitId) {
    constexpr uint32_t SEND_POSITION = 61, SHOW = 62, REMOVE = 63;
    self.offeredUnit = unitId;
    MenuParams menu;
    menu_InitMenuDescriptor(menu, SCREEN_UNIT_OPTIONS, TITLE_OPTIONS, [](PwWindow*, uint32_t item) {
        if (item == SHOW) uiReq_Code14(self.offeredUnit);
        if (item == SEND_POSITION) uiState_PositionEntry();
        if (item == REMOVE) uiState_PositionRemove(self.offeredUnit);
        return MENU_CLOSES;
    });
    menu_AddEntry(menu, SHOW, TEXT_ITEM_SHOW);
    if (uiState_UnitEntryAllowed()) menu_AddEntry(menu, SEND_POSITION, TEXT_ITEM_SEND_POSITION);
    menu_AddEntry(menu, REMOVE, TEXT_ITEM_REMOVE);
    menu_SetMenuEntry(menu);
}
