#include "service/sercmd/serTransparent.h"

#include <algorithm>
#include <utility>

#include "pers/channel/channelUsers.h"
#include "pers/emergency/emergency.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/serialLink.h"
#include "pers/talk/monitorLevel.h"
#include "platform/osTimer.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint16_t BURST_MS = 10;
constexpr uint16_t LONGEST_ESCAPE = SER_ESCAPE_COUNT + 1;  // with a Return

enum EscapeState : uint8_t { ESCAPE_NONE, ESCAPE_AFTER_PAUSE, ESCAPE_TYPED };
constexpr uint16_t guardMs[] = {933, 1000, 2000};  // of silence, until the state is left

enum DataPath : uint8_t { PATH_WITHDRAWN, PATH_ATTACHED, PATH_PENDING };

constinit struct {
    DataPath path;
    bool cpHasPort;
    bool cpIsDeaf;  // to frames: the modem was left to the channel's own signalling
    bool sends;     // the port's data, until the request has its last answer
    bool gathers;   // a burst

    EscapeState escape;
    bool endsWhenSent;
    SoftTimer* guard;
    uint8_t held[2 * LONGEST_ESCAPE];  // read here, since they might be the escape
    uint8_t heldCount;
} self{};

void givePort(DeviceObject* device) {
    dataLinkFe_ConfigureBuffer(device);
    self.cpHasPort = device != nullptr;
    self.cpIsDeaf = false;
}
void stopLink(bool staysEnabled) {
    dataLinkFe_SetTransmit(staysEnabled);
    self.cpIsDeaf = !staysEnabled;
}

// --- The escape

void serCmd_GuardTimerExpired();
void postGuardTimerExpired() { osMsg_Call<serCmd_GuardTimerExpired>(TASK_ID_PERS); }

void watchFor(EscapeState escape) {
    self.escape = self.endsWhenSent ? ESCAPE_TYPED : escape;
    if (!self.guard) self.guard = osTimer_CreateFunction(postGuardTimerExpired);
    osTimer_Start(self.guard, guardMs[self.escape]);
}

EscapeState escapeAfterHeld(const SerCmdLink& link) {
    if (self.escape != ESCAPE_AFTER_PAUSE || link.escapesNever) return ESCAPE_NONE;
    uint8_t count = self.heldCount;
    if (count == LONGEST_ESCAPE && self.held[count - 1] == '\r') count--;
    const auto character = static_cast<uint8_t>(link.escapeCharacter);
    if (count > SER_ESCAPE_COUNT || std::count(self.held, self.held + count, character) != count) {
        return ESCAPE_NONE;
    }
    return count == SER_ESCAPE_COUNT ? ESCAPE_TYPED : ESCAPE_AFTER_PAUSE;
}

void leaveDataMode(SerCmdLink& link) {
    link.dataMode = false;
    link.startMode = SER_START_COMMANDS;
    self.escape = ESCAPE_NONE;
    self.endsWhenSent = false;
    serCmd_ConfigurePort(link);
    serCmd_UpdateDataPath();
    dataLinkFe_Notify1816(false);
    serCmd_SendLineEnd();
    serCmd_SendPrompt();
    serCmd_AwaitBytes();
}

// --- To the air

void dropData() {
    self.sends = false;
    if (serCmd_IsDataMode()) dev_FlushRx(serCmd_GetLink()->device);
    serCmd_UpdateDataPath();
}

constexpr ChannelUserOps serCmd_DataServiceCallbacks = {
    .refused = [](uint8_t, uintptr_t, uint32_t) { dropData(); },
    .ended =
        [](uint8_t, uintptr_t) {
            self.sends = false;
            serCmd_ResumeAfterData();
        },
    .aborted =
        [](uint8_t, uintptr_t, uint32_t) {
            self.sends = false;
            serCmd_UpdateDataPath();
        },
};

// What is held, and behind it all that waits at the port.
void serCmd_NotifyDataReceived(const SerCmdLink& link) {
    const uint8_t count = std::exchange(self.heldCount, 0);
    // The escape still works. A stream would keep an emergency from getting its channel.
    if (!link.normalOperation || pers_AreBothFlagsSet()) return dropData();
    if (!self.cpHasPort || self.cpIsDeaf) givePort(link.device);
    serCmd_SetDataPending();
    self.sends = true;
    pers_PostFor(
        REQUESTER_SERIAL,
        SerialDataReady{.bytes = self.held, .count = count, .ops = &serCmd_DataServiceCallbacks});
}

bool hasMoreToSend(const SerCmdLink& link) {
    return self.heldCount != 0 || dev_RxAvailable(link.device) != 0;
}

