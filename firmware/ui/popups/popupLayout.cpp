#include "ui/popups/popupLayout.h"

#include <algorithm>

#include "platform/osTimer.h"
#include "ui/engine/uiState.h"
#include "ui/pages/groupPages.h"
#include "ui/pages/posPage.h"
#include "ui/popups/outcomes.h"
#include "ui/popups/textWrap.h"
#include "ui/popups/valuePopups.h"
#include "ui/screens/widgets.h"
#include "ui/window/draw.h"
#include "ui/window/icons.h"

namespace {

constexpr uint32_t ANIMATION_MS = 500;
constexpr uint32_t WAIT_FRAMES = 4;
constexpr size_t MOST_ITEMS = 32;

struct StyleIcon {
    Font font;
    char32_t glyph;
    ColourSlot colour;
};
constexpr StyleIcon icons[POPUP_PLAIN] = {
    {FONT_POPUP_ICONS, ICON_INFORMATION, COLOUR_ICON_INFORMATION},
    {FONT_ICONS, ICON_INFORMATION, COLOUR_ICON_INFORMATION},
    {FONT_POPUP_ICONS, ICON_DONE, COLOUR_ICON_DONE},
    {FONT_ICONS, ICON_DONE, COLOUR_ICON_DONE},
    {FONT_POPUP_ICONS, ICON_ATTENTION, COLOUR_ICON_ATTENTION},
    {FONT_POPUP_ICONS, ICON_FAILED, COLOUR_ICON_FAILED},
    {FONT_POPUP_ICONS, ICON_WAIT, COLOUR_ICON_WAIT},
    {FONT_ICONS, ICON_OUTCOME_1, COLOUR_POPUP_TEXT},
    {FONT_ICONS, ICON_OUTCOME_1 + 1, COLOUR_POPUP_TEXT},
    {FONT_ICONS, ICON_OUTCOME_1 + 3, COLOUR_POPUP_TEXT},
    {FONT_ICONS, ICON_OUTCOME_1 + 2, COLOUR_POPUP_TEXT},
    {FONT_ICONS, ICON_OUTCOME_1 + 4, COLOUR_POPUP_TEXT},
    {FONT_ICONS, ICON_OUTCOME_1 + 5, COLOUR_POPUP_TEXT},
};
const StyleIcon* iconOf(PopupStyle style) { return style < POPUP_PLAIN ? &icons[style] : nullptr; }

using Line = char[POPUP_LINE_SIZE];

struct PopupBody : ScreenDescriptor {  // what was in the popup when it was last painted
    PwWindow* popup;
    size_t lineCount;
    Line heading;
    Line lines[POPUP_LINES];
    bool showsProgress;
};
PopupBody& bodyOf(const PwWindow* body) { return screen_GetPrivate<PopupBody>(body); }

constinit struct {
    SoftTimer* animation;
    uint32_t frame;
} self{};

// --- Lists

struct ShownItems {
    PopupItem items[MOST_ITEMS];
    int count;
};
ShownItems withoutEmpty(PopupItems items) {
    ShownItems shown{};
    if (items.size() > MOST_ITEMS) sysErr_Record(53, items.size(), MOST_ITEMS);
    for (const PopupItem item : items.first(std::min(items.size(), MOST_ITEMS))) {
        Line line = "";
        if (item != nullptr) item(line, sizeof line);
        if (item == nullptr || *line != 0) shown.items[shown.count++] = item;
    }
    return shown;
}

// --- Painting the body

void stopAnimation() {
    if (self.animation != nullptr) osTimer_Delete(&self.animation);
}

bool popup_BodyEvent(const PwEvent& event) {
    if (event.kind == PW_EVENT_DESTROY) stopAnimation();
    return true;
}

// A line may have a part at its right end.
struct SplitLine {
    Line left;
    const char* right;
    bool isSmall;
};
SplitLine split(const char* line) {
    SplitLine parts{};
    const char marks[] = {POPUP_RIGHT_PART, POPUP_SMALL_PART, 0};
    const size_t length = strcspn(line, marks);
    memcpy(parts.left, line, length);
    parts.right = line + length + strspn(line + length, marks);
    parts.isSmall = parts.right != line + length && parts.right[-1] == POPUP_SMALL_PART;
    return parts;
}

void paintLine(PwGc gc, int left, int right, int y, const char* line, PopupAlignment alignment) {
    const SplitLine parts = split(line);
    if (*parts.right != 0) {
        PwGc end = gc;
        if (parts.isSmall) end.font = FONT_SMALL;
        right -= disp_MeasureText(end, parts.right);
        draw_Text(end, right, y, parts.right);
    }
    const int spare = std::max(0, right - left - disp_MeasureText(gc, parts.left));
    if (alignment == POPUP_MIDDLE) left += spare / 2;
    if (alignment == POPUP_RIGHT) left += spare;
    widget_DrawFitted(gc, left, y, right - left, parts.left);
}

void popup_PaintIcon(PwGc gc, const PopupRecord& record, int x, int y) {
    const StyleIcon& icon = *iconOf(record.style);
    disp_SetElementColour(gc, icon.font, record.styleColour);
    draw_Glyph(gc, x, y, icon.glyph + (record.style == POPUP_WAIT ? self.frame : 0));
}

void paintAttentionMark(PwGc gc, const PopupRecord& record) {
    const PwGlyph mark = disp_GetGlyph(FONT_SYMBOLS, ICON_ATTENTION);
    const int x = gc.window->rect.width - mark.advance - 1;
    draw_FillRect(gc, x, 0, mark.advance + 1, mark.height + 1);
    disp_SetElementColour(gc, FONT_SYMBOLS, record.colourA);
    draw_Glyph(gc, x + 1, 1, ICON_ATTENTION);
}

int widthOf(const PwGc& gc, std::span<const Line> lines) {
    int width = 0;
    for (const char* line : lines) {
        if (*split(line).right != 0) return gc.window->rect.width;
        width = std::max(width, disp_MeasureText(gc, line));
    }
    return width;
}

// Symbol and lines stand as one block in the middle of the rows from top to bottom.
void paintBlock(PwGc& gc, PwWindow* popup, std::span<const Line> lines, int top, int bottom) {
    const PopupRecord& record = popup_GetRecord(popup);
    const StyleIcon* icon = iconOf(record.style);
    const int gap = disp_Profile().rowGap, pitch = disp_GetFontHeight(gc.font) + gap;
    const int iconHeight = icon != nullptr ? disp_GetFontHeight(icon->font) : 0;
    const int iconMargin = disp_ProfileMetric(METRIC_ICON_MARGIN);
    lines = lines.first(std::min<size_t>(lines.size(), std::max(1, (bottom - top + gap) / pitch)));
    const int height = static_cast<int>(lines.size()) * pitch - gap;
    int left = disp_ProfileMetric(METRIC_TEXT_MARGIN);
    const int right = gc.window->rect.width - disp_ProfileMetric(METRIC_POPUP_MARGIN);
    int y = record.style == POPUP_TITLED ? top : (top + bottom - height) / 2;
    PopupAlignment alignment = record.alignment;
    if (record.style == POPUP_CENTRED || record.style == POPUP_WELCOME) alignment = POPUP_MIDDLE;

    if (icon != nullptr && alignment == POPUP_MIDDLE &&
        height + iconHeight + iconMargin <= bottom - top) {
        y += (iconHeight + iconMargin) / 2;
        const int x = (left + right - disp_GetCharWidth(icon->font, icon->glyph)) / 2;
        popup_PaintIcon(gc, record, x, y - iconHeight - iconMargin);
    } else if (icon != nullptr) {
        const int indent = popup_GetTextIndent(popup);
        const int shift =
            alignment == POPUP_LEFT ? std::max(0, right - indent - widthOf(gc, lines)) / 2 : 0;
        popup_PaintIcon(gc, record, left + shift, y + (height - iconHeight) / 2);
        left = indent + shift;
    }
    for (const char* line : lines) {
        paintLine(gc, left, right, y, line, alignment);
        y += pitch;
    }
}

void popup_PaintBody(PwGc& gc) {
    const PopupBody& body = bodyOf(gc.window);
    const PopupRecord& record = popup_GetRecord(body.popup);
    screen_FillBackground(gc, record.colourA);
    disp_SetElementColour(gc, record.font, record.colourB);
    std::span<const Line> lines(body.lines, body.lineCount);
    int top = 0, bottom = gc.window->rect.height;
    if (record.titleBar && !record.statusBar) top = widget_TitleBarHeight();
    if (record.style == POPUP_TITLED || record.style == POPUP_BANNER) {
        if (*body.heading == 0) lines = lines.subspan(1);
    }
    if (record.style == POPUP_BANNER && !lines.empty()) {
        gc.font = disp_FitFont(popup_Layout(body.popup), lines[0]);
        return widget_DrawCentred(gc, (top + bottom - disp_GetFontHeight(gc.font)) / 2, lines[0]);
    }
    // Large letters give way before a word is cut.
    if (record.style == POPUP_WELCOME && lines.size() == 1) gc.font = FONT_LARGE;
    for (const char* line : lines) {
        if (gc.font != FONT_LARGE && gc.font != FONT_MEDIUM) break;
        gc.font = std::min(gc.font, disp_FitFont(gc.window->rect.width, line));
    }
    if (body.showsProgress) {
        const int barTop = bottom - progress_TitleHeight() - disp_ProfileMetric(METRIC_ICON_MARGIN);
        progress_DrawBar(gc, gc.window->rect.width, barTop, bottom);
        bottom = barTop;
    }
    paintBlock(gc, body.popup, lines, top, bottom);
    const bool isMarked = record.style == POPUP_WELCOME || record.style == POPUP_PLAIN_MARKED;
    if (isMarked && uiState_UnitAttention()) paintAttentionMark(gc, record);
}

// --- Painting the popup

bool showsPosition(const PopupRecord& record) {
    return screen_IsOneOf(record.screenId,
                          {SCREEN_POSITION, SCREEN_HEARD_POSITION, SCREEN_UNIT_POSITION});
}

void markScrolling(PwWindow* popup, PopupItems items) {
    PopupRecord& record = popup_GetRecord(popup);
    record.upMark = popup_IsScrolled(popup);
    record.downMark = popup_HasMoreBelow(popup, items);
}

void paintByScreen(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    if (record.screenId == SCREEN_WELCOME) {
        mmi_RestartIdleTimer();
    } else if (record.screenId == SCREEN_POSITION) {
        record.upMark = posPage_HasPrevious();
        record.downMark = posPage_HasNext();
    } else if (record.screenId == SCREEN_VOLUME) {
        widget_DrawLevelPopup(record.body);
    } else if (record.screenId == SCREEN_SITE_SEARCH && record.mode == POPUP_STAYS_WHILE_TALK) {
        widget_DrawLevelBar(record.body, Wording(TEXT_SIGNAL_OF_SITE), Wording(TEXT_LEVEL_LOWEST),
                            Wording(TEXT_LEVEL_HIGHEST), uiState_UnitLevel(), 100);
    } else if (record.screenId == SCREEN_LINE_STATES) {
        markScrolling(popup, screen_GetLineCallbacks(popup));
        popup_EnsureTimer(popup);
    } else if (record.screenId == SCREEN_ITEM_DETAILS) {
        markScrolling(popup, msgPage_LineTable());
    }
}

void paintTitle(const PopupRecord& record) {
    const bool hasOwn = record.style == POPUP_TITLED || record.style == POPUP_BANNER;
    if (!hasOwn || record.usesListBody) return widget_SetTitleBar(record.title);
    const PopupBody& body = bodyOf(record.body);
    const SplitLine title = split(*body.heading != 0 ? body.heading : body.lines[0]);
    widget_SetTitleBar(title.left);
    if (*title.right != 0) widget_DrawStatus(title.right);
}

}  // namespace

