#include "pers/channel/posDial.h"

#include "pers/core/persEvents.h"
#include "pers/interface/scanMessages.h"
#include "storage/config/dbGet.h"

namespace {

struct Place {
    uint16_t entry;
    uint16_t list;
};
Place find(uint32_t zone, uint32_t number) {
    if (zone > UINT16_MAX || number > UINT16_MAX) return {PARAM_NO_RECORD, PARAM_NO_RECORD};
    const auto z = static_cast<uint16_t>(zone), n = static_cast<uint16_t>(number);
    return {dbGet_Find0704(z, n, true), dbGet_Find1021(z, n)};
}

bool startsByRequest(uint16_t list) {
    return paramDb_ReadField(scanList_kind, list) != SCAN_LIST_KIND_SCAN ||
           paramDb_ReadField(scanList_mode, list) == SCAN_LIST_MODE_BY_NOBODY;
}

}  // namespace

bool posDial_Exists(uint32_t zone, uint32_t number) {
    const Place place = find(zone, number);
    return place.entry != PARAM_NO_RECORD || place.list != PARAM_NO_RECORD;
}

bool posDial_Dial(uint32_t zone, uint32_t number, Requester requester) {
    const Place place = find(zone, number);
    if (place.entry != PARAM_NO_RECORD) {
        if (place.list != PARAM_NO_RECORD) sysErr_Record(104, place.entry, place.list);
        pers_PostMessage2800(place.entry, requester);
        return true;
    }
    if (place.list == PARAM_NO_RECORD || !startsByRequest(place.list)) return false;
    pers_PostMessage1ca9(place.list, requester);
    return true;
}

void pers_PostMessage2800(uint16_t entry, Requester requester) {
    pers_PostFor(requester,
                 ChannelRequest{.entry = entry, .viaScan = 1, .scanValue = PARAM_NO_RECORD});
}

void pers_PostMessage1ca9(uint16_t list, Requester requester) {
    pers_PostFor(requester, ScanRequest{.list = list, .operation = SCAN_REQUEST_START});
}
