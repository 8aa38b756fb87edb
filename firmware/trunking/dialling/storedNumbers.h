// The stored numbers of the trunked system in use and their short codes, options of its lists, what
// the user has chosen there last, and the followed groups as a list of whom to call (sysList_). In
// the task PERS.
#pragma once
#include "pers/interface/callMessages.h"
#include "pers/lists/list.h"

// --- Stored numbers; a record is one of table storedNumber

void callMgr_SetCurrentList(uint16_t system);
bool callMgr_FindAbbreviated(const char* text, uint16_t* record);  // the one that dials this
bool callMgr_FindShortCode(uint16_t code, uint16_t* record);
// These two: false, with an empty text, when there is none. The item is that of listItem.
bool callMgr_ShortCodeName(uint16_t code, std::span<char> name, uint16_t* item = nullptr);
bool callMgr_ShortCodeText(uint16_t code, std::span<char> text);
bool callMgr_FindNameKey(uint16_t number, std::span<char> name);  // in table numberName
bool callMgr_ListDefaultShortCode(uint16_t* code);

// --- Options

uint16_t callMgr_ListOptionMask();
bool callMgr_ListOption0F();
bool callMgr_ListOption10();
bool callMgr_NameOption();

// --- What is remembered

uint16_t callMgr_LoadItem119();  // the short code in use
void callMgr_SaveItem119(uint16_t code);
uint8_t callMgr_LoadItem117();  // the entry of the selection list that was browsed to
void callMgr_SaveItem117(uint8_t entry);

// --- The list

ListProvider sysList_Create(uint8_t start);  // on that entry of the selection list; 0: the first
bool sysList_IsAvailable(const ListProviderState& state);
bool sysList_IsUsable(const ListProviderState& state);
void sysList_SendSelection(const ListAction& action);
