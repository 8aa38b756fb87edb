// The Bluetooth host-stack kit as the radio calls it. An operation that names an event is completed
// by it exactly once, from a thread of the kit and never from inside the call. Those operations
// answer 1 when they have begun; the others answer 0 when they are done.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

using KitHandle = uint16_t;    // 0: none
using KitDeviceId = uint16_t;  // 0: none. It belongs to one address for the whole run

constexpr int KIT_DONE = 0;
constexpr int KIT_BEGUN = 1;
constexpr size_t BT_NAME_SIZE = 33;
constexpr size_t BT_ADDRESS_SIZE = 6;  // the least significant byte first

enum KitEvent : uint16_t {
    KIT_NO_EVENT = 0,
    KIT_PAIRED = 0x4503,
    KIT_INQUIRY_ENDED = 0x4504,
    KIT_ACCEPTED = 0x4505,
    KIT_REJECTED = 0x4506,
    KIT_UNPAIRED = 0x450C,
    KIT_REMOTE_NAME = 0x450F,
    KIT_SERVICES_DISCOVERED = 0x4600,
    KIT_SERIAL_CONNECTED = 0x4700,
    KIT_PORTS_DISCOVERED = 0x4701,
    KIT_SERIAL_DISCONNECTED = 0x4702,
    KIT_SENT = 0x4703,
    KIT_RECEIVED = 0x4704,
    KIT_GATEWAY_CONNECTED = 0x4900,
    KIT_GATEWAY_DISCONNECTED = 0x4905,
    KIT_AUDIO_OPENED = 0x4906,
    KIT_AUDIO_CLOSED = 0x4907,
    KIT_READY = 0x850F,
    KIT_DEVICE_FOUND = 0x8510,
    KIT_PIN_WANTED = 0x8511,
    KIT_DEVICE_CALLS = 0x8512,
    KIT_DEVICE_GONE = 0x8513,
    KIT_LAST_DEVICE_NEWS = 0x8517,
    KIT_ENDED = 0x85FF,
    KIT_SERIAL_LOST = 0x8701,
    KIT_FIRST_GATEWAY_NEWS = 0x8900,
    KIT_GATEWAY_LOST = 0x8902,
    KIT_LAST_GATEWAY_NEWS = 0x8905,
};

enum KitStatus : uint32_t {
    KIT_OK = 0,
    KIT_FAILED = 7,  // refused, or out of reach
    KIT_WRONG_PIN = 20,
    KIT_NO_AUDIO = 21,
    KIT_BUSY = 22,
    KIT_NO_LINK = 23,
    KIT_NOTHING_FOUND = 27,
    KIT_PORT_REFUSED = 31,
    KIT_WAS_ON = 32,
};

struct KitDevice {
    KitDeviceId id;
    uint8_t address[BT_ADDRESS_SIZE];
    char name[BT_NAME_SIZE];
};
struct KitEventData {
    KitDevice device;
    uint32_t count;  // of profiles, ports or bytes
};
using KitCallback = int (*)(KitHandle context, KitHandle handle, KitEvent event, KitStatus status,
                            const KitEventData& data);

// --- What the port gives the kit before it starts; the rest is in kitKernel.h.

struct KitHooks {
    void (*areaReset)();
    void* (*areaAllocate)(size_t size);
    void* (*areaCheck)(void* place);
    const char* const* configuration;
    int (*save)(const uint8_t* data, uint32_t length);
    uint32_t (*load)(uint8_t* buffer);  // null: nothing is stored
    void (*initialiseController)();
    void (*write)(const uint8_t* bytes, uint32_t length);
    uint32_t (*read)(uint8_t* buffer, uint32_t size);
};
KitHooks& kitHooks();

void* _kitAlloc_(size_t size, uint32_t file, uint32_t line);  // null: the pools are empty
void kitFree(void* block);
void kitThreadEntry(uintptr_t argument);

// --- The stack

struct KitParameters {  // the numbers' meaning is the kit's own
    uint32_t first;
    char localName[252];
    uint32_t second;
    uint8_t third;
    uint32_t fourth;
    uint32_t fifth;
    uint8_t flags[2];
};
int kitInit(const KitParameters& parameters, KitCallback application,
            void (*exception)(uint32_t a, uint32_t b), KitHandle* handle);  // KIT_READY
int kitEndScheduler();                                                      // KIT_ENDED
int kitCloseApplication(KitHandle application);
int kitVendorCommand(uint16_t opcode, std::span<const uint8_t> parameters, uint32_t mostMs);

// --- Generic access (GAP)

int kitSetDiscoverable(bool on);
int kitSetConnectable(bool on);
int kitSetInquiring(bool on);  // KIT_DEVICE_FOUND for each device
int kitPairedDevices(std::span<KitDevice> devices, uint32_t* count);  // counts all
int kitPair(KitDeviceId device);                                      // KIT_PAIRED
int kitReplyPin(KitDeviceId device, const char* pin);                 // 1, and no event
int kitUnpair(KitDeviceId device);                                    // KIT_UNPAIRED
int kitAccept(KitDeviceId device);                                    // KIT_ACCEPTED
int kitReject(KitDeviceId device, uint32_t reason);                   // KIT_REJECTED

// --- Profiles. What is given for results is written until the event comes or the handle is closed.

KitHandle kitCreateProfile(KitHandle application, KitCallback callback,
                           const char* serviceName = nullptr);
int kitClose(KitHandle handle);

enum KitProfile : uint8_t { KIT_HEADSET = 0, KIT_HANDS_FREE = 2, KIT_SERIAL_PORT = 4 };
int kitDiscoverServices(KitHandle handle, KitDeviceId device, std::span<KitProfile> found,
                        bool secondAttempt);  // KIT_SERVICES_DISCOVERED

struct KitPort {
    uint8_t channel;
    char name[51];
};
int kitDiscoverPorts(KitHandle handle, KitDeviceId device,
                     std::span<KitPort> found);  // KIT_PORTS_DISCOVERED
int kitConnectSerial(KitHandle handle, KitDeviceId device,
                     uint32_t channel);                        // KIT_SERIAL_CONNECTED
int kitSend(KitHandle handle, std::span<const uint8_t> data);  // KIT_SENT
int kitReceive(KitHandle handle, std::span<uint8_t> room);     // KIT_RECEIVED, after 1 s at most
int kitDisconnectSerial(KitHandle handle);                     // KIT_SERIAL_DISCONNECTED

struct KitAudioLink {  // SCO
    uint32_t transmitBytesPerSecond;
    uint32_t receiveBytesPerSecond;
    uint16_t mostLatency;
    uint16_t voiceSetting;
    uint8_t retransmissionEffort;
    uint16_t packetTypes;
};
int kitConnectGateway(KitHandle handle, KitDeviceId device);   // KIT_GATEWAY_CONNECTED
int kitDisconnectGateway(KitHandle handle);                    // KIT_GATEWAY_DISCONNECTED
int kitOpenAudio(KitHandle handle, const KitAudioLink& link);  // KIT_AUDIO_OPENED
int kitCloseAudio(KitHandle handle);  // KIT_AUDIO_CLOSED, which also comes unasked
