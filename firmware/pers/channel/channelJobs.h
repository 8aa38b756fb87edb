// Services: jobs of PERS that may need the channel, one after the other. The more important ones go
// first, and one may run on top of another. Whoever starts a service gives its handlers; an
// indication, which anybody may raise, ends the service that accepts it. In the task PERS.
#pragma once
#include "pers/interface/persMessage.h"
#include "storage/config/channelNumbers.h"

enum ServiceKind : uint8_t {
    SERVICE_NONE,
    SERVICE_PLAIN = 1,
    SERVICE_STATUS = 2,
    SERVICE_TEXT = 4,
    SERVICE_POSITION_ASKED_FOR,  // these five: position reports
    SERVICE_POSITION_PERIODIC,
    SERVICE_POSITION_WITH_SPEECH,
    SERVICE_POSITION_EMERGENCY,
    SERVICE_POSITION_EMERGENCY_REPEATED,
    SERVICE_SERIAL_MESSAGE,
    SERVICE_DMR_ALERT,
    SERVICE_DMR_CHECK = 13,
    SERVICE_DMR_MONITOR,
    SERVICE_DMR_INHIBIT,
    SERVICE_DMR_UNINHIBIT,
    SERVICE_DMR_CALL,
    SERVICE_DMR_LINK_CALL,
    SERVICE_DMR_OTHER_CALL,
    SERVICE_CALL_STORED = 21,  // to 30: those of callRequests
    SERVICE_CALL_OF_CHANNEL,
    SERVICE_CALL_CLOSING,
    SERVICE_CALL_BURST,
    SERVICE_CALL_DIALLED,
    SERVICE_CALL_TEXT,
    SERVICE_CALL_DISABLED,
    SERVICE_CALL_LIVE,
    SERVICE_CALL_DEFINED,
    SERVICE_CALL_EMERGENCY,
    SERVICE_EMERGENCY_CHANNEL = 31,
    SERVICE_SHORT_TRANSMISSION = 32,
    SERVICE_TONES = 33,
    SERVICE_OTHER_TONES = 34,
    SERVICE_TALK_KEY = 35,
    SERVICE_RECEIVED_FIRST = 36,  // to this unit; up to 39 by ReceivedSubKind
    SERVICE_RECEIVED_TO_GROUP,
    SERVICE_RECEIVED_TO_ALL,
    SERVICE_RECEIVED_PRIORITY,
    SERVICE_RECEIVED_EMERGENCY,
    SERVICE_RECEIVED_ALARM,
    SERVICE_RECEIVED_LAST,  // an alert
    SERVICE_CALLER_SHOWN = 43,
    SERVICE_USER_CHANNEL = 44,
    SERVICE_SCAN = 45,
    SERVICE_SCAN_END = 46,
    SERVICE_RECEIVED_OTHER = 47,
    SERVICE_KINDS,
};

// What has happened, told to the service that runs.
enum Indication : uint32_t {
    INDICATION_NONE,
    INDICATION_TALK_OVER,
    INDICATION_DMR_CALL_OVER,
    INDICATION_STATUS_OVER,
    INDICATION_STATUS_SENT,
    INDICATION_CALL_TYPE_REFUSED,
    INDICATION_CALL_TYPE_FAILED,
    INDICATION_CALL_TYPE_DONE,
    INDICATION_DATA_FAILED,  // a position report
    INDICATION_DATA_SENT,
    INDICATION_TEXT_OVER,
    INDICATION_SESSION_DONE,
    INDICATION_SESSION_RELEASED,
    INDICATION_CALL_HANDLED,
    INDICATION_LOCK_FREE,  // the request lock
    INDICATION_MAKE_WAY,   // for a newcomer
    INDICATION_KEY_CALL_OVER,
    INDICATION_CALL_ENDED,
    INDICATION_CALLER_SHOWN,
    INDICATION_EMERGENCY_OVER,
    INDICATION_TONES_FAILED,
    INDICATION_LIVE_TONE_OVER,
    INDICATION_TX_OFF,
    INDICATION_ON_CHANNEL,
    INDICATION_START_FAILED = 25,
    INDICATION_CHANNEL_TAKEN,
    INDICATION_SCAN_DONE,
    INDICATION_TONE_JOB_MOVED_ON,
    INDICATIONS,
};
enum IndicationAnswer : uint8_t {
    INDICATION_IGNORED,
    INDICATION_ACCEPTED,
    INDICATION_ACCEPTED_BY_ALL,  // the service below hears of it too
};
enum ArbitrateAnswer : uint8_t {
    ARBITRATE_YIELD,
    ARBITRATE_WAIT,  // the newcomer does
    ARBITRATE_NEST,  // the newcomer runs on top
    ARBITRATE_REJECT,
};
struct ServiceHandlers {  // each may be null
    void (*start)(void* data);
    void (*end)(Requester requester, void* data, uint32_t result);
    IndicationAnswer (*filter)(Indication indication, void* data);
    ArbitrateAnswer (*arbitrate)(bool forNewcomer, ServiceKind newcomer, void* data);
    void (*rejected)(Requester requester, void* data);  // it has never run
    bool (*releaseData)(void* data);                    // false: the owner keeps the data
    void (*onIndication)(void* data);
    bool (*query)(void* data, ChannelEntry* channel);  // the channel that the service is for
    void (*keep)(const void* data);  // what isn't through, for behind an engine start
};

