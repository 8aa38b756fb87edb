#include "pers/messages/messageArrival.h"

#include "cp/scan/convScan.h"
#include "pers/channel/activityRequests.h"
#include "pers/lists/listTxt.h"
#include "pers/messages/dmrInbox.h"
#include "pers/records/inbox.h"
#include "platform/BaseLibrary/numbers.h"
#include "storage/config/dbGet.h"

namespace {

bool isOfDmr(const MessageArrival& message) { return message.source == CALL_REPORT_OF_DMR; }

void persSdm_NoticeReceived(const MessageArrival& message) {
    osMsg_Send(TASK_ID_PERS, CallReport{.source = message.source,
                                        .reportType = message.reportType,
                                        .addressee = message.toGroup ? CALL_REPORT_TO_GROUP
                                                                     : CALL_REPORT_TO_THIS_RADIO,
                                        .caller = message.sender.text,
                                        .called = message.receiver.text});
}

InboxResult persSdm_StoreInInbox(const MessageArrival& message) {
    const MessageParty& sender = message.sender;
    InboxItem item{.itemKind = CALL_LOG_TEXT,
                   .stores = true,
                   .tag = 1,
                   .flags = message.toGroup || message.toAll ? INBOX_TO_SEVERAL : 0,
                   .sender = {.number = sender.number},
                   .channelEntry = message.channelEntry,
                   .zone = static_cast<uint8_t>(dbGet_ZoneOfEntry(message.channelEntry)),
                   .textLength = static_cast<uint16_t>(message.textLength)};
    if (isOfDmr(message)) item.value = dbGet_ContactListOfProfile(message.profile);
    memcpy(item.text, message.text, message.textLength);
    char name[sizeof item.sender.name.text];
    const bool isKnown = isOfDmr(message)
                             ? listTxt_UnitText(sender.number, message.profile, name)
                             : listTxt_AddressText(sender.text.text, message.profile, name);
    item.sender.name.set(isKnown ? name : sender.text.text);
    item.sender.shortName.set(sender.text.text);
    return recQueue_Add(item);
}

void persSdm_NoticeText(const MessageArrival& message) {
    TextReceived notice{.addressee = message.toGroup ? TEXT_CAME_TO_GROUP : TEXT_CAME_TO_UNIT};
    if (message.toAll) notice.addressee = TEXT_CAME_TO_ALL;
    auto& text = notice.text;
    text.length = static_cast<uint16_t>(
        baseLib_CopyPadUtf8(text.text, message.text, message.textLength, sizeof text.text));
    if (text.length != message.textLength) sysErr_Record(1253, TEXT_NO_ROOM);
    notice.sender.shortName.set(message.sender.text.text);
    notice.receiver.shortName.set(message.receiver.text.text);
    CurrentActivityInfo current;
    notice.channel = pers_FillCurrentEntry(&current) ? current.channel : ENTRY_NONE;
    pers_Post(notice);
}

}  // namespace

MessageParty persSdm_PartyOf(uint32_t number) {
    MessageParty party{.number = number};
    baseLib_U32ToDecimalString(number, party.text.text, sizeof party.text.text);
    party.text.count();
    return party;
}

bool persSdm_OnArrival(const MessageArrival& message) {
    osMsg_Call<convScan_OnNews>(TASK_ID_CP);
    persSdm_NoticeReceived(message);
    if (!message.isText) return true;
    const InboxResult stored = persSdm_StoreInInbox(message);
    const bool hasNoRoom = stored == INBOX_REFUSED && recQueue_IsTextPoolFull();
    const bool isTaken = !hasNoRoom || dmrRx_ControllerTakesTexts();
    // Whoever writes to this radio alone learns that it hasn't come, and sends it again.
    if (isTaken || message.toGroup || message.toAll) persSdm_NoticeText(message);
    return isTaken;
}

void persSdm_NoticeDelivery(bool toGroup) {
    pers_PostFor(REQUESTER_UI,
                 TextResult{.noticeKind = toGroup ? TEXT_CAME_FOR_GROUP : TEXT_CAME_FOR_RADIO,
                            .outcome = TEXT_HAS_COME});
}
