#include "pers/messages/shortData.h"

#include <algorithm>
#include <iterator>

#include "pers/channel/activityRequests.h"
#include "pers/core/persNotices.h"
#include "pers/core/serialReports.h"
#include "pers/interface/textMessages.h"
#include "pers/lists/listTxt.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/dataRequest.h"
#include "pers/records/inbox.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "storage/config/dbGet.h"
#include "trunking/codewords/mptCodeword.h"

namespace {

constexpr uint64_t IDENTITY_HOLDS_US = 1'200'000;

using AddressText = std::array<char, sizeof(DataAddress) + 1>;

constinit struct {
    uint16_t channel;
    uint16_t profile;  // these three: of a message of DMR
    uint32_t sourceNumber;
    uint32_t destinationNumber;
    AddressText source;
    uint64_t sourceHoldsUntilUs;
} self{};

AddressText textOf(std::span<const char> address) {
    AddressText text{};
    std::copy_n(address.begin(), std::min(address.size(), sizeof(DataAddress)), text.begin());
    return text;
}
AddressText textOf(uint32_t number) {
    AddressText text{};
    baseLib_U32ToDecimalString(number, text.data(), text.size());
    return text;
}

AddressText destinationOf(const ShortMessage& message, MessageOrigin origin) {
    return origin.byDmr ? textOf(self.destinationNumber) : textOf(message.head.address);
}
bool isToAll(const ShortMessage& message, MessageOrigin origin) {
    return origin.byDmr ? self.destinationNumber == SDM_DMR_ALL : message.head.address == SDM_ALL;
}

uint16_t toUtf8(const ShortMessage& message, std::span<char> text, int errorCode) {
    size_t length = 0;
    const TextStatus status =
        baseLib_TextConvert({text.data(), text.size()}, &length, TEXT_CODEC_CODEPAGE,
                            TEXT_CODEC_UTF8, {message.payload, message.text().size()});
    if (status != TEXT_OK) sysErr_Record(errorCode, status);
    return static_cast<uint16_t>(length);
}

// A sender may tell his address in a frame of its own, right before his message.
void sdl_CheckIdentity(std::span<const uint8_t> frame) {
    self.source = textOf({reinterpret_cast<const char*>(frame.data()), frame.size()});
    self.sourceHoldsUntilUs = osClock_Microseconds() + IDENTITY_HOLDS_US;
}

}  // namespace

void persSdm_OnDataEvent(const DataReceived& event) {
    constexpr size_t SYNC = 0, LENGTH = 1, DATA = 2;
    const size_t length = event.words[LENGTH];
    const size_t check = DATA + (length + 1) / 2;
    if (event.count > std::size(event.words) || event.count != check + 1) {
        sysErr_Record(507, event.count, length);
        return;
    }
    self.channel = event.channel;
    if (osClock_Microseconds() > self.sourceHoldsUntilUs) persSdm_ForgetSource();
    const bool isIdentity = event.words[SYNC] == convData_HeaderSync();
    if (!isIdentity && event.words[SYNC] != convData_Sync()) sysErr_Record(528, event.words[SYNC]);

    uint8_t bytes[DATA_FRAME_BYTES];
    baseLib_CopyU16ToBytesBE(event.words + DATA, bytes, length);
    const bool isForPort = sysman_SerialReports().isDataMode();
    if (isForPort && length != 0) sysman_SerialReports().writeData(bytes, length);
    if (!sdl_IsUp()) return;

    if (event.words[check] != mpt_ComputeCodewordChecksum(event.words + LENGTH, check - LENGTH)) {
        return dataLinkFe_DropPart();
    }
    if (isIdentity) {
        sdl_CheckIdentity({bytes, length});
    } else if (length == sizeof(uint16_t)) {
        if (dataReq_IsAwaitingAck() && event.words[DATA] == dataReq_AckKey()) {
            dataReq_OnAckReceived();
        }
    } else if (!isForPort) {
        dataLinkFe_OnFrame({bytes, length}, {});
    }
}

void persSdm_OnDmrMessage(const DmrShortMessage& message) {
    self = {.channel = message.channel,
            .profile = message.profile,
            .sourceNumber = message.source,
            .destinationNumber = message.destination,
            .source = textOf(message.source)};
    dataLinkFe_OnFrame(message.bytes, {.byDmr = true, .toGroup = message.toGroup});
}

void persSdm_NoticeDelivery(MessageOrigin origin) {
    pers_PostFor(REQUESTER_UI, TextResult{.noticeKind = origin.toGroup ? TEXT_CAME_FOR_GROUP
                                                                       : TEXT_CAME_FOR_RADIO,
                                          .outcome = TEXT_HAS_COME});
}

void persSdm_NoticeReceived(const ShortMessage& message, MessageOrigin origin) {
    CallReport report{
        .source = origin.byDmr ? CALL_REPORT_OF_DMR : CALL_REPORT_OF_DATA,
        .reportType = CALL_REPORT_SHORT_DATA,
        .addressee = origin.toGroup ? CALL_REPORT_TO_GROUP : CALL_REPORT_TO_THIS_RADIO};
    report.caller.set(self.source.data());
    report.called.set(destinationOf(message, origin).data());
    osMsg_Send(TASK_ID_PERS, report);
}

void persSdm_StoreInInbox(const ShortMessage& message, MessageOrigin origin) {
    InboxItem item{
        .itemKind = CALL_LOG_TEXT, .stores = true, .tag = 1, .channelEntry = self.channel};
    item.zone = static_cast<uint8_t>(dbGet_ZoneOfEntry(self.channel));
    if (origin.byDmr) item.value = dbGet_ContactListOfProfile(self.profile);
    item.textLength = toUtf8(message, item.text, 1124);
    char name[sizeof item.sender.name.text];
    const bool isKnown =
        origin.byDmr
            ? listTxt_UnitText(self.sourceNumber, self.profile, name)
            : listTxt_AddressText(self.source.data(), dbGet_ProfileOfEntry(self.channel), name);
    item.sender.name.set(isKnown ? name : self.source.data());
    item.sender.number = origin.byDmr ? self.sourceNumber : 0;
    item.sender.shortName.set(self.source.data());
    recQueue_Add(item);
}

void persSdm_NoticeText(const ShortMessage& message, MessageOrigin origin) {
    TextReceived notice{.addressee = origin.toGroup ? TEXT_CAME_TO_GROUP : TEXT_CAME_TO_UNIT};
    if (isToAll(message, origin)) notice.addressee = TEXT_CAME_TO_ALL;
    notice.text.length = toUtf8(message, notice.text.text, 1253);
    notice.sender.shortName.set(self.source.data());
    notice.receiver.shortName.set(destinationOf(message, origin).data());
    CurrentActivityInfo current;
    notice.channel = pers_FillCurrentEntry(&current) ? current.channel : ACT_NO_TARGET;
    pers_Post(notice);
}

void persSdm_ForgetSource() { self.source = {}; }
uint16_t persSdm_Channel() { return self.channel; }
