// The settings of the selected system that only MPT1327 reads, gathered when it starts. Any task
// may ask; without a loaded system that stops the radio.
#pragma once
#include <cstdint>

struct MptSystemParams {
    uint8_t systemIndex;
    bool loaded;

    uint8_t identityForm;
    uint8_t areaBits;  // so many first bits of an identity's area field are its registration area,
    uint8_t zoneBits;  // its zone,
    uint8_t siteBits;  // its site
    uint8_t systemType;
    uint16_t homeZone;
    uint16_t registerInfo;  // sent in RQR
    bool leavesForeign;
    bool acceptThresholdBcast;

    uint16_t syncWord;
    uint16_t dataSyncWord;
    uint8_t dataPreamble;
    uint8_t dataHangover;

    uint8_t alohaWait;  // slots
    uint8_t requestRepeats;
    uint8_t callRequestRepeats;
    uint8_t answerSeconds;
    uint8_t memoryMinutes;  // of an area
    uint8_t statusTimeout;
    uint8_t callAnswerSeconds;
    uint8_t answersAvailability;  // AHYI
    bool keepsWaiting;            // for a busy group
    uint8_t substituteCode;
    uint8_t specialStatus;

    uint8_t keyUpMessages;
    uint8_t releaseMessages;
    uint8_t disconnectsOfCalled;
    uint8_t disconnectsOfCaller;
    uint8_t maintSeconds;
    uint16_t talkSeconds;

    bool dataCalls;  // of a terminal
    uint8_t dataRetries;
    uint16_t dataAnswerMs;
    uint16_t dataAgainMs;
    uint8_t groupArrivalSeconds;
    uint8_t sendSupervisionSeconds;
};

void mpt_LoadSystemParams(uint8_t systemIndex);
void mpt_FreeSystemParams();
const MptSystemParams& mpt_SystemParams();

// --- Which systems the radio may use

enum MptIdentityForm : uint8_t { MPT_FORM_REGIONAL, MPT_FORM_NATIONAL };
inline uint8_t mpt_GetSystemType() { return mpt_SystemParams().systemType; }  // category A to D
inline bool mpt_ReactsToForeignSystem() { return mpt_SystemParams().leavesForeign; }
inline bool mpt_AcceptsThresholdBroadcasts() { return mpt_SystemParams().acceptThresholdBcast; }

bool mpt_SystemTypeAllows(uint8_t label);     // of an identity
bool mpt_IsAllowedNetwork(uint16_t network);  // or zone of a regional system

// Where the radio may be; without such a list, everywhere.
enum MptAcquisitionKind : uint8_t { MPT_ALLOWED_SITE, MPT_ALLOWED_AREA, MPT_ALLOWED_ZONE };
bool mpt_HasAcquisitionList();
bool mpt_IsInAcquisitionList(uint16_t value, MptAcquisitionKind acquisitionKind);

// Where it would rather be.
struct MptPreferredSites {
    uint16_t value;    // of the first bits of their area field
    uint8_t position;  // so many
    uint8_t priority;  // 0: not preferred
};
uint16_t mpt_PreferredSiteCount();
MptPreferredSites mpt_PreferredSite(uint16_t n);

// --- Frames

inline uint16_t mpt_GetSyncWord() { return mpt_SystemParams().syncWord; }  // SYNC
inline uint16_t mpt_GetSyncWordInverse() { return static_cast<uint16_t>(~mpt_GetSyncWord()); }
inline uint16_t mpt_GetDataSyncWord() { return mpt_SystemParams().dataSyncWord; }
inline uint8_t mpt_GetDataPreamble() { return mpt_SystemParams().dataPreamble; }  // words
inline uint8_t mpt_GetDataHangover() { return mpt_SystemParams().dataHangover; }  // words

// --- Requests

inline uint8_t mpt_GetRequestRepeats() { return mpt_SystemParams().requestRepeats; }
inline uint8_t mpt_GetCallRequestRepeats() { return mpt_SystemParams().callRequestRepeats; }  // RQE
inline uint8_t mpt_GetStatusTimeout() { return mpt_SystemParams().statusTimeout; }  // seconds
uint8_t mpt_GrantSlots();  // codewords that the second half of a grant may take
constexpr uint8_t mpt_GetStatusFirst() { return 0; }  // asks for a call back
constexpr uint8_t mpt_GetStatusLast() { return 31; }  // withdraws that
