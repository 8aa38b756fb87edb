// The lists of what other subsystems keep (Bluetooth devices, the positions of other units), and of
// short tables of the personality. In the task PERS.
#pragma once
#include "pers/lists/list.h"

// --- Bluetooth

void listProv_RegisterDevices(const ListKey& key, bool wraps);
void listProv_SendDeviceDetails(const ListAction& action);

// Searches for as long as the list is open; false: it can't.
[[nodiscard]] bool listProv_RegisterPeers(const ListKey& key, bool wraps);
void listProv_SelectPeer(const ListAction& action);

// --- Other units

ListProvider listProv_CreateUnitsA();  // the tracked ones
ListProvider listProv_CreateUnitsB();  // the others that were heard
ListProvider listProv_CreateUnitsC();  // all that were heard

// --- Tables

ListProvider listProv_CreateNamedTable();  // the inputs that are meant to be shown

ListProvider listProv_CreateTable5dTexts();            // time zones
void listProv_Table5dIndex(const ListAction& action);  // the zone is chosen
ListProvider listProv_CreateNoTexts();

// A name with the letters of its zone in front, "B: name", if the radio is set so.
void listProv_PrefixText(const char* name, uint16_t zone, std::span<char> text);
