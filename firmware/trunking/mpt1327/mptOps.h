// What MPT1327 offers to the call manager and to hunting. Each operation runs in its caller's task,
// and passes the work on to the MPT task.
#pragma once
#include "trunking/hunting/huntOps.h"
#include "trunking/mpt1327/mptMessages.h"
#include "trunking/system/signallingOps.h"

extern const SignallingOps mptServiceOps;
extern const TrunkProtocolOps mptProtocolOps;

CallMgrStartRecord mpt_StartRecord();  // for the selected system

// --- The call manager's requests, as the MPT task gets them; more stand in MptMessage

constexpr uint16_t MPT_MSG_CALL_REQUEST = 0x1031;
constexpr uint16_t MPT_MSG_DATA_REQUEST = 0x1032;
constexpr uint16_t MPT_MSG_REQUEST_A = 0x1033;
constexpr uint16_t MPT_MSG_SET_HUNT_BITS = 0x1034;
constexpr uint16_t MPT_MSG_REQUEST_C = 0x1037;
constexpr uint16_t MPT_MSG_PAYLOAD_DATA = 0x103A;
constexpr uint16_t MPT_MSG_SET_CHANNEL = 0x103C;
constexpr uint16_t MPT_MSG_REQUEST_B = 0x103D;
constexpr uint16_t MPT_MSG_START = 0x103E;
constexpr uint16_t MPT_MSG_SET_HUNT_WORDS = 0x1044;

template <uint16_t Id, class Request>
struct MptRequestMessage : TaskMessageBody {
    static constexpr uint16_t ID = Id;
    Request request;
};
struct MptCallSetup : CallSetupRequest {
    bool isData;
};
using MptCallRequest = MptRequestMessage<MPT_MSG_CALL_REQUEST, MptCallSetup>;
using MptDataRequest = MptRequestMessage<MPT_MSG_DATA_REQUEST, ShortDataRequest>;
using MptStatusRequest = MptRequestMessage<MPT_MSG_REQUEST_A, StatusRequest>;
using MptHuntBits = MptRequestMessage<MPT_MSG_SET_HUNT_BITS, HuntBitsChange>;
using MptDiversionRequest = MptRequestMessage<MPT_MSG_REQUEST_C, ServiceRequest>;
using MptPayloadData = MptRequestMessage<MPT_MSG_PAYLOAD_DATA, TerminalDataRequest>;
using MptChannelRequest = MptRequestMessage<MPT_MSG_SET_CHANNEL, SettingRequest>;
using MptCallBackRequest = MptRequestMessage<MPT_MSG_REQUEST_B, StoredAddressRequest>;
using MptStart = MptRequestMessage<MPT_MSG_START, SignallingStartParams>;
using MptHuntWords = MptRequestMessage<MPT_MSG_SET_HUNT_WORDS, uint32_t>;
