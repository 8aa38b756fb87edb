// The Bluetooth controller on the second serial port (HCI over H4): which one is fitted, its patch,
// its vendor commands and RF tests. In BLUETOOTH_MAIN. Raw commands only while the kit doesn't run.
#pragma once
#include <cstdint>
#include <span>

constexpr uint16_t HCI_RESET = 0x0C03;
constexpr uint16_t HCI_READ_LOCAL_VERSION = 0x1001;
constexpr uint8_t HCI_COMMAND_COMPLETE = 0x0E;
enum H4Packet : uint8_t { H4_COMMAND = 1, H4_DATA = 2, H4_EVENT = 4 };

// What the makers supply: HCI commands back to back, those of the script with their H4 type.
extern const std::span<const uint8_t> bt_Bcm4329Patch;
extern const std::span<const uint8_t> bt_Cc2564InitScript;

// Both answer in BLUETOOTH_MAIN. Whoever has the port already keeps it.
void bt_UartClaim(void (*answer)(bool granted));
void bt_UartRelease(void (*released)());
uint32_t bt_UartWrite(const uint8_t* bytes, uint32_t length);
// Waits for all of them; without the port, for waitMs.
uint32_t bt_UartRead(uint8_t* buffer, uint32_t size, uint32_t waitMs);
void bt_UartEndRead();  // also that of a thread which was ended while it waited

// A controller that is silent or answers something else is recorded, and the answer is false.
[[nodiscard]] bool bt_DetectControllerModel();
[[nodiscard]] bool bt_ControllerLoadFirmware();
void bt_ControllerVendorInit();  // by the kit, in its thread

const char* bt_DetectController();  // its name
uint64_t bt_ReadLocalAddress();     // 0: the factory has given it none

enum BtTestResult : uint32_t {
    BT_TEST_FAILED,
    BT_TEST_DONE,
    BT_TEST_BAD_CHANNEL,
    BT_TEST_BAD_POWER,
    BT_TEST_BAD_KIND,
    BT_TEST_BAD_PATTERN,
};
struct BtControllerOps {
    const char* name;
    bool (*loadFirmware)();
    void (*vendorInit)();
    void (*setPowerClass)(uint32_t powerClass);  // through the kit; null: it has none
    BtTestResult (*packetTest)(bool fixed, uint8_t channel, uint8_t kind);
    BtTestResult (*transmitTest)(uint8_t channel, uint8_t power, uint8_t kind, uint8_t pattern);
    BtTestResult (*endTest)();
    BtTestResult (*receiveTest)(uint8_t channel);
};