PwColour popup_StyleColour(PopupStyle style) {
    if (style == POPUP_NO_STYLE) sysErr_FatalStop(style);
    return disp_GetColour(iconOf(style) != nullptr ? iconOf(style)->colour : COLOUR_POPUP_TEXT);
}

int popup_GetTextIndent(PwWindow* popup) {
    const StyleIcon* icon = iconOf(popup_GetRecord(popup).style);
    if (icon == nullptr) return disp_ProfileMetric(METRIC_TEXT_MARGIN);
    return 2 * disp_ProfileMetric(METRIC_ICON_MARGIN) + disp_ProfileMetric(METRIC_POPUP_MARGIN) +
           disp_GetCharWidth(icon->font, icon->glyph);
}

int popup_Layout(PwWindow* popup) {
    const int width = screen_GetClientArea().width;
    const PopupStyle style = popup_GetRecord(popup).style;
    if (style == POPUP_BANNER)
        return std::max(0, width - 2 * disp_ProfileMetric(METRIC_TEXT_MARGIN));
    return std::max(0,
                    width - popup_GetTextIndent(popup) - disp_ProfileMetric(METRIC_POPUP_MARGIN));
}

size_t popup_VisibleLines(PwWindow* popup) {
    const PopupRecord& record = popup_GetRecord(popup);
    return disp_Profile().visibleLines + (record.style == POPUP_TITLED && *record.heading == 0);
}

