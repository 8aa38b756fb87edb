// The user's edits of his own directory: storing, changing, copying and deleting entries. Each edit
// writes a new copy of database 1, so a power cut leaves the old directory or the new one. It is
// answered once the copy is on flash; until then another one is refused. In the task PERS.
#pragma once
#include "pers/interface/directoryMessages.h"
#include "pers/lists/list.h"
#include "storage/config/channelNumbers.h"

void dirEdit_OnListOperation(const ListAction& action);
void dirEdit_OnStore(const DirectoryStoreRequest& request);

// A unit's number as the user types it on a DMR channel: from three digits on, those that are
// missing in front are the radio's own. False: it is no such number.
[[nodiscard]] bool dbGet_NumberFromText(ChannelEntry channel, const char* text, uint32_t* number);
