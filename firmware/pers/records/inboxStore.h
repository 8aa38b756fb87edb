// The call log as it lies in the persistent store: a block of entries, and a pool for their texts.
#pragma once
#include <string_view>

#include "pers/records/inbox.h"
#include "platform/BaseLibrary/bigEndian.h"

constexpr uint8_t INBOX_MOST_TEXTS = 8, INBOX_MOST_ORDINARY = 20;

struct InboxEntry {
    Be32 scheme;
    Be16 prefix;
    Be16 ident;
    Be16 numbers[4];
    CountedText<99> senderName;
    Be32 senderNumber;
    CountedText<35> senderText;
    Be32 storedKind;  // CallLogKind + 1
    Be32 flags;
    uint8_t isUrgent;
    uint8_t unused1[3];
    CountedText<99> label;
    Be32 reference;
    uint8_t unused2[36];
    uint8_t textSlot;  // from 1 on; 0: it is no text
    ClockTime time;
    uint8_t day;
    uint8_t month;
    Be16 year;
    Be32 weekday;
    uint8_t clockWasSet;
    uint8_t unused3[3];
    Be16 value;
    Be16 channelEntry;
    uint8_t zone;
    uint8_t isSeen;     // the user has cleared it off the display
    Be16 channelNames;  // a sum over the names of the channel and its zone; 0: not known

    CallLogKind kind() const { return static_cast<CallLogKind>(storedKind - 1); }
    bool isText() const { return kind() == CALL_LOG_TEXT; }
};
static_assert(sizeof(InboxEntry) == 332 && offsetof(InboxEntry, textSlot) == 308);

struct InboxBlock {
    InboxEntry entries[INBOX_MOST_ORDINARY + INBOX_MOST_TEXTS];
    uint8_t current;
    uint8_t count;
    uint8_t ordinaryCount;  // of those that are no texts
    uint8_t unused1;
    Be32 mode;
    uint8_t isAlarmArmed;
    uint8_t unused2[3];
};
static_assert(sizeof(InboxBlock) == 9308);

struct InboxPool {
    char bytes[384];
    struct {
        Be16 offset;  // 0: free
        Be16 length;
    } slots[INBOX_MOST_TEXTS];
    Be16 used;  // byte 0 counts, and holds nothing
    uint8_t unused[2];
};
static_assert(sizeof(InboxPool) == 420);

struct InboxStore {
    InboxBlock block;
    InboxPool pool;
    bool isSecond;  // conventional channels and trunked systems have a log each
};

[[nodiscard]] bool inboxStore_Load(InboxStore& store);  // false: there is none, or it is damaged
void inboxStore_Save(const InboxStore& store);
void inboxStore_Empty(InboxStore& store);

std::string_view inboxStore_Text(const InboxStore& store, const InboxEntry& entry);
size_t inboxStore_FreeTextBytes(const InboxStore& store);

// The caller has seen that there is room. Neither moves the current place.
void inboxStore_Insert(InboxStore& store, uint8_t index, InboxEntry entry, std::string_view text);
void inboxStore_Erase(InboxStore& store, uint8_t index);
