#include "gps/receiver/gpsConsole.h"

#include <array>
#include <cinttypes>
#include <cstring>
#include <optional>
#include <string_view>
#include <utility>

#include "gps/receiver/gpsAiding.h"
#include "gps/receiver/gpsLink.h"
#include "gps/receiver/gpsTimer.h"
#include "gps/reports/posReport.h"
#include "hal/board/boardPorts.h"
#include "hal/board/rtc.h"
#include "hal/power/supply.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/osHeap.h"
#include "storage/config/paramDb.h"

namespace {

enum CommandId : uint32_t { ID_NAVIGATION = 107, ID_FORWARDING, ID_FRAMES, ID_REPORT };
constexpr int ERROR_SHORT_WRITE = 58, ERROR_NO_GENERATION = 8;
constexpr uint32_t WAKE_MS = 500, AMPLIFIER_MS = 200;
constexpr const char* NOT_FORWARDING = "Use '343 <1 | 2>' to switch GPS to CCTM console.";

// --- What can be sent

struct StoredCommand {
    const char* help;
    std::string_view frames;              // in hexadecimal
    std::string_view secondGeneration{};  // where they differ
};
enum : uint8_t {
    POWER_ON = 1,
    POLL_NAVIGATION = 13,
    FIRST_AMPLIFIER = 18,
    LAST_AMPLIFIER = 20,
    RAW_BYTES = 254
};
// clang-format off
constexpr StoredCommand storedCommands[] = {
    {"0   Power Off (Backup) ",
     "b5620241080000000000000000004b33b5620241080000000000020000004d3b"},
    {"1   Power On",
     "b5620241080000000000000000004b33",
     "b5620241080000000000000000004b33b562068a1300000100003600a320052e00a310013400a310006b96"},
    {"2   Power Save Mode",
     "b5620611020000011a82b56206090d0000000000ffff0000000000000721af"},
    {"3   Max Performance",
     "b5620611020000001981"},
    {"4   Eco Mode",
     "b5620611020000041d85b56206090d0000000000ffff0000000000000721af"},
    {"5   Hot Start",
     "b56206040400000001000f66"},
    {"6   Warm Start",
     "b5620604040001000100106a"},
    {"7   Cold Start",
     "b56206040400ffff01000d5f"},
    {"8   Update Period = 10 Secs",
     "b562063218000006000004900000102700001027000000000000020000005aa6"},
    {"9   Update Period = 1 Sec (Default)",
     "b562063218000006000004900000e80300001027000000000000020000000e0a"},
    {"10  Set 10 Sec Cyclic (PM2 Reg)",
     "b562063b2c000106000000900300102700001027000000000000010000002c0100004fc1030086020000fe00"
     "000064400100e15f"},
    {"11  Set 20 Sec On/Off (PM2 Reg)",
     "b562063b2c000106000000900100204e00001027000000000000010000002c0100004fc1030086020000fe00"
     "00006440010016a8"},
    {"12  Enable NAV-SOL output periodically",
     "b56206010300010601124f"},
    {"13  Read CFG-NAV settings",
     "b562062400002a84"},
    {"14  Send default set up commands",
     "b562062424001000000000000000000000000000780000003c0000000000000000000000000000000000128c"
     "b562062328000000080000000000000000000f00000000000000000000000000000000000000000000000000"
     "0000684d"},
    {"15  Poll AID-INI message",
     "b5620b0100000c2f"},
    {"16  Send VRDB3 receiver set up commands",
     "b56206410c000000031f516d6149ff7febff4590",
     "b56206411b000401a40fde35a94e28ef12053600a320052e00a310013200a31000179b"},
    {"17  Read MON_HW values for generation 1 (NoisePerMS, AgcCnt & JamInd)",
     "b5620a0900001343"},
    {"18  Set generation 2 LNA into normal mode (default)",
     "b562068a0900000300005700a32000b61d"},
    {"19  Set generation 2 LNA into low-gain mode",
     "b562068a0900000300005700a32001b71e"},
    {"20  Set generation 2 LNA into bypass mode",
     "b562068a0900000300005700a32002b81f"},
    {"21  Configure generation 1 SBAS (Full Usage & ScanMode)",
     "b562061608000307037fffffffffac56"},
    {"22  Read SBAS generation 1 configuration",
     "b562061600001c5a"},
    {"23  Configure generation 2 SBAS (Full Usage & ScanMode)",
     "b562068a24000003000002003610010300361001040036100105003610010600365000000000000000006dd7"},
    {"24  Read SBAS generation 2 configuration",
     "b562068b200000000000200031100500311002003610030036100400361005003610060036500a85"},
    {"25  Poll NAV-CLOCK message",
     "b56201220000236a"},
};
// clang-format on

constexpr auto framesHelp = [] {
    std::array<const char*, std::size(storedCommands) + 3> lines{"344 <UBX command>", " "};
    std::ranges::transform(storedCommands, lines.begin() + 2, &StoredCommand::help);
    lines.back() = " ";
    return lines;
}();

constexpr std::array forwardingHelp = {
    "343 <option>",
    " ",
    "0   Switch GPS com port to original application. ",
    "1   Switch GPS com port to CCTM console. ",
    "2   Switch GPS com port to CCTM console with UBX only. ",
    " ",
};

struct NavigationSetting {
    const char* label;
    uint8_t size;
    uint8_t offset;  // in the frame
    bool isSigned = false;
};
constexpr NavigationSetting navigationSettings[] = {
    {"1 mask", 2, 6},          {"2 dynModel", 1, 8},
    {"3 fixMode", 1, 9},       {"4 fixedAlt", 4, 10, true},
    {"5 fixedAltVar", 4, 14},  {"6 minElev", 1, 18, true},
    {"7 drLimit", 1, 19},      {"8 pDop", 2, 20},
    {"9 tDop", 2, 22},         {"10 pAcc", 2, 24},
    {"11 tAcc", 2, 26},        {"12 StaticHoldThresh", 1, 28},
    {"13 dgpsTimeOut", 1, 29},
};
constexpr size_t NAVIGATION_FRAME_SIZE = 44;

constexpr auto navigationHelp = [] {
    std::array<const char*, std::size(navigationSettings) + 2> lines{
        "342 [Parameter Index] [Value]", "0 report"};
    std::ranges::transform(navigationSettings, lines.begin() + 2, &NavigationSetting::label);
    return lines;
}();

constexpr std::array aidingHelp = {
    "409 <option>",
    " ",
    " 0  Output saved position",
    " 1  Output saved ephemeris data",
    " 2  Output saved almanac data",
    " 3  Output saved HUI data",
    " 4  Display RTC time",
    " 5  Erase stored position",
    " 6  Erase stored almanac/ephemeris/HUI",
    " 7  Simulate a warm start (erases EPH)",
    " 8  Simulate a cold start (erases POS/EPH/ALM/HUI)",
    " 9  Write fake position #1 (AKL) to store",
    "10  Write fake position #2 (CHC) to store",
};

using Bytes = BoundedList<uint8_t, SIDATA_MOST_BYTES>;
enum Passing : uint8_t { PASSES_NOTHING, PASSES_SENTENCE, PASSES_FRAME };

constinit struct {
    bool forwards;  // or is about to
    bool onlyFrames;
    unsigned looks;
    SoftTimer* lookTimer;
    DeviceObject* device;
    UartConfig configBefore;
    SerialOwner ownerBefore;
    const SerialOwnerOps* opsBefore;

    std::optional<uint8_t> activeCommand;
    Bytes outgoing;
    bool wakeSent;
    SoftTimer* wakeTimer;
    SoftTimer* amplifierTimer;

    Passing passing;
    Bytes piece;
    size_t frameRest;  // 0: its head is still to come
    bool awaitsNavigation;
    const NavigationSetting* settingToChange;  // null: all are shown
    int32_t newValue;
    uint8_t navigation[NAVIGATION_FRAME_SIZE];

    AidingStore* dumped;
} self{};

template <const auto& Lines>
void showLines(TestCommandResult& result, uintptr_t line = 0) {
    sidata_PrintfText(result.values, "%s\r", Lines[line]);
    if (line + 1 < Lines.size()) sidata_SetContinuation(result, showLines<Lines>, line + 1);
}

void endAnswer(uint32_t commandId, TestStatus status = TEST_STATUS_OK) {
    TestCommandReply* reply = sidata_ReplyNew(commandId);
    reply->result.status = status;
    cmdText_SendReplyToConsole(reply);
}

void showBytes(std::span<const uint8_t> bytes) {
    TestCommandReply* reply = sidata_ReplyNew(ID_FORWARDING);
    reply->result.final = false;
    sidata_Init(reply->result.values, sidata_FLAVOUR_INT_8U);
    for (const uint8_t byte : bytes) sidata_AppendByteOrStop(reply->result.values, byte);
    cmdText_SendReplyToConsole(reply);
}

uint32_t littleEndianAt(const uint8_t* bytes, size_t size) {
    Le32 value = 0;
    memcpy(value.bytes, bytes, size);
    return value;
}

// --- To the receiver

void transmit();

void askForRoom() {
    if (!self.device) return transmit();
    dev_SetTxCallback(self.device, static_cast<uint16_t>(self.outgoing.size()),
                      [](uintptr_t) { osMsg_Call<transmit>(TASK_ID_PERS); });
}

void restartWithNewAmplifier() {
    constexpr uint8_t hotStart[] = {0, 0, 1, 0};
    if (self.device) ubx_Send(self.device, UBX_CFG_RST, hotStart);
}

void transmit() {
    if (self.device && self.activeCommand == POWER_ON && !std::exchange(self.wakeSent, true)) {
        dev_Write(self.device, "\xFF", 1);
        return osTimer_Start(gps_Timer<askForRoom>(self.wakeTimer), WAKE_MS);
    }
    self.wakeSent = false;
    const auto command = std::exchange(self.activeCommand, {});
    if (!self.device || !command) return endAnswer(ID_FRAMES, TEST_STATUS_REFUSED);
    const auto size = static_cast<uint32_t>(self.outgoing.size());
    if (dev_Write(self.device, self.outgoing.items, size) != size)
        sysErr_Record(ERROR_SHORT_WRITE, size);
    if (command >= FIRST_AMPLIFIER && command <= LAST_AMPLIFIER) {
        osTimer_Start(gps_Timer<restartWithNewAmplifier>(self.amplifierTimer), AMPLIFIER_MS);
    }
    endAnswer(ID_FRAMES);
}

void loadStoredCommand(uint8_t number) {
    const StoredCommand& row = storedCommands[number];
    const bool differs = ubx_Generation() == UBX_GENERATION_2 && !row.secondGeneration.empty();
    const std::string_view digits = differs ? row.secondGeneration : row.frames;
    self.activeCommand = number;
    self.outgoing = {};
    for (size_t i = 0; i < digits.size(); i += 2) {
        self.outgoing.add(static_cast<uint8_t>(baseLib_HexValue(digits[i]) << 4 |
                                               baseLib_HexValue(digits[i + 1])));
    }
}

// --- From the receiver

void showSetting(TestCommandResult& result, uintptr_t place) {
    const NavigationSetting& setting = navigationSettings[place];
    const uint32_t bits = littleEndianAt(self.navigation + setting.offset, setting.size);
    int64_t value = bits;
    if (setting.isSigned)
        value = setting.size == 1 ? static_cast<int8_t>(bits) : static_cast<int32_t>(bits);
    sidata_PrintfText(result.values, "%s: %" PRId64 "%17s\r", setting.label, value, "");
    if (place + 1 < std::size(navigationSettings))
        sidata_SetContinuation(result, showSetting, place + 1);
}

void onNavigationSettings() {
    std::ranges::copy(self.piece, self.navigation);
    const NavigationSetting* setting = self.settingToChange;
    if (!setting) {
        TestCommandReply* reply = sidata_ReplyNew(ID_NAVIGATION);
        showSetting(reply->result, 0);
        return cmdText_SendReplyToConsole(reply);
    }
    if (self.activeCommand) return endAnswer(ID_NAVIGATION, TEST_STATUS_REFUSED);
    self.outgoing = self.piece;
    memcpy(&self.outgoing[setting->offset], Le32(static_cast<uint32_t>(self.newValue)).bytes,
           setting->size);
    ubx_Seal(self.outgoing);
    showBytes(self.outgoing);
    self.activeCommand = POLL_NAVIGATION;
    askForRoom();
}

void showHardwareState() {
    constexpr struct {
        const char* label;
        size_t offset, size;
    } rows[] = {{"NoisePerMS:", 16, 2}, {"AgcCnt:    ", 18, 2}, {"JamInd:    ", 45, 1}};
    for (const auto& row : rows) {
        const auto value = static_cast<unsigned>(
            littleEndianAt(&self.piece[sizeof(UbxHead) + row.offset], row.size));
        char line[40];
        baseLib_Snprintf(line, sizeof line, "%s%12u    0x%04x", row.label, value, value);
        sidata_ReplyTextInterim(ID_FRAMES, line);
    }
}

UbxHead headOfPiece() {
    UbxHead head;
    memcpy(&head, self.piece.items, sizeof head);
    return head;
}

void onWholeFrame() {
    constexpr size_t SHORTEST_STATE = 60;
    const UbxHead head = headOfPiece();
    if (sizeof head + head.length + UBX_CHECK_SIZE != self.piece.size() ||
        !ubx_IsIntact(self.piece))
        return;
    if (head.message == UBX_MON_HW && head.length >= SHORTEST_STATE) showHardwareState();
    if (head.message == UBX_CFG_NAV5 && self.piece.size() == NAVIGATION_FRAME_SIZE &&
        std::exchange(self.awaitsNavigation, false)) {
        onNavigationSettings();
    }
}

// These three give true when the console has got a reply.
bool passSentenceByte(uint8_t byte) {
    const bool ends = byte == '\r' || byte == '\n';
    if (!ends) self.piece.add(byte);
    if (!ends && !self.piece.full()) return false;
    self.passing = PASSES_NOTHING;
    char text[SIDATA_MOST_BYTES + 1] = {};
    std::ranges::copy(self.piece, text);
    if (!self.onlyFrames) sidata_ReplyTextInterim(ID_FORWARDING, text);
    return true;
}

bool passFrameByte(uint8_t byte) {
    constexpr size_t LONGEST_PAYLOAD = 1024;  // more is noise, which would hide the sentences
    self.piece.add(byte);
    if (self.frameRest == 0) {
        if (self.piece[1] != UBX_SYNC_2) self.passing = PASSES_NOTHING;
        if (self.piece.size() < sizeof(UbxHead)) return false;
        self.frameRest = std::min<size_t>(headOfPiece().length, LONGEST_PAYLOAD) + UBX_CHECK_SIZE;
        return false;
    }
    if (--self.frameRest != 0 && !self.piece.full()) return false;
    showBytes(self.piece);
    if (self.frameRest == 0) {
        self.passing = PASSES_NOTHING;
        onWholeFrame();
    }
    self.piece = {};
    return true;
}

bool pass(uint8_t byte) {
    if (self.passing == PASSES_SENTENCE) return passSentenceByte(byte);
    if (self.passing == PASSES_FRAME) return passFrameByte(byte);
    if (byte == '$') self.passing = PASSES_SENTENCE;
    if (byte == UBX_SYNC_1) self.passing = PASSES_FRAME;
    self.piece = {{byte}, 1};
    self.frameRest = 0;
    return false;
}

void awaitBytes();

// One reply at a time, so that they don't fill the mailbox.
void forward() {
    if (!self.device) return;
    for (uint8_t byte; dev_Read(self.device, &byte, 1) == 1 && !pass(byte);) {
    }
    awaitBytes();
}

void awaitBytes() {
    dev_SetRxCallback(self.device, 1, 0, [](uintptr_t) { osMsg_Call<forward>(TASK_ID_PERS); });
}

// --- The port

void onOpened(DeviceObject* device) {
    self.device = device;
    self.passing = PASSES_NOTHING;
    supply_RequestGnss();
    portOut_GnssEnable();
    dev_GetConfig(device, &self.configBefore);
    if (ubx_Generation() == UBX_GENERATION_UNKNOWN) sysErr_Record(ERROR_NO_GENERATION);
    ubx_SetSpeedOfGeneration(device);
    dev_FlushRx(device);
    awaitBytes();
    if (self.activeCommand) return askForRoom();
    endAnswer(ID_FORWARDING);
}

void onClosed() {
    DeviceObject* device = std::exchange(self.device, nullptr);
    self.forwards = self.awaitsNavigation = self.wakeSent = false;
    self.activeCommand.reset();
    gps_DeleteTimer(self.wakeTimer);
    portOut_GnssDisable();
    supply_ReleaseGnss();
    dev_SetConfig(device, self.configBefore);
    dev_FlushRx(device);
    if (self.opsBefore)
        periph_PostToLowLatency(GPS_INTERNAL_CHANNEL, self.ownerBefore, self.opsBefore);
    endAnswer(ID_FORWARDING);
}

constexpr SerialOwnerOps consoleOps = {
    .open =
        [](DeviceObject* device, SerialOwner) {
            osMsg_Call<onOpened>(TASK_ID_PERS, device);
            return 0;
        },
    .close = [](DeviceObject*) { osMsg_Call<onClosed>(TASK_ID_PERS); },
};

void takePort() {
    self.ownerBefore = periph_ChannelOwnerId(GPS_INTERNAL_CHANNEL);
    self.opsBefore = periph_ChannelOps(GPS_INTERNAL_CHANNEL);
    periph_PostRelease(GPS_INTERNAL_CHANNEL);
    periph_PostToLowLatency(GPS_INTERNAL_CHANNEL, SERIAL_OWNER_GNSS_CONSOLE, &consoleOps);
}

// A receiver that is still being detected gets the time for it.
void takePortOnceKnown() {
    constexpr uint32_t LOOK_MS = 100, MOST_LOOKS = 40;
    if (ubx_Generation() == UBX_GENERATION_UNKNOWN && ++self.looks < MOST_LOOKS) {
        return osTimer_Start(gps_Timer<takePortOnceKnown>(self.lookTimer), LOOK_MS);
    }
    gps_RunWhenAidingIdle(takePort);
}

// --- The commands, in PERS

size_t countOf(const SidataContainer& parameters) {
    return sidata_HasFlavour(parameters, sidata_FLAVOUR_INT_32S) ? sidata_SignedCount(parameters)
                                                                 : 0;
}

std::optional<uint8_t> onlyNumber(const SidataContainer& parameters, size_t choices) {
    if (countOf(parameters) != 1) return {};
    const auto number = static_cast<uint32_t>(sidata_GetSigned(parameters, 0));
    if (number >= choices) return {};
    return static_cast<uint8_t>(number);
}

TestStatus switchForwarding(const SidataContainer& parameters, TestCommandResult& result) {
    const auto option = onlyNumber(parameters, 3);
    if (!option) return TEST_STATUS_BAD_PARAMETER;
    const bool forwards = *option != 0, changes = forwards != self.forwards;
    const bool isConsoleThere = periph_ChannelOwner(SERIAL_OWNER_CONSOLE, GPS_INTERNAL_CHANNEL);
    if (isConsoleThere || (self.forwards && !self.device)) return TEST_STATUS_REFUSED;
    sidata_PrintfText(result.values, "FWD GPS %s%s", changes ? "" : "ALRDY ",
                      forwards ? "ENA" : "DIS");
    self.onlyFrames = *option == 2;
    result.final = !changes;  // else the port's new owner ends the answer
    if (changes && forwards) {
        self.forwards = true;
        self.looks = 0;
        osMsg_Call<takePortOnceKnown>(TASK_ID_PERS);
    } else if (changes) {
        osMsg_Call<periph_PostRelease>(TASK_ID_PERS, GPS_INTERNAL_CHANNEL);
    }
    return TEST_STATUS_OK;
}

TestStatus sendOrExplain(TestCommandResult& result) {
    if (self.device) {
        result.final = false;
        askForRoom();
    } else {
        sidata_SetText(result.values, NOT_FORWARDING);
    }
    return TEST_STATUS_OK;
}

TestStatus sendFrames(const SidataContainer& parameters, TestCommandResult& result) {
    const auto number = onlyNumber(parameters, std::size(storedCommands));
    if (!number && !sidata_HasFlavour(parameters, sidata_FLAVOUR_INT_8U))
        return TEST_STATUS_BAD_PARAMETER;
    if (self.activeCommand) return TEST_STATUS_REFUSED;
    if (self.device && number) {
        loadStoredCommand(*number);
    } else if (self.device) {
        self.activeCommand = RAW_BYTES;
        self.outgoing = {};
        for (size_t i = 0; i < sidata_ByteCount(parameters); i++)
            self.outgoing.add(sidata_GetByte(parameters, i));
    }
    return sendOrExplain(result);
}

TestStatus askNavigation(const SidataContainer& parameters, TestCommandResult& result) {
    const size_t count = countOf(parameters);
    if (count < 1 || count > 2) return TEST_STATUS_BAD_PARAMETER;
    const uint32_t place = static_cast<uint32_t>(sidata_GetSigned(parameters, 0)) - 1;
    if (count == 2 && place >= std::size(navigationSettings)) return TEST_STATUS_BAD_PARAMETER;
    if (self.activeCommand) return TEST_STATUS_REFUSED;
    loadStoredCommand(POLL_NAVIGATION);
    self.awaitsNavigation = self.device != nullptr;
    self.settingToChange = count == 2 ? &navigationSettings[place] : nullptr;
    self.newValue = sidata_GetSigned(parameters, count - 1);
    return sendOrExplain(result);
}

void gpsReport_OnDone(bool delivered) {
    endAnswer(ID_REPORT, delivered ? TEST_STATUS_OK : TEST_STATUS_REFUSED);
}

void gpsReport_OnFix(uint16_t slot, const PositionFix& fix) {
    const char* state =
        fix.position.status == FIX_VALID ? "GPS data valid (new)" : "GPS data valid (old)";
    sidata_ReplyTextInterim(ID_REPORT, gps_HasPosition(fix) ? state : "no GPS data available");
    if (fix.parseError) {
        sidata_ReplyTextInterim(ID_REPORT, "GPS data was corrupt");
    } else if (gps_HasPosition(fix)) {
        const GeoPosPart& latitude = fix.position.latitude;
        sidata_ReplyTextInterim(ID_REPORT, "latitude: degrees, minutes, decimal");
        for (const int32_t part : {latitude.degrees, latitude.minutes, latitude.fraction}) {
            sidata_ReplyValue(ID_REPORT, part);
        }
    }
    osMsg_Send(TASK_ID_PERS, PositionResult{.slot = slot, .code = POSITION_DELIVERED});
}

TestStatus report(const SidataContainer& parameters, TestCommandResult& result) {
    constexpr PositionReportType onAir[] = {REPORT_ON_REQUEST, REPORT_IN_EMERGENCY,
                                            REPORT_PERIODIC};
    const auto option = onlyNumber(parameters, std::size(onAir) + 1);
    if (!option) return TEST_STATUS_BAD_PARAMETER;
    if (!paramDb_IsLoaded(1) || !gps_IsOptionSettingOn()) return TEST_STATUS_REFUSED;
    result.final = false;
    if (*option == 0) {
        posReport_Submit(gpsReport_OnDone, gpsReport_OnFix);
    } else {
        posReport_Request(gpsReport_OnDone, onAir[*option - 1], gps_UsesLongFrames());
    }
    return TEST_STATUS_OK;
}

template <auto Work>
void workInPers(const TestCommandBlock& command) {
    TestCommandReply* reply = sidata_ReplyNew(command.commandId);
    reply->result.status = Work(command.parameters, reply->result);
    cmdText_SendReplyToConsole(reply);
}

template <auto Work>
void handOver(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    result.final = false;
    osMsg_Call<workInPers<Work>>(TASK_ID_PERS, command);
}

template <auto Work, const auto& Help>
void helpOrHandOver(const TestCommandBlock& command, TestCommandResult& result) {
    if (!sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE))
        return handOver<Work>(command, result);
    result.status = TEST_STATUS_OK;
    showLines<Help>(result);
}

