// The DSP's FFSK modem, which sends and receives 16-bit words as tones: one session at a time. What
// it receives comes as events of the DSP. In the CP task.
#pragma once
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"

enum ModemFormat : uint32_t {
    MODEM_FORMAT_1 = 1,  // uses a path of its own to the transmitter
    MODEM_FORMAT_2 = 2,
};
constexpr uint16_t MODEM_SYNC_DEFAULT = 39335;

struct ModemRxRecord {
    Be16 centreHz;
    Be16 syncWords;  // 1 or 2
    Be16 syncA;
    Be16 syncB;
    Be16 unknown[4];  // constants of the DSP
    Be16 withLevels;  // 1: each word comes with its level
    Be16 format;
};
static_assert(sizeof(ModemRxRecord) == 20);

// Set-ups are kept, and sent with the next session or change of direction.
void modem_SetRxFormat(uint32_t format, uint16_t syncA, uint16_t syncB);  // syncB 0: only one
void modem_SetRxFormatDefault();
void modem_SetRxRecord(const ModemRxRecord& record);
void modem_SetTxFormat(uint32_t format, uint16_t wordA);
void modem_SetTxList(uint16_t value, uint32_t count, const uint16_t* words);  // the first 4 words
void modem_SetTxWordA(uint16_t value);
void modem_SetTxHeader(uint16_t value);  // of formats 0 and 2
bool modem_TxFormatIsOne();
void modem_ConfigureRx();
void modem_ConfigureTx();

void modem_StartReceive();
void modem_StopReceive();
void modem_StartTransmit();
void modem_EndTransmit();
bool modem_SendWords(uint16_t count, const uint16_t* words);  // false: nothing is being sent
void modem_SendCmd16();                                       // looks for the next sync word
void modem_SendCmd17();
void modem_SendCmd18();

uint16_t modem_LineState();  // a word that CP keeps here
void modem_SetLineState(uint16_t value);
