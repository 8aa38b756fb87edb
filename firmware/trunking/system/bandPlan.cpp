#include "trunking/system/bandPlan.h"

#include <algorithm>
#include <span>

#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "settings/channels.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/profiles.h"
#include "settings/systems.h"
#include "storage/config/paramLinks.h"
#include "trunking/system/huntFlags.h"

namespace {

struct BandRow {
    uint16_t firstChannel;
    uint16_t lastChannel;
    uint32_t rxBase;
    uint32_t txBase;
    uint32_t rxStep;
    uint32_t txStep;
    uint32_t attribute;
    BandMptParams mpt;
    BandDmrParams dmr;
};

constinit struct {
    bool built;
    std::span<BandRow> rows;  // sorted by channel
    BandSystemType type;
    BandMptFlags mptFlags;
    bool dmrFlag;
} self{};

bool hasMpt() { return self.built && (self.type == BAND_TYPE_MPT || self.type == BAND_TYPE_MIXED); }
bool hasDmr() { return self.built && (self.type == BAND_TYPE_DMR || self.type == BAND_TYPE_MIXED); }

std::span<const BandRow> rows() {
    if (!self.built) sysErr_FatalStop();
    return self.rows;
}

// What the settings say nothing of reads as 0.
uint16_t findRecord(std::initializer_list<ParamKey> keys) {
    const uint16_t record = paramDb_FindFirst(keys);
    const ParamKey& last = keys.end()[-1];
    if (record == PARAM_NO_RECORD) sysErr_Record(301, last.field, last.value);
    return record;
}

BandTone readTone(uint16_t record, ParamField kindField, ParamField toneField) {
    const uint32_t kind = paramDb_ReadField(kindField, record);
    if (kind > 1) sysErr_Record(300, kindField, kind);
    if (kind != 1) return {};
    const uint16_t tone = paramDb_ReadField(toneField, record);
    return {.on = true, .value = static_cast<uint16_t>(paramDb_ReadField(ctcssTone_tone, tone))};
}

BandRow readRow(uint8_t system, uint16_t band) {
    const auto of = [band](ParamField field) { return paramDb_ReadField(field, band); };
    BandRow row{.firstChannel = static_cast<uint16_t>(of(trunkBand_firstChannel)),
                .lastChannel = static_cast<uint16_t>(of(trunkBand_lastChannel)),
                .rxBase = of(trunkBand_receiveHz),
                .txBase = of(trunkBand_transmitHz),
                .rxStep = of(trunkBand_receiveStep),
                .txStep = of(trunkBand_transmitStep),
                .attribute = std::min(of(trunkBand_bandwidth), uint32_t{CHANNEL_BANDWIDTH_WIDE})};

    const uint16_t record = findRecord({{trunkBandSignalling_system, system},
                                        {trunkBandSignalling_number, of(trunkBand_signalling)}});
    if (record == PARAM_NO_RECORD) {  // a band without tones, of any colour
        row.dmr.anyColour = true;
        return row;
    }
    if (hasMpt()) {
        row.mpt = {
            .receiveTone = readTone(record, trunkBandSignalling_receiveTone,
                                    trunkBandSignalling_receiveToneOf),
            .transmitTone = readTone(record, trunkBandSignalling_transmitTone,
                                     trunkBandSignalling_transmitToneOf),
            .toneEndsFirst = paramDb_ReadField(trunkBandSignalling_toneEndsFirst, record) != 0,
            .param = paramDb_ReadField(trunkBandSignalling_bandParameter, record)};
    }
    if (hasDmr()) {
        row.dmr.colourCode = paramDb_ReadField(trunkBandSignalling_colourCode, record);
        row.dmr.anyColour = paramDb_ReadField(trunkBandSignalling_anyColour, record);
    }
    return row;
}

const BandRow* rowAt(uint16_t row, int error) {
    if (row < rows().size()) return &self.rows[row];
    sysErr_Record(error, row, self.rows.size());
    return nullptr;
}

template <class Value>
Value get(Value BandRow::*member, uint16_t row, int error) {
    const BandRow* found = rowAt(row, error);
    return found ? found->*member : 0;
}

}  // namespace

