#include "service/progport/progPort.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>

#include "cp/task/powerDown.h"
#include "dmr/conventional/dmrKeys.h"
#include "hal/board/boardId.h"
#include "pers/core/modes.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"
#include "service/progport/credentials.h"
#include "service/progport/progCopy.h"
#include "service/progport/progRead.h"
#include "service/progport/progVoice.h"
#include "service/progport/progWrite.h"

namespace {

constexpr int OPEN_ALREADY = 1913;

constexpr char ESCAPE = 0x10;
constexpr char END = '\r';
constexpr char PROMPT = '>';
constexpr char RESTART = '^';

constexpr size_t LONGEST_LINE = 520;
constexpr size_t LONGEST_REPLY = 1040;
constexpr uint16_t REPLY_ROOM = 539;  // the device takes the longest answer to one message

constinit struct {
    DeviceObject* device;  // null: the port isn't open
    uint32_t channel;
    ProgSession session;

    bool isBusy;      // with a message: nothing is read meanwhile
    bool isReading;   // the loop over the input runs
    bool isPrompted;  // the prompt came before the message was carried out
    ProgCode pending;
    bool isEscaped;
    bool isBinary;
    size_t length;
    uint8_t line[LONGEST_LINE];

    ProgBlockSource source;  // of a data reply; null: there is none
    uint8_t prefix[2];
    size_t prefixLength;
    uint8_t blockNumber;

    bool hasLongStatus;

    bool isUnlocked;
    bool isChallenged;
    uint32_t challenge[2];
    uint32_t keyId;
    SoftTimer* refusal;

    SoftTimer* silence;  // since the last answer
} self{};

bool isOpen() { return self.device && periph_ChannelOwner(SERIAL_OWNER_PROGRAMMING, self.channel); }

// --- Answers

struct Frame {
    char bytes[LONGEST_REPLY];
    size_t length = 0;

