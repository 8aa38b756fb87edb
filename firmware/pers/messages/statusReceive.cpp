#include "pers/messages/statusReceive.h"

#include <algorithm>

#include "cp/channel/presentChannel.h"
#include "pers/calls/callHistory.h"
#include "pers/calls/callers.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/channelSettings.h"
#include "pers/interface/textMessages.h"
#include "pers/messages/dmrLinks.h"
#include "pers/records/statusEntry.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/profiles.h"

namespace {

NameRecord recordOf(uint32_t number) {
    NameRecord record{.number = number};
    auto& [length, text] = record.shortName;
    length = static_cast<uint8_t>(baseLib_U32ToDecimalString(number, text, sizeof text));
    record.name.set(record.shortName.text);
    return record;
}

// An alert or an alarm also comes as a SignallingReceived, which presents it.
void sigCall_OnCallReceived(ChannelEntry channel) {
    uint16_t profile;
    if (!dbGet_FindProfile(channel, &profile)) sysErr_Record(761, channel);
}

void sigCall_NotifyStatusReceived(ChannelEntry channel, const DmrEvent& event, uint16_t entry) {
    StatusReceived status{.statusKind = STATUS_KIND_STATUS,
                          .status = event.value,
                          .sender = recordOf(event.source),
                          .receiver = recordOf(event.target),
                          .flag = event.group,
                          .signalling = CALL_BY_DMR};
    const auto alias = callPres_NameOfUnit(event.source, dbGet_ProfileOfEntry(channel));
    if (alias.length != 0) status.sender.name = alias;
    std::ranges::replace(status.sender.name.text, '\n', ' ');
    auto& [length, text] = status.text.name;
    length = static_cast<uint8_t>(entrySel_Name(entry, text, sizeof text));

    StatusMessage message{.status = static_cast<uint8_t>(event.value),
                          .radioId = event.source,
                          .addressType = event.group ? STATUS_TO_GROUP : STATUS_TO_UNIT,
                          .channel = channel};
    message.sender.set(status.sender.shortName.text);
    message.addressee.set(status.receiver.shortName.text);
    pers_PostFor(pers_OwnRequester(), message);
    if (!callSess_LogStatusItem(channel, event.source, event.group, event.value, text)) {
        pers_PostRequest1c42(status);
    }
}

void sigCall_OnStatusReceived(ChannelEntry channel, const DmrEvent& event) {
    const uint16_t list = dbGet_ProfileOf(channel, profile_statusList);
    if (list == 0 || !dbGet_ProfileOf(channel, profile_statusReceived)) return;
    const uint16_t entry = profSet_FindStatus(event.value, list);
    const StatusHandling handling =
        entry == PARAM_NO_RECORD ? STATUS_IS_SHOWN : profSet_HandlingOf(entry);
    if (handling == STATUS_IS_SHOWN || handling == STATUS_IS_BOTH) {
        sigCall_NotifyStatusReceived(channel, event, entry);
    }
    if (handling == STATUS_IS_OBEYED || handling == STATUS_IS_BOTH) {
        persona_OnStatusReceived(
            {channel, profSet_StatusAction(entry), event.value, event.source, event.group});
    }
}

}  // namespace

void sigCall_OnDmrEvent(const DmrEvent& event) {
    const ChannelEntry channel = radioSvc_EntryOf(event.channel);
    switch (event.type) {
        case DMR_SERVICE_REMOTE_MONITOR:
            return timedTx_Start(channel, event.source, static_cast<uint8_t>(event.value));
        case DMR_SERVICE_CALL_ALERT:
        case DMR_SERVICE_EMERGENCY_ALARM:
            return sigCall_OnCallReceived(channel);
        case DMR_SERVICE_SEND_STATUS:
            return sigCall_OnStatusReceived(channel, event);
        case DMR_SERVICE_INHIBIT:
            persona_SetStunKill(RADIO_KILLED);
            return dmrConv_DisableStatusReceive();
        case DMR_SERVICE_UNINHIBIT:
            persona_SetStunKill(RADIO_ENABLED);
            return dmrConv_EnableStatusReceive();
        case DMR_SERVICE_RADIO_CHECK:
        case DMR_SERVICE_CANCEL_REQUEST:
        case DMR_SERVICE_CANCEL_TOO:
            break;
    }
}
