// Lines about scan and vote for a technician's terminal; each kind is switched on by itself. A
// place is an index of voteList. In the CP task.
#pragma once
#include "cp/scan/chanSweep.h"
#include "cp/task/cpMessages.h"

enum ScanTraceOption : uint32_t {
    SCAN_TRACE_STAYS,       // CC:02 on arriving, RT:003120 (ms) on leaving
    SCAN_TRACE_VOTE_LINES,  // VC:02:V:070:A:N:01: place, signal, -dBm, detection, squelch setting
    SCAN_TRACE_VOTE_TIMES,  // VT:0075 for the vote, CT:0025 from there to the channel, in ms
    SCAN_TRACE_SCAN_LINES,  // SC:02:I:130:U:N:01, as those of the vote
    SCAN_TRACE_RATE,        // SR:38 channels a second
    SCAN_TRACE_NOTHING,
    SCAN_TRACE_RANKING,  // CR:201: the places, the strongest first
    SCAN_TRACE_SYSTEM,   // VS:, what the radio votes by
    SCAN_TRACE_OPTIONS,
};
void scanTrace_OnOptions(const ScanTrace& request);
void scanTrace_OnPeriod();

void scanTrace_OnStart();
void scanTrace_CountChannel();
void scanTrace_ScanLine(uint16_t place, SweepResult signal);
void scanTrace_VoteBegins();
void scanTrace_VoteLine(uint16_t place, SweepResult signal, int16_t level);  // none: it is read now
void scanTrace_VoteEnds();
void scanTrace_Decided();
void scanTrace_Entered();
void scanTrace_Stands(uint16_t place);
void scanTrace_StayEnds();
void scanTrace_Leaves();
