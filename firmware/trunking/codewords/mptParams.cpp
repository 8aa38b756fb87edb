#include "trunking/codewords/mptParams.h"

#include <iterator>

#include "platform/sysErr.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr int ERROR_NO_SUCH_CATEGORY = 1;

// The labels of an identity that serve a user of category A, B, C or D; bit n is label n. Labels 0
// and 1 serve all, 2 and 3 two categories each, the last four a single one.
constexpr uint8_t labelsOfCategory[] = {0b0001'0111, 0b0010'0111, 0b0100'1011, 0b1000'1011};

constinit struct { MptSystemParams params; } self{};

ParamRun recordsOf(ParamField systemKey) {
    return paramDb_FindRun({{systemKey, mpt_SystemParams().systemIndex}});
}

// Reads the one record that the system has in a table.
struct Record {
    uint16_t number;

    Record(ParamField systemKey, uint8_t systemIndex)
        : number(paramDb_FindFirst({{systemKey, systemIndex}})) {
        if (number == PARAM_NO_RECORD) sysErr_Record(28, systemKey, systemIndex);
    }
    uint8_t byte(ParamField field) const { return static_cast<uint8_t>(word(field)); }
    uint16_t word(ParamField field) const {
        return static_cast<uint16_t>(paramDb_ReadOr(field, number));
    }
    bool flag(ParamField field) const { return word(field) != 0; }
};

uint8_t checkedCategory(uint8_t category) {
    if (category < std::size(labelsOfCategory)) return category;
    sysErr_Record(ERROR_NO_SUCH_CATEGORY, category);
    return 0;
}

}  // namespace

void mpt_LoadSystemParams(uint8_t systemIndex) {
    const Record hunting(hunting_system, systemIndex);
    const Record& air = hunting;  // mptAir has no key of its own
    const Record options(huntingOptions_system, systemIndex);
    const Record numbering(numbering_system, systemIndex);
    const Record unit(ownUnit_system, systemIndex);
    const Record data(dataOptions_system, systemIndex);
    const Record permissions(permissions_system, systemIndex);
    self.params = {
        .systemIndex = systemIndex,
        .loaded = true,
        .identityForm = air.byte(mptAir_identityForm),
        .areaBits = air.byte(mptAir_areaBits),
        .zoneBits = air.byte(mptAir_zoneBits),
        .siteBits = air.byte(mptAir_siteBits),
        .systemType = checkedCategory(unit.byte(ownUnit_labelClass)),
        .homeZone = unit.word(ownUnit_homeZone),
        .registerInfo = air.word(mptAir_registerInfo),
        .leavesForeign = options.flag(huntingOptions_leavesForeign),
        .acceptThresholdBcast = options.flag(huntingOptions_takesLevels),
        .syncWord = air.word(mptAir_syncWord),
        .dataSyncWord = data.word(dataOptions_syncWord),
        .dataPreamble = data.byte(dataOptions_preamble),
        .dataHangover = data.byte(dataOptions_hangover),
        .alohaWait = hunting.byte(hunting_alohaWait),
        .requestRepeats = hunting.byte(hunting_requestTries),
        .callRequestRepeats = hunting.byte(hunting_callTries),
        .answerSeconds = hunting.byte(hunting_askSeconds),
        .memoryMinutes = hunting.byte(hunting_memoryMinutes),
        .statusTimeout = hunting.byte(hunting_answerSeconds),
        .callAnswerSeconds = hunting.byte(hunting_callAnswer),
        .answersAvailability = numbering.byte(numbering_groupByRadioCheck),
        .keepsWaiting = permissions.flag(permissions_keepsWaiting),
        .substituteCode = permissions.byte(permissions_secondGrantWait),
        .specialStatus = data.byte(dataOptions_specialStatusValue),
        .keyUpMessages = air.byte(mptAir_keyUpMessages),
        .releaseMessages = air.byte(mptAir_releaseMessages),
        .disconnectsOfCalled = hunting.byte(hunting_disconnectsOfCalled),
        .disconnectsOfCaller = hunting.byte(hunting_disconnectsOfCaller),
        .maintSeconds = hunting.byte(hunting_maintenanceEvery),
        .talkSeconds = hunting.word(hunting_talk),
        .dataCalls = data.flag(dataOptions_dataCalls),
        .dataRetries = data.byte(dataOptions_retries),
        .dataAnswerMs = data.word(dataOptions_answerMs),
        .dataAgainMs = data.word(dataOptions_againMs),
        .groupArrivalSeconds = data.byte(dataOptions_groupArrivalSeconds),
        .sendSupervisionSeconds = data.byte(dataOptions_superviseSendSeconds),
    };
}

void mpt_FreeSystemParams() { self.params.loaded = false; }

const MptSystemParams& mpt_SystemParams() {
    if (!self.params.loaded) sysErr_FatalStop();
    return self.params;
}

bool mpt_SystemTypeAllows(uint8_t label) {
    return labelsOfCategory[mpt_GetSystemType()] >> label & 1;
}

bool mpt_IsAllowedNetwork(uint16_t network) {
    const ParamRun records = recordsOf(mptNetwork_system);
    for (uint16_t record = records.first; record < records.end; record++) {
        if (paramDb_ReadField(mptNetwork_network, record) == network) return true;
    }
    return false;
}

bool mpt_HasAcquisitionList() {
    return paramDb_FindFirst({{mptAllowed_system, mpt_SystemParams().systemIndex}}) !=
           PARAM_NO_RECORD;
}

bool mpt_IsInAcquisitionList(uint16_t value, MptAcquisitionKind acquisitionKind) {
    const ParamRun records = recordsOf(mptAllowed_system);
    for (uint16_t record = records.first; record < records.end; record++) {
        if (paramDb_ReadField(mptAllowed_kind, record) == acquisitionKind &&
            paramDb_ReadField(mptAllowed_value, record) == value) {
            return true;
        }
    }
    return false;
}

uint16_t mpt_PreferredSiteCount() {
    const ParamRun records = recordsOf(mptPreferred_system);
    return static_cast<uint16_t>(records.end - records.first);
}

MptPreferredSites mpt_PreferredSite(uint16_t n) {
    const auto record = static_cast<uint16_t>(recordsOf(mptPreferred_system).first + n);
    return {.value = static_cast<uint16_t>(paramDb_ReadField(mptPreferred_value, record)),
            .position = static_cast<uint8_t>(paramDb_ReadField(mptPreferred_bits, record)),
            .priority = static_cast<uint8_t>(paramDb_ReadField(mptPreferred_priority, record))};
}

uint8_t mpt_GrantSlots() {
    const uint8_t slots = mpt_SystemParams().substituteCode;
    return slots <= 2 ? static_cast<uint8_t>(2 * slots) : 0;
}
