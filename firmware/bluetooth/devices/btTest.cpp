#include "bluetooth/devices/btTest.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string_view>
#include <utility>

#include "bluetooth/kitport/btAccess.h"
#include "bluetooth/kitport/btController.h"
#include "bluetooth/kitport/btHeadset.h"
#include "bluetooth/kitport/btSerialProfile.h"
#include "bluetooth/kitport/btService.h"
#include "platform/BaseLibrary/numbers.h"

namespace {

constexpr uint32_t CONSOLE_COMMAND_ID = 193;
constexpr uint32_t DISCOVERABLE_MS = 60'000;
constexpr uint32_t SCAN_MS = 30'000;
constexpr uint32_t POLL_AGAIN_MS = 50;

constexpr char HELP[] =
    "BT commands:\rstart\r\tPower up bluetooth service - Nothing will work until you do!\r"
    "available\r\tIs bluetooth available on this device\r"
    "discoverable\r\tmake this device discoverable for 120 seconds\r"
    "scan\r\tstart scanning for remote devices\r"
    "stop_scan\r\tstop scanning for remote devices\r"
    "list visible|paired\r\tlist all visible devices (default)\r\tOr list all paired devices\r"
    "pair <scanned_device_index>\r\tPair with device in scanned devices list\r"
    "discover <scanned_device_index>\r\tUse SDAP to discover services you can connect to/\r"
    "connect <paired_device_index> <profile (opt) 1 - HSP, 2 - SPP, 3 - HFP, 4 - BLE. default 1>\r"
    "\tConnect the specified profile with device in the paired devices list\r"
    "report_at report extended AT commands\r\tMust have an HFP device connected first!\r"
    "connect_ble <scanned_device_index>\r\tConnect to ble device in the visible devices list\r"
    "disconnect <paired_device_index> <profile (opt) 1 - HSP, 2 - SPP, 3 - HFP, 4 - BLE. "
    "default 1>\r\tConnect the specified profile with device in the paired devices list\r"
    "unpair <paired_device_index>\r\tPair with device in paired devices list\r"
    "unpair_all\r\tunpair_all\rnotify <register=1/unregister=0>\rpincode <pincode_string>\r"
    "bdaddr\r\treport own BT MAC addr\rspptx <paired_device_index> <data>\r"
    "spprx <register=1/unregister=0> <paired_device_index>\rstop\r\tPower down bluetooth service\r";

enum Command : uint32_t {
    AVAILABLE,
    START,
    STOP,
    DISCOVERABLE,
    SCAN,
    STOP_SCAN,
    PAIR,
    UNPAIR,
    UNPAIR_ALL,
    CONNECT,
    DISCONNECT,
    LIST,
    NOTIFY,
    PINCODE,
    BDADDR,
    SPPTX,
    SPPRX,
    DISCOVER,
    CONNECT_BLE = 21,
    REPORT_AT,
};
enum Profile : uint32_t { PROFILE_HSP = 1, PROFILE_SPP, PROFILE_HFP, PROFILE_BLE };
enum Stack : uint32_t { STACK_OFF, STACK_CHANGES, STACK_ACTIVE };

// A line for a person, and the three numbers that stand for it in the coded form.
struct Line {
    Command command;
    bool failed;
    uint8_t event;
    const char* text;
};
constexpr Line ACTIVATED = {START, false, 1, "BLUETOOTH ACTIVATED SUCCESSFULLY"};
constexpr Line NOT_ACTIVATED = {START, true, 1, "BLUETOOTH ACTIVATION FAILED"};
constexpr Line DEACTIVATED = {STOP, false, 1, "BLUETOOTH DEACTIVATED SUCCESSFULLY"};
constexpr Line SEEN = {DISCOVERABLE, false, 2, "BLUETOOTH DISCOVERABLE"};
constexpr Line NOT_SEEN = {DISCOVERABLE, false, 2, "BLUETOOTH NOT DISCOVERABLE"};
constexpr Line SCAN_STARTED = {SCAN, false, 1, "BLUETOOTH: SCAN STARTED"};
constexpr Line PAIRED = {PAIR, false, 3, "BLUETOOTH PAIRING COMPLETED SUCCESSFULLY"};
constexpr Line NOT_PAIRED = {PAIR, true, 1, "BLUETOOTH PAIRING FAILED"};
constexpr Line WRONG_PIN = {PAIR, true, 2, "BLUETOOTH PAIRING FAILED: Pincode requested"};
constexpr Line PAIRS_NO_BLE = {PAIR, true, 3, "BLUETOOTH PAIRING FAILED: BLE device"};
constexpr Line UNPAIRED = {UNPAIR, false, 1, "BLUETOOTH UNPAIRING COMPLETED SUCCESSFULLY"};
constexpr Line ALL_UNPAIRED = {UNPAIR_ALL, false, 2, "BLUETOOTH UNPAIR ALL SUCCESS"};
constexpr Line CONNECTED = {CONNECT, false, 1, "BLUETOOTH CONNECTED SUCCESSFULLY"};
constexpr Line NOT_CONNECTED = {CONNECT, true, 1, "BLUETOOTH CONNECTION FAILED"};
constexpr Line NO_PORTS = {CONNECT, true, 2, "BLUETOOTH NO SERIAL PORTS FOUND"};
constexpr Line LACKS[] = {
    {CONNECT, true, 3, "Device does not supported hsp.\nHave you discovered profiles yet?"},
    {CONNECT, true, 4, "Device does not supported spp\nHave you discovered profiles yet?"},
    {CONNECT, true, 5, "Device does not supported hfp\nHave you discovered profiles yet?"},
    {CONNECT, true, 6, "This platform does not support ble"},
};
constexpr Line DISCONNECTED = {DISCONNECT, false, 1, "BLUETOOTH DEVICE DISCONNECTED"};
constexpr Line NONE_VISIBLE = {LIST, false, 1, "BLUETOOTH: No visible devices."};
constexpr Line NONE_PAIRED = {LIST, false, 2, "BLUETOOTH: No paired devices."};
constexpr Line NO_ADDRESS = {BDADDR, true, 1, "\nFAILED TO RETRIEVE BLUETOOTH DEVICE ADDRESS"};
constexpr Line NOT_DISCOVERED = {DISCOVER, true, 1, "SERVICE DISCOVERY FAILED"};
constexpr Line NO_BLE_DEVICE = {CONNECT_BLE, true, 1, "Device does not supported ble"};
constexpr uint8_t EVENT_NO_STACK = 0xF0, EVENT_BAD_INDEX = 0xF1, EVENT_IN_USE = 0xF2;

struct Link {
    BtEndpoint endpoint;
    BtDeviceAddress device;
};

void pollSerial(TimeoutHolder*);

constinit struct {
    void (*output)(const BtCodedReply& reply);  // null: the console
    TextBlockState help;
    Stack stack;
    bool ownsList;
    BtEndpoint discoverable;
    BtEndpoint scan;
    Link headset;
    Link serial;
    BtEndpoint poll;
    TimeoutHolder pollAgain{.callback = pollSerial};
    uint8_t received[100];
} self{};

// --- Output. What is too long is cut: it holds the names of other people's devices.

[[gnu::format(printf, 1, 2)]] void print(const char* format, ...) {
    if (self.output != nullptr) return;
    char text[SIDATA_LONGEST_TEXT + 1];
    va_list values;
    va_start(values, format);
    vsnprintf(text, sizeof text - 1, format, values);
    va_end(values);
    if (!std::string_view(text).ends_with('\n')) strcat(text, "\r");
    sidata_ReplyTextInterim(CONSOLE_COMMAND_ID, text);
}

[[gnu::format(printf, 1, 2)]] void btTest_RemoteText(const char* format, ...) {
    if (self.output == nullptr) return;
    BtCodedReply reply{{0, 1}};
    va_list values;
    va_start(values, format);
    vsnprintf(reply.line, sizeof reply.line, format, values);
    va_end(values);
    self.output(reply);
}

void btTest_Report(const Line& line) {
    print("%s", line.text);
    btTest_RemoteText("%02x%02x%02x", unsigned{line.command}, line.failed, line.event);
}

TestStatus report(const Line& line, TestStatus status = TEST_STATUS_OK) {
    btTest_Report(line);
    return status;
}

// --- Start and stop

void releaseList() {
    if (std::exchange(self.ownsList, false)) bt_DeviceListDestroy();
    self.stack = STACK_OFF;
}

void stopController(BtDeviceAddress, const BtResult&) {
    bt_StopController([](BtDeviceAddress, const BtResult&) { releaseList(); });
}

void onPairList(BtDeviceAddress, const BtResult& result) {
    if (result.ok) bt_MergePairList({static_cast<const KitDevice*>(result.list), result.count});
    self.stack = STACK_ACTIVE;
    btTest_Report(ACTIVATED);
}

void onActivated(BtDeviceAddress, const BtResult& result) {
    if (result.ok) return bt_RequestPairList(onPairList);
    btTest_Report(NOT_ACTIVATED);
    stopController(0, result);
}

void onControllerStarted(BtDeviceAddress, const BtResult& result) {
    if (result.ok) return bt_ActivateStack(onActivated, "CCTM_TEST");
    btTest_Report(NOT_ACTIVATED);
    releaseList();
}

TestStatus start(const BtCodedCommand&) {
    if (self.stack != STACK_OFF || bt_StackIsInUse()) {
        return report({START, true, EVENT_IN_USE, "BT stack is in use"}, TEST_STATUS_REFUSED);
    }
    self.stack = STACK_CHANGES;
    self.ownsList = !bt_DeviceListExists();
    if (self.ownsList) bt_DeviceListCreate();
    bt_StartController(onControllerStarted);
    return TEST_STATUS_OK;
}

void close(Link& link) {
    if (&link == &self.serial) baseLib_TimeoutCancel(&self.pollAgain);
    bt_CloseChannel(&link.endpoint);
    bt_DeviceSetConnectedByAddress(std::exchange(link.device, 0), false);
}

TestStatus stop(const BtCodedCommand&) {
    if (self.stack != STACK_ACTIVE) return report(DEACTIVATED);
    self.stack = STACK_CHANGES;
    bt_CloseChannel(&self.discoverable);
    bt_CloseChannel(&self.scan);
    close(self.headset);
    close(self.serial);
    bt_DeactivateStack(stopController);
    return report(DEACTIVATED);
}

// --- Devices

// Null, and the technician has been told.
BtDeviceRecord* deviceOf(const BtCodedCommand& command, bool amongPaired) {
    char* end;
    const unsigned long index = strtoul(command.arguments[0], &end, 10);
    const size_t count = amongPaired ? bt_CountPaired() : bt_Devices().size();
    if (end != command.arguments[0] && *end == '\0' && index < count) {
        return amongPaired ? bt_PairedAt(index) : &bt_Devices()[index];
    }
    btTest_Report(
        {static_cast<Command>(command.command), true, EVENT_BAD_INDEX, "Index too large"});
    return nullptr;
}

TestStatus available(const BtCodedCommand&) {
    print("BLUETOOTH AVAILABLE: %s", bt_DetectController());
    btTest_RemoteText("%02x00%02x", unsigned{AVAILABLE}, 1);
    return TEST_STATUS_OK;
}

TestStatus showAddress(const BtCodedCommand&) {
    if (bt_ReadLocalAddress() == 0) return report(NO_ADDRESS);
    const BtAddressText address = bt_FormatAddress(bt_ReadLocalAddress());
    print("\nLOCAL BLUETOOTH DEVICE ADDRESS: %s", address.text);
    btTest_RemoteText("%02x0000%s", unsigned{BDADDR}, address.text);
    return TEST_STATUS_OK;
}

TestStatus makeDiscoverable(const BtCodedCommand&) {
    bt_CloseChannel(&self.discoverable);
    bt_MakeDiscoverable(
        &self.discoverable,
        {[](const BtReply&) { btTest_Report(SEEN); }, [](BtError) { btTest_Report(NOT_SEEN); }},
        DISCOVERABLE_MS);
    return TEST_STATUS_OK;
}

void onFound(const BtReply& found) {
    const auto index =
        static_cast<unsigned>(bt_DeviceSeen(found.address, found.name) - bt_Devices().data());
    const BtAddressText address = bt_FormatAddress(found.address);
    print("\nBLUETOOTH DEVICE FOUND: %s DEVADDR: %s  DEVICE_ID: %u\r\n", found.name, address.text,
          index);
    btTest_RemoteText("%02x00%02x,%02x,%s,%s", unsigned{SCAN}, 2, index, address.text, found.name);
}

TestStatus stopScan(const BtCodedCommand&) {
    constexpr char COMPLETED[] = "\nBLUETOOTH EVENT: SCANNING COMPLETED\r\n";
    bt_CloseChannel(&self.scan);
    const unsigned found = bt_CountFree();
    if (found != 0) {
        print("%sBLUETOOTH SCAN: Number of Devices Found: %u", COMPLETED, found);
    } else {
        print("%sBLUETOOTH SCAN: No Devices Found.", COMPLETED);
    }
    btTest_RemoteText("%02x00%02x,%02x", unsigned{STOP_SCAN}, 1, found);
    return TEST_STATUS_OK;
}

TestStatus scan(const BtCodedCommand&) {
    bt_CloseChannel(&self.scan);
    bt_ScanDevices(&self.scan, {onFound, [](BtError) { stopScan({}); }}, SCAN_MS);
    return report(SCAN_STARTED);
}

TestStatus list(const BtCodedCommand& command) {
    const bool onlyPaired = strcmp(command.arguments[0], "paired") == 0;
    unsigned shown = 0;
    for (const BtDeviceRecord& device : bt_Devices()) {
        if (!(onlyPaired ? device.paired : device.visible)) continue;
        const unsigned index =
            onlyPaired ? shown : static_cast<unsigned>(&device - bt_Devices().data());
        const char* paired = device.paired ? "paired" : "unpaired";
        const char* connected = device.connected ? "connected" : "unconnected";
        print("%d : %s : %s : %s", static_cast<int>(index), device.name, paired, connected);
        btTest_RemoteText("%02x0000%02u,%s,%s,%s", unsigned{LIST}, index, device.name, paired,
                          connected);
        shown++;
    }
    if (shown == 0) btTest_Report(onlyPaired ? NONE_PAIRED : NONE_VISIBLE);
    return TEST_STATUS_OK;
}

void onPaired(BtDeviceAddress address, const BtResult& result) {
    if (!result.ok) return btTest_Report(result.count == KIT_WRONG_PIN ? WRONG_PIN : NOT_PAIRED);
    bt_DeviceSetPairedByAddress(address, true);
    btTest_Report(PAIRED);
}

TestStatus pair(const BtCodedCommand& command) {
    const BtDeviceRecord* device = deviceOf(command, false);
    if (device == nullptr) return TEST_STATUS_BAD_PARAMETER;
    if (bt_IsLowEnergy(device->address)) return report(PAIRS_NO_BLE);
    bt_Pair(onPaired, device->address);
    return TEST_STATUS_OK;
}

TestStatus unpair(const BtCodedCommand& command) {
    const BtDeviceRecord* device = deviceOf(command, true);
    if (device == nullptr) return TEST_STATUS_BAD_PARAMETER;
    const auto done = [](BtDeviceAddress address, const BtResult&) {
        bt_DeviceSetPairedByAddress(address, false);
        btTest_Report(UNPAIRED);
    };
    bt_Unpair(done, device->address);
    return TEST_STATUS_OK;
}

TestStatus unpairAll(const BtCodedCommand&) {
    const BtDeviceRecord* device = bt_PairedAt(0);
    if (device == nullptr) return report(ALL_UNPAIRED);
    const auto next = [](BtDeviceAddress address, const BtResult&) {
        bt_DeviceSetPairedByAddress(address, false);
        if (self.stack == STACK_ACTIVE) unpairAll({});
    };
    bt_Unpair(next, device->address);
    return TEST_STATUS_OK;
}

void onDiscovered(BtDeviceAddress address, const BtResult& result) {
    BtDeviceRecord* device = bt_FindDeviceByAddress(address);
    if (!result.ok || device == nullptr) return btTest_Report(NOT_DISCOVERED);
    const BtServiceSet& found = device->services = result.services;
    const unsigned long mask =
        found.headset << 1 | found.serialPort << 2 | found.handsFree << 3 | found.lowEnergy << 4;
    if (found.headset) print("Headset Profile (HSP) available");
    if (found.handsFree) print("Handsfree Profile (HFP) available");
    if (found.serialPort) print("Serial Port Profile (SPP) available");
    if (mask == 0) print("No supported profiles are available");
    print("\nBLUETOOTH DISCOVER SERVICE MASK: 0x%02lX", mask);
    btTest_RemoteText("%02x00%02x,%02lx", unsigned{DISCOVER}, 1, mask);
}

TestStatus discover(const BtCodedCommand& command) {
    const BtDeviceRecord* device = deviceOf(command, false);
    if (device == nullptr) return TEST_STATUS_BAD_PARAMETER;
    print("Discover Device %s", device->name);
    bt_DiscoverServices(onDiscovered, device->address);
    return TEST_STATUS_OK;
}

// --- Links

void onUp(const Link& link) {
    bt_DeviceSetConnectedByAddress(link.device, true);
    btTest_Report(CONNECTED);
}

void onDown(Link& link) {
    close(link);
    btTest_Report(NOT_CONNECTED);
}

void onReceived(const BtReply& reply) {
    uint8_t first[4]{};
    const unsigned count = reply.count;
    std::copy_n(self.received, std::min<size_t>(count, sizeof first), first);
    print("\nBLUETOOTH RX DATA. LEN:%u \n< %02x %02x %02x %02x ...", count, first[0], first[1],
          first[2], first[3]);
    btTest_RemoteText("%02x0000%u,%02x%02x%02x%02x", unsigned{SPPRX}, count, first[0], first[1],
                      first[2], first[3]);
    baseLib_TimeoutArm(&self.pollAgain, POLL_AGAIN_MS);
}

void pollSerial(TimeoutHolder*) {
    const auto later = [](BtError) { baseLib_TimeoutArm(&self.pollAgain, POLL_AGAIN_MS); };
    bt_SppPoll(&self.serial.endpoint, &self.poll, {onReceived, later}, self.received,
               sizeof self.received);
}

void onPorts(BtDeviceAddress address, const BtResult& result) {
    if (address != self.serial.device || bt_IsOpen(self.serial.endpoint)) return;
    if (result.count == 0) return btTest_Report(NO_PORTS);
    const auto up = [](const BtReply&) {
        onUp(self.serial);
        pollSerial(nullptr);
    };
    bt_SppConnect(&self.serial.endpoint, {up, [](BtError) { onDown(self.serial); }}, address,
                  static_cast<const KitPort*>(result.list)->channel);
}

// 0: there is no such profile.
uint32_t profileOf(const BtCodedCommand& command) {
    const char* text = command.arguments[1];
    if (*text == '\0') return PROFILE_HSP;
    return text[0] >= '1' && text[0] <= '4' && text[1] == '\0' ? static_cast<uint32_t>(*text - '0')
                                                               : 0;
}

TestStatus connect(const BtCodedCommand& command) {
    const uint32_t profile = profileOf(command);
    if (profile == PROFILE_BLE) return report(LACKS[profile - 1]);
    const BtDeviceRecord* device = deviceOf(command, true);
    if (device == nullptr) return TEST_STATUS_BAD_PARAMETER;
    if (profile == 0) return report(NOT_CONNECTED, TEST_STATUS_BAD_PARAMETER);
    const BtServiceSet& services = device->services;
    const bool offered[] = {services.headset, services.serialPort, services.handsFree};
    if (!offered[profile - 1]) return report(LACKS[profile - 1]);
    Link& link = profile == PROFILE_SPP ? self.serial : self.headset;
    if (bt_IsOpen(link.endpoint)) return report(NOT_CONNECTED);
    link.device = device->address;
    if (profile == PROFILE_SPP) {
        bt_SppDiscoverComPorts(onPorts, link.device);
    } else {
        bt_HspAgConnect(
            &link.endpoint,
            {[](const BtReply&) { onUp(self.headset); }, [](BtError) { onDown(self.headset); }},
            link.device);
    }
    return TEST_STATUS_OK;
}

TestStatus disconnect(const BtCodedCommand& command) {
    const BtDeviceRecord* device = deviceOf(command, true);
    if (device == nullptr) return TEST_STATUS_BAD_PARAMETER;
    Link& link = profileOf(command) == PROFILE_SPP ? self.serial : self.headset;
    if (link.device == device->address) close(link);
    return report(DISCONNECTED);
}

TestStatus connectLowEnergy(const BtCodedCommand& command) {
    const BtDeviceRecord* device = deviceOf(command, false);
    if (device == nullptr) return TEST_STATUS_BAD_PARAMETER;
    return report(bt_IsLowEnergy(device->address) ? LACKS[PROFILE_BLE - 1] : NO_BLE_DEVICE);
}

// This radio has no service that reports a headset's AT commands.
TestStatus reportAt(const BtCodedCommand& command) {
    const bool hasLink = bt_IsOpen(self.serial.endpoint) || bt_IsOpen(self.headset.endpoint);
    return hasLink ? report(NOT_CONNECTED) : connect(command);
}

TestStatus nothing(const BtCodedCommand& command) {
    btTest_RemoteText("%02x00%02x", static_cast<unsigned>(command.command), 0);
    return TEST_STATUS_OK;
}

struct Keyword {
    const char* word;
    uint32_t command;
    TestStatus (*run)(const BtCodedCommand& command);
};
constexpr Keyword keywords[] = {
    {"available", AVAILABLE, available},
    {"start", START, start},
    {"stop", STOP, stop},
    {"discoverable", DISCOVERABLE, makeDiscoverable},
    {"scan", SCAN, scan},
    {"stop_scan", STOP_SCAN, stopScan},
    {"pair", PAIR, pair},
    {"unpair", UNPAIR, unpair},
    {"unpair_all", UNPAIR_ALL, unpairAll},
    {"connect", CONNECT, connect},
    {"disconnect", DISCONNECT, disconnect},
    {"list", LIST, list},
    {"notify", NOTIFY, nothing},
    {"pincode", PINCODE, nothing},
    {"bdaddr", BDADDR, showAddress},
    {"spptx", SPPTX, nothing},
    {"spprx", SPPRX, nothing},
    {"discover", DISCOVER, discover},
    {"connect_ble", CONNECT_BLE, connectLowEnergy},
    {"report_at", REPORT_AT, reportAt},
};

TestStatus execute(const BtCodedCommand& command) {
    const Keyword* keyword = std::ranges::find(keywords, command.command, &Keyword::command);
    if (keyword == std::end(keywords)) {
        btTest_RemoteText("%02xFF%02x,%02x", static_cast<unsigned>(command.command), 0,
                          command.argumentCount);
        return TEST_STATUS_C01;
    }
    if (command.command > STOP && self.stack != STACK_ACTIVE) {
        return report(
            {static_cast<Command>(command.command), true, EVENT_NO_STACK, "BT stack not activated"},
            TEST_STATUS_BAD_PARAMETER);
    }
    return keyword->run(command);
}

// Both forms run in BLUETOOTH_MAIN, so that either may close what the other has opened.
void run(BtCodedCommand command) {
    self.output = command.output;
    const TestStatus status = execute(command);
    if (command.output != nullptr) return;
    TestCommandReply* reply = sidata_ReplyNew(CONSOLE_COMMAND_ID);
    reply->result.status = status;
    cmdText_SendReplyToConsole(reply);
}

}  // namespace

void btTest_ConsoleCommand(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    const SidataContainer& line = command.parameters;
    const size_t count =
        sidata_HasFlavour(line, sidata_FLAVOUR_COMMAND_LINE) ? sidata_ArgCount(line) : 0;
    const std::string_view word = count > 0 ? sidata_GetArg(line, 0) : "";
    const Keyword* keyword = std::ranges::find(keywords, word, &Keyword::word);
    if (keyword == std::end(keywords)) {
        self.help = {.text = HELP, .totalLength = sizeof HELP - 1};
        return sidata_ContinueTextBlock(result, &self.help);
    }
    BtCodedCommand coded{.command = keyword->command};
    for (size_t i = 1; i < count && i <= std::size(coded.arguments); i++) {
        baseLib_Strlcpy(coded.arguments[coded.argumentCount++], sidata_GetArg(line, i),
                        sizeof coded.arguments[0]);
    }
    result.final = false;
    bt_PostTestCommand(coded);
}

void bt_PostTestCommand(const BtCodedCommand& command) {
    osMsg_Call<run>(TASK_ID_BLUETOOTH_MAIN, command);
}
