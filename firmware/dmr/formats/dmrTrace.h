// The signalling of trunked DMR as lines in the data terminal's trace. In the CP task.
#pragma once
#include "dmr/formats/dmrMsg.h"

enum DmrTraceDirection : uint8_t { DMR_TRACE_RECEIVED, DMR_TRACE_SENT };
enum DmrTraceVoice : uint8_t {
    DMR_TRACE_NO_VOICE,
    DMR_TRACE_VOICE_HEADER,
    DMR_TRACE_VOICE_TERMINATOR,
    DMR_TRACE_PRIVACY_HEADER,
};

void dmr_CsbkTraceName(DmrPduKind kind, uint16_t channelWord, std::span<const uint8_t> octets,
                       DmrTraceDirection direction, DmrTraceVoice voice = DMR_TRACE_NO_VOICE);
void dmrTrace_QueuedEmbeddedData(uint16_t channelWord, std::span<const uint8_t> octets);
void dmrTrace_ReverseChannel(uint8_t command);
