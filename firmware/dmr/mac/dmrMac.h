// The DMR MAC (layer 2 of ETSI TS 102 361-1) as its users see it: a channel, its events, and jobs
// that go on the air one after the other. Behind it stands the radio's own MAC on the DSP, or a
// modem on the MAP27 link. What is received comes through dmrMacRx.h. In the CP task.
#pragma once
#include <array>
#include <optional>
#include <span>

#include "dmr/formats/dmrLc.h"
#include "dmr/mac/dmrBurst.h"
#include "platform/BaseLibrary/bufChain.h"

// A channel word is a channel's number of 12 bits, with a bit for each of its timeslots.
enum DmrSlotMask : uint16_t {
    DMR_SLOT_1 = 0x4000,
    DMR_SLOT_2 = 0x8000,
    DMR_SLOTS = DMR_SLOT_1 | DMR_SLOT_2,
};
constexpr uint16_t DMR_CHANNEL_NUMBER = 0x0FFF;

struct DmrTiming {  // a moment on the air
    uint16_t frame;
    uint32_t half;  // 0 or 1
};

using DmrBlock = std::array<uint8_t, DMR_BLOCK_SIZE>;

// --- Opening and closing

struct DmrMacConfig {  // for the DSP's modem
    uint16_t values[6] = {100, 1100, 500, 300, 600, 200};
    int16_t busyLevel;  // 0.1 dBm
    int16_t lowestLevel = -1130;
};
enum DmrMacUse : uint8_t {  // also: so many superframes of other data between two link controls
    DMR_MAC_CONVENTIONAL = 1,
    DMR_MAC_TRUNKED = 3,
};

// Opens the MAC that the personality names, with all services of dmrMacRx.h empty.
void dmrMac_Install(uint32_t ownAddress, DmrMacUse use, const DmrMacConfig& config);
void dmrMac_Close(void (*closed)());  // stops the channel first, without an event
uint32_t dmrMac_Owner();

// --- The channel

enum DmrChannelEvent : uint32_t {
    DMR_CH_STOPPED = 0x1,
    DMR_CH_BUSY = 0x2,  // one of these two after each start that succeeds
    DMR_CH_FREE = 0x4,
    DMR_CH_UNUSABLE = 0x8,  // only an external modem says so
    DMR_CH_DATA_SYNC = 0x10,
    DMR_CH_VOICE_SYNC = 0x20,
    DMR_CH_NO_SYNC = 0x40,
    DMR_CH_BURST = 0x80,
    DMR_CH_BAD_BURST = 0x100,
    DMR_CH_FAILED = 0x200,  // and stopped
    DMR_CH_SIGNAL = 0x400,
    DMR_CH_VOICE_BEGINS = 0x800,
    DMR_CH_VOICE_ENDS = 0x1000,
    DMR_CH_SENT = 0x2000,  // a burst, or the beginning of speech
    DMR_CH_TRANSMISSION_OVER = 0x4000,
    DMR_CH_NOT_SENT = 0x8000,
    DMR_CH_NO_TIMESLOT = 0x10000,
};
enum DmrSyncValue : uint32_t { DMR_SYNC_NONE, DMR_SYNC_DATA, DMR_SYNC_VOICE };

constexpr int16_t DMR_NO_LEVEL = -1400;
constexpr uint16_t DMR_NO_COLOUR_CODE = 0xFFFF;
struct DmrSignal {
    int16_t level = DMR_NO_LEVEL;  // 0.1 dBm
    uint16_t quality = 0xF0FF;     // these two as they stand here: not measured
    uint16_t errorRate = 0xB0FF;
};
struct DmrChannelReport {
    uint16_t channelWord;
    uint16_t linkId;  // another one after each start
    DmrChannelEvent event;
    DmrSignal signal;  // of DMR_CH_SIGNAL
    DmrSyncValue value;
    uint16_t colourCode;  // as last heard
};

enum DmrChannelMode : uint16_t {
    DMR_MODE_REPEATER = 0,
    DMR_MODE_WITH_REVERSE_CHANNEL = 1,  // in the other timeslot
    DMR_MODE_DIRECT = 3,
    DMR_MODE_DIRECT_WIDE = 4,
};
enum DmrAcquisition : uint16_t {
    DMR_ACQUIRE_COLOUR = 0,  // both: only this colour code
    DMR_ACQUIRE_COLOUR_TOO = 1,
    DMR_ACQUIRE_ANY = 2,
};
struct DmrChannelParams {
    uint32_t rxFrequency;
    uint32_t txFrequency;
    uint32_t powerRow;
    uint32_t bandwidth;
    bool onRaster;
    bool rasterOverride;
    uint16_t channelWord;
    DmrChannelMode mode;
    uint16_t colourCode;
    DmrAcquisition acquisition;
    void (*report)(const DmrChannelReport& report);
};
void dmrMac_StartChannel(const DmrChannelParams& params);  // also in place of a running one
void dmrMac_StopChannel();
void dmrMac_AddTimeslot(uint16_t slots);
void dmrMac_RemoveTimeslot(uint16_t slots);

