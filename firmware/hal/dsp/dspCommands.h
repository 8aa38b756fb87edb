// Every command that the DSP knows, by its number. Those that return a value or fill an output wait
// for the DSP; one that fails stops the radio.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"

// A record of exactly so many bytes, made of Be16 and the like.
template <size_t Size>
struct DspBytes {
    const void* data;
    template <class Record>
    DspBytes(const Record& record) : data(&record) {
        static_assert(sizeof(Record) == Size && alignof(Record) == 1);
    }
};
template <size_t Size>
struct DspOutBytes {
    void* data;
    template <class Record>
    DspOutBytes(Record& record) : data(&record) {
        static_assert(sizeof(Record) == Size && alignof(Record) == 1);
    }
};

// Start and state.
uint16_t dsp_Cmd0();      // 1: the DSP runs
uint16_t dsp_Cmd1Read();  // bit 0: the DSP has found a fault in itself
uint16_t dsp_Cmd2();      // what 8 has set
uint16_t dsp_Cmd3();      // what 9 has set

// Direction, levels, routes.
void dsp_Cmd4();                    // the transmit side is in use
void dsp_Cmd5();                    // the receive side is in use
void dsp_Cmd6();                    // follows 4
void dsp_Cmd7();                    // applies routes
void dsp_Cmd8(uint16_t deviation);  // of the receive bandwidth
void dsp_Cmd9(uint16_t deviation);  // of the transmit bandwidth
void dsp_Cmd33(uint16_t silent);    // output 1
void dsp_Cmd34(uint16_t silent);    // output 2
void dsp_Cmd35(uint16_t need);      // 0: of the RF section; 1, 2: none, last was receive, transmit
void dsp_Cmd36(uint16_t pathMode);
void dsp_Cmd38(uint16_t wanted);      // the loudspeaker; 2: while the routes change
void dsp_Cmd39(uint16_t wanted);      // the microphones; 2: the same
void dsp_Cmd79(DspBytes<12> levels);  // audio levels of the receive side

// Alert tones and voice slots.
void dsp_Cmd11(DspBytes<16> segment);  // what 12 plays
void dsp_Cmd12();                      // plays it
void dsp_Cmd13();                      // stops it

// Data modem.
void dsp_Cmd14(DspBytes<20> setUp);  // receive side; begins to look for the sync word
void dsp_Cmd15(DspBytes<18> setUp);  // transmit side
void dsp_Cmd16();                    // looks for the sync word again
void dsp_Cmd17();                    // receive side, for MPT1327
void dsp_Cmd18();                    // transmit side, likewise
void dsp_Cmd19(const Be16* words, uint16_t count);  // more words to send
void dsp_Cmd80(uint16_t on);                        // transmit session

// Tone generator.
void dsp_Cmd20(uint16_t level);
void dsp_Cmd21();  // follows a new level and the end of a sequence
void dsp_Cmd22();  // plays the sequence of 23
void dsp_Cmd23(DspBytes<84> sequence);
void dsp_Cmd24(uint16_t code);  // plays one tone until 25
void dsp_Cmd25();               // stops

// Receiver: level, squelch, frequency.
uint16_t dsp_Cmd40Read(uint16_t* level);  // 0.1 dBm, signed
void dsp_Cmd42();                         // restarts the level detectors
uint32_t dsp_Cmd43();                     // two levels, the second in the high half
void dsp_Cmd44(DspBytes<10> gains, DspBytes<10> levels);
void dsp_Cmd45(uint16_t fullScaleA, uint16_t fullScaleB);  // of the level detectors, 0.1 dBm
void dsp_Cmd46(uint16_t a, DspBytes<20> thresholds, DspBytes<10> times,
               uint16_t count);                       // count: at most 5 detectors
void dsp_Cmd73(uint16_t frequency);                   // of the audio filter
void dsp_Cmd74(DspBytes<10> thresholds);              // noise squelch
void dsp_Cmd75();                                     // restarts the noise squelch
uint16_t dsp_Cmd76();                                 // frequency offset, signed
uint16_t dsp_Cmd77();                                 // for test mode
uint16_t dsp_Cmd127(uint16_t mode, uint16_t filter);  // receive bandwidth
uint16_t dsp_Cmd129();                                // for test mode

// Sub-audible tone and code.
void dsp_Cmd47(DspBytes<6> setUp);   // tone decoder
void dsp_Cmd48(DspBytes<8> setUp);   // tone encoder
void dsp_Cmd49(DspBytes<12> setUp);  // code decoder
void dsp_Cmd50(DspBytes<12> setUp);  // code encoder
void dsp_Cmd51();                    // starts the tone decoder
void dsp_Cmd52();                    // follows the set-up of the tone encoder
void dsp_Cmd53();                    // starts the code decoder
void dsp_Cmd54(int16_t level);       // of the encoder
void dsp_Cmd55();                    // starts the tone encoder
void dsp_Cmd56();                    // starts the code encoder
void dsp_Cmd57();                    // stops the tone encoder
void dsp_Cmd58();                    // stops the code encoder

