// Between the protocols and the call manager in PERS (hunt_). Upwards each operation packs a record
// and hands it to the call manager's post; downwards the requests go to the CP task. Any task.
#pragma once
#include <string_view>

#include "trunking/hunting/huntChannel.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/signallingOps.h"
#include "trunking/system/terminalEvents.h"

// --- What travels upwards. Flags are TrunkFlags.

enum IncomingProgress : uint8_t {
    INCOMING_SET_UP,
    INCOMING_RINGS,      // the user has to answer
    INCOMING_CONNECTED,  // a call that is under way
};
struct IncomingCallRecord {
    bool holdsRadio;  // against what is less urgent
    bool isData;
    TrunkAddressBlock caller;
    TrunkAddress secondParty;
    uint16_t flags;
    IncomingProgress progress;
    bool joinsLate;
    char text[32];
};

enum ReceivedBlockKind : uint32_t {
    RECEIVED_MISSED_CALL,
    RECEIVED_CALL_BACK,  // asked for, or withdrawn
    RECEIVED_TEXT,
    RECEIVED_STATUS,
    RECEIVED_UNKNOWN_CALLER,
};
struct ReceivedContent {
    uint8_t data[200];  // a status is the first byte
    uint16_t dataLength;
};
enum InboxChange : uint32_t { INBOX_ADDS, INBOX_WITHDRAWS, INBOX_STAYS };
struct ReceivedBlock {
    InboxChange inbox;
    uint16_t flags;
    TrunkAddress address;
    ReceivedBlockKind blockKind;
    ReceivedContent content;
    TrunkAddress group;  // that it was sent to; of DMR also everybody; value 0: the radio alone
};

enum TalkerTextClass : uint32_t {
    TALKER_TEXT_8_BIT = 3,
    TALKER_TEXT_UTF8 = 4,
    TALKER_NO_TEXT = 31
};
struct TalkerRecord {
    char text[32];
    uint8_t textLength;
    TrunkAddress address;  // value 0: nobody talks
    uint16_t flags;
    TalkerTextClass textClass;
};

struct SenderStatus {  // a status that may ask for a report
    TrunkAddress address;
    uint32_t flag;  // 0: it does
    uint8_t status;
};
struct CallListRecord {  // somebody's alarm
    bool begins;         // else it is over
    TrunkAddress address;
    uint16_t flags;
};
struct RedirectRecord {
    uint16_t cause;
    TrunkAddressBlock target;
    bool isGroup;
};
struct KeyTiming {
    uint8_t pressSteps;
    uint8_t releaseSteps;
    bool longPress;
};
struct CallTimeLimits {  // seconds; 0xFFFF: as the personality says
    uint32_t limitEmergency;
    uint32_t limitOption;
    uint32_t limitAddress;
    uint32_t limitDigits;
};
struct StatusIndication {
    uint32_t indicator;
    bool set;
    TrunkAddress sender;
    uint8_t status;
};

struct SiteNotice {  // the radio's IP address, to be told to the site
    BlockRequest block;
    void (*reply)(BlockResult result);
};

enum GasResultMode : uint8_t { GAS_RESULT_GROUPS, GAS_RESULT_NAMED_GROUP };
struct GasResultRecord {  // groups that the site assigns
    GasResultMode mode;
    bool select;  // the first one becomes the selected group
    uint32_t addresses[15];
    char name[24];
};
struct GasTableRecord {  // and an outside bearer
    struct Group {
        uint32_t address;
        char name[22];
        bool selected;
    } groups[16];
};
struct GasChannelRecord {  // which of the radio's groups a site has taken
    uint32_t addresses[7];
    bool accepted[7];
    uint8_t count;
    uint16_t channel;
};

// How the user's wish to interrupt another talker stands.
enum InterruptNotice : uint32_t {
    INTERRUPT_NOT_NOW,
    INTERRUPT_NOT_KNOWN,  // to the signalling in use
    INTERRUPT_BEGUN,
    INTERRUPT_ASKED,  // the talker, to give way
    INTERRUPT_ACCEPTED,
    INTERRUPT_CHANNEL_FREE,
    INTERRUPT_DISABLED,
    INTERRUPT_NOT_SUPPORTED,
    INTERRUPT_NOT_PERMITTED,
    INTERRUPT_FAILED,
    INTERRUPT_CALL_OVER,
    INTERRUPT_BY_OTHER,  // this radio was the talker, and its turn is over
};

enum StunWord : uint32_t { STUN_WORD_STUN, STUN_WORD_REVIVE, STUN_WORD_KILL };
enum CallActivity : uint32_t {
    CALL_ACTIVITY_ON,
    CALL_ACTIVITY_OFF,
    CALL_ACTIVITY_REFUSED,
    CALL_ACTIVITY_ENDS_SOON,
    CALL_ACTIVITY_TOO_LATE,  // the key was pressed while the site ended the call
};

