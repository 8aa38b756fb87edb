// The settings of a conventional DMR channel (dmrConv_), read once when it is selected. In the CP
// task.
#pragma once
#include "dmr/mac/dmrMac.h"
#include "storage/config/channelNumbers.h"

struct DmrIpPort {
    uint16_t port;
    uint8_t id;  // stands for it in a compressed header; 0: none does
};

struct DmrConvChannelConfig {
    RadioChannel channel;  // records of the personality
    uint16_t profile;

    uint16_t channelWord;
    uint16_t colourCode;
    DmrChannelMode mode;  // known once the channel starts
    bool directWide;
    uint16_t wakeCount;
    uint16_t wakeIntervalMs;

    uint32_t ownAddress;
    uint32_t txDestination;  // the group that PTT calls
    DmrReceiveGroups rxGroups;
    uint32_t gatewayAddress;

    bool probes;  // before it transmits through a repeater
    uint16_t probeWaitMs;
    uint8_t probeAttempts;
    uint16_t probeSlots;

    uint32_t individualHangMs;
    uint32_t groupHangMs;
    uint8_t voiceHeaders;
    bool talkPermitTone;
    bool callSetupEnabled;

    bool inhibitAllowed;
    bool uninhibitAllowed;
    bool radioCheckAllowed;
    bool emergencyAckEnabled;
    bool remoteMonitorAllowed;
    bool callAlertEnabled;
    bool statusReceiveEnabled;
    bool statusAckRequested;
    uint32_t responseTimeoutMs;
    uint16_t preambleCountData;
    uint16_t preambleCountAlt;

    bool locationEnabled;
    uint32_t locationParam;

    bool ipEnabled;
    uint8_t ipNetIndividual;  // the first octet of the addresses
    uint8_t ipNetGroup;
    uint16_t ipMaxDatagram;
    bool ipCompressHeader;
    DmrIpPort ipTexts;
    DmrIpPort ipLocations;
};

void dmrConv_LoadChannelConfig(RadioChannel channel, uint16_t profile);
const DmrConvChannelConfig& dmrConv_GetConfig();  // of the latest channel

void dmrConv_BeginConfig(bool isDirect);  // at the channel's start
// Of one channel: PERS says which, and for how long. 0: the channel's own group again.
void dmrConv_ChooseDestination(RadioChannel channel, uint32_t group);
uint32_t dmrConv_GroupForHelp();  // everybody where PTT calls no group

bool dmrConv_IsDirect();
bool dmrConv_IsInRxGroups(uint32_t address, const DmrReceiveGroups& groups);
bool dmrConv_IsForThisRadio(uint32_t address, bool group);
uint32_t dmrConv_ValidAddress(uint32_t address);  // 0: it is none
