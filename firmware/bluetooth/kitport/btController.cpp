#include "bluetooth/kitport/btController.h"

#include <algorithm>
#include <iterator>

#include "bluetooth/devices/btDeviceList.h"
#include "bluetooth/kitport/kitKernel.h"
#include "hal/board/gpio.h"
#include "hal/serial/serialChannels.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t CHANNEL = 1;
constexpr uint32_t ANSWER_MS = 250;
constexpr uint32_t RESTART_MS = 100;  // with its patch
constexpr unsigned SCRIPT_TRIES = 8;
enum : int { ERROR_PORT_TAKEN = 1410, ERROR_SILENT, ERROR_BAD_ANSWER, ERROR_MAKER, ERROR_PATCH };

struct HciCommandDescriptor {
    uint16_t opcode;
    std::span<const uint8_t> parameters;
};
struct CommandHead {
    H4Packet type;
    Le16 opcode;
    uint8_t length;
};
struct CommandComplete {
    H4Packet type;
    uint8_t event;
    uint8_t length;  // of what follows here, and of the result
    uint8_t moreCommands;
    Le16 opcode;
    uint8_t status;
};
static_assert(sizeof(CommandHead) == 4 && sizeof(CommandComplete) == 7);
constexpr uint32_t COUNTED_IN_HEAD = 4;

constinit struct {
    DeviceObject* device;  // null: the port isn't ours
    void (*answer)(bool granted);
    void (*released)();
    const BtControllerOps* ops;
    uint8_t powerLevel = 7;
} self{};

// --- The port, in the network task

void tellAnswer(bool granted) { self.answer(granted); }

int bt_UartGranted(DeviceObject* device, SerialOwner) {
    if (self.device != nullptr) sysErr_FatalStop();
    self.device = device;
    dev_SetConfig(device, {.speed = SERIAL_SPEED_115200});
    osMsg_Call<tellAnswer>(TASK_ID_BLUETOOTH_MAIN, true);
    return 0;
}

void bt_UartRevoked(DeviceObject* device) {
    if (device != self.device) sysErr_FatalStop();
    dev_FlushRx(device);
    self.device = nullptr;
    osMsg_PostCall(TASK_ID_BLUETOOTH_MAIN, self.released);
}

void bt_UartRefused() {
    sysErr_Record(ERROR_PORT_TAKEN, periph_ChannelOwnerId(CHANNEL));
    osMsg_Call<tellAnswer>(TASK_ID_BLUETOOTH_MAIN, false);
}

constexpr SerialOwnerOps owner = {
    .open = bt_UartGranted, .close = bt_UartRevoked, .refused = bt_UartRefused};

// --- Commands without the kit

bool bt_UartReadExact(void* buffer, uint32_t count) {
    SoftTimer* limit = osTimer_CreateFunction(bt_UartEndRead);
    osTimer_StartPeriodic(limit, ANSWER_MS);
    const uint32_t read = bt_UartRead(static_cast<uint8_t*>(buffer), count, ANSWER_MS);
    osTimer_Delete(&limit);
    if (read != count) sysErr_Record(ERROR_SILENT, read, count);
    return read == count;
}

bool bt_RawHciCommand(const HciCommandDescriptor& command, void* result = nullptr,
                      uint32_t room = 0) {
    const CommandHead head{H4_COMMAND, command.opcode,
                           static_cast<uint8_t>(command.parameters.size())};
    if (self.device != nullptr) dev_FlushRx(self.device);  // what came too late for the last one
    bt_UartWrite(reinterpret_cast<const uint8_t*>(&head), sizeof head);
    if (head.length != 0) bt_UartWrite(command.parameters.data(), head.length);

    CommandComplete answer;
    if (!bt_UartReadExact(&answer, sizeof answer)) return false;
    const uint32_t rest = answer.length - COUNTED_IN_HEAD;
    if (answer.type != H4_EVENT || answer.event != HCI_COMMAND_COMPLETE ||
        answer.opcode != command.opcode || rest > room) {
        sysErr_Record(ERROR_BAD_ANSWER, command.opcode, answer.opcode);
        return false;
    }
    return (rest == 0 || bt_UartReadExact(result, rest)) && answer.status == 0;
}

bool bt_RawHciReset() { return bt_RawHciCommand({HCI_RESET}); }

