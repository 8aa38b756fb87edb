// Random access: a request goes out in a slot that an Aloha invites, and again in a slot chosen by
// chance until it is answered or has had its tries. In the MPT task.
#pragma once
#include "trunking/codewords/mptTemplates.h"

enum MptRequestClass : uint8_t {  // as Alohas invite them
    MPT_CLASS_CALL = 0x01,
    MPT_CLASS_CANCEL = 0x04,
    MPT_CLASS_DIVERSION = 0x08,
    MPT_CLASS_EMERGENCY = 0x10,
    MPT_CLASS_REGISTRATION = 0x20,
    MPT_CLASS_STATUS = 0x40,
    MPT_CLASS_DATA = 0x80,
};

enum MptRequestState : uint8_t {
    MPT_REQUEST_CLOSED,
    MPT_REQUEST_NEW,  // takes the first slot that it may
    MPT_REQUEST_AWAITS_SLOT,
    MPT_REQUEST_AWAITS_ANSWER,
    MPT_REQUEST_GIVEN_UP,
};

struct MptRequestParties {
    uint8_t prefix;
    uint16_t ident1;
    uint16_t ident2;

    bool operator==(const MptRequestParties&) const = default;
};

struct MptRequestRecord {  // each procedure has its own
    MptRequestState state;
    MptRequestClass requestClass;
    MptCodeword requestCodeword;
    MptRequestParties parties;
    uint8_t tries;
    uint8_t maxTries;
    uint8_t waitCount;   // slots
    uint8_t chosenSlot;  // of the frame; 0: none
};

MptRequestRecord mpt_InitRequest(MptRequestClass requestClass, uint8_t maxTries,
                                 MptMessageKind message, const MptFields& fields);
inline void mpt_CloseRequest(MptRequestRecord* request) { request->state = MPT_REQUEST_CLOSED; }
bool mpt_RequestSlotStep(MptRequestRecord* request);  // at each slot's end; true: it was sent

// For a time that is set, after the site has told the radio to wait. Emergencies pass.
void mpt_BlockCalledParty(const MptRequestParties& parties);
void mpt_BlockAllRequests();
void mpt_EndRequestBlock();
