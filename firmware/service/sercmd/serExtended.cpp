#include "service/sercmd/serExtended.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "bluetooth/devices/btTest.h"
#include "cp/task/cpMessages.h"
#include "cp/task/radioEvents.h"
#include "cp/task/stunKill.h"
#include "gps/receiver/gpsFix.h"
#include "pers/core/persNotices.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/serviceMessages.h"
#include "pers/messages/dmrLinks.h"
#include "pers/records/radioStatus.h"
#include "pers/talk/modemLog.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "rf/receiver/rxTiming.h"
#include "service/sercmd/serCalls.h"
#include "service/sercmd/serEvents.h"
#include "trunking/reports/alarmReport.h"
#include "ui/engine/uiKeys.h"

namespace {

constexpr size_t NUMBER_DIGITS = 8;

constinit struct {
    uint8_t hiddenScreenParts;
    SerialDataProvider provider;
    bool reportsData;
    bool takesSentences;
    bool testsTransmission;
} self{};

struct Request {
    SerCmdLink& link;
    uint32_t operation;
    std::string_view data;

    bool isSet(size_t place) const { return place < data.size() && data[place] == '1'; }
};

// --- 00: measurements

constexpr Requester MEASURER = {4, REQUESTER_SERIAL.host};

void switchMeasurement(Measurement measurement, bool on) {
    pers_PostFor(MEASURER, MeasureControl{.value = measurement, .off = !on});
}

SerResult switchTransmitTest(Measurement measurement, std::string_view data) {
    if (data != "0" && data != "1") return SER_BAD_VALUE;
    const bool on = data == "1";
    const bool isBusy = serCmd_IsAlertActive() || serCmd_EmergencyState() != SER_NO_EMERGENCY;
    if (on && measurement == MEASURE_TEST_CALL && isBusy) return SER_NOT_NOW;
    switchMeasurement(measurement, on);
    if (measurement == MEASURE_TEST_CALL) self.testsTransmission = on;
    osMsg_SendEvent(TASK_ID_PERS, on ? NOTICE_TALK_ENDED : NOTICE_TALK_PERMITTED);
    return SER_DONE;
}

SerResult reportPeriodically(const Request& request) {
    constexpr Measurement values[] = {MEASURE_REPORT_RSSI, MEASURE_REPORT_BIT_ERRORS,
                                      MEASURE_REPORT_QUALITY};
    const auto period = serPayload_Hex(request.data, std::size(values));  // in 10 ms
    if (request.data.size() != 7 || !period) return SER_BAD_VALUE;
    bool any = false;
    for (size_t i = 0; i < std::size(values); i++) {
        switchMeasurement(values[i], request.isSet(i));
        any |= request.isSet(i);
    }
    pers_PostFor(MEASURER,
                 StatusQuery{.value = MEASURE_REPORT_PERIOD, .periodMs = any ? *period * 10 : 0});
    return SER_DONE;
}

SerResult serCmd_ExtIndication(const Request& request) {
    switch (request.operation) {
        case 0:
            return switchTransmitTest(MEASURE_TEST_CALL, request.data);
        case 1:
            return switchTransmitTest(MEASURE_SIGNAL_REPORTS, request.data);
        case 2:
            if (!request.data.empty()) return SER_BAD_VALUE;
            pers_PostFor(MEASURER, StatusQuery{.value = MEASURE_FREQUENCIES_TO_PORT});
            return SER_DONE;
        case 3:
            return reportPeriodically(request);
    }
    return SER_UNKNOWN;
}

// --- 01: the trace of scanning and voting; 04: the log of the modem

SerResult serCmd_ExtCpRequest(const Request& request) {
    constexpr uint32_t WITH_PERIOD = 3, LAST_OPTION = 7;
    if (!request.link.normalOperation) return SER_NOT_AVAILABLE;
    const size_t size = request.operation == WITH_PERIOD ? 4 : 1;
    if (request.operation > LAST_OPTION || request.data.size() != size) return SER_BAD_VALUE;
    const auto period = request.isSet(1) ? serPayload_Decimal(request.data, 2) : 0;
    if (!period) return SER_BAD_VALUE;
    osMsg_Send(TASK_ID_CP, ScanTrace{.option = request.operation,
                                     .enabled = request.isSet(0),
                                     .period = *period,
                                     .output = request.link.device});
    return SER_DONE;
}

SerResult serCmd_ExtOutputClaim(const Request& request) {
    const auto digits = serPayload_Hex(request.data);
    if (request.operation != 2 || request.data.size() != 3 || !digits) return SER_BAD_VALUE;
    const auto burstKind = static_cast<ModemLogKind>(*digits >> 8);
    const uint32_t on = *digits >> 4 & 0xF, way = *digits & 0xF;  // 0: both
    const bool exists = burstKind == MODEM_LOG_VOICE_HEADER || burstKind == MODEM_LOG_ALL ||
                        (burstKind >= MODEM_LOG_TERMINATOR && burstKind < MODEM_LOG_KINDS);
    if (!exists || on > 1 || way > MODEM_LOG_SENT) return SER_BAD_VALUE;
    if (way != MODEM_LOG_SENT) pers_SetMonitorState(burstKind, MODEM_LOG_RECEIVED, on);
    if (way != MODEM_LOG_RECEIVED) pers_SetMonitorState(burstKind, MODEM_LOG_SENT, on);
    return SER_DONE;
}

void tellModemLog(ModemLogEntry entry) {
    constexpr uint32_t WRAPS_MS = 100'000'000;
    const SerCmdLink* link = serCmd_GetLink();
    if (!link || !link->extended) return;
    SerPayload payload;
    payload.text("04").hex(entry.burstKind, 1).hex(entry.way, 1).hex(entry.sequence, 4);
    payload.decimal(entry.ms % WRAPS_MS, 8).hexBytes(entry.data, entry.length);
    serCmd_SendReport('w', payload);
}

// --- 06: the screen, and the selector

SerResult hideScreenParts(uint32_t parts) {
    constexpr uint32_t ALL =
        SCREEN_PART_TEXTS | SCREEN_PART_GLYPHS | SCREEN_PART_FUNCTIONS | SCREEN_PART_OTHER_TEXTS;
    if ((parts & ~ALL) != 0) return SER_BAD_VALUE;
    self.hiddenScreenParts = static_cast<uint8_t>(parts);
    if (parts != ALL) {
        pers_PostFor({baseLib_OwnUnitAddress(), REQUESTER_SERIAL.host},
                     ScreenCaptureRequest{.mode = SCREEN_CAPTURE_ALWAYS});
    }
    return SER_DONE;
}

SerResult turnSelector(int steps) {
    constexpr int MOST_STEPS = 99;
    if (steps == 0 || std::abs(steps) > MOST_STEPS) return SER_BAD_VALUE;
    key_TurnSelector(static_cast<int16_t>(steps));
    return SER_DONE;
}

SerResult serCmd_ExtRadioFunction(const Request& request) {
    enum : uint32_t { SCREEN = 1, KEY, SWITCH, SELECTOR, FORWARD, BACK, CONFIRM };
    const auto value = request.data.size() == 2 ? serPayload_Hex(request.data) : std::nullopt;
    if (!value) {
        if (request.operation != SCREEN) return SER_BAD_VALUE;
        pers_PostFor(REQUESTER_SERIAL, ScreenCaptureRequest{.mode = SCREEN_CAPTURE_OFF});
        return SER_DONE;
    }
    const auto number = static_cast<int>(*value);
    switch (request.operation) {
        case SCREEN:
            return hideScreenParts(*value);
        case FORWARD:
            return turnSelector(number);
        case BACK:
            return turnSelector(-number);
        case KEY:  // these are of other radios
        case SWITCH:
        case SELECTOR:
        case CONFIRM:
            return SER_NOT_AVAILABLE;
    }
    return SER_BAD_VALUE;
}

// --- 07: data over the location channel

template <class... Parameters, class... Arguments>
SerResult provide(void (*operation)(Parameters...), Arguments... arguments) {
    if (!operation) return SER_NOT_AVAILABLE;
    if (radioSvc_IsStunnedOrKilled() || self.provider.isBusy()) return SER_NOT_NOW;
    operation(arguments...);
    return SER_DONE;
}

SerResult sendData(const Request& request, uint32_t number) {
    const std::string_view digits = request.data.substr(NUMBER_DIGITS);
    uint8_t bytes[sizeof SerCmdLink::line / 2];
    if (digits.size() < 3 || !serPayload_HexBytes(digits.substr(1), bytes)) return SER_BAD_VALUE;
    return provide(self.provider.send, number, request.isSet(NUMBER_DIGITS), bytes,
                   digits.size() / 2);
}

SerResult serCmd_ExtDataMessage(const Request& request) {
    enum : uint32_t { SEND, REPORT, ASK_WITH_OPTIONS, ASK, ASK_WITH_VALUE = 8, LAST_OPERATION };
    const SerialDataProvider& provider = self.provider;
    if (!provider.enabled) return SER_NOT_AVAILABLE;
    if (request.operation > LAST_OPERATION) return SER_UNKNOWN;
    const auto number = serPayload_Decimal(request.data, 0, NUMBER_DIGITS);
    const auto value = serPayload_Decimal(request.data, NUMBER_DIGITS + 1, 4);
    const bool flag = request.isSet(NUMBER_DIGITS);
    switch (request.operation) {
        case SEND:
            return number ? sendData(request, *number) : SER_BAD_VALUE;
        case REPORT:
            self.reportsData = request.isSet(0);
            return SER_DONE;
        case ASK_WITH_OPTIONS:
            if (!number || request.data.size() < NUMBER_DIGITS + 2) return SER_BAD_VALUE;
            return provide(provider.askWithOptions, *number, flag,
                           request.isSet(NUMBER_DIGITS + 1));
        case ASK:
            return number ? provide(provider.askOnce, *number) : SER_BAD_VALUE;
        case ASK_WITH_VALUE:
            if (!number || !value) return SER_BAD_VALUE;
            return provide(provider.askWithValue, *number, flag, static_cast<uint16_t>(*value));
    }
    return SER_NOT_AVAILABLE;
}

void setProvider(SerialDataProvider provider) { self.provider = provider; }

void reportData(uint8_t* bytes, size_t count, uint32_t number) {
    if (self.reportsData) {
        SerPayload payload;
        payload.text("07").decimal(number, NUMBER_DIGITS).hexBytes(bytes, count);
        serCmd_SendReport('w', payload);
    }
    osHeap_Free(bytes);
}

// --- 08: positions from a receiver outside, as NMEA sentences

SentenceKind kindOfSentence(std::string_view sentence) {
    if (sentence.starts_with("$GPRMC")) return SENTENCE_RMC;
    if (sentence.starts_with("$GPGGA")) return SENTENCE_GGA;
    return sentence.starts_with("$GPGSA") ? SENTENCE_GSA : SENTENCE_NONE;
}

// The radio has come to its channel or site as one that has no position to report.
void reportFromNowOn(const SerCmdLink& link) {
    if (link.normalOperation) {
        locBearer_OnReceiver();
    } else {
        alarmRpt_OnReceiver();
    }
    radioSvc_BroadcastEvent(RADIO_EVENT_NEW_CHANNEL);
}

SerResult serCmd_ExtPosition(const Request& request) {
    enum : uint32_t { SENTENCE, FORGET };
    if (request.operation == FORGET) {
        gps_ResetCurrentFix();
        return SER_DONE;
    }
    if (request.operation != SENTENCE) return SER_BAD_VALUE;
    if (!self.takesSentences) {
        if (gps_IsEnabled()) return SER_NOT_AVAILABLE;
        gps_StartFromSettings();
        gps_SetExternalEnable();
        self.takesSentences = true;
        reportFromNowOn(request.link);
    }
    const SentenceKind sentenceKind = kindOfSentence(request.data);
    if (sentenceKind == SENTENCE_NONE) return SER_BAD_VALUE;
    char sentence[sizeof SerCmdLink::line]{};
    request.data.copy(sentence, sizeof sentence - 1);
    gps_HandleSentence(sentenceKind, sentence);
    return SER_DONE;
}

// --- 10: how long the radio takes

constexpr const char* noEvents[] = {"NO_EVENTS"};
constexpr TimingGroupOps pttTiming = {
    .create = [] {},
    .destroy = [] {},
    .entryCount = []() -> uint8_t { return 0; },
    .getAll = []() -> const TimeMeterEntry* { return nullptr; },
    .names = []() -> const char* const* { return noEvents; },
};

struct TimingGroup {
    uint32_t number;
    const char* name;
    const TimingGroupOps* ops;
};
constexpr TimingGroup timingGroups[] = {{1, "RECEIVER", &rxTiming_ops}, {2, "PTT", &pttTiming}};

void serCmd_SendStatisticsEntry(const TimeMeterEntry& entry, uint32_t group, uint32_t index) {
    SerPayload payload;
    payload.text("1001").decimal(group, 3).decimal(index, 3);
    payload.hex(entry.minimum, 4).hex(entry.maximum, 4).hex(entry.average, 4).hex(entry.samples, 4);
    serCmd_SendFrame('w', payload);
}

void listStatistics(const TimingGroup& group, const TimeMeterEntry* entries) {
    char line[96];
    baseLib_Snprintf(line, sizeof line, "GRP %3u: %s\n", unsigned{group.number}, group.name);
    serCmd_SendLine(line);
    for (uint8_t i = 0; i < group.ops->entryCount(); i++) {
        const TimeMeterEntry& entry = entries[i];
        baseLib_Snprintf(line, sizeof line, ">%20s, %5d, %5u, %5u, %5u, %5u\n",
                         group.ops->names()[i], static_cast<int>(entry.minimum),
                         unsigned{entry.maximum}, unsigned{entry.average}, unsigned{entry.samples},
                         static_cast<unsigned>(entry.sum));
        serCmd_SendLine(line);
    }
}

SerResult tellStatistics(const Request& request, const TimingGroup& group) {
    enum : uint32_t { COUNT = 5, ONE, ALL, LIST = 80, NOTHING };
    const TimingGroupOps& ops = *group.ops;
    const auto index = serPayload_Decimal(request.data, 3, 3);
    switch (request.operation) {
        case COUNT:
            serCmd_SendFrame(
                'w',
                SerPayload().text("1000").decimal(group.number, 3).decimal(ops.entryCount(), 3));
            return SER_DONE;
        case ONE:
            if (!index || index >= ops.entryCount()) return SER_BAD_VALUE;
            serCmd_SendStatisticsEntry(*ops.getEntry(static_cast<uint16_t>(*index)), group.number,
                                       *index);
            return SER_DONE;
        case ALL:
            for (uint8_t i = 0; i < ops.entryCount(); i++) {
                serCmd_SendStatisticsEntry(*ops.getEntry(i), group.number, i);
            }
            return SER_DONE;
        case LIST:
            listStatistics(group, ops.getAll());
            return SER_DONE;
        case NOTHING:
            return SER_DONE;
    }
    return SER_BAD_VALUE;
}

SerResult serCmd_ExtStatistics(const Request& request) {
    constexpr uint32_t CREATE = 1;
    const uint32_t number = serPayload_Decimal(request.data, 0, 3).value_or(0);
    const auto* group = std::ranges::find(timingGroups, number, &TimingGroup::number);
    if (group == std::end(timingGroups)) return SER_BAD_VALUE;
    const TimingGroupOps& ops = *group->ops;
    if (request.operation > CREATE && !ops.getAll()) return SER_BAD_VALUE;
    void (*const steps[])() = {ops.destroy, ops.create, ops.enable, ops.reset, ops.disable};
    if (request.operation >= std::size(steps)) return tellStatistics(request, *group);
    steps[request.operation]();
    return SER_DONE;
}

// --- 11: test commands of Bluetooth

constexpr uint32_t LAST_BLUETOOTH_COMMAND = 17;
constexpr int ERROR_BAD_BLUETOOTH_REPLY = 1;

void reportBluetooth(BtCodedReply reply) {
    const SerCmdLink* link = serCmd_GetLink();
    const std::string_view line(reply.line, strnlen(reply.line, sizeof reply.line));
    if (!link || !link->extended || line.size() <= 5) return;
    const auto command = serPayload_Hex(line, 0, 2);
    if (!command || command > LAST_BLUETOOTH_COMMAND) {
        sysErr_Record(ERROR_BAD_BLUETOOTH_REPLY, command.value_or(UINT32_MAX));
        return;
    }
    SerPayload payload;
    payload.text("11").decimal(*command, 2).hex(reply.numbers[0], 2).hex(reply.numbers[1], 2);
    serCmd_SendReport('w', payload.text(line.substr(2)));
}
void postReportBluetooth(const BtCodedReply& reply) {
    osMsg_Call<reportBluetooth>(TASK_ID_PERS, reply);
}

// Each argument follows a comma. The last character only ends the data.
SerResult serCmd_ExtCallRequest(const Request& request) {
    if (request.operation == 0) {
        serCmd_SendFrame('w', "0B0000");
        return SER_DONE;
    }
    if (request.operation > LAST_BLUETOOTH_COMMAND) return SER_BAD_VALUE;
    BtCodedCommand command{.command = request.operation, .output = postReportBluetooth};
    const std::string_view text = request.data.substr(0, request.data.size() - 1);
    size_t commas = 0, length = 0;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == ',' && i + 1 < text.size()) {
            commas++;
            length = 0;
        } else if (text[i] != '\0' && commas >= 1 && commas <= std::size(command.arguments)) {
            if (length == BT_LONGEST_ARGUMENT) return SER_BAD_VALUE;
            command.arguments[commas - 1][length++] = text[i];
            command.argumentCount = static_cast<uint8_t>(commas);
        }
    }
    bt_PostTestCommand(command);
    return SER_DONE;
}

