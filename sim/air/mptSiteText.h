// Short data at the MPT1327 site: up to four segments, each a HEAD with up to four data codewords.
// The site passes them on as they come; only the dispatcher reads and writes them.
#pragma once
#include "sim/air/siteExchange.h"

constexpr size_t SITE_MPT_MOST_SEGMENTS = 4;

bool mptSiteText_HasSuccessor(const SiteOctets& segment);
std::string mptSiteText_Read(const SiteCall& message);
std::string mptSiteText_Groups(const SiteCall& message);  // of one for the group registry
bool mptSiteText_Write(SiteCall& message, const std::string& text);  // false: it is too long
