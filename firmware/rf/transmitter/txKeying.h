// Prepares, keys and stops the transmitter, one request after the other; a newer request replaces
// the one that waits. Requests come from any task, the rest belongs to IO_HI.
#pragma once
#include "rf/transmitter/txObject.h"

enum TxResult : uint32_t {
    TX_RESULT_OFF = 0,         // of a stop
    TX_RESULT_CONFIGURED = 0,  // of a change of the object
    TX_RESULT_NOT_CONFIGURED = 1,
    TX_RESULT_ENDED = 2,       // the hardware has given the start up
    TX_RESULT_PREPARED = 3,    // also of a request to key, then without a carrier
    TX_RESULT_SUPERSEDED = 4,  // a preparation, by a request to key
    TX_RESULT_KEYED = 5,
    TX_RESULT_NOT_STARTED = 6,
    TX_RESULT_REPLACED = 7,
    TX_RESULT_OTHER_OBJECT = 8,
    TX_RESULT_INVALID = 9,
};
enum TxReason : uint32_t {
    TX_REASON_NONE = 0,
    TX_REASON_NO_OBJECT = 1,
    TX_REASON_NOT_KEYED = 5,
    TX_REASON_NOT_READY = 6,
    TX_REASON_NOT_STARTED = 7,
    TX_REASON_OTHER_OBJECT = 8,
    TX_REASON_NO_FREQUENCY = 10,
};
struct TxCompletion {
    TxConfigObject* object;
    TxResult result;
    TxReason reason;
};
using TxCallback = void (*)(const TxCompletion& completion);  // in IO_HI

void rf_RequestKey(TxConfigObject* object, TxCallback callback);
void rf_RequestPrepare(TxConfigObject* object, TxCallback callback);
void rf_RequestPrepareMode0(TxConfigObject* object, TxCallback callback);
void rf_RequestStop(TxConfigObject* object, TxCallback callback);

// Both answer with a result of the object's change and TX_REASON_OTHER_OBJECT.
void rf_PostTxObjectConfigure(TxConfigObject* object, TxCallback callback, const TxKey& key);
void rf_PostTxObjectPowerRow(TxConfigObject* object, TxCallback callback, uint32_t row);
uint32_t rf_TxKeyTime();  // ms since power-on; 0: not keyed

// As long as anybody holds the inhibit lock, the transmitter doesn't key. The handle is the
// caller's, TX_INHIBIT_NONE at first; after a release with hold the next start ends the hold.
constexpr uint8_t TX_INHIBIT_NONE = 255;
uint8_t rf_ClaimTxInhibit(uint8_t* handle);
void rf_ReleaseTxInhibit(uint8_t* handle, bool hold);

void rf_TxMachineInit();
void rf_TxMachineStop();

// What the sequencer reports; posted to IO_HI by its interrupt.
void rf_OnTxKeyed();
void rf_OnTxPrepared();
void rf_OnTxRefused();
void rf_OnTxOff();
void rf_OnTxFoundOff();  // without a report: also ends a start

// Limits the power from now on. When timed, the limit ends after 30 s, but not while the
// transmitter is on.
void rf_SetTxPowerRowTimed(uint32_t row, bool timed);
void rf_EndPowerChange();  // if its time is over; from who is about to transmit
// Interrupts a transmission for a moment, so that it goes on with the new power.
void rf_RekeyForPowerChange();
