// The payload channels of the DMR site: timeslot 2 of the control channel, and both of a second
// carrier that is on while it has a call. Each repeats its call, and fills the gaps with
// terminators: an idle burst would tell radios that the call is over.
#pragma once
#include "sim/air/dmrSiteBlocks.h"
#include "sim/air/siteExchange.h"

constexpr unsigned SITE_DMR_PAYLOAD_CHANNELS = 3;

void dmrSitePayload_Start(uint16_t secondChannel);
void dmrSitePayload_Beat(uint8_t slot);
void dmrSitePayload_Hear(unsigned carrier, const SiteBurst& burst, bool isClear);

// Channels are the exchange's, from 0.
SiteTimeslot dmrSitePayload_TimeslotOf(unsigned channel);
SiteDmrMessage dmrSitePayload_Grant(const SiteCall& call, bool isLateEntry);
void dmrSitePayload_Begin(unsigned channel);  // a call: the talker of the last one has been stopped
void dmrSitePayload_Clear(const SiteCall& call);
// The control channel has moved. Its timeslot 2 goes along with its speech call: the talker is
// stopped, and all are told. A data call ends.
void dmrSitePayload_Leave(SiteTimeslot former);
void dmrSitePayload_Interrupt(unsigned channel);  // its talker

void dmrSitePayload_Send(unsigned channel, const SiteBurst& burst);
bool dmrSitePayload_IsSending(unsigned channel);
