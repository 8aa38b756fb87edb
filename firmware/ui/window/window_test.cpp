// Windows, drawing and the three surfaces, down to the display's controller.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "hal/board/boardPorts.h"
#include "hal/board/spi.h"
#include "hal/controls/backlight.h"
#include "pers/interface/controllerMessages.h"
#include "personality/pages.h"
#include "platform/BaseLibrary/codePages.h"
#include "platform/osHeap.h"
#include "sim/board/headChip.h"
#include "sim/board/panel.h"
#include "sim/sim.h"
#include "sim/testing/frontPanel.h"
#include "storage/config/persStore.h"
#include "ui/window/displayProfile.h"
#include "ui/window/draw.h"
#include "ui/window/drawLink.h"
#include "ui/window/fonts.h"
#include "ui/window/monoGc.h"
#include "ui/window/surface.h"

namespace {

constexpr PwColour BLACK{}, WHITE{255, 255, 255};

std::string events;
std::string sent;

bool notePers(const TaskMessageBody& body) {
    if (body.id == DrawCommand::ID) {
        const auto& command = static_cast<const DrawCommand&>(body);
        sent +=
            std::to_string(command.shape) + command.text + "@" + std::to_string(command.y) + " ";
    } else if (body.id == GlyphBatch::ID) {
        sent += std::to_string(static_cast<const GlyphBatch&>(body).count) + " glyphs ";
    } else if (body.id == ScreenText::ID) {
        const auto& text = static_cast<const ScreenText&>(body);
        sent += std::string(text.text.text) + "@" + std::to_string(text.y) + " ";
    } else if (body.id == ScreenGlyph::ID) {
        sent += "#" + std::to_string(static_cast<const ScreenGlyph&>(body).code) + " ";
    }
    return true;
}

struct Named {
    const char* name;
    bool closesAtKey;
};

bool noteEvent(const PwEvent& event) {
    constexpr const char* kinds[] = {"key", "release", "refresh", "in", "out", "", "", "", "gone"};
    const auto& record = *static_cast<const Named*>(event.window->record);
    if (event.kind == PW_EVENT_DESTROY || (event.kind == PW_EVENT_KEY && record.closesAtKey)) {
        Pw_WindowDestroy(event.window);
    }
    events += std::string(record.name) + ":" + kinds[event.kind] + " ";  // it can still be read
    return record.closesAtKey;
}

void paintName(PwGc& gc) {
    gc.colour = WHITE;
    draw_FillRect(gc, -1000, -1000, 2000, 2000);
    gc.colour = BLACK;
    draw_Text(gc, 0, 0, static_cast<const Named*>(gc.window->record)->name);
}

struct Windows : testing::Test {
    Windows() {
        spi_Init();
        portOut_Init();
        sim_StartDatabases(pages_Default());
        persStore_Load(false);
        sim_StartTask(TASK_ID_UIMMI_ENGINE, [](const TaskMessageBody&) { return true; });
        sim_StartTask(TASK_ID_PERS, notePers);
        dispHal_Start();
        disp_FillDrawingOps(&drawOps);
        disp_SetUpSurfaceFor(
            {.mode = DISPLAY_MODE_MONOCHROME, .width = 128, .byteRows = 8, .height = 60});
        root = IPw_RootWindowCreate(128, 60, &ops);
    }

    PwWindow* open(PwWindow* parent, const char* name, PwRect rect, bool isScreen = true) {
        PwWindow* window = Pw_WindowCreate(parent, rect, sizeof(Named));
        *static_cast<Named*>(window->record) = {name};
        window->handler = noteEvent;
        window->paint = paintName;
        window->focusable = isScreen;
        Pw_WindowMap(window);
        if (isScreen) Pw_WindowSetFocus(window);
        return window;
    }

    static std::string text() {
        disp_FlushFrame();
        return simPanel_Text();
    }

