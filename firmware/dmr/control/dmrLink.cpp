#include "dmr/control/dmrLink.h"

#include <algorithm>
#include <utility>

#include "dmr/calls/dmrCall.h"
#include "dmr/calls/dmrIdleData.h"
#include "dmr/calls/dmrTraffic.h"
#include "dmr/control/dmrBcast.h"
#include "dmr/control/dmrHunt.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/control/dmrRandomAccess.h"
#include "dmr/control/dmrSys.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/hunting/errcheck.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr uint32_t STATUS_PERIOD_MS = 500;

struct EventRow {
    uint32_t event;
    DmrLinkCode code;
};
constexpr EventRow events[] = {
    {DMR_CH_STOPPED, DMR_CTL_CLOSED},
    {DMR_CH_BUSY, DMR_CTL_BUSY},
    {DMR_CH_FREE, DMR_CTL_FREE},
    {DMR_CH_UNUSABLE, DMR_CTL_UNUSABLE},
    {DMR_CH_DATA_SYNC, DMR_CTL_SYNC},
    {DMR_CH_VOICE_SYNC, DMR_CTL_SYNC},
    {DMR_CH_NO_SYNC, DMR_CTL_NO_SYNC},
    {DMR_CH_BURST, DMR_CTL_BURST},
    {DMR_CH_BAD_BURST, DMR_CTL_BAD_BURST},
    {DMR_CH_FAILED, DMR_CTL_FAILED},
    {DMR_CH_SIGNAL, DMR_CTL_OTHER},
    {DMR_CH_VOICE_BEGINS, DMR_CTL_SYNC},
    {DMR_CH_VOICE_ENDS, DMR_CTL_OTHER},
    {DMR_CH_SENT, DMR_CTL_OTHER},
    {DMR_CH_TRANSMISSION_OVER, DMR_CTL_OTHER},
    {DMR_CH_NOT_SENT, DMR_CTL_NOT_SENT},
    {DMR_CH_NO_TIMESLOT, DMR_CTL_FAILED},
};

void onStatusDue(TimeoutHolder*) {
    dmrCtl_StartStatusTimer();
    hunt_UpdateChannelStatus(true);
}

constinit struct {
    bool isOpen;
    DmrLinkCode state;
    DmrLinkListener listener;
    uint32_t opening;  // counts them: a notice may wait in the queue while the next link opens
    std::optional<uint16_t> linkId;
    bool transmits;  // as the call manager knows it
    bool isFresh;    // the MAC hasn't reported on this link yet
    DmrSlotRole roles[2] = {DMR_ROLE_NONE, DMR_ROLE_NONE};
    uint16_t secondSlot;
    uint16_t lastColourCode = DMR_NO_COLOUR_CODE;  // of the control channel
    TimeoutHolder status{.callback = onStatusDue};
} self{};

void dmrCtl_SetSlotStatus(uint16_t slots, DmrSlotRole role) {
    if (slots & DMR_SLOT_1) self.roles[0] = role;
    if (slots & DMR_SLOT_2) self.roles[1] = role;
}

void forgetSlots() {
    dmrCtl_SetSlotStatus(DMR_SLOTS, DMR_ROLE_NONE);
    self.secondSlot = 0;
}

void forgetChannel() {
    self.listener = nullptr;
    hunt_SetCurrentChannel(0, true, 0, 0);
}

// --- What the MAC reports

void tellListener(DmrLinkListener listener, uint32_t opening, DmrLinkCode code,
                  DmrSyncValue value) {
    const bool isCurrent = opening == self.opening;
    if (isCurrent && code == DMR_CTL_CLOSED && !self.isOpen) forgetChannel();
    if (listener && (isCurrent || code == DMR_CTL_CLOSED)) listener(code, value);
}

void notify(DmrLinkCode code, DmrSyncValue value) {
    dmrProc_Submit<tellListener>(DMR_PROC_LINK_NOTICE, hunt_GetCurrentChannel(), self.listener,
                                 self.opening, code, value);
}

void onMacClosed() {
    self.state = DMR_CTL_CLOSED;
    notify(DMR_CTL_CLOSED, DMR_SYNC_NONE);
}

bool isOfThisLink(const DmrChannelReport& report) {
    const bool hasKnownId = report.linkId == self.linkId;
    if (self.isFresh) {
        if (hasKnownId) return false;  // the former channel's last words
        self.isFresh = false;
        self.linkId = report.linkId;
        hunt_ResetSignalAverage();
    } else if (!hasKnownId) {
        sysErr_Record(468, report.linkId);
        return false;
    }
    const uint16_t current = hunt_GetCurrentChannel();
    const bool sharesSlot =
        (report.channelWord & current & DMR_SLOTS) || report.event == DMR_CH_NO_TIMESLOT;
    return sharesSlot && hunt_ChannelOf(report.channelWord) == hunt_ChannelOf(current);
}

