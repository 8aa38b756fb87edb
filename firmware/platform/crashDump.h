// The record of a fatal stop: written in the RAM that a restart keeps, saved as the file "err/1"
// by the next start.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"

enum CrashKind : uint8_t { CRASH_STOP, CRASH_TRAP };

// The persistent area, see osBoot.h.
struct PersistRecord {
    uint8_t restartFlagA;
    uint8_t restartFlagB;
    uint8_t switchedOff;
    uint8_t helpWanted;  // belongs to the emergency line
    uint8_t wokenByLine;
    uint8_t answeredButtons;  // belongs to the emergency line
    uint8_t emergencyKeyTenths;
    uint8_t opensSpeaker;  // belongs to the monitor
    uint8_t pending;       // from the stop until the record is saved
    uint8_t saved;
    uint8_t reportsInputs;  // belongs to the reports of a trunked radio
    uint8_t talksAround;    // belongs to talk-around
    Be32 stops;             // without a minute of stable running between them
    uint8_t kind;
    uint8_t lowPower;  // belongs to the power limit
    Be16 scanTalksOn;  // belongs to scanning
    Be32 pc;
    Be32 info1;  // a of a stop, the type of a trap
    Be32 info2;  // b of a stop, the processor's status in a trap
    Be32 thread;
    Be32 chosenGroup;  // belongs to the settings of DMR channels
    Be64 timeUs;
    Be32 local[8];
    Be32 in[8];
    Be32 global[8];  // a trap's
    Be32 out[8];     // a trap's; of a stop only the stack pointer (6) and the return address (7)
    Be32 backtrace[15];
    Be32 backtraceCount;
    Be32 dump[60];
    uint8_t volume[4];  // belongs to the volume control
};
static_assert(sizeof(PersistRecord) == 484);

// Words that a crash record keeps of others' variables, in the order of the record. The owner tells
// at its start where they lie; what nobody told reads 0.
enum CrashWords : uint8_t {
    CRASH_WORDS_TIMERS_RUNNING,
    CRASH_WORDS_TIMERS_MOST_RUNNING,
    CRASH_WORDS_HEAP_BLOCKS,
    CRASH_WORDS_HEAP_MOST_BLOCKS,
    CRASH_WORDS_HEAP_BYTES,
    CRASH_WORDS_HEAP_MOST_BYTES,
    CRASH_WORDS_HEAP_QUARANTINE,
    CRASH_WORDS_TIMERS,
    CRASH_WORDS_CP_STATE,
    CRASH_WORDS_TIMERS_RETIRED,
    CRASH_WORDS_DMR_STATE,
    CRASH_WORDS_DSP_LINK,  // 2 words
    CRASH_WORDS_HEAP_LARGEST,
    CRASH_WORDS_OPERATING_KIND,
    CRASH_WORDS_SHUT_DOWN,             // the mode of PERS, of which shutting down is one
    CRASH_WORDS_RADIO_SERVICE_STARTS,  // how many want to hear of a power-down
    CRASH_WORDS_TASKS,                 // 15 rows of the crash record's own
    CRASH_WORDS_REAL_TIME_CLOCK = CRASH_WORDS_TASKS + 15,  // 4 words
    CRASH_WORDS_UI_ENGINE,
    CRASH_WORDS_COUNT,
};
void sysErr_KeepWords(CrashWords what, const void* words);

void sysErr_InstallTrapEntry();
void sysErr_StayStopped();  // the next stop isn't followed by a restart

void sysErr_DumpSaveAtStart();
bool sysErr_DumpExists();  // a record is pending, or was at this start
bool sysErr_DumpPendingSaved();
void sysErr_DumpMarkReported();
bool sysErr_DumpFileExists();
void sysErr_DumpDeleteAsync(void (*done)());
bool sysErr_LogAwaitsFormat();  // it begins when nobody writes to the log, and goes on
size_t sysErr_DumpReadText(char* buffer, uint32_t offset, size_t size);
uint8_t sysErr_FatalCounter();
// After a minute, or with new settings: the next start is an ordinary one again.
void sysErr_ForgetStops();