enum DmrLinkMode : uint16_t {
    DMR_LINK_NONE,
    DMR_LINK_SPEECH,  // the modem follows somebody's speech
    DMR_LINK_DATA,
};
DmrLinkMode dmrMac_LinkMode();
// But for DMR_LINK_NONE, a terminator ends each packet, and the answer waits for it.
inline DmrLinkMode dmrMac_TerminatorMode() { return dmrMac_LinkMode(); }

// When a repeater gives no access, this block wakes it: so often, with so long a wait behind each.
// Null: nobody is woken.
void dmrMac_SetPreamble(const DmrBlock* wakeUp, uint16_t count, uint16_t intervalMs);

// --- Jobs

enum DmrJobResult : uint32_t {
    DMR_JOB_DONE = 0,  // and confirmed, where that was asked for
    DMR_JOB_WRONG_KIND = 1,
    DMR_JOB_FAILED = 2,
    DMR_JOB_NO_RESPONSE = 4,
    DMR_JOB_GOES_ON = 5,  // these two never reach the job's owner
    DMR_JOB_AWAITS_RESPONSE = 6,
    DMR_JOB_NO_ACCESS = 8,  // the repeater doesn't wake
    DMR_JOB_CANCELLED = 9,
    DMR_JOB_PEER_FULL = 10,
    DMR_JOB_WITHDRAWN = 11,
    DMR_JOB_CHANNEL_BUSY = 12,  // from those who look at the channel before they send
};
struct DmrJobEnd {
    uint16_t channelWord;
    DmrPduKind kind;
    uint16_t id;
    DmrJobResult result;
};
using DmrJobDone = void (*)(const DmrJobEnd& end);

struct DmrTxParams {  // what a data header says beside its addresses, and what goes out before it
    uint8_t sourcePort;
    uint8_t destinationPort;
    uint8_t ddFormat;
    uint16_t statusValue;
    uint8_t lastOctetBits;
    uint8_t firstPreambleCount;  // before the first try; 0: as before the others
    uint8_t preambleCount;
    uint8_t preambleFollowing;  // blocks that follow the last preamble of a CSBK
    std::optional<DmrBlock> preamble;
    bool isVoiceHeader;  // of DMR_PDU_RAW_BURST, which is a CSBK otherwise
};
struct DmrSendRequest {
    uint16_t channelWord;
    DmrPduKind kind;
    uint8_t flags;  // DmrDataFlags
    uint32_t destination;
    BufChainElement* payload;  // the MAC frees it, also when it refuses
    uint8_t burstParameter = 1;
    DmrTiming timing;
    uint8_t serviceValue = 2;
    uint8_t confirmationMode = 1;  // 1 goes before all others
    DmrTxParams params;
    DmrJobDone done;
};
// The job's id. 0: refused, and done isn't called.
[[nodiscard]] uint16_t dmrMac_SendData(const DmrSendRequest& request);

enum DmrCancelReason : uint32_t {
    DMR_CANCEL_NONE,
    DMR_CANCEL_CHANNEL_STOPS,
    DMR_CANCEL_WITHDRAWN,  // the job ends with DMR_JOB_WITHDRAWN, else with DMR_JOB_CANCELLED
    DMR_CANCEL_CHANNEL_BUSY,
};
constexpr uint16_t DMR_ALL_JOBS = 0;
// The job's done comes later. False: there is no such job.
bool dmrMac_CancelData(uint16_t id, DmrCancelReason reason);

// --- Speech

struct DmrSpeechRequest {
    uint16_t headers;  // so often the link control goes out first
    std::optional<DmrLcOctets> linkControl;
    std::optional<std::array<uint8_t, DMR_PI_SIZE>> privacyHeader;
    uint8_t serviceValue = 2;
    // With DMR_JOB_DONE when the speech is on the air; with another result when it doesn't get
    // there, or ends by itself. No more once its end has been asked for.
    DmrJobDone started;
};
void dmrMac_StartVoiceTransmit(const DmrSpeechRequest& request);
void dmrMac_EndVoiceTransmit(DmrJobDone ended);  // when the terminator is out

// Other link controls for the superframes of the running speech: one or two that go out once, and
// up to four that go out again and again.
void dmrMac_LoadEntries(std::span<const DmrLcOctets> entries);
void dmrMac_ClearEntries();
void dmrMac_SetEntryList(std::span<const DmrLcOctets> entries);

// --- For the two MACs

struct DmrMacOps {
    void (*open)(DmrMacUse use, const DmrMacConfig& config);
    void (*close)(void (*closed)());
    void (*startChannel)(const DmrChannelParams& params);
    void (*stopChannel)();
    void (*addTimeslot)(uint16_t slots);
    void (*removeTimeslot)(uint16_t slots);
    void (*startVoiceTransmit)(const DmrSpeechRequest& request);
    void (*endVoiceTransmit)(DmrJobDone ended);
    uint16_t (*sendData)(const DmrSendRequest& request);
    bool (*cancelData)(uint16_t id, DmrCancelReason reason);
    void (*loadEntries)(std::span<const DmrLcOctets> entries);
    void (*clearEntries)();
    void (*setPreamble)(const DmrBlock* wakeUp, uint16_t count, uint16_t intervalMs);
    void (*setEntryList)(std::span<const DmrLcOctets> entries);
};