// Each runs in the sender's task and posts to PERS. What has no post is dropped.
struct CallMgrPosts {
    void (*event)(TrunkEvent event);
    void (*incomingCall)(const IncomingCallRecord& call);
    void (*block)(const ReceivedBlock& block);
    void (*text)(const TalkerRecord& talker);
    void (*terminalBusy)();  // a request of the terminal is refused with an error
    void (*addressRecord)(const SenderStatus& record);
    void (*callListRecord)(const CallListRecord& record);
    void (*receivedData)(const ShortDataRequest& data);
    void (*networkReply)(const TrunkAddressBlock& sender, const TrunkDataBlock& data);
    void (*redirect)(const RedirectRecord& redirect);
    void (*stunKill)(StunWord word);
    void (*serviceNotice)(InterruptNotice notice);
    void (*keyTiming)(const KeyTiming& timing);
    void (*timeLimits)(const CallTimeLimits& limits);
    void (*siteNotice)(const SiteNotice& notice);
    void (*gasResult)(const GasResultRecord& result);
    void (*gasTable)(const GasTableRecord& table);
    void (*gasChannel)(const GasChannelRecord& channel);
    void (*gasRegistration)(uint8_t value);
    void (*gasReset)();  // the radio has changed its site, or the site its network
    void (*transmitState)(CallActivity activity);
    void (*receiveState)(CallActivity activity);
    void (*channelIsFree)(uint32_t isFree);  // where no message says who talks
    void (*othersCall)();  // somebody else's request has led to the call, whoever has asked for one
    void (*channelStatus)(const ChannelStatusRecord& status);
    void (*statusIndication)(const StatusIndication& indication);
    void (*position)(TrunkAddress sender, const PositionBlock& position);
    void (*ownDataCall)(uint16_t callFlags);  // DMR is about to set one up; runs in PERS, at once
    void (*signalHold)();
    void (*signalledAddress)(TrunkAddress address);
    void (*keyNotice)();  // the keys are to be looked at again
};
void hunt_SetCallMgrPosts(const CallMgrPosts* posts);  // a constant

// --- Upwards: the course of calls and requests

void hunt_SendCallMgrEvent(TrunkEvent event);
void hunt_SendCallMgrRecord(const IncomingCallRecord& call);
// The request goes on to another party.
void hunt_SendCallMgrListEntry(uint16_t cause, const TrunkAddressBlock& target, bool isGroup);
void hunt_SendCallMgrText(std::string_view text, TrunkAddress talker, uint16_t flags,
                          TalkerTextClass textClass);
void hunt_SendCallMgrWordB(InterruptNotice notice);
void hunt_SendCallMgrTiming(uint8_t pressSteps, uint8_t releaseSteps, bool longPress);  // of PTT
void hunt_SendCallMgrQuery(const CallTimeLimits& limits);  // that the site has announced
void hunt_SendOwnDataCall(uint16_t callFlags);
void hunt_SendSignalHold();  // a burst too short to see has gone out
void hunt_SendKeyNotice();

// --- What others have sent to this radio

void hunt_SendCallMgrBlock(InboxChange inbox, ReceivedBlockKind kind,
                           const ReceivedContent& content, uint16_t flags, TrunkAddress address,
                           TrunkAddress group = {});
void hunt_SendCallMgrBlocks(const TrunkAddressBlock& sender, uint16_t flags,
                            const TrunkDataBlock& data, uint32_t word);
// A list of groups, or another request of that service.
void hunt_SendCallMgrBlocksKind7(const TrunkAddressBlock& sender, const TrunkDataBlock& data);
// These two: a status that may ask for a report, and an alarm.
void hunt_SendCallMgrIndicationE(TrunkAddress address, uint32_t flag, uint8_t status);
void hunt_SendCallMgrIndicationF(bool alarmBegins, TrunkAddress address, uint16_t flags);
void hunt_SendCallMgrWordA(StunWord word);
void hunt_SendStatusIndication(const StatusIndication& indication);
void hunt_SendPosition(TrunkAddress sender, const PositionBlock& position);

// --- Groups and the site

void hunt_SendGroupServiceRecord(const GasResultRecord& result);
void hunt_SendGroupServiceBlock(const GasTableRecord& table);
void hunt_SendCallServiceRecord(const GasChannelRecord& channel);
void hunt_SendRegistrationResult(uint8_t value, bool ok);
void hunt_SendGroupServiceReset();
void hunt_SendSignalledAddress(TrunkAddress address);  // a group to follow from now on
void hunt_SendCallMgrRecord28(const SiteNotice& notice);
void hunt_SendChannelStatus(const ChannelStatusRecord& status);

// --- What only the data terminal is told

void hunt_SendCallMgrIndicationA(TrunkAddress address, TermClearReason reason);    // a call's end
void hunt_SendCallMgrIndicationB(TermReceiveProgress kind, TrunkAddress address);  // called
void hunt_SendCallMgrIndicationC(TermRequestClass cause, TermResult kind, TrunkAddress source,
                                 TrunkAddress address);                            // its request
void hunt_SendCallMgrIndicationD(TrunkAddress address, uint8_t flags, bool hold);  // connected
void hunt_PostTerminalRefusal();

// --- Who transmits. On and off go up only when they are news.

void hunt_SendCallActivity(CallActivity transmitting);
void hunt_SendCallActivityB(CallActivity receiving);
void hunt_SendChannelIsFree(bool isFree);
void hunt_SendOthersCall();

// --- Downwards

void hunt_RequestSystemChange(uint8_t system);
void hunt_RequestTraceFlags(uint16_t flags);
void hunt_RequestTraceEnable(bool off, uint16_t longest);
void hunt_RequestAddressList(HuntAddressList list);
void hunt_RequestSelectionFreeCount(uint8_t count);
void hunt_RequestStatusSubState(uint8_t state);
