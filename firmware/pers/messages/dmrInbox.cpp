#include "pers/messages/dmrInbox.h"

#include <bitset>

#include "cp/channel/presentChannel.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/channel/channelSettings.h"
#include "pers/messages/messageArrival.h"
#include "pers/talk/monitorLevel.h"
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

void dmrRx_OnText(const DmrIpDatagram& datagram) {
    const ChannelEntry entry = radioSvc_EntryOf(datagram.channel);
    MessageArrival arrival{.source = CALL_REPORT_OF_DMR,
                           .reportType = CALL_REPORT_TEXT,
                           .toGroup = datagram.group,
                           .toAll = datagram.destination == DMR_ALL_CALL,
                           .sender = persSdm_PartyOf(datagram.source),
                           .receiver = persSdm_PartyOf(datagram.destination),
                           .channelEntry = entry,
                           .profile = dbGet_ProfileOfEntry(entry),
                           .isText = true};
    const TextStatus status = baseLib_TextConvert(
        {arrival.text, sizeof TextReceived::text.text}, &arrival.textLength, TEXT_CODEC_UTF16BE,
        TEXT_CODEC_UTF8, {datagram.payload, datagram.length});
    if (status != TEXT_OK) sysErr_Record(454, status);
    persSdm_NoticeDelivery(datagram.group);
    persSdm_OnArrival(arrival);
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

bool isFramedTextTaken(size_t) { return self.controllerTakesTexts; }
bool isDatagramTextTaken(size_t) { return false; }  // a controller hears of it, but never gets it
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

void dmrRx_EnableReception() { dmrConv_SetDatagramReceiver(dmrRx_PostReceivedRecord); }

void dmrRx_SetDataListener(DmrDataListener listener) { self.listener = listener; }

void dmrRx_SetController(bool takesTexts) { self.controllerTakesTexts = takesTexts; }
bool dmrRx_ControllerTakesTexts() { return self.controllerTakesTexts; }

void dmrRx_OnInboxState(const InboxState& state) {
    if (state.callsFull) self.obeyedStatuses = findObeyedStatuses();
    dmrConv_SetRoomQueries({.forFramedText = state.textsFull ? isFramedTextTaken : nullptr,
                            .forDatagramText = state.textsFull ? isDatagramTextTaken : nullptr,
                            .forStatus = state.callsFull ? sysman_IsChannelListed : nullptr});
}
