// What PERS's modules have to do with a controller on a serial port, whose commands stand above
// them. Without a controller all of it does nothing. In the task PERS, unless said.
#pragma once
#include <cstddef>
#include <cstdint>

#include "pers/interface/callMessages.h"

enum SerProgress : uint8_t {  // the code of an event frame
    PROGRESS_CALL_ANSWERED = 0x00,
    PROGRESS_TX_REFUSED = 0x02,
    PROGRESS_EMERGENCY = 0x03,
    PROGRESS_EMERGENCY_OVER = 0x04,
    PROGRESS_CHANNEL_BUSY = 0x05,
    PROGRESS_CHANNEL_FREE = 0x06,
    PROGRESS_TALK_BEGINS = 0x07,
    PROGRESS_TALK_ENDS = 0x08,
    PROGRESS_CALL_REPEATED = 0x16,
    PROGRESS_DISABLED = 0x17,
    PROGRESS_ENABLED = 0x18,
    PROGRESS_DATA_ARRIVES = 0x19,
    PROGRESS_CALL_FLAG = 0x1C,
    PROGRESS_DELIVERY = 0x1D,  // of a short message: 1 acknowledged, 0 not, 2 refused
    PROGRESS_POSITION_RECEIVED = 0x1E,
    PROGRESS_STARTED = 0x1F,
    PROGRESS_TONE_BURST = 0x20,
    PROGRESS_CHANNEL = 0x21,
    PROGRESS_CONNECTION = 0x22,
    PROGRESS_KEY = 0x23,
    PROGRESS_ENTRY_SELECTED = 0x26,
    PROGRESS_IP_LINK = 0x29,
    PROGRESS_POSITION_TRIGGERS = 0x2C,
    PROGRESS_AUTO_ZONE = 0x2D,
    PROGRESS_CHANNEL_NAME = 0x31,
    PROGRESS_UPDATE = 0x35,
    PROGRESS_AUDIO_SOURCES = 0x38,
    PROGRESS_TALK_ROUTE = 0x39,
    PROGRESS_CALL_OVER = 0x3A,
    PROGRESS_NETWORK_MODE = 0x3B,
    PROGRESS_COUNTERS = 0x3C,
};
constexpr uint32_t PROGRESS_NO_VALUE = UINT32_MAX;

struct SerialValue {     // that the controller passes on
    uint32_t valueKind;  // 0 to 2
    uint16_t value;
};

// Somebody through whom the controller exchanges data with other radios, and asks them for their
// positions. What he can't do is null.
struct SerialDataProvider {
    bool enabled;
    bool (*isBusy)();  // what he is asked for then comes to nothing
    void (*send)(uint32_t number, bool group, const uint8_t* bytes, size_t count);
    void (*askOnce)(uint32_t number);
    void (*askWithOptions)(uint32_t number, bool first, bool second);
    void (*askWithValue)(uint32_t number, bool flag, uint16_t value);
};

struct ModemLogEntry;

struct SerialReports {
    void (*progress)(SerProgress code, uint32_t a, uint32_t b);
    // Any task.
    void (*postProgress)(SerProgress code, uint32_t a, uint32_t b);
    void (*postFrequencies)(uint32_t receiveHz, uint32_t transmitHz);
    void (*postDiagnostic)(uint16_t rssi, uint16_t bitErrors, uint16_t quality);
    void (*postModemLog)(const ModemLogEntry& entry);

    // Calls; the first two from any task.
    void (*callDone)(CallOutcome outcome, CallFailure value);
    void (*tonesDone)(CallOutcome outcome, CallFailure value);
    void (*deferCallEnd)(void (*ended)());
    void (*setCallHold)(bool allowsChannelChange);  // of the emergency that begins
    void (*setPassValueConsumer)(void (*consumer)(const SerialValue& value));

    // Data.
    bool (*isDataMode)();
    void (*writeData)(const void* bytes, size_t count);
    void (*pauseData)();       // a frame of PERS's own goes out
    void (*updateDataPath)();  // and is done with
    void (*rearmReceive)();    // the port's data have been taken
    void (*resumeAfterData)();
    // Any task. The bytes of a report are from osHeap_, and go with it.
    void (*postDataProvider)(const SerialDataProvider& provider);
    void (*postProviderReport)(uint8_t* bytes, size_t count, uint32_t number);
};
const SerialReports& sysman_SerialReports();
