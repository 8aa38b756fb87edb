#include "pers/channel/scanNotices.h"

#include <cstring>

#include "pers/interface/scanMessages.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t NO_RECORD = 0xFFFF;

void setShortName(NameRecord& record, ParamField field, uint16_t index) {
    const auto item = static_cast<uint16_t>(paramDb_ReadField(field, index));
    record.shortName.length = static_cast<uint8_t>(
        item == 0 ? 0 : paramDb_ReadText(listItem_name, item, record.shortName.text));
}

NameRecord nameOfEntry(uint16_t entry) {
    NameRecord record{};
    if (entry == NO_RECORD) return record;
    record.number = paramDb_ReadField(channelEntry_number, entry);
    setShortName(record, channelEntry_name, entry);
    return record;
}

NameRecord nameOfList(uint16_t list) {
    NameRecord record{};
    record.number = paramDb_ReadField(scanList_number, list);
    setShortName(record, scanList_name, list);
    return record;
}

enum ScanScreenKind : uint32_t {  // says whose zone is shown: with the others, the list's
    SCAN_SCREEN_1 = 1,
    SCAN_SCREEN_OF_CHANNEL = 2,
    SCAN_SCREEN_OF_SECOND_CHANNEL = 3,
};

ScanScreenKind screenKindOf(uint16_t list, bool votes) {
    switch (paramDb_ReadField(votes ? scanList_voteScreenKind : scanList_screenKind, list)) {
        case 2:
            return SCAN_SCREEN_OF_CHANNEL;
        case 3:
            return SCAN_SCREEN_1;
        case 4:
            return SCAN_SCREEN_OF_SECOND_CHANNEL;
    }
    return {};
}

NameRecord nameOfZone(const ScanBegins& scan, ScanScreenKind screenKind) {
    ChannelEntry channel = NO_RECORD;
    if (screenKind == SCAN_SCREEN_OF_CHANNEL) channel = scan.entry;
    if (screenKind == SCAN_SCREEN_OF_SECOND_CHANNEL) channel = scan.scanEntry;
    NameRecord zone{};
    char(&text)[sizeof zone.name.text] = zone.name.text;
    if (channel != NO_RECORD) {
        dbGet_ZoneNameOfEntry(channel, text, sizeof text, &zone.number);
    } else {
        dbGet_ZoneNameOfScanList(scan.list, text, sizeof text, &zone.number);
    }
    zone.name.length = static_cast<uint8_t>(strlen(text));
    return zone;
}

void tellScanChannel(const PersMessage& notice, ScanStateKind stateKind, ChannelEntry entry,
                     uint32_t first, uint32_t second, uint16_t value) {
    if (entry == NO_RECORD) return;
    ScanState state{.stateKind = stateKind,
                    .channel = nameOfEntry(entry),
                    .words = {first, second},
                    .value = value};
    char(&zone)[sizeof state.zone.shortName.text] = state.zone.shortName.text;
    dbGet_ZoneNameOfEntry(entry, zone, sizeof zone, &state.zone.number);
    state.zone.shortName.length = static_cast<uint8_t>(strlen(zone));
    pers_PostFor(pers_RequesterOf(notice), state);
}

}  // namespace

void scanNotices_OnBegins(const ScanBegins& notice) {
    const uint16_t list = notice.list;
    const uint32_t listKind = paramDb_ReadField(scanList_kind, list);
    const uint32_t mode = paramDb_ReadField(scanList_mode, list);
    const ScanScreenKind screenKind = screenKindOf(list, listKind != 0);
    pers_PostFor(pers_RequesterOf(notice),
                 ScanDetails{
                     .list = list,
                     .listKind = screenKind,
                     .voting = listKind == 1,
                     .priorities = mode <= 3 ? mode : 0,
                     .option = static_cast<uint8_t>(paramDb_ReadField(scanList_talkOn, list)),
                     .listName = nameOfList(list),
                     .channel = nameOfEntry(notice.entry),
                     .secondChannel = nameOfEntry(notice.scanEntry),
                     .inList = listKind != 1 && mode != 0 && dbGet_IsMember(list, notice.scanEntry),
                     .zone = nameOfZone(notice, screenKind),
                     .flag = paramDb_ReadField(scanList_editable, list) != 0,
                     .byUser = notice.senderHost != 1,
                     .entry = notice.entry,
                 });
}

void scanNotices_OnChannelChosen(const ScanChannelChosen& notice) {
    pers_PostFor(pers_RequesterOf(notice),
                 ScanListMark{.inList = dbGet_IsMember(notice.list, notice.entry)});
}

void scanNotices_OnChannel(const ScanOnChannel& notice) {
    tellScanChannel(notice, SCAN_STATE_STANDS, notice.entry, notice.words[0], notice.words[1],
                    notice.flag);
}

void scanNotices_OnPriorityChannel(const ScanPriorityChannel& notice) {
    tellScanChannel(notice, SCAN_STATE_VOTED, notice.entry, 4, 2, 0);
}

void scanNotices_OnCurrentChannel(const ScanCurrentChannel& notice) {
    tellScanChannel(notice, SCAN_STATE_TALKS_ON, notice.entry, 4, 2, notice.entry);
}

void scanNotices_OnReset(const ScanReset& notice) {
    pers_PostFor(pers_RequesterOf(notice), ScanMemberNotice{.subject = 1, .list = notice.entry});
}
