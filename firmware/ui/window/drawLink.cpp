#include "ui/window/drawLink.h"

#include "pers/interface/controllerMessages.h"
#include "platform/osHeap.h"

namespace {

constinit struct {
    bool on;
    bool capturesAll;
    GlyphBatch* batch;  // none: no batch has been begun
} self{};

int16_t displayX(const PwGc& gc, int x) { return static_cast<int16_t>(gc.window->rect.x + x); }
int16_t displayY(const PwGc& gc, int y) { return static_cast<int16_t>(gc.window->rect.y + y); }

PwRect clipOf(const PwGc& gc) {
    return {displayX(gc, gc.clip.x), displayY(gc, gc.clip.y), gc.clip.width, gc.clip.height};
}

DrawCommand commandOf(DrawKind shape, const PwGc& gc, int x, int y, int a = 0, int b = 0) {
    return {.shape = shape,
            .clip = clipOf(gc),
            .colour = gc.colour,
            .font = gc.font,
            .x = displayX(gc, x),
            .y = displayY(gc, y),
            .a = static_cast<int16_t>(a),
            .b = static_cast<int16_t>(b)};
}

template <class M>
void send(M message) {
    message.senderUnit = message.receiverUnit = baseLib_OwnUnitAddress();
    osMsg_Send(TASK_ID_PERS, message);
}

}  // namespace

void drawLink_Switch(bool on) { self.on = on; }
bool drawLink_IsOn() { return self.on; }
void drawLink_OpenBatch() { send(DrawCommand{.shape = DRAW_BATCH_OPEN}); }
void drawLink_CloseBatch() { send(DrawCommand{.shape = DRAW_BATCH_CLOSE}); }

void drawLink_SendText(const PwGc& gc, int x, int y, const char* text) {
    DrawCommand command = commandOf(DRAW_TEXT, gc, x, y);
    baseLib_StrlcpyUtf8(command.text, text, sizeof command.text);
    send(command);
}

void drawLink_SendRect(const PwGc& gc, int x, int y, int width, int height) {
    send(commandOf(DRAW_RECT, gc, x, y, width, height));
}

void drawLink_SendFillRect(const PwGc& gc, int x, int y, int width, int height) {
    send(commandOf(DRAW_FILL_RECT, gc, x, y, width, height));
}

void drawLink_SendLine(const PwGc& gc, int x1, int y1, int x2, int y2) {
    send(commandOf(DRAW_LINE, gc, x1, y1, displayX(gc, x2), displayY(gc, y2)));
}

void drawLink_SendCircle(const PwGc& gc, int cx, int cy, int radius) {
    send(commandOf(DRAW_CIRCLE, gc, cx, cy, radius));
}

void drawLink_SendWedge(const PwGc& gc, int x, int y, int rows, WedgeDirection direction) {
    send(commandOf(DRAW_WEDGE, gc, x, y, rows, direction));
}

void drawLink_BeginGlyphBatch(const PwGc& gc) {
    if (self.batch == nullptr) self.batch = osHeap_New<GlyphBatch>();
    *self.batch = {.clip = clipOf(gc)};
}

void drawLink_AddGlyph(const PwGc& gc, int x, int y, char32_t code) {
    if (self.batch == nullptr) {
        sysErr_Record(479, code);
    } else if (self.batch->count == GLYPH_BATCH_SIZE) {
        sysErr_Record(497, code);
    } else {
        self.batch->glyphs[self.batch->count++] = {code, gc.font, gc.colour, displayX(gc, x),
                                                   displayY(gc, y)};
    }
}

void drawLink_SendGlyphBatch() {
    if (self.batch == nullptr) {
        sysErr_Record(509);
    } else if (self.batch->count != 0) {
        send(*self.batch);
    }
}

void uiCapture_AddText(Font font, const char* text, int x, int y) {
    ScreenText captured{.textKind = SCREEN_TEXT_PLACED,
                        .x = static_cast<uint16_t>(x),
                        .y = static_cast<uint16_t>(y),
                        .font = static_cast<uint16_t>(font)};
    captured.text.set(text);
    pers_Post(captured);
}

void uiCapture_AddGlyph(Font font, char32_t code, int x, int y) {
    pers_Post(ScreenGlyph{.x = static_cast<uint16_t>(x),
                          .y = static_cast<uint16_t>(y),
                          .font = static_cast<uint16_t>(font),
                          .code = static_cast<uint8_t>(code)});
}

void uiCapture_SetAll(bool on) { self.capturesAll = on; }
bool uiState_CaptureAll() { return self.capturesAll; }
