// From received codewords to messages: keeps in step with the slots of a control channel, joins an
// address codeword with the data codewords behind it, and follows the Aloha frames. In the MPT
// task.
#pragma once
#include "trunking/codewords/mptShortData.h"
#include "trunking/mpt1327/mptMessages.h"

struct MptReceived {  // the latest message, as far as it has come
    MptMessageKind rxKind;
    MptFields fields;
    uint8_t addrMatch;  // MptAddrMatch

    uint8_t appendedTotal;
    uint8_t appendedIndex;  // of the latest codeword, from 1; 0: the address codeword
    uint8_t appendedErrors;
    bool failed;  // the latest codeword, its check
    bool answered;

    MptSegment segment;               // of a HEAD
    BoundedList<uint8_t, 31> digits;  // of an ACKT

    bool isComplete() const { return appendedIndex == appendedTotal; }
};
const MptReceived& mpt_Received();

struct MptAlohaFrame {
    uint8_t frameLength;  // slots; 0: none runs
    uint8_t frameSlot;    // from 1
    uint8_t inviteMask;   // MptRequestClasses
    uint8_t waitSlots;    // for an answer
    bool addressesRadio;
    bool ackPending;  // the next slot is for somebody's answer
};
const MptAlohaFrame& mpt_AlohaFrame();

void mpt_InitReceive();
void mpt_StartReceive();   // once the system's settings are loaded
void mpt_ResumeReceive();  // looks for the next sync word

void mpt_SetReceptionEnabled(bool carrier);
bool mpt_IsReceptionEnabled();

// False: it is no codeword in its place, and nobody is to see it. Else mpt_AfterMessage follows
// when the procedures have seen it.
[[nodiscard]] bool mpt_OnRxEvent(const MptRxEvent& event);
void mpt_AfterMessage();
bool mpt_IsWordArriving();  // on a traffic channel
bool mpt_IsSlotEnd();

// Answers the message with its own addresses, in the next slot.
void mpt_SendAck(MptAckFunction func, bool qual = false);
void mpt_SendAckAsUnit(MptAckFunction func, bool qual = false);  // names the radio as IDENT1
uint8_t mpt_AnswerFlags();                                       // for other answers
void mpt_AfterAnswer();

// A grant to a group of another prefix has a second half. Should that not come, the codeword that
// arrives so many later counts as an empty GTC.
void mpt_ArmSubstitute(uint8_t codewords);
bool mpt_TakeSubstitute();  // true: it was armed
