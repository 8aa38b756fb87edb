#include "sim/air/dmrSiteAuth.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "personality/pages.h"
#include "settings/dmrSystems.h"
#include "sim/air/dmrSiteControl.h"

namespace {

using Dmr = SiteDmr;

struct KnownKey {
    uint32_t unit;
    SiteKey key;
};

constinit struct {
    std::optional<std::string> text;
    std::vector<KnownKey> keys;
} self{};

// SHA-1 of four words, which with their padding are one block.
std::array<uint32_t, 5> digestOf(std::span<const uint8_t> message) {
    constexpr std::array<uint32_t, 5> START = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476,
                                               0xC3D2E1F0};
    constexpr uint32_t ADDED[] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
    uint32_t w[80] = {};
    for (uint32_t i = 0; i < 4; i++) w[i] = siteBits_Get(message, {1 + 32 * i, 32});
    w[4] = 0x80000000;
    w[15] = 128;
    for (size_t i = 16; i < 80; i++)
        w[i] = std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
    std::array<uint32_t, 5> state = START;
    for (size_t i = 0; i < 80; i++) {
        const auto [a, b, c, d, e] = state;
        const uint32_t mixed[] = {(b & c) | (~b & d), b ^ c ^ d, (b & c) | (b & d) | (c & d),
                                  b ^ c ^ d};
        state = {std::rotl(a, 5) + mixed[i / 20] + e + ADDED[i / 20] + w[i], a, std::rotl(b, 30), c,
                 d};
    }
    for (size_t i = 0; i < state.size(); i++) state[i] += START[i];
    return state;
}

const std::string& derivationText() {
    if (!self.text) {
        const Personality pages = pages_Default();
        const PersonalityRecord& record =
            pages.of(*pages.schema->find(dmrCalls_derivationText)).front();
        self.text = personality_Text(record.fields[dmrCalls_derivationText & 0xFF]);
    }
    return *self.text;
}

// The default pages give a radio its DMR address as its serial number.
SiteKey keyOf(uint32_t unit) {
    const auto known = std::ranges::find(self.keys, unit, &KnownKey::unit);
    return known != self.keys.end() ? known->key : dmrSiteAuth_DeriveKey(unit, derivationText());
}

void report(uint32_t unit, const std::string& text) {
    site_Trace("", SITE_NOTE, dmrSiteBlocks_NameOf(unit) + " " + text);
}

// Before the standard's version 1 both went by the address of the authentication gateway.
SiteDmrMessage responseTo(uint32_t unit, const SiteDmrMessage& challenge) {
    const bool isOlder = challenge.get(Dmr::TARGET) == Dmr::AUTHI;
    const uint32_t response =
        dmrSiteAuth_Response(challenge.get(isOlder ? Dmr::SOURCE : Dmr::TARGET), keyOf(unit));
    return dmrSiteBlocks_Csbk(Dmr::C_ACKD,
                              {{Dmr::REASON, isOlder ? Dmr::ACCEPTED : Dmr::SITE_RESPONSE},
                               {Dmr::TARGET, isOlder ? response : unit},
                               {Dmr::SOURCE, isOlder ? Dmr::AUTHI : response}});
}

// A radio waits only a moment for the response, so after a lost one all begins anew.
void order(uint32_t unit, bool isRevived, unsigned tries) {
    const auto conclude = [=](const SiteDmrMessage* answer) {
        if (answer == nullptr) {
            report(unit, "doesn't answer");
        } else if (answer->get(Dmr::REASON) != Dmr::UNIT_ACCEPTED) {
            report(unit, "refuses");
        } else {
            report(unit, isRevived ? "is revived" : "is stunned");
        }
    };
    const SiteDmrMessage ahoy = dmrSiteBlocks_Csbk(Dmr::C_AHOY, {{Dmr::OPTIONS, isRevived},
                                                                 {Dmr::KIND_FLAG, isRevived},
                                                                 {Dmr::KIND, Dmr::SUPPLEMENTARY},
                                                                 {Dmr::TARGET, unit},
                                                                 {Dmr::SOURCE, Dmr::STUNI}});
    dmrSiteControl_Ask(unit, ahoy, [=](const SiteDmrMessage* answer) {
        if (answer == nullptr || !answer->is(Dmr::C_ACKVIT)) {
            conclude(answer);
            return;
        }
        dmrSiteControl_Ask(unit, responseTo(unit, *answer), [=](const SiteDmrMessage* last) {
            if (last == nullptr && tries > 1) {
                order(unit, isRevived, tries - 1);
            } else {
                conclude(last);
            }
        });
    });
}

}  // namespace

