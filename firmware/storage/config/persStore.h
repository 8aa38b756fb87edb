// What the radio remembers of its user and its work: some 130 numbered items, read from RAM, saved
// when the last writer has finished. Their bytes are big-endian, written and read by their owners.
#pragma once
#include <cstdint>

#include "storage/config/persItems.h"

// False: nothing is stored, and the item's default was copied. The size is the item's.
bool persStore_ReadItem(PersItem item, void* destination, uint16_t size);

// Between the two any number of writes. False: the store isn't loaded, nothing was opened.
[[nodiscard]] bool persStore_BeginWrite();
struct PersCompletion {  // the caller's, until it has run
    PersCompletion* next;
    uintptr_t argument;
    void (*saved)(PersCompletion* completion, uintptr_t argument);
};
void persStore_EndWrite(PersCompletion* completion = nullptr);
// For secrets: once the new values are saved, the chip holds the old ones no longer.
void persStore_EndSecretWrite();
void persStore_WriteItem(PersItem item, const void* source, uint16_t size);
// One write with its beginning and end; nothing while the store isn't loaded.
void persStore_SaveItem(PersItem item, const void* source, uint16_t size);
void persStore_InvalidateItem(PersItem item);
// The value, if there is one, becomes that of another item of its size.
void persStore_MoveItem(PersItem from, PersItem to);
// The value, or the default, becomes that of another item, too.
void persStore_CopyItem(PersItem from, PersItem to);
bool persStore_HasItem(PersItem item);

// For an item whose default is its owner's variable.
void persStore_SetDefault(PersItem item, const void* value);

void persStore_ResetFlaggedItems();
void persStore_ResetItemsKeepBit2();

void persStore_Load(bool keepOnly);
uint32_t persStore_StartBlockManager();  // in the DATABASE task's start; 0: it runs
