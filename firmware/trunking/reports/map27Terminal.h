// The call manager's end of the link to a MAP27 data terminal (callMgr_Term...): whether it stands,
// and how messages are sent on it. While it is down nothing is sent or kept. In PERS.
#pragma once
#include <cstdint>
#include <span>

#include "data/map27Messages.h"

void callMgr_TermInit();  // at the start of the call manager
void callMgr_TermStop();
void callMgr_TermEnable(bool on = true);  // off while the radio is stunned
bool callMgr_TermIsEnabled();

void callMgr_TermOnLinkState(const Map27LinkState& link);
void callMgr_TermOnLinkError(const Map27LinkError& error);
bool callMgr_TermIsLinkUp();

// The data follow the message; together they are cut to what the link takes.
void callMgr_TermSend(std::span<const uint8_t> message, std::span<const uint8_t> data = {});

enum TermError : uint8_t {
    TERM_ERROR_UNKNOWN_TYPE = 1,
    TERM_ERROR_INVALID = 2,  // a field is, or the request isn't possible
    TERM_ERROR_REFUSED = 3,
    TERM_ERROR_LENGTH = 4,
};
void callMgr_TermSendError(TermError error);
uint32_t callMgr_TermErrorsSent();

void callMgr_TermSendTrace(std::span<const char> line);
void callMgr_TraceDialString(const char* text);
void callMgr_TermTraceReceived(std::span<const uint8_t> message);
