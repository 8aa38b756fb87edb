// Writing and sending a text (msgEntry_).
#pragma once
#include "ui/screens/screen.h"

bool msgEntry_ListSetup();  // there is a last text
bool msgEntry_ScreenOffered(ScreenId screen);
size_t listScreen_CurrentText(char* buffer, size_t size);  // that is to be sent; its length
void msgEntry_ComposeFromPosition();
void msgEntry_ComposeFromList(ScreenId screen, const char* text, size_t length, uint32_t tag,
                              const char* title);
void msgEntry_SendCurrent(uint16_t channel, uint32_t target, uint32_t unit);  // a TextTarget
