// Which signals of the DSP are connected: 73 candidate routes, switched by those who use the audio
// path, and sent as one list when they ask for a refresh.
#pragma once
#include <cstdint>

void audioRoute_Init();

void audioRoute_RefreshReceive();   // only while the receive side is selected
void audioRoute_RefreshTransmit();  // only while the transmit side is selected
void audioRoute_Apply();            // for the present direction, whatever is selected
void audioRoute_SelectReceive();
void audioRoute_SelectTransmit();
void audioRoute_SelectNone();
void audioRoute_SetPathMode(uint32_t mode);  // 0 or 1

void audioRoute_Mask1Set(uint32_t bit);
void audioRoute_Mask1Clear(uint32_t bit);
void audioRoute_Mask2Set(uint32_t bit);
void audioRoute_Mask2Clear(uint32_t bit);
bool audioRoute_Mask1Value();
bool audioRoute_Mask2Value();

// Switches: they take effect with the next refresh, but for AltInput, DefaultRouting and Trunk.
void audioRoute_ToneEncOn();
void audioRoute_ToneEncOff();
void audioRoute_CodeEncOn();
void audioRoute_CodeEncOff();
void audioRoute_ToneDecOn();
void audioRoute_ToneDecOff();
void audioRoute_CodeDecOn();
void audioRoute_CodeDecOff();

// Single rows lead to: 10 an auxiliary source, 49 the noise squelch, 50 the level detectors, 58 and
// 60 the speech filter with and without sub-audible signals, 63 the selective-call decoder, 64 the
// tone-sequence decoder, 65 the tone-burst decoder, 72 the standby path.
void audioRoute_Row10On();
void audioRoute_Row10Off();
void audioRoute_Row49On();
void audioRoute_Row49Off();
void audioRoute_Row50On();
void audioRoute_Row50Off();
void audioRoute_Row60On();
void audioRoute_Row60Off();
void audioRoute_Row63On();
void audioRoute_Row63Off();
void audioRoute_Row64On();
void audioRoute_Row64Off();
void audioRoute_Row65On();
void audioRoute_Row65Off();
void audioRoute_Row70On();
void audioRoute_Row70Off();
void audioRoute_Row72On();
void audioRoute_Row72Off();
void audioRoute_Row33(bool on);

void audioRoute_ModemRxOn();
void audioRoute_ModemRxOff();
void audioRoute_ModemTxPathOn();
void audioRoute_ModemTxPathOff();
void audioRoute_ModemTxOn();
void audioRoute_ModemTxOff();
void audioRoute_ModemTxAltOn();
void audioRoute_ModemTxAltOff();

void audioRoute_TxSourceA();  // selective call
void audioRoute_TxSourceAOff();
void audioRoute_TxSourceB();  // tone burst
void audioRoute_TxSourceBOff();
void audioRoute_TxSourceC();  // tone generator
void audioRoute_TxSourceCOff();
void audioRoute_HoldTxSource();
void audioRoute_ReleaseTxSource();
void audioRoute_TxMonitorOn();
void audioRoute_TxMonitorOff();
void audioRoute_SelectTxSource();
constexpr uint32_t AUDIO_TX_SOURCE_NONE = 5;
void audioRoute_SetTxSourceType(uint32_t type);
void audioRoute_ClearTxSourceType();
void audioRoute_Row0On();
void audioRoute_Row0Off();

void audioRoute_SetAltRxAudio(bool alternate);
void audioRoute_SelectRxAudio();
void audioRoute_HoldRxAudio();
void audioRoute_ReleaseRxAudio();
void audioRoute_RxAudioOff();
void audioRoute_SetRxSourceType(uint32_t type);
void audioRoute_RxSourceOn();
void audioRoute_RxSourceOff();
void audioRoute_RxSourceRoutesOn();  // of these two, only what the source type chooses
void audioRoute_RxSourceRoutesOff();
void audioRoute_TrunkOn();  // the microphone also goes to the speech detector
void audioRoute_TrunkOff();

void audioRoute_AltInputMode(uint32_t mode);  // 0 or 1
void audioRoute_AltInputEnable();
void audioRoute_AltInputReapply();
void audioRoute_AltInputDisable();
bool audioRoute_AltInputActive();
void audioRoute_SetDefaultRouting();