void band_Build(uint8_t system) {
    const uint32_t type = paramDb_ReadOr(system_type, findRecord({{system_number, system}}));
    self.type = static_cast<BandSystemType>(std::min<uint32_t>(type, BAND_TYPE_MIXED));
    self.built = true;

    const uint16_t flags = findRecord({{mptFlags_system, system}});
    const auto flag = [flags](ParamField field) { return paramDb_ReadOr(field, flags) != 0; };
    if (hasMpt()) {
        self.mptFlags = {.fixedThresholds = flag(mptFlags_fixedThresholds),
                         .rxSwitch15 = flag(mptFlags_receiverSwitch15),
                         .attenuated = flag(mptFlags_attenuator),
                         .audioLevelFlag = flag(mptFlags_receiverStage),
                         .lateEnd = flag(mptFlags_lateEnd)};
    }
    if (hasDmr()) self.dmrFlag = flag(dmrBand_flag);

    uint16_t first = 0, end = paramDb_RecordCount(trunkBand_system);
    std::span<BandRow> fresh;
    if (paramDb_FindValue(nullptr, trunkBand_system, system, &first, &end)) {
        const size_t count = end - first;
        fresh = {static_cast<BandRow*>(osHeap_Calloc(count, sizeof(BandRow))), count};
    }
    for (BandRow& row : fresh) row = readRow(system, first++);
    std::swap(self.rows, fresh);
    if (!fresh.empty()) osHeap_Free(fresh.data());
}

bool hunt_FindChannelBand(uint16_t channel, uint16_t* row) {
    const auto all = rows();
    const auto found = std::ranges::lower_bound(all, channel, {}, &BandRow::lastChannel);
    *row = found - all.begin();
    return found != all.end() && channel >= found->firstChannel;
}

bool hunt_IsChannelInBandPlan(uint16_t key) {
    uint16_t row;
    return hunt_FindChannelBand(hunt_ChannelOf(key), &row);
}

bool hunt_ChannelToFrequencies(uint16_t channel, BandFrequencies* frequencies) {
    constexpr uint32_t NO_ATTRIBUTE = 2;
    *frequencies = {.attribute = NO_ATTRIBUTE};
    uint16_t place;
    if (!hunt_FindChannelBand(channel, &place)) {
        sysErr_Record(573, channel);
        return false;
    }
    const BandRow& row = self.rows[place];
    const uint32_t steps = channel - row.firstChannel;
    *frequencies = {.rxHz = row.rxBase + steps * row.rxStep,
                    .txHz = row.txBase + steps * row.txStep,
                    .attribute = row.attribute};
    return true;
}

uint16_t hunt_NextBandChannel(uint16_t key) {
    const auto all = rows();
    if (all.empty()) return 0;
    uint16_t channel = hunt_ChannelOf(key), row;
    if (channel == 0 || !hunt_FindChannelBand(channel, &row)) {
        row = baseLib_RandomRange(0, all.size() - 1);
        channel = baseLib_RandomRange(all[row].firstChannel, all[row].lastChannel);
    }
    if (channel < all[row].lastChannel) return channel + 1;
    const uint16_t next = all[(row + 1) % all.size()].firstChannel;
    if (next == 0 && channel == 0) sysErr_Record(1461);
    return next;
}

uint16_t band_GetFirstChannel(uint16_t row) { return get(&BandRow::firstChannel, row, 467); }
uint32_t band_GetRxBase(uint16_t row) { return get(&BandRow::rxBase, row, 494); }
uint32_t band_GetTxBase(uint16_t row) { return get(&BandRow::txBase, row, 508); }
uint32_t band_GetRxStep(uint16_t row) { return get(&BandRow::rxStep, row, 536); }
uint32_t band_GetTxStep(uint16_t row) { return get(&BandRow::txStep, row, 522); }
uint32_t band_GetAttribute(uint16_t row) { return get(&BandRow::attribute, row, 550); }

const BandMptParams* band_GetMptParams(uint16_t row) {
    const BandRow* found = rowAt(row, 377);
    return found && hasMpt() ? &found->mpt : nullptr;
}
const BandDmrParams* band_GetDmrParams(uint16_t row) {
    const BandRow* found = rowAt(row, 412);
    return found && hasDmr() ? &found->dmr : nullptr;
}
const BandMptFlags* band_GetMptFlags() { return hasMpt() ? &self.mptFlags : nullptr; }
const bool* band_GetDmrFlagPtr() { return hasDmr() ? &self.dmrFlag : nullptr; }

bool hunt_GetBandDmrFlag() {
    if (!hasDmr()) sysErr_FatalStop(self.type);
    return self.dmrFlag;
}

BandSystemType band_GetSystemType() {
    if (!self.built) sysErr_FatalStop();
    return self.type;
}

HuntSystemKind hunt_GetSystemKind() {
    if (hasMpt()) return hasDmr() ? HUNT_SYSTEM_MIXED : HUNT_SYSTEM_MPT;
    if (hasDmr()) return HUNT_SYSTEM_DMR;
    sysErr_Record(self.built ? 1397 : 1381, self.type);
    return HUNT_SYSTEM_NONE;
}
