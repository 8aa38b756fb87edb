#include "dmr/control/dmrTrunkCfg.h"

#include <algorithm>
#include <string_view>

#include "dmr/control/dmrSys.h"
#include "platform/BaseLibrary/textCodec.h"
#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "settings/dmrSystems.h"
#include "settings/systems.h"
#include "storage/config/paramLinks.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntRecord.h"

namespace {

struct Network {
    uint8_t model;
    uint16_t network;
    uint8_t areaBits;
    uint8_t partitions;
    uint8_t siteList;
};

struct Access {
    uint8_t emergencyTries, otherTries;
    uint8_t registerSeconds, serviceSeconds, callSeconds;
    uint16_t refusedSeconds;
    uint8_t registerHours;
    bool stunChallenged, stunAccepted;
    bool sendsGroups;
    bool hasKey;
    uint8_t key[DMR_AUTH_KEY_SIZE];
    char derivationText[41];
};
struct Calls {
    uint8_t clearRepeats, clearRepeatsOwn;
    uint8_t talkSeconds;
    uint8_t voiceHeaders;
    bool keysOverOthers[4];  // by DmrPttCall
    bool ambientListening, keepsDigits, talkPermit;
    bool interrupts;
    uint8_t interruptSeconds;
    uint8_t statusA, statusB;
    bool probe;
    uint16_t probeWait, probeSlots;
    uint8_t probeRetries;
    uint8_t aliasFormat;
    char alias[DMR_ALIAS_SIZE];
};
struct Data {
    bool hasAddress;
    std::array<uint8_t, 4> address;
    uint8_t reportMode;
    bool positionInHeader;
    uint8_t positionParameter;
    bool positions;
};

constinit struct {
    bool loaded;
    Access access;
    Calls calls;
    Data data;
    std::span<Network> networks;
} self{};

struct Reader {  // of one record; a setting has the width of its variable
    uint16_t record;

    template <class Setting>
    void operator()(Setting& setting, ParamField field) const {
        setting = static_cast<Setting>(paramDb_ReadField(field, record));
    }
};
Reader readerOf(ParamField systemKey) { return {hunt_FindSystemTableRecord(systemKey, 0)}; }

void loadAccess(Access& access, Reader read, uint8_t systemIndex) {
    read(access.emergencyTries, dmrAccess_emergencyTries);
    read(access.otherTries, dmrAccess_otherTries);
    read(access.registerSeconds, dmrAccess_registerSeconds);
    read(access.serviceSeconds, dmrAccess_serviceSeconds);
    read(access.callSeconds, dmrAccess_callSeconds);
    read(access.refusedSeconds, dmrAccess_refusedSeconds);
    read(access.registerHours, dmrAccess_registerHours);
    read(access.stunChallenged, dmrAccess_stunChallenged);
    read(access.stunAccepted, dmrAccess_stunAccepted);
    access.hasKey = dmrConv_GetAuthKey(access.key, systemIndex);
    paramDb_ReadText(dmrCalls_derivationText, read.record, access.derivationText);
    const uint16_t numbering = readerOf(numbering_system).record;
    access.sendsGroups = paramDb_ReadField(numbering_groupsAfterRebuild, numbering) ||
                         paramDb_ReadField(numbering_groupsAfterChange, numbering) ||
                         paramDb_ReadField(numbering_groupsAfterAll, numbering);
}

void loadCalls(Calls& calls, Reader read) {
    read(calls.clearRepeats, dmrAccess_clearRepeats);
    read(calls.clearRepeatsOwn, dmrAccess_clearRepeatsOwn);
    read(calls.talkSeconds, dmrAccess_talkSeconds);
    read(calls.voiceHeaders, dmrSpeech_voiceHeaders);
    read(calls.keysOverOthers[DMR_PTT_INDIVIDUAL], dmrCalls_individualKeyMode);
    read(calls.keysOverOthers[DMR_PTT_GROUP], dmrCalls_groupKeyMode);
    read(calls.keysOverOthers[DMR_PTT_EMERGENCY], dmrCalls_emergencyKeyMode);
    read(calls.keysOverOthers[DMR_PTT_GATEWAY], dmrCalls_gatewayKeyMode);
    read(calls.ambientListening, dmrCalls_ambientListening);
    read(calls.keepsDigits, dmrCalls_keepsDigits);
    read(calls.talkPermit, dmrCalls_talkPermit);
    read(calls.interrupts, dmrCalls_interrupts);
    read(calls.interruptSeconds, dmrCalls_interruptSeconds);
    read(calls.statusA, dmrCalls_reservedStatusA);
    read(calls.statusB, dmrCalls_reservedStatusB);
    read(calls.probe, dmrCalls_probe);
    read(calls.probeWait, dmrCalls_probeWait);
    read(calls.probeRetries, dmrCalls_probeRetries);
    read(calls.probeSlots, dmrCalls_probeSlots);
    const Reader readUnit = readerOf(ownUnit_system);
    readUnit(calls.aliasFormat, ownUnit_nameFormat);
    paramDb_ReadText(ownUnit_sentName, readUnit.record, calls.alias);
}

void loadData(Data& data, Reader read) {
    read(data.hasAddress, dmrData_ipOn);
    if (data.hasAddress)
        paramDb_ReadArray(dmrData_address, read.record, std::span<uint8_t>(data.address));
    read(data.reportMode, dmrData_reportMode);
    read(data.positionInHeader, dmrData_positionInHeader);
    read(data.positionParameter, dmrData_positionParameter);
    read(data.positions, dmrCalls_positions);
}

void loadNetworks() {
    const uint16_t count = hunt_CountSystemTableRecords(dmrNetwork_system);
    if (count == 0) return;
    self.networks = {static_cast<Network*>(osHeap_Calloc(count, sizeof(Network))), count};
    for (uint16_t i = 0; i < count; i++) {
        const Reader read{hunt_FindSystemTableRecord(dmrNetwork_system, i)};
        Network& network = self.networks[i];
        read(network.model, dmrNetwork_model);
        read(network.network, dmrNetwork_network);
        read(network.areaBits, dmrNetwork_identityValue);
        read(network.partitions, dmrNetwork_partitions);
        read(network.siteList, dmrNetwork_siteList);
    }
}

const Network* dmrTrunkCfg_FindNetwork(uint16_t systemCode) {
    if (!self.loaded) sysErr_Record(312, systemCode);
    const DmrSystemCode code = dmrSys_DecodeSystemCode(systemCode);
    for (const Network& network : self.networks) {
        if (network.model == code.model && network.network == code.net) return &network;
    }
    return nullptr;
}

ParamRun sitesOf(const Network& network, ParamField listKey) {
    return paramDb_FindRun({{listKey, network.siteList}});
}

const BandDmrParams* bandOf(uint16_t channelWord, int errorCode) {
    uint16_t row = 0;
    if (hunt_FindChannelBand(channelWord & DMR_CHANNEL_NUMBER, &row)) return band_GetDmrParams(row);
    sysErr_Record(errorCode, channelWord);
    return nullptr;
}

}  // namespace

