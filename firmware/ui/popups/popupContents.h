// What the popups of the screen table say.
#pragma once
#include "ui/popups/popup.h"

// Those that only popups know. The others: screenIds.h.
constexpr ScreenId SCREEN_TEST_CALL{188};
constexpr ScreenId SCREEN_TEST_SIGNAL{190};
constexpr ScreenId SCREEN_TEST_CHANNEL{191};
constexpr ScreenId SCREEN_TEST_END{194};
constexpr ScreenId SCREEN_REQUEST_DONE{202};
constexpr ScreenId SCREEN_REQUEST_FAILED{203};
constexpr ScreenId SCREEN_REQUEST_REFUSED{205};
constexpr ScreenId SCREEN_LAST_STATUS{207};
constexpr ScreenId SCREEN_REGROUPING{211};
constexpr ScreenId SCREEN_SITE_CHOICE{214};
constexpr ScreenId SCREEN_NEXT_SITE{215};
constexpr ScreenId SCREEN_SITE_LOCK{219};
constexpr ScreenId SCREEN_REQUEST_SENT{220};
constexpr ScreenId SCREEN_TEST_TONE{244};
constexpr ScreenId SCREEN_OWN_SPEAKER{245};
constexpr ScreenId SCREEN_POSITION_TEXTS{248};
constexpr ScreenId SCREEN_LINE_STATES{252};
constexpr ScreenId SCREEN_UNIT_HEARD{272};
constexpr ScreenId SCREEN_HEARD_POSITION{273};
constexpr ScreenId SCREEN_UNIT_LOST{274};
constexpr ScreenId SCREEN_SEND_TRACKED{277};
constexpr ScreenId SCREEN_SENDING_TRACKED{279};
constexpr ScreenId SCREEN_SENDING_POSITION{280};
constexpr ScreenId SCREEN_KEEP_TIME_ZONE{286};
constexpr ScreenId SCREEN_REMOVE_GROUP{300};
constexpr ScreenId SCREEN_ITEM_DETAILS{302};
constexpr ScreenId SCREEN_LINK_WAIT{314};
constexpr ScreenId SCREEN_LINK_QUESTION{315};
constexpr ScreenId SCREEN_LINK_NOTICE{317};
constexpr ScreenId SCREEN_DIRECTORY_VERSION{325};
constexpr ScreenId SCREEN_COPYING_CONTACT{327};
constexpr ScreenId SCREEN_REPLACE_CONTACT{350};
constexpr ScreenId SCREEN_UPDATE_RESULT{378};
constexpr ScreenId SCREEN_BUSY_NOTICE{379};
constexpr ScreenId SCREEN_LEAVE_QUESTION{398};
constexpr ScreenId SCREEN_LEFT{399};
constexpr ScreenId SCREEN_BEARER_SWITCHING{402};
constexpr ScreenId SCREEN_BEARER_RESULT{403};
constexpr ScreenId SCREEN_BEARER_NEWS{404};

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
