// Position reports in the radio's own frames (posReport_): over the air for whoever asks and by the
// clock, to a controller's port, and for the screen. In the task PERS.
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

#include "gps/receiver/gpsFix.h"
#include "pers/core/persEvents.h"
#include "pers/interface/positionMessages.h"
#include "storage/config/channelNumbers.h"

enum PositionReportType : uint32_t {
    REPORT_WITH_SPEECH = 1,
    REPORT_ON_REQUEST,
    REPORT_IN_EMERGENCY,  // from here on: by the channel that the user has chosen
    REPORT_OF_ALARM,
    REPORT_PERIODIC,
};
constexpr uint16_t POSITION_SLOTS = 3;  // so many reports may be under way
enum PositionResultCode : uint32_t {    // of a PositionResult
    POSITION_LEAVES,
    POSITION_REFUSED,
    POSITION_DELIVERED,
    POSITION_FAILED,
    POSITION_MET_OTHERS,  // who were transmitting
};

// --- What the radio's core does for the reports

struct OutgoingPosition {
    uint16_t slot;  // its PositionResults name it
    ChannelEntry channel;
    uint32_t leadMs;
    std::string_view block;  // the address, then the frame
    PositionReportType reportType;
    bool goesAtOnce;
};
struct OutgoingSentence {
    std::optional<ChannelEntry> channel;  // none: the one that the radio is on
    std::string_view address;
    std::string_view text;
    uint32_t leadMs;
    bool asksAnswer;
    void (*done)();
};
struct PositionHost {
    void (*sendReport)(const OutgoingPosition& report);
    void (*reportOver)(bool delivered);
    void (*sendSentence)(const OutgoingSentence& sentence);
    bool (*selectedChannel)(ChannelEntry* channel);
    bool (*selectedProfile)(uint16_t* profile);
    bool (*isInEmergency)();
};
void posReport_Init(const PositionHost& host);
const PositionHost& posReport_Host();

// --- Over the air

using PositionCompletion = void (*)(bool delivered);  // may be null
// An empty address: that of the settings. It goes where the settings of this channel say, which a
// scan may have left; none: those of the present one.
void posReport_Request(PositionCompletion done, PositionReportType reportType, bool isLong,
                       std::string_view address = {}, ChannelEntry ofChannel = ENTRY_NONE);
// The same turn and ending, for a fix that goes elsewhere: the taker sends the slot's results.
void posReport_Submit(PositionCompletion done, void (*take)(uint16_t slot, const PositionFix& fix));
void posReport_OnResult(const PositionResult& result);
bool posReport_HasMetOthers();  // the one whose completion is told now

// The payload of a short message about positions, with the two parts of its code. False: it is
// left to the serial port.
bool posReport_OnRemoteRequest(std::string_view payload, uint8_t format, uint8_t type);
void posReport_OnReplyDue();
bool posReport_NoPendingType();  // none has been built since switch-on

void posReport_PeriodicStart();  // anew: the next trigger begins a series
void posReport_PeriodicTrigger();
void posReport_PeriodicOnTimer();
bool posReport_IsPeriodicActive();

// --- For port and screen

void posReport_OnFrameRequest(const PositionFrameRequest& request);
void posReport_SetContinuous(bool on);
void posReport_ShowOnScreen(bool on);  // for others than the user, whose screen closes with it
void posReport_OnContinuousRequest(const PositionUpdates& request);
void posReport_OnUiRequest(const PositionRequest& request);
void posReport_OnPortRequest(const TextsForwarded& request);
void posReport_ForwardText(const EmbeddedText& text);

void posReport_OnNmeaRequest(const UnitCommand& command);

// --- Settings

bool gps_IsOptionSettingOn();  // the radio tells its position at all
bool gps_UsesLongFrames();     // in long frames
bool gps_IsRequestFree();      // no sentence is being sent
void posReport_GetIdentityText(char (&address)[9]);
std::optional<ChannelEntry> posReport_GetReportChannel();  // for sentences
uint32_t posReport_GetLeadMs();
uint32_t posReport_GetReplyDelayMs();