bool restart() {
    osTask_SleepMs(RESTART_MS);
    return bt_RawHciReset();
}

// The first command of an image, which then begins behind it.
HciCommandDescriptor takeCommand(std::span<const uint8_t>& image) {
    constexpr size_t HEAD = 3;
    Le16 opcode;
    std::copy_n(image.begin(), sizeof opcode, opcode.bytes);
    const HciCommandDescriptor command{opcode, image.subspan(HEAD, image[HEAD - 1])};
    image = image.subspan(HEAD + command.parameters.size());
    return command;
}

template <size_t Count>
void vendor(uint16_t opcode, const uint8_t (&parameters)[Count]) {
    bt_VendorCommand(opcode, parameters);
}

template <size_t Count>
BtTestResult test(uint16_t opcode, const uint8_t (&parameters)[Count]) {
    return bt_RawHciCommand({opcode, parameters}) ? BT_TEST_DONE : BT_TEST_FAILED;
}

// --- BCM4329

bool loadPatch() {
    uint8_t greeting[2];
    if (!bt_RawHciCommand({0xFC2E}) || !bt_UartReadExact(greeting, sizeof greeting)) return false;
    for (auto rest = bt_Bcm4329Patch; !rest.empty();) {
        if (bt_RawHciCommand(takeCommand(rest))) continue;
        sysErr_Record(ERROR_PATCH, rest.size());
        return false;
    }
    return restart();
}

void initBcm4329() {
    uint8_t address[BT_ADDRESS_SIZE];
    bt_AddressToBytes(bt_ReadLocalAddress(), address);
    std::ranges::reverse(address);
    bt_VendorCommand(HCI_RESET, {});
    ctrlPort_SetBits(CONTROL_PORT_BLUETOOTH);
    vendor(0xFC01, address);
    vendor(0xFC1C, {0, 0, 0, 0, 0});
    vendor(0xFC27, {1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0});
}

BtTestResult packetsOfBcm4329(bool fixed, uint8_t channel, uint8_t) {
    if (fixed) channel = 0;
    if (!fixed && (channel < 2 || channel > 80)) return BT_TEST_BAD_CHANNEL;
    return test(0xFC51,
                {0, 0, 0x55, 0xB1, 0x29, 0x43, !fixed, channel, 4, 1, 0x0F, 0x53, 1, 0, 0, 0});
}

BtTestResult carrierOfBcm4329(uint8_t channel, uint8_t power, uint8_t kind, uint8_t pattern) {
    if (kind > 2) return BT_TEST_BAD_KIND;
    if (channel < 2 || channel > 80) return BT_TEST_BAD_CHANNEL;
    if (power > 7) return BT_TEST_BAD_POWER;
    if (pattern > 5) return BT_TEST_BAD_PATTERN;
    return test(0xFC14, {0, channel, pattern, kind, power, 0, 0});
}

constexpr BtControllerOps bcm4329 = {
    .name = "BCM4329",
    .loadFirmware = loadPatch,
    .vendorInit = initBcm4329,
    .packetTest = packetsOfBcm4329,
    .transmitTest = carrierOfBcm4329,
    .endTest = [] { return test(0xFC14, {1}); },
    .receiveTest =
        [](uint8_t channel) {
            return channel > 80 ? BT_TEST_BAD_CHANNEL : test(0xFC2B, {channel, 0});
        },
};

// --- CC2564

// It also works with a part of its script.
bool loadScript() {
    for (auto rest = bt_Cc2564InitScript; !rest.empty();) {
        rest = rest.subspan(sizeof(H4Packet));
        const HciCommandDescriptor command = takeCommand(rest);
        unsigned failures = 0;
        while (failures < SCRIPT_TRIES && !bt_RawHciCommand(command)) failures++;
        if (failures < SCRIPT_TRIES) continue;
        sysErr_Record(ERROR_PATCH, rest.size());
        break;
    }
    return restart();
}

void initCc2564() {
    uint8_t address[BT_ADDRESS_SIZE];
    bt_AddressToBytes(bt_ReadLocalAddress(), address);
    bt_VendorCommand(HCI_RESET, {});
    vendor(0xFC06, address);
    vendor(0xFE10, {0, 0, 0, 0, 0xFF});
    vendor(0xFD06, {0x80, 0, 1, 0x40, 0x1F, 0, 0,    1, 0,    1, 0, 0,    0x10, 0,    0, 0, 0,
                    0x10, 0, 0, 0,    1,    0, 0x10, 0, 0x11, 0, 0, 0x10, 0,    0x11, 0, 1, 0});
    vendor(0xFD5B, {1, 1});
}

