// Writing a text, choosing whom it goes to, and following it on its way (msgEntry_).
#pragma once
#include "pers/interface/listMessages.h"
#include "pers/interface/textMessages.h"
#include "storage/config/channelNumbers.h"
#include "ui/screens/screen.h"

enum ComposeFrom : uint32_t {
    COMPOSE_NEW,
    COMPOSE_STORED,     // the one that wasn't sent
    COMPOSE_SAVED,      // that of msgEntry_SaveText, as a preview
    COMPOSE_CONVERTED,  // the same, in a level of the dial buffer that it ends
};
enum ComposeTag : uint32_t {  // whom it goes to
    COMPOSE_FOR_CHANNEL = 2,  // as the channel or the system says
    COMPOSE_FOR_DIRECTORY = 5,
    COMPOSE_FOR_CONTACT = 6,  // that of msgEntry_ComposeToContact
};
void msgEntry_Compose(ComposeFrom from, uint32_t tag, ScreenId screen, const char* title);
void msgEntry_ComposeFromList(ScreenId screen, const char* text, size_t length, uint32_t tag,
                              const char* title);
void msgEntry_ComposeFromPosition();
void msgEntry_ComposeToContact(uint16_t entry, ListType list, const char* name);
void msgEntry_OpenOptionsMenu(uint32_t tag, bool offersStoredTexts);

// Of a text whose progress has left the display for a call or another channel.
void msgEntry_OnLateResult(const TextResult& result);
void msgEntry_OnEmergencyOver();

// The text that is to be sent.
void msgEntry_SaveText(const char* text, size_t length);
size_t listScreen_CurrentText(char* buffer, size_t size);  // its length
bool msgEntry_ListSetup();                                 // there is a last text
bool msgEntry_ScreenOffered(ScreenId screen);

bool msgEntry_ChooseDestination(ChannelEntry channel);  // false: the channel takes no texts
void msgEntry_OpenNumberEntry();
void msgEntry_SendTo(ChannelEntry channel, TextTarget target, uint32_t number, const char* text,
                     size_t length);
void msgEntry_SendCurrent(ChannelEntry channel, TextTarget target, uint32_t number);
void msgEntry_SendToNumber(ChannelEntry channel, const char* address);
// To a contact: the text; or else that of the settings, which the contact stands for.
void msgEntry_SendStatus(ChannelEntry channel, uint16_t entry, ListType list);
void msgEntry_SendFunction(ChannelEntry channel, uint16_t entry, ListType list);
