#include "service/sercmd/serScreen.h"

#include <algorithm>
#include <iterator>

#include "pers/interface/controllerMessages.h"
#include "service/sercmd/serExtended.h"
#include "service/sercmd/serQueries.h"

namespace {

// The numbers that controllers know the screen's functions by.
struct FunctionRange {
    uint16_t first;
    uint16_t last;
    uint16_t firstNumber;
};
constexpr FunctionRange functions[] = {
    {0, 9, 0},       {10, 10, 12},    {11, 123, 14},   {124, 129, 128}, {130, 135, 135},
    {136, 136, 334}, {137, 167, 141}, {168, 198, 173}, {199, 199, 208}, {200, 203, 320},
    {204, 204, 209}, {205, 208, 324}, {209, 209, 210}, {210, 210, 328}, {211, 213, 211},
    {215, 230, 215}, {231, 232, 306}, {233, 235, 331}, {236, 253, 231}, {255, 275, 249},
    {276, 287, 271}, {289, 290, 283}, {291, 291, 284}, {292, 296, 286}, {297, 297, 294},
    {298, 298, 303}, {299, 301, 291}, {308, 315, 295}, {316, 317, 304}, {319, 329, 309},
    {331, 332, 329},
};

uint32_t serCmd_MapCallFunction(uint32_t function) {
    for (const FunctionRange& range : functions) {
        if (function >= range.first && function <= range.last) {
            return range.firstNumber + function - range.first;
        }
    }
    sysErr_Record(985, function);
    return 0;
}

uint32_t serCmd_MapPosition(uint32_t position) {
    constexpr uint8_t positions[] = {0, 1, 2, 3, 0, 5, 6, 8, 9, 10, 11, 12, 13, 14};
    return position < std::size(positions) ? positions[position] : 0;
}

void onBegins() { serCmd_SendReport('d', "0"); }

void onEnds(const ScreenCaptureEnds& end) {
    serCmd_ClearReportPause();
    serCmd_SendReport('d', SerPayload().character('F').decimal(end.overflowed, 1));
}

void onGlyph(const ScreenGlyph& glyph) {
    if (!serCmd_WantsScreenPart(SCREEN_PART_GLYPHS)) return;
    SerPayload payload;
    payload.character('2').hex(glyph.x, 3).hex(glyph.y, 3).hex(glyph.font, 3).hex(glyph.code, 2);
    serCmd_SendReport('d', payload);
}

void onText(const ScreenText& text) {
    SerPayload payload;
    if (text.textKind == SCREEN_TEXT_PLACED && serCmd_WantsScreenPart(SCREEN_PART_TEXTS)) {
        payload.character('1').hex(text.x, 3).hex(text.y, 3).hex(text.font, 3);
    } else if (text.textKind == SCREEN_TEXT_WITHOUT_PLACE &&
               serCmd_WantsScreenPart(SCREEN_PART_OTHER_TEXTS)) {
        payload.text("400000");
    } else {
        return;
    }
    serCmd_SendReport('d', payload.text(serPayload_Text(text.text)));
}

void onFunction(const ScreenFunction& function) {
    if (!serCmd_WantsScreenPart(SCREEN_PART_FUNCTIONS)) return;
    SerPayload payload;
    payload.character('5').hex(serCmd_MapCallFunction(function.function), 3);
    payload.hex(serCmd_MapPosition(function.position), 2);
    payload.hexBytes(function.values, std::size(function.values));
    serCmd_SendReport('d', payload.text(serPayload_Text(function.text)));
}

constexpr MsgRow messages[] = {
    on<ScreenCaptureBegins::ID, onBegins>, on<ScreenCaptureEnds::ID, onEnds>,
    on<ScreenGlyph::ID, onGlyph>,          on<ScreenText::ID, onText>,
    on<ScreenFunction::ID, onFunction>,
};

}  // namespace

bool serScreen_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
