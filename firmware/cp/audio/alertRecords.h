// What the personality says of alerts (alertQ_): which tones or voice slot belong to one, how
// urgent it is, and when its user wants to hear it. For alertTones; in PERS.
#pragma once
#include "cp/audio/audioSources.h"
#include "pers/interface/audioMessages.h"

struct AlertRecord {
    uint32_t priority;  // the highest one sounds first
    uint32_t alertClass;
    bool repeats;
    bool isOn;
    bool inRestrictedMode;
    bool inAlternateMode;
};
// False: the personality has no such alert.
[[nodiscard]] bool alertQ_ReadTone(uint32_t tone, AlertRecord* record);
[[nodiscard]] bool alertQ_ReadAnnouncement(SpokenSubject subject, uint16_t number,
                                           AlertRecord* record);

// A tone's record in table alertTone, or PARAM_NO_RECORD: that of the chosen tone set, else that of
// the first one.
uint16_t alertQ_ToneRecord(uint32_t tone);
// What the tone sounds like, on the heap; null: it has no pattern.
ToneSequenceRecord* alertQ_BuildToneList(uint32_t tone);

// The voice slot that announces a record of the personality; 0: none.
uint32_t alertQ_SlotOf(SpokenSubject subject, uint16_t number, uint16_t detail);
