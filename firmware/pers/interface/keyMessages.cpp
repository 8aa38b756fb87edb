#include "pers/interface/keyMessages.h"

#include "storage/files/smlogRecords.h"

namespace {

constexpr uint32_t ROUTE_UNKNOWN = 9;

}  // namespace

void pers_PostRequest1c70(Requester requester, TransmitKeyState message) {
    smlog_WriteTest(static_cast<uint8_t>(message.source), static_cast<uint8_t>(message.value),
                    static_cast<uint8_t>(message.state));
    pers_PostFor(requester, message);
}

void pers_PostRequest1ccb(TalkRouteNotice message) {
    if (message.route == ROUTE_UNKNOWN) {
        sysErr_Record(1904, message.source);
        return;
    }
    if (message.route > ROUTE_UNKNOWN) message.route = 1;
    pers_PostFor({baseLib_OwnUnitAddress(), 8}, message);
}
