#include "pers/messages/dmrInbox.h"

#include <bitset>

#include "cp/channel/presentChannel.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelSettings.h"
#include "pers/interface/textMessages.h"
#include "pers/lists/listTxt.h"
#include "pers/messages/shortData.h"
#include "pers/records/inbox.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr size_t STATUSES = 256;

constinit struct {
    DmrDataListener listener;
    std::bitset<STATUSES> obeyedStatuses;  // these two are read in the CP task
    bool controllerTakesTexts;
} self{};

// --- Texts

template <size_t Size>
void setNumber(CountedText<Size>& text, uint32_t number) {
    text.length = static_cast<uint8_t>(baseLib_U32ToDecimalString(number, text.text, Size));
}

void report(const DmrIpDatagram& datagram) {
    CallReport report{
        .source = CALL_REPORT_OF_DMR,
        .reportType = CALL_REPORT_TEXT,
        .addressee = datagram.group ? CALL_REPORT_TO_GROUP : CALL_REPORT_TO_THIS_RADIO};
    setNumber(report.caller, datagram.source);
    setNumber(report.called, datagram.destination);
    osMsg_Send(TASK_ID_PERS, report);
}

void store(const TextReceived& notice, uint32_t source) {
    const uint16_t channel = radioSvc_QueryProviderValue16();
    InboxItem item{.itemKind = CALL_LOG_TEXT,
                   .stores = true,
                   .tag = 1,
                   .sender = notice.sender,
                   .channelEntry = channel,
                   .zone = static_cast<uint8_t>(dbGet_ZoneOfEntry(channel)),
                   .value = dbGet_ContactList(channel),
                   .textLength = notice.text.length};
    memcpy(item.text, notice.text.text, notice.text.length);
    uint16_t profile;
    char name[sizeof item.sender.name.text];
    const bool isKnown = pers_GetSelectedItem(&profile) && listTxt_UnitText(source, profile, name);
    item.sender.name.set(isKnown ? name : notice.sender.shortName.text);
    item.sender.number = source;
    recQueue_Add(item);
}

void dmrRx_OnText(const DmrIpDatagram& datagram) {
    TextReceived notice{.addressee = datagram.group ? TEXT_CAME_TO_GROUP : TEXT_CAME_TO_UNIT};
    if (datagram.destination == DMR_ALL_CALL) notice.addressee = TEXT_CAME_TO_ALL;
    size_t length = 0;
    const TextStatus status = baseLib_TextConvert({notice.text.text, sizeof notice.text.text},
                                                  &length, TEXT_CODEC_UTF16BE, TEXT_CODEC_UTF8,
                                                  {datagram.payload, datagram.length});
    if (status != TEXT_OK) sysErr_Record(454, status);
    notice.text.length = static_cast<uint16_t>(length);
    setNumber(notice.sender.shortName, datagram.source);
    setNumber(notice.receiver.shortName, datagram.destination);
    CurrentActivityInfo current;
    notice.channel = pers_FillCurrentEntry(&current) ? current.channel : ACT_NO_TARGET;

    persSdm_NoticeDelivery({.byDmr = true, .toGroup = datagram.group});
    report(datagram);
    store(notice, datagram.source);
    pers_Post(notice);
}

void dmrRx_OnReceivedRecord(const DmrIpDatagram& datagram) {
    if (datagram.service == DMR_IP_TEXT) {
        dmrRx_OnText(datagram);
    } else if (self.listener) {
        self.listener({datagram.payload, datagram.length}, datagram.source);
    }
}
void dmrRx_PostReceivedRecord(const DmrIpDatagram& datagram) {
    osMsg_Call<dmrRx_OnReceivedRecord>(TASK_ID_PERS, datagram);
}

// --- A full call log. What it wouldn't keep anyway is still taken.

bool isTextTaken(size_t) { return self.controllerTakesTexts; }
bool sysman_IsChannelListed(size_t status) {
    return status < STATUSES && self.obeyedStatuses[status];
}

std::bitset<STATUSES> findObeyedStatuses() {
    constexpr uint16_t FIRST_ACTION = 13, SECOND_ACTION = 14;  // these count in any case
    std::bitset<STATUSES> obeyed;
    uint16_t profile;
    if (!pers_GetSelectedItem(&profile)) return obeyed;
    const uint32_t list = paramDb_ReadField(profile_statusList, profile);
    uint16_t first = 0, end = paramDb_RecordCount(table_status);
    if (!paramDb_FindValue(nullptr, status_list, list, &first, &end)) return obeyed;
    for (uint16_t status = first; status < end; status++) {
        const uint32_t value = paramDb_ReadField(status_value, status);
        const uint16_t action = profSet_StatusAction(status);
        const StatusHandling handling = profSet_HandlingOf(status);
        const bool isObeyed = action == FIRST_ACTION || action == SECOND_ACTION ||
                              handling == STATUS_IS_OBEYED || handling == STATUS_IS_BOTH;
        if (isObeyed && value < STATUSES) obeyed.set(value);
    }
    return obeyed;
}

}  // namespace

void dmrRx_EnableReception(uint16_t profile) {
    dmrConv_SetDatagramReceiver(dbGet_HasIp(profile) ? dmrRx_PostReceivedRecord : nullptr);
}

void dmrRx_SetDataListener(DmrDataListener listener) { self.listener = listener; }

void dmrRx_SetController(bool takesTexts) { self.controllerTakesTexts = takesTexts; }

void dmrRx_OnInboxState(const InboxState& state) {
    if (state.callsFull) self.obeyedStatuses = findObeyedStatuses();
    dmrConv_SetRoomQueries(state.textsFull ? isTextTaken : nullptr,
                           state.callsFull ? sysman_IsChannelListed : nullptr);
}
