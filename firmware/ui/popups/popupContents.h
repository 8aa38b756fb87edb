// What the popups of the screen table say.
#pragma once
#include "ui/popups/popup.h"

// Those that only popups know. The others: screenIds.h.

// What some of them ask PERS for.
enum PopupInventory : uint32_t {
    INVENTORY_OF_SERIAL_NUMBER = 4,
    INVENTORY_OF_PERSONALITY = 5,
    INVENTORY_OF_DIRECTORY = 10,
};
constexpr uint32_t COMMAND_LINE_STATES = 22;

void popup_FillByScreen(PwWindow* popup);
bool popup_IsStandard(ScreenId screen);  // its data are a PopupContent
void popup_FillStandard(PwWindow* popup, bool keepsStyle);
void popup_FillFault(PwWindow* popup);
void widget_ShowUnitMenuText(PwWindow* popup);

// The user steps through the sites of a trunked system.
enum NeighbourStep : uint32_t {
    NEIGHBOUR_PREVIOUS = 0,
    NEIGHBOUR_NEXT = 1,
    NEIGHBOUR_SEARCH = 4,
    NEIGHBOUR_SEARCH_ENDS = 5,
};
void popup_RequestNeighbours(NeighbourStep step);
void popup_FillSelection(PwWindow* popup);
void popup_StepSelection(NeighbourStep step);
bool popup_SelectionPending();
void popup_RememberSelection();
void popup_ForgetSelection();
bool popup_ConfirmSelection();  // false: the user has left the search
void popup_LeaveSelection();
