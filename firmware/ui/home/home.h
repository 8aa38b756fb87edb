// The home screen: what the radio shows when nothing else is open. One window serves both kinds of
// operation; homeComposer.h has what is conventional about it, the rest of this folder what is
// trunked.
#pragma once
#include "ui/pages/listQuery.h"
#include "ui/screens/screen.h"

struct HomeRecord : ScreenDescriptor {
    bool emphasis;  // an emergency
    bool scrollUp;
    bool scrollDown;
    ListQuery query;  // of what the scroll keys browse
    bool selected;
};

PwWindow* home_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