void serCmd_GuardTimerExpired() {
    if (!serCmd_IsDataMode() || osTimer_IsRunning(self.guard)) return;
    SerCmdLink& link = *serCmd_GetLink();
    if (self.sends) return watchFor(self.escape);  // nobody here has seen the port meanwhile
    if (self.endsWhenSent && hasMoreToSend(link)) {
        watchFor(ESCAPE_TYPED);
        return serCmd_NotifyDataReceived(link);
    }
    switch (self.escape) {
        case ESCAPE_NONE:
            self.escape = ESCAPE_AFTER_PAUSE;
            return;
        case ESCAPE_AFTER_PAUSE:
            if (self.heldCount != 0) serCmd_NotifyDataReceived(link);
            return;
        case ESCAPE_TYPED:
            return leaveDataMode(link);
    }
}

}  // namespace

SerResult serCmd_CmdDataMode(SerCmdLink& link, std::string_view payload) {
    const std::string_view mode = payload.substr(1);
    if (!link.allowsDataMode || mode == "H") return SER_NOT_AVAILABLE;
    if (!mode.empty() && mode != "0") return SER_BAD_VALUE;
    serCmd_EnterDataMode(link, payload[0]);
    return SER_DONE;
}

void serCmd_EnterDataMode(SerCmdLink& link, char escapeCharacter) {
    link.dataMode = true;
    link.startMode = SER_START_DATA;
    link.escapeCharacter = escapeCharacter;
    dataLinkFe_Notify1816(true);
    pers_CancelDataHold();
    serCmd_ConfigurePort(link);
    self.path = PATH_WITHDRAWN;
    self.escape = ESCAPE_NONE;
    self.endsWhenSent = false;
    self.heldCount = 0;
    serCmd_UpdateDataPath();
    serCmd_RearmReceive();
}

void serCmd_EndDataMode(SerCmdLink& link, bool atOnce) {
    self.endsWhenSent =
        !atOnce && (self.sends || (self.escape != ESCAPE_TYPED && hasMoreToSend(link)));
    if (self.endsWhenSent) return watchFor(ESCAPE_TYPED);
    if (self.sends) serCmd_WithdrawDataPath();
    leaveDataMode(link);
}

void serCmd_ReceiveData(SerCmdLink& link) {
    const uint16_t waiting = dev_RxAvailable(link.device);
    if (self.sends || self.path == PATH_PENDING) {
        if (waiting != 0) watchFor(ESCAPE_NONE);
        return;
    }
    if (waiting == 0) return serCmd_AwaitBytes();
    const bool isShort = waiting <= LONGEST_ESCAPE;
    if (isShort && !std::exchange(self.gathers, true)) {
        return serCmd_AwaitBytes(LONGEST_ESCAPE + 1, BURST_MS);
    }
    self.gathers = false;
    if (isShort) self.heldCount += dev_Read(link.device, self.held + self.heldCount, waiting);
    watchFor(isShort ? escapeAfterHeld(link) : ESCAPE_NONE);
    if (self.escape == ESCAPE_AFTER_PAUSE) return serCmd_AwaitBytes();
    serCmd_NotifyDataReceived(link);
}

void serCmd_ResetDataPath() {
    self.path = PATH_WITHDRAWN;
    if (self.cpHasPort) givePort(nullptr);
}

// A channel with MDC1200 may want the modem for that.
void serCmd_UpdateDataPath() {
    const SerCmdLink* link = serCmd_GetLink();
    const bool isWanted = !link || link->dataMode || sdl_IsEnabled();
    if (!isWanted) {
        self.path = PATH_WITHDRAWN;
        return stopLink(false);
    }
    serCmd_AwaitBytes();
    if (std::exchange(self.path, PATH_ATTACHED) == PATH_ATTACHED) return;
    uint16_t profile;
    const bool hasChannel = pers_GetSelectedItem(&profile);
    if (hasChannel && dbGet_Kind(profile) == PROFILE_KIND_MDC_PROFILE) {
        stopLink(paramDb_ReadField(profile_mdcListens, profile) == 0);
    } else if (link && !hasChannel) {
        stopLink(true);
    } else {
        givePort(link ? link->device : nullptr);
    }
}

void serCmd_WithdrawDataPath() {
    stopLink(true);
    self.path = PATH_WITHDRAWN;
}

void serCmd_OnChannelSelected() {
    if (!self.cpIsDeaf || self.path != PATH_ATTACHED) return;
    self.path = PATH_WITHDRAWN;
    serCmd_UpdateDataPath();
}

void serCmd_SetDataPending() { self.path = PATH_PENDING; }
bool serCmd_IsDataPending() { return self.path == PATH_PENDING; }

void serCmd_RearmReceive() {
    serCmd_AwaitBytes();
    if (serCmd_IsDataMode() && self.escape != ESCAPE_TYPED) watchFor(ESCAPE_NONE);
}

void serCmd_ResumeAfterData() {
    if (self.sends || sdl_IsSending()) return;  // the request's last answer is still to come
    if (serCmd_IsDataMode() && dev_RxAvailable(serCmd_GetLink()->device) != 0) {
        self.escape = ESCAPE_NONE;
        return serCmd_NotifyDataReceived(*serCmd_GetLink());
    }
    serCmd_UpdateDataPath();
}
