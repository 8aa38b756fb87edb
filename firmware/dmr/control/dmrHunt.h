// What hunting asks of trunked DMR: a look at a channel, a verdict on a system code, the moments
// for a background hunt. Also opens the MAC, and has the radio's IP address told to the site. In
// the CP task.
#pragma once
#include "dmr/control/dmrLink.h"
#include "trunking/hunting/huntOps.h"
#include "trunking/system/signallingOps.h"

struct DmrUdt;

extern const TrunkProtocolOps dmrProtocolOps;

void dmrHunt_Reset();
bool dmrHunt_OnlyLooks();         // at the current channel, whose site may be anybody's
void dmrHunt_CheckCancel();       // the channel that is being looked at is of no use
void dmrHunt_RestartSiteTimer();  // if it runs: the next background hunt has time
void dmrHunt_SearchResult(const SettingRequest& request);  // any task: the user has chosen a site

void dmrHunt_OpenMac(DmrSlotRole role);
void dmrHunt_CloseMac(void (*closed)());
bool dmrHunt_MacIsOpen();  // or still closes

// The notice goes out behind the next C_ALOHA, unless the site has acknowledged it.
void dmrHunt_ArmSiteNotice();
void dmrHunt_SendSiteNotice();
bool dmrHunt_HasToldAddress();
void dmrHunt_ClearSiteNoticeAck();
void dmrHunt_ResetSiteNotice();

// True: it is the position that another radio was asked for, and has gone to the call manager.
bool dmrHunt_OnLocationRequest(const DmrUdt& udt);
