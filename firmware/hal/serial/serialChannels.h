// Sixteen numbered serial channels and who owns them (periph_). The table changes in the network
// task alone; requests are posted there, questions are answered at once.
#pragma once
#include <cstdint>

#include "hal/serial/device.h"

enum SerialOwner : uint32_t {
    SERIAL_OWNER_CONSOLE = 0,
    SERIAL_OWNER_PROGRAMMING = 1,
    SERIAL_OWNER_SERIAL_COMMANDS = 3,
    SERIAL_OWNER_MAP27_A = 4,
    SERIAL_OWNER_MAP27_B = 5,
    SERIAL_OWNER_GNSS = 6,
    SERIAL_OWNER_GNSS_CONSOLE = 7,
    SERIAL_OWNER_ACCESSORY_LINK = 8,
    SERIAL_OWNER_DATA_PORT = 9,
    SERIAL_OWNER_BLUETOOTH = 17,
    SERIAL_OWNER_DATABASE_UPDATER = 18,
    SERIAL_OWNER_EVENT_RECORDS = 19,
    SERIAL_OWNER_BOOT_CONSOLE = 23,  // has channel 0 while nobody else wants it
    SERIAL_OWNER_NOBODY = 25,
};

constexpr uint32_t SERIAL_CHANNEL_COUNT = 16;
constexpr uint32_t SERIAL_CHANNEL_NONE = 16;

struct SerialBridge;

// What an owner does when it gets and loses a channel; the second pair is for two joined ones.
struct SerialOwnerOps {
    int (*open)(DeviceObject* device, SerialOwner owner);  // 0: done
    void (*close)(DeviceObject* device);
    int (*openBridge)(SerialBridge* bridge, DeviceObject* first, DeviceObject* second);
    void (*closeBridge)(SerialBridge* bridge, DeviceObject* first, DeviceObject* second);
    // Somebody else has the channel. Null: that stops the radio.
    void (*refused)();
    // In PERS: whoever was at the other end has gone. Told again when another one takes his place.
    // Null: nobody minds.
    void (*left)(DeviceObject* device, bool isReplaced);
    // Two joined channels: nobody uses them any more, so the next one who wants them gets them.
    // Null: he never does.
    bool (*yields)(const SerialBridge* bridge);
};

void periph_InitChannels();

void periph_PostToLowLatency(uint32_t channel, SerialOwner owner, const SerialOwnerOps* ops);
void periph_PostBridge(uint32_t firstChannel, uint32_t secondChannel, SerialOwner owner,
                       const SerialOwnerOps* ops, SerialBridge* bridge);
void periph_PostRelease(uint32_t channel);
// Only the channel's owner changes it; done may be null.
void periph_PostSetSpeed(uint32_t channel, SerialOwner owner, SerialSpeed speed,
                         void (*done)(uint32_t channel, SerialSpeed speed));
void periph_PostSetTxDelay(uint32_t channel, SerialOwner owner, uint16_t ms);
void periph_SyncLowLatency();
void periph_CallerLeft(uint32_t channel, bool isReplaced);  // PERS alone: the device noticed it

bool periph_ChannelOwner(SerialOwner owner, uint32_t channel);
SerialOwner periph_ChannelOwnerId(uint32_t channel);
DeviceObject* periph_ChannelDevice(uint32_t channel);
const SerialOwnerOps* periph_ChannelOps(uint32_t channel);
SerialBridge* periph_BridgeContext(uint32_t channel);
void periph_OwnerCheck(uint32_t channel);  // stops for a channel that doesn't exist
uint32_t periph_ChannelOfDevice(const DeviceObject* device);
bool periph_IsSocket(uint32_t channel);
bool periph_ChannelBusy(uint32_t channel);  // owned by anybody but the boot console
struct SerialChannelPair {
    uint32_t first;
    uint32_t second;
};
SerialChannelPair periph_FindOwnerChannels(SerialOwner owner);
DeviceObject* periph_ConsoleDevice();

// Programs outside name ports by type: the type's channel (SERIAL_CHANNEL_NONE: it has none), and
// back.
uint32_t periph_MapType(uint32_t type);
uint32_t periph_MapOwnerToType(uint32_t channel);

struct SerialPortList {  // which ports a program outside has or may have, and their sockets
    struct {
        uint32_t portId;
        uint32_t channel = SERIAL_CHANNEL_NONE;  // the slot is empty
        uint16_t value;
    } slots[3];
};
// The one listener is called now and after every change.
void periph_SetPortListener(void (*listener)(const SerialPortList& list));

// Hooks of what stands above the ports.
// Opens the socket behind one of the channels 5 to 10. Address 10.0.0.2 is 0x0A000002.
enum SocketChannelKind : uint32_t { SOCKET_CHANNEL_TCP = 0, SOCKET_CHANNEL_UDP = 3 };
using SocketChannelOpener = DeviceObject* (*)(uint32_t channel, SocketChannelKind kind,
                                              uint32_t address, uint16_t port);
void periph_SetSocketOpener(SocketChannelOpener open);
// What a caret at the boot console does.
void periph_SetRestartRequest(void (*request)());
