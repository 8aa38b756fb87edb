// The rows of a page, between its two bars (pageText_).
#pragma once
#include "ui/pages/page.h"

uint8_t pageText_VisibleLines();
void pageText_Paint(PwGc& gc, const ScreenPage& page);
void pageText_ResetBlink();  // the search's cursor shows at once
