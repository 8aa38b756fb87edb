#include "dmr/conventional/dmrConvConfig.h"

#include <algorithm>

#include "dmr/conventional/dmrMessages.h"
#include "platform/sysErr.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t LAST_ORDINARY_ADDRESS = 0xFFFCDF;

constinit struct {
    DmrConvChannelConfig config;
    struct {
        RadioChannel channel = RADIO_CHANNEL_NONE;
        uint32_t destination;
    } chosen;
} self{};

DmrReceiveGroups readGroups(RadioChannel channel) {
    DmrReceiveGroups groups{};
    const uint32_t list = paramDb_ReadField(channel_receiveGroups, channel);
    uint16_t first = 0, end = paramDb_RecordCount(table_receiveGroup);
    if (list == 0 || !paramDb_FindValue(nullptr, receiveGroup_key, list, &first, &end))
        return groups;
    if (end - first >= int{DMR_MOST_RECEIVE_GROUPS}) sysErr_Record(87, list, end - first);
    for (uint16_t i = first; i < end && groups.count < DMR_MOST_RECEIVE_GROUPS; i++) {
        groups.addresses[groups.count++] = paramDb_ReadField(receiveGroup_group, i);
    }
    return groups;
}

uint32_t readDestination(RadioChannel channel) {
    const auto group = static_cast<uint16_t>(paramDb_ReadField(channel_defaultGroup, channel));
    return group < paramDb_RecordCount(table_group) ? paramDb_ReadField(group_group, group) : 0;
}

// A radio that transmits whatever it hears has no use for a probe.
bool isPolite(RadioChannel channel) {
    constexpr uint32_t NEVER_REFUSES = 0, BY_CARRIER = 1, BY_COLOUR_CODE = 5;
    const uint32_t lockout = paramDb_ReadField(channel_busyLockout, channel);
    if (lockout > BY_CARRIER && lockout < BY_COLOUR_CODE) sysErr_Record(137, lockout);
    return lockout != NEVER_REFUSES;
}

template <class Member>
void read(Member& member, ParamField field, uint16_t record, uint32_t factor = 1) {
    member = static_cast<Member>(paramDb_ReadField(field, record) * factor);
}

void readChannel(DmrConvChannelConfig& config, RadioChannel channel) {
    const uint16_t slot = paramDb_ReadField(channel_timeslot2, channel) ? DMR_SLOT_2 : DMR_SLOT_1;
    read(config.channelWord, channelEntry_number, dbGet_EntryOfChannel(channel));
    config.channelWord = (config.channelWord & DMR_CHANNEL_NUMBER) | slot;
    read(config.colourCode, channel_colourCode, channel);
    read(config.directWide, channel_directWide, channel);
    config.txDestination = readDestination(channel);
    config.rxGroups = readGroups(channel);
}

void readProfile(DmrConvChannelConfig& config, uint16_t profile) {
    read(config.gatewayAddress, profile_gateway, profile);
    read(config.talkPermitTone, profile_talkPermitTone, profile);
    read(config.callSetupEnabled, profile_callSetup, profile);
    read(config.inhibitAllowed, profile_inhibitObeyed, profile);
    read(config.uninhibitAllowed, profile_uninhibitObeyed, profile);
    read(config.radioCheckAllowed, profile_checkAnswered, profile);
    read(config.remoteMonitorAllowed, profile_monitorAnswered, profile);
    read(config.callAlertEnabled, profile_alertReceived, profile);
    read(config.statusReceiveEnabled, profile_statusReceived, profile);
    // Nobody would see them, though their senders would read that they have arrived.
    if (paramDb_ReadField(profile_statusList, profile) == 0) config.statusReceiveEnabled = false;
    read(config.statusAckRequested, profile_statusAnswer, profile);
}

