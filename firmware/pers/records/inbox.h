// The call log (recQueue_): calls, statuses and texts that wait for the user, 28 at most, kept over
// a power cut. Urgent ones stand first until the user has seen them, and a new one replaces its
// older twin. What he has seen makes room for what comes, as does what has come to a group. In the
// task PERS.
#pragma once
#include <string_view>

#include "pers/core/persNotices.h"
#include "pers/interface/callLogMessages.h"
#include "pers/interface/channelMessages.h"
#include "storage/config/channelNumbers.h"

enum InboxMode : uint32_t {
    INBOX_STORES,
    INBOX_TELLS_ROOM,  // by InboxRoom
    INBOX_TELLS_ROOM_AND_MODE,
    INBOX_NEWEST_ONLY,
    INBOX_OFF,
};

// Flags, as of a call at a site: to a group, to everybody.
constexpr uint32_t INBOX_TO_SEVERAL = 6;

struct InboxItem {
    CallLogKind itemKind;
    bool stores;     // false: its twin is removed
    bool isQuery;    // nothing but a snapshot
    bool isUnheard;  // a call that hasn't rung: it sounds like a message
    uint8_t tag;     // comes back in the snapshot
    uint32_t flags;

    // Who it is from: on a trunked system the address counts; on a conventional channel the
    // sender's number, or his shortName where that is 0, and where it was received.
    CallLogAddress address;
    NameRecord sender;
    ChannelEntry channelEntry;
    uint8_t zone;
    uint16_t value;  // the sender's own; only handed on

    char label[99];  // these two: of a status
    uint32_t reference;
    char text[180];  // these two: of a text, UTF-8
    uint16_t textLength;
};

enum InboxResult : int8_t { INBOX_REFUSED = -1, INBOX_DONE = 0 };

void recQueue_Start(const CallModeNotice& request);
InboxResult recQueue_Add(const InboxItem& item);
int recQueue_Find(uint16_t ident, uint16_t prefix);  // the place of a call from there, or -1

bool recQueue_Remove(uint8_t index, uint8_t tag);  // false: there is none
void recQueue_RemoveCurrent(uint8_t tag);
void recQueue_Clear(uint8_t tag);
// A caller's next call makes his earlier ones out of date, if its service word says so, but no call
// for help that the user hasn't seen. Without a number his text counts.
void recQueue_RemoveMatching(uint32_t number, uint32_t serviceWord, const char* text,
                             size_t length);
void recQueue_RemoveCallsOf(uint32_t number, std::string_view text);  // the user speaks with him

void recQueue_OnDeleteRequest(const CallLogDelete& request);
void recQueue_OnShowRequest(const CallLogQuery& request);
void recQueue_OnNavigateRequest(const SelectionStep& request);

// A radio without a display keeps calls only while it stays on their channel.
bool recQueue_ClearIfAutoClear();  // whether it is such a radio

// For trunked calls: whether the radio still has to tell its system that there is room.
void recQueue_SetAlarmArmed();
void recQueue_ClearAlarmArmed();
bool recQueue_IsAlarmArmed();

InboxMode recQueue_GetMode();
bool recQueue_IsTextPoolFull();
void recQueue_PostHasEntries();

// Any task.
void recQueue_PostSeen(uint8_t edition);  // the user has put the item of that snapshot aside
// Its call for help has been cleared from the display, where that showed it as a call.
void recQueue_PostAlarmCleared(uint32_t number);
void recQueue_PostAutoClearValue(ChannelEntry channel, ChannelEntry scanChannel);
void recQueue_PostPermissionMask(uint32_t mask);  // which kinds of items the user may call back