// --- The aiding store

void endDump() { osHeap_Free(std::exchange(self.dumped, nullptr)); }

// A line at a time: an orbit's head, then its words in fours.
template <auto Table>
void dumpOrbits(TestCommandResult& result, uintptr_t line) {
    using Orbit = std::remove_cvref_t<decltype((self.dumped->orbits.*Table)[0])>;
    constexpr bool IS_ALMANAC = std::is_same_v<Orbit, UbxAlmanac>;
    constexpr size_t LINES = 1 + sizeof Orbit::words / sizeof(Be32) / 4;
    const auto place = static_cast<int>(line / LINES), row = static_cast<int>(line % LINES);
    const auto& orbit = (self.dumped->orbits.*Table)[place];
    if (row == 0) {
        sidata_PrintfText(result.values,
                          IS_ALMANAC ? "%02d: SV%02u: week=%u" : "%02d: SV%02u: HOW=%08x", place,
                          unsigned{orbit.satellite}, unsigned{orbit.stamp});
    } else {
        sidata_SetText(result.values, "");
        for (int word = 4 * (row - 1); word < 4 * row; word++) {
            sidata_AppendPrintf(result.values,
                                IS_ALMANAC ? "%s- w[%d]: %08x" : "%s- sf[%02d]: %08x",
                                word % 4 ? " " : "", word, unsigned{orbit.words[word]});
        }
    }
    sidata_AppendChar(result.values, '\n');
    line += orbit.stamp != 0 ? 1 : LINES;
    if (line == GPS_SATELLITES * LINES) return endDump();
    sidata_SetContinuation(result, dumpOrbits<Table>, line);
}

