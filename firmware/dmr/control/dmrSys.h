// The system identity code of a tier III site (C_SYSCODE, ETSI TS 102 361-4), and changes of
// channel (dmrChan_) with the hook that runs before them (dmrHook_). In the CP task.
#pragma once
#include "dmr/mac/dmrMac.h"

enum DmrSystemModel : uint32_t {
    DMR_MODEL_TINY,
    DMR_MODEL_SMALL,
    DMR_MODEL_LARGE,
    DMR_MODEL_HUGE,
};
struct DmrSystemCode {
    DmrSystemModel model;
    uint16_t net;
    uint16_t site;
    uint16_t siteBits;
    uint8_t partition;  // a bit for each of the two that may use the site
};
DmrSystemCode dmrSys_DecodeSystemCode(uint16_t code);
bool dmrSys_IsSameSite(uint16_t code, uint16_t other);             // whatever their partitions
uint16_t dmrSys_NetworkPart(uint16_t code, DmrSystemModel model);  // without site and partition
uint16_t dmrSys_SiteHighBits(uint16_t site, DmrSystemModel model, uint16_t bits);
// The highest bits of a site's number, as many as count in that network.
uint16_t dmrSys_ReduceToSiteWidth(uint16_t code, uint16_t site, uint16_t siteBits);

void dmrHook_Set(void (*leaving)(), uint16_t channelWord);
void dmrHook_Clear();

// The band's row and the raster are filled in here, and both frequencies unless both are given.
void dmrChan_Tune(DmrChannelParams params);
void dmrChan_Stop();
void dmrChan_AddTimeslot(uint16_t slots);
void dmrChan_RemoveTimeslot(uint16_t channelWord);
