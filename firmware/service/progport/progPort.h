// The programming port: a tool outside reads the radio's databases and replaces them. A message is
// a line, as text or in binary form; the answer is data, if any, a code unless all went well, and
// the prompt ">". Owns its serial channel from open to close; all in FS_CLIENT.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "hal/serial/serialChannels.h"
#include "service/progport/progSession.h"

extern const SerialOwnerOps progPort_ops;

// --- For those who carry messages out

using ProgParameters = std::span<const uint8_t>;  // they stay until the message is finished

// A message that was answered with PROG_LATER ends here.
void progPort_Finish(ProgCode code);
void progPort_SetPendingCode(ProgCode code);         // between messages: the next one gets it
bool progPort_IsChecked(ProgParameters parameters);  // by their last byte

enum ProgReply : uint8_t {
    PROG_REPLY_CHECKSUM = 0xA0,
    PROG_REPLY_DATA = 0xA1,
    PROG_REPLY_STATUS = 0xA2,
    PROG_REPLY_LONG_STATUS = 0xA3,
    PROG_REPLY_CHALLENGE = 0xA4,
};
void progPort_SendReply(ProgReply id, std::span<const uint8_t> data);

constexpr size_t PROG_BLOCK_SIZE = 255;
struct ProgBlock {
    uint8_t data[PROG_BLOCK_SIZE];
    size_t length;
    ProgCode error;
};
// False: there is no further block, or the error says why. With PROG_LATER the source is asked
// again after progPort_ResumeDataReply.
using ProgBlockSource = bool (*)(ProgSession& session, ProgBlock& block);

// Answers with all blocks of the source, each behind the prefix, as the line takes them.
ProgCode progPort_StartDataReply(ProgBlockSource source, std::span<const uint8_t> prefix);
void progPort_ResumeDataReply();