void dumpHealth(TestCommandResult& result, uintptr_t offset) {
    const auto& bytes = self.dumped->orbits.health.bytes;
    sidata_PrintfText(result.values, "hui[%d]:", static_cast<int>(offset));
    for (const uint8_t byte : std::span(bytes).subspan(offset, 8))
        sidata_AppendPrintf(result.values, " %02x", byte);
    sidata_AppendChar(result.values, '\n');
    if (offset + 8 == sizeof bytes) return endDump();
    sidata_SetContinuation(result, dumpHealth, offset + 8);
}

template <auto FirstLine>
void dump(TestCommandResult& result) {
    self.dumped = osHeap_New<AidingStore>();
    if (gps_ReadAidingStore(self.dumped) && self.dumped->isComplete == 1)
        return FirstLine(result, 0);
    endDump();
    sidata_SetText(result.values, "No data stored");
}

void showPosition(TestCommandResult& result) {
    PositionE7 at;
    if (!gps_ReadSavedPosition(&at))
        return sidata_SetText(result.values, "No position data stored");
    sidata_PrintfText(result.values, "Lat %d, Long %d, Alt %d, accuracy %u", at.latitude,
                      at.longitude, at.altitudeCm, static_cast<unsigned>(at.accuracyCm));
}

void showClock(TestCommandResult& result) {
    tm now;
    if (rtc_Now(&now) == -1) return sidata_SetText(result.values, "No date time set");
    sidata_PrintfText(
        result.values,
        " RTC Date: %02d-%02d-%02d (dd-mm-yy), weekday=%d\r RTC Time: %02d:%02d:%02d (24h)",
        now.tm_mday, now.tm_mon + 1, now.tm_year - 100, now.tm_wday, now.tm_hour, now.tm_min,
        now.tm_sec);
}

