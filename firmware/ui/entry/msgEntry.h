// Writing and sending a text (msgEntry_).
#pragma once
#include "ui/screens/screen.h"

bool msgEntry_ListSetup();  // there is a last text
bool msgEntry_ScreenOffered(ScreenId screen);
size_t listScreen_CurrentText(char* buffer, size_t size);  // that is to be sent; its length
void msgEntry_ComposeFromPosition();
