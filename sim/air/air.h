// The air: everybody hears who sends within 2.5 kHz of his receiver, the strongest one best. Here
// is the part of it that this process knows; a link may lead to other radios.
#pragma once
#include <span>
#include <string>

#include "platform/BaseLibrary/boundedList.h"
#include "sim/air/airMessage.h"

void air_Send(AirMessage message);         // to the listeners of this process, and over the link
void air_Take(const AirMessage& message);  // has come over the link

// Gets all messages, also those sent from here. At most 8.
void air_Listen(void (*hear)(const AirMessage& message));
// The same for a receiver, which does nothing about tones, words and bursts on other frequencies
// than those that it adds to the list. In step, they don't wake its process.
using AirTunings = BoundedList<uint32_t, AIR_MOST_CARRIERS_OF_MEMBER + 1>;
void air_ListenTuned(void (*hear)(const AirMessage& message), void (*addTunings)(AirTunings* list));
void air_GetTunings(AirTunings* list);  // empty: somebody listens to everything
void air_SetLink(
    void (*send)(const AirMessage& message));  // it gets the carriers from here at once
void air_ForgetOthers();                       // the link has ended

struct AirReception {
    const AirMessage* carrier;  // null: silence
    bool disturbed;             // another one is hardly weaker
};
AirReception air_ReceptionAt(uint32_t hz, uint32_t exceptSender);

// What a receiver at this frequency makes of a tone, word or burst that has just been sent. DMR
// senders are in each other's way only in the same timeslot.
enum AirHearing : uint8_t {
    AIR_UNHEARD,  // its sender has no carrier there
    AIR_DROWNED,  // by another one that is at least as strong
    AIR_DISTURBED,
    AIR_CLEAR,
};
AirHearing air_HearingOf(const AirMessage& message, uint32_t hz, uint32_t exceptSender);
bool air_IsNear(uint32_t hz, uint32_t otherHz);

// The radio's number as a sender; what else sends from this process adds something.
constexpr uint32_t AIR_TEST_CARRIER = 1u << 31;
constexpr uint32_t AIR_SITE_CARRIER = 1u << 24;  // once more for each of its channels
void air_SetSender(uint32_t sender);
uint32_t air_Sender();

// Out of reach, as behind a hill: nobody hears this process, nor does it hear others.
void air_SetAway(bool isAway);

// A carrier without speech beside the radio; 0 Hz ends it. The tone under it is in 0.1 Hz, 0: none.
void air_PutTestCarrier(uint32_t hz, int16_t level, uint16_t tone);

// Paging tones on that carrier, one after the other: what a detector makes of each, 0 for a gap.
struct AirTestTone {
    uint16_t bits;
    uint16_t ms;
};
constexpr size_t AIR_MOST_TEST_TONES = 8;
bool air_SendTestTones(std::span<const AirTestTone> tones);  // false: there is no carrier

std::string air_SignalText(uint8_t subAudible, uint32_t value);  // "tone 88.5 Hz", "code D023"
std::string air_Text();                                          // who sends where, how strong
std::string air_TextOf(const AirMessage& message);