    void put(char byte) { bytes[length++] = byte; }
    void putEscaped(uint8_t byte) {
        const char letter = static_cast<char>(byte);
        if (letter == END || letter == ESCAPE || letter == PROMPT || letter == RESTART) put(ESCAPE);
        put(letter);
    }
    void putHex(uint8_t byte) {
        constexpr char digits[] = "0123456789ABCDEF";
        put(digits[byte >> 4]);
        put(digits[byte & 15]);
    }
};

void awaitTool();

void send(const char* bytes, size_t length) {
    if (!isOpen()) return;
    dev_Write(self.device, bytes, static_cast<uint32_t>(length));
    awaitTool();
}

// A radio that is about to restart begins nothing new: the tool would take it for the next one.
bool mayRead() { return isOpen() && !self.isBusy && !powerDown_IsUnderway(); }

void sendStatus(ProgCode code) {
    if (self.isBinary) {
        const uint8_t data[] = {code, 0};
        if (self.hasLongStatus) return progPort_SendReply(PROG_REPLY_LONG_STATUS, data);
        return progPort_SendReply(PROG_REPLY_STATUS, {data, 1});
    }
    char text[8];
    const int length =
        snprintf(text, sizeof text, self.hasLongStatus ? "{E%02u-}" : "{C%02u}", unsigned{code});
    progPort_SendReply(self.hasLongStatus ? PROG_REPLY_LONG_STATUS : PROG_REPLY_STATUS,
                       {reinterpret_cast<uint8_t*>(text), static_cast<size_t>(length)});
}

void sendPrompt() {
    if (self.pending != PROG_DONE) sendStatus(self.pending);
    self.pending = PROG_DONE;
    send(&PROMPT, 1);
    self.isPrompted = true;
}

// --- The lock

bool isLocked() { return cred_AnyAuthKind() && !self.isUnlocked && !self.session.isInternal; }

ProgCode sendChallenge() {
    if (!cred_FirstKey16(&self.keyId)) return PROG_REFUSED;
    self.challenge[0] = static_cast<uint32_t>(osClock_Microseconds());
    self.challenge[1] = paramDb_Db3Value();
    self.isChallenged = true;
    char text[29];
    snprintf(text, sizeof text, "ac%08X01%08X%08X", self.keyId, self.challenge[1],
             self.challenge[0]);
    progPort_SendReply(PROG_REPLY_CHALLENGE, {reinterpret_cast<uint8_t*>(text), sizeof text - 1});
    return PROG_DONE;
}

bool isRightAnswer(ProgParameters answer) {
    Be32 stored[CREDENTIAL_LONGEST / sizeof(Be32)];
    const size_t length = cred_Read(self.keyId, stored);
    if (length != CREDENTIAL_KEY_SIZE) sysErr_FatalStop(length, CREDENTIAL_KEY_SIZE);
    const uint32_t key[] = {stored[0], stored[1], stored[2], stored[3]};
    uint32_t block[] = {self.challenge[0], self.challenge[1]};
    baseLib_TeaEncrypt(block, key);
    const Be32 expected[] = {block[0], block[1]};
    return answer.size() >= sizeof expected &&
           memcmp(answer.data(), expected, sizeof expected) == 0;
}

// Whoever doesn't have the key waits for a restart before the next attempt.
ProgCode progPort_CheckAnswer(ProgSession&, ProgParameters parameters) {
    constexpr uint32_t RESTART_AFTER_MS = 250;
    self.isUnlocked = false;
    if (!self.isChallenged) return PROG_REFUSED;
    self.isChallenged = false;
    self.isUnlocked = isRightAnswer(parameters);
    if (self.isUnlocked) return PROG_DONE;
    if (!self.refusal) self.refusal = osTimer_CreateFunction(powerDown_RequestOnce);
    osTimer_Start(self.refusal, RESTART_AFTER_MS);
    return PROG_REFUSED;
}

// --- Small messages

ProgCode abandon(ProgSession& session, ProgParameters) {
    progPort_Abandon(session);
    return progPort_VaAbandon();
}

ProgCode checkVariant(ProgSession& session, ProgParameters parameters) {
    progPort_Abandon(session);
    const bool isAny = parameters[0] == 0 && session.isInternal;
    return isAny || parameters[0] == hal_UnitVariant() ? PROG_DONE : PROG_WRONG_VARIANT;
}

ProgCode tellVariant(ProgSession&, ProgParameters) {
    const uint8_t data[] = {0, 4, static_cast<uint8_t>(hal_UnitVariant()), 0xFF, 0, 0xFF};
    progPort_SendReply(PROG_REPLY_DATA, data);
    return PROG_DONE;
}

ProgCode tellDatabases(ProgSession&, ProgParameters) {
    constexpr uint8_t data[] = {0, 4, 0, 1, 2, 3};
    progPort_SendReply(PROG_REPLY_DATA, data);
    return PROG_DONE;
}

ProgCode useLongStatus(ProgSession&, ProgParameters) {
    self.hasLongStatus = true;
    return PROG_DONE;
}

struct LineSpeed {
    uint32_t bitsPerSecond;
    SerialSpeed speed;
};
constexpr LineSpeed speeds[] = {
    {19'200, SERIAL_SPEED_19200},
    {28'800, SERIAL_SPEED_28800},
    {115'200, SERIAL_SPEED_115200},
    {460'800, SERIAL_SPEED_460800},
};

ProgCode changeSpeed(ProgSession&, ProgParameters parameters) {
    constexpr uint32_t NOT_CHECKED = 1u << 31;
    constexpr uint32_t PROMPT_LEAVES_MS = 50;
    Be32 wanted;
    memcpy(&wanted, parameters.data(), sizeof wanted);
    if (!(wanted & NOT_CHECKED) && !progPort_IsChecked(parameters)) return PROG_WRONG_CHECK;
    const auto row = std::find_if(
        std::begin(speeds), std::end(speeds),
        [&](const LineSpeed& speed) { return speed.bitsPerSecond == (wanted & ~NOT_CHECKED); });
    const bool isPort1 = periph_FindOwnerChannels(SERIAL_OWNER_PROGRAMMING).first == 1;
    if (row == std::end(speeds) || (row->speed == SERIAL_SPEED_460800 && isPort1)) {
        return PROG_OUT_OF_RANGE;
    }
    sendPrompt();
    osTask_SleepMs(PROMPT_LEAVES_MS);
    if (!isOpen()) return PROG_DONE;
    UartConfig config;
    dev_GetConfig(self.device, &config);
    config.speed = row->speed;
    dev_SetConfig(self.device, config);
    return PROG_DONE;
}

ProgCode refuse(ProgSession&, ProgParameters) { return PROG_UNKNOWN_MESSAGE; }

// --- The messages, each before those whose keyword begins it. Lengths are those of the text form.

enum MessageOption : uint8_t { NO_OPTION, ALSO_LOCKED, PROMPT_FIRST };

struct Message {
    std::string_view keyword;
    uint8_t id;
    uint16_t shortest;
    uint16_t longest;
    ProgCode (*run)(ProgSession& session, ProgParameters parameters);
    MessageOption option = NO_OPTION;
};
constexpr uint16_t ANY = 10'000;
constexpr Message messages[] = {
    {"varm", 0x9B, 4, 8, progPort_VaErase},
    {"varh", 0x9C, 8, 8, progPort_VaReadHeader},
    {"vaw", 0x9D, 7, ANY, progPort_VaWrite},
    {"vac", 0x9E, 5, 13, progPort_VaVerify},
    {"var", 0x9F, 7, 7, progPort_VaRead},
    {"van", 0xA0, 3, 3, progPort_VaCount},
    {"vav", 0xA1, 3, 3, progPort_VaEndProgramming},
    {"vaf", 0xA2, 7, 7, progPort_VaEndWrite},
    {"cre", 0xA4, 5, 69, progPort_CopyTables},
    {"cs", 0xA3, 10, 10, progPort_CopyRange},
    {"rs", 0x87, 2, 2, progPort_ReadAgain},
    {"ws", 0x8B, 8, ANY, progPort_WriteStream, PROMPT_FIRST},
    {"ld", 0x90, 2, 2, tellVariant, ALSO_LOCKED},
    {"lp", 0x99, 2, 2, tellDatabases, ALSO_LOCKED},
    {"te", 0x97, 2, 2, useLongStatus},
    {"ar", 0x98, 2, ANY, progPort_CheckAnswer, ALSO_LOCKED},
    {"st", 0xAF, 14, ANY, refuse},
    {"b", 0x80, 1, 1, progPort_Begin},
    {"e", 0x81, 1, 1, progPort_End},
    {"a", 0x82, 1, 1, abandon},
    {"i", 0x83, 9, 9, progPort_InitCopy},
    {"l", 0x84, 1, 1, progPort_ReadTableList},
    {"r", 0x85, 3, 3, progPort_Read},
    {"x", 0x88, 15, 15, progPort_SetRange},
    {"w", 0x89, 9, ANY, progPort_Write, PROMPT_FIRST},
    {"d", 0x8A, 3, 3, checkVariant, ALSO_LOCKED},
    {"p", 0x91, 3, 3, progPort_SelectDatabase, ALSO_LOCKED},
    {"g", 0x93, 9, 11, changeSpeed},
    {"c", 0x94, 3, 11, progPort_Checksum},
};

bool isAllowed(const Message& message, ProgParameters parameters) {
    const bool readsItems = message.run == progPort_Read && parameters[0] == PROG_TABLE_OF_ITEMS;
    return message.option == ALSO_LOCKED || readsItems || !isLocked();
}

// --- From a line to its message

// Both put the parameters at the start of the line.
ProgCode takeBinary(const Message& message) {
    const size_t keyword = message.keyword.size();
    if (self.length < (message.shortest - keyword) / 2 + 1) return PROG_WRONG_LENGTH;
    if (self.length > (message.longest - keyword) / 2 + 1) return PROG_TOO_LONG;
    std::copy(self.line + 1, self.line + self.length, self.line);
    self.length--;
    return PROG_DONE;
}

bool readHex(uint8_t digit, uint8_t* value) {
    const bool isDecimal = digit >= '0' && digit <= '9';
    if (!isDecimal && (digit < 'A' || digit > 'F')) return false;
    *value = isDecimal ? digit - '0' : digit - 'A' + 10;
    return true;
}

ProgCode takeText(const Message& message) {
    const size_t keyword = message.keyword.size();
    if (self.length < message.shortest) return PROG_WRONG_LENGTH;
    if (self.length > message.longest) return PROG_TOO_LONG;
    if ((self.length - keyword) % 2 != 0) return PROG_WRONG_LENGTH;
    const uint8_t* digits = self.line + keyword;
    self.length = (self.length - keyword) / 2;
    for (size_t i = 0; i < self.length; i++) {
        uint8_t high, low;
        if (!readHex(digits[2 * i], &high) || !readHex(digits[2 * i + 1], &low)) {
            return PROG_WRONG_LENGTH;
        }
        self.line[i] = static_cast<uint8_t>(high << 4 | low);
    }
    return PROG_DONE;
}

const Message* findMessage() {
    const std::string_view line(reinterpret_cast<const char*>(self.line), self.length);
    const auto row = std::find_if(std::begin(messages), std::end(messages), [&](const Message& m) {
        return self.isBinary ? m.id == self.line[0] : line.starts_with(m.keyword);
    });
    return row == std::end(messages) ? nullptr : row;
}

ProgCode progPort_ParseMessage() {
    if (self.length == 0 || self.pending != PROG_DONE) return self.pending;
    self.isBinary = self.line[0] & 0x80;
    const Message* message = findMessage();
    if (!message) return PROG_UNKNOWN_MESSAGE;
    const ProgCode result = self.isBinary ? takeBinary(*message) : takeText(*message);
    if (result != PROG_DONE) return result;
    const ProgParameters parameters(self.line, self.length);
    if (!isAllowed(*message, parameters)) return sendChallenge();
    if (message->option == PROMPT_FIRST) sendPrompt();  // the next one may come meanwhile
    return message->run(self.session, parameters);
}

// --- The input

void progPort_ParseLine();

void postReceive(uintptr_t) { osMsg_Call<progPort_ParseLine>(TASK_ID_FS_CLIENT); }

void restartIntoBootLoader() {
    osTask_SetBootArgument(0);
    osTask_SetBootLoaderLetter(self.channel == 0 ? 'A' : '\0');
    powerDown_RequestOnce();
}

// A tool that has gone must not keep the radio from its user. One that can't do without being
// programmed stays as it is, unless it has got settings meanwhile.
void onSilence() {
    if (!isOpen()) return;
    if (progPort_IsAtWork()) return awaitTool();
    const StartStatus status = sysman_GetStartStatus();
    const bool isAskedFor = status == START_TO_PROGRAM || status == START_TO_PROGRAM_MARKED;
    if (isAskedFor || self.session.hasInstalled) restartIntoBootLoader();
}

void awaitTool() {
    constexpr uint32_t LONGEST_SILENCE_MS = 60'000;
    if (self.session.isInternal) return;
    if (!self.silence) {
        self.silence = osTimer_CreateFunction([] { osMsg_Call<onSilence>(TASK_ID_FS_CLIENT); });
    }
    osTimer_Start(self.silence, LONGEST_SILENCE_MS);
}

void finish() {
    if (!self.isPrompted) sendPrompt();
    self.isPrompted = self.isBusy = self.isBinary = false;
    self.length = 0;
}

void takeByte(uint8_t byte) {
    const char letter = static_cast<char>(byte);
    if (self.isEscaped) {
        self.isEscaped = false;
    } else if (letter == ESCAPE) {
        self.isEscaped = true;
        return;
    } else if (letter == RESTART) {
        return restartIntoBootLoader();
    } else if (letter == END) {
        self.isBusy = true;
        const ProgCode result = progPort_ParseMessage();
        if (result == PROG_LATER) return;
        progPort_SetPendingCode(result);
        return finish();
    }
    if (self.pending != PROG_DONE) return;
    if (self.length == LONGEST_LINE) {
        self.pending = PROG_TOO_LONG;
    } else {
        self.line[self.length++] = byte;
    }
}

void progPort_ParseLine() {
    self.isReading = true;
    uint8_t byte;
    while (mayRead() && dev_TxFree(self.device) >= REPLY_ROOM &&
           dev_Read(self.device, &byte, 1) == 1) {
        takeByte(byte);
    }
    self.isReading = false;
    if (!mayRead()) return;
    if (dev_TxFree(self.device) < REPLY_ROOM) {
        dev_SetTxCallback(self.device, REPLY_ROOM, postReceive);
    } else {
        dev_SetRxCallback(self.device, 1, 0, postReceive);
    }
}

// --- Data replies, a block whenever the device has room

void sendNextBlock();

void postNextBlock(uintptr_t) { osMsg_Call<sendNextBlock>(TASK_ID_FS_CLIENT); }

uintptr_t awaitRoom(uintptr_t) {
    if (isOpen()) dev_SetTxCallback(self.device, REPLY_ROOM, postNextBlock);
    return 0;
}

void sendNextBlock() {
    if (!isOpen() || !self.source) return;
    if (dev_TxFree(self.device) < REPLY_ROOM) {
        awaitRoom(0);
        return;
    }
    ProgBlock block{};
    if (!self.source(self.session, block)) {
        if (block.error == PROG_LATER) return;
        self.source = nullptr;
        return progPort_Finish(block.error);
    }
    uint8_t data[sizeof self.prefix + 2 + PROG_BLOCK_SIZE];
    uint8_t* next = std::copy_n(self.prefix, self.prefixLength, data);
    *next++ = self.blockNumber;
    *next++ = static_cast<uint8_t>(block.length);
    next = std::copy_n(block.data, block.length, next);
    progPort_SendReply(PROG_REPLY_DATA, {data, next});
    self.blockNumber = self.blockNumber == 127 ? 1 : self.blockNumber + 1;
    osTask_PostWhenIdle(awaitRoom, 0);
}

// --- Opening and closing, asked for by the network task

void progPort_Open(DeviceObject* device) {
    if (self.device) {  // the first one goes on
        sysErr_Record(OPEN_ALREADY, periph_ChannelOfDevice(device), self.channel);
        return;
    }
    self.device = device;
    self.channel = periph_ChannelOfDevice(device);
    constexpr uint32_t FIRST_INTERNAL = 3, LAST_INTERNAL = 4;
    self.session.isInternal = self.channel >= FIRST_INTERNAL && self.channel <= LAST_INTERNAL;
    self.isEscaped = false;
    self.pending = PROG_DONE;
    self.isBusy = progPort_IsAtWork();  // for the last one: then its end opens the port
    if (self.isBusy) return;
    dmrConv_ReconcileKeyStatus();
    progPort_Finish(PROG_DONE);
    // Whoever switches a radio on for a tool may take his time to connect it.
    if (!osTask_BootModeNotH() && self.silence) osTimer_Stop(self.silence);
}

void progPort_Close(DeviceObject* device) {
    if (device != self.device) return;
    self.device = nullptr;
    self.source = nullptr;
    if (self.silence) osTimer_Stop(self.silence);
    finish();
    progPort_Leave(self.session);
    progPort_VaLeave();
}

}  // namespace

const SerialOwnerOps progPort_ops = {
    .open =
        [](DeviceObject* device, SerialOwner) {
            osMsg_Call<progPort_Open>(TASK_ID_FS_CLIENT, device);
            return 0;
        },
    .close = [](DeviceObject* device) { osMsg_Call<progPort_Close>(TASK_ID_FS_CLIENT, device); },
};

void progPort_Finish(ProgCode code) {
    progPort_SetPendingCode(code);
    finish();
    if (!self.isReading) progPort_ParseLine();
}

void progPort_SetPendingCode(ProgCode code) {
    if (self.pending == PROG_DONE) self.pending = code;
}

bool progPort_IsChecked(ProgParameters parameters) {
    return baseLib_Checksum8(parameters.size() - 1, parameters.data()) == parameters.back();
}

void progPort_SendReply(ProgReply id, std::span<const uint8_t> data) {
    Frame frame;
    const bool isText = id >= PROG_REPLY_STATUS;
    if (self.isBinary) {
        frame.put(static_cast<char>(id));
        for (const uint8_t byte : data) frame.putEscaped(byte);
        if (id != PROG_REPLY_CHECKSUM && id != PROG_REPLY_CHALLENGE) {
            frame.putEscaped(baseLib_Checksum8(data.size(), data.data()) - id);
        }
    } else {
        for (const uint8_t byte : data) {
            if (isText) {
                frame.putEscaped(byte);
            } else {
                frame.putHex(byte);
            }
        }
        if (id == PROG_REPLY_DATA) frame.putHex(baseLib_Checksum8(data.size(), data.data()));
    }
    frame.put(END);
    send(frame.bytes, frame.length);
}

ProgCode progPort_StartDataReply(ProgBlockSource source, std::span<const uint8_t> prefix) {
    self.source = source;
    self.prefixLength = prefix.size();
    std::copy(prefix.begin(), prefix.end(), self.prefix);
    self.blockNumber = 0;
    awaitRoom(0);
    return PROG_LATER;
}

void progPort_ResumeDataReply() { sendNextBlock(); }