struct GroupRow {
    uint32_t group;
    SerResult (*run)(const Request& request);
};
constexpr GroupRow groups[] = {
    {0, serCmd_ExtIndication},    {1, serCmd_ExtCpRequest},    {4, serCmd_ExtOutputClaim},
    {6, serCmd_ExtRadioFunction}, {7, serCmd_ExtDataMessage},  {8, serCmd_ExtPosition},
    {10, serCmd_ExtStatistics},   {11, serCmd_ExtCallRequest},
};

}  // namespace

SerResult serCmd_CmdExtended(SerCmdLink& link, std::string_view payload) {
    if (!link.extended) return SER_UNKNOWN;
    const auto group = serPayload_Decimal(payload, 0, 2);
    const auto operation = serPayload_Decimal(payload, 2, 2);
    if (!group || !operation) return SER_BAD_VALUE;
    const auto* row = std::ranges::find(groups, *group, &GroupRow::group);
    if (row == std::end(groups)) return SER_BAD_VALUE;
    return row->run({link, *operation, payload.substr(4)});
}

bool serCmd_WantsScreenPart(ScreenPart part) { return (self.hiddenScreenParts & part) == 0; }

void serCmd_RegisterDataProvider(const SerialDataProvider& provider) {
    osMsg_Call<setProvider>(TASK_ID_PERS, provider);
}
void serCmd_DataProviderReport(uint8_t* bytes, size_t count, uint32_t number) {
    osMsg_Call<reportData>(TASK_ID_PERS, bytes, count, number);
}
void serCmd_PostModemLog(const ModemLogEntry& entry) {
    osMsg_Call<tellModemLog>(TASK_ID_PERS, entry);
}
void serCmd_EndDataReports() { self.reportsData = false; }

// Behind the request that may still start it.
void serCmd_AbandonTransmitTest() {
    if (std::exchange(self.testsTransmission, false)) {
        osMsg_Call<sysAux_EndDspFlag>(TASK_ID_PERS);
    }
}