void onSignal(const DmrSignal& signal) {
    hunt_AddFrameLevel(signal.level, self.state);
    hunt_AddSampleB(signal.quality);
    hunt_AddSampleA(signal.errorRate);
    if (dmrCtl_CurrentSlotStatus() == DMR_ROLE_PAYLOAD) dmrTch_OnSignal(signal.level);
}

void onOtherSlot(const DmrChannelReport& report) {
    if (report.linkId != self.linkId || dmrCtl_CurrentSlotStatus() != DMR_ROLE_PAYLOAD) return;
    if (report.event == DMR_CH_SIGNAL) dmrTch_OnSignal(report.signal.level);
    if (report.event == DMR_CH_NO_SYNC) dmrTch_OnOtherSlot(false);
    if (report.event == DMR_CH_DATA_SYNC || report.event == DMR_CH_VOICE_SYNC)
        dmrTch_OnOtherSlot(true);
}

// A channel that is left right after a burst doesn't report the transmission's end. What asks
// whether the channel is free is no speech, and its end isn't that of whoever holds PTT.
void tellTransmitting(DmrChannelEvent event) {
    if (dmrTch_State() == TCH_TX_ACCESS) return;
    const bool isLeft = event == DMR_CH_STOPPED || event == DMR_CH_FAILED || event == DMR_CH_BUSY ||
                        event == DMR_CH_FREE;
    if (event == DMR_CH_SENT) {
        self.transmits = true;
        hunt_SendCallActivity(CALL_ACTIVITY_ON);
    } else if (event == DMR_CH_TRANSMISSION_OVER || (isLeft && self.transmits)) {
        self.transmits = false;
        hunt_SendCallActivity(CALL_ACTIVITY_OFF);
    }
}

void onEvent(const DmrChannelReport& report) {
    const DmrChannelEvent event = report.event;
    if ((report.channelWord & DMR_SLOTS) != self.secondSlot) tellTransmitting(event);
    if (self.state == DMR_CTL_CLOSING) {  // a channel that failed meanwhile has stopped, too
        if (event == DMR_CH_STOPPED || event == DMR_CH_FAILED) dmrHunt_CloseMac(onMacClosed);
        return;
    }
    if (!self.isOpen) return;
    if (!isOfThisLink(report)) return onOtherSlot(report);
    const EventRow* row = std::ranges::find(events, event, &EventRow::event);
    if (row == std::end(events)) {
        sysErr_Record(602, event);
        return;
    }
    if (dmrCtl_CurrentSlotStatus() == DMR_ROLE_CONTROL && report.colourCode != DMR_NO_COLOUR_CODE) {
        self.lastColourCode = report.colourCode;
    }
    // What comes with every burst stays out of the queue, which a reservation may hold up.
    const DmrLinkCode code = row->code;
    if (event == DMR_CH_SIGNAL) {
        onSignal(report.signal);
    } else if (code == DMR_CTL_BURST || code == DMR_CTL_BAD_BURST) {
        errcheck_OnFrame(code == DMR_CTL_BAD_BURST);
        // The site's answer to a call may be lost, and no site repeats a grant for long.
        if (code == DMR_CTL_BURST && hunt_HasJustFaded()) dmrCall_OnFadeOver();
        hunt_RecordFrame(code == DMR_CTL_BURST);
    } else if (code != DMR_CTL_OTHER) {
        if (code <= DMR_CTL_NO_SYNC) self.state = code;
        notify(code, report.value);
    }
}

// --- Opening and closing

DmrChannelParams paramsOf(const DmrLinkRequest& request) {
    DmrChannelParams params{.channelWord = request.channelWord,
                            .mode = static_cast<DmrChannelMode>(request.kind),
                            .colourCode = request.colourCode,
                            .acquisition = DMR_ACQUIRE_COLOUR,
                            .report = onEvent};
    if (request.txFrequencyHz != 0 && request.rxFrequencyHz != 0) {
        params.txFrequency = request.txFrequencyHz;
        params.rxFrequency = request.rxFrequencyHz;
        return params;
    }
    params.colourCode = dmrTrunkCfg_BandWord(request.channelWord);
    if (!dmrTrunkCfg_BandByte(request.channelWord)) {
        params.acquisition = DMR_ACQUIRE_COLOUR_TOO;
    } else if (request.role == DMR_ROLE_CONTROL) {
        params.acquisition = DMR_ACQUIRE_ANY;
    } else {
        params.colourCode = self.lastColourCode;
    }
    return params;
}

