// Data that a MAP27 terminal sends and receives within a connected call. In PERS.
#pragma once
#include <cstdint>
#include <span>

#include "trunking/system/signallingOps.h"
#include "trunking/system/terminalEvents.h"

enum TerminalSendResult : uint32_t {
    TERMINAL_SEND_STARTED,
    TERMINAL_SEND_EMPTY,
    TERMINAL_SEND_BUSY
};
// The request's own data and length don't count: it gets a copy of these. Quiet: the terminal isn't
// told of a refusal. endAfter: the call is cleared when the data have gone.
TerminalSendResult callMgr_SendTerminalData(TerminalDataRequest request,
                                            std::span<const uint8_t> data, bool quiet,
                                            bool endAfter);

void callMgr_InitTerminalData();
void callMgr_ResetTerminalData();    // the call has ended
void callMgr_BlockTerminalData();    // it is about to
bool callMgr_CanPassTerminalData();  // data calls are for the radio's own reports, not the terminal

void callMgr_OnTerminalDataResult(TerminalDataResult result);
void callMgr_OnTerminalDataReceived(const TerminalDataReceived& received);