void dmrTrunkCfg_Load(uint8_t systemIndex) {
    if (self.loaded) return;
    self = {};
    hunt_SelectSystemIndex(systemIndex);
    const Reader read = readerOf(dmrAccess_system);  // the other tables of DMR run beside this one
    loadAccess(self.access, read, systemIndex);
    loadCalls(self.calls, read);
    loadData(self.data, read);
    loadNetworks();
    self.loaded = true;
}

void dmrTrunkCfg_Unload() {
    osHeap_Free(self.networks.data());
    self.networks = {};
    self.loaded = false;
}

// --- Requests and registration

uint8_t dmrTrunkCfg_EmergencyTries() { return self.access.emergencyTries; }
uint8_t dmrTrunkCfg_OtherTries() { return self.access.otherTries; }
uint8_t dmrTrunkCfg_RegistrationSeconds() { return self.access.registerSeconds; }
uint16_t dmrTrunkCfg_RefusedSiteSeconds() { return self.access.refusedSeconds; }
uint8_t dmrTrunkCfg_AnswerSeconds() { return self.access.serviceSeconds; }
uint8_t dmrTrunkCfg_CallAnswerSeconds() { return self.access.callSeconds; }
bool dmrTrunkCfg_SiteMustProveItself() { return self.access.stunChallenged; }
bool dmrTrunkCfg_ObeysStun() { return self.access.stunAccepted; }
uint8_t dmrTrunkCfg_RegisterEveryHours() { return self.access.registerHours; }
bool dmrTrunkCfg_AuthRecord(std::span<uint8_t, DMR_AUTH_KEY_SIZE> key) {
    if (self.access.hasKey) std::ranges::copy(self.access.key, key.begin());
    return self.access.hasKey;
}
const char* dmrTrunkCfg_DerivationText() { return self.access.derivationText; }
bool dmrTrunkCfg_IdentityOption() { return hunt_SendsGroups() != 0 || self.access.sendsGroups; }

// --- Calls

uint8_t dmrTrunkCfg_DisconnectRepeats() { return self.calls.clearRepeats; }
uint8_t dmrTrunkCfg_DisconnectRepeatsOwn() { return self.calls.clearRepeatsOwn; }
uint8_t dmrTrunkCfg_TxTimeLimitS() { return self.calls.talkSeconds; }
uint16_t dmrTrunkCfg_VoiceHeaders() { return self.calls.voiceHeaders; }
bool dmrTrunkCfg_AnswersByItself() { return self.calls.ambientListening; }
bool dmrTrunkCfg_DigitsMayBeLeftOut() { return !self.calls.keepsDigits; }
bool dmrTrunkCfg_TxConfirmRequired() { return self.calls.talkPermit; }
bool dmrTrunkCfg_InterruptEnabled() {
    return self.calls.interrupts && self.calls.interruptSeconds != 0;
}
uint32_t dmrTrunkCfg_InterruptTimeMs() { return self.calls.interruptSeconds * 1000u; }
uint8_t dmrTrunkCfg_StatusA() { return self.calls.statusA; }
uint8_t dmrTrunkCfg_StatusB() { return self.calls.statusB; }