    PwDrawOps drawOps;
    PwRootOps ops{.draw = &drawOps};
    PwRoot* root;
};

// Dark or not, whatever the format.
std::string pictureOf(const DisplayRecord& display, bool upsideDown) {
    std::string picture;
    const int last = display.width * display.height - 1;
    for (int place = 0; place <= last; place++) {
        const int i = upsideDown ? last - place : place;
        const int x = i % display.width, y = i / display.width;
        bool dark = false;
        if (display.bitsPerPixel == 1) {
            dark = display.frame[y / 8 * display.width + x] >> y % 8 & 1;
        } else if (display.bitsPerPixel == 4) {
            dark = (display.frame[(last - i) / 2] >> ((last - i) % 2 ? 0 : 4) & 0xF) == 1;
        } else {
            dark = reinterpret_cast<const uint16_t*>(display.frame)[i] == 0;
        }
        picture += dark ? '#' : '.';
    }
    return picture;
}

}  // namespace

TEST_F(Windows, EachShowsWhatNothingCovers) {
    PwWindow* bar = Pw_WindowCreate(&root->window, {0, 50, 128, 10}, sizeof(Named));
    *static_cast<Named*>(bar->record) = {"Bar"};
    bar->floats = true;
    bar->paint = paintName;
    Pw_WindowMap(bar);
    PwWindow* home = open(&root->window, "Home screen", root->window.rect);
    open(home, "Part", {0, 20, 60, 10}, false);
    EXPECT_EQ(text(), "Home screen / Part / Bar");

    PwWindow* popup = open(home, "Popup", {24, 0, 200, 60});
    Pw_WindowPaint(home, false);
    Pw_WindowPaint(home->firstChild, false);
    EXPECT_EQ(text(), "HomePopup / Part / Bar");
    PwWindow* whole = open(popup, "Off the edge", {110, -4, 100, 100});
    Pw_WindowDestroy(whole);
    Pw_WindowDestroy(popup);
    Pw_WindowUnmap(bar);
    EXPECT_EQ(text(), "Home screen / Part");
    open(home, "Menu", home->rect);
    EXPECT_FALSE(Pw_WindowIsVisible(home));
    EXPECT_EQ(text(), "Menu");
}

TEST_F(Windows, KeysClimbAndAWindowMayCloseInItsOwnEvent) {
    const uint32_t blocks = osHeap_statistics.blocks;
    PwWindow* home = open(&root->window, "home", root->window.rect);
    PwWindow* menu = open(home, "menu", home->rect);
    open(menu, "popup", home->rect);
    EXPECT_EQ(events, "home:in home:out menu:in menu:out popup:in ");

    events.clear();
    static_cast<Named*>(menu->record)->closesAtKey = true;
    EXPECT_TRUE(Pw_SendKey(root, PW_EVENT_KEY, 13));
    EXPECT_EQ(events, "popup:key popup:out popup:gone menu:gone home:in menu:key ");
    EXPECT_FALSE(Pw_SendKey(root, PW_EVENT_KEY, 13));
    Pw_WindowDestroy(home);
    EXPECT_EQ(root->focus, nullptr);
    EXPECT_EQ(osHeap_statistics.blocks, blocks);
}

TEST_F(Windows, OneDrawingIsTheSameOnEverySurfaceBothWaysUp) {
    std::string first;
    for (const uint8_t bits : {1, 4, 16}) {
        for (const bool upsideDown : {false, true}) {
            IPw_RootWindowDestroy(root);
            disp_TearDownSurface();
            disp_SetUpSurfaceFor({.mode = bits == 1 ? DISPLAY_MODE_MONOCHROME : DISPLAY_MODE_COLOUR,
                                  .width = 240,
                                  .byteRows = 23,
                                  .height = 180,
                                  .bitsPerPixel = bits});
            disp_SetOrientation(upsideDown);
            disp_LoadSettings();
            disp_PickProfile(240, 180);
            root = IPw_RootWindowCreate(240, 180, &ops);
            PwGc gc = Pw_GcOf(&root->window);
            draw_FillRect(gc, 201, 3, 100, 30);
            draw_Rect(gc, -5, 40, 20, 200);
            draw_Line(gc, 250, 170, -7, 91);
            draw_Circle(gc, 230, 170, 30);
            draw_WedgeLeft(gc, 100, 100, 9);
            draw_Text(gc, -3, -3, "Zürich");
            gc.colour = WHITE;
            draw_Text(gc, 205, 7, "Київ");
            const std::string picture = pictureOf(disp_Record(), upsideDown);
            if (first.empty()) first = picture;
            EXPECT_TRUE(picture == first) << unsigned{bits} << " bits, upside down " << upsideDown;
        }
    }
    EXPECT_EQ(first.substr(3 * 240 + 200, 3), ".##");
    EXPECT_EQ(first.substr(104 * 240 + 97, 5), ".###.");  // the wedge's fifth row
    EXPECT_EQ(first.substr(170 * 240 + 199, 3), ".#.");   // the circle's left
}

