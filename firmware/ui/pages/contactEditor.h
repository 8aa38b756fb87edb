// Name and number of one of the user's own contacts, entered one after the other (contactEditor_).
#pragma once
#include "pers/interface/directoryMessages.h"
#include "ui/screens/screen.h"

// Asks PERS for the entry; its details open the editor.
enum ContactEdit : uint32_t { CONTACT_NEW, CONTACT_NAME, CONTACT_NUMBER };
void contactEditor_Begin(ContactEdit edit);
void contactEditor_Open(const DirectoryDetails& contact);
void contactEditor_OnAnswer(const DirectoryStoreAnswer& answer);
void contactEditor_CloseAbove(PwWindow* page);
