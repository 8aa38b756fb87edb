#include "cp/signalling/selcallSend.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "cp/channel/signallingMode.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/transmit/txEngine.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/toneDurations.h"
#include "platform/BaseLibrary/boundedList.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "storage/config/dbGet.h"

namespace {

constexpr size_t MOST_CODES = 64;
constexpr size_t MOST_ELEMENTS = 9;
constexpr size_t LEAD_IN_GAPS = 2;
constexpr uint8_t BEEP_TONE = 6;
constexpr uint16_t BEEP_MS = 500;

// What a tone is in its call, which decides how long it lasts.
enum ToneRole : uint8_t {
    TONE_OF_ADDRESS,
    TONE_FIRST,  // of the first address
    TONE_OF_STATUS,
    TONE_OF_PREFIX,
    TONE_GAP,
    TONE_BEEP,
    TONE_SINGLE,
};

using Codes = BoundedList<uint8_t, SELCALL_MOST_DIGITS>;
using Format = BoundedList<uint8_t, MOST_CODES>;  // SelcallEntry

struct Element {
    ToneRole role;
    Codes codes;
};
using SelcallSequence = BoundedList<Element, MOST_ELEMENTS>;

struct SentTone {
    uint8_t code;
    ToneRole role;
};
using SelcallSendList = BoundedList<SentTone, MOST_CODES>;

struct SequenceBlock {
    uint8_t entries[LEAD_IN_GAPS + MOST_CODES];  // in pairs, of which the second stands first
    Be16 durationsMs[TONE_DURATIONS];
    Be16 count;
    Be16 unused;
};
static_assert(sizeof(SequenceBlock) == 86);

constinit struct {
    SelcallSendList waiting;  // for the answer to its request
    bool waitingIsQuiet;

    SequenceBlock block;
    bool quiet;  // the user doesn't hear it

    bool hasText;
    Codes text;
} self{};

// --- Composing

size_t lengthOf(const SelcallSequence& sequence) {
    size_t length = 0;
    for (const Element& element : sequence) length += element.codes.size();
    return length;
}

Codes repeated(uint8_t code, size_t count) {
    Codes codes{};
    while (codes.size() < count && codes.add(code)) {
    }
    return codes;
}

Codes readCodes(ParamField field, uint16_t record) {
    Codes codes{};
    codes.count = paramDb_ReadArray(field, record, std::span<uint8_t>(codes.items));
    return codes;
}

Codes linkedCodes(ParamField field, uint16_t definition) {
    const uint16_t string = paramDb_ReadField(field, definition);
    return string == 0 ? Codes{} : readCodes(toneString_codes, string);
}

Format readFormat(ParamField field, uint16_t calls) {
    Format format{};
    format.count = paramDb_ReadArray(field, calls, std::span<uint8_t>(format.items));
    return format;
}

// Each run of equal entries becomes one element; gaps before the first tone count for nothing.
template <class ElementOf>
SelcallSequence composeByFormat(uint16_t calls, ElementOf elementOf) {
    const Format format = readFormat(selectiveCall_sendFormat, calls);
    SelcallSequence sequence{};
    for (const uint8_t* entry = format.begin(); entry != format.end();) {
        const uint8_t* next =
            std::find_if(entry, format.end(), [=](auto e) { return e != *entry; });
        const size_t run = next - entry;
        if (*entry == SELCALL_ENTRY_GAP) {
            if (lengthOf(sequence) != 0) sequence.add({TONE_GAP, repeated(SELCALL_GAP, run)});
        } else if (*entry <= SELCALL_ENTRY_PREFIX) {
            sequence.add(elementOf(*entry, run));
        }
        entry = next;
    }
    return sequence;
}

bool isDefinition(uint16_t definition) {
    return definition != 0 && definition < paramDb_RecordCount(table_callDefinition);
}

SelcallSequence selcall_ComposeFromFormat(uint16_t calls, uint16_t definition) {
    if (!isDefinition(definition)) return {};
    return composeByFormat(calls, [definition](uint8_t entry, size_t) -> Element {
        switch (entry) {
            case SELCALL_ENTRY_CALLED:
                return {TONE_OF_ADDRESS, linkedCodes(callDefinition_called, definition)};
            case SELCALL_ENTRY_CALLER:
                return {TONE_OF_ADDRESS, linkedCodes(callDefinition_caller, definition)};
            case SELCALL_ENTRY_STATUS:
                return {TONE_OF_STATUS, linkedCodes(callDefinition_status, definition)};
        }
        return {TONE_OF_PREFIX, linkedCodes(callDefinition_prefix, definition)};
    });
}

// Its last digits, or all of them behind zeros.
Codes ownAddress(uint16_t calls, size_t digits) {
    Codes own = readCodes(selectiveCall_ownAddress, calls);
    if (own.empty()) return own;
    if (own.size() > digits) own.dropFirst(own.size() - digits);
    Codes fitted = repeated(0, digits - own.size());
    for (const uint8_t code : own) fitted.add(code);
    return fitted;
}

SelcallSequence composeOwnIdentity(uint16_t calls, uint16_t definition) {
    return composeByFormat(calls, [=](uint8_t entry, size_t digits) -> Element {
        if (entry <= SELCALL_ENTRY_CALLER) return {TONE_OF_ADDRESS, ownAddress(calls, digits)};
        if (entry == SELCALL_ENTRY_STATUS || !isDefinition(definition)) return {};
        return {TONE_OF_PREFIX, linkedCodes(callDefinition_prefix, definition)};
    });
}

SelcallSequence selcall_ComposeFromSequenceRecord(uint16_t call) {
    constexpr struct {
        ToneRole role;
        ParamField digits;
        ParamField gaps;
    } parts[] = {
        {TONE_OF_PREFIX, storedCall_digitsA, storedCall_gapA},
        {TONE_OF_ADDRESS, storedCall_digitsB, storedCall_gapB},
        {TONE_OF_ADDRESS, storedCall_digitsC, storedCall_gapC},
        {TONE_OF_ADDRESS, storedCall_digitsD, storedCall_gapD},
    };
    SelcallSequence sequence{};
    if (call >= paramDb_RecordCount(table_storedCall)) return sequence;
    for (const auto& part : parts) {
        sequence.add({part.role, readCodes(part.digits, call)});
        sequence.add({TONE_GAP, repeated(SELCALL_GAP, paramDb_ReadField(part.gaps, call))});
    }
    sequence.add({TONE_OF_STATUS, readCodes(storedCall_number, call)});
    return sequence;
}

SelcallSequence oneElement(ToneRole role, const Codes& codes) { return {{{role, codes}}, 1}; }

// One digit is hexadecimal, two are decimal. None: the number doesn't fit.
std::optional<Codes> selcall_NumberToCodes(uint8_t number, uint8_t digits) {
    constexpr uint8_t HIGHEST_TONE = 15;
    if (digits == 0) return Codes{};
    if (digits > 2 || number > CALL_LEVEL_NONE) return {};
    if (digits == 1) return repeated(number, number <= HIGHEST_TONE ? 1 : 0);
    if (number == CALL_LEVEL_NONE) return Codes{};
    return Codes{{static_cast<uint8_t>(number / 10), static_cast<uint8_t>(number % 10)}, 2};
}

void selcall_InsertNumber(const SignallingItem& item, SelcallSequence& sequence) {
    Element* status = std::ranges::find(sequence, TONE_OF_STATUS, &Element::role);
    if (status == sequence.end()) return;
    status->codes = selcall_NumberToCodes(item.number, item.digits).value_or(Codes{});
}

// A dialled text must be the composed call, but for the places that it leaves open.
bool fillFromText(SelcallSequence& sequence, const char* text) {
    if (!text || strlen(text) != lengthOf(sequence)) return false;
    for (Element& element : sequence) {
        for (uint8_t& code : element.codes) {
            const auto dialled = selcall_CharToCode(*text++);
            if (!dialled) return false;
            if (code == SELCALL_FROM_TEXT) code = *dialled;
            if (code != *dialled && code != SELCALL_NUMBER && code != SELCALL_ANY) return false;
        }
    }
    return true;
}

// Empty: there is nothing to send.
SelcallSequence compose(const SignallingItem& item, uint16_t profile) {
    const uint16_t calls = dbGet_Signalling(profile);
    switch (item.itemKind) {
        case SIGNALLING_ITEM_IDENTITY:
            if (self.hasText) return oneElement(TONE_OF_ADDRESS, self.text);
            return selcall_ComposeFromSequenceRecord(item.record);
        case SIGNALLING_ITEM_REPLY:
            if (paramDb_ReadField(profile_repliesOn, profile) == PROFILE_REPLIES_ON_WITH_BEEP) {
                return oneElement(TONE_BEEP, repeated(BEEP_TONE, 1));
            }
            return selcall_ComposeFromSequenceRecord(item.record);
        case SIGNALLING_ITEM_SINGLE_TONE:
            if (selcall_Config().singleTone == SELCALL_NO_TONE) return {};
            return oneElement(TONE_SINGLE, repeated(selcall_Config().singleTone, 1));
        case SIGNALLING_ITEM_STORED_CALL:
        case SIGNALLING_ITEM_EMERGENCY:
            return selcall_ComposeFromSequenceRecord(item.record);
        case SIGNALLING_ITEM_DEFINED_CALL:
            return selcall_ComposeFromFormat(calls, item.record);
        case SIGNALLING_ITEM_DIALLED_CALL: {
            SelcallSequence sequence = selcall_ComposeFromFormat(calls, item.record);
            return fillFromText(sequence, item.text) ? sequence : SelcallSequence{};
        }
        case SIGNALLING_ITEM_OWN_ADDRESS:
            return composeOwnIdentity(calls, item.record);
        case SIGNALLING_ITEM_TEXT:
        case SIGNALLING_ITEM_LIVE_TONES:
        case SIGNALLING_ITEM_SPEECH:
        case SIGNALLING_ITEM_CALL_TYPE:
        case SIGNALLING_ITEM_PARTNER:
        case SIGNALLING_ITEM_GATEWAY_DIGITS:
        case SIGNALLING_ITEM_GATEWAY_RELEASE:
            break;
    }
    return {};
}

SelcallSendList sendListOfCall(const SignallingItem& item, uint16_t profile) {
    SelcallSequence sequence = compose(item, profile);
    selcall_InsertNumber(item, sequence);
    SelcallSendList list{};
    for (const Element& element : sequence) {
        if (element.role == TONE_OF_PREFIX && (item.options & SIGNALLING_WITHOUT_PREAMBLE))
            continue;
        for (const uint8_t code : element.codes) list.add({code, element.role});
    }
    SentTone* first = std::ranges::find(list, TONE_OF_ADDRESS, &SentTone::role);
    if (first != list.end()) first->role = TONE_FIRST;
    return list;
}

// Up to two V at its end stand for the item's number.
SelcallSendList sendListOfText(const SignallingItem& item) {
    const std::string_view text = item.text ? item.text : "";
    const std::string_view digits = text.substr(0, text.find('V'));
    const std::string_view rest = text.substr(digits.size());
    if (text.size() > MOST_CODES || (!rest.empty() && rest != "V" && rest != "VV")) return {};
    SelcallSendList list{};
    for (const char character : digits) {
        const auto code = selcall_CharToCode(character);
        if (!code) return {};
        list.add({*code, code == SELCALL_GAP ? TONE_GAP : TONE_OF_ADDRESS});
    }
    if (rest.empty()) return list;
    const auto number = selcall_NumberToCodes(item.number, item.digits);
    if (!number) {
        sysErr_Record(1044, item.number, item.digits);
        return {};
    }
    for (const uint8_t code : *number) list.add({code, TONE_OF_STATUS});
    return list;
}

// --- For the DSP

uint16_t msOf(ToneRole role, const SelcallChannelParams& config) {
    switch (role) {
        case TONE_FIRST:
            return config.toneMs * std::max<uint16_t>(config.firstToneFactor, 1);
        case TONE_GAP:
            return config.gapMs;
        case TONE_BEEP:
            return BEEP_MS;
        case TONE_SINGLE:
            return config.singleToneMs;
        case TONE_OF_ADDRESS:
        case TONE_OF_STATUS:
        case TONE_OF_PREFIX:
            break;
    }
    return config.toneMs;
}

void addEntry(ToneDurations& durations, uint8_t code, uint16_t ms) {
    constexpr uint8_t CODE_BITS = 0x1F;
    const auto place = durations.placeOf(ms);
    if (!place) sysErr_Record(749, ms);
    const uint16_t count = self.block.count;
    self.block.entries[count ^ 1] = (code & CODE_BITS) | place.value_or(0) << 5;
    self.block.count = count + 1;
}

// True: it calls a group.
bool selcall_BuildEncoderBlock(const SelcallSendList& list, bool withoutPrefix) {
    const SelcallChannelParams& config = selcall_Config();
    self.block = {};
    ToneDurations durations{self.block.durationsMs};
    for (size_t i = 0; i < LEAD_IN_GAPS; i++) addEntry(durations, SELCALL_GAP, config.gapMs);

    bool callsGroup = false, hadGroupTone = false;
    uint8_t before = SELCALL_NO_TONE;
    for (size_t i = 0; i < list.size(); i++) {
        auto [code, role] = list[i];
        if (role == TONE_OF_PREFIX && withoutPrefix) continue;
        if (role == TONE_GAP && self.block.count == LEAD_IN_GAPS) continue;
        uint16_t ms = msOf(role, config);
        if (code == SELCALL_GROUP) {
            code = config.groupCode;
            if (!std::exchange(hadGroupTone, true)) ms += 2 * config.toneMs;
            if (config.plainGroupTone) ms = config.toneMs;
        }
        if (role != TONE_GAP && code == before) code = config.repeatCode;
        before = code;
        callsGroup |= code == config.groupCode && (role == TONE_FIRST || role == TONE_OF_ADDRESS);
        const bool standsAlone = i + 1 == list.size() && i > 0 && list[i - 1].role == TONE_GAP;
        addEntry(durations, code, role == TONE_OF_STATUS && standsAlone ? 2 * ms : ms);
    }
    return callsGroup;
}

// The prefix opens a repeater; on a busy channel it is open already.
void selcall_OnTransmitDecision(bool accepted) {
    const SelcallSendList list = std::exchange(self.waiting, {});
    if (!accepted) return;
    self.quiet = self.waitingIsQuiet;
    const bool withoutPrefix = selcall_Config().preambleOptional && selcall_Hooks()->wasBusy();
    if (selcall_BuildEncoderBlock(list, withoutPrefix)) {
        osMsg_SendEvent(TASK_ID_PERS, CP_SELCALL_SENT);
    }
}

// --- On air

void takeAudio() {
    if (selcall_Config().externalAudio && !self.quiet) {
        accPath_SelectExternal(EXTERNAL_AUDIO_TONE_BURST);
    }
    accPath_SetExternalFlag();
}

bool hasLeadTone(const TransmitRequest& request) { return request.aux && request.startDelayMs; }

void selcall_PrepareEncodeRoute(const TransmitRequest& request) {
    audioRoute_TxSourceA();
    audioRoute_SelectTxSource();
    audioRoute_RefreshTransmit();
    if (!hasLeadTone(request)) return;
    takeAudio();
    dsp_Cmd65(0);
}

void selcall_StartEncoder(const TransmitRequest& request) {
    if (hasLeadTone(request)) dsp_Cmd66();
    takeAudio();
    dsp_Cmd64(self.block);
    dsp_Cmd63();
}

void selcall_StopEncoder() {
    dsp_Cmd62();
    audioRoute_TxSourceAOff();
    audioRoute_TxMonitorOn();
    audioRoute_RefreshTransmit();
}

// ---

void selcall_OnTextMsg(const SelcallText& message) {
    self.hasText = message.used && message.text;
    self.text = {};
    for (const char character : std::string_view(self.hasText ? message.text : "")) {
        if (const auto code = selcall_CharToCode(character)) self.text.add(*code);
    }
}

constexpr MsgRow messages[] = {on<SelcallText::ID, selcall_OnTextMsg>};

uint8_t countStatusDigits(ParamField field, uint16_t calls, int noneCode, int tooManyCode) {
    if (calls == PARAM_NO_RECORD) {
        sysErr_Record(noneCode);
        return 0;
    }
    const Format format = readFormat(field, calls);
    uint8_t run = 0, lastRun = 0;
    for (const uint8_t entry : format) {
        run = entry == SELCALL_ENTRY_STATUS ? run + 1 : 0;
        if (run != 0) lastRun = run;
    }
    if (lastRun > 2) sysErr_Record(tooManyCode, lastRun);
    return lastRun;
}

}  // namespace