constexpr void (*aidingOptions[])(TestCommandResult& result) = {
    showPosition,
    dump<dumpOrbits<&AidingStore::Orbits::ephemerides>>,
    dump<dumpOrbits<&AidingStore::Orbits::almanacs>>,
    dump<dumpHealth>,
    showClock,
    [](TestCommandResult&) { gps_ForgetSavedPosition(); },
    [](TestCommandResult&) { gps_EraseAidingStore(); },
    [](TestCommandResult&) { gps_ClearStoredEphemerides(); },
    [](TestCommandResult&) {
        gps_ForgetSavedPosition();
        gps_EraseAidingStore();
    },
    [](TestCommandResult&) {
        gps_WriteSavedPosition({-370'080'555, 1'747'916'666, 700, 100});
    },
    [](TestCommandResult&) {
        gps_WriteSavedPosition({-434'894'444, 1'725'322'222, 3700, 100});
    },
};

TestStatus workOnAiding(const SidataContainer& parameters, TestCommandResult& result) {
    const auto option = onlyNumber(parameters, std::size(aidingOptions));
    if (!option) return TEST_STATUS_BAD_PARAMETER;
    if (self.dumped) return TEST_STATUS_REFUSED;
    aidingOptions[*option](result);
    return TEST_STATUS_OK;
}

}  // namespace

void gpsConsole_Navigation(const TestCommandBlock& command, TestCommandResult& result) {
    helpOrHandOver<askNavigation, navigationHelp>(command, result);
}
void gpsConsole_Forwarding(const TestCommandBlock& command, TestCommandResult& result) {
    helpOrHandOver<switchForwarding, forwardingHelp>(command, result);
}
void gpsConsole_Frames(const TestCommandBlock& command, TestCommandResult& result) {
    helpOrHandOver<sendFrames, framesHelp>(command, result);
}
void gpsConsole_Reports(const TestCommandBlock& command, TestCommandResult& result) {
    handOver<report>(command, result);
}
void gpsConsole_Command409(const TestCommandBlock& command, TestCommandResult& result) {
    helpOrHandOver<workOnAiding, aidingHelp>(command, result);
}
