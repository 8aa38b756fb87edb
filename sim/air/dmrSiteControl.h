// The control channel of the DMR site, in timeslot 1: Alohas whose backoff grows after collisions,
// announcements, and one question at a time.
#pragma once
#include <functional>

#include "sim/air/dmrSiteBlocks.h"

constexpr unsigned SITE_DMR_CONTROL_CARRIERS = 2;  // while it moves, it is on both

struct SiteDmrPlace {
    uint16_t code, channel;
    uint16_t neighbourCode, neighbourChannel;
};

// What controllers differ in. Typed lines change it.
struct SiteDmrHabits {
    uint32_t version = 3;  // of the standard, as the Aloha has it
    uint32_t wait = 5, backoff = 1;
    bool challenges;
    bool fullResponse;   // response information 0x7F for a registration
    bool lateEntry;      // group grants again every second, also on their payload channel
    bool acksFirst;      // "queued" and "accepted" before an individual grant
    bool clearsAll;      // P_CLEAR to all, without a channel
    bool frequencies;    // grants carry them
    bool secondSlot;     // timeslot 2 has announcements in place of calls
    bool gatewayAcks;    // what had data appended is acknowledged by the gateway that took them
    bool silentDecline;  // a unit that declines a call hears nothing
    bool standardOnly;   // the maker's own requests get no answer
    bool plainGrants;    // they don't tell of emergencies
};
SiteDmrHabits& dmrSiteControl_Habits();

void dmrSiteControl_Start(const SiteDmrPlace& place,
                          void (*onRequest)(const SiteDmrMessage& request));
void dmrSiteControl_Frame();
void dmrSiteControl_Hear(const AirMessage& burst, bool isClear);

uint16_t dmrSiteControl_Channel();
unsigned dmrSiteControl_Carrier();
void dmrSiteControl_SetCode(uint16_t code);
void dmrSiteControl_Move(uint16_t channel);
void dmrSiteControl_Vote(uint16_t channel);
SiteDmrMessage dmrSiteControl_Announcement(SiteDmr::Announcement kind, SiteValues values);
SiteDmrMessage dmrSiteControl_Neighbour();

void dmrSiteControl_Tell(const SiteDmrMessage& message);
void dmrSiteControl_TellBurst(const SiteBurst& burst);

// Repeats the question when the unit doesn't answer. Null: it never did. What is asked from within
// `then` comes before all other questions, since the unit waits for it.
using SiteDmrAnswered = std::function<void(const SiteDmrMessage* answer)>;
void dmrSiteControl_Ask(uint32_t unit, SiteDmrMessage question, SiteDmrAnswered then);
// No radio is invited while the answer's blocks are due.
void dmrSiteControl_AskForUdt(uint32_t unit, SiteDmrMessage question, SiteDmrAnswered then);