// The data are a block of osHeap_, or null; they go with the service. False: refused.
bool pers_StartService(ChannelEntry channel, ServiceKind serviceKind, Requester requester,
                       void* data, const ServiceHandlers& handlers);
bool pers_RaiseIndication(Indication indication);
// Only to a service of that kind. It ends also when others run on top of it: as soon as they have.
void pers_TellService(ServiceKind serviceKind, Indication indication);
void svc_EndCurrent(uint32_t result);
void svc_OnTransmitterFree();
void svc_OnShownCallSilent();                        // it rings on, and texts go out beneath it
void pers_EndServiceBelow(ServiceKind serviceKind);  // as soon as those on top of it have ended

ServiceKind pers_CurrentServiceKind();
// Whether one that is started now waits until the radio no longer transmits, or behind those that
// do.
bool pers_WaitsForOthers(ServiceKind serviceKind);
bool pers_IsCurrentServiceEnding();         // a DMR call is shown for a while yet, and others wait
bool pers_IsMessageUnderWay();              // perhaps below a call
ChannelEntry pers_CurrentServiceTarget();   // 0xFFFF: none
uint32_t pers_CurrentServiceProfileType();  // 7: none
void* pers_CurrentServiceData();
bool pers_CurrentServiceContext(Requester* requester);
ServiceKind pers_NextServiceKind();
void* pers_NextServiceData();
ChannelEntry pers_NextServiceTarget();
bool pers_IsNextServiceSame();      // kind and channel
bool pers_QueryType6RequestLock();  // a call of a DMR channel is shown

// Services that make way for a choice of the user's, but for those on the channel that comes next.
bool pers_EndDisplaceableServices(ChannelEntry next = ENTRY_NONE);
bool pers_AskDisplaceableService();
void pers_DropWaitingDmrCall();  // to a unit, which may wait for the end of speech
bool pers_IsDisplaceableServiceQueued();
void pers_AskCurrentService();
void pers_KeepServices();     // for behind an engine start
void pers_EndQueuedGroupB();  // received calls
constexpr bool pers_IsReceivedCall(ServiceKind serviceKind) {
    return (serviceKind >= SERVICE_RECEIVED_FIRST && serviceKind <= SERVICE_RECEIVED_LAST) ||
           serviceKind == SERVICE_RECEIVED_OTHER;
}
constexpr bool pers_IsOwnCall(ServiceKind serviceKind) {  // on an analog channel
    return (serviceKind >= SERVICE_CALL_STORED && serviceKind <= SERVICE_CALL_DEFINED) ||
           serviceKind == SERVICE_TONES;
}
constexpr bool pers_IsChannelChoice(ServiceKind serviceKind) {
    return serviceKind == SERVICE_USER_CHANNEL || serviceKind == SERVICE_SCAN ||
           serviceKind == SERVICE_SCAN_END;
}
constexpr bool pers_IsMessage(ServiceKind serviceKind) {
    return serviceKind == SERVICE_STATUS || serviceKind == SERVICE_SERIAL_MESSAGE ||
           (serviceKind >= SERVICE_TEXT && serviceKind <= SERVICE_POSITION_PERIODIC) ||
           (serviceKind >= SERVICE_DMR_ALERT && serviceKind <= SERVICE_DMR_UNINHIBIT);
}
// What a message says to a newcomer while it waits for its turn or its answer: others are shown at
// once, and the user speaks at once. It ends when he calls for help or chooses a channel.
ArbitrateAnswer pers_ArbitrateForMessage(ServiceKind newcomer);
// Whether PTT waits: for a report in its way, a call that is about to begin, or a choice of a
// channel. The report, or the message before that choice, ends now.
bool pers_MakesTalkWait();
bool pers_IsReportUnderWay();  // of the position, and nothing else
// Somebody talks or calls. What the radio sends by itself, or as a message, is over soon.
bool pers_RefusesChannelChoice();
