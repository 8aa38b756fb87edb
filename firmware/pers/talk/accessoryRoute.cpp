#include "pers/talk/accessoryRoute.h"

#include "bluetooth/devices/btMenu.h"
#include "cp/speaker/outputProfile.h"
#include "hal/controls/accessory.h"
#include "pers/interface/keyMessages.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"

namespace {

enum AccessoryKind : uint32_t {  // as the settings name them
    ACCESSORY_NONE,
    ACCESSORY_OWN_AUDIO,
    ACCESSORY_SWITCH,
    ACCESSORY_UNKNOWN,
    ACCESSORY_OTHER_ROUTE,
    ACCESSORY_AUTOMATIC,
    ACCESSORY_HEADSET,  // or whatever is there without one
};

struct Choice {
    bool isKnown;
    TalkAudio route;
};

Choice choose(uint32_t kind, bool hasHeadset) {
    switch (kind) {
        case ACCESSORY_NONE:
        case ACCESSORY_SWITCH:
            return {true, AUDIO_OF_RADIO};
        case ACCESSORY_OWN_AUDIO:
            return {true, AUDIO_OF_ACCESSORY};
        case ACCESSORY_OTHER_ROUTE:
            return {true, AUDIO_OF_OTHER};
        case ACCESSORY_HEADSET:
            if (hasHeadset) return {true, AUDIO_OF_HEADSET};
            [[fallthrough]];
        case ACCESSORY_AUTOMATIC:
            if (acc_SlotValue(ACCESSORY_PRESENT) != 0) return {true, AUDIO_OF_ACCESSORY};
            return {true, hasHeadset ? AUDIO_OF_HEADSET : AUDIO_OF_RADIO};
    }
    sysErr_Record(106, kind);
    return {false, AUDIO_OF_RADIO};
}

}  // namespace

void audioAcc_Select() {
    const Choice choice =
        choose(paramDb_ReadField(radio_accessoryKind), btReq_IsBluetoothLinkActive());
    btReq_PostBluetoothState(choice.route == AUDIO_OF_HEADSET);
    if (choice.isKnown) radioSvc_PostApplyMode(choice.route);
    pers_PostRequest1ccb(
        TalkRouteNotice{.source = radioSvc_ProfileOfMode(choice.route), .route = choice.route});
}

void audioAcc_AnnounceFixedRoute() {
    pers_PostRequest1ccb(TalkRouteNotice{.source = TALK_KEY_NONE});
}