void dmrCtl_CloseLink() {
    if (!std::exchange(self.isOpen, false)) return;
    self.state = DMR_CTL_CLOSING;
    forgetSlots();
    dmrProc_ReserveSlots(DMR_SLOTS, DMR_PROC_LINK_NOTICE);
    dmrChan_Stop();
}

}  // namespace

void dmrCtl_RequestOpen(const DmrLinkRequest& request) {
    dmrProc_Submit<dmrCtl_OpenLink>(DMR_PROC_OPEN_LINK, DMR_SLOTS, request);
}

void dmrCtl_OpenLink(const DmrLinkRequest& request) {
    const DmrChannelParams params = paramsOf(request);
    dmrHunt_OpenMac(request.role);
    self.isOpen = self.isFresh = true;
    self.opening++;
    self.state = DMR_CTL_OPENING;
    self.listener = request.listener;
    forgetSlots();
    dmrCtl_SetSlotStatus(request.channelWord, request.role);
    if (request.role == DMR_ROLE_CONTROL) self.lastColourCode = DMR_NO_COLOUR_CODE;
    hunt_SetCurrentChannel(request.channelWord, params.rxFrequency == 0, params.txFrequency,
                           params.rxFrequency);
    hunt_SetCurrentChannelKind(TRUNK_MODE_DMR);
    dmrRa_ResetAlohaParams();
    dmrProc_ReserveSlots(DMR_SLOTS, DMR_PROC_LINK_NOTICE);
    request.listener(DMR_CTL_OPENING, DMR_SYNC_NONE);
    dmrChan_Tune(params);
}

bool dmrCtl_RequestClose() {
    dmrProc_Submit<dmrCtl_CloseLink>(DMR_PROC_CLOSE_LINK, DMR_SLOTS);
    return self.isOpen;
}

DmrSlotRole dmrCtl_SlotStatus(uint16_t channelWord) {
    if (hunt_ChannelOf(channelWord) != hunt_GetCurrentChannelNumber()) return DMR_ROLE_NONE;
    const auto [first, second] = self.roles;
    switch (channelWord & DMR_SLOTS) {
        case DMR_SLOT_1:
            return first;
        case DMR_SLOT_2:
            return second;
        case DMR_SLOTS:
            return first == second ? first : DMR_ROLE_NONE;
    }
    return DMR_ROLE_NONE;
}
DmrSlotRole dmrCtl_CurrentSlotStatus() { return dmrCtl_SlotStatus(hunt_GetCurrentChannel()); }

// --- The second timeslot

void dmrCtl_SecondLink(uint16_t channelWord, bool announced) {
    if (announced && self.secondSlot == 0 && hunt_IsInService() && dmrSys_ProtocolLevel() > 2) {
        self.secondSlot = ~channelWord & DMR_SLOTS;
        dmrCtl_SetSlotStatus(self.secondSlot, DMR_ROLE_SECOND_SLOT);
        dmrChan_AddTimeslot(self.secondSlot);
    } else if (!announced && self.secondSlot != 0) {
        dmrCtl_SetSlotStatus(self.secondSlot, DMR_ROLE_NONE);
        dmrChan_RemoveTimeslot(std::exchange(self.secondSlot, 0));
    }
}

void dmrCtl_OnSecondSlotMessage(uint16_t channelWord, DmrPduKind kind, const DmrMsg& message) {
    if (hunt_IsInCall()) return;
    if (kind == DMR_PDU_CSBK && message.kind == DMR_C_BCAST) {
        dmrBcast_OnAnnouncement(dmrMsg_Fields<DmrBroadcast>(message));
    } else if (message.kind == DMR_USBD && message.destMatch == DMR_MATCH_UNIT) {
        dmrIdle_OnUsbd(dmrMsg_Fields<DmrUsbd>(message), channelWord);
    }
}

void dmrCtl_Reset() {
    forgetChannel();
    forgetSlots();
    self.isOpen = false;
    self.state = DMR_CTL_CLOSED;
    self.linkId.reset();
    self.lastColourCode = DMR_NO_COLOUR_CODE;
    baseLib_TimeoutCancel(&self.status);
}

void dmrCtl_StartStatusTimer() { baseLib_TimeoutArm(&self.status, STATUS_PERIOD_MS); }
