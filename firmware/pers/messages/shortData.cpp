#include "pers/messages/shortData.h"

#include <algorithm>
#include <iterator>

#include "cp/channel/presentChannel.h"
#include "pers/core/serialReports.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/dataRequest.h"
#include "pers/messages/messageArrival.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "storage/config/dbGet.h"
#include "trunking/codewords/mptCodeword.h"

namespace {

constexpr uint64_t IDENTITY_HOLDS_US = 1'200'000;

constinit struct {
    ChannelEntry channel;
    uint16_t profile;       // of a message of DMR,
    MessageParty receiver;  // this too
    MessageParty sender;
    uint64_t senderHoldsUntilUs;
} self{};

MessageParty partyOf(std::span<const char> address) {
    char text[sizeof(DataAddress) + 1]{};
    std::copy_n(address.begin(), std::min(address.size(), sizeof(DataAddress)), text);
    MessageParty party{};
    party.text.set(text);
    return party;
}

// A sender may tell his address in a frame of its own, right before his message.
void sdl_CheckIdentity(std::span<const uint8_t> frame) {
    self.sender = partyOf({reinterpret_cast<const char*>(frame.data()), frame.size()});
    self.senderHoldsUntilUs = osClock_Microseconds() + IDENTITY_HOLDS_US;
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
    self.channel = radioSvc_EntryOf(event.channel);
    if (osClock_Microseconds() > self.senderHoldsUntilUs) persSdm_ForgetSource();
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
        dataReq_OnAckHeard(event.words[DATA]);
    } else if (!isForPort) {
        dataLinkFe_OnFrame({bytes, length}, {});
    }
}

void persSdm_OnDmrMessage(const DmrShortMessage& message) {
    self = {.channel = message.channel,
            .profile = message.profile,
            .receiver = persSdm_PartyOf(message.destination),
            .sender = persSdm_PartyOf(message.source)};
    dataLinkFe_OnFrame(message.bytes, {.byDmr = true, .toGroup = message.toGroup});
}

bool persSdm_OnMessage(const ShortMessage& message, MessageOrigin origin) {
    MessageArrival arrival{
        .source = CALL_REPORT_OF_DATA,
        .reportType = CALL_REPORT_SHORT_DATA,
        .toGroup = origin.toGroup,
        .sender = self.sender,
        .channelEntry = self.channel,
        .isText = message.head.code.format() == SDM_TEXT && !message.text().empty()};
    if (origin.byDmr) {
        arrival.source = CALL_REPORT_OF_DMR;
        arrival.toAll = self.receiver.number == SDM_DMR_ALL;
        arrival.receiver = self.receiver;
        arrival.profile = self.profile;
    } else {
        arrival.toAll = message.head.address == SDM_ALL;
        arrival.receiver = partyOf(message.head.address);
        arrival.profile = dbGet_ProfileOfEntry(self.channel);
    }
    if (arrival.isText) {
        const TextStatus status = baseLib_TextConvert(
            {arrival.text, sizeof arrival.text}, &arrival.textLength, TEXT_CODEC_CODEPAGE,
            TEXT_CODEC_UTF8, {message.payload, message.text().size()});
        if (status != TEXT_OK) sysErr_Record(1124, status);
    }
    return persSdm_OnArrival(arrival);
}

void persSdm_ForgetSource() { self.sender = {}; }
ChannelEntry persSdm_Channel() { return self.channel; }
