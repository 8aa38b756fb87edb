// Positions as the DMR site reads them in short data and in speech, and asks for them.
#pragma once
#include "sim/air/dmrSiteBlocks.h"

// "position 48.13720 N 11.57550 E", or "no fix". Nothing: it holds no position that the site reads.
std::optional<std::string> dmrSitePosition_OfUdt(const SiteDmrMessage& udt);
std::optional<std::string> dmrSitePosition_OfSpeech(const SiteBurst& burst);

struct SiteCircle {
    double latitude, longitude;  // degrees north and east
    uint32_t radiusKm;
    uint32_t zone;  // of groups: those whose location zones lead there; 0: all within the circle
};
SiteOctets dmrSitePosition_Request(const SiteCircle& circle);  // data of the maker's format
