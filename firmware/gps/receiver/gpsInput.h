// What the GNSS receiver says: sentences of NMEA 0183 and UBX frames, in one stream. In the task
// PERS; the two parsers in any.
#pragma once
#include <span>

#include "gps/receiver/gpsFix.h"
#include "pers/core/persEvents.h"

// True: a sentence or a frame with the right checksum has ended in them.
bool gps_TakeReceiverBytes(std::span<const uint8_t> bytes);
void gps_ResetReceiverInput();
uint32_t gps_ChecksumErrorCount();

// The text begins behind the sentence's name. They fill their half of a fix that has been reset.
void gps_ParseRmc(const char* text, PositionFix* fix);
void gps_ParseGga(const char* text, PositionFix* fix);

// One listener gets the next sentence of its name, once.
void gps_SetSentenceListener(const SentenceWanted& wanted);
void gps_ClearSentenceListener();

// Receivers that could use several systems speak as "GN"; the kept sentences name the one in use.
enum GnssMode : uint32_t { GNSS_MODE_NONE, GNSS_MODE_GPS, GNSS_MODE_GLONASS };
void gps_SetTalkerRewrite(GnssMode mode);
void gps_RewriteTalker(char* sentence);

void gps_AwaitGnssAck();  // whether the receiver takes the choice of systems is remembered
