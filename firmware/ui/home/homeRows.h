// The text of the home screen (widget_): two buffers of rows, A and B. One of them is the main
// thing, as large as it fits; the other is small.
#pragma once
#include "ui/screens/screen.h"

enum RowAttribute : uint32_t {  // of buffer A
    ROW_MAIN,                   // B stands under it
    ROW_CAPTION,                // over B
    ROW_FOOTNOTE,               // under B
};

void widget_ResetRows();
void widget_ClearRowBufferA();
void widget_ClearRowBufferB();
void widget_AddRowA(const char* text);
void widget_AddRowB(const char* text);

// Each clears its buffer first.
void widget_SetRowA(const char* text, RowAttribute attribute = ROW_MAIN);
void widget_SetRowB(const char* text);
void widget_SetSingleTextRow(UiText text, RowAttribute attribute = ROW_MAIN);
void widget_SetRowBText(UiText text);

bool widget_RowsHold(const char* text);
void widget_DrawRows(PwGc& gc, bool framed);