void readDmrProfile(DmrConvChannelConfig& config, uint16_t dmr) {
    constexpr uint32_t TENTHS = 100, HUNDREDTHS = 10;
    read(config.ownAddress, dmrProfile_ownUnit, dmr);
    read(config.wakeCount, dmrProfile_wakeCount, dmr);
    read(config.wakeIntervalMs, dmrProfile_wakeEvery, dmr, HUNDREDTHS);
    read(config.probes, dmrProfile_probe, dmr);
    read(config.probeWaitMs, dmrProfile_probeWait, dmr, TENTHS);
    read(config.probeAttempts, dmrProfile_probeRetries, dmr);
    config.probeAttempts++;
    read(config.probeSlots, dmrProfile_probeSlots, dmr);
    read(config.individualHangMs, dmrProfile_individualHangTime, dmr, TENTHS);
    read(config.groupHangMs, dmrProfile_groupHangTime, dmr, TENTHS);
    read(config.voiceHeaders, dmrProfile_voiceHeaders, dmr);
    read(config.emergencyAckEnabled, dmrProfile_emergencyAnswered, dmr);
    read(config.responseTimeoutMs, dmrProfile_answerWait, dmr, TENTHS);
    config.responseTimeoutMs = std::max<uint32_t>(config.responseTimeoutMs, 1);
    read(config.preambleCountData, dmrProfile_preambles, dmr);
    read(config.preambleCountAlt, dmrProfile_preamblesIp, dmr);
    read(config.locationEnabled, dmrProfile_locationOn, dmr);
    read(config.locationParam, dmrProfile_positionFormat, dmr);
    read(config.ipEnabled, dmrProfile_ipOn, dmr);
    config.ipNetIndividual = dbGet_UnitNet(dmr);
    config.ipNetGroup = dbGet_GroupNet(dmr);
    config.ipMaxDatagram = dbGet_LargestPacket(dmr);
    config.ipCompressHeader = dbGet_HasShortHeader(dmr);
    config.ipTexts = {dbGet_PortA(dmr), dbGet_PortIdA(dmr)};
    config.ipLocations = {dbGet_PortB(dmr), dbGet_PortIdB(dmr)};
}

}  // namespace

void dmrConv_LoadChannelConfig(RadioChannel channel, uint16_t profile) {
    DmrConvChannelConfig& config = self.config;
    config = {.channel = channel, .profile = profile};
    readChannel(config, channel);
    readProfile(config, profile);
    readDmrProfile(config, dbGet_Signalling(profile));
    if (!isPolite(channel)) config.probes = false;
}
const DmrConvChannelConfig& dmrConv_GetConfig() { return self.config; }

void dmrConv_BeginConfig(bool isDirect) {
    DmrConvChannelConfig& config = self.config;
    if (config.channel == self.chosen.channel) config.txDestination = self.chosen.destination;
    config.mode = DMR_MODE_REPEATER;
    if (isDirect) config.mode = config.directWide ? DMR_MODE_DIRECT_WIDE : DMR_MODE_DIRECT;
}

void dmrConv_ChooseDestination(RadioChannel channel, uint32_t group) {
    self.chosen = {group != 0 ? channel : RADIO_CHANNEL_NONE, group};
    if (channel != self.config.channel) return;
    self.config.txDestination = group != 0 ? group : readDestination(channel);
}

uint32_t dmrConv_GroupForHelp() {
    const uint32_t group = self.config.txDestination;
    return group != 0 ? group : DMR_ALL_CALL;
}

bool dmrConv_IsDirect() { return self.config.mode != DMR_MODE_REPEATER; }

bool dmrConv_IsInRxGroups(uint32_t address, const DmrReceiveGroups& groups) {
    return std::ranges::count(std::span(groups.addresses, groups.count), address) != 0;
}

bool dmrConv_IsForThisRadio(uint32_t address, bool group) {
    const DmrConvChannelConfig& config = self.config;
    if (!group) return address == config.ownAddress;
    return address == DMR_ALL_CALL || address == config.txDestination ||
           dmrConv_IsInRxGroups(address, config.rxGroups);
}

uint32_t dmrConv_ValidAddress(uint32_t address) {
    return address <= LAST_ORDINARY_ADDRESS || address == DMR_ALL_CALL ? address : 0;
}
