// The settings of trunked DMR, read when it starts on a system, and the networks and sites that the
// radio accepts there. In the CP task.
#pragma once
#include <array>
#include <cstdint>
#include <span>

#include "dmr/conventional/dmrKeys.h"

void dmrTrunkCfg_Load(uint8_t systemIndex);  // nothing while one is loaded
void dmrTrunkCfg_Unload();

// --- Requests and registration

uint8_t dmrTrunkCfg_EmergencyTries();       // tries of an emergency request
uint8_t dmrTrunkCfg_OtherTries();           // tries of any other
uint8_t dmrTrunkCfg_RegistrationSeconds();  // seconds for all tries of a registration
uint16_t dmrTrunkCfg_RefusedSiteSeconds();  // seconds for which a site that refused is left alone
uint8_t dmrTrunkCfg_AnswerSeconds();  // seconds until a request that is no call must be answered
uint8_t dmrTrunkCfg_CallAnswerSeconds();   // the same for a call
bool dmrTrunkCfg_SiteMustProveItself();    // the site must prove itself before it stuns or revives
bool dmrTrunkCfg_ObeysStun();              // a stun is obeyed
uint8_t dmrTrunkCfg_RegisterEveryHours();  // hours between two registrations; 0: no need
[[nodiscard]] bool dmrTrunkCfg_AuthRecord(std::span<uint8_t, DMR_AUTH_KEY_SIZE> key);
const char* dmrTrunkCfg_DerivationText();  // stands in for a key where the radio has none
bool dmrTrunkCfg_IdentityOption();         // the radio tells the site its groups

// --- Calls

uint8_t dmrTrunkCfg_DisconnectRepeats();
uint8_t dmrTrunkCfg_DisconnectRepeatsOwn();  // of a call that this radio has made
uint8_t dmrTrunkCfg_TxTimeLimitS();          // 0: none
uint16_t dmrTrunkCfg_VoiceHeaders();         // voice headers before speech
bool dmrTrunkCfg_AnswersByItself();          // the radio answers a call by itself
bool dmrTrunkCfg_DigitsMayBeLeftOut();       // dialled digits may be left out
bool dmrTrunkCfg_TxConfirmRequired();        // a tone permits to talk
bool dmrTrunkCfg_InterruptEnabled();
uint32_t dmrTrunkCfg_InterruptTimeMs();
uint8_t dmrTrunkCfg_StatusA();  // the two reserved statuses
uint8_t dmrTrunkCfg_StatusB();

enum DmrPttCall : uint8_t {
    DMR_PTT_INDIVIDUAL,
    DMR_PTT_GROUP,
    DMR_PTT_EMERGENCY,
    DMR_PTT_GATEWAY,
};
enum DmrPttMode : uint8_t {
    DMR_PTT_POLITE = 1,    // only while nobody else talks
    DMR_PTT_IMPOLITE = 2,  // also over another's speech
};
DmrPttMode dmrTrunkCfg_PttMode(DmrPttCall call);

// The probe before a transmission.
bool dmrTrunkCfg_AccessEnabled();
uint16_t dmrTrunkCfg_AccessResponseMs();
uint8_t dmrTrunkCfg_AccessAttempts();
uint16_t dmrTrunkCfg_AccessBackoff();  // slots

// The name that goes out while the radio talks, in UTF-8.
constexpr size_t DMR_ALIAS_SIZE = 32;  // with its end mark
bool dmrTrunkCfg_AliasPresent();
void dmrTrunkCfg_CopyAlias(std::span<char> out);  // whole letters, and an end mark
void dmrTrunkCfg_SetAlias(const char* text);      // any task
uint8_t dmrTrunkCfg_AliasFormat();

// --- Data and positions

bool dmrTrunkCfg_HasDataAddress();
std::array<uint8_t, 4> dmrTrunkCfg_DataAddress();  // IPv4
uint8_t dmrTrunkCfg_UdtFormatSelect();             // 0 to 4: how positions travel
bool dmrTrunkCfg_PositionInHeader();
uint8_t dmrTrunkCfg_PositionParam();
bool dmrTrunkCfg_LocationEnabled();

// --- Networks and sites, by a system code

bool dmrTrunkCfg_IsKnownNetwork(uint16_t systemCode);
uint8_t dmrTrunkCfg_NetworkValueA(uint16_t systemCode);  // bits of a site's number that count
uint8_t dmrTrunkCfg_NetworkValueB(uint16_t systemCode);  // the partitions that the radio may use
bool dmrTrunkCfg_IsSiteAllowed(uint16_t systemCode);
uint8_t dmrTrunkCfg_SitePriority(uint16_t systemCode);  // 0: not a preferred one

uint16_t dmrTrunkCfg_BandWord(uint16_t channelWord);  // the colour code
bool dmrTrunkCfg_BandByte(uint16_t channelWord);      // any colour code will do
