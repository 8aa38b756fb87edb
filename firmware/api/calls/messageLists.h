// What the texts and the statuses of the device API share: a message's states, the channel that it
// goes to, and the list of the last ten that have come.
#pragma once
#include <algorithm>

#include "api/core/apiHandler.h"
#include "pers/channel/scanControl.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"

enum StatusMessageState : uint32_t {
    MESSAGE_NONE,
    MESSAGE_SENDING,
    MESSAGE_DELIVERED,
    MESSAGE_QUEUED,
    MESSAGE_FAILED,
    MESSAGE_RECEIVED,
};
constexpr bool api_IsUnderWay(uint32_t state) {
    return state == MESSAGE_SENDING || state == MESSAGE_QUEUED;
}

// While a scan hears nobody, and the radio would talk where there are no such messages, they go to
// a member that has them: if possible to where they went before.
inline ChannelEntry api_MessageChannel(bool (*has)(ChannelEntry), ChannelEntry present,
                                       ChannelEntry former) {
    const bool isSearching = persScan_IsActive() && !persScan_IsStopped();
    if (present == CHANNEL_OF_SYSTEM || !isSearching || has(present)) return present;
    const auto isMember = [&](ChannelEntry channel) {
        return has(channel) && dbGet_IsMember(persScan_ActiveList(), channel);
    };
    if (former < CHANNEL_OF_SYSTEM && isMember(former)) return former;
    for (uint16_t entry = 1; entry < paramDb_RecordCount(table_channelEntry); entry++) {
        if (isMember(ChannelEntry{entry})) return ChannelEntry{entry};
    }
    return present;
}

template <class Record>
struct ReceivedMessages {  // as they are stored, the oldest first
    static constexpr uint8_t MOST = 10;
    uint8_t count;
    uint8_t unused[3];
    Record records[MOST];

    std::span<Record> all() { return {records, std::min(count, MOST)}; }

    template <class Condition>
    void removeIf(Condition condition) {
        const auto removed = std::ranges::remove_if(all(), condition);
        std::ranges::fill(removed, Record{});
        count = static_cast<uint8_t>(removed.data() - records);
    }
    Record& add() {
        if (count >= MOST) std::shift_left(records, records + MOST, 1);
        count = std::min<uint8_t>(count, MOST - 1) + 1;
        return all().back() = {};
    }
    Record* find(const ApiQuery& query) {
        uint32_t id;
        if (!api_QueryNumber(query, "id=", &id)) return nullptr;
        const auto found = std::ranges::find_if(all(), [=](Record& one) { return one.id == id; });
        return found == all().end() ? nullptr : &*found;
    }

    // Requests for one of them have a row of their own.
    ApiResult list(const ApiQuery& query, api_MessageList& out) {
        if (api_QueryCount(query) > 0)
            return api_Refuse(COAP_BAD_REQUEST, "Message ID not supplied");
        for (const Record& record : all()) out.id[out.id_count++] = record.id;
        return API_DONE;
    }
    ApiResult latest(api_MessageList& out) {
        if (count > 0) out.id[out.id_count++] = all().back().id;
        return API_DONE;
    }
};
