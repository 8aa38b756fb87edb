#include "sim/testing/scanScene.h"

#include <gtest/gtest.h>

#include "pers/interface/callMessages.h"
#include "pers/interface/scanMessages.h"
#include "settings/channels.h"
#include "settings/directory.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/signalling.h"
#include "settings/zones.h"
#include "sim/air/air.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/sim.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetUser.h"
#include "storage/config/dbGet.h"

namespace {

AirMessage carrierOn(SceneChannel channel, AirModulation modulation) {
    constexpr uint32_t FIRST_SENDER = AIR_TEST_CARRIER | 0x1000;
    AirMessage message = air_Message(AIR_CARRIER);
    message.sender = FIRST_SENDER + channel;
    message.hz = paramDb_ReadField(channel_receiveHz, dbGet_ChannelOfEntry(ChannelEntry{channel}));
    message.carrier = {.modulation = modulation};
    return message;
}

std::string nameOf(ParamField frequency, uint32_t hz) {
    for (uint16_t record = 1; record < paramDb_RecordCount(table_channelEntry); record++) {
        const ChannelEntry entry{record};
        if (!air_IsNear(paramDb_ReadField(frequency, dbGet_ChannelOfEntry(entry)), hz)) continue;
        char name[40];
        dbGet_EntryName(entry, name, sizeof name);
        return name;
    }
    return std::to_string(hz) + " Hz";
}

}  // namespace

uint16_t scene_SetMembers(Personality& pages, SceneList list,
                          const std::vector<uint16_t>& members) {
    const size_t first = pages.records.at(table_scanMember).size();
    const size_t count = members.size();
    for (size_t i = 0; i < count; i++) {
        pages.set(scanMember_entry, first + i, 0, members[i] & ~SCENE_INNER_LIST);
        pages.set(scanMember_isList, first + i, 0, members[i] >= SCENE_INNER_LIST);
        pages.set(scanMember_next, first + i, 0, first + (i + 1) % count);
        pages.set(scanMember_previous, first + i, 0, first + (i + count - 1) % count);
    }
    pages.set(scanList_firstMember, list, 0, first);
    return first;
}

void scene_SetPriority(Personality& pages, SceneList list, uint16_t channel) {
    pages.set(scanList_priority1, list, 0, SCAN_LIST_PRIORITY1_FIXED);
    pages.set(scanList_priorityChannel1, list, 0, channel);
}

void scene_StartScan(SceneList list) {
    pers_PostFor(REQUESTER_UI, ScanRequest{.list = list, .operation = SCAN_REQUEST_START});
}

void scene_OpenByToneBurst(Personality& pages, uint32_t channel) {
    pages.set(channel_toneBurstGate, channel, 0, 1);
    const std::pair<uint32_t, uint32_t> settings[] = {
        {toneBurst_key, 1},           {toneBurst_sendHz, 17500},   {toneBurst_lowestHz, 17300},
        {toneBurst_highestHz, 17700}, {toneBurst_mixingHz, 15000}, {toneBurst_sendMs, 500},
        {toneBurst_holdMs, 300},      {toneBurst_leadMs, 100}};
    for (const auto& [field, value] : settings) pages.set(field, 0, 0, value);
}

void scene_AddStoredCall(Personality& pages) {
    pages.set(dtmf_numberList, 0, 0, 1);
    pages.set(dtmfStatus_key, 0, 0, 1);
    pages.set(dtmfStatus_target, 0, 0, SCENE_TELEPHONE);
    for (uint32_t digit = 1; const uint32_t digits : {dtmfStatus_digitsStatus,    // connect
                                                      dtmfStatus_digitsBefore,    // dial
                                                      dtmfStatus_digitsAfter}) {  // disconnect
        for (uint32_t i = 0; i < 3; i++) pages.set(digits, 0, i, digit);
        digit++;
    }
}

void scene_CallFromContacts(Personality& pages, uint16_t entry, uint16_t channel,
                            ParamPresetSends sends, uint32_t operation) {
    pages.set(entry_preset, entry, 0, entry);
    pages.set(preset_channel, entry, 0, channel);
    pages.set(preset_sends, entry, 0, sends);
    pages.set(preset_operation, entry, 0, operation);
}

void scene_SendStoredCall(SceneChannel channel) {
    pers_Post(StoredSendRequest{.channel = ChannelEntry{channel},
                                .subject = SEND_STORED_CALL,
                                .source = CALL_OF_PROFILE,
                                .place = SCENE_TELEPHONE,
                                .level = 100});
}

void scene_Carrier(SceneChannel channel, int dbm, uint16_t tone) {
    AirMessage message = carrierOn(channel, AIR_ANALOG);
    message.level = static_cast<uint16_t>(10 * dbm);
    message.carrier.subAudible = tone != 0 ? SUB_AUDIBLE_TONE : SUB_AUDIBLE_NONE;
    message.carrier.subAudibleValue = tone;
    air_Send(message);
}

void scene_Silence(SceneChannel channel) { air_Send(carrierOn(channel, AIR_SILENCE)); }

void scene_HearInScan(SceneList list, SceneChannel channel) {
    scene_StartScan(list);
    sim_RunFor(1000);
    scene_Carrier(channel, -70, SCENE_TONE);
    sim_RunFor(3000);
    scene_Silence(channel);
}

std::string scene_Heard() {
    const bool isOpen = audioPage_Text().ends_with("MHz\n");
    return isOpen ? nameOf(channel_receiveHz, rfBlock_OnAir().receiveHz) : "nothing";
}

std::string scene_Transmits() {
    const RfOnAir now = rfBlock_OnAir();
    return now.keyed ? nameOf(channel_transmitHz, now.transmitHz) : "nothing";
}

void scene_GoesOnCalling(const char* channel, uint32_t losesSupplyMs,
                         const std::function<void()>& callForHelp) {
    eachStart_Run([&] {
        if (fleetUser_NowMs() < losesSupplyMs) {
            callForHelp();
            sim_RunUntil(losesSupplyMs);
            EXPECT_EQ(scene_Transmits(), channel);
            panel_Do("cut");
        }
        sim_RunFor(2000);
        EXPECT_EQ(scene_Transmits(), channel);
    });
}