// Selective calls and tone sequences.
void dsp_Cmd59(DspBytes<106> setUp);  // decoder
void dsp_Cmd60(DspBytes<34> setUp);   // encoder
void dsp_Cmd61();                     // starts the decoder
void dsp_Cmd62();                     // stops the sequence
void dsp_Cmd63();                     // starts the sequence
void dsp_Cmd64(DspBytes<86> sequence);
void dsp_Cmd65(uint16_t word);  // begins a tone before the sequence
void dsp_Cmd66();               // ends it
void dsp_Cmd67(uint16_t toneMs, uint16_t gapMs);
void dsp_Cmd68(DspBytes<4> tone);     // tone burst to be sent
void dsp_Cmd69(DspBytes<16> setUp);   // tone-burst decoder
void dsp_Cmd70();                     // starts it
void dsp_Cmd71(DspBytes<104> setUp);  // tone-sequence decoder

// Audio.
void dsp_Cmd72(DspBytes<6> filter);
void dsp_Cmd87(uint16_t boost);  // of the loudspeaker
void dsp_Cmd88(uint16_t filterOn);
void dsp_Cmd90(uint16_t which, uint16_t on);  // three switches that follow the volume
void dsp_Cmd113(uint16_t on);                 // while a test transmission runs
void dsp_Cmd114(uint16_t filterOn);           // of the detectors
void dsp_Cmd119(uint16_t volume);
void dsp_Cmd120(uint16_t mode);    // how the Bluetooth headset takes part
void dsp_Cmd121(uint16_t output);  // 0: none, 1: loudspeaker, 2: headset
void dsp_Cmd122(uint16_t gain);    // of the microphone, when the accessory's input is used
void dsp_Cmd142(DspBytes<22> microphoneGains);  // and what controls them
void dsp_Cmd143(DspBytes<8> values);            // 143 to 145 go with the profile of the microphone
void dsp_Cmd144(uint16_t value);
void dsp_Cmd145(uint16_t value);

// Speech detector.
void dsp_Cmd116(uint16_t level);  // waits for the DSP
void dsp_Cmd117();                // listens anew
void dsp_Cmd118(DspOutBytes<4> levels);

// Who else uses the receiver or the DSP.
void dsp_Cmd84();                     // asks for the receiver
void dsp_Cmd85();                     // gives it back
void dsp_Cmd89();                     // the talk key of the accessory is up
void dsp_Cmd97(DspBytes<4> request);  // once, for data that an event brings
void dsp_Cmd96(DspOutBytes<26> version);

// Health and test mode.
void dsp_Cmd92(uint16_t running, DspBytes<16> taps);  // instrumentation
void dsp_Cmd93(DspBytes<18> values);                  // echo
void dsp_Cmd94(uint16_t (&loads)[4]);
void dsp_Cmd95(uint16_t (&freeWords)[2]);
void dsp_Cmd81(uint16_t kind);  // received data that is reported; 0: none
void dsp_Cmd82(uint16_t kind);
void dsp_Cmd107(uint16_t kind);  // signals that are reported; 0: none
void dsp_Cmd141(uint16_t on);    // one kind of them by itself
void dsp_Cmd91(uint16_t what, uint16_t value);
uint16_t dsp_Cmd115();
uint16_t dsp_Cmd123();
void dsp_Cmd124();  // asks for event 86

// Voice recordings.
uint16_t dsp_Cmd37();                                 // 1: a recording of the last over exists
void dsp_Cmd133(uint16_t subCommand, uint16_t slot);  // plays, reads, writes and clears a slot
void dsp_Cmd134(uint16_t length, const void* data);   // for the slot that is being written
uint16_t dsp_Cmd136();                                // 0 to 2: what the slots are used for

// DMR.
void dsp_Cmd98(uint16_t on, uint16_t digital);  // receive path
void dsp_Cmd99(const uint16_t (&values)[8]);    // opens the MAC
void dsp_Cmd100();                              // closes the MAC
void dsp_Cmd101(const uint16_t (&values)[6]);   // starts a timeslot
void dsp_Cmd102(uint16_t slot);                 // stops the timeslot
void dsp_Cmd103(const uint16_t (&values)[3]);   // starts voice
void dsp_Cmd104(uint16_t slot);                 // stops voice
// Sends a burst.
void dsp_Cmd105(const uint16_t (&values)[6], DspBytes<28> burst, uint16_t type);
// What the bursts of speech carry beside it.
void dsp_Cmd106(uint16_t slot, DspBytes<10> linkControl, DspBytes<2> tail);
void dsp_Cmd109();  // privacy: reset
void dsp_Cmd110(DspBytes<38> key);
void dsp_Cmd111(DspBytes<6> initialisation);
void dsp_Cmd112(uint16_t side);  // privacy: off on one side

// The above with fixed values.
void dsp_Cmd35Value0();
void dsp_Cmd35Value1();
void dsp_Cmd35Value2();
void dsp_Cmd81Select(bool on);
void dsp_Cmd113Flag(bool on);

// Three selectors that lead a signal point of the DSP (0 to 41) elsewhere, with a level; each is
// sent again with every route list until it is switched off.
void dsp_SetSelectorA(uint32_t tap, uint16_t value);
void dsp_SetSelectorB(uint32_t tap, uint16_t value);
void dsp_SetSelectorC(uint32_t tap, uint16_t value, uint16_t c2, uint16_t c3);
void dsp_Cmd30();  // A off
void dsp_Cmd31();  // B off
void dsp_Cmd32();  // C off
void dsp_ResendSelectors();

struct DspRoute {
    uint32_t source;
    uint32_t sink;
};
void dsp_SetRouteList(const DspRoute* routes, uint16_t count);
