#include "pers/channel/serialConnection.h"

#include <algorithm>
#include <utility>

#include "cp/signalling/linkDrivers.h"
#include "pers/channel/activityRequests.h"
#include "pers/interface/controllerMessages.h"
#include "pers/lines/lineService.h"
#include "pers/lines/outputFunctions.h"
#include "pers/messages/dataPortReg.h"
#include "settings/links.h"
#include "storage/config/paramDb.h"

namespace {

constexpr Requester REQUESTER_CONNECTION = {3, 2};

constinit struct {
    uint16_t connection = CONNECTION_NONE;
    uint8_t activity = ACT_NO_SLOT;
    bool hasChannel;
    bool blockWaits;  // for the channel
} self{};

void tell(ConnectionResult result, uint16_t connection = self.connection) {
    osMsg_Send(TASK_ID_PERS, ConnectionNotice{.connection = connection, .result = result});
}

// A framed port asks for the channel and transmits when input lines say so. Where no line has the
// function, the controller's commands do it.
bool followsCommands(InputFunction function) {
    return paramDb_ReadField(dataLink_driver, self.connection) == DATA_LINK_DRIVER_FRAMED &&
           ioFn_FindLineByFunction(function).id == 0;
}
void askForChannel() {
    if (followsCommands(INPUT_FN_LINK_CHANNEL)) dataPortReg_Escape(LINK_CONTROL_CHANNEL, true);
}
void sendBlock() {
    self.blockWaits = !self.hasChannel;
    if (!self.hasChannel) return askForChannel();
    if (followsCommands(INPUT_FN_LINK_KEY)) dataPortReg_Escape(LINK_CONTROL_KEY, true);
}

// --- The channel

void serData_OnChannelAborted() {
    self.activity = ACT_NO_SLOT;
    if (std::exchange(self.hasChannel, false)) dataPortReg_Escape(LINK_CONTROL_CHANNEL, false);
    tell(CONNECTION_WITHOUT_CHANNEL);
    dataPortReg_Attach(false);
}

void serData_OnChannelEstablished(uint8_t, Requester) {
    self.hasChannel = true;
    tell(CONNECTION_HAS_CHANNEL);
    dataPortReg_Attach(true);
    if (self.blockWaits) sendBlock();
}

constexpr ActivityOps activityOps = {
    .active = serData_OnChannelEstablished,
    .aborted = [](uint8_t, uint32_t, Requester) { serData_OnChannelAborted(); },
    .leaving = [](uint8_t, Requester) { dataPortReg_Escape(LINK_CONTROL_CHANNEL, false); },
    .finished =
        [](uint8_t slot, Requester, Requester) {
            if (slot == self.activity) serData_OnChannelAborted();  // an emergency has ended it
        },
};

void serData_StartChannel() {
    constexpr uint32_t PRIORITY = 12;
    if (self.activity != ACT_NO_SLOT) sysErr_Record(87, self.activity);
    const SubmitResult result = pers_SubmitFollowActivity({.priority = PRIORITY,
                                                           .requester = REQUESTER_CONNECTION,
                                                           .mandatory = true,
                                                           .ops = &activityOps},
                                                          &self.activity);
    if (result == SUBMIT_REFUSED || result == SUBMIT_REFUSED_BY_SCAN) serData_OnChannelAborted();
}

void serData_StopChannel() {
    self.hasChannel = false;
    const uint8_t activity = std::exchange(self.activity, ACT_NO_SLOT);
    if (activity == ACT_NO_SLOT) {
        sysErr_Record(113);
    } else if (!pers_EndChannelActivity(activity, REQUESTER_CONNECTION)) {
        sysErr_Record(119, activity);
    }
    tell(CONNECTION_LEFT_CHANNEL);
}

// --- The port

void serData_OnConnectionEvent(uint16_t connection, LinkPortStatus status) {
    switch (status) {
        case LINK_PORT_OPENED:
            if (self.connection != CONNECTION_NONE) sysErr_Record(274, self.connection);
            self.connection = connection;
            self.blockWaits = false;
            tell(CONNECTION_OPENED);
            return askForChannel();
        case LINK_PORT_NOT_OPENED:
            return tell(CONNECTION_OPEN_FAILED, connection);
        case LINK_PORT_CLOSED:
            if (self.connection != connection) sysErr_Record(285, self.connection);
            self.connection = CONNECTION_NONE;
            return tell(CONNECTION_CLOSED, connection);
        case LINK_PORT_WRITTEN:
            tell(CONNECTION_DATA_TAKEN, connection);
            return sendBlock();
        case LINK_PORT_NOT_WRITTEN:
            return tell(CONNECTION_DATA_REFUSED, connection);
        case LINK_PORT_WRONG_LENGTH:
            return tell(CONNECTION_WRONG_LENGTH, connection);
        case LINK_PORT_SENT:
            return tell(CONNECTION_DATA_SENT, connection);
        case LINK_PORT_READY:
        case LINK_PORT_DETACHED:
            return;
    }
}

void showOnLine(LinkPortSignal signal, bool on) { outFn_Set(signal, on, false, false); }

}  // namespace

void serData_Init() {
    dataPortReg_SetListener({serData_StartChannel, serData_StopChannel});
    linkPort_PostSetListener(
        [](LinkPortSignal signal, bool on) { osMsg_Call<showOnLine>(TASK_ID_PERS, signal, on); });
}

void serData_OnOpenRequest(const SerialConnectionOpen& request) {
    if (!dataPortReg_Open(request.connection, serData_OnConnectionEvent)) {
        tell(CONNECTION_NONE_FREE, request.connection);
    }
}

void serData_OnDataRequest(const SerialConnectionData& request) {
    if (request.size == 0 || request.connection != self.connection) {
        return tell(CONNECTION_DATA_REFUSED, request.connection);
    }
    dataPortReg_Write(request.connection,
                      {request.data, std::min<size_t>(request.size, sizeof request.data)});
}

void serData_OnCloseRequest(const SerialConnectionClose& request) {
    if (request.connection != self.connection) return tell(CONNECTION_NOT_OPEN, request.connection);
    dataPortReg_Close(request.connection);
}

void serData_CloseForEmergency() {
    if (self.connection != CONNECTION_NONE) dataPortReg_Close(self.connection);
}