bool popup_SetItems(PwWindow* popup, int step, bool keepsStyle, PopupItems items, bool restarts) {
    PopupRecord& record = popup_GetRecord(popup);
    const ShownItems shown = withoutEmpty(items);
    const auto takeStyle = [&](int position) {
        if (!keepsStyle) popup_SetStyle(popup, POPUP_PLAIN);
        if (position < shown.count && shown.items[position] == nullptr)
            popup_SetStyle(popup, POPUP_TITLED);
    };
    int position = restarts ? 0 : static_cast<int>(record.scrollPosition);
    takeStyle(position + step < 0 ? 0 : position + step);
    const int last = std::max(0, shown.count - static_cast<int>(popup_VisibleLines(popup)));
    const bool moves = step != 0 && position + step >= 0 && position + step <= last;
    position = moves ? position + step : std::min(position, last);
    record.scrollPosition = static_cast<uint32_t>(position);
    takeStyle(position);

    popup_ClearLines(popup);
    const int count = std::min(static_cast<int>(popup_VisibleLines(popup)), shown.count - position);
    for (int i = 0; i < count; i++) {
        const PopupItem item = shown.items[position + i];
        if (item != nullptr) {
            item(record.lines[i], POPUP_LINE_SIZE);
        } else {
            popup_SetLine(popup, i, *record.title != 0 ? record.title : " ");
        }
    }
    return moves;
}

