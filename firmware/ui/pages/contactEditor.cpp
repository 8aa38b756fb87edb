#include "ui/pages/contactEditor.h"

#include <algorithm>
#include <span>

#include "ui/engine/uiEvents.h"
#include "ui/entry/textEntry.h"
#include "ui/pages/contactPages.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"

namespace {

constinit struct {
    ContactEdit edit;
    DirectoryDetails contact;  // a new one, or the one that is changed
    DirectoryStoreRequest request;
    struct {
        char name[sizeof DirectoryStoreRequest::name];
        char address[sizeof DirectoryStoreRequest::address];
    } unfinished;  // a new contact: a call may have closed its editor
    bool isSaved;  // the new contact, unless the directory refuses it
} self{};

void store(DirectoryStoreOperation operation) {
    if (!infoPage_Directory()) return;
    self.request.operation = operation;
    self.request.slot = page_Get(infoPage_Directory()).query.slot;
    pers_PostListRequest({baseLib_OwnUnitAddress(), baseLib_HostUnitAddress()}, self.request);
}

template <bool IsName>
TextEntryAnswer onEntry(PwWindow* window, const TextEntryState& state, TextEntryOp op,
                        uint8_t* levels) {
    if (op == TEXT_ENTRY_LEFT_KEY) {
        textEntry_SetText(window, "");  // the user gives it up
        if (IsName) self.unfinished.address[0] = '\0';
        *levels = 1;
        return TEXT_ENTRY_USED;
    }
    const bool isNew = self.edit == CONTACT_NEW;
    if (op == TEXT_ENTRY_CLOSING && isNew) {
        const std::span<char> typed =
            IsName ? std::span<char>(self.unfinished.name) : self.unfinished.address;
        baseLib_StrlcpyUtf8(typed.data(), self.isSaved ? "" : state.text, typed.size());
    }
    if (op != TEXT_ENTRY_RIGHT_KEY) return TEXT_ENTRY_GO_ON;
    if (state.text[0] == '\0') return TEXT_ENTRY_REFUSED;
    if (IsName) {
        baseLib_StrlcpyUtf8(self.request.name, state.text, sizeof self.request.name);
        store(isNew ? DIR_CHECK_NAME : DIR_STORE_NAME);
    } else {
        baseLib_StrlcpyUtf8(self.request.address, state.text, sizeof self.request.address);
        self.isSaved = isNew;
        store(isNew ? DIR_STORE_NEW : DIR_STORE_ADDRESS);
    }
    return TEXT_ENTRY_USED;
}

void ask(bool forName) {
    const DirectoryDetails& contact = self.contact;
    PwWindow* entry = textEntry_Create(nullptr, false);
    if (!entry) return;
    const LabelText label = forName && self.edit == CONTACT_NEW ? LABEL_OK : LABEL_SAVE;
    if (forName) {
        const auto most = std::min<uint16_t>(contact.nameCapacity, sizeof self.request.name - 1);
        return textEntry_OpenWith(entry, TITLE_CONTACT_NAME, nullptr, self.request.name, most,
                                  TEXT_UNIT_NONE, LABEL_BACK, label, onEntry<true>);
    }
    const auto most = std::min<uint16_t>(contact.addressCapacity, sizeof self.request.address - 1);
    textEntry_SetInputClass(entry, INPUT_DIGITS);
    textEntry_SetCaseMode(entry, CASE_DIGITS);
    textEntry_SetMinLength(entry, contact.leastDigits);
    textEntry_OpenWith(entry, TITLE_CONTACT_NUMBER, nullptr, self.request.address, most,
                       TEXT_UNIT_NONE, LABEL_BACK, label, onEntry<false>);
}

}  // namespace

void contactEditor_Begin(ContactEdit edit) {
    if (!infoPage_Directory()) return;
    self.edit = edit;
    listQuery_SendSelect(page_Get(infoPage_Directory()).query.slot, 0,
                         edit == CONTACT_NEW ? DIR_NEW : DIR_EDIT);
}

void contactEditor_Open(const DirectoryDetails& contact) {
    self.contact = contact;
    self.isSaved = false;
    if (contact.mode != DIR_DETAILS_EDIT) self.edit = CONTACT_NEW;
    const bool isGroup = contact.itemClass == DIR_ITEM_GROUP;
    self.request = {.entry = contact.entry,
                    .team = contact.team,
                    .addressForm = isGroup ? DIR_ITEM_GROUP : DIR_ITEM_UNIT};
    if (contact.mode == DIR_DETAILS_EDIT) uiText_Copy(self.request.name, contact.name.text);
    if (contact.mode == DIR_DETAILS_NEW) {
        uiText_Copy(self.request.name, self.unfinished.name);
        uiText_Copy(self.request.address, self.unfinished.address);
    } else {
        uiText_Copy(self.request.address, contact.addressText.text);
    }
    ask(self.edit != CONTACT_NUMBER);
}

// What has been typed stays when it is refused.
void contactEditor_OnAnswer(const DirectoryStoreAnswer& answer) {
    if (answer.result != DIR_STORED) self.isSaved = false;
    if (answer.result == DIR_NAME_IN_USE) return uiEvt_RejectWithText(TEXT_NAME_TAKEN);
    if (answer.result == DIR_ADDRESS_UNUSABLE) return uiEvt_RejectWithText(TEXT_INVALID_NUMBER);
    if (answer.result != DIR_STORED) return uiEvt_RejectWithText(TEXT_CONTACT_NOT_SAVED);
    if (answer.operation == DIR_CHECK_NAME) return ask(false);
    if (infoPage_Directory()) contactEditor_CloseAbove(infoPage_Directory());
    popup_ShowText(TEXT_CONTACT_SAVED);
}

void contactEditor_CloseAbove(PwWindow* page) {
    PwWindow* above = screen_GetTopWindow();
    while (above && above->parent != page) above = above->parent;
    if (above) screen_Close(above);
}
