#include "service/sercmd/serMessages.h"

#include <algorithm>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "pers/channel/channelJobs.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/messages/dataRequest.h"
#include "pers/messages/serialLink.h"
#include "pers/messages/textSend.h"
#include "platform/osHeap.h"
#include "service/sercmd/serCalls.h"
#include "service/sercmd/serReports.h"
#include "service/sercmd/serTransparent.h"

namespace {

enum BlockState : uint8_t { BLOCK_IDLE, BLOCK_OPENS, BLOCK_WRITTEN, BLOCK_READY };

constinit struct {
    bool messageWaits;  // for its turn
    bool sendsMessage;
    BlockState block;
    bool isAbandoned;  // the connection, before it was open
    uint16_t connection;
    uint16_t connectionOnChannel = CONNECTION_NONE;
} self{};

// --- Short messages

struct Message {
    bool typed;
    uint8_t leadIn;  // in 20 ms
    uint8_t length;
    char bytes[sizeof SerCmdLink::line];
};

void tellRefused() {
    serCmd_SendProgressEvent(PROGRESS_TX_REFUSED);
    serCmd_UpdateDataPath();
}

void finishMessage() {
    self.sendsMessage = false;
    pers_TellService(SERVICE_SERIAL_MESSAGE, INDICATION_TEXT_OVER);
}
void failMessage() {
    if (!self.sendsMessage) return;
    tellRefused();
    finishMessage();
}

constexpr DataReqOps messageOps = {
    .refused = [](DataReqResult) { failMessage(); },
    .transmitted =
        [](bool answerFollows) {
            if (!answerFollows) finishMessage();
        },
    .result = [](DataReqResult) { failMessage(); },
    .acknowledged = [](bool) { finishMessage(); },
};

void startMessage(void* data) {
    const Message& message = *static_cast<const Message*>(data);
    self.messageWaits = false;
    self.sendsMessage = true;
    const std::string_view bytes(message.bytes, message.length);
    if (!dataReq_SendFromSerial(message.typed, message.leadIn, bytes, messageOps)) failMessage();
}

void refuseWaiting() {
    self.messageWaits = false;
    tellRefused();
}

constexpr ServiceHandlers messageService = {
    .start = startMessage,
    .end =
        [](Requester, void*, uint32_t) {
            if (!std::exchange(self.sendsMessage, false)) return refuseWaiting();
            dataReq_StopWaiting();
            tellRefused();
        },
    .filter =
        [](Indication indication, void*) {
            return indication == INDICATION_TEXT_OVER ? INDICATION_ACCEPTED : INDICATION_IGNORED;
        },
    .arbitrate = [](bool, ServiceKind newcomer,
                    void*) { return pers_ArbitrateForMessage(newcomer); },
    .rejected = [](Requester, void*) { refuseWaiting(); },
};

SerResult serCmd_SendMessage(const SerCmdLink& link, bool typed, std::string_view payload) {
    constexpr size_t LEAD_IN_DIGITS = 2, TYPE_DIGITS = 3;
    if (!link.normalOperation || !sdl_IsEnabled()) return SER_NOT_AVAILABLE;
    if (self.messageWaits || serCmd_IsDataPending() || !dataReq_IsReady()) return SER_NOT_NOW;
    const auto leadIn = serPayload_Hex(payload, 0, LEAD_IN_DIGITS);
    if (!leadIn) return SER_BAD_VALUE;
    serCmd_WithdrawDataPath();

    auto* message = osHeap_New<Message>();
    message->typed = typed;
    message->leadIn = static_cast<uint8_t>(*leadIn);
    message->length =
        static_cast<uint8_t>(payload.copy(message->bytes, sizeof message->bytes, LEAD_IN_DIGITS));
    const char* address = message->bytes + (typed ? TYPE_DIGITS : 0);
    const ChannelEntry channel =
        textMsg_ResolveChannel(0, address, radioSvc_QueryProviderValue16());
    self.messageWaits = true;
    pers_StartService(channel, SERVICE_SERIAL_MESSAGE, {4, REQUESTER_SERIAL.host}, message,
                      messageService);
    return SER_DONE;
}

// --- Blocks

SerResult tellBlock(uint16_t connection, ConnectionResult result) {
    serCmd_SendProgressEvent(PROGRESS_CONNECTION, connection, result);
    return SER_DONE;
}

SerResult serCmd_BlockOpen(uint16_t connection) {
    if (serCmd_EmergencyState() != SER_NO_EMERGENCY) return SER_NOT_NOW;
    if (self.block != BLOCK_IDLE) return tellBlock(connection, CONNECTION_OPEN_ALREADY);
    if (connection >= CONNECTION_NONE) return tellBlock(connection, CONNECTION_OPEN_FAILED);
    self.block = BLOCK_OPENS;
    self.connection = connection;
    pers_PostFor(REQUESTER_SERIAL, SerialConnectionOpen{.connection = connection});
    return SER_DONE;
}

SerResult serCmd_BlockWrite(uint16_t connection, std::string_view digits) {
    constexpr uint8_t FILL = 0xAA;
    if (digits.size() % 2 != 0) return SER_BAD_VALUE;
    if (self.block == BLOCK_IDLE) return tellBlock(connection, CONNECTION_DATA_REFUSED);
    if (self.block != BLOCK_READY) return SER_NOT_NOW;
    SerialConnectionData request{.size = static_cast<uint16_t>(digits.size() / 2),
                                 .connection = connection};
    std::ranges::fill(request.data, FILL);
    if (!serPayload_HexBytes(digits, request.data)) return SER_BAD_VALUE;
    self.block = BLOCK_WRITTEN;
    pers_PostFor(REQUESTER_SERIAL, request);
    return SER_DONE;
}

void closeConnection(uint16_t connection) {
    pers_PostFor(REQUESTER_SERIAL, SerialConnectionClose{.connection = connection});
}
SerResult serCmd_BlockClose(uint16_t connection) {
    if (self.block == BLOCK_IDLE) return tellBlock(connection, CONNECTION_NOT_OPEN);
    closeConnection(connection);
    return SER_DONE;
}

}  // namespace

