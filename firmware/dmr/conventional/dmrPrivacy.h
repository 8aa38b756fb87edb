// Encrypted DMR speech (dmrConv_, dmrData_), conventional or trunked: the user's switch, what he is
// shown, and the key that the DSP gets for each over. In the CP task.
#pragma once
#include <cstdint>

#include "storage/config/channelNumbers.h"

void dmrConv_PrivacyInit();

// The settings of a channel, or of the trunked system, count from now on. Any task.
void dmrData_PostPair(bool withoutPrivacy, RadioChannel channel);

bool dmrConv_PrivacyActive();  // the channel has it, and the user wants it
// Whoever calls for help without his key is heard rather than protected.
bool dmrConv_IsSpeechPrivate(bool inNeed);
// Speech of others that isn't encrypted; always in a call for help.
bool dmrConv_PrivacyHearsClear(bool inNeed);
bool dmrConv_PrivacyKeyMissing();

// Names the key, and has it loaded. False: there is none, and done isn't called.
[[nodiscard]] bool dmrConv_RequestTxKey(uint8_t* keyId, uint8_t* algorithm,
                                        void (*done)(bool loaded, uint32_t initialisationValue));
void dmrConv_PrivacyTxClear();  // this over isn't encrypted

void dmrConv_OnPrivacyHeader(uint16_t keyId, uint32_t algorithm, uint32_t initialisationValue);
// Speech goes on to which the radio hasn't listened for a moment: the DSP names its key only once.
void dmrConv_PrivacyGoesOn();
// Hears whether the received speech is encrypted, and whether the radio has its key. Null: nobody.
void dmrConv_SetPrivacySlotHandler(void (*handler)(bool encrypted, bool hasKey));

enum DmrPrivacySide : uint16_t { DMR_PRIVACY_RECEIVE, DMR_PRIVACY_TRANSMIT };
void dmrConv_PrivacyEnd(DmrPrivacySide side);
void dmrConv_ClearVoiceNotice(bool receiving);  // warns the user, once an over
