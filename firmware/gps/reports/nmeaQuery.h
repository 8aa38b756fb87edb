// NMEA sentences on request (gps_): another party asks for one by its name, "GPGGA", or with the
// address for the answer, "GPGGA,00002002". The GNSS receiver's next such sentence goes back as a
// message. In the task PERS.
#pragma once
#include "pers/core/persEvents.h"

void gps_OnSentenceQuery(const SentenceQuery& query);
void gps_OnSentenceDelayOver();
void gps_OnSentenceReady();
void gps_OnSentenceLate();
void gps_ResetSentenceQuery();

bool gps_IsSendingSentence();
