// The settings of the selected system that only MPT1327 reads, gathered when it starts. Any task
// may ask; without a loaded system that stops the radio.
#pragma once
#include <cstdint>

struct MptSystemParams {
    uint8_t systemIndex;
    bool loaded;

    uint8_t identityForm;
    uint8_t areaBits;
    uint8_t zoneBits;
    uint8_t siteBits;
    uint8_t systemType;
    uint16_t homeZone;
    uint16_t registerInfo;
    bool leavesForeign;
    bool acceptThresholdBcast;

    uint16_t syncWord;
    uint16_t dataSyncWord;
    uint8_t dataPreamble;
    uint8_t dataHangover;

    uint8_t alohaWait;
    uint8_t requestRepeats;
    uint8_t callRequestRepeats;
    uint8_t answerSeconds;
    uint8_t memoryMinutes;
    uint8_t statusTimeout;
    uint8_t callAnswerSeconds;
    uint8_t answersAvailability;
    bool keepsWaiting;
    uint8_t substituteCode;
    uint8_t specialStatus;

    uint8_t keyUpMessages;
    uint8_t releaseMessages;
    uint8_t disconnectsOfCalled;
    uint8_t disconnectsOfCaller;
    uint8_t maintSeconds;
    uint16_t talkSeconds;

    bool dataCalls;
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
inline uint8_t mpt_GetParam016700() { return mpt_SystemParams().identityForm; }
// So many first bits of an identity's area field are its registration area, its zone, its site.
inline uint8_t mpt_GetParam016702() { return mpt_SystemParams().areaBits; }
inline uint8_t mpt_GetParam016703() { return mpt_SystemParams().zoneBits; }
inline uint8_t mpt_GetParam016704() { return mpt_SystemParams().siteBits; }
inline uint8_t mpt_GetSystemType() { return mpt_SystemParams().systemType; }  // category A to D
inline uint16_t mpt_GetParam017809() { return mpt_SystemParams().homeZone; }
inline uint16_t mpt_GetParam016708() { return mpt_SystemParams().registerInfo; }  // sent in RQR
inline bool mpt_ReactsToForeignSystem() { return mpt_SystemParams().leavesForeign; }
inline bool mpt_AcceptsThresholdBroadcasts() { return mpt_SystemParams().acceptThresholdBcast; }

bool mpt_SystemTypeAllows(uint8_t label);  // of an identity
bool mpt_IsInList68(uint16_t network);     // or zone of a regional system

// Where the radio may be; without such a list, everywhere.
enum MptAcquisitionKind : uint8_t { MPT_ALLOWED_SITE, MPT_ALLOWED_AREA, MPT_ALLOWED_ZONE };
bool mpt_HasList7A();
bool mpt_IsInList7A(uint16_t value, MptAcquisitionKind acquisitionKind);

// Where it would rather be.
struct MptPreferredSites {
    uint16_t value;    // of the first bits of their area field
    uint8_t position;  // so many
    uint8_t priority;  // 0: not preferred
};
uint16_t mpt_GetList7BCount();
MptPreferredSites mpt_GetList7BEntry(uint16_t n);

// --- Frames

inline uint16_t mpt_GetSyncWord() { return mpt_SystemParams().syncWord; }  // SYNC
inline uint16_t mpt_GetSyncWordInverse() { return static_cast<uint16_t>(~mpt_GetSyncWord()); }
inline uint16_t mpt_GetDataSyncWord() { return mpt_SystemParams().dataSyncWord; }
inline uint8_t mpt_GetDataPreamble() { return mpt_SystemParams().dataPreamble; }  // words
inline uint8_t mpt_GetDataHangover() { return mpt_SystemParams().dataHangover; }  // words

// --- Requests

inline uint8_t mpt_GetParam01690D() { return mpt_SystemParams().alohaWait; }  // slots
inline uint8_t mpt_GetRequestRepeats() { return mpt_SystemParams().requestRepeats; }
inline uint8_t mpt_GetCallRequestRepeats() { return mpt_SystemParams().callRequestRepeats; }  // RQE
inline uint8_t mpt_GetParam016912() { return mpt_SystemParams().answerSeconds; }
inline uint8_t mpt_GetParam016913() { return mpt_SystemParams().memoryMinutes; }    // of an area
inline uint8_t mpt_GetStatusTimeout() { return mpt_SystemParams().statusTimeout; }  // seconds
inline uint8_t mpt_GetParam01691A() { return mpt_SystemParams().callAnswerSeconds; }
inline uint8_t mpt_GetParam017313() { return mpt_SystemParams().answersAvailability; }  // AHYI
inline bool mpt_GetOption018210() { return mpt_SystemParams().keepsWaiting; }  // for a busy group
uint8_t mpt_GetParam018214Mapped();  // codewords that the second half of a grant may take
inline uint8_t mpt_GetParam017D11() { return mpt_SystemParams().specialStatus; }
constexpr uint8_t mpt_GetStatusFirst() { return 0; }  // asks for a call back
constexpr uint8_t mpt_GetStatusLast() { return 31; }  // withdraws that

// --- Calls

inline uint8_t mpt_GetParam016705() { return mpt_SystemParams().keyUpMessages; }
inline uint8_t mpt_GetParam016706() { return mpt_SystemParams().releaseMessages; }
inline uint8_t mpt_GetParam01690E() { return mpt_SystemParams().disconnectsOfCalled; }
inline uint8_t mpt_GetParam01690F() { return mpt_SystemParams().disconnectsOfCaller; }
inline uint8_t mpt_GetParam016919() { return mpt_SystemParams().maintSeconds; }
inline uint16_t mpt_GetParam016916() { return mpt_SystemParams().talkSeconds; }

inline bool mpt_GetOption017D03() { return mpt_SystemParams().dataCalls; }  // of a terminal
inline uint8_t mpt_GetParam017D04() { return mpt_SystemParams().dataRetries; }
inline uint16_t mpt_GetParam017D08() { return mpt_SystemParams().dataAnswerMs; }
inline uint16_t mpt_GetParam017D09() { return mpt_SystemParams().dataAgainMs; }
inline uint8_t mpt_GetParam017D0A() { return mpt_SystemParams().groupArrivalSeconds; }
inline uint8_t mpt_GetParam017D0B() { return mpt_SystemParams().sendSupervisionSeconds; }