constexpr TransmitUser selcall_transmitUser{
    .start = selcall_PrepareEncodeRoute, .run = selcall_StartEncoder, .stop = selcall_StopEncoder};

void selcall_Transmit(const TransmitRequest& asked, const SignallingItem& item) {
    TransmitRequest request = asked;
    request.reason = TRANSMIT_SELCALL;
    uint16_t profile;
    if (!convSig_Record(&profile)) return cp_BuildTransmitRequest(request, TX_REFUSED_NO_CHANNEL);
    const bool isText = item.itemKind == SIGNALLING_ITEM_TEXT;
    const SelcallSendList list = isText ? sendListOfText(item) : sendListOfCall(item, profile);
    if (list.empty()) return cp_BuildTransmitRequest(request, TX_REFUSED_BAD_NUMBER);
    if (!self.waiting.empty()) return cp_BuildTransmitRequest(request, TX_REFUSED_SENDER_BUSY);

    self.waiting = list;
    self.waitingIsQuiet = item.options & SIGNALLING_WITHOUT_AUDIO_PATH;
    const SelcallChannelParams& config = selcall_Config();
    request.startDelayMs = item.options & SIGNALLING_WITHOUT_LEAD ? 0 : config.leadMs;
    request.holdMs = config.tailMs;
    request.aux = config.hasGroupTone && item.itemKind != SIGNALLING_ITEM_SINGLE_TONE;
    cp_RequestTransmit(request, selcall_OnTransmitDecision);
}

