#include "data/map27Codec.h"

#include <algorithm>

#include "hal/serial/streamPort.h"
#include "platform/BaseLibrary/bitRecord.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramDb.h"

namespace {

using M = ModemMessage;
constexpr size_t TYPE = 0, LENGTH = 1;  // the first two octets

constexpr BitMember<M> sentBits[] = {{17, 40, &M::timeMs}, {41, 56, &M::channelWord}};
constexpr BitMember<M> startBits[] = {{57, 60, &M::startCode}, {61, 64, &M::colourCode}};
constexpr BitMember<M> voiceBits[] = {{57, 60, &M::service},
                                      {63, &M::hasLinkControl},
                                      {64, &M::hasPrivacyHeader},
                                      {65, 72, &M::filler}};
constexpr BitMember<M> blockBits[] = {
    {57, 60, &M::typeCode}, {61, 64, &M::service},     {67, &M::compressed},
    {68, &M::confirmed},    {69, 70, &M::rate},        {71, &M::group},
    {72, &M::urgent},       {73, 96, &M::destination}, {97, 104, &M::filler}};

constexpr BitMember<M> eventBits[] = {
    {17, 32, &M::channelWord}, {33, 40, &M::eventCode}, {41, 56, &M::level}};
constexpr BitMember<M> linkControlBits[] = {{17, 32, &M::channelWord}, {41, 48, &M::level}};
constexpr BitMember<M> burstBits[] = {
    {17, 32, &M::channelWord}, {33, 36, &M::typeCode}, {37, 38, &M::rate},
    {39, &M::moreFollows},     {40, &M::bad},          {41, 56, &M::level}};

struct Layout {
    ModemMessageType type;
    std::span<const BitMember<M>> bits;
    uint8_t size;  // without its data
    uint8_t leastData, mostData;
    int lengthError;
};
constexpr Layout sentLayouts[] = {
    {MODEM_START_CHANNEL, startBits, 8}, {MODEM_STOP_CHANNEL, {}, 7},
    {MODEM_START_VOICE, voiceBits, 9},   {MODEM_END_VOICE, {}, 7},
    {MODEM_BLOCK, blockBits, 13},
};
constexpr Layout receivedLayouts[] = {
    {MODEM_EVENT, eventBits, 7, 0, 0, 109},
    {MODEM_VOICE_HEADER, linkControlBits, 6, MODEM_LC_SIZE, MODEM_LC_SIZE, 76},
    {MODEM_TERMINATOR, linkControlBits, 6, MODEM_LC_SIZE, MODEM_LC_SIZE, 76},
    {MODEM_BURST, burstBits, 7, 0, MODEM_MOST_DATA, 122},
};

constinit struct {
    void (*receive)(const ModemMessage& message);  // null: not started
    DeviceObject* device;
    bool streams;
} self{};

void append(ModemOctets& octets, std::span<const uint8_t> more) {
    for (uint8_t octet : more) octets.add(octet);
}

void onLine(StreamLine line) {
    const std::optional<ModemMessage> message =
        self.receive ? map27_DecodeMessage({line.data, line.length}) : std::nullopt;
    osHeap_Free(line.data);
    if (message) self.receive(*message);
}

void startStream() {
    if (self.streams || !self.device || !self.receive) return;
    self.streams = true;
    dev_StreamQueueShort(
        {.device = self.device,
         .onLine = [](const StreamLine& line) { osMsg_Call<onLine>(TASK_ID_CP, line); },
         .onQueueState =
             [](bool accepted) {
                 if (!accepted) sysErr_Record(247);  // the modem doesn't keep up
             }});
}

void usePort(DeviceObject* device) {
    self.device = device;
    self.streams = false;
    startStream();
}

int map27Ch_AttachSerial(DeviceObject* device, SerialOwner) {
    UartConfig config;
    dev_GetConfig(device, &config);
    config.speed = paramDb_IsLoaded(1)
                       ? static_cast<SerialSpeed>(paramDb_ReadField(airOptions_modemSpeed))
                       : SERIAL_SPEED_115200;
    dev_SetConfig(device, config);
    osMsg_Call<usePort>(TASK_ID_CP, device);
    return 0;
}
void map27Ch_DetachSerial(DeviceObject*) { osMsg_Call<usePort>(TASK_ID_CP, nullptr); }

}  // namespace

ModemOctets map27_EncodeMessage(const ModemMessage& message) {
    const Layout* layout = std::ranges::find(sentLayouts, message.type, &Layout::type);
    if (layout == std::end(sentLayouts)) sysErr_FatalStop(message.type);
    if (message.size > MODEM_MOST_DATA) {
        sysErr_Record(92, message.size);
        return {};
    }
    ModemOctets octets{.count = layout->size};
    baseLib_BitRecordWrite(sentBits, message, octets.items);
    baseLib_BitRecordWrite(layout->bits, message, octets.items);
    if (message.type == MODEM_BLOCK) append(octets, {message.data, message.size});
    if (message.hasLinkControl) append(octets, {message.data, MODEM_LC_SIZE});
    if (message.hasPrivacyHeader) append(octets, message.privacyHeader);
    octets[TYPE] = message.type;
    octets[LENGTH] = static_cast<uint8_t>(octets.size());
    return octets;
}

std::optional<ModemMessage> map27_DecodeMessage(std::span<const uint8_t> octets) {
    if (octets.size() <= LENGTH) return {};
    const Layout* layout = std::ranges::find(receivedLayouts, octets[TYPE], &Layout::type);
    if (layout == std::end(receivedLayouts)) return {};
    const size_t length = octets[LENGTH];
    if (length > octets.size() || length < layout->size + layout->leastData ||
        length > layout->size + layout->mostData) {
        sysErr_Record(layout->lengthError, length, octets.size());
        return {};
    }
    ModemMessage message{.type = layout->type, .size = static_cast<uint8_t>(length - layout->size)};
    baseLib_BitRecordRead(layout->bits, octets, &message);
    std::copy_n(octets.begin() + layout->size, message.size, message.data);
    return message;
}

constexpr SerialOwnerOps map27Ch_portOps{.open = map27Ch_AttachSerial,
                                         .close = map27Ch_DetachSerial};

void map27Ch_Start(void (*receive)(const ModemMessage& message)) {
    self.receive = receive;
    startStream();
}

void map27Ch_Stop() { self.receive = nullptr; }

void map27Ch_Send(const ModemMessage& message) {
    if (!self.receive || !self.streams) return;
    const ModemOctets octets = map27_EncodeMessage(message);
    if (octets.empty()) {
        sysErr_Record(180, message.type);
        return;
    }
    auto* line = static_cast<uint8_t*>(osHeap_Alloc(octets.size()));
    std::ranges::copy(octets, line);
    dev_StreamQueueLong(
        {.device = self.device, .data = line, .length = static_cast<uint32_t>(octets.size())});
}
