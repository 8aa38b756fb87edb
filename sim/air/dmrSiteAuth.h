// Challenges between the DMR site and its radios. A radio's key comes from its serial number and a
// text that all share; the site takes both as the default pages give them, unless it is told.
#pragma once
#include <array>
#include <functional>

#include "sim/air/siteBits.h"

using SiteKey = std::array<uint8_t, 16>;
SiteKey dmrSiteAuth_DeriveKey(uint32_t serial, const std::string& text);
uint32_t dmrSiteAuth_Response(uint32_t challenge, const SiteKey& key);

void dmrSiteAuth_Prepare();  // reading the pages takes longer than a radio waits for an answer
void dmrSiteAuth_SetSerial(uint32_t unit, uint32_t serial);
void dmrSiteAuth_SetKey(uint32_t unit, const SiteKey& key);

void dmrSiteAuth_Challenge(uint32_t unit, std::function<void(bool isGenuine)> then);
void dmrSiteAuth_Stun(uint32_t unit, bool isRevived);