void selcall_EndTransmitReason() { cp_ApplyTransmitReason(TRANSMIT_SELCALL, false); }
void selcall_ForgetText() { self.hasText = false; }

uint8_t selcall_CallText(uint16_t profile, uint16_t definition, char* text, size_t size) {
    const SelcallSequence sequence =
        selcall_ComposeFromFormat(dbGet_Signalling(profile), definition);
    size_t length = dbGet_AppendDashes(0, text, 0, size);
    if (lengthOf(sequence) >= size) return 0;
    for (const Element& element : sequence) {
        length = dbGet_CodesToText(element.codes, text, length, size);
    }
    return length;
}

uint8_t selcall_NumberDigitCount(uint16_t calls) {
    return countStatusDigits(selectiveCall_sendFormat, calls, 20, 53);
}
uint8_t selcall_StatusDigitCount(uint16_t calls) {
    return countStatusDigits(selectiveCall_receivePattern, calls, 70, 102);
}

void sigTone_Start(uint8_t code) {
    constexpr uint16_t LONGEST_MS = 1000;
    self.block = {};
    ToneDurations durations{self.block.durationsMs};
    addEntry(durations, code, LONGEST_MS);
    selcall_PrepareEncodeRoute({});
    dsp_Cmd64(self.block);
    dsp_Cmd63();
}
void sigTone_Stop() { selcall_StopEncoder(); }

bool selcallSend_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