bool popup_SetItemsFromWindow(PwWindow* popup, int step, bool restarts) {
    return popup_SetItems(popup, step, false, screen_GetLineCallbacks(popup), restarts);
}

bool popup_SetItemsFromMessage(PwWindow* popup, int step, bool restarts) {
    return popup_SetItems(popup, step, false, msgPage_LineTable(), restarts);
}

bool popup_IsScrolled(PwWindow* popup) { return popup_GetRecord(popup).scrollPosition != 0; }

bool popup_HasMoreBelow(PwWindow* popup, PopupItems items) {
    const size_t end = popup_GetRecord(popup).scrollPosition + popup_VisibleLines(popup);
    return end < static_cast<size_t>(withoutEmpty(items).count);
}

PwWindow* popup_CreateBody(PwWindow* popup, const PwRect& rect) {
    PwWindow* window = screen_CreateWindow(popup, rect, nullptr, sizeof(PopupBody));
    bodyOf(window).popup = popup;
    bodyOf(window).lineCount = 1;
    const PwPaint paint = showsPosition(popup_GetRecord(popup)) ? posPage_Paint : popup_PaintBody;
    screen_SetCallbacks(window, paint, popup_BodyEvent);
    return window;
}

void popup_SyncBody(PwWindow* popup) {
    const PopupRecord& record = popup_GetRecord(popup);
    if (record.body == nullptr || record.usesListBody) return;
    PopupBody& body = bodyOf(record.body);
    size_t first = 0, end = POPUP_LINES;
    while (end > 1 && *record.lines[end - 1] == 0) end--;
    while (first + 1 < end && *record.lines[first] == 0) first++;
    body.lineCount = end - first;
    memcpy(body.lines, record.lines + first, body.lineCount * sizeof(Line));
    memcpy(body.heading, record.heading, sizeof body.heading);

    if (record.style != POPUP_WAIT) return stopAnimation();
    if (self.animation == nullptr)
        self.animation = osTimer_CreateFunction([] { ui_Signal(SIGNAL_ANIMATE); });
    if (!osTimer_IsRunning(self.animation)) osTimer_Start(self.animation, ANIMATION_MS);
}

void popup_ShowProgress(PwWindow* body) { bodyOf(body).showsProgress = true; }

void popup_ShowBars(PwWindow* popup) {
    const PopupRecord& record = popup_GetRecord(popup);
    if (record.statusBar) {
        statusBanner_Show();
    } else if (record.titleBar) {
        statusBanner_ShowAlternate();
    } else {
        statusBanner_Hide();
    }
    if (record.softKeyBar && !uiState_ModeBelow2Or3()) return widget_ShowSoftKeyBar();
    widget_HideSoftKeyBar();
}

void popup_AnimateIcon(PwWindow* popup) {
    self.frame = (self.frame + 1) % WAIT_FRAMES;
    screen_Redraw(popup);
}

void popup_Paint(PwGc& gc) {
    PwWindow* popup = gc.window;
    PopupRecord& record = popup_GetRecord(popup);
    screen_FillBackground(gc, record.colourA);
    uint8_t unread = 0;
    if (record.onEvent != nullptr) {
        record.onEvent(popup, POPUP_PAINT, &unread);
    } else {
        paintByScreen(popup);
    }
    if (popup->destroyed) return;
    if (!record.keepsBody) popup_SyncBody(popup);
    if (screen_HasFocus(popup)) popup_ShowBars(popup);  // its style may have changed since
    if (record.titleBar && !showsPosition(record)) paintTitle(record);
    if (record.softKeyBar) {
        widget_SetSoftKeyBar(record.labelA, record.labelB, record.upMark, record.downMark);
    }
}
