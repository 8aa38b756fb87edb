#include "sim/air/mptSiteText.h"

#include <algorithm>

#include "sim/air/mptSiteWords.h"

namespace {

using Mpt = SiteMpt;

// The first and third data codeword begin with four bits of header, if the message has a format.
constexpr SiteField HAS_FORMAT{48 + 2, 1}, FORMAT{48 + 3, 3}, IS_FIRST{48 + 6, 1};
constexpr SiteField HAS_COUNT{144 + 2, 1}, SEGMENTS_LEFT{144 + 3, 2}, NEXT_IS_LONG{144 + 5, 1};
enum Format : uint32_t { FORMAT_DIGITS = 1, FORMAT_7_BITS = 3, FORMAT_8_BITS = 7 };

// Of 7 bits, behind the first bit of a segment; by its data codewords.
constexpr size_t CHARACTERS[] = {0, 5, 12, 18, 25};
constexpr size_t IN_SEGMENT = CHARACTERS[4];

// Where a segment's data bits stand.
std::vector<uint32_t> placesIn(const SiteOctets& segment) {
    std::vector<uint32_t> places;
    for (uint32_t codeword = 1; codeword < segment.size() / Mpt::OCTETS; codeword++) {
        const bool hasHeader = codeword % 2 == 1 && siteBits_Get(segment, HAS_FORMAT);
        for (uint32_t bit = hasHeader ? 7 : 3; bit <= 48; bit++) {
            places.push_back(codeword * 48 + bit);
        }
    }
    return places;
}

std::u16string unitsOf(const SiteCall& message, size_t width) {
    std::u16string units;
    size_t count = 0;
    for (const SiteOctets& segment : message.parts) {
        const std::vector<uint32_t> places = placesIn(segment);
        for (const uint32_t place : std::span(places).subspan(width == 7 ? 1 : 0)) {
            if (count++ % width == 0) units += u'\0';
            units.back() =
                static_cast<char16_t>(units.back() << 1 | siteBits_Get(segment, {place, 1}));
        }
    }
    units.resize(count / width);
    return units;
}

size_t codewordsFor(size_t characters) {
    return static_cast<size_t>(
        std::ranges::lower_bound(CHARACTERS, std::min(characters, IN_SEGMENT)) - CHARACTERS);
}

}  // namespace

bool mptSiteText_HasSuccessor(const SiteOctets& segment) {
    return siteBits_Get(segment, HAS_FORMAT) && siteBits_Get(segment, SEGMENTS_LEFT) != 0;
}

std::string mptSiteText_Read(const SiteCall& message) {
    const SiteOctets& first = message.parts.front();
    const uint32_t format = siteBits_Get(first, HAS_FORMAT) ? siteBits_Get(first, FORMAT) : 0;
    if (format == FORMAT_7_BITS) return "text " + siteBits_Quoted(unitsOf(message, 7));
    const std::u16string units = unitsOf(message, 8);
    if (format == FORMAT_8_BITS) return "text " + siteBits_Quoted(units);
    const SiteOctets octets(units.begin(), units.end());
    if (format == FORMAT_DIGITS) {
        return "digits " + siteBits_GetDigits(octets, 1, static_cast<uint32_t>(2 * octets.size()));
    }
    return "data of format " + std::to_string(format) + ", " + siteBits_Hex(octets);
}

// The current group and the overriding one, each as its prefix and two octets of ident.
std::string mptSiteText_Groups(const SiteCall& message) {
    constexpr size_t GROUPS = 2, OCTETS = 3;
    const std::u16string octets = unitsOf(message, 8);
    std::string names;
    for (size_t at = 0; at < GROUPS * OCTETS && at + OCTETS <= octets.size(); at += OCTETS) {
        const uint32_t ident = octets[at + 1] * 256u + octets[at + 2];
        if (ident == 0) continue;
        names += names.empty() ? "" : " and ";
        names += std::to_string(octets[at]) + "/" + std::to_string(ident);
    }
    return names.empty() ? "no group" : names;
}

bool mptSiteText_Write(SiteCall& message, const std::string& text) {
    if (text.size() > SITE_MPT_MOST_SEGMENTS * IN_SEGMENT) return false;
    for (size_t at = 0; at < text.size(); at += IN_SEGMENT) {
        const std::string piece = text.substr(at, IN_SEGMENT);
        const size_t codewords = codewordsFor(piece.size()), left = text.size() - at - piece.size();
        SiteOctets segment = mptSiteWords_Make(
            Mpt::HEAD,
            {{Mpt::ADDRESS1, message.called.address},
             {Mpt::LEN, static_cast<uint32_t>(codewords - 1)},
             {Mpt::ADDRESS2, message.caller},
             {HAS_FORMAT, 1},
             {FORMAT, FORMAT_7_BITS},
             {IS_FIRST, at == 0},
             {HAS_COUNT, 1},
             {SEGMENTS_LEFT, static_cast<uint32_t>((left + IN_SEGMENT - 1) / IN_SEGMENT)},
             {NEXT_IS_LONG, codewordsFor(left) > 2}},
            codewords);
        const std::vector<uint32_t> places = placesIn(segment);
        for (size_t bit = 0; bit < 7 * piece.size(); bit++) {
            const auto value = static_cast<uint32_t>(piece[bit / 7] >> (6 - bit % 7));
            siteBits_Put(segment, {{{places[1 + bit], 1}, value}});
        }
        message.parts.push_back(segment);
    }
    return true;
}
