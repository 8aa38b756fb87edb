// Scan and vote: of several repeaters that send the same, the radio listens to the strongest. Three
// machines share one queue of events: this one starts, suspends and ends the work, scanCheck
// measures and votes, scanStep stands on the winner. In the CP task.
#pragma once
#include "cp/channel/channelBusy.h"
#include "storage/config/channelNumbers.h"

enum VoteEvent : uint8_t {
    CONTROL_EV_SUSPEND,
    CONTROL_EV_END,
    CONTROL_EV_PAUSED,  // whichever of the other two was at work
    CONTROL_EV_RESUME,
    CONTROL_EV_SELECT,

    CHECK_EV_START,
    CHECK_EV_GIVE_WAY,  // the step machine needs a channel at once
    CHECK_EV_SWEEPS,
    CHECK_EV_SWEEP_OVER,
    CHECK_EV_ENTERED,
    CHECK_EV_NOT_ENTERED,
    CHECK_EV_SIGNAL,
    CHECK_EV_NO_SIGNAL,
    CHECK_EV_LEVEL = 14,
    CHECK_EV_BUSY_KNOWN,
    CHECK_EV_NOT_BEST,
    CHECK_EV_PAUSE,
    CHECK_EV_RESUME,
    CHECK_EV_GO_ON,
    CHECK_EV_NO_CANDIDATE,
    CHECK_EV_DWELL_OVER,
    CHECK_EV_HOLD_OVER,
    CHECK_EV_TIMER,

    STEP_EV_JUMP,
    STEP_EV_LEAVE,
    STEP_EV_PAUSE,
    STEP_EV_RESUME,
    STEP_EV_HOLD_OVER,
    STEP_EV_CANDIDATE,
    STEP_EV_ENTERED,
    STEP_EV_NOT_ENTERED,
    STEP_EV_QUALIFIED,
    STEP_EV_NOT_QUALIFIED,
    STEP_EV_TIMER,
};

// --- For the machines

void scanVote_PushRing(VoteEvent event);
void scanVote_RaiseInternal(VoteEvent event);  // before all that wait
void scanVote_RunEvents();                     // does nothing within itself

template <class State>
struct VoteTransition {  // what has none is ignored
    VoteEvent event;
    uint32_t from;  // voteStates()
    State to;
    void (*before)();  // may be null
};
constexpr uint32_t voteStates(auto... states) { return ((1u << states) | ...); }
template <class State, size_t Count>
const VoteTransition<State>* scanVote_Transition(const VoteTransition<State> (&table)[Count],
                                                 State state, VoteEvent event) {
    for (const auto& row : table) {
        if (row.event == event && (row.from & voteStates(state))) return &row;
    }
    return nullptr;
}

uint16_t scanVote_List();
bool scanVote_ChecksSignal();  // a winner counts only with its CTCSS or DCS
BusyState scanVote_Detection();
void scanVote_SetDetection(BusyState busy);
void scanVote_SetNotifyHooks(bool on);  // for the RSSI and the busy state of a channel
bool scanVote_IsWithinScan();
void scanVote_OnNobodyThere();  // then the scan goes on

// --- For scanRouting, which runs the events afterwards. A channel is a record of channelEntry.

void scanVote_Start(uint16_t list, bool held, ChannelEntry talksOn);
void scanVote_StartWithinScan(uint16_t list, void (*over)(bool byRequest));
void scanVote_End(void (*ended)());
void scanVote_Suspend();
void scanVote_Resume();
void scanVote_Select(ChannelEntry channel);
void scanVote_GoTo(ChannelEntry channel);
void scanVote_DeleteChannel();
void scanVote_OnChannelEntered();
void scanVote_OnChannelUnusable();
void scanVote_OnVerdict(bool qualified, BusyState busy);
void scanVote_DecayDetectSettings();

bool scanVote_IsEngaged();
bool scanVote_IsSuspended();
bool scanVote_IsOnChannel();
bool scanVote_WantsEnteredEvents();