SiteKey dmrSiteAuth_DeriveKey(uint32_t serial, const std::string& text) {
    SiteKey key{};
    siteBits_Put(key, {{{1, 32}, serial}});
    std::ranges::copy(text.substr(0, key.size() - 4), key.begin() + 4);
    const std::array<uint32_t, 5> digest = digestOf(key);
    for (uint32_t i = 0; i < 4; i++) siteBits_Put(key, {{{1 + 32 * i, 32}, digest[i]}});
    return key;
}

// Three octets of the RC4 stream of challenge and key, behind its first 256.
uint32_t dmrSiteAuth_Response(uint32_t challenge, const SiteKey& key) {
    uint8_t seed[3 + sizeof key] = {}, box[256];
    siteBits_Put(seed, {{{1, 24}, challenge}});
    std::ranges::copy(key, seed + 3);
    std::iota(std::begin(box), std::end(box), uint8_t{0});
    for (size_t i = 0, j = 0; i < 256; i++) {
        j = (j + box[i] + seed[i % sizeof seed]) % 256;
        std::swap(box[i], box[j]);
    }
    uint32_t response = 0;
    for (size_t count = 1, j = 0; count <= 256 + 3; count++) {
        const size_t i = count % 256;
        j = (j + box[i]) % 256;
        std::swap(box[i], box[j]);
        response = response << 8 | box[(box[i] + box[j]) % 256];
    }
    return response & 0xFFFFFF;
}

void dmrSiteAuth_Prepare() { derivationText(); }

void dmrSiteAuth_SetSerial(uint32_t unit, uint32_t serial) {
    dmrSiteAuth_SetKey(unit, dmrSiteAuth_DeriveKey(serial, derivationText()));
}

void dmrSiteAuth_SetKey(uint32_t unit, const SiteKey& key) {
    std::erase_if(self.keys, [&](const KnownKey& known) { return known.unit == unit; });
    self.keys.push_back({unit, key});
}

void dmrSiteAuth_Challenge(uint32_t unit, std::function<void(bool isGenuine)> then) {
    const uint32_t high = site_Random();
    const uint32_t challenge = (high << 16 | site_Random()) % Dmr::LAST_UNIT;
    const SiteDmrMessage ahoy = dmrSiteBlocks_Csbk(
        Dmr::C_AHOY,
        {{Dmr::KIND, Dmr::REGISTRATION}, {Dmr::TARGET, unit}, {Dmr::SOURCE, challenge}});
    dmrSiteControl_Ask(unit, ahoy, [=](const SiteDmrMessage* answer) {
        const bool isGenuine =
            answer != nullptr && answer->get(Dmr::REASON) == Dmr::UNIT_RESPONSE &&
            answer->get(Dmr::TARGET) == dmrSiteAuth_Response(challenge, keyOf(unit));
        if (!isGenuine)
            report(unit, answer != nullptr ? "gives a wrong response" : "doesn't answer");
        then(isGenuine);
    });
}

void dmrSiteAuth_Stun(uint32_t unit, bool isRevived) {
    constexpr unsigned TRIES = 3;
    dmrSiteAuth_Prepare();
    order(unit, isRevived, TRIES);
}