DmrPttMode dmrTrunkCfg_PttMode(DmrPttCall call) {
    const bool probesFirst = self.calls.probe && call != DMR_PTT_GATEWAY;
    return self.calls.keysOverOthers[call] && !probesFirst ? DMR_PTT_IMPOLITE : DMR_PTT_POLITE;
}

bool dmrTrunkCfg_AccessEnabled() { return self.calls.probe; }
uint16_t dmrTrunkCfg_AccessResponseMs() {
    return static_cast<uint16_t>(std::min(self.calls.probeWait * 100, UINT16_MAX));
}
uint8_t dmrTrunkCfg_AccessAttempts() {
    return static_cast<uint8_t>(std::min(self.calls.probeRetries + 1, UINT8_MAX));
}
uint16_t dmrTrunkCfg_AccessBackoff() { return self.calls.probeSlots; }

bool dmrTrunkCfg_AliasPresent() { return self.calls.alias[0] != '\0'; }
void dmrTrunkCfg_CopyAlias(std::span<char> out) {
    const SchedulerLock lock;
    baseLib_StrlcpyUtf8(out.data(), self.calls.alias, out.size());
}
void dmrTrunkCfg_SetAlias(const char* text) {
    const SchedulerLock lock;
    baseLib_StrlcpyUtf8(self.calls.alias, text, sizeof self.calls.alias);
}
uint8_t dmrTrunkCfg_AliasFormat() { return self.calls.aliasFormat; }

// --- Data and positions

bool dmrTrunkCfg_HasDataAddress() { return self.data.hasAddress; }
std::array<uint8_t, 4> dmrTrunkCfg_DataAddress() { return self.data.address; }
uint8_t dmrTrunkCfg_UdtFormatSelect() { return self.data.reportMode; }
bool dmrTrunkCfg_PositionInHeader() { return self.data.positionInHeader; }
uint8_t dmrTrunkCfg_PositionParam() { return self.data.positionParameter; }
bool dmrTrunkCfg_LocationEnabled() { return self.data.positions; }

// --- Networks and sites

bool dmrTrunkCfg_IsKnownNetwork(uint16_t systemCode) { return dmrTrunkCfg_FindNetwork(systemCode); }

uint8_t dmrTrunkCfg_NetworkValueA(uint16_t systemCode) {
    const Network* network = dmrTrunkCfg_FindNetwork(systemCode);
    return network ? network->areaBits : 0;
}
uint8_t dmrTrunkCfg_NetworkValueB(uint16_t systemCode) {
    const Network* network = dmrTrunkCfg_FindNetwork(systemCode);
    return network ? network->partitions : 0;
}

bool dmrTrunkCfg_IsSiteAllowed(uint16_t systemCode) {
    const Network* network = dmrTrunkCfg_FindNetwork(systemCode);
    if (!network) return false;
    const DmrSystemCode code = dmrSys_DecodeSystemCode(systemCode);
    const uint16_t area = dmrSys_ReduceToSiteWidth(systemCode, code.site, code.siteBits);
    const auto [first, end] = sitesOf(*network, dmrSite_list);
    for (uint16_t record = first; record < end; record++) {
        const uint16_t site = paramDb_ReadField(dmrSite_reduced, record) ? area : code.site;
        if (site == paramDb_ReadField(dmrSite_site, record)) return true;
    }
    return first == end;
}

uint8_t dmrTrunkCfg_SitePriority(uint16_t systemCode) {
    const Network* network = dmrTrunkCfg_FindNetwork(systemCode);
    if (!network) return 0;
    const DmrSystemCode code = dmrSys_DecodeSystemCode(systemCode);
    const auto [first, end] = sitesOf(*network, dmrSitePriority_list);
    uint32_t priority = 0;
    for (uint16_t record = first; record < end; record++) {
        const auto bits = static_cast<uint16_t>(paramDb_ReadField(dmrSitePriority_bits, record));
        const uint16_t site = dmrSys_SiteHighBits(code.site, code.model, bits);
        if (site != paramDb_ReadField(dmrSitePriority_site, record)) continue;
        priority = std::max(priority, paramDb_ReadField(dmrSitePriority_priority, record));
    }
    return static_cast<uint8_t>(priority);
}

uint16_t dmrTrunkCfg_BandWord(uint16_t channelWord) {
    const BandDmrParams* band = bandOf(channelWord, 246);
    return band ? band->colourCode : 0;
}
bool dmrTrunkCfg_BandByte(uint16_t channelWord) {
    const BandDmrParams* band = bandOf(channelWord, 266);
    return !band || band->anyColour;
}
