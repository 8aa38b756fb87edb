// What the signallings have to tell the data terminal (MAP27): how its requests fare, and data
// that came in a call. Any task may post; the call manager makes the messages, in PERS.
#pragma once
#include <cstdint>

#include "trunking/system/trunkAddress.h"

enum TermClearReason : uint32_t {  // why a call or a request has ended
    TERM_CLEAR_UNSPECIFIED,
    TERM_CLEAR_BY_RADIO,
    TERM_CLEAR_NO_SERVICE,
    TERM_CLEAR_TOO_LONG,
    TERM_CLEAR_CODING,
    TERM_CLEAR_NORMAL,
    TERM_CLEAR_BY_OTHER,
};
struct TermProgressA {
    TrunkAddress address;
    TermClearReason kind;
};

enum TermReceiveProgress : uint32_t {  // of a call that comes in
    TERM_RECEIVE_CONNECTED,
    TERM_RECEIVE_QUEUED,
    TERM_RECEIVE_CALLER_BUSY,
    TERM_RECEIVE_ALERTING,
    TERM_RECEIVE_FAILED,
    TERM_RECEIVE_CALL_BACK,
};
struct TermProgressB {
    TrunkAddress address;
    TermReceiveProgress kind;
};

enum TermConnectFlag : uint8_t { TERM_CONNECT_OWN_CALL = 0x01, TERM_CONNECT_DATA = 0x08 };
struct TermAddressNote {  // a call is connected
    TrunkAddress address;
    uint8_t flags;
    bool hold;  // tell it only with callMgr_TermPostSendSaved
};

enum TermRequestClass : uint16_t {  // what was asked for
    TERM_CLASS_CALL = 1,
    TERM_CLASS_SHORT_DATA = 2,
    TERM_CLASS_POLL = 4,
    TERM_CLASS_STATUS = 8,
    TERM_CLASS_DATA_CALL = 16,
    TERM_CLASS_DIVERSION = 32,
    TERM_CLASS_CANCEL = 64,  // the terminal isn't told
    TERM_CLASS_EMERGENCY = 128,
    TERM_CLASS_REGISTRATION = 1024,  // nor of this
    TERM_CLASS_ANSWER = 2048,
    TERM_CLASS_MAKER = 4096,
};
enum TermResult : uint32_t {  // what the system has answered
    TERM_RESULT_DONE,
    TERM_RESULT_ABORTED,
    TERM_RESULT_ALERTING,
    TERM_RESULT_NOT_TOLD,
    TERM_RESULT_SYSTEM_BUSY,
    TERM_RESULT_CALLED_BUSY,
    TERM_RESULT_INVALID,
    TERM_RESULT_OVERLOAD,
    TERM_RESULT_UNREACHABLE,
    TERM_RESULT_REJECTED,
    TERM_RESULT_EMERGENCY_PROCEEDS,
    TERM_RESULT_WILL_CALL_BACK,
};
struct TermCallEvent {
    TermRequestClass cause;
    TermResult kind;
    TrunkAddress source;
    TrunkAddress address;  // the one that the terminal is told
};

enum TerminalDataResult : uint32_t {
    TERMINAL_DATA_SENT,
    TERMINAL_DATA_CALL_ENDED,
    TERMINAL_DATA_NO_ANSWER,
    TERMINAL_DATA_INVALID,
    TERMINAL_DATA_REFUSED,
    TERMINAL_DATA_FAILED_A,
    TERMINAL_DATA_FAILED_B,
};

enum TerminalDataForm : uint32_t { TERMINAL_FORM_RAW, TERMINAL_FORM_DEFINED, TERMINAL_FORM_STATUS };
struct TerminalDataReceived {
    TrunkAddress address;
    TerminalDataForm form;
    uint16_t callFlag;
    uint8_t mode;    // bits 0 and 1: the rate; bit 2: confirmed
    uint8_t fieldA;  // TERMINAL_FORM_STATUS: the two ports
    uint8_t fieldB;
    uint8_t value6;    // TERMINAL_FORM_DEFINED: the data's format
    uint16_t value16;  // TERMINAL_FORM_STATUS: the status
    uint8_t count;     // bits in the last byte
    uint8_t* data;     // from osHeap_; the receiver frees it
    uint16_t length;
};

void callMgr_TermPostProgressA(const TermProgressA& cleared);
void callMgr_TermPostProgressB(const TermProgressB& progress);
void callMgr_TermPostAddressNote(TrunkAddress address, uint8_t flags, bool hold);
void callMgr_TermPostSendSaved();
void callMgr_TermPostCallEvent(const TermCallEvent& event);
void callMgr_TermPostRefusal(TrunkAddress address);  // the system has asked for too much data
void callMgr_PostTerminalDataResult(TerminalDataResult result);
void callMgr_PostTerminalDataReceived(const TerminalDataReceived& received);

// Who takes them in PERS. Until the call manager has said so, they are dropped.
struct TerminalEventReceiver {
    void (*onProgressA)(const TermProgressA& cleared);
    void (*onProgressB)(const TermProgressB& progress);
    void (*onAddressNote)(const TermAddressNote& note);
    void (*onSendSaved)();
    void (*onCallEvent)(const TermCallEvent& event);
    void (*onRefusal)(TrunkAddress address);
    void (*onDataResult)(TerminalDataResult result);
    void (*onDataReceived)(const TerminalDataReceived& received);
};
void callMgr_TermSetReceiver(const TerminalEventReceiver* receiver);