void powerOfCc2564(uint32_t powerClass) {
    constexpr uint8_t levels[] = {8, 11, 13, 15};
    if (powerClass < std::size(levels)) self.powerLevel = levels[powerClass];
    vendor(0xFDDD, {self.powerLevel});
}

BtTestResult packetsOfCc2564(bool fixed, uint8_t channel, uint8_t kind) {
    if (fixed) return test(0xFD85, {0, 0, 0xFF, 5, 5, 0, 0, 0, 0x0F, 0, 0, 0});
    if (channel > 78) return BT_TEST_BAD_CHANNEL;
    if (kind > 11) return BT_TEST_BAD_KIND;
    return test(0xFD85, {3, channel, 0xFF, kind, 5, 0, 0, 0, 0x0F, 0, 0, 0});
}

BtTestResult carrierOfCc2564(uint8_t channel, uint8_t power, uint8_t kind, uint8_t pattern) {
    if (kind > 4) return BT_TEST_BAD_KIND;
    if (channel > 78) return BT_TEST_BAD_CHANNEL;
    if (power > 15) return BT_TEST_BAD_POWER;
    if (pattern > 6) return BT_TEST_BAD_PATTERN;
    return test(0xFD84, {kind, pattern, channel, power, 0, 0, 0, 0, 0, 0, 0, 0});
}

constexpr BtControllerOps cc2564 = {
    .name = "CC2564",
    .loadFirmware = loadScript,
    .vendorInit = initCc2564,
    .setPowerClass = powerOfCc2564,
    .packetTest = packetsOfCc2564,
    .transmitTest = carrierOfCc2564,
    .endTest = [] { return test(0xFD88, {1}); },
    .receiveTest =
        [](uint8_t channel) {
            return channel > 78 ? BT_TEST_BAD_CHANNEL : test(0xFD17, {channel, 1});
        },
};

struct Model {
    uint16_t maker;
    const BtControllerOps* ops;
};
constexpr Model models[] = {{13, &cc2564}, {15, &bcm4329}};

}  // namespace

void bt_UartClaim(void (*answer)(bool granted)) {
    self.answer = answer;
    periph_PostToLowLatency(CHANNEL, SERIAL_OWNER_BLUETOOTH, &owner);
}

void bt_UartRelease(void (*released)()) {
    self.released = released;
    periph_PostRelease(CHANNEL);
}

uint32_t bt_UartWrite(const uint8_t* bytes, uint32_t length) {
    return self.device != nullptr ? dev_WriteBlocking(self.device, bytes, length) : length;
}

uint32_t bt_UartRead(uint8_t* buffer, uint32_t size, uint32_t waitMs) {
    if (self.device != nullptr) return dev_ReadBlocking(self.device, buffer, size);
    osTask_SleepMs(waitMs);
    return 0;
}

void bt_UartEndRead() {
    if (self.device != nullptr) dev_CancelWaits(self.device);
}

bool bt_DetectControllerModel() {
    struct {
        uint8_t versions[4];
        Le16 maker;
        Le16 subversion;
    } version{};
    if (!bt_RawHciReset()) return false;
    if (!bt_RawHciCommand({HCI_READ_LOCAL_VERSION}, &version, sizeof version)) return false;
    const Model* model = std::ranges::find(models, uint16_t{version.maker}, &Model::maker);
    if (model == std::end(models)) {
        sysErr_Record(ERROR_MAKER, version.maker);
        return false;
    }
    self.ops = model->ops;
    return true;
}

bool bt_ControllerLoadFirmware() { return self.ops->loadFirmware(); }
void bt_ControllerVendorInit() { self.ops->vendorInit(); }
const char* bt_DetectController() { return self.ops ? self.ops->name : "Not detected yet"; }

uint64_t bt_ReadLocalAddress() {
    uint8_t bytes[BT_ADDRESS_SIZE];
    return flash_CopyFactoryId6(bytes) ? bt_AddressFromBytes(bytes) : 0;
}