SerResult serCmd_CmdStatus(SerCmdLink& link, std::string_view payload) {
    return serCmd_SendMessage(link, false, payload);
}
SerResult serCmd_CmdData(SerCmdLink& link, std::string_view payload) {
    return serCmd_SendMessage(link, true, payload);
}

SerResult serCmd_CmdBlock(SerCmdLink& link, std::string_view payload) {
    const auto number = serPayload_Decimal(payload, 1, 2);
    if (!number) return SER_BAD_VALUE;
    if (!link.normalOperation) return SER_NOT_AVAILABLE;
    const auto connection = static_cast<uint16_t>(*number);
    const std::string_view data = payload.substr(3);
    switch (payload[0]) {
        case '0':
            return data.empty() ? serCmd_BlockOpen(connection) : SER_BAD_VALUE;
        case '1':
            return serCmd_BlockWrite(connection, data);
        case '2':
            return data.empty() ? serCmd_BlockClose(connection) : SER_BAD_VALUE;
    }
    return SER_NOT_AVAILABLE;
}

void serCmd_BlockAbandon() {
    self.isAbandoned = self.block == BLOCK_OPENS;
    if (self.block != BLOCK_IDLE && !self.isAbandoned) closeConnection(self.connection);
}

void serCmd_BlockAnswer(const ConnectionNotice& notice) {
    if (notice.connection >= CONNECTION_NONE) return;
    tellBlock(notice.connection, notice.result);
    switch (notice.result) {
        case CONNECTION_OPENED:
            self.block = BLOCK_READY;
            if (std::exchange(self.isAbandoned, false)) closeConnection(notice.connection);
            return;
        case CONNECTION_NONE_FREE:
        case CONNECTION_OPEN_FAILED:
        case CONNECTION_CLOSED:
            self.block = BLOCK_IDLE;
            self.isAbandoned = false;
            return;
        case CONNECTION_DATA_TAKEN:
        case CONNECTION_DATA_REFUSED:
            if (self.block == BLOCK_WRITTEN) self.block = BLOCK_READY;
            return;
        case CONNECTION_HAS_CHANNEL:
            self.connectionOnChannel = notice.connection;
            return osMsg_SendEvent(TASK_ID_PERS, NOTICE_CONNECTION_ON_CHANNEL);
        case CONNECTION_LEFT_CHANNEL:
            self.connectionOnChannel = CONNECTION_NONE;
            return;
        case CONNECTION_OPEN_ALREADY:
        case CONNECTION_NOT_OPEN:
        case CONNECTION_DATA_SENT:
        case CONNECTION_WRONG_LENGTH:
        case CONNECTION_WITHOUT_CHANNEL:
            return;
    }
}

uint16_t serCmd_ConnectionOnChannel() { return self.connectionOnChannel; }