TEST_F(Windows, AColourSchemeIsKeptAndMeansNothingWithoutColours) {
    disp_SetColourScheme(SCHEME_NIGHT);
    EXPECT_EQ(disp_GetColour(COLOUR_BACKGROUND), WHITE);
    EXPECT_EQ(disp_GetColour(COLOUR_ICON_FAILED), BLACK);
    disp_TearDownSurface();
    disp_SetUpSurfaceFor({DISPLAY_MODE_COLOUR, {}, 240, 23, 180, nullptr, 4});
    disp_LoadSettings();
    EXPECT_EQ(disp_GetDisplayType(), SCHEME_DARK);
    disp_SetColourScheme(SCHEME_BLUE);
    disp_LoadSettings();
    EXPECT_EQ(disp_GetDisplayType(), SCHEME_BLUE);
    EXPECT_EQ(disp_PaletteIndex({1, 2, 3}), 0);
}

TEST_F(Windows, TheLightGoesOutAndTheContrastIsKeptOrRestored) {
    const auto isLit = [] {
        return panel_Do("leds").text.find("backlight on") != std::string::npos;
    };
    sim_RunFor(9000);
    disp_LightUp();
    sim_RunFor(9000);
    EXPECT_TRUE(isLit());
    sim_RunFor(1100);
    EXPECT_FALSE(isLit());
    disp_SetBacklightMode(BACKLIGHT_ON);
    sim_RunFor(11'000);
    EXPECT_TRUE(isLit());

    const uint8_t before = headChip_Contrast();
    for (const auto operation :
         {DISP_CONTRAST_UP, DISP_CONTRAST_KEEP, DISP_CONTRAST_UP, DISP_CONTRAST_RESTORE}) {
        disp_BacklightAdjust(operation);
    }
    EXPECT_EQ(headChip_Contrast(), before + 1);
}

TEST_F(Windows, WhatIsDrawnIsReadBackFromTheController) {
    PwGc gc = Pw_GcOf(&root->window);
    for (const Font font : {FONT_BAR, FONT_TEXT, FONT_MEDIUM, FONT_LARGE}) {
        gc.font = font;
        for (const char* words : {"ABCDEFGHIJKL", "MNOPQRSTUVWX", "YZ abcdefghi", "jklmnopqrstu",
                                  "vwxyz 0.1-2,", "3456789 (%*#", "Zürich Жд", "1", "I"}) {
            disp_ClearSurface(false);
            draw_Text(gc, 3, 17, words);
            EXPECT_EQ(text(), words) << font;
        }
    }
    disp_ClearSurface(false);
    gc.font = FONT_TEXT;
    draw_Text(gc, 1, 0, "a\u4E2D");
    draw_Text(gc, 98, 0, "Right");
    draw_Text(gc, 1, 55, "Cut off");
    draw_FillRect(gc, 0, 20, 128, 10);
    gc.colour = WHITE;
    draw_Text(gc, 1, 20, "Chosen one");
    EXPECT_EQ(text(), "a\u25A1  Right / [Chosen one]");
}

TEST_F(Windows, NoSymbolIsTakenForAWord) {
    PwGc gc = Pw_GcOf(&root->window);
    for (const Font font : {FONT_SYMBOLS, FONT_ICONS}) {
        disp_ClearSurface(false);
        gc.font = font;
        const int pitch = font == FONT_SYMBOLS ? 12 : 25;
        int x = 3, y = 2;
        for (char32_t code = 1; code < 256; code++) {
            const int width = disp_GetCharWidth(font, code);
            if (width == 0) continue;
            if (x + width > 128) {
                x = 3;
                y += pitch;
            }
            draw_Glyph(gc, x, y, code);
            x += width + 2;
        }
        EXPECT_EQ(text(), "");
        simPanel_Note();
    }
    EXPECT_TRUE(simPanel_Shows(ICON_DONE));
    EXPECT_FALSE(simPanel_Shows(ICON_SCANNING));
    simPanel_Save("symbols");
}

TEST_F(Windows, ACaptureTakesTwentyTextsAndTheLinkAllThatIsDrawn) {
    PwWindow* window = open(&root->window, "", {0, 10, 128, 40});
    PwGc gc = Pw_GcOf(window), symbols = gc;
    symbols.font = FONT_SYMBOLS;
    draw_Text(gc, 0, 0, "unseen");
    draw_CaptureStart();
    draw_Text(gc, 0, 2, " ");
    draw_Text(gc, 0, 2, "seen");
    draw_Glyph(symbols, 0, 0, ICON_OVERRIDE_GROUP);
    EXPECT_EQ(std::exchange(sent, ""), "seen@12 #35 ");
    for (int i = 0; i < 30; i++) draw_Text(gc, 0, 0, "x");
    EXPECT_EQ(std::ranges::count(std::exchange(sent, ""), 'x'), 18);
    draw_CaptureStop();

    disp_ClearSurface(false);
    drawLink_Switch(true);
    draw_Text(gc, 0, 1, "far");
    draw_FillRect(gc, 0, 2, 5, 5);
    window->batchesGlyphs = true;
    draw_BeginGlyphBatch(symbols);
    draw_EndGlyphBatch();
    for (int i = 0; i < 21; i++) draw_Glyph(symbols, 0, 0, ICON_OVERRIDE_GROUP);
    draw_EndGlyphBatch();
    EXPECT_EQ(sent, "2far@11 7@12 20 glyphs ");
    EXPECT_EQ(text(), "");
}

TEST(Fonts, HaveEachCharacterOfTheCodePages) {
    for (const auto& page : codePages) {
        for (const char16_t character : page) {
            if (character <= CODE_PAGE_START) continue;
            EXPECT_TRUE(std::ranges::binary_search(font_Codes(), character))
                << static_cast<unsigned>(character);
        }
    }
}

TEST(MonoBitmap, ChangesThePixelsOfAShapeAndNoOthers) {
    constexpr int WIDTH = 32, ROWS = 4;
    std::vector<uint8_t> bytes(WIDTH / 8 * ROWS);
    MonoBitmap bitmap{WIDTH, ROWS, WIDTH / 8, bytes.data()};
    bool model[ROWS][WIDTH]{};
    std::minstd_rand chance(1);
    const auto upTo = [&](int end) { return static_cast<int>(chance() % end); };
    monoGc_RegisterOps();
    for (int round = 0; round < 500; round++) {
        const MonoGc gc{&bitmap, static_cast<uint32_t>(upTo(2))};
        const int x = upTo(WIDTH), y = upTo(ROWS), width = upTo(WIDTH - x + 1);
        const int height = upTo(ROWS - y + 1);
        monoGc_Ops().fillRect(&gc, x, y, width, height);
        for (int i = 0; i < width * height; i++) model[y + i / width][x + i % width] = gc.colour;
        for (int i = 0; i < WIDTH * ROWS; i++) {
            ASSERT_EQ(bytes[i / 8] >> (7 - i % 8) & 1, model[i / WIDTH][i % WIDTH]) << round;
        }
    }
    std::ranges::fill(bytes, 0);
    monoBitmap_Pattern8(&bitmap, 3, 0, 0xFF, true);
    monoBitmap_Pattern8(&bitmap, 27, 3, 0xFF, true);  // would go beyond the last byte
    EXPECT_EQ((std::vector{bytes[0], bytes[1], bytes[15]}),
              (std::vector<uint8_t>{0x1F, 0xE0, 0x1F}));
}
