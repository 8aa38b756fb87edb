#include "service/sercmd/serQueries.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "gps/receiver/gpsFix.h"
#include "gps/reports/posReport.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/interface/controllerMessages.h"
#include "platform/crashDump.h"
#include "service/sercmd/serReports.h"
#include "service/sercmd/serTestBridge.h"
#include "settings/ports.h"
#include "settings/profiles.h"
#include "settings/systems.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramEdit.h"
#include "storage/flash/flash.h"

namespace {

constexpr std::string_view INTERFACE_VERSION = "62103.06";

constinit struct { bool awaitsScreen; } self{};

SerResult answer(char frameType, std::string_view payload) {
    serCmd_SendFrame(frameType, payload);
    return SER_DONE;
}
SerResult serCmd_SendNumberFrame(char frameType, uint32_t value) {
    return answer(frameType, SerPayload().number(value));
}

SerResult tellVersions() {
    constexpr size_t LONGEST_NAME = 31;
    const std::string_view board = flash_BoardName();
    serCmd_SendReport('v', SerPayload().text("00").text(board.substr(0, LONGEST_NAME)));
    serCmd_SendReport('v', SerPayload().text("01").text(baseLib_VersionString()));
    SerPayload schemas;
    schemas.text("02").decimal(paramDb_SchemaId(1), 4).text(",").decimal(paramDb_SchemaId(0), 4);
    return answer('v', schemas);
}

SerResult runTestCommand(std::string_view digits) {
    constexpr uint32_t allowed[] = {47, 63, 64, 318, 319, 411};
    const auto number = serPayload_Decimal(digits);
    if (digits.size() > 3 || !number || std::ranges::count(allowed, *number) == 0) {
        return SER_BAD_VALUE;
    }
    if (serCmd_TestBusyNumber() != 0) return SER_NOT_NOW;
    return serCmd_RunTestCommand(digits, *number) ? SER_DONE : SER_NOT_AVAILABLE;
}

SerResult askPosition(std::string_view more) {
    if (!gps_IsOptionSettingOn()) return SER_NOT_AVAILABLE;
    if (!more.empty()) return SER_BAD_VALUE;
    if (!gps_IsEnabled()) return SER_NOT_AVAILABLE;
    pers_PostFor(REQUESTER_SERIAL, PositionFrameRequest{.frameKind = 1});
    return SER_DONE;
}

SerResult askScreen(std::string_view digit) {
    const auto mode = serPayload_Decimal(digit);
    if (digit.size() > 1 || !mode || mode > SCREEN_CAPTURE_ALWAYS) return SER_BAD_VALUE;
    if (mode == SCREEN_CAPTURE_ONCE && std::exchange(self.awaitsScreen, true)) return SER_NOT_NOW;
    if (mode == SCREEN_CAPTURE_RESUME) self.awaitsScreen = false;
    pers_PostFor(REQUESTER_SERIAL, ScreenCaptureRequest{.mode = ScreenCaptureMode{*mode}});
    return SER_DONE;
}

// Outside a trunked system it is the number that the radio has in the first one.
uint32_t ownNumber() {
    const ChannelEntry channel = radioSvc_QueryProviderValue16();
    if (channel == CHANNEL_OF_SYSTEM || paramDb_RecordCount(table_ownUnit) == 0) {
        return dbGet_OwnNumber(channel);
    }
    return paramDb_ReadField(ownUnit_unit);
}

SerResult tellIdentity(std::string_view which) {
    if (which.size() != 1) return SER_BAD_VALUE;
    if (which[0] < '0' || which[0] > '7') return SER_NOT_AVAILABLE;
    if (which == "1") return answer('q', SerPayload().text("0801").number(ownNumber()));
    if (which != "7") return SER_UNKNOWN;
    SerPayload payload;
    payload.text("0807");
    uint8_t address[4];
    if (paramDb_IsLoaded(1) && paramDb_FillArray(dataPort_ownAddress, 0, address)) {
        for (size_t i = 0; i < std::size(address); i++) {
            payload.text(i == 0 ? "" : ".").number(address[i]);
        }
    }
    return answer('q', payload);
}

SerResult tellErrorCount() {
    const int32_t count = sysErr_LogRecordCount();
    return count < 0 ? SER_NOT_AVAILABLE
                     : serCmd_SendNumberFrame('c', static_cast<uint32_t>(count));
}

// C conventional, T trunked; 1 analog, 2 DMR; and the channel's signalling.
SerResult tellMode() {
    constexpr uint8_t signallingOfKind[] = {1, 0, 3, 2, 6, 4, 5};
    constexpr std::string_view trunkedModes[] = {"T2", "T1", "T3", "T0"};
    uint16_t profile;
    const bool hasChannel = dbGet_FindProfile(radioSvc_QueryProviderValue16(), &profile);
    const uint16_t kind = hasChannel ? dbGet_Kind(profile) : 0;
    std::string_view mode = kind == PROFILE_KIND_DMR_PROFILE ? "C2" : "C1";
    if (sysman_GetModeHandlerIndex() != PERS_MODE_NORMAL) {
        const uint8_t type = dbGet_SystemType();
        mode = type < std::size(trunkedModes) ? trunkedModes[type] : "C1";
    }
    const uint8_t signalling = signallingOfKind[kind < std::size(signallingOfKind) ? kind : 0];
    return answer('q', SerPayload().text("0D").text(mode).number(signalling));
}

}  // namespace

SerResult serCmd_CmdQuery(SerCmdLink& link, std::string_view payload) {
    if (payload.empty()) return answer('m', INTERFACE_VERSION);
    const std::string_view more = payload.substr(1);
    switch (payload[0]) {
        case '0':
            return answer('m', INTERFACE_VERSION);
        case '1':
            if (!link.normalOperation) return SER_NOT_AVAILABLE;
            link.asksForMessages = true;
            serCmd_SendStoredStatus(link, true);
            return SER_DONE;
        case '3':
            return tellVersions();
        case '4':
            return serCmd_SendNumberFrame('n', paramDb_Db3Value());
        case '5':
            return runTestCommand(more);
        case '6':
            return askPosition(more);
        case '7':
            return askScreen(more);
        case '8':
            return tellIdentity(more);
        case '9':
            return SER_UNKNOWN;
        case 'a':
            return tellErrorCount();
        case 'b':
            return serCmd_SendNumberFrame('f', sysErr_DumpFileExists());
        case 'c':
            if (!more.empty()) return SER_BAD_VALUE;
            osMsg_SendEvent(TASK_ID_PERS, PERS_SERIAL_COUNTERS);
            return SER_DONE;
        case 'd':
            return tellMode();
    }
    return SER_BAD_VALUE;
}

void serCmd_ClearReportPause() { self.awaitsScreen = false; }
